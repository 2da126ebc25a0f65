// The colours of a caller's list dropped. Each makes a page of its own and the brightest of these counts, so that what
// any of them drops is gone.
#include "color/dropout/ColorOutput.h"
#include "color/dropout/Conversion.h"
#include "color/dropout/Dropout.h"
#include "color/dropout/HsvRange.h"
#include "color/dropout/Pixels.h"
#include "color/dropout/RequestLog.h"

#include <cstddef>
#include <cstring>
#include <span>

namespace dropout
{
namespace
{
constexpr std::size_t COLOR_BYTES = offsetof(CustomColor, Reserved); // the rest of an entry is the caller's

// DropAll picks the name by the colour's place in the list. If MAX_CUSTOM_COLORS grows, names have
// to be added here, or the new places hold null pointers.
constexpr const char *PAGE_DUMPS[MAX_CUSTOM_COLORS] = {"DoAdvColorDrop_CustomMode_ucpDropImage0.tif",
                                                       "DoAdvColorDrop_CustomMode_ucpDropImage1.tif",
                                                       "DoAdvColorDrop_CustomMode_ucpDropImage2.tif"};

// szNote goes in front of the structure's name, which tells the list as received from the one
// after CloseGaps has changed it.
void LogColors(std::span<const CustomColor> colors, const char *szNote)
{
    int i = 0;
    for (const CustomColor &color : colors) {
        const std::pair<const char *, int> fields[] = {{"Drop_R", color.Drop_R},
                                                       {"Drop_G", color.Drop_G},
                                                       {"Drop_B", color.Drop_B},
                                                       {"Tolerance", color.Tolerance},
                                                       {"BackgroundLevel", color.BackgroundLevel}};
        for (const auto &[szField, nValue] : fields)
            QM_LOG_AS(LOG_PLAIN, "DoAdvColorDrop_CustomMode", "In: %spCustomColorStructure->DropColor[%d].%s=%d \n",
                      szNote, i, szField, nValue);
        ++i;
    }
}

void LogPageSize(const LogPlace &entry, const NIINIMAGE &in)
{
    QM_LOG_FROM(LOG_PLAIN, entry, "In: pNi->InImage.XRes = %d\n", in.XRes);
    QM_LOG_FROM(LOG_PLAIN, entry, "In: pNi->InImage.YRes = %d\n", in.YRes);
    QM_LOG_FROM(LOG_PLAIN, entry, "In: pNi->InImage.Pixel = %d\n", in.Pixel);
    QM_LOG_FROM(LOG_PLAIN, entry, "In: pNi->InImage.Line = %d\n", in.Line);
}

// Removes the black entries, which stand for unused ones, from the caller's list. A list that has none is not written
// to.
void CloseGaps(CustomColorStructure &list)
{
    // A view of the caller's own entries, with the length from before any removal.
    const std::span<CustomColor> colors(+list.DropColor, list.DropNum);
    LogColors(colors, "");
    std::size_t nKept = 0;
    for (const CustomColor &color : colors) {
        if ((color.Drop_R | color.Drop_G | color.Drop_B) == 0)
            continue;
        // Entries move forward in their order. Red, black, blue becomes red, blue and a cleared
        // third entry, with DropNum 2. The write position never passes the read position, so no
        // entry is lost before it is read. The address test spares an entry that stays in place a
        // memcpy onto itself, which the language does not allow.
        if (CustomColor &place = colors[nKept++]; &place != &color)
            std::memcpy(&place, &color, COLOR_BYTES);
    }
    if (nKept == colors.size())
        return;
    for (CustomColor &color : colors.subspan(nKept))
        std::memset(&color, 0, COLOR_BYTES);
    list.DropNum = std::uint8_t(nKept);
    // The view still has the old length, so the cleared entries are logged too.
    LogColors(colors, "(Modify)");
}

// Dropped pixels get the BackgroundLevel of the list's entry, not the one in the gray settings.
// The same number also sets up the level mapping for the luminance of the pixels that stay.
void MultiDropOutGray(const ConstPage &src, const Page &gray, const CustomColor &color, const NIDATA &ni)
{
    const int nFill = color.BackgroundLevel;
    QM_LOG(LOG_PLAIN, "In: : OutMode=%d, ColorFilter=%d, pNi->OutImage.Gray.BackgroundLevel=%d\n", ni.OutImage.OutMode,
           ni.OutImage.Gray.ColorFilter, nFill);
    const hsvRange range = ConvertRGBToHSVRange(color);
    LogRange(LOG_HERE, range);
    MapPixels(src, gray, [=, level = BackgroundLevel(nFill)](int nRed, int nGreen, int nBlue) {
        const int nKept = level(Luminance(nRed, nGreen, nBlue));
        return range.Holds(nRed, nGreen, nBlue) ? nFill : nKept;
    });
    QM_LOG(LOG_PLAIN, "Out, return=%d\n", 0);
}

// Writes a whole byte for each pixel, and PackDecisions makes bits of them after all colours are
// merged. With a threshold of 128, a luminance of 128 is white, and one of 127 is black unless the
// colour's range holds the pixel.
void MultiDropOutBW(const ConstPage &src, const Page &plane, const CustomColor &color, const NIDATA &ni)
{
    const NIOUTIMAGE &out = ni.OutImage;
    QM_LOG(LOG_PLAIN, "In: OutMode=%d, ColorFilter=%d, pNi->OutImage.Gray.BackgroundLevel=%d\n", out.OutMode,
           out.BW.ColorFilter, out.Gray.BackgroundLevel);
    const int nThreshold = out.BW.Threshold;
    MapPixels(src, plane, [=, range = ConvertRGBToHSVRange(color)](int nRed, int nGreen, int nBlue) {
        return WhiteIf(range.Holds(nRed, nGreen, nBlue) | (Luminance(nRed, nGreen, nBlue) >= nThreshold));
    });
    QM_LOG(LOG_PLAIN, "Out, return=%d\n", 0);
}

// MultiDropOutGray, MultiDropOutBW or MultiDropOutColor.
using DropOne = void(const ConstPage &src, const Page &dst, const CustomColor &color, const NIDATA &ni);

// Looks at the caller's list without copying it, so the list has to outlive the object and be
// closed up before it is built. The defaults of ImprovesTones and RemovesPaper stand: a gray
// result has its tones improved by Gray.Mode, and the dynamic path improves the dropped plane
// itself and does not take tones from the whole page.
class CustomColors final : public Conversion
{
  public:
    // The plus turns the array into a pointer, so that the span takes its length from DropNum and
    // not from the array.
    explicit CustomColors(const CustomColorStructure &list) : m_colors(+list.DropColor, list.DropNum) {}

