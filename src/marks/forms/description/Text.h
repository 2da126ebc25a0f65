// What the readers of both kinds of file share.
#pragma once

#include "base/List.h"

#include <string_view>

namespace omr
{
constexpr std::size_t NOWHERE = std::string_view::npos;

// Lines end in a line feed alone afterwards. 0, ERR_LOADLIBRARY or ERR_LOWMEMORY.
int ReadText(const char *szPath, List<char> &text);

// Blanks, a sign, and digits up to the first other character; 0 without any. Beyond 32 bits it stays at their limit.
int ReadNumber(std::string_view text);

// The smallest number counts, and 0 stands for none yet.
constexpr int LowerPickNumber(int nSoFar, int nNumber)
{
    return nSoFar == 0 || nNumber < nSoFar ? nNumber : nSoFar;
}
} // namespace omr
