/*
 * Collects the first group of each match of a pattern in a sorted set, without repeats, and so
 * gets the exported names from the header's text.
 */
#include "host/Library.h"

#include <regex>

std::set<std::string> NamesIn(const std::string &text, const char *szPattern)
{
    std::set<std::string> names;
    const std::regex pattern(szPattern);
    for (std::sregex_iterator i(text.begin(), text.end(), pattern), end; i != end; ++i)
        names.insert((*i)[1]);
    return names;
}

std::set<std::string> DeclaredExports()
{
    // The class [^(;] keeps a match within one declaration, so the name taken is the word right
    // before its first parenthesis.
    return NamesIn(ReadFile(HEADER_FILE), "\nQM_API [^(;]*?\\b(\\w+)\\(");
}
