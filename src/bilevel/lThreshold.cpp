// The threshold by blocks, which is the dynamic threshold unless BWMODE_DYNAMIC2 is asked for. The paper is found and
// its mean level measured (blocks/PaperArea.cpp). The page becomes a gray plane, brightened if the paper is dark, and a
// thumbnail with one pixel for each block of 2 to 8 pixels a side (Thumbnail.cpp). Steps of BW.Sensitivity levels or
// more in the thumbnail are edges (EdgeMap.cpp). A block on an edge finds a threshold of its own; all others are
// compared with one level for the page, which is 128 at most (BlockThreshold.cpp).
//
// So print with less contrast than the sensitivity is lost unless it is darker than that level, and of a large area
// lighter than that level only the outline turns black. A very low sensitivity turns the grain of the paper into
// specks.
#include "bilevel/lThreshold.h"

#include "base/Buffer.h"
#include "base/Guard.h"
#include "base/Log.h"
#include "base/ProductData.h"
#include "bilevel/blocks/BlockThreshold.h"
#include "bilevel/blocks/EdgeMap.h"
#include "bilevel/blocks/PaperArea.h"
#include "bilevel/blocks/Thumbnail.h"
#include "bilevel/g4/G4Tiff.h"
#include "bilevel/regions/RegionThreshold.h"
#include "image/DebugImage.h"
#include "image/Destination.h"
#include "image/Record.h"

#include <algorithm>
#include <functional>

using namespace bilevel;

