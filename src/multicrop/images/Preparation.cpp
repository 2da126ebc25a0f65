// From the scan to the marks: a gray image, a copy of it at about 100 dpi, the test area within the margins of that,
// and a mark for each of its pixels that is not backing. A scan that is very fine is first reduced to 300 dpi, and one
// whose pixels are not square is brought to its finer resolution.
#include "image/DebugImage.h"
#include "image/scale/Resample.h"
#include "multicrop/images/Images.h"
#include "multicrop/Logs.h"

namespace multicrop
{
namespace
{
constexpr int FINEST_WHOLE_SCAN = 600; // dpi up to which a scan in one piece is analysed as it is

constexpr LogWording REDUCE =
    Tagged("\n =>In MCDReduceTestArea <MCDReduce> \n ", "\n <=Out MCDReduceTestArea <MCDReduce> \n ");

// The scan from top to bottom, without the lines that the bands have too many. A single band is a scan in one piece.
struct Pieces {
    // Views into the caller's memory, not copies, and only the first nCount of them are set. The
    // constructor relies on there being no more than MCD_MAX_BANDS bands.
    std::array<ConstPage, MCD_MAX_BANDS> pages;
    int nCount = 0;
    bool bBanded;

    explicit Pieces(const MultiCropRequest &request) : bBanded(request.bands.size() > 1)
    {
        if (request.bands.empty())
            pages[nCount++] = request.scan;
        // Lines of the scan that no band has supplied yet. With a scan of 1000 lines and three
        // bands of 400, the pieces get 400, 400 and 200 lines, and a fourth band would be ignored.
        int nMissing = request.scan.nHeight;
        for (const MULTIBANDIMAGE &band : request.bands) {
            if (nMissing == 0)
                break;
            // Width, format and bytes per line come from the scan, so each band must be laid out
            // like it. Only the pixels and the height are the band's own.
            ConstPage &page = pages[nCount++] = request.scan;
            page.pPixels = band.pBand;
            // Adding 0u makes the line count unsigned, so that both arguments of std::min have one
            // type.
            page.nHeight = int(std::min(band.unLines + 0u, unsigned(nMissing)));
            nMissing -= page.nHeight;
        }
    }
};

// Rounds up, so that a last part of a pixel still gets one: 1001 pixels at a ratio of 2 make 501.
int Reduced(int nPixels, double dRatio)
{
    return Whole(std::ceil(nPixels / dRatio));
}

// Picks the conversion for a piece that already has the size of its target. The Lab conversion is
// used only for a colour scan in one piece; colour bands get the plain one even with a yellow
// background.
void ConvertToGray(const MultiCropRequest &request, const ConstPage &src, const Page &gray, bool bBand)
{
    if (!src.IsColor())
        CopyPixels(src, gray);
    else if (IsYellowBackground && !bBand)
        MCDRGBToLabGray(src, gray, request.resolution.nX);
    else
        MCDRGBToGray(src, gray, IsWhitePlate(request));
}

// Scales a piece to the size of its gray target. Colour is scaled as colour and turned to gray
// afterwards, through a page that lives only for this call. The ratio is read from images, so
// MakeGrayCopy must have set it before.
bool ReduceToGray(const MultiCropRequest &request, const ConstPage &src, const Page &gray, const AnalysisImages &images,
                  bool bBand)
{
    if (!src.IsColor() && !bBand) {
        MCDScaleImage_300dpi(src, gray, *images.ratioToCopy);
        return true;
    }
    // QMScaling reports success as 0. It takes its ratio from the sizes of the two pages, as none
    // is passed.
    if (!src.IsColor())
        return QMScaling(src, gray, SCALE_LINEAR) == 0;

    const PageBuffer color_image_300dpi = MakePage(gray.nWidth, gray.nHeight, Format::RGB);
    if (!color_image_300dpi)
        return LogNoMemory(LOG_HERE, bBand ? "pBand_300dpi[k].pBand" : "color_image_300dpi");
    if (QMScaling(src, color_image_300dpi, SCALE_LINEAR) != 0)
        return false;
    ConvertToGray(request, color_image_300dpi, gray, bBand);
    if (!bBand)
        SaveDebugImage(0, color_image_300dpi, images.resolution, "MCD_color_image_300dpi.tif");
    return true;
}

// Each band is rounded up to whole lines, so the last ones get what is left, which may be nothing.
bool MakeGrayCopy(const MultiCropRequest &request, const Pieces &pieces, AnalysisImages &images)
{
    const auto [nXRes, nYRes] = request.resolution;
    // Never finer than the larger of the two resolutions. A scan of 600 by 600 dpi goes to 300
    // with a ratio of 2 both ways. One of 200 by 100 dpi, if RowsPerColumn does not give 1 for it,
    // stays at 200 across and has its rows doubled by a ratio of 0.5.
    const int nDpi = std::min(std::max(nXRes, nYRes), WORK_DPI);
    // With a wrong record the horizontal resolution serves for both, or the copy could take gigabytes.
    const ExactPoint ratio = {nXRes / double(nDpi),
                              (RowsPerColumn(request.resolution) == 1 ? nXRes : nYRes) / double(nDpi)};
    images.ratioToCopy = ratio;
    // From here on the pixels count as square, whatever the scan had.
    images.resolution = {nDpi, nDpi};
    const Page &gray = images.ownGray =
        MakePage(Reduced(request.scan.nWidth, ratio.x), Reduced(request.scan.nHeight, ratio.y));
    if (!gray)
        return LogNoMemory(LOG_HERE, "gray_image");
    // Ends early once the copy is full. Five bands of 3 lines at a ratio of 2 make a copy of 8
    // lines: the first four bands take 2 each, and the fifth is not scaled at all.
    for (int k = 0, y = 0; k < pieces.nCount && y < gray.nHeight; ++k) {
        const int nLeft = gray.nHeight - y;
        // The last piece takes all that is left, so that no row of the copy stays unwritten.
        const int nLines = k == pieces.nCount - 1 ? nLeft : std::min(nLeft, Reduced(pieces.pages[k].nHeight, ratio.y));
        if (!ReduceToGray(request, pieces.pages[k], gray.Region(0, y, gray.nWidth, nLines), images, pieces.bBanded))
            return false;
        y += nLines;
    }
    if (pieces.bBanded)
        SaveDebugImage(0, gray, images.resolution,
                       request.scan.IsColor() ? "MCD_color_image_300dpi_Scale.tif" : "MCD_gray_image_300dpi_Scale.tif");
    return true;
}

// Makes a gray page only where one is needed. A gray scan in one piece is used where it lies, and
// ownGray then stays empty, which MakeGray takes as the sign to look at the scan itself.
bool MakeGrayAtOwnSize(const MultiCropRequest &request, const Pieces &pieces, AnalysisImages &images)
{
    images.resolution = request.resolution;
    // A later step writes into the gray image in this case, so it needs a copy, or the caller's
    // scan would be changed.
    const bool bIsWrittenTo = IsWhitePlate(request) && request.IsIDCard; // see MeasureOnWhitePlate
    if (!request.scan.IsColor() && !pieces.bBanded && !bIsWrittenTo)
        return true;
    const Page &gray = images.ownGray = MakePage(request.scan.nWidth, request.scan.nHeight);
    if (!gray)
        return LogNoMemory(LOG_HERE, "gray_image");
    // The line position moves on by the height of the piece just done, before k does. Pieces has
    // cut the heights to the scan, so no region reaches below the page.
    for (int k = 0, y = 0; k < pieces.nCount; y += pieces.pages[k++].nHeight)
        ConvertToGray(request, pieces.pages[k], gray.Region(0, y, gray.nWidth, pieces.pages[k].nHeight),
                      pieces.bBanded);
    if (pieces.bBanded && !request.scan.IsColor())
        SaveDebugImage(0, gray, request.resolution, "MCD_gray_image_MB.tif");
    return true;
}

// A closing, dilation and then erosion, whose result ends up in the mask itself. The extra page
// holds the step between, so that neither filter writes into the page it reads.
bool CloseYellowMask(const Page &mask)
{
    const PageBuffer Erosion_image = MakePage(mask.nWidth, mask.nHeight);
    if (!Erosion_image)
        return LogNoMemory(LOG_HERE, "Erosion_image");
    MCDDilation(mask, Erosion_image);
    MCDErosion(Erosion_image, mask);
    return true;
}

bool MakeGray(const MultiCropRequest &request, AnalysisImages &images)
{
    const Pieces pieces(request);
    if (!pieces.bBanded)
        SaveDebugImage(0, pieces.pages[0], request.resolution, "MCD_in_raw_image.tif");
    // A scan of 400 dpi keeps its size in one piece, but is reduced if it comes in bands. Only the
    // horizontal resolution is compared, because unequal ones lead to a copy anyway.
    const bool bReduce = request.resolution.nX > (pieces.bBanded ? WORK_DPI : FINEST_WHOLE_SCAN) ||
                         RowsPerColumn(request.resolution) != 1;
    if (!(bReduce ? MakeGrayCopy : MakeGrayAtOwnSize)(request, pieces, images))
        return false;
    // Either the page made here or the caller's own pixels, which must then stay in place as long
    // as the images are used.
    images.gray_image = images.ownGray ? images.ownGray : pieces.pages[0];
    QM_LOG(DRIVER, "\ngray_width =  %d\ngray_height =  %d\n", request.scan.nWidth, request.scan.nHeight);
    // Both ways above make a gray page of their own for every colour scan, so ownGray is set here.
    if (IsYellowBackground && request.scan.IsColor() && !CloseYellowMask(images.ownGray))
        return false;
    SaveDebugImage(0, images.gray_image, images.resolution,
                   bReduce ? "MCD_gray_image_300dpi.tif" : "MCD_gray_image.tif");
    return true;
}

// Callers who give no margin at all get no test area, and so their scan back whole.
void ChooseTestArea(const MultiCropRequest &request, AnalysisImages &images)
{
    FourSides<double> millimetres = {request.left_reduce_mm, request.up_reduce_mm, request.right_reduce_mm,
                                     request.down_reduce_mm};
    // One side other than zero is enough to get a test area.
    if (millimetres != FourSides<double>{}) {
        // The test area is cut from the scaled image, but the resolution passed is that of the
        // gray one. Dividing the margin makes up for it: at 300 dpi and a ratio of 3, 6 mm become
        // 2 mm, which give 24 pixels, as 6 mm do at 100 dpi.
        for (const Side side : SIDES)
            millimetres[side] /= images.ScaleRatio.Across(side);
        images.testArea = MCDReduceTestArea(images.scale_image, millimetres, images.resolution, images.reduce);
    }
    QM_LOG(DRIVER, "\nReduce_width: %d\nReduce_height: %d\n", images.testArea.nWidth, images.testArea.nHeight);
}

bool MarkDocuments(const MultiCropRequest &request, AnalysisImages &images)
{
    const ConstPage &testArea = images.testArea;
    // Two pixels wider and higher than the test area, which leaves room for a frame of one pixel.
    // An empty test area still gets a page of 2 by 2.
    const Page &marks = images.Mark_background_image =
        MakePage(testArea.nWidth + 2, testArea.nHeight + 2, Format::GRAY, ZERO_FILLED);
    if (!marks)
        return LogNoMemory(LOG_HERE, "Mark_background_image");
    const auto MarkAll = [&] {
        // The test area is gray by now, so whether the colour had three bytes must be asked of the
        // scan.
        images.backing = MCDMarkBackground(testArea, marks,
                                           {.nBacking = MultiCropBacking(request.background_in),
                                            .IDCardRequest = IDCardRequest(request),
                                            .bThreeByteColor = request.scan.format == Format::RGB});
    };
    if (!IsWhitePlate(request)) {
        MarkAll();
        // Without the darkest shadow the band is narrower, and may show a fainter one.
        bool bPainted = !IsBlackBacking(request);
        // bPainted first says whether painting is allowed, then whether the last pass has changed
        // anything. Marks are made anew only after a change, so three times at most.
        for (int nPass = 0; nPass < 2 && bPainted && images.backing; ++nPass) {
            if (!PaintOverLidShadow(images, bPainted))
                return false;
            if (bPainted)
                MarkAll();
        }
    } else if (!testArea.IsEmpty()) {
        images.backing = MCDMarkWhiteBackground(testArea, marks);
    }
    // Logged the other way round: 0 when a backing was found.
    QM_LOG(DRIVER, "\nMarkBackReturn_value: %d\n", !images.backing);
    return true;
}
} // namespace

ConstPage MCDReduceTestArea(const ConstPage &scaled, const FourSides<double> &millimetres, Resolution resolution,
                            Box &reduce)
{
    const std::uint32_t unStart = Ticks();
    LogScope scope(LEVEL_STEP, LOG_HERE, REDUCE);
    for (const Side side : SIDES) {
        const double dPixels = millimetres[side] * (1 / 25.4) * DpiAcross(resolution, side);
        // Half a pixel counts as a whole one: 2 mm at 300 dpi are 23.6 pixels, so 24 are cut.
        reduce[side] = Whole(dPixels) + (dPixels - Whole(dPixels) >= 0.5);
    }
    const int nWidth = scaled.nWidth - reduce.left - reduce.right,
              nHeight = scaled.nHeight - reduce.top - reduce.bottom;
    LogOutAndTime(scope, unStart);
    // Margins below zero, or so wide that nothing remains, give an empty area. The offsets are
    // then cleared too, so that they never describe a cut that was not made.
    if (nWidth > 0 && nHeight > 0 && std::min({reduce.left, reduce.top, reduce.right, reduce.bottom}) >= 0)
        return scaled.Region(reduce.left, reduce.top, nWidth, nHeight);
    reduce = {};
    return {};
}

// The order is fixed, as each step reads what the one before has left in images. An empty test
// area is no failure; false means that a step ran out of memory or could not scale.
bool PrepareImages(const MultiCropRequest &request, AnalysisImages &images)
{
    if (!MakeGray(request, images))
        return false;
    images.scale_image = MCDScaleImage(images.gray_image, images.resolution, images.ScaleRatio);
    if (!images.scale_image)
        return LogNoMemory(LOG_HERE, "scale_image");
    QM_LOG(DRIVER, "\nscale_Width:  %d\nscale_Height: %d\nScaleRatio_X: %f\nScaleRatio_Y: %f\n",
           images.scale_image.nWidth, images.scale_image.nHeight, images.ScaleRatio.x, images.ScaleRatio.y);
    ChooseTestArea(request, images);
    return MarkDocuments(request, images);
}
} // namespace multicrop
