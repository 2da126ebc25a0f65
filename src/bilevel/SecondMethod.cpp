// The page is split into regions of print, and each gets a threshold from the levels of its own cells. Where the
// gradients show an edge, a pixel is also compared with the mean round it. Very sharp pages need just one threshold.
//
// Steps that can run out of memory return false then.
#include "bilevel/SecondMethod.h"

#include "base/DebugImage.h"
#include "base/Guard.h"
#include "base/Log.h"
#include "base/PixelFormats.h"
#include "base/ProductData.h"
#include "bilevel/SecondSteps.h"

#include <algorithm>
#include <cstring>
#include <iterator>

namespace
{
struct Resolution {
    int nBelow; // dots per inch
    int nReduction, nMargin;
};
constexpr Resolution RESOLUTIONS[] = {{200, 1, 4}, {250, 2, 6}, {350, 3, 8}, {450, 3, 9}, {750, 4, 10}, {65536, 6, 10}};

const Resolution &ResolutionOf(int nDotsPerInch)
{
    return *std::find_if(std::begin(RESOLUTIONS), std::end(RESOLUTIONS),
                         [=](const Resolution &resolution) { return nDotsPerInch < resolution.nBelow; });
}

std::int32_t SensitivityOf(const NIDATA &ni)
{
    std::uint32_t unSensitivity = ni.OutImage.BW.Sensitivity;
    if (unSensitivity == 0)
        GetProductData(nullptr, nullptr, 40, &unSensitivity);
    return std::int32_t(unSensitivity);
}

void SetSensitivity(ThresholdContext &context, std::int32_t nSensitivity)
{
    context.nSensitivity = nSensitivity;
    context.nSensitivityHalf = nSensitivity / 2;
    context.nSensitivityDouble = 2 * nSensitivity;
}

bool AllocatePlanes(SecondPage &page, bool bColour)
{
    const auto plane = [&] { // row functions work in whole vectors and may read past the last row
        return MakeRows<std::uint8_t>(page.nThumbnailHeight + 1, page.nThumbnailWidth + 16, ZERO_FILLED);
    };
    page.thumbnail = plane();
    page.classes = plane();
    page.regions = plane();
    page.cells = MakeRows<std::uint8_t>(2 * page.ver + 1, page.hor, ZERO_FILLED);
    if (bColour)
        page.converted = MakeRows<std::uint8_t>(page.nHeight, page.nWidth);
    return page.thumbnail && page.classes && page.regions && page.cells && (!bColour || page.converted);
}

// Finds where the paper is and how the backing looks. The search takes the size with the margins.
std::int32_t FindPaper(SecondPage &page, const std::uint8_t *pSrc, NIDATA ni)
{
    ni.InImage.Pixel += std::uint32_t(2 * page.nMargin);
    ni.InImage.Line += std::uint32_t(2 * page.nMargin);
    const std::int32_t nResult = DetectPaperEdge(page.context, pSrc, page.cells.get(), &ni, page.nWidth, page.nHeight,
                                                 page.nReduction, page.nMargin);
    page.byBacking = ni.InImage.BackgroundColor;
    PaperRect &area = page.context.ImageArea;
    area = {std::max(area.left, 0), std::max(area.top, 0), std::min(area.right, page.nWidth),
            std::min(area.bottom, page.nHeight)};
    return nResult;
}

bool FindRegionThresholds(SecondPage &page)
{
    BackgroundSeparation(page);
    bool bTooMany = page.hor * page.ver < 8; // the page is too small for regions
    if (!bTooMany) {
        const Buffer<std::uint8_t> scratch = MakeRows<std::uint8_t>(page.ver, page.hor);
        if (!scratch)
            return false;
        Connect2(page.CellMap(), scratch.get(), page.hor, page.ver);
        if (!RegionThresholds(page, &bTooMany))
            return false;
    }
    return !bTooMany || FlatColor(page);
}

void PackSharpPage(const SecondPage &page, std::uint8_t *pDst, int nBytes)
{
    const bool bApart = page.byBlack + page.context.nSensitivity < page.context.peak[1];
    GraySubArea2BW(page, std::uint8_t(page.byBlack + (bApart ? 5 : 0)), pDst, nBytes);
}

// bSharp: one threshold does for the whole page. The result is made in memory of its own, for the page may lie where it
// goes. Bytes of the result that the page does not fill stay as they were.
bool PackPage(const SecondPage &page, bool bSharp, std::uint8_t *pDst, int nOutBytes, std::int32_t *pStatus)
{
    const int nBytes = std::min(nOutBytes, page.nWidth / 8);
    const Buffer<std::uint8_t> packed = MakeRows<std::uint8_t>(page.nHeight, nBytes);
    if (!packed)
        return false;
    if (bSharp)
        PackSharpPage(page, packed.get(), nBytes);
    else
        ProcessThresholdFast(page, std::clamp<std::uint8_t>(page.byMean, 65, 128), packed.get(), nBytes);
    const auto write = [&] {
        for (std::int64_t y = 0; y < page.nHeight; ++y)
            std::memcpy(pDst + y * nOutBytes, packed.get() + y * nBytes, std::size_t(nBytes));
    };
    if (Guarded(write))
        *pStatus = SS_CONVERSIONFAILED;
    return true;
}

// 0 or the code of what went wrong.
std::int32_t Threshold(SecondPage &page, std::uint8_t *pDst, const std::uint8_t *pSrc, NIDATA *pNi,
                       std::int32_t *pStatus)
{
    if (!AllocatePlanes(page, pNi->InImage.BitsPerPixel > 8))
        return ERR_LOWMEMORY;
    const int nOutBytes = pNi->OutImage.BW.BytesPerLine;
    bool bPacked = true;
    if (const std::int32_t nResult = FindPaper(page, pSrc, *pNi); nResult == SS_BLANKPAGE) {
        if (!PackBlankPage(page, pDst, pSrc, *pNi))
            return ERR_LOWMEMORY;
    } else if (nResult != 0) {
        return nResult;
    } else {
        const std::int32_t nSensitivity = page.context.nSensitivity;
        if (!PrepareGrayPlane(page, pSrc, *pNi))
            return ERR_LOWMEMORY;
        SetSensitivity(page.context, page.context.nSensitivity);
        bool bSharp = false;
        if (!ClassifyPixels(page, nSensitivity, &bSharp) || (!bSharp && !FindRegionThresholds(page)))
            return ERR_LOWMEMORY;
        bPacked = bSharp || (pNi->OutImage.OutMode & BWIMAGE);
        if (bPacked && !PackPage(page, bSharp, pDst, nOutBytes, pStatus))
            return ERR_LOWMEMORY;
    }
    pNi->OutImage.ImageWidth = bPacked ? 8 * std::uint32_t(nOutBytes) : std::uint32_t(page.nWidth);
    pNi->OutImage.ImageHeight = std::uint32_t(page.nHeight);
    if (bPacked)
        SaveDebugImage(0, pDst, 8 * nOutBytes, page.nHeight, nOutBytes, BWIMAGE, pNi->InImage.XRes, pNi->InImage.YRes,
                       "dynamic_bw.tif");
    return 0;
}
} // namespace