namespace
{
struct ResolutionClass {
    int nBelow; // dots per inch
    int k;      // side of a block
    decltype(&Convert300dpiGamma) pfnConvert;
    decltype(&ThresholdBlock300dpi) pfnThreshold;
};

constexpr ResolutionClass CLASSES[] = {
    {250, 2, Convert200dpiGamma, ThresholdBlock200dpi},
    {500, 3, Convert300dpiGamma, ThresholdBlock300dpi},
    {900, 4, Convert600dpiGamma, ThresholdBlock600dpi},
    {0x10000, 8, ConvertNdpiGamma, ThresholdBlockNdpi},
};

const ResolutionClass &ClassOf(int nResolution)
{
    return *std::find_if(std::begin(CLASSES), std::end(CLASSES),
                         [=](const ResolutionClass &c) { return nResolution < c.nBelow; });
}

void FillDefaults(NIDATA *pNi)
{
    NIBWOUTPUT &bw = pNi->OutImage.BW;
    if (bw.Sensitivity == 0)
        bw.Sensitivity = ProductData().bySensitivity;
    if (bw.BytesPerLine == 0)
        bw.BytesPerLine = std::uint16_t(pNi->InImage.Pixel / 8);
}

bool Overlap(const std::uint8_t *pDst, const std::uint8_t *pSrc, const NIDATA &ni)
{
    const std::less<> before;
    const std::int64_t llLines = ni.InImage.Line;
    return before(pDst, pSrc + llLines * ni.InImage.BytesPerLine) &&
           before(pSrc, pDst + llLines * ni.OutImage.BW.BytesPerLine);
}

std::int32_t PackPage(std::uint8_t *pDst, const std::uint8_t *pSrc, const NIDATA &ni, std::uint8_t byMean,
                      std::uint8_t byConvert)
{
    const ResolutionClass &resolution = ClassOf(ni.InImage.XRes);
    const int nColumns = int(ni.InImage.Pixel) / resolution.k, nRows = int(ni.InImage.Line) / resolution.k;
    const Buffer<std::uint8_t> thumbnail = MakeRows<std::uint8_t>(nRows + 1, nColumns + 1);
    const Buffer<std::uint8_t> edges = MakeRows<std::uint8_t>(nRows + 1, nColumns + 2 * EDGE_PADDING);
    Buffer<std::uint8_t> gray;
    const bool bOwnPlane = !IsGrayPlane(ni, byMean, byConvert) || Overlap(pDst, pSrc, ni);
    if (bOwnPlane)
        gray = MakeRows<std::uint8_t>(ni.InImage.Line, ni.InImage.Pixel);
    if (!thumbnail || !edges || (bOwnPlane && !gray)) {
        QM_LOG_AT(LOG_PLAIN, "%s allocate fail!\n", bOwnPlane && !gray ? "pImage" : "pThumbnail");
        return ERR_LOWMEMORY;
    }

    std::uint8_t byBlackPoint = byMean;
    resolution.pfnConvert(gray.get(), pSrc, thumbnail.get(), &ni, &byBlackPoint, byConvert);
    const int nLevel = std::min(byBlackPoint < byMean ? (byMean + byBlackPoint) / 2 : byMean, 128);
    std::uint8_t *pEdgeMap = edges.get() + EDGE_PADDING;
    const int nEdgeParam = MarkEdges(pEdgeMap, thumbnail.get(), nColumns, nRows, ni.OutImage.BW.Sensitivity);
    QM_LOG(LOG_PLAIN, "level=%d, edge parameter=%d\n", nLevel, nEdgeParam);
    return resolution.pfnThreshold(thumbnail.get(), pEdgeMap, bOwnPlane ? gray.get() : pSrc, pDst, &ni, nLevel,
                                   nEdgeParam);
}

std::int32_t ThresholdPage(std::uint8_t *pDst, const std::uint8_t *pSrc, NIDATA *pNi)
{
    constexpr std::uint32_t MAX_SIDE = INT32_MAX / 4; // a row of pixels can be counted through in bytes
    if (pNi->InImage.Pixel > MAX_SIDE || pNi->InImage.Line > MAX_SIDE)
        return ERR_LOWMEMORY;
    ThresholdContext context;
    context.nSensitivity = pNi->OutImage.BW.Sensitivity;
    context.nSensitivityHalf = context.nSensitivity / 2;
    std::uint8_t byMean = 0, byConvert = 0;
    const std::int32_t nResult =
        GetMean(context, pSrc, int(pNi->InImage.Pixel), int(pNi->InImage.Line), &byMean, &byConvert, pNi);
    QM_LOG_AT(LOG_PLAIN, "ret=%d\n", nResult);
    QM_LOG_AT(LOG_PLAIN, "mean=%d\n", byMean);
    QM_LOG_AT(LOG_PLAIN, "meandata=%d\n", byMean);
    QM_LOG_AT(LOG_PLAIN, "convertgamma=%d\n", byConvert);
    if (nResult != 0 || !(pNi->OutImage.OutMode & BWIMAGE))
        return nResult;
    return PackPage(pDst, pSrc, *pNi, byMean, byConvert ? ProductData().byConvertGamma : 0);
}

void WriteSize(NIDATA *pNi)
{
    const bool bPacked = pNi->OutImage.OutMode & BWIMAGE;
    pNi->OutImage.ImageWidth = bPacked ? 8u * pNi->OutImage.BW.BytesPerLine : pNi->InImage.Pixel;
    pNi->OutImage.ImageHeight = pNi->InImage.Line;
}

Outcome ThresholdByBlocks(std::uint8_t *pDst, const std::uint8_t *pSrc, NIDATA &ni)
{
    const NIINIMAGE &in = ni.InImage;
    if (in.Channels >= 4)
        return UNSUPPORTED_BITS;
    SaveDebugImage(0, LinesAsGiven(pSrc, WithoutOffset(ni)), ResolutionOf(ni), "dynamic_in.tif");
    QM_LOG_AS(LOG_PLAIN, "DoScanEye",
              "ScanMode=%d, BitsPerPixel=%d, BytesPerLine=%d, ImageWidth=%d, ImageHeight=%d, Background=%d\n",
              in.ScanMode, in.BitsPerPixel, int(in.BytesPerLine), int(in.Pixel), int(in.Line), in.BackgroundColor);
    FillDefaults(&ni);
    const std::int32_t nResult = ThresholdPage(pDst, pSrc, &ni);
    if (nResult == ERR_LOWMEMORY || nResult == ERR_NOTSUPPORT)
        return nResult == ERR_LOWMEMORY ? NO_MEMORY : UNSUPPORTED_BITS;
    WriteSize(&ni);
    if (nResult != 0)
        return {0, SS_CONVERSIONFAILED};
    if (ni.OutImage.OutMode & BWIMAGE)
        SaveDebugImage(0, PackedView(pDst, int(ni.OutImage.ImageWidth), int(in.Line), Format::BW), ResolutionOf(ni),
                       "dynamic_bw.tif");
    return SUCCESS;
}

// Touches both buffers, so that one which is shorter than the record says faults before any work has begun. A short
// block of the library's own would not fault, since more of the heap lies behind it; it is enlarged instead. Nor would
// the caller's source, when the result is to take its place and has longer lines.
Outcome PrepareBuffers(const std::uint8_t *pSrc, std::uint8_t **pDes, const NIDATA &ni)
{
    ReadEveryPage(pSrc, BytesUpToRegionEnd(WithoutOffset(ni)));
    const std::uint64_t unRow = ni.OutImage.BW.BytesPerLine ? ni.OutImage.BW.BytesPerLine : ni.InImage.Pixel / 8;
    // The second method packs a sharp or a blank page unasked.
    const bool bMayPack = (ni.OutImage.OutMode & BWIMAGE) || ni.OutImage.BW.Mode == BWMODE_DYNAMIC2;
    const std::uint64_t unSize = bMayPack ? unRow * ni.InImage.Line : 0;
    const std::optional<std::size_t> blockSize = SizeOfBlock(*pDes, false);
    if (!blockSize && *pDes == pSrc && unSize > std::uint64_t(SourcePage(pSrc, ni).nBytesPerLine) * ni.InImage.Line)
        return BAD_DATA;
    if (blockSize && *blockSize < unSize) {
        if (std::uintptr_t(pSrc) - std::uintptr_t(*pDes) < *blockSize) // the source would move with it
            return BAD_DATA;
        return unSize <= INT32_MAX ? Destination(pDes).Make(int(unSize), 1, Format::GRAY) : NO_MEMORY;
    }
    WriteEveryPage(*pDes, unSize);
    return SUCCESS;
}
} // namespace

