/*
 * Formats into a local buffer first and then copies the text out, doubling percent signs on the
 * way.
 */
#include "image/wt/WTFormat.h"

#include <cstdarg>
#include <cstdio>

char *FormatEscapePercent(char *szBuffer, std::int32_t nSize, const char *szFormat, ...)
{
    if (nSize <= 0)
        return nullptr;
    char szText[256] = "";
    va_list arguments;
    va_start(arguments, szFormat);
    std::vsnprintf(szText, sizeof szText, szFormat, arguments);
    va_end(arguments);

    char *pEnd = szBuffer;
    char *const pLast = szBuffer + nSize - 1; // for the zero
    for (const char *pNext = szText; *pNext; ++pNext) {
        const int nNeeded = *pNext == '%' ? 2 : 1;
        // Ends the whole copy, not just this sign: half a pair would start a conversion in the
        // later format.
        if (pLast - pEnd < nNeeded)
            break;
        for (int i = 0; i < nNeeded; ++i)
            *pEnd++ = *pNext;
    }
    *pEnd = '\0';
    return szBuffer;
}
