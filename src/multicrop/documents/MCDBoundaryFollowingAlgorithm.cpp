// The documents of a scan from its marks: outlines are traced and filtered, each candidate is fitted, pieces of one
// document are merged, and the caller's adjustments are applied. A white plate is searched in the same way.
#include "multicrop/documents/Documents.h"
#include "multicrop/fit/Fit.h"
#include "multicrop/Logs.h"

namespace multicrop
{
namespace
{
// A range must be longer than this both ways. The limit is used twice: to refuse an adjustment,
// and at the end to drop documents.
constexpr double SMALLEST_DOCUMENT_MM = 10;
constexpr LogForm ENTRY = {LEVEL_STEP, nullptr, LogHead::NONE};

// In steps. One of several documents measures five inches all round; the pieces of a single one may be small.
int ShortestOutline(const Scene &scene)
{
    // The result is a limit to be exceeded: FollowOutlines wipes the label of an outline of
    // exactly so many steps.
    if (IsSingleFull(scene.request))
        return IsWhitePlate(scene.request) ? 15 : 30;
    // Steps are counted in the label image, so the scan's own resolution counts only where that
    // image is not reduced. At 200 dpi and a ratio of 1.0 the limit is 1000 steps.
    return 5 * (scene.images.ScaleRatio.x == 1.0 ? scene.images.resolution.nX : TEST_DPI);
}

// False only when the list cannot grow. A fit that ends in a turned over range is left out and the
// rest go on.
bool FitCandidates(const Scene &scene, const Blobs &candidates, Documents &documents)
{
    // Settled before the first fit, so candidates whose fit is dropped later still count as
    // company.
    const Company company = IsSingleFull(scene.request) ? Company::ONE_ASKED
                            : candidates.Count() == 1   ? Company::ONE_FOUND
                                                        : Company::SEVERAL;
    for (int i = 0; i < candidates.Count(); ++i) {
        Document document = MCDDetectEdgePartition(scene, company, i, candidates[i]);
        std::array<ExactPoint, 4> &corners = document.corners;
        // Only the first corner is kept up to date from here on. Of (90, 10) and (12.4, 8.3) the
        // second has the smaller sum, so it moves to the front and becomes (12, 8).
        std::swap(corners[0], *NearestToOrigin(corners));
        corners[0] = {double(Whole(corners[0].x)), double(Whole(corners[0].y))};
        if (!IsTurnedOver(document.range.InOwnFrame()) && !documents.Add(document))
            return false;
    }
    return true;
}

bool IsLargeEnough(const Box &range, Resolution resolution)
{
    return range.right - range.left > Pixels(resolution.nX, SMALLEST_DOCUMENT_MM) &&
           range.bottom - range.top > Pixels(resolution.nY, SMALLEST_DOCUMENT_MM);
}

// An adjusted range stays within the box round the straightened scan.
void AdjustRanges(const Scene &scene, Documents &documents)
{
    const MultiCropRequest &request = scene.request;
    const AnalysisImages &images = scene.images;
    Box adjust = {request.AdjCrop_Left, request.AdjCrop_Top, request.AdjCrop_Right, request.AdjCrop_Bottom};
    // Without an adjustment the ranges are not clamped to the scan either.
    if (adjust == Box{})
        return;
    // The adjustments count pixels of the copy, the ranges those of the gray image: with a ratio
    // of 2, 10 becomes 5.
    if (images.ratioToCopy)
        for (const Side side : SIDES)
            adjust[side] = Whole(adjust[side] * (1 / images.ratioToCopy->Across(side)));

    for (Document &document : documents) {
        const Box &unadjusted = document.range.InOwnFrame();
        Box range = unadjusted;
        // A positive adjustment widens the range on every side: by 10, a left of 100 becomes 90
        // and a right of 500 becomes 510.
        for (const Side side : SIDES)
            range[side] -= Inward(side) * adjust[side];
        // The document then keeps its old range, while the others are still adjusted.
        if (!IsLargeEnough(range, images.resolution))
            continue;
        // The range is upright in a frame turned by theta, so the scan is turned the other way
        // before its box is taken.
        const Box scan =
            BoxRound(Turn(-document.range.theta).Corners({0, 0, images.gray_image.nWidth, images.gray_image.nHeight}));
        range = {std::clamp(range.left, scan.left, scan.right), std::clamp(range.top, scan.top, scan.bottom),
                 std::clamp(range.right, scan.left, scan.right), std::clamp(range.bottom, scan.top, scan.bottom)};
        const Turn turn(document.range.theta); // the first corner moves along
        // Measured after the clamp, so the corner moves only as far as the range really does. The
        // shift is in the turned frame and is turned back: with a cosine of 0.8 and a sine of 0.6,
        // (-10, 0) moves the corner by (-8, -6).
        const int dx = range.left - unadjusted.left, dy = range.top - unadjusted.top;
        document.corners[0].x += dx * turn.dCos - dy * turn.dSin;
        document.corners[0].y += dx * turn.dSin + dy * turn.dCos;
        document.range = {range, document.range.theta};
    }
}

void LogBlobs(const Blobs &blobs)
{
    for (const Blob &blob : blobs)
        QM_LOG(STEP, "\n flag2: 1\n min_x: %d\n min_y: %d\n max_x: %d\n max_y: %d\n", blob.box.left, blob.box.top,
               blob.box.right, blob.box.bottom);
}

void LogCount(const char *szAfter, int nCount)
{
    QM_LOG(STEP, "\n %s \n (*area_num): %d\n", szAfter, nCount);
}

void LogRanges(const char *szAfter, const Documents &documents)
{
    LogCount(szAfter, documents.Count());
    for (int i = 0; i < documents.Count(); ++i) {
        const Box &range = documents[i].range.InOwnFrame(), &box = documents[i].box;
        QM_LOG(STEP,
               "\n *(*str_x+%d): %d\n *(*str_y+%d): %d\n *(*end_x+%d): %d\n *(*end_y+%d): %d\n *(*min_x+%d): %d\n"
               " *(*min_y+%d): %d\n *(*max_x+%d): %d\n *(*max_y+%d): %d\n *(*theta+%d): %f\n",
               i, range.left, i, range.top, i, range.right, i, range.bottom, i, box.left, i, box.top, i, box.right, i,
               box.bottom, i, documents[i].range.theta);
    }
}

// True, because finding nothing is a success with an empty list; false is kept for lack of memory.
bool LogNoDocument()
{
    QM_LOG(STEP, "\n Didn't find out any doc!: \n");
    return true;
}
} // namespace

bool MCDBoundaryFollowingAlgorithm(const Scene &scene, Documents &documents)
{
    const AnalysisImages &images = scene.images;
    const bool bWhitePlate = IsWhitePlate(scene.request);
    const char *szName = bWhitePlate ? "MCDBoundaryFollowingAlgorithm_ForWhiteBackground" : __func__;
    const std::uint32_t unStart = Ticks();
    auto EndStage = [&, nStage = 0, unStageStart = unStart]() mutable {
        if (!bWhitePlate)
            QM_LOG(TIMED, "Time(%d)=%ld ms\n", ++nStage, long(Ticks() - std::exchange(unStageStart, Ticks())));
    };
    QM_LOG(ENTRY, "\n =>In %s <MCDBFA> \n [%s:%d]  \n", szName, __FILE_NAME__, __LINE__);

    Blobs blobs;
    // Also fills the label image, which the next two stages read to see where each outline runs.
    if (!FollowOutlines(images.Mark_background_image, scene.label_image, ShortestOutline(scene),
                        IsSingleFull(scene.request), blobs))
        return false;
    QM_LOG(STEP, "\n (*area_num): %d\n", blobs.Count());
    EndStage();
    if (blobs.IsEmpty())
        return LogNoDocument();
    LogBlobs(blobs);

    // Must precede the filter and the fits: the outline of a hole would otherwise count as a
    // candidate, and a lone document would be fitted as one of several.
    RemoveEnclosed(scene, blobs);
    LogCount("Find doc cantain to another 1 :", blobs.Count());
    FilterCandidates(scene, blobs);
    EndStage();

    if (!FitCandidates(scene, blobs, documents))
        return false;
    EndStage();

    MergePieces(documents, images.resolution, GapWithinDocument(scene.request));
    EndStage();
    LogRanges("Find doc. that may be the same one! :", documents);
    // After the merging, since a joined range may cover papers that neither piece covered.
    RemoveCovered(documents, images.resolution);
    LogRanges("Find doc cantain to another 2 :", documents);

    AdjustRanges(scene, documents);
    for (Document &document : documents)
        document.box = ClippedTo(document.box, BorderOf(images.gray_image));
    // Tested last, because the clamp may have shrunk a range and the clip may have left nothing of
    // a box.
    RemoveWhere(documents, [&](const Document &document) {
        return !IsLargeEnough(document.range.InOwnFrame(), images.resolution) || IsTurnedOver(document.box);
    });
    if (documents.IsEmpty())
        return LogNoDocument();

    QM_LOG(ENTRY, "\n <=Out %s <MCDBFA> \n [%s:%d]  \n", szName, __FILE_NAME__, __LINE__);
    EndStage();
    LogTime(LOG_HERE, unStart);
    return true;
}
} // namespace multicrop
