/*
 * Turns a scanned page into black and white in three steps that must be called in order: Reduce
 * makes the gray page and its thumbnail, MarkEdges fills the edge map from the thumbnail, and
 * Threshold reads all three. The result starts at 255 and is only ever changed to 0, so blocks may
 * overlap and come in any order. The bands at the top and bottom take their limits from rows
 * already decided and so come last. The black point and the edge parameter are left for the
 * caller.
 */
#include "bilevel/blocks/PlainThreshold.h"

#include <algorithm>
#include <cmath>

namespace
{
int BlockSize(int nResolution)
{
    return nResolution < 250 ? 2 : nResolution < 500 ? 3 : nResolution < 900 ? 4 : 8;
}

// The marks 0xE0, 0xC0, 0x0E and 0x0C have a bit of 0x44, while the weak 0xA0, 0x80, 0x0A and 0x08
// have none, so weak marks put together never make a strong one.
bool IsStrong(std::uint8_t byMark)
{
    return byMark & 0x44;
}
} // namespace

// pSrc is kept without a copy, so the page must last until Reduce is done. Members are set in the
// order the class declares them, which the sizes here rely on. Thumbnail and edge map have a spare
// row that stays 0.
PlainThreshold::PlainThreshold(const std::uint8_t *pSrc, const NIDATA &ni)
    : pSrc(pSrc), ni(ni), nWidth(int(ni.InImage.Pixel)), nHeight(int(ni.InImage.Line)), k(BlockSize(ni.InImage.XRes)),
      nThumbWidth(nWidth / k), nThumbHeight(nHeight / k), gray(std::size_t(nWidth) * nHeight),
      thumbnail(std::size_t(nThumbWidth) * (nThumbHeight + 1)), edges(thumbnail.size()), result(gray.size(), 255)
{
}

std::uint8_t PlainThreshold::GrayAt(int x, int y) const
{
    const std::uint8_t *pRow = pSrc + std::size_t(y) * ni.InImage.BytesPerLine;
    if (ni.InImage.BitsPerPixel < 24)
        return pRow[x];
    const std::uint8_t *pPixel = pRow + x * (ni.InImage.BitsPerPixel == 24 ? 3 : 4);
    if (ni.InImage.BitsPerPixel != 24 && (ni.InImage.ScanMode & 0x10))
        ++pPixel;
    const int nFilter = ni.OutImage.BW.ColorFilter;
    return nFilter == 0 ? std::uint8_t((3 * pPixel[0] + 6 * pPixel[1] + pPixel[2]) / 10)
                        : pPixel[std::min(nFilter, 3) - 1];
}

void PlainThreshold::Reduce(int nMean, bool bGamma)
{
    const bool bPlain = nMean >= 166 && !bGamma;
    std::uint8_t abyTable[256];
    // The factor is the logarithm of 165 / 255, so the mean itself is sent to 165. A mean of 0
    // makes the exponent 0 and every level 255. For 255 the logarithm is no usable divisor, hence
    // the separate case below.
    const double dExponent = -0.4353180712578455 / std::log(nMean * 0.00392156862745098);
    for (int i = 0; i < 256; ++i) {
        const double dLevel = nMean == 255 ? (i == 255) : std::pow(double(float(i) * 0.003921569f), dExponent);
        abyTable[i] = bPlain ? std::uint8_t(i) : std::uint8_t(dLevel * 255.0 + 0.5);
    }
    for (int y = 0; y < nHeight; ++y)
        for (int x = 0; x < nWidth; ++x)
            gray[std::size_t(y) * nWidth + x] = abyTable[GrayAt(x, y)];

    std::uint32_t hist[256]{};
    for (int y = 0; y < nThumbHeight; ++y)
        for (int x = 0; x < nThumbWidth; ++x) {
            int nSum = 0;
            for (int i = 0; i < k * k; ++i)
                nSum += gray[std::size_t(k * y + i / k) * nWidth + k * x + i % k];
            thumbnail[std::size_t(y) * nThumbWidth + x] = std::uint8_t(nSum / (k * k));
            ++hist[nSum / (k * k)];
        }
    const std::uint64_t ullPixels = gray.size();
    // The limit is a share of the page's pixels although thumbnail samples are counted: with
    // blocks of 2, one per cent of the page is 4 per cent of the samples.
    const bool bHalf = bPlain && ni.InImage.BitsPerPixel < 24 && hist[0] != 0;
    std::uint64_t ullDark = 0;
    nBlackPoint = 1;
    for (int i = 0; i < 256; ++i) {
        ullDark += hist[i];
        if (ullDark > ullPixels / (bHalf ? 200 : 100)) {
            nBlackPoint = std::uint8_t(i + 1);
            break;
        }
    }
}

