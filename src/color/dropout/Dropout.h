// Colour pages without the colours of a form, or with one colour alone. The source is RGB, and OutImage of the record
// says what is to become of it. The result goes to *pDes by the rule of Destination and its size into the record;
// InImage stays as it is, unless said otherwise.
#pragma once

#include "base/Log.h"
#include "base/Outcome.h"
#include "image/Page.h"

constexpr int MAX_CUSTOM_COLORS = 3;

// The settings that count for the kind of result in OutMode; all 0 where that is none of the three.
struct DropoutRequest {
    Format format = Format::NONE;
    std::uint8_t byAdvDrop = 0, byColorFilter = 0, byDropThreshold = 0;
};

constexpr DropoutRequest DropoutRequestOf(const NIDATA &ni)
{
    const NIOUTIMAGE &out = ni.OutImage;
    switch (const Format format = FormatOfMode(out.OutMode)) {
    case Format::BW:
        return {format, out.BW.AdvDrop, out.BW.ColorFilter, out.BW.DropThreshold};
    case Format::GRAY:
        return {format, out.Gray.AdvDrop, out.Gray.ColorFilter, out.Gray.DropThreshold};
    case Format::RGB:
        return {format, out.Color.AdvDrop, out.Color.ColorFilter, out.Color.DropThreshold};
    default:
        return {};
    }
}

// The settings for all three kinds of result, into the log. szWhen follows the word "In".
void LogDropoutSettings(const LogPlace &entry, const char *szWhen, const NIDATA &ni);

// These three want the caller's memory in *pDes, and answer NO_MEMORY without it. The result is InImage.Pixel wide, or
// as wide as BW.BytesPerLine; it is white where the rows of the source end before that. The dynamic threshold
// leaves the backing level that it finds in InImage.BackgroundColor.

// To gray or black and white, without the colour of the ColorFilter.
Outcome DoAdvColorDrop(const ConstPage &src, std::uint8_t **pDes, NIDATA &ni);

// To gray or black and white, with that colour and dark print alone.
Outcome DoAdvColorKeep(const ConstPage &src, std::uint8_t **pDes, NIDATA &ni);

// Drops up to MAX_CUSTOM_COLORS colours. A gray or black-and-white result needs COLORFILTER_CUSTOM; a colour result
// also takes the filter of a channel. With COLORFILTER_CUSTOM black entries are taken out of the list.
Outcome DoAdvColorDrop_CustomMode(const ConstPage &src, std::uint8_t **pDes, CustomColorStructure &colors, NIDATA &ni);

enum class DropoutSpeed { QUALITY, FAST };

// Drops the reds, greens or blues; with COLORFILTER_AUTO the family of which the page has most. FAST drops typical inks
// of the family, QUALITY also the colours found on the page. A colour result needs FAST and a filter other than
// COLORFILTER_AUTO.
Outcome AutoColorDropout(const ConstPage &src, std::uint8_t **pDes, DropoutSpeed speed, NIDATA &ni);
