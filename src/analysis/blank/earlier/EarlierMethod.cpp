// The earlier method calls a page blank when two tests find nothing. The first is a quick search for transitions, which
// are drops of brightness from one pixel to another nearby. It counts them in windows along a band at each end of the
// page (Bands.cpp) and along a few lines through each quadrant (Quadrants.cpp). The second scores all that stands out
// from its surroundings, at 200 dpi or less as a rule (LocalVariance.cpp).
//
// Print that no band or line meets, and that is too little for the score, goes unseen. The method wants a cropped page.
#include "analysis/blank/Converters.h"
#include "analysis/blank/earlier/Steps.h"
#include "analysis/blank/size/BySize.h"
#include "image/BWToGray.h"

#include <atomic>

namespace blank
{
namespace
{
std::atomic<std::uint32_t> unPagesSeen;

constexpr int FULL_SIZE_DPI = 200; // pages of more are measured on a reduced copy

// The shares of a window that must be transitions, below 351 dpi, below 600 dpi, and from there on.
struct Shares {
    double dQuadrant, dBand;
};
constexpr Shares GRAY_SHARES[] = {{0.01, 0.04}, {0.005, 0.008}, {0.004, 0.007}};
constexpr Shares COLOR_SHARES[] = {{0.01, 0.05}, {0.007, 0.02}, {0.01, 0.05}};

Shares SharesFor(const ConstPage &page, int nDpi)
{
    return (page.IsColor() ? COLOR_SHARES : GRAY_SHARES)[(nDpi > 350) + (nDpi >= 600)];
}

struct Levels {
    int nWhitePoint, nDrop, nLimitPoint;
};

Levels LevelsFor(bool bColor, bool bKeenest, const Ground &ground)
{
    if (bColor)
        return bKeenest ? Levels{180, 65, 137} : Levels{140, 70, 137};
    if (bKeenest)
        return {205, ground.nLevel >= 206 && ground.nPeakWidth <= 30 ? 15 : 25, 127};
    return ground.nLevel > 165 ? Levels{180, 57, 190} : Levels{180, 25, 137};
}

// How many columns are scanned in a quadrant: 1 at BlankThreshold 0, 3 at 50, and half the page's width at 100.
int VerticalLines(double dUser, int nWidth)
{
    if (dUser == 0.0)
        return nWidth / 2;
    const double dLines = (1.0 - dUser) / dUser;
    return int(dLines) + (dLines - int(dLines) >= 0.5);
}

BlankVerdict SearchTransitions(const Search &search, Shares shares)
{
    constexpr struct {
        Quadrant quadrant;
        const char *szName;
    } ORDER[] = {{Quadrant::BOTTOM_RIGHT, "4Q"},
                 {Quadrant::BOTTOM_LEFT, "3Q"},
                 {Quadrant::TOP_LEFT, "2Q"},
                 {Quadrant::TOP_RIGHT, "1Q"}};
    const bool bColor = search.page.IsColor();
    LogScope scope(LOG_TEST, {__FILE_NAME__, __LINE__, bColor ? "color" : "gray"}, TEST_STEP);
    QM_LOG(TEST_VALUES, "line=%f  line2=%f\n", shares.dQuadrant, shares.dBand);
    if (const BlankVerdict verdict = SearchBands(search); verdict != BLANK)
        return LogVerdict(scope, verdict, "(false)");
    QM_LOG(TEST_VALUES, "user_define=%f\n", double(search.nVerticalLines));
    for (const auto &[quadrant, szName] : ORDER) {
        const BlankVerdict verdict = CountTransitionNumber(search, quadrant);
        QM_LOG(TEST_VALUES, "%s : iTransitionReturn=%d\n", szName, int(verdict));
        if (verdict != BLANK)
            return LogVerdict(scope, verdict, "(false)");
    }
    LogVerdict(scope, BLANK, "(true)");
    QM_LOG(TEST_VALUES, "%s result is blank page.\n", bColor ? "Color" : "Gray");
    return BLANK;
}

BlankVerdict MeasureContent(const Job &job, const ConstPage &page, int nGroundLevel)
{
    if (job.nDpi <= FULL_SIZE_DPI && !page.IsColor())
        return statistics(page, nGroundLevel);
    PageBuffer gray;
    const char *szDump = "BPColor2Gray";
    if (job.nDpi <= FULL_SIZE_DPI) {
        gray = RGBToGray8(page);
    } else {
        const int nFactor = job.nDpi <= 1200 ? (job.nDpi + FULL_SIZE_DPI - 1) / FULL_SIZE_DPI : 1;
        gray = page.IsColor() ? ColorReduceToGray(page, nFactor) : GrayReduce(page, nFactor);
        QM_LOG(METHOD_VALUES, "time=%d,rew=%d,reh=%d\n", nFactor, gray.nWidth, gray.nHeight);
        szDump = page.IsColor() ? "BPColorScale2Gray" : job.page.format == Format::BW ? "BPBWScaleGray" : "BPScaleGray";
    }
    if (!gray)
        return LOW_MEMORY;
    job.Dump(szDump, gray);
    return statistics(gray, nGroundLevel);
}

BlankVerdict JudgeGrayOrRGB(const Job &job, const ConstPage &page, int nBacking)
{
    const Search search = PlanSearch(page, job.nDpi, job.dUser, nBacking);
    QM_LOG(METHOD_VALUES, "area=%d\n", search.nWindowWidth * search.nWindowHeight);
    BlankVerdict verdict = SearchTransitions(search, SharesFor(page, job.nDpi));
    QM_LOG(METHOD_VALUES, "ISblank=%d\n", int(verdict));
    if (verdict != BLANK)
        return verdict;
    verdict = MeasureContent(job, page, search.ground.nLevel);
    QM_LOG(METHOD_VALUES, "statistics: ISblank=%d\n", int(verdict));
    return verdict;
}

BlankVerdict JudgeLargePage(const Job &job, int nBacking)
{
    if (job.page.format == Format::BW) {
        const PageBuffer gray = BWToGray8Inverted(job.page);
        job.Dump("BPBW2Gray", gray);
        return gray ? JudgeGrayOrRGB(job, gray, nBacking) : LOW_MEMORY;
    }
    if (job.page.Bits() == 32) {
        const PackedPage rgb = PackedWithoutPad(job.page);
        return rgb ? JudgeGrayOrRGB(job, rgb, nBacking) : LOW_MEMORY;
    }
    return JudgeGrayOrRGB(job, job.page, nBacking);
}

void LogEntry(const Job &job, int nBacking)
{
    constexpr LogForm PAGE_LINE = {LOG_METHOD, nullptr, LogHead::NONE, METHOD_INDENT};
    constexpr LogForm FIRST_LINE = {LOG_METHOD, nullptr, LogHead::FUNCTION, "   =>"};
    const ConstPage &page = job.page;
    QM_LOG(METHOD_ARGUMENTS, "background_value=%d\n", nBacking);
    QM_LOG(PAGE_LINE, "Page: %u\n", job.unPageNumber);
    QM_LOG_FROM(FIRST_LINE, job.scope.Place(), "in\n");
    QM_LOG(METHOD_ARGUMENTS,
           "vec[128]=%d\n%22swidth=%d\n%22shigh=%d\n%22sresolution=%d\n%22smode=%d\n%22suser=%f\n%22sgamma=%f\n",
           SampleByte(page), "", page.nWidth, "", page.nHeight, "", job.nDpi, "", page.Bits(), "", job.dUser, "", 1.0);
}
} // namespace

Search PlanSearch(const ConstPage &page, int nDpi, double dUser, int nBacking)
{
    const Bounds content = nBacking == 255 ? BoundsOf(page) : crop(page);
    const Ground ground = find_ground(page);
    const Levels levels = LevelsFor(page.IsColor(), dUser <= 0.005, ground);
    const Shares shares = SharesFor(page, nDpi);
    const bool bCoarse = nDpi < 200;
    return {.page = page,
            .content = content,
            .ground = ground,
            .bBlackBacking = nBacking == 0,
            .nWindowWidth = bCoarse ? 40 : nDpi * 128 / 300,
            .nWindowHeight = bCoarse ? 20 : nDpi * 128 / 300,
            .nBorder = bCoarse ? 10 : nDpi / 200 * 30,
            .nJump = nDpi < 300 ? 1 : 4,
            .nDrop = levels.nDrop,
            .nWhitePoint = levels.nWhitePoint,
            .nLimitPoint = levels.nLimitPoint,
            .nQuadrantLimit = int(shares.dQuadrant * 65536),
            .nBandLimit = int(shares.dBand * 65536),
            .nVerticalLines = VerticalLines(dUser, page.nWidth)};
}
} // namespace blank

BlankVerdict blank_page(const ConstPage &page, const NIDATA &ni)
{
    using namespace blank;
    LogScope scope(LOG_METHOD, LOG_HERE, METHOD_STEP);
    const Job job{.page = page,
                  .nDpi = ni.InImage.XRes,
                  .dUser = 0.5 - ni.OutImage.BlankThreshold * 0.005,
                  .unRefSize = ni.OutImage.RefBlankSize,
                  .unPageNumber = ++unPagesSeen,
                  .scope = scope};
    job.Dump("BPInput", page);
    LogEntry(job, ni.InImage.BackgroundColor);
    if (page.format == Format::NONE)
        return LogVerdict(job.scope, BAD_MODE);
    if (page.IsEmpty())
        return LogVerdict(job.scope, UNDECIDED);
    if (job.unRefSize != 0)
        return ref_size_route(job);
    QM_LOG(METHOD_VALUES, "Do transitionCount\n");
    return IsSmall(page) ? small_size_count(job)
                         : LogVerdict(job.scope, JudgeLargePage(job, ni.InImage.BackgroundColor));
}
