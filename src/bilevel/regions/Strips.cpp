// The page in black and white. At edges a pixel is dark when it stays below the mean round it by a share that the
// sensitivity sets; then, and everywhere else, the threshold of its region counts. At last single dark pixels go.
//
// Most of a page is blank paper, which is white without a look at its pixels, and the mean is needed at edges alone. So
// the rows are worked on in words of 64 pixels, each by what is on it.
#include "bilevel/regions/Steps.h"

#include "base/Log.h"
#include "base/Threads.h"
#include "platform/Intrinsics.h"
#include "platform/Vectors.h"

#include <algorithm>
#include <cstring>

namespace bilevel
{
namespace
{
constexpr int WORD = 64;
constexpr int TILE = 64;                          // words worked on at a time
constexpr int WORDS = TILE + 2;                   // with the neighbours left and right
constexpr int PAD = 128;                          // for what goes beyond these columns, in whole vectors
constexpr int COLUMNS = PAD + WORDS * WORD + PAD; // the first column of a tile stands at PAD

// A pixel at an edge is dark below a share of the mean round it: (nBase - nSensitivity) / 300. The table gives that
// limit for each mean.
struct MeanTable {
    std::uint8_t table[256];
    std::uint16_t unFactor = 0; // mean * unFactor / 65536 gives the same; 0 when no factor does

    MeanTable(int nBase, int nSensitivity)
    {
        const float fShare = float((nBase - nSensitivity) * (1.0 / 300));
        for (int i = 0; i < 256; ++i)
            table[i] = std::uint8_t(int(float(i) * fShare));
        const int nNear = int(fShare * 65536);
        for (int nFactor = nNear - 40; nFactor < nNear + 40 && unFactor == 0; ++nFactor)
            if (nFactor > 0 && nFactor < 65534 && Gives(nFactor))
                unFactor = std::uint16_t(nFactor);
    }
    bool Gives(int nFactor) const
    {
        int i = 0;
        while (i < 256 && i * nFactor >> 16 == table[i])
            ++i;
        return i == 256;
    }
};

// What is on a pixel, or on a word. Without any of these it is white.
enum Kind : std::uint8_t {
    LEVELS = 1, // the threshold of the region counts
    EDGES = 2,  // the mean counts too
    TEXT = 4,   // and is weighed as for text
    KEPT = 8,   // off the paper; a pixel keeps its level, and may be white in the end but not light beside a dark one
};

// Row functions, compiled for wider vectors too. For these g++ wants loops without branches and without pragmas.

// Works in whole vectors, past nCount. bySpread 1: the flat neighbours of an edge belong to it.
VECTOR_FORMS void JudgeThumbnail(std::uint8_t *__restrict pKinds, std::uint8_t *__restrict pLimits,
                                 const std::uint8_t *__restrict pClasses, std::int64_t llStride,
                                 const std::uint8_t *__restrict pRegions, int nCount, std::uint8_t bySpread)
{
    const std::uint8_t *__restrict pUp = pClasses - llStride, *__restrict pDown = pClasses + llStride;
    for (int x = 0; x < (nCount + WORD - 1) / WORD * WORD; ++x) {
        const std::uint8_t byClass = pClasses[x], byRegion = pRegions[x];
        const std::uint8_t byNear = std::uint8_t(pUp[x - 1] | pUp[x] | pUp[x + 1] | pClasses[x - 1] | pClasses[x + 1] |
                                                 pDown[x - 1] | pDown[x] | pDown[x + 1]); // odd at an edge
        const std::uint8_t byKept = std::uint8_t((byRegion == CELL_OUTSIDE) | (byRegion == CELL_BLANK));
        const std::uint8_t byEdge = std::uint8_t((byNear & bySpread) | (byClass != CLASS_FLAT));
        const std::uint8_t byLimit = std::uint8_t(byRegion == CELL_BRIGHT ? 0 : byRegion == 127 ? 96 : byRegion);
        const std::uint8_t byPrint = std::uint8_t(byEdge * EDGES | (byClass == CLASS_TEXT) * TEXT | (byLimit != 0));
        pKinds[x] = byKept ? std::uint8_t(KEPT) : byPrint;
        pLimits[x] = byKept ? std::uint8_t(128) : byLimit;
    }
}

// Widens a row of the thumbnail to the page's pixels: of 16 pixels come as many vectors as one pixel is wide.
struct Spreading {
    using Vector = std::uint8_t __attribute__((vector_size(16)));
    int nReduction;
    Vector places[6]{};

