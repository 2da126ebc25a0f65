// The resolution is chosen by the length of the page alone: 200 dpi from 157 mm on, else 300. The size of the print is
// not measured, so small print on a long page is reduced too.
#include "analysis/kind/AutoResolution.h"

#include "image/DebugImage.h"
#include "image/Destination.h"
#include "image/PixelFormats.h"
#include "image/scale/Resample.h"

namespace
{
int ResolutionForLength(int nLines)
{
    constexpr int LONG_FROM_MM = 157, LONG_PAGE_DPI = 200;
    return nLines * 25.4 >= AUTORESOLUTION_SCAN_DPI * LONG_FROM_MM ? LONG_PAGE_DPI : AUTORESOLUTION_SCAN_DPI;
}

// When resampling runs out of memory, callers expect the status code SS_LOWMEMORY as the result, not ERR_LOWMEMORY.
std::int32_t AsResampling(std::int32_t lResult)
{
    return lResult == ERR_LOWMEMORY ? SS_LOWMEMORY : lResult;
}

// The shape has the size and the format of the result, and no pixels.
std::int32_t Scale(const ConstPage &src, const ConstPage &shape, Destination &destination)
{
    if (const Outcome made = destination.Make(shape.nWidth, shape.nHeight, shape.format); made.Failed())
        return AsResampling(made.lResult);
    return AsResampling(QMScaling(src, destination.page, SCALE_LINEAR));
}

std::int32_t ScaleToBW(const ConstPage &gray, const ConstPage &shape, Destination &destination)
{
    const PageBuffer scaled = MakePage(shape.nWidth, shape.nHeight);
    if (const std::int32_t lResult = scaled ? QMScaling(gray, scaled, SCALE_LINEAR) : ERR_LOWMEMORY)
        return AsResampling(lResult);
    if (const Outcome made = destination.Make(shape.nWidth, shape.nHeight, Format::BW); made.Failed())
        return made.lResult;
    return Gray2BW(scaled, destination.page, 128, 255);
}

std::int32_t Convert(ConstPage src, const ConstPage &shape, std::uint8_t byFilter, Destination &destination)
{
    PageBuffer gray;
    if (src.IsColor() && !shape.IsColor()) {
        gray = MakePage(src.nWidth, src.nHeight);
        if (const std::int32_t lResult = gray ? Color2Gray(src, gray, byFilter) : ERR_LOWMEMORY)
            return lResult;
        src = gray;
    }
    return shape.format == Format::BW ? ScaleToBW(src, shape, destination) : Scale(src, shape, destination);
}

// Gray cannot become colour, but the caller still gets a page.
Outcome PassThrough(const ConstPage &gray, std::uint8_t **pDes, NIDATA &ni)
{
    WriteResultSize(ni, gray.nWidth, gray.nHeight);
    const Outcome copied = HandOverCopy(pDes, gray);
    return {copied.Failed() ? copied.lResult : ERR_NOTSUPPORT, AUTORESOLUTION_SCAN_DPI};
}
} // namespace

Outcome DoAutoResolution(const ConstPage &src, std::uint8_t **pDes, NIDATA &ni)
{
    NIOUTIMAGE &out = ni.OutImage;
    out.Option = 0;
    const int nDpi = ResolutionForLength(src.nHeight);
    const auto scaled = [=](int nPixels) { return int(std::int64_t(nPixels) * nDpi / AUTORESOLUTION_SCAN_DPI); };
    const int nWidth = scaled(src.nWidth), nHeight = scaled(src.nHeight);
    WriteResultSize(ni, nWidth, nHeight);

    if (out.OutMode != BWIMAGE && out.OutMode != GRAYIMAGE && out.OutMode != COLORIMAGE)
        return {0, nDpi};
    if (src.format != Format::GRAY && src.format != Format::RGB)
        return {ERR_NOTSUPPORT, nDpi};
    if (!pDes)
        return NO_BUFFER;
    if (out.OutMode == COLORIMAGE && !src.IsColor() && !src.IsEmpty())
        return PassThrough(src, pDes, ni);
    if (nWidth == 0 || nHeight == 0)
        return {ERR_BADVALUE, nDpi};

    Destination destination(pDes, src);
    const ConstPage shape{.nWidth = nWidth, .nHeight = nHeight, .format = FormatOfMode(out.OutMode)};
    if (const std::int32_t lResult = Convert(src, shape, out.Gray.ColorFilter, destination))
        return {lResult, nDpi};
    destination.HandOver();
    if (out.OutMode == BWIMAGE)
        out.BW.BytesPerLine = std::uint16_t(destination.page.nBytesPerLine);
    SaveDebugImage(0, destination.page, {nDpi, nDpi}, "AutoResolution_out.tif");
    return {0, nDpi};
}
