// The second threshold method, step by step and pixel by pixel as it is defined, on a padded page and with nothing left
// out. The library gets the same bits faster.
#pragma once

#include "bilevel/regions/Steps.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <vector>

using namespace bilevel;

namespace reference
{
using Bytes = std::vector<std::uint8_t>;

// Sizes with a margin of m on every side, in pixels and in thumbnail pixels of k by k. A cell is
// two thumbnail pixels wide and high, and ver has one row more than the page fills. W = H = 100
// with k = m = 4 gives P = 108, tw = 33, hor = 12 and ver = 13. Later initialisers read earlier
// members, so the order of declaration matters.
struct Page {
    int W, H, k, m;
    int P = W + 2 * m, L = H + 2 * m;
    int tw = W / k + 2 * m, th = H / k + 2 * m;
    int hor = W / k / 2, ver = H / k / 2 + 1;
    Bytes buffer = Bytes(std::size_t(P) * L);
    Bytes thumbnail = Bytes(std::size_t(tw) * th), region = thumbnail, classes = thumbnail;

    std::uint8_t *Pixel(int y, int x) { return &buffer[std::size_t(y + m) * P + std::size_t(x + m)]; }
    // Unlike Pixel this adds no margin: the first page pixel is T(m, m).
    int T(int y, int x) const { return thumbnail[std::size_t(y) * tw + std::size_t(x)]; }
};

inline Buffer<std::uint8_t> Copy(const Bytes &bytes)
{
    Buffer<std::uint8_t> copy = MakeBuffer<std::uint8_t>(bytes.size());
    std::copy(bytes.begin(), bytes.end(), copy.get());
    return copy;
}

// Gray plane and thumbnail, without the rows above and below.

inline std::uint8_t GrayOf(const std::uint8_t *pPixel, int nPixelBytes, int nFilter)
{
    if (nPixelBytes == 1)
        return pPixel[0];
    if (nFilter > 0)
        return pPixel[nFilter - 1];
    // The weights add up to ten, so the result fits a byte: 200, 100, 50 gives 1250 / 10 = 125.
    return std::uint8_t((3 * pPixel[0] + 6 * pPixel[1] + pPixel[2]) / 10);
}

inline void PadReduce(Page &page, const std::uint8_t *pSrc, std::int64_t llStride, int nPixelBytes, int nFilter)
{
    // The side margins repeat the outermost pixel of each row.
    for (int y = 0; y < page.H; ++y)
        for (int x = -page.m; x < page.W + page.m; ++x)
            *page.Pixel(y, x) =
                GrayOf(pSrc + y * llStride + std::clamp(x, 0, page.W - 1) * nPixelBytes, nPixelBytes, nFilter);
    // Only whole blocks count: with W = 103 and k = 4 the last three columns reach no thumbnail
    // pixel.
    const int nWidth = page.W / page.k, nHeight = page.H / page.k;
    for (int Y = 0; Y < nHeight; ++Y)
        for (int X = -page.m; X < nWidth + page.m; ++X) {
            int nSum = 0;
            for (int i = 0; i < page.k * page.k; ++i)
                nSum += *page.Pixel(page.k * Y + i / page.k, page.k * std::clamp(X, 0, nWidth - 1) + i % page.k);
            page.thumbnail[std::size_t(Y + page.m) * page.tw + X + page.m] = std::uint8_t(nSum / (page.k * page.k));
        }
}

inline void FillVerticalMargins(Bytes &plane, int nWidth, int nHeight, int nMargin)
{
    for (int i = 0; i < nMargin; ++i) {
        std::copy_n(&plane[std::size_t(nMargin) * nWidth], nWidth, &plane[std::size_t(i) * nWidth]);
        std::copy_n(&plane[std::size_t(nHeight - nMargin - 1) * nWidth], nWidth,
                    &plane[std::size_t(nHeight - 1 - i) * nWidth]);
    }
}

// Before the rows above and below the page are filled: the row after the last one still holds zeros.
inline void MeasurePaperHistogram(Page &page, const PaperRect &area, int nLow, int nHigh, std::uint32_t *pHist,
                                  std::uint32_t *punCount, std::uint8_t *pbyMean)
{
    std::uint64_t ullSum = 0, ullCount = 0;
    for (int y = area.top; y <= area.bottom; ++y) {
        const auto inBand = [&](int x) { return *page.Pixel(y, x) >= nLow && *page.Pixel(y, x) <= nHigh; };
        int nLeft = area.left, nRight = area.right - 1;
        // Only backing joined to the ends of a row is cut off; the same levels between paper
        // pixels count. In a row that is all backing, nLeft passes nRight and nothing is counted.
        while (nLeft <= nRight && inBand(nLeft))
            ++nLeft;
        while (nRight >= nLeft && inBand(nRight))
            --nRight;
        for (int x = nLeft; x <= nRight; ++x) {
            ++pHist[*page.Pixel(y, x)];
            ullSum += *page.Pixel(y, x);
            ++ullCount;
        }
    }
    *punCount = std::uint32_t(ullCount);
    *pbyMean = ullCount ? std::uint8_t(ullSum / ullCount) : 0;
}

// Gradient maps and classes

struct Map {
    int tw, th;
    std::vector<int> sums = std::vector<int>(std::size_t(tw) * th);
    Bytes bytes = Bytes(std::size_t(tw) * th);
    // Starting at 255 keeps Normalise from stretching weak gradients: it scales down, and only
    // when a sum went above 255.
    int nMax = 255;