    explicit Spreading(int n) : nReduction(n)
    {
        for (int x = 0; x < 16 * n; ++x)
            places[x / 16][x % 16] = std::uint8_t(x / n);
    }
};

// Spreads nCount pixels of pSrc and up to 15 more.
VECTOR_FORMS void Spread(std::uint8_t *__restrict pDst, const std::uint8_t *__restrict pSrc, int nCount,
                         const Spreading &spreading)
{
    for (int x = 0; x < nCount; x += 16) {
        Spreading::Vector pixels;
        std::memcpy(&pixels, pSrc + x, sizeof pixels);
        for (int i = 0; i < spreading.nReduction; ++i, pDst += sizeof pixels) {
            const Spreading::Vector spread = __builtin_shuffle(pixels, spreading.places[i]);
            std::memcpy(pDst, &spread, sizeof spread);
        }
    }
}

VECTOR_FORMS void AddToSums(std::uint16_t *__restrict pSums, const std::uint8_t *__restrict pNew, int nCount)
{
    for (int x = 0; x < nCount; ++x)
        pSums[x] = std::uint16_t(pSums[x] + pNew[x]);
}

VECTOR_FORMS void MoveSums(std::uint16_t *__restrict pSums, const std::uint8_t *__restrict pNew,
                           const std::uint8_t *__restrict pOld, int nCount)
{
    for (int x = 0; x < nCount; ++x)
        pSums[x] = std::uint16_t(pSums[x] + pNew[x] - pOld[x]);
}

constexpr int STEP = 32; // columns that fill the widest vector

template <int MARGIN, class Sum>
[[gnu::always_inline]] inline void FindMeans(std::uint16_t *__restrict pMeans, const std::uint16_t *__restrict pSums,
                                             int nCount, std::uint16_t *__restrict pFours)
{
    pSums += 1 - MARGIN;
    for (int x = 0; x < nCount + STEP; ++x)
        pFours[x] = std::uint16_t(pSums[x] + pSums[x + 1] + pSums[x + 2] + pSums[x + 3]);
    for (int x = 0; x < nCount; ++x) {
        Sum sum = MARGIN % 2 ? Sum(pSums[x + 2 * MARGIN - 2] + pSums[x + 2 * MARGIN - 1]) : 0;
        for (int i = 0; i < MARGIN / 2; ++i)
            sum = Sum(sum + pFours[x + 4 * i]);
        pMeans[x] = std::uint16_t(sum / (4 * MARGIN * MARGIN));
    }
}

// Means of the squares that reach nMargin - 1 pixels to the left and nMargin to the right.
VECTOR_FORMS void AroundPixelValue(std::uint16_t *__restrict pMeans, const std::uint16_t *__restrict pSums, int nCount,
                                   int nMargin, std::uint16_t *__restrict pFours)
{
    switch (nMargin) {
    case 4:
        return FindMeans<4, std::uint16_t>(pMeans, pSums, nCount, pFours);
    case 6:
        return FindMeans<6, std::uint16_t>(pMeans, pSums, nCount, pFours);
    case 8:
        return FindMeans<8, std::uint16_t>(pMeans, pSums, nCount, pFours);
    case 9:
        return FindMeans<9, std::uint32_t>(pMeans, pSums, nCount, pFours);
    default:
        return FindMeans<10, std::uint32_t>(pMeans, pSums, nCount, pFours);
    }
}

struct EdgeFactors {
    std::uint16_t unText, unOther;
};

// What the means are multiplied by: 0 away from edges.
VECTOR_FORMS void FindFactors(std::uint16_t *__restrict pFactors, const std::uint8_t *__restrict pKinds, int nCount,
                              EdgeFactors factors)
{
    for (int x = 0; x < nCount; ++x) {
        const std::uint16_t unFactor = pKinds[x] & TEXT ? factors.unText : factors.unOther;
        pFactors[x] = pKinds[x] & EDGES ? unFactor : std::uint16_t(0);
    }
}

// Limits for the page as it comes out in the end.
VECTOR_FORMS void LimitKept(std::uint8_t *__restrict pKeptLimits, const std::uint8_t *__restrict pLimits,
                            const std::uint8_t *__restrict pKinds, int nCount, std::uint8_t byKept)
{
    for (int x = 0; x < nCount; ++x)
        pKeptLimits[x] = pKinds[x] & KEPT ? byKept : pLimits[x];
}

// 255 for pixels that reach both their share of the mean and their limit.
VECTOR_FORMS void Compare(std::uint8_t *__restrict pResults, const std::uint8_t *__restrict pPixels,
                          const std::uint16_t *__restrict pMeans, const std::uint16_t *__restrict pFactors,
                          const std::uint8_t *__restrict pLimits, int nCount)
{
    for (int x = 0; x < nCount; ++x) {
        const std::uint8_t byShare = std::uint8_t(std::uint32_t(pMeans[x]) * pFactors[x] >> 16);
        pResults[x] = pPixels[x] >= std::max(byShare, pLimits[x]) ? 255 : 0;
    }
}

VECTOR_FORMS void Compare(std::uint8_t *__restrict pResults, const std::uint8_t *__restrict pPixels, int nCount,
                          std::uint8_t byLimit)
{
    for (int x = 0; x < nCount; ++x)
        pResults[x] = pPixels[x] >= byLimit ? 255 : 0;
}

// Words of results, the first pixel lowest.

void ToWords(std::uint64_t *pWords, const std::uint8_t *pResults, int nWords)
{
    for (int i = 0; i < nWords; ++i) {
        std::uint64_t unWord = 0;
        for (int n = 0; n < WORD; n += 16) {
            const __m128i results = _mm_loadu_si128(reinterpret_cast<const __m128i *>(pResults + i * WORD + n));
            unWord |= std::uint64_t(_mm_movemask_epi8(results)) << n;
        }
        pWords[i] = unWord;
    }
}

VECTOR_FORMS void WhitenSingles(std::uint64_t *__restrict pWhite, const std::uint64_t *__restrict pAbove,
                                const std::uint64_t *__restrict pHere, const std::uint64_t *__restrict pBelow,
                                const std::uint64_t *__restrict pColumns, int nWords)
{
    const auto around = [](const std::uint64_t *p) { return (p[0] << 1 | p[-1] >> 63) & (p[0] >> 1 | p[1] << 63); };
    for (int i = 0; i < nWords; ++i)
        pWhite[i] |= ~pHere[i] & pAbove[i] & pBelow[i] & around(pAbove + i) & around(pHere + i) & around(pBelow + i) &
                     pColumns[i];
}

// On the page the first pixel of a byte is its highest bit.
VECTOR_FORMS void TurnBytes(std::uint64_t *pWords, int nWords)
{
    for (int i = 0; i < nWords; ++i) {
        std::uint64_t un = pWords[i];
        un = (un >> 1 & 0x5555555555555555) | (un & 0x5555555555555555) << 1;
        un = (un >> 2 & 0x3333333333333333) | (un & 0x3333333333333333) << 2;
        pWords[i] = (un >> 4 & 0x0F0F0F0F0F0F0F0F) | (un & 0x0F0F0F0F0F0F0F0F) << 4;
    }
}

// The bits of the columns nFrom to nEnd - 1 in the word that begins at column nFirst.
std::uint64_t BitsOf(int nFrom, int nEnd, int nFirst)
{
    const auto below = [&](int n) {
        return n <= nFirst ? 0 : n - nFirst >= WORD ? UINT64_MAX : (std::uint64_t(1) << (n - nFirst)) - 1;
    };
    return below(nEnd) & ~below(nFrom);
}

// What is the same for the whole page.
struct Job {
    const PageStudy &page;
    const std::uint8_t byThreshold; // for levels that are kept
    const MeanTable text{299, page.context.nSensitivity}, other{287, page.context.nSensitivity};
    // If a table has no exact factor, each mean is replaced by its table entry plus one. The factor 65535 / 65536 then
    // turns that into the entry itself.
    const bool bLookUp = text.unFactor == 0 || other.unFactor == 0;
    const EdgeFactors factors = bLookUp ? EdgeFactors{65535, 65535} : EdgeFactors{text.unFactor, other.unFactor};
    const Spreading spreading{page.nReduction};
};

// Words with something on them, next to each other.
struct Run {
    int iFrom, iEnd;
    std::uint8_t byKinds;
};

// A tile of a band of rows. Word 0 is the neighbour on its left, which there may not be.
struct alignas(64) Strip {
    const Job &job;
    const int xFirst;      // column of the page where word 0 begins; -WORD at the left side
    const int iFrom, iEnd; // words that are on the page
    const PageStudy &page = job.page;

