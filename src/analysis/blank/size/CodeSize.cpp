// Blank by size: a page is blank when its Group 4 file would be smaller than the caller's reference. The code bits are
// counted, not written, and the count stops once the file is too large. A gray page is first thresholded where its
// histogram flattens out below the paper's peak, at 128 at most. Print lighter than that adds nothing to the size, and
// dark specks add to it as print does. A photo can turn all white or all black by that, when a dark tone passes for
// paper or there is none, and so can a full page on a black backing. So a page with the tones of a photo must also be
// blank when it is cut between its dark and its light ones, however large the reference.
#include "analysis/blank/size/BySize.h"

#include "analysis/blank/Converters.h"
#include "bilevel/g4/G4Encoder.h"
#include "image/DebugImage.h"
#include "image/levels/Histogram.h"
#include "image/levels/PageLevels.h"
#include "image/PixelFormats.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdlib>
#include <numeric>

namespace blank
{
namespace
{
constexpr int LOWEST_PEAK = 31, HIGHEST_PEAK = 254; // below is backing, above is clipped
constexpr int DARK_PAPER = 60;
constexpr int DEFAULT_THRESHOLD = 128;
constexpr std::uint64_t END_OF_BLOCK_BITS = 24, FILE_HEADER_BYTES = 187;

// The most frequent level; of several, the one that first appears latest on the page. 0 for none.
int PeakLevel(const ConstPage &gray, const LevelCounts &counts)
{
    const auto first = counts.begin() + LOWEST_PEAK, end = counts.begin() + HIGHEST_PEAK + 1;
    const std::int64_t llMost = *std::max_element(first, end);
    if (llMost == 0)
        return 0;
    std::array<bool, 256> candidates = {};
    std::transform(first, end, candidates.begin() + LOWEST_PEAK, [=](std::int64_t n) { return n == llMost; });
    auto nLeft = std::ranges::count(candidates, true);
    for (int y = 0; y < gray.nHeight && nLeft > 1; ++y)
        for (int x = 0; x < gray.nWidth && nLeft > 1; ++x)
            nLeft -= std::exchange(candidates[gray.Row(y)[x]], false);
    return int(std::ranges::find(candidates, true) - candidates.begin());
}

// The first level below the peak where the counts are low and their slope has stopped changing. 0 for none.
int FootOfPeak(const LevelCounts &counts, int nPeak)
{
    const auto llLow = std::int64_t(double(counts[nPeak]) * 0.15);
    const auto slope = [&](int nLevel) { return std::abs(std::int64_t(counts[nLevel]) - counts[nLevel - 1]); };
    for (int nLevel = nPeak; nLevel >= 2; --nLevel)
        if (std::abs(slope(nLevel) - slope(nLevel - 1)) < 200 && counts[nLevel] < llLow)
            return nLevel;
    return 0;
}

// A blank page has the tone of its paper, perhaps that of the backing, and few pixels of any other: folds and shadows
// make up to 13 % of a cropped one.
bool HasTonesOfPhoto(LevelCounts counts)
{
    const auto pixels = [&] { return std::accumulate(counts.begin(), counts.end(), std::int64_t(0)); };
    const std::int64_t llPage = pixels();
    for (int nTone = 0; nTone < 2; ++nTone) {
        const auto nLevel = int(std::ranges::max_element(counts) - counts.begin());
        const int nReach = std::max(nLevel / 8, 6); // shading and grain
        const int nFrom = std::max(nLevel - nReach, 0), nEnd = std::min(nLevel + nReach + 1, 256);
        std::fill(counts.begin() + nFrom, counts.begin() + nEnd, 0);
    }
    return pixels() > llPage * 3 / 20;
}

// The first light level.
int ThresholdBetweenTones(const LevelCounts &counts)
{
    double dDark = 0, dLight = 0;
    return HistogramStatistics(std::bit_cast<Histogram>(counts).data(), &dDark, &dLight) + 1;
}

void LogEarlyStop(std::uint64_t unBytes, std::uint32_t unRefSize)
{
    QM_LOG(LOG_BARE_TEXT, "pNi->OutImage.RefBlankSize =%u \n", unRefSize);
    QM_LOG(LOG_BARE_TEXT, "Stop to Count Size!====================> g4Code/8 =%lu , g4Code/8 + 187 = %lu\n", unBytes,
           unBytes + FILE_HEADER_BYTES);
}

void LogSize(const LogScope &scope, std::uint64_t unBits, std::uint32_t unRefSize, bool bBlank)
{
    constexpr LogForm LAST_LINE = {LOG_PLAIN, nullptr, LogHead::FUNCTION, "<-"};
    if (DebugLevel == 0)
        return;
    const std::uint64_t unFileSize = unBits / 8 + FILE_HEADER_BYTES;
    QM_LOG(TEST_VALUES, "a1=-1,a2=-1,b1=-1,b2=-1,g4Code=%lu\n", unBits);
    QM_LOG(LOG_BARE_TEXT, "pNi->OutImage.RefBlankSize =%u \n", unRefSize);
    QM_LOG(LOG_BARE_TEXT, "====================> g4Code/8 =%lu , g4Code/8 + 187 = %lu\n", unBits / 8, unFileSize);
    QM_LOG_FROM(LAST_LINE, scope.Place(), "G4 out (It is %sBlank)\n", bBlank ? "" : "not ");
    WriteDebugLog(LOG_PLAIN, "BlankPage_G4Size.log", "",
                  "G4Size =\t%lu\tpNi->OutImage.RefBlankSize =\t%u\t(It is %sBlank)\t\n", unFileSize, unRefSize,
                  bBlank ? "" : "NOT ");
    QM_LOG(TEST_TIME, "Time= %ld ms \n", scope.Milliseconds());
}

BlankVerdict JudgeBits(const ConstPage &bw, std::uint32_t unRefSize, LogScope &scope)
{
    const std::uint64_t unTooMany = unRefSize < FILE_HEADER_BYTES ? 0 : (unRefSize - FILE_HEADER_BYTES + 1) * 8;
    const std::optional<std::uint64_t> rowBits = CountG4Bits(bw, unTooMany);
    if (!rowBits)
        return LogVerdict(scope, LOW_MEMORY);
    if (*rowBits >= unTooMany)
        LogEarlyStop(*rowBits / 8, unRefSize);

    const std::uint64_t unBits = *rowBits + END_OF_BLOCK_BITS;
    const bool bBlank = unBits / 8 + FILE_HEADER_BYTES < unRefSize;
    LogSize(scope, unBits, unRefSize, bBlank);
    return BlankIf(bBlank);
}

BlankVerdict JudgeGray(const ConstPage &gray, int nThreshold, int nDpi, std::uint32_t unRefSize, LogScope &scope)
{
    QM_LOG(LOG_BARE_TEXT, "====================> TH_Bin =%d \n", nThreshold);
    const PageBuffer bw = MakePage(gray.nWidth, gray.nHeight, Format::BW);
    if (!bw)
        return LogVerdict(scope, LOW_MEMORY);
    if (Gray2BW(gray, bw, std::uint8_t(nThreshold), 255) != 0)
        return LogVerdict(scope, UNDECIDED);
    SaveDebugImage(0, bw, {nDpi, nDpi}, "BP_BinaryImg2.tif");
    return JudgeBits(bw, unRefSize, scope);
}
} // namespace

int BinaryThreshold(const ConstPage &gray)
{
    const LevelCounts counts = CountPageLevels(gray);
    const int nPeak = PeakLevel(gray, counts);
    int nThreshold = FootOfPeak(counts, nPeak);
    if (nThreshold < LOWEST_PEAK && nPeak != 0 && nPeak <= DARK_PAPER)
        nThreshold = nPeak - 10;
    return nThreshold >= 1 && nThreshold < DEFAULT_THRESHOLD ? nThreshold : DEFAULT_THRESHOLD;
}

BlankVerdict statistics2(const ConstPage &page, int nDpi, std::uint32_t unRefSize)
{
    LogScope scope(LOG_TEST, LOG_HERE, TEST_STEP);
    QM_LOG(TEST_ARGUMENTS, "output[128]=%d\n%26sw=%d\n%26sh=%d\n%26sresolution=%d\n%26smode=%d,BytesPerLine=%d\n",
           SampleByte(page), "", page.nWidth, "", page.nHeight, "", nDpi, "", page.Bits(), page.nBytesPerLine);
    SaveDebugImage(0, page, {nDpi, nDpi}, "BP_BinaryImg.tif");
    if (page.format == Format::BW) {
        QM_LOG(LOG_BARE_TEXT, "====================> TH_Bin =%d \n", DEFAULT_THRESHOLD);
        return JudgeBits(page, unRefSize, scope);
    }
    const BlankVerdict verdict = JudgeGray(page, BinaryThreshold(page), nDpi, unRefSize, scope);
    if (verdict != BLANK)
        return verdict;
    const LevelCounts counts = CountPageLevels(page);
    return HasTonesOfPhoto(counts) ? JudgeGray(page, ThresholdBetweenTones(counts), nDpi, unRefSize, scope) : BLANK;
}
} // namespace blank
