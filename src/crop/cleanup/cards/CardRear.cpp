// The rear of the identity card, by the bar code and the green number along its bottom. Its sides are where its tinted
// paper begins. Rows of the mask of dark print are scored against two templates, with the card upright and then upside
// down. The templates are positions in samples, so the card must be straight and at its true resolution.
#include "crop/cleanup/cards/CardPattern.h"

namespace crop
{
namespace
{
constexpr TemplateRun CODE_AND_NUMBER[] = {{10, -1}, {26, 2}, {187, -4}, {206, 2}, {280, 0}};
constexpr TemplateRun CODE_ALONE[] = {{10, -1}, {26, 2}, {187, -4}, {280, 0}};

constexpr struct Stage {
    std::span<const TemplateRun> runs;
    int nHeight, nRange; // rows are tried from nHeight above the page's bottom, over nRange plus the tolerance
    int nLeastScore, nLines;
} STAGES[] = {
    {CODE_AND_NUMBER, 12, 12, 1574, 2},
    {CODE_ALONE, 18, 28, 1988, 4},
};

bool PassStage(const EdgeView<const std::uint8_t> &mask, const Stage &stage, int nTolerance)
{
    int nLines = 0;
    for (int nHigher = 0; nHigher < stage.nRange + nTolerance && nLines < stage.nLines; nHigher += 2) {
        const CardVotes votes = cdcGetDataLine(mask, mask.nDepth - 1 - stage.nHeight - nHigher, PRINT_DARK);
        bool bMatches = false;
        for (int nShift = -nTolerance; nShift < nTolerance + 12 && !bMatches; ++nShift)
            bMatches = votes.Score(stage.runs, nShift) >= stage.nLeastScore;
        nLines += bMatches;
    }
    return nLines == stage.nLines;
}

bool ShowsPattern(const CardPage &page, const ConstPage &darkMask, bool bTurned)
{
    const EdgeView<const std::uint8_t> mask = ViewOfCard(darkMask, page.longAxis, bTurned);
    return std::ranges::all_of(STAGES, [&](const Stage &stage) { return PassStage(mask, stage, page.nTolerance); });
}

// The first line above nStartAbove in a run of more than 8 lines above nKeepAbove.
std::optional<int> FindTint(const CardProfile &colors, int nWindow, int nStartAbove, int nKeepAbove)
{
    for (int i = 0, nRun = 0, nStart = -1; i < nWindow; ++i) {
        if (colors[i] <= nKeepAbove) {
            nRun = 0;
            nStart = -1;
            continue;
        }
        if (nStart < 0 && colors[i] > nStartAbove)
            nStart = i;
        if (++nRun > 8 && nStart >= 0)
            return nStart;
    }
    return {};
}

std::optional<SampleSpan> FindTinted(const CardProfile &colors, int nTolerance, int nStartAbove, int nKeepAbove)
{
    const std::optional<int> near = FindTint(colors, nTolerance + 8, nStartAbove, nKeepAbove);
    const std::optional<int> far = FindTint(colors.Reversed(), nTolerance + 8, nStartAbove, nKeepAbove);
    if (!near || !far)
        return {};
    return SampleSpan{*near, colors.nExtent - *near - *far};
}
} // namespace

std::optional<SampleRectangle> cdcCheckTaiwanIDCardRear(const CardPage &page, const ConstPage &darkMask)
{
    const LogScope scope(LOG_VALUES, LOG_HERE);
    if (!ShowsPattern(page, darkMask, false) && !ShowsPattern(page, darkMask, true))
        return {};
    const std::optional<SampleSpan> lengthwise = FindTinted(page.along.colors, page.nTolerance, 120, 80);
    const std::optional<SampleSpan> crosswise = FindTinted(page.across.colors, page.nTolerance, 90, 50);
    if (!lengthwise || !crosswise)
        return {};
    return page.Rectangle(*lengthwise, *crosswise);
}
} // namespace crop
