// Fits a scan onto the description of its form. The four outermost marks of the scan and the first four points of the
// description fix a projective transform. Lines through the described marks cut the form into cells, whose corners the
// transform finds in the scan, and each cell is warped on its own. Corners are whole pixels, so print lands within two
// or three pixels of its place at 300 dpi. A dark spot beyond a corner mark is taken for that mark.
#include "base/Threads.h"
#include "image/PixelFormats.h"
#include "marks/forms/correction/Angle.h"
#include "marks/forms/correction/Marks.h"
#include "marks/forms/correction/Matching.h"
#include "marks/forms/layout/TemplateDetection.h"
#include "marks/forms/Reduction.h"
#include "marks/Truncation.h"

using namespace omr;
using marks::Truncated;

namespace
{
constexpr int HALF_SCALE_FROM_DPI = 200;
constexpr Outcome NO_FRAME = {ERR_NOTSUPPORT, SS_NOTHINGFOUND};
constexpr LogWording CORRECTION = {.szIn = "In \n", .szOut = "out\n", .head = LogHead::TICKS};

// What the steps hand on to each other. Marks are placed in pixels of the full scan, but their
// nPixels count pixels of the reduction. The request is only referred to and must outlive the job.
struct Correction {
    const FormRequest &request;
    // The comparison gives 0 or 1: from 200 dpi on, marks are searched at half size.
    int nShift = request.nResolution >= HALF_SCALE_FROM_DPI;
    Description description = {};
    PackedPage scan = {}; // gray or RGB
    Reduction reduction = {};
    List<OMRMarkBox> marks = {};
    PageBuffer form = {};
};

// The order is top left, top right, bottom left, bottom right. Nothing is checked here, so callers
// must make sure that there are four points.
Quad CornersOf(const List<OMRPoint> &points)
{
    return {points[0], points[1], points[2], points[3]};
}

// Checks the description, and makes the page for it.
Outcome PrepareForm(Correction &job)
{
    const Description &description = job.description;
    if (description.points.Count() < CORNERS)
        return NO_FRAME;
    const auto [lt, rt, lb, rb] = CornersOf(description.points);
    // Two corners of one row in the same column, or two of one column in the same row, span no
    // frame, so this ends before any memory is taken.
    if (lt.x == rt.x || lb.x == rb.x || lt.y == lb.y || rt.y == rb.y)
        return NO_FRAME;
    job.form = MakePage(description.size.nWidth, description.size.nHeight,
                        job.request.page.IsColor() ? Format::RGB : Format::GRAY);
    return job.form ? SUCCESS : NO_MEMORY;
}

Outcome ReadRangeFile(Correction &job)
{
    constexpr MessageOutcome OUTCOMES[] = {
        {ERR_LOADLIBRARY, {ERR_LOADLIBRARY, SS_OMRTEMPLATEFAILED}},
        {ERR_LOWMEMORY, NO_MEMORY},
    };
    const int nResult = OMRParseRangeJson(job.request.szPath, job.description);
    return nResult != 0 ? OutcomeOf(nResult, OUTCOMES, {nResult}) : PrepareForm(job);
}

// Dilation shrinks a mark to its core, and the margin gives most of that back. At 200 dpi the
// window is 7 and the margin 5: a mark over columns 100 to 139 is 50 to 69 at half size, its core
// 53 to 66, and its box 106 - 5 = 101 to 132 + 5 = 137. New marks are added to job.marks, which
// should be empty before.
bool FindMarks(Correction &job)
{
    const int nResolution = job.request.nResolution;
    const PageBuffer cores = ThresholdDilate(job.reduction.gray, WindowAt(nResolution), job.reduction.byThreshold);
    return cores && OMRLabelDarkRegions(cores, job.nShift, MarginAt(nResolution), job.marks);
}

// Here the description is known beforehand, so small marks can go at once. With a template that
// has to wait for KeepDescribedMarks.
Outcome OMRFindRangeMarks(Correction &job)
{
    const LogScope scope(LOG_API, LOG_HERE, TIMED_STEP);
    if (!FindMarks(job) || !OMRFilterMarkSize(job.marks, job.description.nPickNumber))
        return NO_MEMORY;
    QM_LOG(TIMED, "find count size:%d.\n", job.description.nPickNumber);
    return SUCCESS;
}

// The caller's page too, and for good.
Outcome Straighten(Correction &job)
{
    double dAngle = 0;
    if (const int nResult = OMRAngleDetection(job.reduction.gray, dAngle)) {
        QM_LOG(TIMED, "auto detection angle fail. ret is %d\n", nResult);
        return {nResult};
    }
    // This also covers a page on which no ruled line was found, since the detection then leaves
    // the angle at 0.
    if (dAngle == 0)
        return SUCCESS;
    // The reduction and the scan turn by the same angle, so that marks found in one still fit the
    // other. The threshold stays that of the unturned page.
    job.reduction.gray = OMRRotateImage(job.reduction.gray, dAngle);
    PageBuffer straight = OMRRotateImage(job.scan, dAngle);
    if (!job.reduction.gray || !straight)
        return NO_MEMORY;
    // The caller's pixels are overwritten only after both turned copies exist, so running out of
    // memory leaves them as they were.
    ConvertPixels(straight, job.request.page);
    // The list is evaluated from left to right: the view of the pixels is taken first, then their
    // block changes owner.
    job.scan = {straight, std::move(straight.block)};
    return SUCCESS;
}

bool TakeTemplate(Correction &job, const OMRTemplateTable &table, const OMRJsonInfo &chosen)
{
    Description &description = job.description;
    if (!description.points.Append(table.PointsOf(chosen)))
        return false;
    // Copies only the values that both types share; the points appended above stay.
    static_cast<FormValues &>(description) = chosen;
    if (chosen.nResolution == job.request.nResolution)
        return true;
    // Lengths grow with the scale, pixel counts with its square. From 200 to 400 dpi the scale is
    // 2: a point at (120, 80) moves to (240, 160), and a pick number of 50 becomes 200.
    const double dScale = double(job.request.nResolution) / chosen.nResolution;
    for (OMRPoint &point : description.points)
        point = {Truncated(point.x * dScale), Truncated(point.y * dScale)};
    description.size = {Truncated(chosen.size.nWidth * dScale), Truncated(chosen.size.nHeight * dScale)};
    description.nPickNumber = Truncated(chosen.nPickNumber * dScale * dScale);
    return true;
}

// With the scan in the middle of the form, a mark must lie within an inch of a described one.
void KeepDescribedMarks(Correction &job)
{
    const Description &description = job.description;
    const double dInch = job.request.nResolution;
    // Half the difference in size centres the scan: in a form 2480 wide, a scan 2400 wide is
    // offset by 40, so a mark at 300 is compared as if at 340. The offset is negative for a scan
    // larger than the form.
    const int nOffsetX = (description.size.nWidth - job.scan.nWidth) >> 1;
    const int nOffsetY = (description.size.nHeight - job.scan.nHeight) >> 1;
    int nKept = 0;
    // The list is compacted in place. nKept never passes the mark being read, so no unread mark is
    // overwritten.
    for (const OMRMarkBox mark : job.marks) {
        const auto isNear = [&](OMRPoint point) {
            const double dx = double(point.x) - mark.nCenterX - nOffsetX,
                         dy = double(point.y) - mark.nCenterY - nOffsetY;
            return dx * dx + dy * dy < dInch * dInch;
        };
        if (mark.nPixels < description.nPickNumber || std::ranges::none_of(description.points, isNear))
            continue;
        QM_LOG(TIMED, "point:(%d, %d, %d, %d, %d, %d)\n", mark.nLeft, mark.nTop, mark.nRight, mark.nBottom,
               mark.nCenterX, mark.nCenterY);
        job.marks[nKept++] = mark;
    }
    job.marks.Shorten(nKept);
}

// The order matters: marks are searched on the straightened reduction, the corner marks among them
// choose the template, and only the template gives the points and size from which the form is made
// and the marks are sifted.
Outcome FindTemplateAndMarks(Correction &job, const OMRTemplateTable &table)
{
    if (const Outcome straightened = Straighten(job); straightened.Failed())
        return straightened;
    if (!FindMarks(job))
        return NO_MEMORY;
    CornerMarks corners;
    if (const int nResult =
            OMRDetectTemplateMode(job.marks, job.reduction.gray, job.nShift, job.request.nResolution, corners)) {
        QM_LOG(TIMED, "detection template mode error is %d.\n", nResult);
        return {nResult};
    }
    const OMRJsonInfo *pChosen = OMRTemplateDetection(corners.between, table, corners.nCode);
    if (!pChosen) {
        QM_LOG(TIMED, "detection template fail.\n");
        return {ERR_NOTSUPPORT};
    }
    QM_LOG(TIMED, "mark json point.\n");
    if (!TakeTemplate(job, table, *pChosen)) {
        QM_LOG(TIMED, "allocate fail.\n");
        return {ERR_LOWMEMORY};
    }
    const Outcome prepared = PrepareForm(job);
    if (!prepared.Failed())
        KeepDescribedMarks(job);
    return prepared;
}

// Nothing for a cell with a corner that the transform sends to infinity.
std::optional<Cell> CellAt(const Grid &grid, const List<MappedPoint> &inScan, int nFirst)
{
    const OMRPoint first = grid.points[nFirst], last = grid.points[nFirst + grid.nColumns + 1];
    Cell cell = {first.x, first.y, last.x, last.y, {}};
    for (int n = 0; n < CORNERS; ++n) {
        const MappedPoint &corner = inScan[nFirst + (n & AT_RIGHT ? 1 : 0) + (n & AT_BOTTOM ? grid.nColumns : 0)];
        cell.inScan[n] = {Truncated(corner.x), Truncated(corner.y)};
        if (cell.inScan[n].x == marks::NO_NUMBER || cell.inScan[n].y == marks::NO_NUMBER)
            return std::nullopt;
    }
    return cell;
}

// Neighbours share a line, which the later one draws: every band takes all cells in the same order.
void DrawForm(const ConstPage &scan, const Grid &grid, const List<MappedPoint> &inScan, const Page &form)
{
    ForBands(form.nHeight, [&](int yFrom, int yTo) {
        // Each band whitens just its own rows before it draws. Cells that are skipped stay white.
        std::fill(form.Row(yFrom), form.Row(yTo), 255);
        for (int nColumn = 0; nColumn < grid.nColumns - 1; ++nColumn)
            for (int n = nColumn; n + grid.nColumns + 1 < grid.points.Count(); n += grid.nColumns)
                if (const std::optional<Cell> cell = CellAt(grid, inScan, n))
                    OMRWarpCell(scan, *cell, form, yFrom, yTo);
    });
}

Outcome NoMarksToGoBy(int nMarks)
{
    QM_LOG(TIMED, "count size fail match size %d.\n", nMarks);
    return {ERR_NOTSUPPORT};
}

// Marks that lie in one line give the same one for two corners, and no transform.
bool AreDistinct(const Quad &corners)
{
    return std::ranges::all_of(corners, [&](OMRPoint corner) {
        // Each corner also finds itself, so a count of 1 means that no other equals it.
        return std::ranges::count_if(corners, [=](OMRPoint p) { return p.x == corner.x && p.y == corner.y; }) == 1;
    });
}

// In pixels, by which paper and feed may shift a mark. A range file also serves records that name no resolution.
double MostShift(int nResolution)
{
    constexpr double INCHES = 0.05;
    constexpr int USUAL_DPI = 300;
    // At 300 dpi this is 15 pixels, and a resolution of 0 gives the same.
    return INCHES * (nResolution != 0 ? nResolution : USUAL_DPI);
}

Outcome FitForm(Correction &job)
{
    if (job.marks.Count() < CORNERS || job.marks.Count() > MOST_MARKS)
        return NoMarksToGoBy(job.marks.Count());
    QM_LOG(TIMED, "correct image\n");
    List<OMRPoint> centres;
    if (!OMRCornerDistances(job.marks, centres))
        return NO_MEMORY;
    // The first four centres are taken as the corners, so centres must keep the order in which
    // OMRCornerDistances leaves it.
    const Quad found = CornersOf(centres), described = CornersOf(job.description.points);
    if (!AreDistinct(found))
        return NoMarksToGoBy(job.marks.Count());
    // The target corners come first, then the source corners: this call takes marks from the scan
    // into the form, the next one takes described points from the form into the scan.
    const List<MappedPoint> inForm = OMRPerspectivePoints(described, found, centres);
    const List<MappedPoint> expected = OMRPerspectivePoints(found, described, job.description.points);
    if (inForm.IsEmpty() || expected.IsEmpty())
        return NO_MEMORY;
    // Four corners fix a transform even when they are the wrong ones. So the described points, as
    // expected in the scan, are held against the centres found before anything is drawn.
    if (!ConfirmFit(centres, expected, MostShift(job.request.nResolution)))
        return NoMarksToGoBy(job.marks.Count());
    const Grid grid = OMRMatchMarks(job.description.size, inForm, job.description.points);
    if (grid.points.IsEmpty())
        return {ERR_ENGINE, SS_NOTFOUND};
    // Drawing looks up the source of each cell, so the grid goes from the form back into the scan.
    const List<MappedPoint> inScan = OMRPerspectivePoints(found, described, grid.points);
    if (inScan.IsEmpty())
        return NO_MEMORY;
    DrawForm(job.scan, grid, inScan, job.form);
    return SUCCESS;
}

Outcome Correct(Correction &job, const OMRTemplateTable *pTemplates)
{
    const Page &page = job.request.page;
    // Halving a side of 1 pixel would leave a reduction without pixels.
    if (page.nWidth < 2 || page.nHeight < 2)
        return NoMarksToGoBy(0);
    job.scan = PackedWithoutPad(page);
    if (job.scan)
        job.reduction = OMRResizeImage(job.scan, job.nShift);
    // If packing failed, the reduction was never made and is still empty, so this one test covers
    // both.
    if (!job.reduction.gray)
        return NO_MEMORY;
    const Outcome found = pTemplates ? FindTemplateAndMarks(job, *pTemplates) : OMRFindRangeMarks(job);
    if (found.Failed() && pTemplates)
        QM_LOG(TIMED, "template detection process fail. ret is %d\n", found.lResult);
    return found.Failed() ? found : FitForm(job);
}
} // namespace

