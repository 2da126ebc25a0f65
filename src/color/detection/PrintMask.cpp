/*
 * Makes print masks in two ways: by comparing a weighted level of each pixel with one threshold,
 * or by running a dynamic threshold whose bits are then spread to mask bytes. MaskPrintByLevel
 * settles the threshold, measured or given, before bgpThreshold applies it. bgpExtractForegroundDT
 * converts its sensitivity, lets RunDynamicThreshold fill a black-and-white page of the source's
 * resolution, and has SpreadBits carry that over to the mask through tables of nearest positions.
 * In both ways the steps that can fail come first, so after a failure the mask is as it was.
 */
#include "color/detection/PrintMask.h"

#include "base/Threads.h"
#include "bilevel/lThreshold.h"
#include "color/ColorDetection.h"
#include "color/detection/PaperPeaks.h"
#include "image/Record.h"
#include "platform/Vectors.h"

#include <algorithm>
#include <cstring>

namespace bgp
{
namespace
{
constexpr PaperLimits PAPER_AS_SCANNED = {.nPeakFrom = 48, .nPeakBelow = 224, .nFootFrom = 32};
constexpr PaperLimits PAPER_COLOR_CORRECTED = {.nPeakFrom = 64, .nPeakBelow = 256, .nFootFrom = 56};

// Red and blue weigh the same, so only the place of green matters.
template <int STEP>
[[gnu::always_inline]] inline void ThresholdPixels(const std::uint8_t *pGreen, int nThreshold, std::uint8_t *pMask,
                                                   int nWidth, std::uint8_t byPaper)
{
    // The bytes on both sides of green are red and blue, in either order. A gray pixel has no such
    // neighbours, so with 0 its own byte is counted four times.
    constexpr int BESIDE = STEP > 1 ? 1 : 0;
    // Comparing sums of four saves the division: red 200, green 100, blue 60 give 460, which is
    // print at a threshold of 120 (480). A sum equal to the limit is paper. As the sum is at most
    // 1020, a threshold of 256 makes everything print, and 0 nothing.
    const auto unLimit = std::uint16_t(4 * nThreshold);
#pragma omp simd
    for (int x = 0; x < nWidth; ++x) {
        const std::uint8_t *pPixel = pGreen + STEP * x;
        const auto unSum = std::uint16_t(pPixel[-BESIDE] + 2 * pPixel[0] + pPixel[BESIDE]);
        pMask[x] = unSum < unLimit ? std::uint8_t(~byPaper) : byPaper;
    }
}

VECTOR_FORMS void ThresholdRow(const ConstPage &page, int y, int nThreshold, std::uint8_t *pMask, std::uint8_t byPaper)
{
    const std::uint8_t *pGreen = page.Row(y) + LayoutOf(page.format).nGreen;
    // Each pixel size gets its own loop with a fixed step. Any size but 1 and 3 is read as four
    // bytes.
    if (page.PixelBytes() == 1)
        ThresholdPixels<1>(pGreen, nThreshold, pMask, page.nWidth, byPaper);
    else if (page.PixelBytes() == 3)
        ThresholdPixels<3>(pGreen, nThreshold, pMask, page.nWidth, byPaper);
    else
        ThresholdPixels<4>(pGreen, nThreshold, pMask, page.nWidth, byPaper);
}

// bw has the whole bytes of the page's width.
int RunDynamicThreshold(const ConstPage &page, Resolution resolution, int nSensitivity, const Page &bw)
{
    const PackedPage packed = Packed(page);
    if (!packed)
        return MSG_LOWMEMORY;
    NIDATA ni = {};
    DescribeSource(ni, packed);
    ni.InImage.XRes = std::uint16_t(resolution.nX);
    ni.InImage.YRes = std::uint16_t(resolution.nY);
    ni.OutImage.OutMode = BWIMAGE;
    ni.OutImage.BW.Mode = BWMODE_DYNAMIC;
    ni.OutImage.BW.BytesPerLine = std::uint16_t(bw.nBytesPerLine);
    ni.OutImage.BW.Sensitivity = std::uint8_t(nSensitivity);
    const Outcome outcome = DoScanEye(bw.pPixels, packed.pPixels, ni);
    if (outcome.lResult == ERR_LOWMEMORY)
        return MSG_LOWMEMORY;
    // A negative status counts as a failure too, even when the result code itself reports none.
    if (outcome.Failed() || outcome.lStatus < 0) {
        QM_LOG_AS(LOG_API, "bgpExtractForegroundDT", "Error!! Unknown.\n");
        return MSG_THRESHOLDFAILED;
    }
    return MSG_SUCCESS;
}

void SpreadWholeBytes(const std::uint8_t *pBits, std::uint8_t *pMask, int nBytes, std::uint8_t byPaper)
{
    constexpr std::uint64_t EVERY_BYTE = 0x0101010101010101;
    for (int i = 0; i < nBytes; ++i) {
        // The factor puts copies of the byte 9 bits apart, so they neither overlap nor carry, and
        // after the shift the lowest bit of byte j is bit 7 - j of the source. Thus 0x80 marks the
        // first pixel alone. The first pixel is the lowest byte of the word, so the copy to memory
        // relies on little-endian order.
        const std::uint64_t unWhite = (pBits[i] * 0x8040201008040201 >> 7) & EVERY_BYTE; // the highest bit first
        // A set bit gives 0xFF, which the XOR turns into byPaper; a clear bit leaves the
        // complement, print.
        const std::uint64_t unPixels = (unWhite * 0xFF) ^ (std::uint8_t(~byPaper) * EVERY_BYTE);
        std::memcpy(pMask + 8 * i, &unPixels, 8);
    }
}

void SpreadPickedBits(const std::uint8_t *pBits, const int *pnColumns, std::uint8_t *pMask, int nWidth,
                      std::uint8_t byPaper)
{
    // Column 10 lies in byte 1 and needs a shift of 5, because ~10 & 7 equals 7 - 2.
    for (int x = 0; x < nWidth; ++x)
        pMask[x] = std::uint8_t((pBits[pnColumns[x] >> 3] >> (~pnColumns[x] & 7) & 1) * 0xFF ^ ~byPaper);
}

// The last columns of a page, which fill no byte, are not thresholded. They become MASK_IN, whether that stands for
// paper or for print.
void SpreadBits(const ConstPage &bw, const NearestSamples &inBits, bool bSameColumns, const Page &mask,
                std::uint8_t byPaper)
{
    const int *pnColumns = inBits.columns.get();
    // The binary search needs positions that never decrease. For a page 1003 wide, bw has 1000
    // columns, and nKnown is the first mask column that would read position 1000 or beyond.
    const int nKnown = int(std::lower_bound(pnColumns, pnColumns + mask.nWidth, bw.nWidth) - pnColumns);
    ForBands(mask.nHeight, [&](int yFrom, int yTo) {
        for (int y = yFrom; y < yTo; ++y) {
            std::uint8_t *pMask = mask.Row(y);
            // A mask finer than the page repeats source rows, and copying is cheaper than
            // spreading the bits again. The first row of a band is excluded because the row above
            // it belongs to another band, which may not have written it yet.
            if (y > yFrom && inBits.rows[y] == inBits.rows[y - 1])
                std::memcpy(pMask, mask.Row(y - 1), nKnown);
            else if (bSameColumns)
                SpreadWholeBytes(bw.Row(inBits.rows[y]), pMask, nKnown / 8, byPaper);
            else
                SpreadPickedBits(bw.Row(inBits.rows[y]), pnColumns, pMask, nKnown, byPaper);
            std::fill(pMask + nKnown, pMask + mask.nWidth, MASK_IN);
        }
    });
}
} // namespace

void bgpThreshold(const ConstPage &page, int nThreshold, const Page &mask, std::uint8_t byPaper)
{
    const LogScope scope(LOG_INNER, LOG_HERE, MESSAGES);
    ForRows(page.nHeight, [&](int y) { ThresholdRow(page, y, nThreshold, mask.Row(y), byPaper); });
}

int MaskPrintByLevel(const ConstPage &page, Resolution resolution, const LevelChoice &choice, const Page &mask,
                     std::uint8_t byPaper)
{
    int nThreshold = choice.nThreshold;
    if (choice.bMeasure) {
        const PaperLimits &limits = choice.bHasColorCorrection ? PAPER_COLOR_CORRECTED : PAPER_AS_SCANNED;
        // The given threshold goes along as the answer for a page that shows none of its own.
        const DocumentThreshold measured = bgpDetectDocThreshold(page, resolution, choice.floor, limits, nThreshold);
        if (measured.nMessage != MSG_SUCCESS)
            return measured.nMessage;
        nThreshold = measured.nThreshold;
    }
    bgpThreshold(page, nThreshold, mask, byPaper);
    return MSG_SUCCESS;
}

// Turns the scale around in three ever steeper pieces that meet at 10 and 15: sensitivity 20 gives
// 2, 10 gives 23, 5 gives 46 and 0 gives 84. The added 0.5 rounds to the nearest whole number.
int DynamicSensitivityOf(int nForegroundSensitivity)
{
    const int nDullness = MAX_BGP_SENSITIVITY - nForegroundSensitivity;
    if (nDullness <= 10)
        return int(2.1 * nDullness + 0.5) + 2;
    if (nDullness <= 15)
        return int(4.5 * (nDullness - 10) + 0.5) + 23;
    return int(7.5 * (nDullness - 15) + 0.5) + 46;
}

int UnsupportedByDynamicThreshold()
{
    QM_LOG_AS(LOG_API, "bgpExtractForegroundDT", "Error!! Not support image format.\n");
    return MSG_NOTSUPPORT;
}

int bgpExtractForegroundDT(const ConstPage &page, Resolution resolution, int nForegroundSensitivity, const Page &mask,
                           Resolution maskResolution, std::uint8_t byPaper)
{
    LogScope scope(LOG_INNER, LOG_HERE, MESSAGES);
    if (resolution.nX != resolution.nY) {
        WrongParameters(LOG_HERE);
        return scope.Out(MSG_NOTSUPPORT);
    }
    if (page.format == Format::BGR || page.format == Format::BGRX)
        return scope.Out(UnsupportedByDynamicThreshold());
    const PageBuffer bw = MakePageRetry(page.nWidth / 8 * 8, page.nHeight, Format::BW);
    // The tables are indexed by the mask's columns and rows and hold positions on the page, so the
    // mask has to come first.
    const NearestSamples inBits = bgpGetPosition({mask, maskResolution}, {page, resolution});
    if (!bw || !inBits) {
        QM_LOG(LOG_API, "Error!! Allocate memory failed.\n");
        return scope.Out(MSG_LOWMEMORY);
    }
    const int nMessage = RunDynamicThreshold(page, resolution, DynamicSensitivityOf(nForegroundSensitivity), bw);
    if (nMessage == MSG_SUCCESS)
        SpreadBits(bw, inBits, resolution.nX == maskResolution.nX, mask, byPaper);
    return scope.Out(nMessage);
}
} // namespace bgp
