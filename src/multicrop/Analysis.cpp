// Finds the documents of a scan in three stages. images/ reduces the scan to about 100 dpi and marks what is not
// backing; documents/ traces the outlines of the marks and decides which are documents; fit/ measures each of them,
// first on its outline and then on the gray image.
//
// Papers half an inch apart on a black backing come out within 1 mm, and from some 800 pixels of length within 0.3
// degrees. Nearer ones may take in an edge of their neighbour or count as one. On a gray backing several documents lose
// up to 2 mm at the top and bottom. Backings from level 61 to 70 are not taken for dark.
#include "multicrop/Analysis.h"

#include "image/DebugImage.h"
#include "multicrop/documents/Documents.h"
#include "multicrop/Logs.h"

namespace multicrop
{
namespace
{
// Whether the marks reach all four borders of the test area almost without a gap.
bool FillsTestArea(const ConstPage &marks)
{
    constexpr int FULL_BORDER = 250; // of the 255 of a mark
    QM_LOG(DRIVER, "\nMarkBack_W: %d\nMarkBack_H: %d\n", marks.nWidth, marks.nHeight);
    FourSides<int> means;
    for (const Side side : SIDES) {
        const SideView view(marks, side);
        means[side] = view.Mean(view.Line(1), 1, 1, view.nLength - 1);
    }
    QM_LOG(DRIVER, "\nsum1: %d\nsum2: %d\nsum3: %d\nsum4: %d\n", means.left, means.right, means.top, means.bottom);
    return std::min({means.left, means.right, means.top, means.bottom}) > FULL_BORDER;
}

// Closes small gaps. The second image is work space.
void CloseMarks(const Page &marks, const Page &between)
{
    MCDDilation(marks, between);
    MCDDilation(between, marks);
    MCDErosion(marks, between);
    MCDErosion(between, marks);
}

// From the copy that was analysed in place of it.
void ScaleToScan(Documents &documents, ExactPoint ratio, const ConstPage &scan)
{
    for (int i = documents.Count() - 1; i >= 0; --i) {
        Document &document = documents[i];
        Box range = document.range.InOwnFrame();
        for (const Side side : SIDES) {
            range[side] = Whole(range[side] * ratio.Across(side));
            document.box[side] = std::min(Whole(document.box[side] * ratio.Across(side)),
                                          BorderOf(scan)[IsVertical(side) ? RIGHT : BOTTOM]);
        }
        document.range = {range, document.range.theta};
        for (ExactPoint &corner : document.corners)
            corner = {double(Whole(corner.x * ratio.x)), double(Whole(corner.y * ratio.y))};
        if (Height(range) == 0) // the scan has far fewer lines than its copy
            documents.Remove(i);
    }
}

void LogDocuments(const Documents &documents, const ConstPage &labels)
{
    QM_LOG(
        DRIVER,
        "\nBoundary_return_value: %d\nBoundary_parameter: DocOutNumber =  %d\nlabel_width =  %d\nlabel_height =  %d\n",
        documents.IsEmpty(), documents.Count(), labels.nWidth, labels.nHeight);
    for (int i = 0; i < documents.Count() && IsLogging(); ++i) {
        const Box &box = documents[i].box, &range = documents[i].range.InOwnFrame();
        // Corners and lines are numbered through all documents, four to each.
        const ExactPoint &corner = documents[i / 4].corners[i % 4];
        const Line &line = documents[i / 4].lines[i % 4];
        QM_LOG(DRIVER,
               "\nBoundary_parameter: min_x[%d] =  %d\nBoundary_parameter: max_x[%d] =  %d\n"
               "Boundary_parameter: min_y[%d] =  %d\nBoundary_parameter: max_y[%d] =  %d\n",
               i, box.left, i, box.right, i, box.top, i, box.bottom);
        QM_LOG(DRIVER, "\nBoundary_parameter: point_x[%d] =  %f\nBoundary_parameter: point_y[%d] =  %f\n", i, corner.x,
               i, corner.y);
        QM_LOG(DRIVER,
               "\nBoundary_parameter: str_x[%d] =  %d\nBoundary_parameter: str_y[%d] =  %d\n"
               "Boundary_parameter: end_x[%d] =  %d\nBoundary_parameter: end_y[%d] =  %d\n",
               i, range.left, i, range.top, i, range.right, i, range.bottom);
        QM_LOG(DRIVER,
               "\nBoundary_parameter: angle[%d] =  %f\nBoundary_parameter: slope[%d] =  %f\n"
               "Boundary_parameter: intercept[%d] =  %f\n",
               i, documents[i].range.theta, i, line.slope, i, line.intercept);
    }
}

Analysis Analyse(const MultiCropRequest &request)
{
    AnalysisImages images;
    if (!PrepareImages(request, images))
        return {Finding::NO_MEMORY};
    if (!images.backing)
        return {Finding::NO_BACKING};
    const Page &marks = images.Mark_background_image;
    if (FillsTestArea(marks))
        return {Finding::FILLED_SCAN};

    const PageBuffer label_image = MakePage(marks.nWidth, marks.nHeight);
    if (!label_image) {
        LogNoMemory(LOG_HERE, "Erosion_image");
        return {Finding::NO_MEMORY};
    }
    CloseMarks(marks, label_image);
    Analysis analysis;
    if (!MCDBoundaryFollowingAlgorithm({request, images, label_image}, analysis.documents))
        return {Finding::NO_MEMORY};
    if (images.ratioToCopy)
        ScaleToScan(analysis.documents, *images.ratioToCopy, request.scan);

    LogDocuments(analysis.documents, label_image);
    SaveDebugImage(0, label_image,
                   request.resolution.nX >= TEST_DPI ? Resolution{TEST_DPI, TEST_DPI} : request.resolution,
                   "MCD_label_image.tif");
    analysis.finding = analysis.documents.IsEmpty() ? Finding::NO_DOCUMENT : Finding::DOCUMENTS;
    analysis.max_memory_size = std::uint32_t(images.scale_image.Extent() + sizeof(int) * ContourListSize(marks));
    return analysis;
}
} // namespace

Analysis FindDocuments(const MultiCropRequest &request)
{
    Analysis analysis = Analyse(request);
    if (!IDCardRequest(request) || request.IsIDCard || IsWhitePlate(request))
        return analysis;
    // The level that suits bright cards takes the dark parts of photos for backing. Where it finds other documents than
    // a crop would, those of the crop count.
    MultiCropRequest crop = request;
    crop.option = MCD_STRAIGHTEN;
    Analysis ofCrop = Analyse(crop);
    const bool bAgree = ofCrop.finding == analysis.finding && ofCrop.documents.Count() == analysis.documents.Count();
    return bAgree ? std::move(analysis) : std::move(ofCrop);
}
} // namespace multicrop
