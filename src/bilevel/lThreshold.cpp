// The first method. The thumbnail of the page, one pixel for each block, shows where its edges are; only there does a
// block look for a threshold of its own.
#include "bilevel/lThreshold.h"

#include "base/Buffer.h"
#include "base/DebugImage.h"
#include "base/Log.h"
#include "base/ProductData.h"
#include "bilevel/BlockThreshold.h"
#include "bilevel/EdgeMap.h"
#include "bilevel/PaperArea.h"
#include "bilevel/SecondMethod.h"
#include "bilevel/Thumbnail.h"

#include <algorithm>
#include <functional>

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
    if (!thumbnail || !edges || (bOwnPlane && !gray))
        return ERR_LOWMEMORY;

    std::uint8_t byBlackPoint = byMean;
    resolution.pfnConvert(gray.get(), pSrc, thumbnail.get(), &ni, &byBlackPoint, byConvert);
    const int nLevel = std::min(byBlackPoint < byMean ? (byMean + byBlackPoint) / 2 : byMean, 128);
    std::uint8_t *pEdgeMap = edges.get() + EDGE_PADDING;
    const int nEdgeParam = MarkEdges(pEdgeMap, thumbnail.get(), nColumns, nRows, ni.OutImage.BW.Sensitivity);
    QM_LOG(LOG_PLAIN, "mean=%d, convertgamma=%d, level=%d, edge parameter=%d\n", byMean, byConvert, nLevel, nEdgeParam);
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

void SaveSource(const std::uint8_t *pSrc, const NIINIMAGE &in)
{
    SaveDebugImage(0, pSrc, int(in.Pixel), int(in.Line), int(in.BytesPerLine), in.ScanMode, in.XRes, in.YRes,
                   "dynamic_in.tif");
    QM_LOG(LOG_PLAIN, "ScanMode=%d, BitsPerPixel=%d, BytesPerLine=%d, ImageWidth=%d, ImageHeight=%d, Background=%d\n",
           in.ScanMode, in.BitsPerPixel, int(in.BytesPerLine), int(in.Pixel), int(in.Line), in.BackgroundColor);
}
} // namespace

std::int32_t DoScanEye(std::uint8_t *pDst, const std::uint8_t *pSrc, NIDATA *pNi, std::uint32_t, std::int32_t *pStatus,
                       std::int64_t)
{
    if (pNi->OutImage.BW.Mode == BWMODE_DYNAMIC2)
        return DoScanEye2(pDst, pSrc, pNi, pNi->InImage.Line, pStatus, 0);

    LogScope scope(LOG_PLAIN, LOG_HERE);
    if (pNi->InImage.Channels >= 4) {
        *pStatus = SS_BITSUNSUPPORTED;
        return scope.Out("Msg", ERR_NOTSUPPORT);
    }
    SaveSource(pSrc, pNi->InImage);
    FillDefaults(pNi);
    const std::int32_t nResult = ThresholdPage(pDst, pSrc, pNi);
    if (nResult == ERR_LOWMEMORY || nResult == ERR_NOTSUPPORT) {
        *pStatus = nResult == ERR_LOWMEMORY ? SS_LOWMEMORY : SS_BITSUNSUPPORTED;
        return scope.Out("Msg", nResult);
    }
    if (nResult != 0)
        *pStatus = SS_CONVERSIONFAILED;
    WriteSize(pNi);
    if (pNi->OutImage.OutMode & BWIMAGE)
        SaveDebugImage(0, pDst, int(pNi->OutImage.ImageWidth), int(pNi->OutImage.ImageHeight),
                       pNi->OutImage.BW.BytesPerLine, BWIMAGE, pNi->InImage.XRes, pNi->InImage.YRes, "dynamic_bw.tif");
    return scope.Out("Msg", 0);
}