    std::int32_t ToGray(const ConstPage &src, const Page &gray, const NIDATA &ni) const override
    {
        // For the dynamic threshold this flag is the one from the BW settings, which
        // WithGrayFromBW has copied over.
        if (!Drops(ni.OutImage.Gray.AdvDrop))
            return Color2Gray(src, gray, ni.OutImage.Gray.ColorFilter);
        return DropAll(src, gray, ni, MultiDropOutGray);
    }

    std::int32_t ToBW(const ConstPage &src, const Page &bw, const NIDATA &ni) const override
    {
        const NIBWOUTPUT &request = ni.OutImage.BW;
        // For the fixed threshold the list alone decides, whatever AdvDrop says. An empty one
        // leaves the plain conversion with its channel filter.
        if (m_colors.empty())
            return Color2BW(src, bw, request.Threshold, request.BackgroundColor, request.ColorFilter);
        return PackDecisions(src, bw, ni, request.Threshold,
                             [&](const Page &plane) { return DropAll(src, plane, ni, MultiDropOutBW); });
    }

    std::int32_t ToColor(const ConstPage &src, const Page &rgb, const NIDATA &ni) const
    {
        if (!Drops(ni.OutImage.Color.AdvDrop))
            return ConvertPixels(src, rgb);
        return DropAll(src, rgb, ni, MultiDropOutColor);
    }