    int &At(int y, int x) { return sums[std::size_t(y) * tw + std::size_t(x)]; }
    void Set(int y, int x, int nValue)
    {
        At(y, x) = nValue;
        nMax = std::max(nMax, nValue);
    }
    void Add(int y, int x, int nValue) { Set(y, x, At(y, x) + nValue); }
};

// Credits the gradients at one pixel to the darker side of the edge. Calls must come in raster
// order: Set replaces what the pixels above and to the left added to this place, while shares from
// the right and from below arrive later and stay. The 5 by 5 part reaches two rows down and the
// bottom row of the area is included, so an area that ends with the page needs a margin of at
// least 3.
inline void Gradients(const Page &page, Map &map33, Map &map55, int y, int x)
{
    const auto t = [&](int dy, int dx) { return page.T(y + dy, x + dx); };
    const auto column = [&](int dx, int n) { return t(-n, dx) + 2 * t(0, dx) + t(n, dx); };
    const auto row = [&](int dy, int n) { return t(dy, -n) + 2 * t(dy, 0) + t(dy, n); };
    const int gx = column(1, 1) - column(-1, 1), gy = row(1, 1) - row(-1, 1);
    map33.Add(gy < 0 ? y + 1 : y - 1, x, std::abs(gy));
    map33.Add(y, gx < 0 ? x + 1 : x - 1, std::abs(gx));
    map33.Set(y, x,
              std::abs(gx) + std::abs(gy) + std::abs(column(0, 1) - column(-1, 1)) + std::abs(row(0, 1) - row(-1, 1)));

    const int gx5 = column(2, 2) - column(-2, 2), gy5 = row(2, 2) - row(-2, 2);
    const int dv = gy5 < 0 ? 2 : -2, dh = gx5 < 0 ? 2 : -2, nCorner = t(dv, dh);
    // The amount goes to the side pixel, or to the corner if that is no brighter, or to the centre
    // if that is darker still. With centre 100, side 120 and corner 90 the corner gets it; with
    // corner 110 the centre does.
    const auto add = [&](int dy, int dx, int nAmount) {
        if (t(dy, dx) >= nCorner)
            dy = dv, dx = dh;
        if (t(0, 0) < t(dy, dx))
            dy = dx = 0;
        map55.Add(y + dy, x + dx, nAmount);
    };
    add(dv, 0, std::abs(gy5));
    add(0, dh, std::abs(gx5));
}

struct Normalised {
    std::uint32_t hist[257] = {};
    std::uint32_t unSum = 1;
};

inline Normalised Normalise(Map &map, const PaperRect &area)
{
    Normalised result;
    for (int y = area.top; y <= area.bottom; ++y)
        for (int x = area.left; x < area.right; ++x) {
            // With nMax at 1000 a sum of 500 becomes 127. Pixels outside the area keep byte 0,
            // which Classify does not count as a mark.
            const std::uint8_t byValue = std::uint8_t(map.At(y, x) * 255 / map.nMax);
            map.bytes[std::size_t(y) * map.tw + std::size_t(x)] = byValue;
            ++result.hist[byValue];
            result.unSum += byValue;
        }
    return result;
}

// Finds where the main peak of the gradient histogram has run out. The more the histogram zigzags,
// the more often it is smoothed; then the search walks up from the fullest level among 3 to 127
// until the counts are low and nearly flat.
inline int EdgeThreshold(Normalised &norm, std::uint32_t unCount, bool b55)
{
    std::uint32_t(&h)[257] = norm.hist;
    const std::uint32_t a = std::uint32_t(unCount * 0.007);
    int i = 1, n = 0;
    // Turns are counted from two neighbouring levels above 0.7 percent of unCount up to two below
    // it. If there is no such start, n stays 0 and one smoothing pass is made.
    while (i < 128 && !(h[i] > a && h[i + 1] > a))
        ++i;
    for (; i < 128 && !(h[i] < a && h[i + 1] < a); ++i)
        n += (h[i] < h[i - 1] && h[i] < h[i + 1]) || (h[i] > h[i - 1] && h[i] > h[i + 1]);
    n = n > 8 ? 9 : n == 0 ? 1 : n;
    // The smoothing works in place: h[j - 2] and h[j - 1] already hold values of this pass, so a
    // separate output array would give other thresholds.
    for (; n > 0; --n)
        for (int j = 3; j <= 124; ++j)
            h[j] = (h[j - 2] + h[j - 1] + h[j] + h[j + 1] + h[j + 2]) / 5;
    int best = 3;
    for (int j = 4; j <= 127; ++j)
        if (h[j] > h[best])
            best = j;
    const std::uint32_t b = std::uint32_t(b55 ? h[best] * 0.1 : unCount * 0.006);
    const std::uint32_t c = std::uint32_t(b55 ? h[best] * 0.005 : unCount * 0.0003);
    int t = best + 1;
    while (t < 254 && !(h[t] < b && h[t] < h[t + 1] + c))
        ++t;
    const int nMean = std::uint8_t(norm.unSum / unCount + 1);
    // A threshold at or below the mean moves halfway up to it: 20 with a mean of 30 gives 25.
    return t <= nMean ? (t + nMean) / 2 : t;
}

struct Thresholds {
    int thr33, thr55; // as found; shifted by the sensitivity afterwards
    // A sensitivity of 20 changes nothing; 25 turns 30 into 35, and 5 turns 10 into 0 instead of
    // -5.
    int Shifted(int thr, int nSensitivity) const
    {
        return thr - 20 + nSensitivity < 0 ? 0 : std::uint8_t(thr - 20 + nSensitivity);
    }
};

// The area in thumbnail pixels.
inline Thresholds Classify(Page &page, const PaperRect &area, int nSensitivity)
{
    Map map33{page.tw, page.th}, map55{page.tw, page.th};
    for (int y = area.top; y <= area.bottom; ++y)
        for (int x = area.left; x < area.right; ++x)
            Gradients(page, map33, map55, y, x);
    Normalised norm33 = Normalise(map33, area), norm55 = Normalise(map55, area);
    // Counted from the corner of the thumbnail, margin included: an area from 4 to 29 both ways
    // gives 29 * 30 = 870, not the 25 * 26 pixels visited.
    const std::uint32_t unCount = std::uint32_t(area.right) * std::uint32_t(area.bottom + 1);
    const Thresholds found{EdgeThreshold(norm33, unCount, false), EdgeThreshold(norm55, unCount, true)};

    const int thr33 = found.Shifted(found.thr33, nSensitivity), thr55 = found.Shifted(found.thr55, nSensitivity);
    const auto place = [&](int y, int x) { return std::size_t(y) * page.tw + std::size_t(x); };
    // Codes replace the normalised values in place: 77 for an edge in the 3 by 3 map, 129 for one
    // found only in the 5 by 5 map, 254 for none. The edge codes are odd, so their lowest bit can
    // be counted.
    page.classes = map33.bytes;
    for (int y = area.top; y < area.bottom; ++y)
        for (int x = area.left; x < area.right; ++x) {
            std::uint8_t &e33 = page.classes[place(y, x)];
            // Bright pixels need five more than dark ones: with thr33 at 30, a value of 33 is an
            // edge at gray 100 but not at gray 200.
            if (e33 < thr33)
                e33 = map55.bytes[place(y, x)] < thr55 ? 254 : 129;
            else if (page.T(y, x) < 128)
                e33 = 77;
            else
                e33 = e33 < thr33 + 5 ? 254 : 77;
            // The pixel just coded completes the 5 by 5 block whose centre lies two up and two to
            // the left. That centre stays an edge only with at least two other marks around it.
            // The last two rows and columns of the area never become a centre and keep their
            // codes.
            int nMarks = 0;
            for (int i = 0; i < 25; ++i)
                nMarks += page.classes[place(y - i / 5, x - i % 5)] & 1;
            std::uint8_t &centre = page.classes[place(y - 2, x - 2)];
            if (!(centre & 1) || nMarks <= 2)
                centre = 254;
        }
    return found;
}

// Widens edges by one pixel into flat neighbours. None of the new codes is 77 or 129, so they do
// not spread further. The first match in the list wins: with edges to the left and above, the code
// is 128.
inline void sDilation(Page &page)
{
    constexpr struct {
        int dy, dx;
        std::uint8_t byCode;
    } NEIGHBOURS[] = {{0, -1, 128}, {0, 1, 64}, {-1, 0, 32}, {1, 0, 16},
                      {-1, -1, 8},  {-1, 1, 4}, {1, -1, 2},  {1, 1, 1}};
    const Bytes classes = page.classes;
    for (int y = 1; y < page.th - 1; ++y)
        for (int x = 1; x < page.tw - 1; ++x)
            for (const auto &n : NEIGHBOURS) {
                const int nNeighbour = classes[std::size_t(y + n.dy) * page.tw + std::size_t(x + n.dx)];
                std::uint8_t &byClass = page.classes[std::size_t(y) * page.tw + std::size_t(x)];
                if (byClass == 254 && (nNeighbour == 77 || nNeighbour == 129))
                    byClass = n.byCode;
            }
}

// Cells: the cell map fills the first ver rows, the area map begins at row ver - 1.

inline void BackgroundSeparation(const Page &page, std::uint8_t *pCellMap, const ThresholdContext &context, int bg,
                                 int absBlack)
{
    // Gives the area map a gray level per cell, derives limits from the peaks and valleys, then
    // writes the limit for each cell to the cell map. In both maps 128 stands for backing.
    const int cw = page.hor, ch = page.ver - 1, T = context.nSensitivity;
    std::uint8_t *pArea = pCellMap + cw * ch;
    std::copy_n(pArea, cw * ch, pCellMap);
    for (int r = 0; r < ch; ++r)
        for (int c = 0; c < cw; ++c) {
            std::uint8_t *p = pArea + r * cw + c;
            // Backing stays backing in the first and last row, or with at least two backing
            // neighbours; otherwise it is measured like paper. A measured 128 is stored as 129, so
            // it cannot be mistaken for backing later.
            if (*p == 128) {
                int n = 0;
                if (r > 0 && r < ch - 1)
                    for (int d : {-cw - 1, -cw, -cw + 1, -1, 1, cw - 1, cw, cw + 1})
                        n += p[d] == 128;
                if (r == 0 || r == ch - 1 || n >= 2)
                    continue;
            }
            // The darker pixel of each row, averaged: 200, 100 over 90, 180 gives (100 + 90) / 2 =
            // 95.
            const int y = page.m + 2 * r, x = page.m + 2 * c;
            const int v =
                (std::min(page.T(y, x), page.T(y, x + 1)) + std::min(page.T(y + 1, x), page.T(y + 1, x + 1))) / 2;
            *p = std::uint8_t(v == 128 ? 129 : v);
        }

    // n becomes the index of the first valley at 128 or above. Without one n stays 10, E8 and E9
    // stay 0, and the test E9 <= E8 in quantise holds.
    int pk[11] = {}, e[11] = {}, n = 10, E8 = 0, E9 = 0;
    for (int i = 0; i < 10; ++i) {
        pk[i] = context.peak[i];
        e[i] = context.valley[i];
        if (e[i] >= 128) {
            n = i;
            E8 = context.valley[8];
            E9 = context.valley[9];
            break;
        }
    }
    e[0] = std::max(e[0], 15);
    if (n == 0) {
        e[0] = pk[0] < 64 ? 127 : absBlack;
    } else {
        int j = 0;
        while (j < n && pk[j] <= 128)
            ++j;
        // Puts an extra limit between a dark valley and a bright peak. Peaks 40 and 200, valleys
        // 80 and 150 and T = 20 give n = j = 1; the limits become 80, 96, 150 and n becomes 2, so
        // levels from 96 up turn into 255.
        if (j > 0 && j < 10 && e[j] < 256 && e[j - 1] < 96 && pk[j] > 163) {
            e[std::min(j + 1, 9)] = e[j];
            e[j] = 116 - T;
            ++n;
        }
    }
    const int last = std::clamp(n - 1, 0, 9);

    const auto quantise = [&](int v) {
        if (v >= e[last] || v >= 128)
            return v == 128 ? 128 : 255;
        if ((E9 == 128 || E9 <= E8) && pk[0] >= 15 && pk[0] <= 128) {
            for (int j = 0; j <= std::min(last, 4); ++j)
                if (v <= e[j] && pk[j + 1] <= 127)
                    return e[j];
            return 255;
        }
        if (v <= e[0])
            return e[0];
        for (int j = 1; j <= std::min(last, 4); ++j)
            if (v <= e[j] && pk[j + 1] <= 254)
                return e[j];
        return 255;
    };
    for (int r = 0; r < ch; ++r) {
        const std::uint8_t *v = pArea + r * cw;
        std::uint8_t *map = pCellMap + r * cw;
        const int nStep = r == 0 || r == ch - 1 ? context.nSensitivityHalf : 5;
        // Up to two cells at each row end join the backing: the first if it is darker than bg by
        // more than nStep but brighter than the first peak, the second if it lies between that
        // peak and 128. With pk[0] = 10, bg = 60 and a step of 5, level 50 joins and 56 does not.
        const auto isEdge = [&](int c) { return pk[0] < bg && bg < 128 && pk[0] < v[c] && v[c] + nStep < bg; };
        const auto isDark = [&](int c) { return pk[0] < v[c] && v[c] < 128; };
        int from = 0, to = cw;
        while (from < cw && v[from] == 128)
            map[from++] = 128;
        if (from < cw && isEdge(from)) {
            map[from++] = 128;
            if (from < cw && isDark(from))
                map[from++] = 128;
        }
        while (to > from && v[to - 1] == 128)
            map[--to] = 128;
        if (to > from && isEdge(to - 1)) {
            map[--to] = 128;
            if (to > from && isDark(to - 1))
                map[--to] = 128;
        }
        for (int c = from; c < to; ++c)
            map[c] = std::uint8_t(quantise(v[c]));
    }
}

// Tells open paper from gaps in content: a 255 cell whose neighbours form none of the listed
// patterns becomes 254, the others can be filled from an adjoining cell. Patterns are read from an
// unchanged copy, so cells changed earlier do not alter them. The whole border ends as 128.
inline void Connect2(std::uint8_t *pMap, int width, int height)
{
    constexpr int ENCLOSED[] = {31,  90,  91,  93,  94,  95,  107, 115, 119, 122, 123, 125,
                                126, 127, 186, 187, 190, 191, 206, 207, 214, 218, 219, 221,
                                222, 223, 238, 239, 243, 247, 248, 250, 251, 253, 254, 255};
    const Bytes map(pMap, pMap + width * height);
    Bytes scratch = map;
    for (int y = 1; y < height - 1; ++y) {
        scratch[std::size_t(y * width)] = scratch[std::size_t(y * width + width - 1)] = 128;
        for (int x = 1; x < width - 1; ++x) {
            const std::uint8_t *m = &map[std::size_t(y * width + x)];
            std::uint8_t *s = &scratch[std::size_t(y * width + x)];
            // One bit per neighbour, from the upper left as 128 to the lower right as 1, set when
            // it is not 255. So 31 means left, right and all three below.
            int code = 0;
            for (int d : {-width - 1, -width, -width + 1, -1, 1, width - 1, width, width + 1})
                code = code << 1 | (m[d] != 255);
            if (*m == 255 && std::find(std::begin(ENCLOSED), std::end(ENCLOSED), code) == std::end(ENCLOSED)) {
                *s = 254;
            } else if (*s != 255) {
                // Despite its name, m[unless] must differ from 255 for the copy to happen. The
                // first cell to reach a gap fills it, but a cell with an open pattern still
                // becomes 254 in its own turn.
                const auto copy = [&](int to, int unless) {
                    if (m[unless] != 255 && s[to] == 255)
                        s[to] = *m;
                };
                copy(width, width + 1);
                copy(width, width - 1);
                copy(1, width + 1);
                copy(-1, width - 1);
                copy(-width, -width + 1);
                copy(-width, -width - 1);
                copy(-1, -width - 1);
                copy(1, -width + 1);
                // Below 8 there is nothing beside or above the cell, only perhaps below it.
                if (code < 8)
                    *s = 254;
            }
        }
    }
    std::fill_n(scratch.begin(), width, 128);
    std::fill_n(scratch.end() - width, width, 128);
    std::copy(scratch.begin(), scratch.end(), pMap);
}

// Regions, cell by cell. False when there are too many labels.
struct Label {
    // Label 0 means none in both families. For a blank label nPartner is the content label above
    // its first cell; for content it is the blank region joined to it last.
    int nParent, nCells = 0, nMin = 255, nPartner = 0;
    std::vector<std::uint32_t> hist{};
};

inline int Root(const std::vector<Label> &labels, int n)
{
    while (labels[std::size_t(n)].nParent != n)
        n = labels[std::size_t(n)].nParent;
    return n;
}

// Upper limit for the content labels, label 0 included. With W = H = 100 and k = m = 4 the first
// term is 156 / 16 = 9 and the second 50160 / 1024 = 48, so the limit is nine.
inline std::int64_t HistogramCount(const Page &page)
{
    const std::int64_t value = page.hor * page.ver, A = (page.tw + 1) * (page.th + 1), PL = page.P * page.L;
    const std::int64_t count = page.W * page.H, number = count + std::max(count, 4 * A) + 2 * A + PL;
    const std::int64_t MemSize = number + 4 * PL;
    const std::int64_t pLong = PL + A + A + 2 * A + std::max(2 * A, PL), n = value / 8;
    const std::int64_t pBlankLine = pLong + 8 * value + 32 * n + 12 * n + 8 + 4 * page.hor;
    const std::int64_t pFlat = MemSize - 2 * value - page.hor;
    return std::min(std::min((MemSize - (page.hor + 2) - pBlankLine) / 32, value) / 16,
                    (pFlat - pBlankLine - 4 * (page.hor + 2)) / 1024);
}

// Joins cells into content and blank regions, finds one threshold per content region and spreads
// it over the thumbnail. A false result comes before page.region is touched, so the caller can
// still turn to FlatColor.
inline bool RegionThresholds(Page &page, const std::uint8_t *pCellMap, const ThresholdContext &context)
{
    const int hor = page.hor, ver = page.ver;
    const std::uint8_t *pLevels = pCellMap + hor * (ver - 1);
    std::vector<Label> families[2] = {{{0}}, {{0}}}; // content, blank
    std::vector<int> labels(std::size_t(hor * ver));
    const auto isBlank = [&](int y, int x) { return pCellMap[y * hor + x] == 254 || pCellMap[y * hor + x] == 128; };
    for (int y = 0; y < ver; ++y)
        for (int x = 0; x < hor; ++x) {
            const bool bBlank = isBlank(y, x);
            std::vector<Label> &family = families[bBlank];
            int nLabel = 0;
            // Looks only at neighbours that already have a label. Where two labels meet, the
            // larger root gets the smaller one as its parent, so chains lead downwards and Root
            // ends.
            for (const auto &[dy, dx] : {std::pair(0, -1), std::pair(-1, -1), std::pair(-1, 0), std::pair(-1, 1)}) {
                if (y + dy < 0 || x + dx < 0 || x + dx >= hor || isBlank(y + dy, x + dx) != bBlank)
                    continue;
                const int nOther = Root(family, labels[std::size_t((y + dy) * hor + x + dx)]);
                if (nLabel != 0)
                    family[std::size_t(std::max(nLabel, nOther))].nParent = std::min(nLabel, nOther);
                nLabel = nLabel == 0 ? nOther : std::min(nLabel, nOther);
            }
            if (nLabel == 0) {
                nLabel = int(family.size());
                family.push_back({nLabel});
                if (y > 0 && bBlank && !isBlank(y - 1, x))
                    family.back().nPartner = labels[std::size_t((y - 1) * hor + x)];
            }
            labels[std::size_t(y * hor + x)] = nLabel;
        }
    std::vector<Label> &content = families[0], &blank = families[1];
    if (std::int64_t(content.size()) > HistogramCount(page) || int(blank.size()) > hor * ver / 8)
        return false;

    // With each label replaced by its root, counts and minima gather there and merged labels keep
    // zero cells.
    for (int i = 0; i < hor * ver; ++i) {
        std::vector<Label> &family = families[isBlank(0, i)];
        Label &region = family[std::size_t(labels[std::size_t(i)] = Root(family, labels[std::size_t(i)]))];
        ++region.nCells;
        region.nMin = std::min<int>(region.nMin, pCellMap[i]);
    }
    int nBackground = 0;
    for (int i = 1; i < int(blank.size()); ++i)
        if (blank[std::size_t(i)].nCells > blank[std::size_t(nBackground)].nCells)
            nBackground = i;
    for (int j = 1; j < int(std::min(content.size(), blank.size())); ++j) {
        const int nRegion = Root(blank, j);
        if (nRegion == nBackground)
            continue;
        Label &R = content[std::size_t(Root(content, blank[std::size_t(j)].nPartner))];
        // Adds up the blanks of one content region: with blanks of 5 and 7 cells the first becomes
        // the partner, then the second takes over its count and holds 12.
        if (R.nPartner != 0 && nRegion == j)
            blank[std::size_t(j)].nCells += blank[std::size_t(R.nPartner)].nCells;
        R.nPartner = nRegion;
    }
    // The histogram takes gray levels from the area map, not limits from the cell map. Connect2
    // has overwritten the first row of that area map with 128, but the cells of that row are blank
    // and skipped.
    for (int i = 0; i < hor * ver; ++i)
        if (!isBlank(0, i)) {
            Label &region = content[std::size_t(labels[std::size_t(i)])];
            region.hist.resize(256);
            ++region.hist[pLevels[i]];
        }
    for (Label &region : content) {
        std::uint32_t hist[256];
        std::copy(region.hist.begin(), region.hist.end(), hist);
        // Smaller regions keep their lowest limit. The test also leaves out label 0 and merged
        // labels, which have no histogram.
        if (region.nCells > 36)
            region.nMin = PrintThreshold(hist, region.nCells, region.nMin,
                                         region.nPartner ? blank[std::size_t(region.nPartner)].nCells : 0, context);
    }
    // Each cell covers two by two thumbnail pixels: with hor = 12, i = 51 is y = 2, x = 3 and so
    // cell 13.
    for (int i = 0; i < 4 * hor * ver; ++i) {
        const int y = i / (2 * hor), x = i % (2 * hor), nCell = y / 2 * hor + x / 2;
        const int v = !isBlank(0, nCell)       ? content[std::size_t(labels[std::size_t(nCell)])].nMin
                      : pCellMap[nCell] == 128 ? 128
                                               : 255;
        page.region[std::size_t(page.m + y) * page.tw + std::size_t(page.m + x)] = std::uint8_t(v);
    }
    return true;
}

// Strips

inline std::uint8_t LocalMean(Page &page, int y, int x)
{
    // The window leans to the lower right: m = 4 takes offsets -3 to 4, 64 pixels. Near the page's
    // edge it reads the margins, which must be filled by then.
    std::uint32_t unSum = 0;
    for (int dy = -page.m + 1; dy <= page.m; ++dy)
        for (int dx = -page.m + 1; dx <= page.m; ++dx)
            unSum += *page.Pixel(y + dy, x + dx);
    return std::uint8_t(unSum / std::uint32_t(4 * page.m * page.m));
}

inline void MakeTable(std::uint8_t (&table)[256], int nBase, int nSensitivity)
{
    // Base 299 and sensitivity 20 give a factor of 0.93, so a mean of 150 turns into a limit of
    // 139. The factor is rounded to float once; other arithmetic could shift an entry by one.
    const float f = float((nBase - nSensitivity) * (1.0 / 300));
    for (int i = 0; i < 256; ++i)
        table[i] = std::uint8_t(int(float(i) * f));
}

inline Bytes ThresholdStrips(Page &page, const PaperRect &area, int nSensitivity)
{
    // Flat pixels are compared with the level of their region, edge pixels first with a share of
    // their local mean. The levels written are at most 64 or at least 129, so byThreshold, between
    // 65 and 128, decides only for pixels left gray: those outside the area or in regions marked
    // 128 or 254.
    std::uint8_t lutA[256], lutB[256];
    MakeTable(lutA, 299, nSensitivity);
    MakeTable(lutB, 287, nSensitivity);
    Bytes out(std::size_t(page.W) * page.H);
    const auto at = [&](int y, int x) -> std::uint8_t & { return out[std::size_t(y) * page.W + std::size_t(x)]; };
    for (int y = 0; y < page.H; ++y)
        for (int x = 0; x < page.W; ++x)
            at(y, x) = *page.Pixel(y, x);
    for (int y = area.top; y < area.bottom; ++y)
        for (int x = area.left; x < area.right; ++x) {
            const std::size_t place = std::size_t(y / page.k + page.m) * page.tw + std::size_t(x / page.k + page.m);
            const int c = page.region[place], cl = page.classes[place], s = *page.Pixel(y, x);
            if (c != 128 && c != 254) {
                if (cl == 254)
                    at(y, x) = c == 255 ? 255 : c == 127 ? (s > 95 ? 164 : 64) : c <= s ? 164 : 64;
                else if (s < (cl == 77 ? lutA : lutB)[LocalMean(page, y, x)])
                    at(y, x) = 0;
                else
                    at(y, x) = c == 255 ? 255 : c == 127 ? (s >= 96 ? 129 : 32) : c <= s ? 129 : 32;
            }
            // The 3 by 3 block ending here is now complete. Its centre is dark, so a count of one
            // means that it stands alone, and it is whitened.
            if (y < 2 || x < 2 || at(y - 1, x - 1) >= 128)
                continue;
            int nDark = 0;
            for (int i = 0; i < 9; ++i)
                nDark += at(y - i / 3, x - i % 3) < 128;
            if (nDark == 1)
                at(y - 1, x - 1) = 255;
        }
    return out;
}

// All together

enum Path { NOT_TAKEN, BLANK, SHARP, REGIONS, FLAT_AREAS };

struct Result {
    Path path = NOT_TAKEN;
    Bytes gray;               // W * H
    std::uint8_t byThreshold; // parts it into black and white
};

// Runs the steps in an order they depend on: paper edge, channel, gray plane, histogram, margins,
// edge classes, then either the plain gray page or cells, regions and strips. ni is a copy, so the
// padded sizes do not reach the caller.
inline Result Threshold(const std::uint8_t *pSrc, NIDATA ni, int nReduction, int nMargin)
{
    Page page{int(ni.InImage.Pixel), int(ni.InImage.Line), nReduction, nMargin};
    PageStudy steps{page.W, page.H, nReduction, nMargin};
    ThresholdContext &context = steps.context;
    // T0 keeps the sensitivity as given for Classify and the sharp test; the one in the context
    // rises by 5 when a channel is chosen, which is why its half is derived again later.
    const int T0 = context.nSensitivity = ni.OutImage.BW.Sensitivity;
    context.nSensitivityHalf = T0 / 2;

    Bytes flat(std::size_t(2 * page.hor * page.ver + page.hor));
    ni.InImage.Pixel = std::uint32_t(page.P);
    ni.InImage.Line = std::uint32_t(page.L);
    if (const int nResult = DetectPaperEdge(context, pSrc, flat.data(), &ni, page.W, page.H, page.k, page.m))
        return {nResult == SS_BLANKPAGE ? BLANK : NOT_TAKEN, {}, 0};
    PaperRect &area = context.ImageArea;
    area = {std::max(area.left, 0), std::max(area.top, 0), area.right, area.bottom};
    steps.byBacking = ni.InImage.BackgroundColor;

    const int nPixelBytes = ni.InImage.BitsPerPixel / 8;
    int nFilter = std::min<int>(ni.OutImage.BW.ColorFilter, 3);
    pSrc += nPixelBytes == 4 && (ni.InImage.ScanMode & 16);
    if (nPixelBytes > 1 && nFilter == 0) {
        nFilter = ChooseChannel(steps, pSrc, ni.InImage.BytesPerLine, nPixelBytes);
        context.nSensitivity += nFilter ? 5 : 0;
    }
    PadReduce(page, pSrc, ni.InImage.BytesPerLine, nPixelBytes, nFilter);
    // With bkmax at zero the single backing level serves as the range. It is widened by ten each
    // way: 20 gives 10 to 30.
    const int nLow = context.bkmax ? context.bkmin : steps.byBacking,
              nHigh = context.bkmax ? context.bkmax : steps.byBacking;
    std::uint32_t hist[PEAK_HISTOGRAM]{}, unCount = 0;
    MeasurePaperHistogram(page, area, std::max(nLow - 10, 0), std::min(nHigh + 10, 255), hist, &unCount, &steps.byMean);
    AnalyseHistogramLevels(steps, hist, unCount);
    const int absBlack = std::min<int>(steps.byBlack, context.valley[9]);
    // Classify and LocalMean read these margins, so they are filled first.
    FillVerticalMargins(page.buffer, page.P, page.L, page.m);
    FillVerticalMargins(page.thumbnail, page.tw, page.th, page.m);
    context.nSensitivityHalf = context.nSensitivity / 2;
    context.nSensitivityDouble = context.nSensitivity * 2;

    const int k = page.k, m = page.m;
    const Thresholds found =
        Classify(page, {area.left / k + m, area.top / k + m, area.right / k + m, area.bottom / k + m}, T0);
    Result result{REGIONS, {}, std::clamp<std::uint8_t>(steps.byMean, 65, 128)};
    if (steps.bBlackAndWhite || (context.valley[9] < 64 && found.thr33 >= 40 && context.valley[1] >= 128 &&
                                 found.Shifted(found.thr33, T0) > 20)) {
        for (int y = 0; y < page.H; ++y)
            result.gray.insert(result.gray.end(), page.Pixel(y, 0), page.Pixel(y, 0) + page.W);
        const auto isShaded = [](int nLevel) { return nLevel >= 65 && nLevel < 128; };
        // On 10000 pixels, more than 625 of these middle levels move the limit down to 65, so that
        // they are no longer split.
        if (16 * std::count_if(result.gray.begin(), result.gray.end(), isShaded) > page.W * page.H)
            result.byThreshold = 65;
        result.path = SHARP;
        return result;
    }
    BackgroundSeparation(page, flat.data(), context, steps.byBacking, absBlack);
    if (page.hor * page.ver >= 8)
        Connect2(flat.data(), page.hor, page.ver);
    // Fewer than eight cells skip both Connect2 and the regions. FlatColor works on copies, and
    // only its regions are taken back.
    if (page.hor * page.ver < 8 || !RegionThresholds(page, flat.data(), context)) {
        result.path = FLAT_AREAS;
        steps.cells = Copy(flat);
        steps.classes = Copy(page.classes);
        steps.regions = Copy(page.region);
        FlatColor(steps);
        std::copy_n(steps.regions.get(), page.region.size(), page.region.begin());
    }
    if (k < 4)
        sDilation(page);
    result.gray = ThresholdStrips(page, area, context.nSensitivity);
    return result;
}
} // namespace reference
