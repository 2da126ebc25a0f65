// The threshold of a block on a weak edge. The edge is noise unless a strong edge lies within three blocks or, on some
// pages, enough weak ones. Otherwise the 6 x 6 pixels round the block's corner are split into dark and light, and the
// threshold is the middle between the two means.
#include "bilevel/blocks/EdgePixel.h"

#include "bilevel/blocks/EdgeMap.h"
#include "platform/Intrinsics.h"

#include <cstdlib>
#include <cstring>

namespace bilevel
{
namespace
{
int SumOfBytes(__m128i sums) // as _mm_sad_epu8 leaves them
{
    return _mm_cvtsi128_si32(sums) + _mm_extract_epi16(sums, 4);
}

// The pixels round the top left one of a block, six rows of six. Two white ones behind each row fill up the vectors.
class LocalPixels
{
  public:
    static constexpr int COUNT = 36;

    LocalPixels(const std::uint8_t *pBlock, int nStride)
    {
        std::uint64_t aullRows[6];
        for (int y = 0; y < 6; ++y) {
            std::memcpy(&aullRows[y], pBlock + std::int64_t(y - 2) * nStride - 2, sizeof aullRows[y]);
            aullRows[y] |= 0xFFFF000000000000;
        }
        std::memcpy(m_pixels, aullRows, sizeof m_pixels);
        m_nSum = -12 * 255;
        for (const __m128i pixels : m_pixels)
            m_nSum += SumOfBytes(_mm_sad_epu8(pixels, _mm_setzero_si128()));
    }

    int Sum() const { return m_nSum; }

    // Of those up to a threshold below 255.
    void Measure(int nThreshold, int *pnCount, int *pnSum) const
    {
        const __m128i threshold = _mm_set1_epi8(char(nThreshold)), zero = _mm_setzero_si128();
        __m128i counts = zero, sums = zero;
        for (const __m128i pixels : m_pixels) {
            const __m128i dark = _mm_cmpeq_epi8(_mm_max_epu8(pixels, threshold), threshold);
            counts = _mm_sub_epi8(counts, dark);
            sums = _mm_add_epi64(sums, _mm_sad_epu8(_mm_and_si128(pixels, dark), zero));
        }
        *pnCount = SumOfBytes(_mm_sad_epu8(counts, zero));
        *pnSum = SumOfBytes(sums);
    }

  private:
    __m128i m_pixels[3];
    int m_nSum;
};

// Splits the pixels into dark and light and moves the threshold between their means until it settles. False when there
// are no two kinds of pixels.
bool GetLocalThreshold(const LocalPixels &pixels, int nStart, int *pnThreshold)
{
    for (int nRound = 0; nRound < 3; ++nRound) {
        int nCount, nSum;
        pixels.Measure(nStart, &nCount, &nSum);
        if (nCount == 0 || nCount == LocalPixels::COUNT) // in the first round only
            return false;
        const int nDark = nSum / nCount, nLight = (pixels.Sum() - nSum) / (LocalPixels::COUNT - nCount);
        if (nLight - nDark <= 5 || nDark == 0)
            return false;
        *pnThreshold = (nLight + nDark) / 2;
        if (std::abs(nStart - *pnThreshold) <= 4)
            break;
        nStart = *pnThreshold;
    }
    return true;
}
} // namespace

EdgePixels::EdgePixels(const std::uint8_t *pThumbnail, const std::uint8_t *pEdgeMap, const std::uint8_t *pImage,
                       int nThumbWidth, int nStride, int k, int nEdgeParam)
    : m_pThumbnail(pThumbnail), m_pEdgeMap(pEdgeMap), m_pImage(pImage), m_nThumbWidth(nThumbWidth), m_nStride(nStride),
      m_k(k), m_family(nEdgeParam < 6    ? Family::LOW
                       : nEdgeParam < 37 ? Family::MID
                                         : Family::HIGH),
      m_aWindows{MakeWindow(m_family, LEFT), MakeWindow(m_family, INNER), MakeWindow(m_family, RIGHT)}
{
}

EdgePixels::Window EdgePixels::MakeWindow(Family family, Side side)
{
    constexpr std::uint64_t ALL = 0x00FFFFFFFFFFFFFF, MIDDLE = 0x00000000FF000000;
    Window window{{ALL, ALL, ALL, ALL & ~MIDDLE, ALL, ALL, ALL}};
    if (family == Family::MID) {
        window.aullRows[0] &= ~MIDDLE;
        window.aullRows[6] &= ~MIDDLE;
    }
    if (side == LEFT) // these three could lie before the first row
        window.aullRows[0] &= 0x00FFFFFFFF000000;
    if (side == RIGHT)
        window.aullRows[6] &= 0x00000000FFFFFFFF;
    return window;
}

// Whether a strong edge is near, or enough weak ones.
bool EdgePixels::IsBackedUp(const std::uint8_t *pEdge, const Window &window) const
{
    constexpr std::uint64_t EACH = 0x0101010101010101;
    std::uint64_t ullStrong = 0, ullWeak = 1; // the pixel itself
    for (int y = 0; y < 7; ++y) {
        std::uint64_t ullRow;
        std::memcpy(&ullRow, pEdge + std::int64_t(y - 3) * m_nThumbWidth - 3, sizeof ullRow);
        ullRow &= window.aullRows[y];
        ullStrong |= ullRow & STRONG_EDGE * EACH;
        ullWeak += ullRow & WEAK_EDGE * EACH;
    }
    if (ullStrong != 0 || m_family == Family::HIGH)
        return ullStrong != 0;
    return (ullWeak * EACH >> 56) >= (m_family == Family::LOW ? 3 : 6);
}

int EdgePixels::FindLimit(int y, int x) const
{
    const std::int64_t llPlace = std::int64_t(y) * m_nThumbWidth + x;
    if (!IsBackedUp(m_pEdgeMap + llPlace, m_aWindows[x < 3 ? LEFT : x < m_nThumbWidth - 3 ? INNER : RIGHT]))
        return 0;
    const std::uint8_t *p = m_pThumbnail + llPlace;
    const int nMean = (p[-m_nThumbWidth] + p[m_nThumbWidth] + p[-1] + p[1] + p[0]) / 5;
    const LocalPixels pixels(m_pImage + std::int64_t(y) * m_k * m_nStride + x * m_k, m_nStride);
    int nThreshold;
    return GetLocalThreshold(pixels, nMean, &nThreshold) ? nThreshold + 1 : 0;
}
} // namespace bilevel