  private:
    // The test for an empty list also protects DropAll, which reads the first colour unasked.
    bool Drops(std::uint8_t byAdvDrop) const { return (byAdvDrop & ADVDROP_ON) && !m_colors.empty(); }

    std::int32_t DropAll(const ConstPage &src, const Page &result, const NIDATA &ni, DropOne drop) const
    {
        // The first colour goes straight into the result, so a list of one needs no second page.
        drop(src, result, m_colors[0], ni);
        if (m_colors.size() == 1)
            return 0;
        SaveDebugImage(0, result, ResolutionOf(ni), PAGE_DUMPS[0]);
        const PageBuffer next = MakePage(result.nWidth, result.nHeight, result.format);
        if (!next)
            return ERR_LOWMEMORY;
        // One spare page serves all further colours. Each drop starts from the untouched source
        // and not from an earlier result, so the order of the colours does not change the outcome.
        for (std::size_t i = 1; i < m_colors.size(); ++i) {
            drop(src, next, m_colors[i], ni);
            SaveDebugImage(0, next, ResolutionOf(ni), PAGE_DUMPS[i]);
            // The brighter value wins in each byte: a pixel filled with 200 for one colour but
            // kept at 230 on the page of another ends at 230. In black and white, one page that
            // has it white is enough.
            MergePages(result, next,
                       [](std::uint8_t byFirst, std::uint8_t byNext) { return std::max(byFirst, byNext); });
        }
        SaveDebugImage(0, result, ResolutionOf(ni), "DoAdvColorDrop_CustomMode_lpBufOut.tif");
        return 0;
    }

    std::span<const CustomColor> m_colors;
};

Outcome Convert(const ConstPage &src, std::uint8_t **pDes, const CustomColors &conversion, NIDATA &ni)
{
    // Colour goes before gray and black and white when OutMode has several bits. The other path
    // tests *pDes itself.
    if (!(ni.OutImage.OutMode & COLORIMAGE))
        return ConvertToGrayOrBW(src, pDes, ni, conversion);
    if (!*pDes)
        return NO_MEMORY;
    // The result is as wide as the record says. Where the source is narrower, CoveredPart whitens
    // the remaining columns.
    return MakeResult(src, pDes, ni, int(ni.InImage.Pixel), Format::RGB,
                      [&](const Page &rgb) { return conversion.ToColor(src, CoveredPart(rgb, src), ni); });
}
} // namespace
} // namespace dropout

Outcome DoAdvColorDrop_CustomMode(const ConstPage &src, std::uint8_t **pDes, CustomColorStructure &colors, NIDATA &ni)
{
    using namespace dropout;
    LogSource(LOG_HERE, ni);
    QM_LOG(LOG_PLAIN, "In: pCustomColorStructure->DropNum=%d \n", colors.DropNum);
    QM_LOG(LOG_PLAIN, "In: pNi->OutImage.BW.Mode=%d (1:Dynamic Threshold, 0:Fix Threshold) \n", ni.OutImage.BW.Mode);
    // Has to come before CustomColors is built, which takes DropNum as it is at that moment. With
    // another filter the list is used as it stands, black entries included.
    if (DropoutRequestOf(ni).byColorFilter == COLORFILTER_CUSTOM)
        CloseGaps(colors);
    QM_LOG(LOG_PLAIN, "In: DropNum = %d\n", colors.DropNum);
    const Outcome outcome = Convert(src, pDes, CustomColors(colors), ni);
    if (ni.OutImage.OutMode & (GRAYIMAGE | COLORIMAGE))
        LogPageSize(LOG_HERE, ni.InImage);
    return LogOutcome(LOG_HERE, outcome);
}