    // How the pixels under a row of the thumbnail are judged.
    int nJudgedRow = -1;
    int nRuns = 0;
    Run runs[WORDS / 2 + 1]{};
    alignas(64) std::uint8_t kinds[COLUMNS]{}, limits[COLUMNS]{}, keptLimits[COLUMNS]{};
    std::uint16_t factors[COLUMNS]{};

    // Of each column over the rows whose mean is taken for row nSumRow.
    int nSumRow = -PAD; // long ago
    alignas(64) std::uint16_t sums[COLUMNS]{}, means[COLUMNS]{};
    alignas(64) std::uint16_t fours[COLUMNS]{}; // sums of four columns

    // By the lowest bits of the row's number.
    std::uint64_t light[4][WORDS]{}, white[4][WORDS]{};
    std::uint64_t cleaned[WORDS]{}; // columns where single dark pixels go

    int Column(int i) const { return xFirst + i * WORD; }
    void KeepLevels(int xFrom, int xEnd);
    std::uint8_t KindsOf(int i) const;
    void PrepareRow(int y);
    void PrepareSums(int y);
    void JudgeRun(const Run &run, int y);
    void JudgeRow(int y);
    void WriteRow(std::uint8_t *pRow, int nBytes, int y);
};

// Off the paper.
void Strip::KeepLevels(int xFrom, int xEnd)
{
    const int nFrom = std::max(xFrom, Column(iFrom)), nCount = std::min(xEnd, Column(iEnd)) - nFrom;
    if (nCount > 0) {
        std::memset(kinds + PAD + nFrom - xFirst, KEPT, std::size_t(nCount));
        std::memset(limits + PAD + nFrom - xFirst, 128, std::size_t(nCount));
    }
}

std::uint8_t Strip::KindsOf(int i) const
{
    std::uint64_t unKinds = 0, aunPixels[WORD / 8];
    std::memcpy(aunPixels, kinds + PAD + i * WORD, WORD);
    for (const std::uint64_t unPixels : aunPixels)
        unKinds |= unPixels;
    unKinds |= unKinds >> 32;
    unKinds |= unKinds >> 16;
    return std::uint8_t(unKinds | unKinds >> 8);
}

void Strip::PrepareRow(int y)
{
    const PaperRect &area = page.context.ImageArea;
    const int nReduction = page.nReduction;
    const int nRow = y >= area.top && y < area.bottom ? y / nReduction : -2;
    if (nRow == nJudgedRow)
        return;
    nJudgedRow = nRow;
    if (nRow >= 0) {
        alignas(64) std::uint8_t thumbnailKinds[COLUMNS], thumbnailLimits[COLUMNS];
        const int nFirst = Column(iFrom) / nReduction, nEnd = std::min(Column(iEnd), page.nWidth);
        const int nCount = (nEnd - 1) / nReduction + 1 - nFirst, nPlace = PAD + nFirst * nReduction - xFirst;
        const std::int64_t llPlace = page.ThumbnailPlace(nRow + page.nMargin, nFirst + page.nMargin);
        JudgeThumbnail(thumbnailKinds, thumbnailLimits, page.classes.get() + llPlace, page.nThumbnailWidth,
                       page.regions.get() + llPlace, nCount, nReduction < 4);
        std::memset(thumbnailKinds + nCount, 0, WORD); // columns past the side of the page
        Spread(kinds + nPlace, thumbnailKinds, nCount + WORD / nReduction, job.spreading);
        Spread(limits + nPlace, thumbnailLimits, nCount, job.spreading);
    }
    KeepLevels(0, nRow < 0 ? page.nWidth : area.left);
    KeepLevels(area.right, page.nWidth);
    nRuns = 0;
    for (int i = iFrom; i < iEnd; ++i) {
        const std::uint8_t byKinds = KindsOf(i);
        if (byKinds == 0)
            continue;
        if (nRuns == 0 || runs[nRuns - 1].iEnd != i)
            runs[nRuns++] = {i, i, 0};
        runs[nRuns - 1].iEnd = i + 1;
        runs[nRuns - 1].byKinds |= byKinds;
    }
    for (int i = 0; i < nRuns; ++i) {
        const int nPlace = PAD + runs[i].iFrom * WORD, nCount = (runs[i].iEnd - runs[i].iFrom) * WORD;
        FindFactors(factors + nPlace, kinds + nPlace, nCount, job.factors);
        if (runs[i].byKinds & KEPT)
            LimitKept(keptLimits + nPlace, limits + nPlace, kinds + nPlace, nCount, job.byThreshold);
    }
}

// Beyond the page's sides stand the sums of its first and last column.
void Strip::PrepareSums(int y)
{
    const int nMargin = page.nMargin, x = Column(iFrom), nCount = std::min(Column(iEnd), page.nWidth) - x;
    std::uint16_t *const pSums = sums + PAD + iFrom * WORD;
    const auto row = [&](int n) { return page.GrayRow(std::clamp(n, 0, page.nHeight - 1)) + x; };
    if (y - nSumRow >= nMargin) { // most of the rows are others by now
        std::memset(pSums, 0, sizeof *pSums * std::size_t(nCount));
        for (int n = y - nMargin + 1; n <= y + nMargin; ++n)
            AddToSums(pSums, row(n), nCount);
    } else {
        for (int n = nSumRow + 1; n <= y; ++n)
            MoveSums(pSums, row(n + nMargin), row(n - nMargin), nCount);
    }
    nSumRow = y;
    std::fill_n(pSums - nMargin, nMargin, pSums[0]);
    std::fill_n(pSums + nCount, nMargin, pSums[nCount - 1]);
}

void Strip::JudgeRun(const Run &run, int y)
{
    alignas(64) std::uint8_t pixels[WORDS * WORD], results[WORDS * WORD];
    const int x = Column(run.iFrom), nWords = run.iEnd - run.iFrom, nCount = nWords * WORD;
    const int nPlace = PAD + run.iFrom * WORD;
    const std::uint8_t *pPixels = page.GrayRow(y) + x;
    if (x + nCount > page.nWidth) { // the last word is not full
        std::memset(pixels + nCount - WORD, 0, WORD);
        std::memcpy(pixels, pPixels, std::size_t(page.nWidth - x));
        pPixels = pixels;
    }
    if (run.byKinds & EDGES) {
        PrepareSums(y);
        AroundPixelValue(means + nPlace, sums + nPlace, nCount, page.nMargin, fours);
        if (job.bLookUp)
            for (int i = nPlace; i < nPlace + nCount; ++i)
                means[i] = std::uint16_t((kinds[i] & TEXT ? job.text : job.other).table[means[i]] + 1);
    }
    const auto compare = [&](std::uint64_t(&words)[4][WORDS], const std::uint8_t *pLimits) {
        Compare(results, pPixels, means + nPlace, factors + nPlace, pLimits + nPlace, nCount);
        ToWords(words[y & 3] + run.iFrom, results, nWords);
    };
    compare(light, limits);
    if (run.byKinds & KEPT)
        compare(white, keptLimits);
    else
        std::copy_n(light[y & 3] + run.iFrom, nWords, white[y & 3] + run.iFrom);
}

void Strip::JudgeRow(int y)
{
    PrepareRow(y);
    std::fill(light[y & 3] + iFrom, light[y & 3] + iEnd, UINT64_MAX);
    std::fill(white[y & 3] + iFrom, white[y & 3] + iEnd, UINT64_MAX);
    for (int i = 0; i < nRuns; ++i)
        JudgeRun(runs[i], y);
}

// Makes dark pixels white that are all alone: on and beside the paper, but not at the page's sides.
void Strip::WriteRow(std::uint8_t *pRow, int nBytes, int y)
{
    const PaperRect &area = page.context.ImageArea;
    std::uint64_t *const pWhite = white[y & 3] + 1;
    const auto around = [&](int i) { return light[(y + i) & 3] + 1; };
    const int nWords = std::min(TILE, iEnd - 1), nFirst = Column(1) / 8;
    if (y >= std::max(area.top - 1, 1) && y < area.bottom - 1)
        WhitenSingles(pWhite, around(-1), around(0), around(1), cleaned + 1, nWords);
    TurnBytes(pWhite, nWords);
    std::copy_n(reinterpret_cast<const std::uint8_t *>(pWhite), std::min(nWords * WORD / 8, nBytes - nFirst),
                pRow + nFirst);
}
} // namespace

void ProcessThresholdFast(const PageStudy &page, std::uint8_t byThreshold, std::uint8_t *pDst, int nBytes)
{
    QM_LOG(LOG_PLAIN, "in - length:%d\n", page.nHeight);
    const Job job{page, byThreshold};
    const PaperRect &area = page.context.ImageArea;
    const int nWords = (page.nWidth + WORD - 1) / WORD;
    ForBands(page.nHeight, [&](int yFrom, int yEnd) {
        for (int nFirst = 0; nFirst * 8 < nBytes; nFirst += TILE) {
            Strip strip{job, (nFirst - 1) * WORD, nFirst == 0, std::min(WORDS, nWords - nFirst + 1)};
            for (int i = 1; i <= TILE; ++i)
                strip.cleaned[i] = BitsOf(std::max(area.left - 1, 1), area.right - 1, strip.Column(i));
            for (int y = std::max(yFrom - 1, 0); y <= yEnd; ++y) {
                if (y < page.nHeight)
                    strip.JudgeRow(y);
                if (y > yFrom)
                    strip.WriteRow(pDst + std::int64_t(y - 1) * nBytes, nBytes, y - 1);
            }
        }
    });
}

void GraySubArea2BW(const PageStudy &page, std::uint8_t byThreshold, std::uint8_t *pDst, int nBytes)
{
    QM_LOG(LOG_PLAIN, "in: length=%d, inbytes=%d, outbytes=%d, threshold=%d, BackgroundColor=%d\n", page.nHeight,
           page.nWidth, nBytes, byThreshold, page.byBacking);
    ForRows(page.nHeight, [&](int y) {
        std::uint8_t results[TILE * WORD];
        std::uint64_t words[TILE];
        for (int nFirst = 0; nFirst < nBytes; nFirst += TILE * WORD / 8) {
            const int nCount = std::min(TILE * WORD / 8, nBytes - nFirst);
            Compare(results, page.GrayRow(y) + nFirst * 8, std::min(nCount * 8, page.nWidth - nFirst * 8), byThreshold);
            ToWords(words, results, (nCount + 7) / 8);
            TurnBytes(words, (nCount + 7) / 8);
            std::memcpy(pDst + std::int64_t(y) * nBytes + nFirst, words, std::size_t(nCount));
        }
    });
}
} // namespace bilevel
