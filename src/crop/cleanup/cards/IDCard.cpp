// The Taiwanese identity card on a straight colour page: masks of its red and of its dark print, in which the front
// and then the rear is sought.
#include "crop/cleanup/cards/CardPattern.h"
#include "crop/edges/Edges.h"
#include "image/DebugImage.h"

namespace crop
{
namespace
{
constexpr int BORDER_SAMPLES = 10, SPARE_SAMPLES = 10;
// This is the upper limit of FixedSizeFitsPage with the larger allowance in the tolerance.
// ProfilesOf writes its counts without checking for room, so the page's length must be bounded
// before.
static_assert(CARD_SAMPLES + 2 * (CARD_SLACK + BORDER_SAMPLES + SPARE_SAMPLES) <= MOST_PAGE_SAMPLES);

enum Channel { ANY_CHANNEL, RED_CHANNEL, GREEN_CHANNEL }; // of cdcGetRGBChEdges

AxisProfiles ProfilesOf(const ConstPage &map, SampleAxis axis)
{
    AxisProfiles profiles;
    profiles.edges.nExtent = profiles.colors.nExtent = axis == AXIS_X ? map.nWidth : map.nHeight;
    CountMarksOfLines(map, axis, CELL_STRONG_EDGE, 0, profiles.edges.anValues.data());
    // The reach of 2 joins colourful cells that lie close together: a lone one away from the ends
    // counts as 5. Edges are counted exactly.
    CountMarksOfLines(map, axis, CELL_COLORFUL, 2, profiles.colors.anValues.data());
    return profiles;
}

// Letters and bars grow together into blocks.
bool CloseGaps(const Page &mask, std::uint8_t byMark, int nGrow, int nShrink)
{
    // Growing must come first, since shrinking first would wipe out thin strokes instead of
    // joining them. Where nShrink is less than nGrow, the blocks stay larger than the print.
    return cdcDilateMask(mask, mask, byMark, nGrow) == MSG_SUCCESS &&
           cdcErodeMask(mask, mask, byMark, nShrink) == MSG_SUCCESS;
}

// Both masks come back empty when there is no memory.
PageBuffer MaskOfRedPrint(const ConstPage &rgb)
{
    PageBuffer mask = MakePage(rgb.nWidth, rgb.nHeight, Format::GRAY, ZERO_FILLED);
    if (!mask)
        return {};
    cdcGetRGBChEdges(rgb, mask, RED_CHANNEL, PRINT_RED, 80);
    if (!CloseGaps(mask, PRINT_RED, 5, 4))
        return {};
    SaveDebugImage(5, mask, CDC_SAMPLE_DPI, "QMCDC_LFS_Red.tif");
    return mask;
}

// Black and green, but only near the thick black of a bar code or near green: that leaves out text and backing.
PageBuffer MaskOfDarkPrint(const ConstPage &rgb)
{
    PageBuffer mask = MakePage(rgb.nWidth, rgb.nHeight, Format::GRAY, ZERO_FILLED);
    const PageBuffer blocks = MakePage(rgb.nWidth, rgb.nHeight);
    if (!mask || !blocks)
        return {};
    // Marks the opposite of what is wanted, colourful or bright cells, and the loop then flips the
    // mark in every cell. The mask must therefore start out zeroed.
    cdcGetRGBChEdges(rgb, mask, ANY_CHANNEL, PRINT_DARK, 60, 56);
    for (std::uint64_t i = 0; i < mask.Extent(); ++i)
        mask.pPixels[i] ^= PRINT_DARK; // neither colourful nor bright

    // Shrinking removes thin black strokes, so that mainly thick bars are left to grow into
    // blocks. Green is added only afterwards and keeps its thin strokes.
    if (cdcErodeMask(mask, blocks, PRINT_DARK, 1) != MSG_SUCCESS)
        return {};
    cdcRemoveImageBorder(blocks);
    cdcGetRGBChEdges(rgb, blocks, GREEN_CHANNEL, PRINT_DARK, 36);
    if (!CloseGaps(blocks, PRINT_DARK, 10, 7))
        return {};
    SaveDebugImage(5, blocks, CDC_SAMPLE_DPI, "QMCDC_LFS_Blk.tif");

    cdcGetRGBChEdges(rgb, mask, GREEN_CHANNEL, PRINT_DARK, 36);
    // Blocks only say where print may count. The print itself comes from the mask, which still has
    // the thin strokes that blocks lost.
    for (std::uint64_t i = 0; i < mask.Extent(); ++i)
        mask.pPixels[i] &= blocks.pPixels[i];
    if (!CloseGaps(mask, PRINT_DARK, 7, 7))
        return {};
    SaveDebugImage(5, mask, CDC_SAMPLE_DPI, "QMCDC_LFS_BlkOut.tif");
    return mask;
}

// The order matters: the first face whose check succeeds is taken, and the mask of the rear is not
// even made when the front is found.
constexpr struct {
    int nDocType;
    PageBuffer (*pfnMask)(const ConstPage &rgb);
    std::optional<SampleRectangle> (*pfnCheck)(const CardPage &, const ConstPage &mask);
    const char *szCheck;
} FACES[] = {
    {CARD_FRONT, MaskOfRedPrint, cdcCheckTaiwanIDCardFront, "cdcCheckTaiwanIDCardFront"},
    {CARD_REAR, MaskOfDarkPrint, cdcCheckTaiwanIDCardRear, "cdcCheckTaiwanIDCardRear"},
};

void LogFace(const char *szCheck, const std::optional<SampleRectangle> &found, const ConstPage &samples)
{
    if (DebugLevel == 0)
        return;
    // Without a find the whole extent of the samples is logged.
    const auto [columns, rows] = found.value_or(SampleRectangle{{{0, samples.nWidth}, {0, samples.nHeight}}});
    QM_LOG_AS(LOG_VALUES, szCheck, "Out: nIsIDCard=%d\n", found.has_value());
    QM_LOG_AS(LOG_VALUES, szCheck, "Out: X=%d\n", columns.nFirst);
    QM_LOG_AS(LOG_VALUES, szCheck, "Out: Y=%d\n", rows.nFirst);
    QM_LOG_AS(LOG_VALUES, szCheck, "Out: SizeX=%d\n", columns.nSize);
    QM_LOG_AS(LOG_VALUES, szCheck, "Out: SizeY=%d\n", rows.nSize);
}

FoundCard FindEitherFace(const ConstPage &page, SampleScale scale, SampleAxis longAxis, const ConstPage &edgeMap,
                         int nTolerance)
{
    const PageBuffer rgb = MakePageRetry(edgeMap.nWidth, edgeMap.nHeight, Format::RGB);
    if (!rgb)
        return NoCard(page, cdcNoMemory(LOG_HERE, 3 * edgeMap.Extent()));
    cdcResizeRGB(page, scale, rgb);
    SaveDebugImage(5, rgb, CDC_SAMPLE_DPI, "QMCDC_LFS_ScaledImageRGB.tif");

    // The profiles depend only on the edge map, so they are made once and serve the checks of both
    // faces.
    const CardPage profiles{longAxis, nTolerance, ProfilesOf(edgeMap, longAxis),
                            ProfilesOf(edgeMap, SampleAxis(1 - longAxis))};
    for (const auto &face : FACES) {
        const PageBuffer mask = face.pfnMask(rgb);
        // An empty mask ends the whole search with an error, as going on could report a missing
        // card where memory ran out.
        if (!mask)
            return NoCard(page, cdcNoMemory(LOG_HERE, edgeMap.Extent()));
        const std::optional<SampleRectangle> rectangle = face.pfnCheck(profiles, mask);
        LogFace(face.szCheck, rectangle, edgeMap);
        if (rectangle) {
            FoundCard card = CardInPixels(*rectangle, scale);
            card.nDocType = face.nDocType;
            return card;
        }
    }
    return NoCard(page, MSG_SUCCESS);
}
} // namespace

FoundCard cdcTaiwanIDCard(const ConstPage &page, Resolution resolution, const CardSearch &search)
{
    const LogScope scope(LOG_INNER, LOG_HERE);
    if (!page.IsColor()) {
        QM_LOG(LOG_API, "Warning!! Wrong parameters.\n");
        return NoCard(page, CDC_NOTFITTING);
    }
    const bool bBorder = search.nType == CDCLFS_TaiwanIDwBorder;
    const SampleAxis longAxis = IsLandscape(page, resolution) ? AXIS_X : AXIS_Y;
    // Reading the result unchecked relies on QMLaminatorFixedSize, which sends CDCLFS_GivenSize,
    // the one type that can yield nothing, to the other finder.
    FixedSize size = *cdcGetLFSDocSize(search, longAxis == AXIS_X);
    // From a tolerance of 30 this makes 40 with a border and 34 without. With the spare of 10, a
    // page for a bordered card may then exceed it by less than 100 samples.
    for (int &nTolerance : size.anTolerance)
        nTolerance += bBorder ? BORDER_SAMPLES : 4;
    const SampleScale scale = SampleScaleOf(resolution);
    const SampleSize samples = cdcGetResizeInfo(page.nWidth, page.nHeight, scale);
    if (!FixedSizeFitsPage(size, samples, SPARE_SAMPLES))
        return NoCard(page, CDC_NOTFITTING);

    // A dark backing colour counts only while it is enabled. Otherwise the chroma limit stays at
    // 9.
    const bool bBlackBacking = search.backing.nLFSBgColorEnable && search.backing.nLFSBgColor < 64;
    const FinderEdges edges = FindPageEdges(page, {.scale = scale}, samples, 12, bBlackBacking ? 6 : 9);
    if (edges.nMessage != MSG_SUCCESS)
        return NoCard(page, edges.nMessage);
    // One tolerance serves both axes, because both start at 0.32 inch and grow by the same amount.
    FoundCard card = FindEitherFace(page, scale, longAxis, edges.map, size.anTolerance[AXIS_X]);
    // Without a find the rectangle is the page itself and must not grow. At 300 dpi a card at x
    // 20, 1000 wide, becomes -10 and 1060. The negative start is left as it is: NarrowToCard needs
    // it to get the right end, 1050, before it clamps.
    if (card.bFound && bBorder) {
        const int nBorderX = rd(resolution.nX * 0.1), nBorderY = rd(resolution.nY * 0.1);
        card.x -= nBorderX;
        card.y -= nBorderY;
        card.nWidth += 2 * nBorderX;
        card.nHeight += 2 * nBorderY;
    }
    return card;
}
} // namespace crop