Outcome DoScanEye(std::uint8_t *pDst, const std::uint8_t *pSrc, NIDATA &ni)
{
    if (ni.OutImage.BW.Mode == BWMODE_DYNAMIC2)
        return DoScanEye2(pDst, pSrc, ni);
    QM_LOG(LOG_PLAIN, "In\n");
    const Outcome outcome = ThresholdByBlocks(pDst, pSrc, ni);
    QM_LOG(LOG_PLAIN, "out: %d, status: %d\n\n", outcome.lResult, outcome.lStatus);
    return outcome;
}

Outcome INT_lThreshold(const std::uint8_t *pSrc, std::uint8_t **pDes, NIDATA &ni)
{
    if (ScanModeOf(ni) < GRAYIMAGE)
        return BAD_SCAN_MODE;
    if (!(ScanModeOf(ni) & (GRAYIMAGE | COLORIMAGE | COLORIMAGE_RGBX | COLORIMAGE_XRGB)))
        return BAD_BITS;
    if (!pDes || !*pDes)
        return NO_BUFFER;
    if (const Outcome prepared = PrepareBuffers(pSrc, pDes, ni); prepared.Failed())
        return prepared;
    Outcome outcome = DoScanEye(*pDes, pSrc, ni);
    if (outcome == SUCCESS && (ni.OutImage.OutMode & BWIMAGE) && AsksForG4(ni))
        outcome.lResult = SaveResultAsG4(ni, pDes);
    QM_LOG(LOG_API, "Out=%d\n", outcome.lResult);
    return outcome;
}
