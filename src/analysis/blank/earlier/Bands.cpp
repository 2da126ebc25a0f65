// The search for headers and footers, in a band one window high near each end of the page. For each row of a band,
// windows are laid from the paper's edge to the middle of the page, and the transitions are added up over those windows
// that begin on a dark pixel.
#include "analysis/blank/earlier/Steps.h"

#include "platform/Vectors.h"

#include <numeric>

namespace blank
{
namespace
{
// One half of a band.
struct BandHalf {
    const char *szName;
    bool bBase, bLeft;
};

constexpr BandHalf HALVES[] = {
    {"base_left", true, true},
    {"base_right", true, false},
    {"top_left", false, true},
    {"top_right", false, false},
};

Bounds BandOf(const Search &search, bool bBase)
{
    const int nHeight = search.nWindowHeight;
    const int nBegin = search.bBlackBacking ? search.content.nTop : 0;
    const int nEnd = search.bBlackBacking ? search.content.nBottom : search.ground.nRows;
    const int nTop = bBase ? nEnd - search.nBorder - nHeight : nBegin + nHeight;
    return Bounds{0, nTop, search.page.nWidth - 1, nTop + nHeight - 1} & BoundsOf(search.page);
}

template <int BYTES>
VECTOR_FORMS void AddTransitions(const std::uint8_t *pFrom, const std::uint8_t *pTo, int nPixels, int nDrop,
                                 std::uint32_t *punCounts)
{
#pragma omp simd
    for (std::ptrdiff_t x = 0; x < nPixels; ++x)
        punCounts[x] += SumOfColours<BYTES>(pFrom + x * BYTES) > SumOfColours<BYTES>(pTo + x * BYTES) + nDrop;
}

// Prefix sums: punBefore[x] is the number of the band's transitions in the columns before x. Every row lays its windows
// over the same pixels again, and with these sums a window costs one subtraction.
void SumTransitions(const Search &search, const Bounds &band, bool bRightwards, std::uint32_t *punBefore)
{
    const ConstPage &page = search.page;
    const auto add = page.IsColor() ? AddTransitions<3> : AddTransitions<1>;
    const int xFrom = bRightwards ? 0 : search.nJump, xTo = search.nJump - xFrom;
    std::fill_n(punBefore, page.nWidth + 1, 0);
    for (int y = band.nTop; y <= band.nBottom; ++y)
        add(search.Colours(xFrom, y).data(), search.Colours(xTo, y).data(), page.nWidth - search.nJump, search.nDrop,
            punBefore + 1 + xFrom);
    std::partial_sum(punBefore, punBefore + page.nWidth + 1, punBefore);
}

bool IsInHalf(const Search &search, const BandHalf &half, int x)
{
    return half.bLeft ? x < search.page.nWidth / 2 : x > search.page.nWidth / 2;
}

std::optional<int> FindPaperEdge(const Search &search, const BandHalf &half, int y)
{
    for (int x = half.bLeft ? search.content.nLeft : search.content.nRight; IsInHalf(search, half, x);
         x += half.bLeft ? 1 : -1)
        if (search.IsPaper(x, y))
            return x;
    return {};
}

std::int64_t CountWindows(const Search &search, const BandHalf &half, int xEdge, int y, const std::uint32_t *punBefore)
{
    const int nWindow = search.nWindowWidth;
    const bool bInset = half.bBase && !half.bLeft && !search.page.IsColor();
    std::int64_t llCount = 0;
    for (int x = xEdge - bInset; IsInHalf(search, half, x); x += half.bLeft ? nWindow + 1 : -nWindow - 1)
        if (search.Darkest(x, y) < search.nWhitePoint)
            llCount += half.bLeft ? punBefore[std::min(x + nWindow, search.page.nWidth)] - punBefore[x]
                                  : punBefore[x] - punBefore[std::max(x - nWindow + 1, 0)];
    return llCount;
}

// A row that shows no paper takes the edge that was found last.
bool HasContent(const Search &search, const BandHalf &half, std::optional<int> &edge, std::uint32_t *punBefore)
{
    const Bounds band = BandOf(search, half.bBase);
    SumTransitions(search, band, half.bLeft, punBefore);
    std::int64_t llDensity = 0;
    for (int y = band.nTop; y <= band.nBottom && llDensity < search.nBandLimit; ++y) {
        if (const std::optional<int> found = FindPaperEdge(search, half, y))
            edge = found;
        if (edge)
            llDensity = search.Density(CountWindows(search, half, *edge, y, punBefore));
    }
    const bool bContent = llDensity >= search.nBandLimit;
    QM_LOG(TEST_VALUES, "%s%s: %s%s=%d tr_var=%ld Intline2=%d\n", half.szName, bContent ? "(R)" : "",
           half.bLeft ? "j_str" : "j_end", search.page.IsColor() ? "_byte" : "",
           edge.value_or(-1) * search.page.PixelBytes(), llDensity, search.nBandLimit);
    return bContent;
}
} // namespace

BlankVerdict SearchBands(const Search &search)
{
    const Buffer<std::uint32_t> before = MakeBuffer<std::uint32_t>(search.page.nWidth + 1);
    // A page lower than one window has no bands; callers expect that to be reported as a lack of memory.
    if (!before || search.nWindowHeight > search.page.nHeight)
        return LOW_MEMORY;
    std::optional<int> leftEdge, rightEdge; // a colour page keeps them from the base band to the top band
    for (const BandHalf &half : HALVES) {
        std::optional<int> &edge = half.bLeft ? leftEdge : rightEdge;
        if (!search.page.IsColor())
            edge = !half.bLeft ? search.content.nRight : half.bBase ? 0 : search.content.nLeft;
        if (HasContent(search, half, edge, before.get()))
            return NOT_BLANK;
    }
    return BLANK;
}
} // namespace blank
