// The current method works on a gray copy of about 50 dpi. Its histogram tells paper from backing; the backing is
// painted over; the edges that remain are gathered into regions; and one region that looks like print on the page
// itself makes the page not blank.
//
// The copy is made by picking pixels, not by averaging them, so a hairline can fall between the samples. A border of up
// to 19 pixels of the copy (about 10 mm) is not searched. A page with fewer than 15 edge points is blank whatever they
// show. On an uncropped scan with much dark backing, the backing can pass for the paper and hide the print.
#include "analysis/blank/current/Analysis.h"
#include "analysis/blank/size/BySize.h"
#include "image/DebugImage.h"

#include <atomic>
#include <climits>

namespace blank
{
namespace
{
std::atomic<std::uint32_t> unPagesSeen;

constexpr double INCHES_PER_MM = 0.03937007874015748;
// A page whose longer side has fewer pixels is analysed at its full size.
constexpr int SMALLEST_REDUCED_SIDE = 600;

constexpr struct {
    int nUpToUser, nGradation, nTransition;
} SENSITIVITIES[] = {
    {1, 70, 30},   {10, 70, 25},  {20, 80, 25},  {30, 100, 25},     {40, 130, 25},
    {50, 160, 25}, {60, 170, 25}, {84, 180, 25}, {INT_MAX, 180, 8},
};

constexpr struct {
    int nUpToDpi;
    double dArea;
} RESOLUTION_AREAS[] = {{300, 1000.0}, {450, 2500.0}, {600, 4000.0}, {900, 9800.0}, {INT_MAX, 17000.0}};

int ThresholdOfDifference(double dUser)
{
    if (dUser == 100.0)
        return 1;
    return dUser < 85.0 ? 35 : int(50.0 - dUser * 0.5 + 10.0);
}

// The area that content must cover: 1/900 of the page up to sensitivity 1, falling to 1/4500 at 30, and none above
// that.
int AreaThreshold(const ConstPage &page, double dUser)
{
    const double dPixels = double(page.nWidth) * page.nHeight;
    if (dUser <= 1.0)
        return int(dPixels * 0.0011111111111111111);
    return dUser <= 30.0 ? int((0.001111111 - (dUser - 1.0) * 3.065134e-05) * dPixels) : 0;
}

int RoundBacking(NIINIMAGE &in)
{
    QM_LOG_AT(LOG_PLAIN, "pNi->InImage.BackgroundColor(Input) = %d\n", in.BackgroundColor);
    if (in.BackgroundColor <= 60)
        in.BackgroundColor = 0;
    else if (in.BackgroundColor >= 180)
        in.BackgroundColor = 255;
    QM_LOG_AT(LOG_PLAIN, "pNi->InImage.BackgroundColor(Modify) = %d\n", in.BackgroundColor);
    return in.BackgroundColor;
}

PageBuffer Reduce(const ConstPage &page, int nScale)
{
    if (page.format == Format::BW)
        return BWReduceToGray8(page, nScale);
    return page.IsColor() ? ColorReduceToGray(page, nScale) : GrayReduce(page, nScale);
}

// Stage 1 is the size that was planned, 3 the one that the reduction gave.
void LogSizes(int nStage, int nWidth, int nHeight)
{
    for (const char *szPrefix : {"", "UL_"}) {
        QM_LOG_AT(LOG_PLAIN, "in , %snew_width%d= %d\n", szPrefix, nStage, nWidth);
        QM_LOG_AT(LOG_PLAIN, "in , %snew_height%d= %d\n", szPrefix, nStage, nHeight);
    }
}

void LogScale(const Job &job, int nScale)
{
    if (DebugLevel == 0)
        return;
    const int nWidth = job.page.nWidth / nScale, nHeight = job.page.nHeight / nScale;
    QM_LOG_AT(LOG_PLAIN, "in , resolution= %d\n", job.nDpi);
    QM_LOG_AT(LOG_PLAIN, "in , scale= %d\n", nScale);
    LogSizes(1, nWidth, nHeight);
    QM_LOG_AT(LOG_PLAIN, "in , W_dif8= %d\n", nWidth / REACHES_PER_SIDE);
    QM_LOG_AT(LOG_PLAIN, "in , H_dif8= %d\n", nHeight / REACHES_PER_SIDE);
}

BlankVerdict Analyse(const Job &job, int nBacking)
{
    const ConstPage page = WithinItsLines(job.page);
    Analysis analysis{job, nBacking, LimitsFor(job)};
    if (std::max(page.nWidth, page.nHeight) >= SMALLEST_REDUCED_SIDE)
        analysis.nScale = job.nDpi / REDUCED_DPI.nX;
    LogScale(job, analysis.nScale);
    const int nWidthSampled = page.format == Format::BW ? page.nWidth / 8 * 8 : page.nWidth;
    if (std::min(nWidthSampled, page.nHeight) < analysis.nScale)
        return UNDECIDED;

    PageBuffer &reduced = analysis.reduced = Reduce(page, analysis.nScale);
    if (!reduced)
        return LOW_MEMORY;
    if (reduced.Extent() > INT32_MAX) // more than a histogram can count
        return UNDECIDED;
    SaveDebugImage(0, reduced, REDUCED_DPI, "blank_scale.tif");
    LogSizes(3, reduced.nWidth, reduced.nHeight);

    const std::optional<Tones> tones = ReadTones(reduced, nBacking);
    if (!tones)
        return UNDECIDED;
    analysis.tones = *tones;
    QM_LOG(SUMMARY, "Peak = %d\t\n", tones->nPeaks);

    if (!PaintBacking(reduced, nBacking, analysis.tones))
        return LOW_MEMORY;
    std::optional<Information> information = FindInformation(analysis);
    return information ? JudgeInformation(analysis, *information) : LOW_MEMORY;
}

// In the log this function and blank_page2 go by the name "5".
BlankVerdict JudgeByRegions(const Job &job, int nBacking)
{
    QM_LOG_AS(LOG_PLAIN, "5", "in , resolution= %d, width= %d, height= %d\n", job.nDpi, job.page.nWidth,
              job.page.nHeight);
    QM_LOG_AS(LOG_PLAIN, "blank_page(new)", "in \n");
    QM_LOG(SUMMARY, "Blackground Color=%d \n", nBacking);
    const BlankVerdict verdict = Analyse(job, nBacking);
    if (verdict == BLANK)
        job.KeepBlankPage("blank_page");
    QM_LOG_AS(LOG_PLAIN, "blank_page", "out \n");
    QM_LOG(SUMMARY, "\t%ld\t%d\t\n", job.scope.Milliseconds(), int(verdict));
    return verdict;
}
} // namespace

Limits LimitsFor(const Job &job)
{
    const auto &sensitivity =
        *std::ranges::find_if(SENSITIVITIES, [&](auto &row) { return job.dUser <= row.nUpToUser; });
    const auto &area = *std::ranges::find_if(RESOLUTION_AREAS, [&](auto &row) { return job.nDpi <= row.nUpToDpi; });
    const double dPixelsPerMm = job.nDpi * INCHES_PER_MM;
    const Limits limits{.nThresholdOfDifference = ThresholdOfDifference(job.dUser),
                        .nThresholdOfTransition = sensitivity.nTransition,
                        .nThresholdOfGradation = sensitivity.nGradation,
                        .nAreaTH = AreaThreshold(job.page, job.dUser),
                        .dResolutionArea = area.dArea,
                        .nMinWidth = int(dPixelsPerMm * 0.8),
                        .nWidth20mm = int(dPixelsPerMm * 20.0),
                        .nMostPoints = job.nDpi == 600 ? 5000 : 3000};
    QM_LOG_AT(LOG_PLAIN, "in , pNi->InImage.XRes= %d, MinWidth= %d, Width10mm= %d\n", job.nDpi, limits.nMinWidth,
              int(dPixelsPerMm * 10.0));
    QM_LOG_AT(LOG_PLAIN, "in , AreaTH= %d\n ThresholdOfGradation= %d\n", limits.nAreaTH, limits.nThresholdOfGradation);
    return limits;
}
} // namespace blank

BlankVerdict blank_page2(const ConstPage &page, NIDATA &ni)
{
    using namespace blank;
    const int nBacking = RoundBacking(ni.InImage);
    QM_LOG_AS(LOG_PLAIN, "5", "in: \n");
    LogScope scope(LOG_METHOD, LOG_HERE, METHOD_STEP);
    const Job job{.page = page,
                  .nDpi = ni.InImage.XRes,
                  .dUser = double(ni.OutImage.BlankThreshold),
                  .unRefSize = ni.OutImage.RefBlankSize,
                  .unPageNumber = ++unPagesSeen,
                  .scope = scope};
    job.Dump("BPInput", page);
    if (page.format == Format::NONE)
        return LogVerdict(job.scope, BAD_MODE);
    if (page.IsEmpty() || job.nDpi < REDUCED_DPI.nX)
        return UNDECIDED;
    return job.unRefSize != 0 ? ref_size_route(job) : JudgeByRegions(job, nBacking);
}
