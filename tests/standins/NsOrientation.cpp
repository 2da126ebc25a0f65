// Stands in for "nsOrientation.dll". Its answer is the number of black pixels; it refuses a page of 0 dpi, and rows
// that are no whole bytes.
#include <bit>
#include <cstdint>

namespace
{
bool bStarted = false;
}

extern "C" {
int nsInitDocumentOrientation(const char *szFolder)
{
    bStarted = szFolder && *szFolder;
    return bStarted;
}

void nsTermDocumentOrientation()
{
    bStarted = false;
}

int nsSetDocumentLanguage(int nLanguage)
{
    return bStarted && nLanguage == 256;
}

int nsGetDocumentOrientation(const std::uint8_t *pBits, std::uint16_t unWidth, std::uint16_t unHeight,
                             std::uint16_t unBytesPerLine, std::uint16_t unDpi, int *pnAnswer, int *)
{
    *pnAnswer = 0;
    for (int i = 0; i < unHeight * unBytesPerLine; ++i)
        *pnAnswer += std::popcount(pBits[i]);
    return unDpi != 0 && unWidth == 8 * unBytesPerLine;
}
}