bool PackBlankPage(const SecondPage &page, std::uint8_t *pDst, const std::uint8_t *pSrc, const NIDATA &ni)
{
    const int nMode = ni.InImage.ScanMode, nOutBytes = ni.OutImage.BW.BytesPerLine;
    if (nMode != GRAYIMAGE && nMode != COLORIMAGE)
        return true;
    const int nRowBytes = page.nWidth * (nMode == GRAYIMAGE ? 1 : 3);
    Buffer<std::uint8_t> rows; // without what stands between the rows: that would be taken for pixels
    if (ni.InImage.BytesPerLine != std::uint32_t(nRowBytes)) {
        rows = MakeRows<std::uint8_t>(page.nHeight, nRowBytes);
        if (!rows)
            return false;
        for (std::int64_t y = 0; y < page.nHeight; ++y)
            std::memcpy(rows.get() + y * nRowBytes, pSrc + y * ni.InImage.BytesPerLine, std::size_t(nRowBytes));
        pSrc = rows.get();
    }
    if (nMode == GRAYIMAGE)
        Gray2BW(pDst, pSrc, page.nHeight, nRowBytes, nOutBytes, 128, page.byBacking);
    else
        Color2BW(pDst, pSrc, page.nHeight, nRowBytes, nOutBytes, 128, 0, 0);
    return true;
}

std::int32_t DoScanEye2(std::uint8_t *pDst, const std::uint8_t *pSrc, NIDATA *pNi, std::uint32_t, std::int32_t *pStatus,
                        std::int64_t)
{
    LogScope scope(LOG_PLAIN, LOG_HERE);
    const NIINIMAGE in = pNi->InImage;
    QM_LOG(LOG_PLAIN,
           "ScanMode=%d, BitsPerPixel=%d, BytesPerLine=%u, ImageWidth=%u, ImageHeight=%u, Background=%d, XRes=%d\n",
           in.ScanMode, in.BitsPerPixel, in.BytesPerLine, in.Pixel, in.Line, in.BackgroundColor, in.XRes);
    SaveDebugImage(0, pSrc, int(in.Pixel), int(in.Line), int(in.BytesPerLine), in.ScanMode, in.XRes, in.YRes,
                   "dynamic_in.tif");

    const Resolution &resolution = ResolutionOf(in.XRes);
    const std::uint32_t unLeast = std::uint32_t(2 * resolution.nMargin);
    if (in.Pixel < unLeast || in.Line < unLeast) {
        QM_LOG(LOG_PLAIN, "####################################### image too small\n");
        *pStatus = SS_ILLEGALDATA;
        return scope.Out("Msg", ERR_ENGINE);
    }
    if (pNi->OutImage.BW.BytesPerLine == 0)
        pNi->OutImage.BW.BytesPerLine = std::uint16_t(in.Pixel / 8);

    std::int32_t nResult = ERR_LOWMEMORY;
    if (std::uint64_t(in.Pixel) * in.Line <= UINT32_MAX) { // else its planes would be too large as well
        SecondPage page{int(in.Pixel), int(in.Line), resolution.nReduction, resolution.nMargin};
        SetSensitivity(page.context, SensitivityOf(*pNi));
        nResult = Threshold(page, pDst, pSrc, pNi, pStatus);
    }
    if (nResult == ERR_LOWMEMORY) {
        QM_LOG(LOG_PLAIN, "####################################### failure to allocate memory\n");
        *pStatus = SS_LOWMEMORY;
    }
    return scope.Out("Msg", nResult);
}
