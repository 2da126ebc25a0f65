/*
 * Turns a colour page into a gray or a packed black-and-white result and leaves the choice for
 * each pixel to the given Conversion. Gray goes first when OutMode has both bits. The dynamic path
 * fills a gray plane through ToGray, improves its tones and then thresholds it, while the fixed
 * path lets ToBW write the result directly. A step that answers non-zero ends its path, and
 * MakeResult then does not hand the page over.
 */
#include "color/dropout/Conversion.h"

#include "bilevel/lThreshold.h"
#include "color/dropout/Pixels.h"
#include "enhance/GrayQuality.h"

namespace dropout
{
namespace
{
// Works in place: the plane is source and target at once. A mode other than document or photo
// leaves it as it is and counts as success.
std::int32_t ImproveTones(const Page &gray, const NIGRAYOUTPUT &request)
{
    if (request.Mode == GRAYMODE_DOCUMENT)
        return GrayDocument(gray, gray, {.byBackgroundLevel = request.BackgroundLevel});
    return request.Mode == GRAYMODE_PHOTO && PhotoGray(gray, gray) != 0 ? ERR_ENGINE : 0;
}

std::int32_t FillGray(const ConstPage &src, const Page &gray, const NIDATA &ni, const Conversion &conversion)
{
    // The filter writes to the covered columns, but the tones are then improved on the full width,
    // white margin included.
    const std::int32_t lResult = conversion.ToGray(src, CoveredPart(gray, src), ni);
    return lResult == 0 && conversion.ImprovesTones() ? ImproveTones(gray, ni.OutImage.Gray) : lResult;
}

// The request for the gray plane that the dynamic threshold is to work on: what is dropped is white there.
NIDATA WithGrayFromBW(NIDATA ni)
{
    // The record came by value, so the caller's gray settings survive these changes.
    NIGRAYOUTPUT &gray = ni.OutImage.Gray;
    const NIBWOUTPUT &bw = ni.OutImage.BW;
    gray.Mode = GRAYMODE_DOCUMENT;
    gray.AdvDrop = bw.AdvDrop;
    gray.ColorFilter = bw.ColorFilter;
    gray.DropThreshold = bw.DropThreshold;
    gray.RDropValue = bw.RDropValue;
    gray.GDropValue = bw.GDropValue;
    gray.BDropValue = bw.BDropValue;
    gray.DropTolerance = bw.DropTolerance;
    gray.BackgroundLevel = gray.BackgroundColor = WHITE;
    return ni;
}

// The tones are measured on the paper. Where that is white already, the colour that was kept would pass for it and
// become white too, so what is left gets the tones that it has on the whole page.
std::int32_t TakeTonesOfPage(const ConstPage &src, const Page &left, const NIGRAYOUTPUT &request)
{
    const PageBuffer whole = MakePage(left.nWidth, left.nHeight);
    if (!whole)
        return ERR_LOWMEMORY;
    std::int32_t lResult = Color2Gray(src, CoveredPart(whole, src), COLORFILTER_NONE);
    if (lResult == 0)
        lResult = ImproveTones(whole, request);
    // A pixel at 120 in left that is 90 on the whole page becomes 90, and a white one stays white.
    if (lResult == 0)
        MergePages(left, whole, [](int nLeft, int nTone) { return nLeft == WHITE ? WHITE : nTone; });
    return lResult;
}

std::int32_t FillDynamicBW(const ConstPage &src, const Page &bw, NIDATA &ni, const Conversion &conversion)
{
    const PageBuffer plane = MakePage(int(ni.InImage.Pixel), src.nHeight);
    if (!plane)
        return ERR_LOWMEMORY;
    const NIDATA request = WithGrayFromBW(ni);
    if (const std::int32_t lResult = conversion.ToGray(src, CoveredPart(plane, src), request))
        return lResult;
    SaveDebugImage(0, plane, ResolutionOf(ni), "dropgray_out.tif");
    const std::int32_t lResult = conversion.RemovesPaper(request.OutImage.Gray)
                                     ? TakeTonesOfPage(src, plane, request.OutImage.Gray)
                                     : ImproveTones(plane, request.OutImage.Gray);
    if (lResult != 0)
        return lResult;
    SaveDebugImage(0, plane, ResolutionOf(ni), "dropdoc_out.tif");
    // Gets the caller's record, not the copy made above, so that the values it writes back reach
    // the caller.
    return ThresholdPlane(plane, bw, ni);
}
} // namespace

Outcome ConvertToGrayOrBW(const ConstPage &src, std::uint8_t **pDes, NIDATA &ni, const Conversion &conversion)
{
    // Tested ahead of OutMode, so a null page is an error even when no result is asked for.
    if (!*pDes)
        return NO_MEMORY;
    const int nWidth = int(ni.InImage.Pixel);
    if (ni.OutImage.OutMode & GRAYIMAGE)
        return MakeResult(src, pDes, ni, nWidth, Format::GRAY,
                          [&](const Page &gray) { return FillGray(src, gray, ni, conversion); });
    if (!(ni.OutImage.OutMode & BWIMAGE))
        return SUCCESS;

    NIBWOUTPUT &request = ni.OutImage.BW;
    const bool bDynamic = request.Mode == BWMODE_DYNAMIC;
    // A width of 100 gives 12 bytes for the dynamic threshold, which leaves out the last 4 pixels,
    // and 13 for the fixed one, which has 4 spare. The value stays in the caller's record.
    if (request.BytesPerLine == 0)
        request.BytesPerLine = std::uint16_t(bDynamic ? nWidth / 8 : (nWidth + 7) / 8);
    return MakeResult(src, pDes, ni, 8 * request.BytesPerLine, Format::BW, [&](const Page &bw) {
        return bDynamic ? FillDynamicBW(src, bw, ni, conversion) : conversion.ToBW(src, bw, ni);
    });
}

Outcome OutcomeOfResult(std::int32_t lResult)
{
    // Other error codes keep status 0, so the status alone does not tell success from failure.
    return {lResult, lResult == ERR_LOWMEMORY ? SS_LOWMEMORY : lResult == ERR_EXCEPTION ? SS_CONVERSIONFAILED : 0};
}

Page CoveredPart(const Page &page, const ConstPage &src)
{
    // A page of 100 columns for a source of 96 gives a region of 96, and the last 4 become white.
    // Heights are not compared and have to match.
    const Page covered = page.Region(0, 0, std::min(page.nWidth, src.nWidth), page.nHeight);
    for (int y = 0; y < page.nHeight && covered.nWidth < page.nWidth; ++y)
        std::fill(page.Row(y) + covered.RowBytes(), page.Row(y) + page.RowBytes(), WHITE);
    return covered;
}

std::int32_t ThresholdPlane(const ConstPage &plane, const Page &bw, NIDATA &ni)
{
    // A copy, because the source description and the mode are overwritten for the plane.
    NIDATA request = ni;
    DescribeSource(request, plane);
    request.OutImage.BW.Mode = BWMODE_DYNAMIC;
    const Outcome outcome = DoScanEye(bw.pPixels, plane.pPixels, request);
    ni.InImage.BackgroundColor = request.InImage.BackgroundColor;
    ni.OutImage.BW.Sensitivity = request.OutImage.BW.Sensitivity;
    // OutcomeOfResult turns ERR_EXCEPTION back into SS_CONVERSIONFAILED, so the status survives
    // the way through a plain code.
    return outcome.lStatus == SS_CONVERSIONFAILED ? ERR_EXCEPTION : outcome.lResult;
}
} // namespace dropout