void PlainThreshold::MarkEdges(int nSensitivity)
{
    const int T = nSensitivity;
    // nStep: to the neighbour, at the left or above
    const auto mark = [&](std::size_t i, int nStep, int nStrong, int nFar, int nWeak, int nWeakFar) {
        // The mark goes to the darker side: to i itself where the level falls, one or two samples
        // back where it rises. With T = 20 the levels 150, 125, 100 give d1 = 25 and d2 = 50, so
        // the last is marked strong although its own step is under 40.
        const int c0 = thumbnail[i], c1 = thumbnail[i - nStep], c2 = thumbnail[i - 2 * nStep];
        const int d1 = c1 - c0, d2 = c2 - c0;
        if (d1 >= T || (d2 >= T && d1 >= T / 2)) {
            if (d1 >= 2 * T)
                edges[i] |= nStrong;
            else if (d2 >= 2 * T && d1 >= T)
                edges[i] |= nFar;
            else if (c1 < 192 && c2 < 192)
                edges[i] |= d1 >= T ? nWeak : nWeakFar;
        } else if (d1 <= -T || (d2 <= -T && d1 <= -(T / 2))) {
            if (d1 <= -2 * T)
                edges[i - nStep] |= nStrong;
            else if (d2 <= -2 * T && d1 <= -T)
                edges[i - 2 * nStep] |= nFar;
            // This comes on top of a strong mark: for 100, 125, 150 and T = 20 the 100 is marked
            // strong and the 125 weak.
            if (c0 < 192) {
                if (d1 <= -T)
                    edges[i - nStep] |= nWeak;
                else
                    edges[i - 2 * nStep] |= nWeakFar;
            }
        }
    };
    for (int y = 2; y < nThumbHeight; ++y)
        for (int x = 1; x < nThumbWidth; ++x) {
            const std::size_t i = std::size_t(y) * nThumbWidth + x;
            mark(i, 1, 0xE0, 0xC0, 0xA0, 0x80);
            mark(i, nThumbWidth, 0x0E, 0x0C, 0x0A, 0x08);
        }

    std::uint32_t unStrong = 0, unAny = 0;
    for (int y = 2; y < nThumbHeight; ++y)
        for (int x = 1; x < nThumbWidth; ++x) {
            const std::uint8_t byMark = edges[std::size_t(y) * nThumbWidth + x];
            unStrong += IsStrong(byMark);
            unAny += byMark != 0;
        }
    // Strong marks are set against weak ones, with a divisor of at least 1. 30 to 80 gives 30, 60
    // to 80 gives 40, 90 to 80 gives 1, and a page without marks gives 30.
    const float fShare = float(unStrong) / float(std::max(unAny - unStrong, 1u));
    nEdgeParam = fShare < 0.5f ? 30 : fShare < 1.0f ? 40 : 1;
}

// The rectangle may reach over the sides of the page, into the next row or the one before.
void PlainThreshold::Blacken(int nRow, int nColumn, int nRows, int nColumns, int nBelow)
{
    for (int y = nRow; y < nRow + nRows; ++y)
        for (int x = nColumn; x < nColumn + nColumns; ++x) {
            // Added with a sign, as the column may be negative: column -2 of row 4 on a page 60
            // wide is pixel 238, near the end of row 3.
            const std::size_t i = std::size_t(std::int64_t(y) * nWidth + x);
            if (gray[i] < nBelow)
                result[i] = 0;
        }
}

bool PlainThreshold::LocalThreshold(const std::uint8_t *pBlock, int nMean, int *pnThreshold) const
{
    std::uint32_t c[256]{}, s[256]{};
    for (int y = -2; y <= 3; ++y)
        for (int x = -2; x <= 3; ++x)
            ++c[pBlock[std::int64_t(y) * nWidth + x]];
    for (std::uint32_t i = 0; i < 256; ++i) {
        // c[i] must still be the count of this one level; the next line makes it the count of all
        // levels up to i.
        s[i] = (i ? s[i - 1] : 0) + i * c[i];
        c[i] += i ? c[i - 1] : 0;
    }
    int t = nMean;
    // Asked only once, as any later t lies between the averages of two sides more than 5 apart.
    // Both sides then keep pixels, and neither division meets 0.
    if (c[t] == 36 || c[t] == 0)
        return false;
    for (int i = 0; i < 3; ++i) {
        const int nDark = int(s[t] / c[t]), nLight = int((s[255] - s[t]) / (36 - c[t]));
        if (nLight - nDark <= 5 || nDark == 0)
            return false;
        *pnThreshold = (nLight + nDark) / 2;
        if (std::abs(t - *pnThreshold) <= 4)
            break;
        t = *pnThreshold;
    }
    return true;
}

