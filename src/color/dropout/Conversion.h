// The three paths from a colour page to the result that the record asks for: gray with improved tones, black and white
// by a fixed threshold, and black and white by the dynamic threshold of a gray plane. A Conversion supplies what
// happens to each pixel.
#pragma once

#include "base/Outcome.h"
#include "image/DebugImage.h"
#include "image/Destination.h"
#include "image/PixelFormats.h"
#include "image/Record.h"

namespace dropout
{
// Both answer 0 or an ERR_ code.
class Conversion
{
  public:
    // The pages have the same size. For the dynamic threshold, ToGray gets a record whose Gray settings are copied from
    // its BW settings.
    virtual std::int32_t ToGray(const ConstPage &src, const Page &gray, const NIDATA &ni) const = 0;
    // The result has the height of the source, and any width in whole bytes.
    virtual std::int32_t ToBW(const ConstPage &src, const Page &bw, const NIDATA &ni) const = 0;
    virtual bool ImprovesTones() const { return true; }                     // of a gray result, by Gray.Mode
    virtual bool RemovesPaper(const NIGRAYOUTPUT &) const { return false; } // whether ToGray makes it white

  protected:
    ~Conversion() = default;
};

// With neither GRAYIMAGE nor BWIMAGE in OutMode it succeeds and writes nothing.
Outcome ConvertToGrayOrBW(const ConstPage &src, std::uint8_t **pDes, NIDATA &ni, const Conversion &conversion);

// ---- Helpers for conversions, and for dropouts that make their result themselves ----

Outcome OutcomeOfResult(std::int32_t lResult); // with the status that goes with it

// Makes a result of the source's height at *pDes by fill(page), which answers 0 or an ERR_ code.
template <class Fill>
Outcome MakeResult(const ConstPage &src, std::uint8_t **pDes, NIDATA &ni, int nWidth, Format format, Fill fill)
{
    WriteResultSize(ni, src.nWidth > 0 ? nWidth : 0, src.nHeight);
    if (src.IsEmpty() || nWidth == 0)
        return SUCCESS;
    Destination destination(pDes, src);
    if (const Outcome made = destination.Make(nWidth, src.nHeight, format); made.Failed())
        return made;
    const std::int32_t lResult = fill(destination.page);
    if (lResult == 0)
        destination.HandOver();
    return OutcomeOfResult(lResult);
}

// The part of a gray or colour page for which the source has pixels. The rest becomes white.
Page CoveredPart(const Page &page, const ConstPage &src);

// Packs what decide(plane) writes into a gray plane; it answers 0 or an ERR_ code. White from byThreshold on.
template <class Decide>
std::int32_t PackDecisions(const ConstPage &src, const Page &bw, const NIDATA &ni, std::uint8_t byThreshold,
                           Decide decide)
{
    const PageBuffer plane = MakePage(bw.nWidth, bw.nHeight);
    if (!plane)
        return ERR_LOWMEMORY;
    if (const std::int32_t lResult = decide(CoveredPart(plane, src)))
        return lResult;
    SaveDebugImage(0, plane, ResolutionOf(ni), "Gray2BW_in.tif");
    return Gray2BW(plane, bw, byThreshold, ni.OutImage.BW.BackgroundColor);
}

// The dynamic threshold of a gray plane into packed rows of BW.BytesPerLine. Of the record it writes
// InImage.BackgroundColor, and BW.Sensitivity where that is 0. 0 or an ERR_ code.
std::int32_t ThresholdPlane(const ConstPage &plane, const Page &bw, NIDATA &ni);
} // namespace dropout
