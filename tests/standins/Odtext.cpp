// Stands in for "odtext.dll". The page tells it what to do: its last byte is the answer, in degrees and with a sign,
// and -128 a crash. The 360 form answers one degree more.
#include <cstddef>
#include <cstdint>

extern "C" {
__attribute__((no_sanitize("undefined"))) int OrientationAngle(const std::uint8_t *pPixels, int nBits, int nWidth,
                                                               int nHeight)
{
    const auto cAnswer = std::int8_t(pPixels[std::size_t(nBits * nWidth + 7) / 8 * nHeight - 1]);
    const int *volatile pNowhere = nullptr;
    return cAnswer == -128 ? *pNowhere : cAnswer;
}

int OrientationAngle360(const std::uint8_t *pPixels, int nBits, int nWidth, int nHeight)
{
    return OrientationAngle(pPixels, nBits, nWidth, nHeight) + 1;
}

const std::uint8_t *RotateImage(const std::uint8_t *pPixels, int, int nWidth, int nHeight, int *pnWidth, int *pnHeight)
{
    *pnWidth = nHeight;
    *pnHeight = nWidth;
    return pPixels;
}

const std::uint8_t *RotateImage360(const std::uint8_t *, int, int, int, int *, int *)
{
    return nullptr;
}
}