void PlainThreshold::ThresholdMarked(int x, int y, int nEdgeParam)
{
    const std::uint8_t *pThumb = &thumbnail[std::size_t(y) * nThumbWidth + x];
    const std::uint8_t *pEdge = &edges[std::size_t(y) * nThumbWidth + x];
    const auto cross = [&](int t) {
        Blacken(k * (y - 1), k * x, k, k, t + 1);
        Blacken(k * (y + 1), k * x, k, k, t + 1);
        Blacken(k * y, k * (x - 1), k, 3 * k, t + 1);
    };
    int t = (pThumb[-nThumbWidth] + pThumb[nThumbWidth] + pThumb[-1] + pThumb[1] + pThumb[0]) / 5;
    if (IsStrong(*pEdge)) {
        cross(t);
        return;
    }
    const bool bLow = nEdgeParam < 6, bMid = !bLow && nEdgeParam < 37;
    const bool bLeft = x < 3, bRight = !bLeft && x >= nThumbWidth - 3;
    bool bStrong = false;
    int nWeak = 1;
    for (int r = -3; r <= 3; ++r)
        for (int c = -3; c <= 3; ++c) {
            // With y at 3 and x below 3, places to the left in row -3 could lie before the start
            // of the edge map, so they are passed over, and so are their counterparts at the lower
            // right.
            if ((r == 0 && c == 0) || (bMid && c == 0 && std::abs(r) == 3) || (bLeft && r == -3 && c < 0) ||
                (bRight && r == 3 && c > 0))
                continue;
            const std::uint8_t byMark = pEdge[r * nThumbWidth + c];
            bStrong |= IsStrong(byMark);
            nWeak += byMark != 0;
        }
    // The block has counted itself, so a low parameter asks for two more marks around it and a
    // middle one for five, unless one is strong. From 37 on only a strong one will do.
    if (!bStrong && (bLow ? nWeak < 3 : bMid ? nWeak < 6 : true))
        return;
    if (!LocalThreshold(&gray[std::size_t(k) * y * nWidth + k * x], t, &t))
        return;
    if (bLow)
        Blacken(k * (y - 1), k * (x - 1), 3 * k, 3 * k, t + 1);
    else
        cross(t);
}

void PlainThreshold::FillBand(int nFirst, int nReference)
{
    const int nRows = nHeight - k * (nThumbHeight - 3);
    // Declared outside the loop so that the limit of the last block also serves the pixels to the
    // right of the blocks.
    std::uint8_t t = 0;
    for (int c = 0; c < nThumbWidth; ++c) {
        int nDark = 0, nLight = 255;
        for (int x = c ? k * c - 2 : 0; x <= k * c + 2; ++x) {
            const std::size_t i = std::size_t(nReference) * nWidth + x;
            if (result[i] == 0)
                nDark = std::max<int>(nDark, gray[i]);
            else
                nLight = std::min<int>(nLight, gray[i]);
        }
        // With the brightest black at 60 and the darkest white at 200 the limit is 180. With 150
        // and 180 the two are too close, and it becomes 165.
        t = std::uint8_t(nLight == 255 || nLight - 20 < nDark + 15 ? nDark + 15 : nLight - 20);
        Blacken(nFirst, k * c, nRows, k, t);
    }
    Blacken(nFirst, k * nThumbWidth, nRows, nWidth - k * nThumbWidth, t);
}

void PlainThreshold::Threshold(int nLevel, int nEdgeParam)
{
    if (nThumbWidth < 3 || nThumbHeight < 6) { // too small for blocks
        Blacken(0, 0, nHeight, nWidth, nLevel);
        return;
    }
    const bool bBlocks = std::int8_t(ni.OutImage.BW.Sensitivity) >= 0 && nThumbHeight > 6;
    if (bBlocks)
        for (int y = 3; y < nThumbHeight - 3; ++y) {
            for (int x = 0; x < nThumbWidth; ++x) {
                const std::size_t i = std::size_t(y) * nThumbWidth + x;
                // A block without a mark is judged by its average first: 30, 200, 200 and 200
                // average 157, so at level 100 even the 30 stays white.
                if (edges[i] != 0)
                    ThresholdMarked(x, y, nEdgeParam);
                else if (thumbnail[i] < nLevel)
                    Blacken(k * y, k * x, k, k, nLevel);
            }
            Blacken(k * y, k * nThumbWidth, k, nWidth - k * nThumbWidth, nLevel);
        }
    const int nBottom = bBlocks ? k * (nThumbHeight - 3) : 3 * k;
    // The bottom has to come first: without blocks it fills row 3 * k, from which the top band
    // then takes its limits.
    FillBand(nBottom, nBottom - 1);
    FillBand(0, 3 * k);
}
