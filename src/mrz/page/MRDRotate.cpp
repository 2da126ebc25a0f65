// The page is rotated about its centre into one that just holds its corners, bilinearly, and is black beyond its edges.
// Only the rows of the strip are made, and the quarter turns are no more than another way through the same memory.
// The lowest corner of a skewed page takes up rows of the strip: 17 for each degree on a passport's page.
#include "mrz/page/MRDRotate.h"

#include "base/Threads.h"
#include "mrz/page/MRDInk.h"
#include "mrz/page/MRDScale.h"

#include <algorithm>
#include <cmath>

namespace mrz
{
namespace
{
constexpr double RADIANS_PER_DEGREE = 0.01745329252; // to ten places
constexpr int LIGHTEST_PAPER = 128;                  // of the interpolated ink

// A packed page with one of its sides at the bottom.
struct Turned {
    int nWidth, nHeight;
    std::ptrdiff_t nOrigin, nRight, nDown; // in bytes
};

Turned TurnToBottom(Side side, int nWidth, int nHeight)
{
    const std::ptrdiff_t nLastRow = std::ptrdiff_t(nHeight - 1) * nWidth;
    switch (side) {
    case SIDE_TOP:
        return {nWidth, nHeight, nLastRow + nWidth - 1, -1, -nWidth};
    case SIDE_LEFT:
        return {nHeight, nWidth, nWidth - 1, nWidth, -1};
    case SIDE_RIGHT:
        return {nHeight, nWidth, nLastRow, -nWidth, 1};
    default:
        return {nWidth, nHeight, 0, 1, nWidth};
    }
}

struct Rotation {
    double dSine, dCosine;
    int nWidth, nHeight;  // of the rotated page
    int xOrigin, yOrigin; // where its first pixel comes from
};

Rotation RotationOf(const Turned &page, double dAngle)
{
    const double dRadians = (360 - dAngle) * RADIANS_PER_DEGREE, s = std::sin(dRadians), c = std::cos(dRadians);
    const auto extent = [&](double dOfX, double dOfY) {
        const auto corner = [&](int x, int y) { return int(x * dOfX + y * dOfY); };
        const auto [nLeast, nMost] = std::minmax(
            {corner(1, 1), corner(page.nWidth, 1), corner(1, page.nHeight), corner(page.nWidth, page.nHeight)});
        return nMost - nLeast + 1;
    };
    const int nWidth = extent(c, -s), nHeight = extent(s, c);
    const int xNew = (nWidth - 1) / 2, yNew = (nHeight - 1) / 2;
    const int xOld = (page.nWidth - 1) / 2, yOld = (page.nHeight - 1) / 2;
    return {s, c, nWidth, nHeight, int(xOld - (xNew * c + yNew * s)), int(yOld + xNew * s - yNew * c)};
}

void RotateRow(std::uint8_t *pNewGray, std::uint8_t *pNewBW, const std::uint8_t *pGray, const std::uint8_t *pMap,
               const Turned page, const Rotation rotation, int y)
{
    for (int x = 0; x < rotation.nWidth; ++x) {
        const double dX = x * rotation.dCosine + y * rotation.dSine + rotation.xOrigin;
        const double dY = y * rotation.dCosine - x * rotation.dSine + rotation.yOrigin;
        if (dX < 0 || dX >= page.nWidth || dY < 0 || dY >= page.nHeight) {
            pNewGray[x] = pNewBW[x] = 0;
            continue;
        }
        const int xSrc = int(dX), ySrc = int(dY);
        const std::ptrdiff_t nAt = page.nOrigin + xSrc * page.nRight + ySrc * page.nDown;
        const std::ptrdiff_t nRight = xSrc < page.nWidth - 1 ? page.nRight : 0;
        const std::ptrdiff_t nDown = ySrc < page.nHeight - 1 ? page.nDown : 0;
        const double dRight = nRight ? dX - xSrc : 0, dDown = nDown ? dY - ySrc : 0;
        const auto sample = [&](const std::uint8_t *p, int nFlip) {
            return int(
                Bilinear(p[0] ^ nFlip, p[nRight] ^ nFlip, p[nDown] ^ nFlip, p[nRight + nDown] ^ nFlip, dRight, dDown));
        };
        pNewGray[x] = std::uint8_t(sample(pGray + nAt, 0));
        pNewBW[x] = sample(pMap + nAt, MAP_PAPER) > LIGHTEST_PAPER ? INK : 0;
    }
}
} // namespace

int MRDRotateImage(const ConstPage &gray, const ConstPage &map, Side side, double dAngle, Strips &strips)
{
    const Turned page = TurnToBottom(side, gray.nWidth, gray.nHeight);
    const Rotation rotation = RotationOf(page, dAngle);
    if (rotation.nHeight < STRIP_ROWS)
        return ERR_NOTSUPPORT;
    strips = MakeStrips(rotation.nWidth);
    if (!strips) {
        QM_LOG_AT(LOG_API, "Error! Allocate %lld bytes memory fail!\n", 1LL * rotation.nWidth * STRIP_ROWS);
        return ERR_LOWMEMORY;
    }
    ForRows(STRIP_ROWS, [&](int y) {
        RotateRow(strips.gray.Row(y), strips.bw.Row(y), gray.pPixels, map.pPixels, page, rotation,
                  rotation.nHeight - STRIP_ROWS + y);
    });
    QM_LOG_AT(LOG_API, "MRD rotate image finish.\n");
    return 0;
}
} // namespace mrz
