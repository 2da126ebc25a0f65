/*
 * Loads a whole file into a character list with uniform line ends, and parses the number at the
 * start of a text.
 */
#include "marks/forms/description/Text.h"

#include "platform/Paths.h"

namespace omr
{
int ReadText(const char *szPath, List<char> &text)
{
    const std::optional<std::string> file = platform::ReadFile(szPath, INT32_MAX);
    if (!file)
        return ERR_LOADLIBRARY;
    if (!text.Append(*file))
        return ERR_LOWMEMORY;
    int nKept = 0;
    // Compacts in place: nKept never passes i, so text[i + 1] is still unread. A lone return, or
    // one at the very end, stays.
    for (int i = 0; i < text.Count(); ++i)
        if (text[i] != '\r' || i + 1 == text.Count() || text[i + 1] != '\n')
            text[nKept++] = text[i];
    text.Shorten(nKept);
    return 0;
}

int ReadNumber(std::string_view text)
{
    text.remove_prefix(std::min(text.find_first_not_of(" \t\n\v\f\r"), text.size()));
    const bool bNegative = text.starts_with('-');
    if (bNegative || text.starts_with('+'))
        text.remove_prefix(1);
    std::int64_t llValue = 0;
    // Capping after each digit keeps the next product far from 64-bit overflow. The cap is one
    // higher for negatives, so -2147483648 comes out exactly.
    for (const char cDigit : text.substr(0, text.find_first_not_of("0123456789")))
        llValue = std::min(10 * llValue + (cDigit - '0'), std::int64_t(INT32_MAX) + bNegative);
    return int(bNegative ? -llValue : llValue);
}
} // namespace omr
