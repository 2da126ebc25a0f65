// Each side is turned by its own angle and put at the top left of its cell; the two cells lie side by side or one above
// the other, and the whole is turned once more. All turns of a side are added up, so that it is copied only once.
#include "carrier/merge/MergedImage.h"

#include "base/Threads.h"
#include "image/scale/Rotate.h"

namespace carrier
{
namespace
{
// Where a box comes to lie when the frame of this size that holds it is turned.
Box Turned(const Box &box, int nAngle, int nWidth, int nHeight)
{
    // In a frame 100 wide and 200 high, the box {10, 20, 30, 60} turned by 90 becomes {140, 20,
    // 180, 30}, in a frame that is now 200 wide and 100 high.
    switch (nAngle) {
    case 90:
        return {nHeight - box.nBottom, box.nLeft, nHeight - box.nTop, box.nRight};
    case 180:
        return {nWidth - box.nRight, nHeight - box.nBottom, nWidth - box.nLeft, nHeight - box.nTop};
    case 270:
        return {box.nTop, nWidth - box.nRight, box.nBottom, nWidth - box.nLeft};
    default:
        return box;
    }
}

Box TurnedSize(const Box &box, int nAngle)
{
    return nAngle % 180 ? Box{0, 0, box.Height(), box.Width()} : Box{0, 0, box.Width(), box.Height()};
}

CSMergeLayout Arrange(const CSMergeInfo &merge, const Box &first, const Box &second)
{
    const bool bStacked = merge.nIsVerticalMerge;
    const int nFirstAngle = merge.nRotateAngle[merge.IsCSInvert], nSecondAngle = merge.nRotateAngle[!merge.IsCSInvert];
    const Box one = TurnedSize(first, nFirstAngle);
    const Box two = TurnedSize(second, nSecondAngle).Moved(bStacked ? 0 : one.nRight, bStacked ? one.nBottom : 0);
    // Sides of 800 x 1000 and 700 x 1100 next to each other make 1500 x 1100. The first cell is
    // then 800 x 1100, with 100 rows of padding below its image. After a turn by 90 that padding
    // lies to the left of the image, in columns 0 to 100.
    const int nWidth = std::max(one.nRight, two.nRight), nHeight = std::max(one.nBottom, two.nBottom);
    const int nTurn = merge.lOrientationAngle;
    const auto place = [&](const Box &image, int nAngle) {
        const Box cell = {image.nLeft, image.nTop, bStacked ? nWidth : image.nRight,
                          bStacked ? image.nBottom : nHeight};
        return CSMergePlacement{Turned(cell, nTurn, nWidth, nHeight), Turned(image, nTurn, nWidth, nHeight),
                                (nAngle + nTurn) % 360};
    };
    const Box frame = TurnedSize({0, 0, nWidth, nHeight}, nTurn);
    // The half turn goes to whichever side comes first, the rear too. It leaves width and height
    // alone, so the sizes worked out above still hold.
    const int nFlip = bStacked && !merge.nFrontVerticalNoFlip ? 180 : 0;
    return {frame.Width(), frame.Height(), place(one, nFirstAngle + nFlip), place(two, nSecondAngle)};
}

template <class View> View PartOf(const View &page, const Box &box)
{
    return page.Region(box.nLeft, box.nTop, box.Width(), box.Height());
}

void TurnInto(const ConstPage &src, const Page &dst, int nAngle)
{
    // Each band of the target is turned back to find its source. For 90 degrees and a target of
    // 600 x 400, rows 0 to 100 come from columns 0 to 100 of the source, over all its 600 rows.
    // The rotation is given this backward angle too, not nAngle.
    const int nBack = (360 - nAngle) % 360;
    ForBands(dst.nHeight, [&](int yFrom, int yTo) {
        const Box band = {0, yFrom, dst.nWidth, yTo};
        RotateIntoPage(PartOf(src, Turned(band, nBack, dst.nWidth, dst.nHeight)), PartOf(dst, band),
                       std::uint32_t(nBack / 90) * ANGLE_90);
    });
}

int CopySide(const ConstPage &side, const Page &dst, int nAngle)
{
    if (nAngle == 0) {
        ConvertLayout(side, dst);
    } else if (side.format == dst.format) {
        TurnInto(side, dst, nAngle);
    } else {
        // Turning needs one format on both ends, so the side is first turned in its own and then
        // converted. This is the one path here that takes memory and can fail for lack of it.
        const PageBuffer turned = MakePageRetry(dst.nWidth, dst.nHeight, side.format);
        if (!turned)
            return cdcNoMemory(LOG_HERE, std::uint64_t(side.RowBytes()) * side.nHeight);
        TurnInto(side, turned, nAngle);
        ConvertLayout(turned, dst);
    }
    return MSG_SUCCESS;
}

int FillCell(const Page &output, const CSMergeInfo &merge, bool bRearSide, const CSSideImage &side,
             const CSMergePlacement &placement)
{
    const std::optional<int> &backing = merge.backingLevel[bRearSide];
    const RenderedPadding padding = {
        merge.padding.DoPadColor == PAD_WITH_BACKING && backing ? RgbOfLevel(*backing) : merge.padding.PaddedColor};
    const Box &cell = placement.cell, &image = placement.image;
    if (cell != image)
        ForRows(cell.Height(), [&](int nRow) {
            const int y = cell.nTop + nRow;
            // Beside the image the two calls paint what is left and right of it. In a row above or
            // below it they meet at image.nLeft and so cover the whole width of the cell.
            const bool bBesideImage = y >= image.nTop && y < image.nBottom;
            PaintPadding(output, y, cell.nLeft, image.nLeft, padding);
            PaintPadding(output, y, bBesideImage ? image.nRight : image.nLeft, cell.nRight, padding);
        });
    return CopySide(PartOf(ConstPage(side.whole), side.shown), PartOf(output, image), placement.nAngle);
}
} // namespace

// This changes the shown boxes from which cdcsGetCSSize takes its sizes, so it has to come before
// that call.
void EqualiseSides(CSSideImage &first, CSSideImage &second, bool nIsVerticalMerge)
{
    Box &one = first.shown, &two = second.shown;
    if (!nIsVerticalMerge) {
        const int nHeight = std::max(one.Height(), two.Height());
        for (CSSideImage *pSide : {&first, &second})
            pSide->shown.nBottom = std::min(pSide->shown.nTop + nHeight, pSide->whole.nHeight);
    } else if (one.Width() > two.Width()) {
        two.nRight = std::min(two.nLeft + one.Width(), second.whole.nWidth);
    } else { // the first is seen from the other side: this is the same edge of the sheet
        // A first side shown from 40 to 740, with a second 800 wide, would have to begin at -60.
        // It begins at 0 and is 740 wide; the other 60 columns become padding. Equal widths change
        // nothing.
        one.nLeft = std::max(one.nRight - two.Width(), 0);
    }
}

int cdcsGetCSSize(const CSMergeInfo &merge, const CSSideImage &first, const CSSideImage &second,
                  CSMergeLayout &ImageOut)
{
    LogScope scope(LOG_INNER, LOG_HERE, MESSAGES);
    int nMessage = MSG_SUCCESS;
    ImageOut = {};
    if (!first.IsReady() || !second.IsReady()) {
        QM_LOG(LOG_API, "Warning!! Wait rear side.\n");
        nMessage = CDCS_WAITFORREAR;
    } else if (first.whole.format != second.whole.format) {
        nMessage = cdcWrongParameters(LOG_HERE, MSG_NULLPOINTER);
    } else {
        ImageOut = Arrange(merge, first.shown, second.shown);
    }
    QM_LOG_VALUES(LOG_VALUES, __func__, "Out", {"ImageOut->nWidth", ImageOut.nWidth},
                  {"ImageOut->nHeight", ImageOut.nHeight});
    return scope.Out(nMessage);
}

int cdcsGetCSMergeImage(const Page &output, const CSMergeInfo &merge, const CSSideImage &first,
                        const CSSideImage &second, const CSMergeLayout &layout)
{
    LogScope scope(LOG_INNER, LOG_HERE, MESSAGES);
    // IsCSInvert doubles as the index of the first side, so each cell gets the backing level of
    // its own side. The sides must come in the order, and with the shown boxes, that the layout
    // was made from. If the first fails, the second cell is left unfilled.
    if (const int nMessage = FillCell(output, merge, merge.IsCSInvert, first, layout.FirstPlacement);
        nMessage < MSG_SUCCESS)
        return scope.Out(nMessage);
    return scope.Out(FillCell(output, merge, !merge.IsCSInvert, second, layout.SecondPlacement));
}
} // namespace carrier