Outcome OMRCorrectionMain(const FormRequest &request, std::uint8_t **pDes, FormSize &size)
{
    const LogScope scope(LOG_API, LOG_HERE, CORRECTION);
    QM_LOG(TIMED, "direction:%d, pixel:%d, line:%d, bytesperline:%d, resolution:%d\n", 0, request.page.nWidth,
           request.page.nHeight, request.page.nBytesPerLine, request.nResolution);
    OMRTemplateTable templates;
    if (const int nResult = OMRCheckAndLoadJson(request.szPath, templates)) {
        QM_LOG(TIMED, "load json file fail. ret is %d\n", nResult);
        return {nResult};
    }
    QM_LOG(TIMED, "json size:%d\n", templates.templates.Count());

    Correction job{request};
    // The caller's size is the starting value; a template replaces it with its own.
    job.description.size = size;
    const bool bRangeFile = OMRIsJsonFile(request.szPath);
    Outcome outcome = bRangeFile ? ReadRangeFile(job) : SUCCESS;
    if (!outcome.Failed()) {
        *pDes = nullptr;
        outcome = Correct(job, bRangeFile ? nullptr : &templates);
    }
    // From here on the size is reported even when the correction failed.
    size = job.description.size;
    if (!outcome.Failed())
        *pDes = job.form.block.release();
    return outcome;
}
