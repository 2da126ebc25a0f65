/*
 * Carries a colour dropout through a smaller copy of the page. The caller asks IsNeeded and has
 * WriteFinalSize put the size of the scan into its own record. Make then scales the page down,
 * sets aside room for the result and fills in a record that describes the copy. The dropout runs
 * on those three members, and ScaleBack enlarges the result into the caller's destination. Make
 * has to succeed before the members are used.
 */
#include "api/DropoutWorkingCopy.h"

#include "base/Log.h"
#include "image/BWToGray.h"
#include "image/DebugImage.h"
#include "image/Destination.h"
#include "image/PixelFormats.h"
#include "image/Record.h"
#include "image/scale/Resample.h"

#include <cmath>

namespace
{
constexpr int WORKING_DPI = 300;

int ScaledDown(int nLength, int nDpi)
{
    // Rounds up, so a length above 0 never becomes 0: 1001 at 600 dpi gives 500.5 and so 501.
    return int(std::ceil(double(WORKING_DPI) / nDpi * nLength));
}

// By way of gray, which gives smoother edges than whole pixels. False when there is no memory.
bool ScaleBW(const ConstPage &small, const Page &bw, Resolution resolution)
{
    const PageBuffer smallGray = BWToGray8(small), gray = MakePage(bw.nWidth, bw.nHeight);
    if (!smallGray || !gray || QMScaling(smallGray, gray, SCALE_LINEAR) != 0 || Gray2BW(gray, bw, 128, 255) != 0)
        return false;
    SaveDebugImage(0, smallGray, {WORKING_DPI, WORKING_DPI}, "AdvColorDrop2_out_pDes300dpi_BWGray.tif");
    SaveDebugImage(0, gray, resolution, "AdvColorDrop2_out_pDes_BWGray.tif");
    SaveDebugImage(0, bw, resolution, "AdvColorDrop2_out_BW.tif");
    return true;
}
} // namespace

bool DropoutWorkingCopy::IsNeeded(const NIDATA &ni)
{
    const NIINIMAGE &in = ni.InImage;
    // Both resolutions must be above 300, so a scan of 600 by 300 is left alone. This also keeps
    // zero out of the division in ScaledDown.
    return in.XRes > WORKING_DPI && in.YRes > WORKING_DPI && in.Pixel > 0 && in.Line > 0;
}

void DropoutWorkingCopy::WriteFinalSize(NIDATA &callers)
{
    WriteResultSize(callers, int(callers.InImage.Pixel), int(callers.InImage.Line));
    callers.OutImage.BW.BytesPerLine = std::uint16_t(BytesOfPixels(callers.InImage.Pixel, Format::BW));
}

Outcome DropoutWorkingCopy::Make(const ConstPage &src, const NIDATA &callers)
{
    // The width is scaled in groups of 8 pixels, so that a black and white row fills whole bytes.
    // At 600 dpi, 5100 pixels are 638 groups, scaled to 319, which makes 2552 pixels and not 2550.
    const int nWidth = 8 * ScaledDown((src.nWidth + 7) / 8, callers.InImage.XRes);
    const int nHeight = ScaledDown(src.nHeight, callers.InImage.YRes);
    page = MakePage(nWidth, nHeight, Format::RGB);
    result = MakePage(nWidth, nHeight, FormatOfMode(callers.OutImage.OutMode));
    if (!page || !result || QMScaling(src, page, SCALE_LINEAR) != 0)
        return NO_MEMORY;

    // The whole record is copied first, so the dropout settings carry over; then the parts that
    // describe the page are replaced.
    ni = callers;
    DescribeSource(ni, page);
    ni.InImage.XRes = ni.InImage.YRes = WORKING_DPI;
    ni.OutImage.BW.BytesPerLine = std::uint16_t(nWidth / 8);
    QM_LOG_AS(LOG_PLAIN, "AdvColorDrop2",
              "In(Scale to 300dpi): n300dpiH=%d, n300dpiW=%d, pNi300dpi->InImage.Pixel=%d, "
              "pNi300dpi->InImage.BytesPerLine=%d\n",
              nHeight, nWidth, nWidth, page.nBytesPerLine);
    QM_LOG_AS(LOG_PLAIN, "AdvColorDrop2",
              "In(Scale to 300dpi): ScanMode=%d, BitsPerPixel=%d, BytesPerLine=%d, ImageWidth=%d, ImageHeight=%d, "
              "XRes=%d, YRes=%d, pNi300dpi->OutImage.BW.BytesPerLine=%d\n",
              ni.InImage.ScanMode, page.Bits(), page.nBytesPerLine, nWidth, nHeight, WORKING_DPI, WORKING_DPI,
              ni.OutImage.BW.BytesPerLine);
    SaveDebugImage(0, page, ResolutionOf(ni), "AutoColorDrop_300dpi_rawimage.tif");
    return SUCCESS;
}

Outcome DropoutWorkingCopy::ScaleBack(const ConstPage &src, std::uint8_t **pDes, const NIDATA &callers) const
{
    const bool bBW = result.format == Format::BW;
    if (bBW && !*pDes)
        return NO_MEMORY;
    Destination destination(pDes, src);
    if (const Outcome made = destination.Make(src.nWidth, src.nHeight, result.format); made.Failed())
        return made;
    if (bBW ? !ScaleBW(result, destination.page, ResolutionOf(callers))
            : QMScaling(result, destination.page, SCALE_LINEAR) != 0)
        return NO_MEMORY;
    // Reached only after the scaling has succeeded; each failure above returns without handing
    // over.
    destination.HandOver();
    return SUCCESS;
}
