// The end of a page inside the engine: it is rendered, cut down to the card it may hold, cleaned at its borders, and
// forgotten.
#include "crop/cleanup/Cleanup.h"
#include "crop/output/Render.h"
#include "crop/samples/NextPageRows.h"

#include <cstring>

namespace crop
{
namespace
{

constexpr char READ_OUT[] = "QMReadCDCImage_2D"; // in the log

constexpr double CARD_SEARCH_MARGIN = 0.04; // inches of the extra margin that the card finder gets to see

// A part of the rendered window.
struct Part {
    int x, y, nWidth, nHeight;

    Page Of(const Page &page) const { return page.Region(x, y, nWidth, nHeight); }
};

// The window less dInches on each side. At 300 dpi, 0.1 inch takes 30 pixels, so 2000 x 3000
// becomes 1940 x 2940 at (30, 30). A negative distance counts as 0, and one too large for the
// window still leaves a part of at least one pixel inside it.
Part Inset(const CDCStateBank &bank, double dInches)
{
    const int nWidth = bank.out.OutWidth, nHeight = bank.out.OutHeight;
    const Resolution resolution = OutputResolution(bank);
    const int dx = std::clamp(rd(resolution.nX * dInches), 0, nWidth - 1);
    const int dy = std::clamp(rd(resolution.nY * dInches), 0, nHeight - 1);
    return {dx, dy, std::max(nWidth - 2 * dx, 1), std::max(nHeight - 2 * dy, 1)};
}

FoundCard FindCard(const CDCStateBank &bank, const Page &output)
{
    const CDCInfo &info = bank.info;
    if (!info.SeeksCard())
        return {.nMessage = MSG_SUCCESS};
    // With an extra margin of 0.1 inch, the outer 0.06 inch is left out of the search. A margin
    // below 0.04 gives a negative inset, which Inset turns into 0, so the whole window is
    // searched.
    const Part searched = Inset(bank, bank.Results().dExtraMargin - CARD_SEARCH_MARGIN);
    FoundCard card = QMLaminatorFixedSize(searched.Of(output), OutputResolution(bank),
                                          {info.DetectDocType, FinderBackingOf(bank.Backing()), info.DetectDocLong,
                                           info.DetectDocShort, info.DetectDocBorderL, info.DetectDocBorderS});
    // The finder counts from the corner of the searched part; from here on the position is that in
    // the window.
    card.x += searched.x;
    card.y += searched.y;
    return card;
}

// Clips the card to the window by its edges, so that cutting one side does not shift the other. A
// card at x = -5 with a width of 100 becomes x = 0 with a width of 95. At least one pixel remains.
Part PartOfCard(const FoundCard &card, const Page &output)
{
    const int x = std::clamp(card.x, 0, output.nWidth - 1), y = std::clamp(card.y, 0, output.nHeight - 1);
    return {x, y, std::clamp(card.x + card.nWidth - x, 1, output.nWidth - x),
            std::clamp(card.y + card.nHeight - y, 1, output.nHeight - y)};
}

// The part with the size in which the front came out and the same centre, if the window has room for it.
Part LikeFront(const CDCStateBank &bank, const Part &part)
{
    const CDCOut &out = bank.out;
    const auto &front = bank.front.card;
    // Half the difference in size goes to each side: a part at x = 100, 400 wide, becomes x = 90
    // for a front 420 wide.
    const Part like = {part.x + (part.nWidth - front.nWidth) / 2, part.y + (part.nHeight - front.nHeight) / 2,
                       front.nWidth, front.nHeight};
    const bool bFits =
        like.x >= 0 && like.y >= 0 && like.x + like.nWidth <= out.OutWidth && like.y + like.nHeight <= out.OutHeight;
    // A front without a stored size, or a part that would reach outside the window, leaves the
    // rear with its own cut.
    return front.nWidth > 0 && front.nHeight > 0 && bFits ? like : part;
}

// The card, or else the window without the margin that was added to look for one.
Part PartToKeep(CDCStateBank &bank, const FoundCard &card, const Page &output)
{
    // Taken and set to 0 in one step, since the margin is cut off here and must not be cut again.
    // FindCard needs the value, so it has to run before.
    const double dMargin = std::exchange(bank.Results().dExtraMargin, 0);
    Part part = card.bFound ? PartOfCard(card, output) : Inset(bank, dMargin);
    // A rear takes the front's size if it has a card itself, or if it was given a margin and the
    // front had a card. In the second case the part is centred on the window.
    if (bank.TakesAfterFront() && (card.bFound || (dMargin > 0 && bank.front.card.bFound)))
        part = LikeFront(bank, part);
    // Stored after the choice above, so it is the size that really comes out.
    if (bank.LeavesCutForRear())
        bank.front.card = {card.bFound, part.nWidth, part.nHeight};
    return part;
}

// Both views share the stride of the output, so the rows stay as far apart as before; CloseUpRows
// packs them later if need be. Going from the top down, no row is overwritten before it has been
// moved. A part that already starts at the top left is left as it is.
Page MoveToTopLeft(const Page &output, const Part &part)
{
    const Page from = part.Of(output), to = output.Region(0, 0, part.nWidth, part.nHeight);
    for (int y = 0; from.pPixels != to.pPixels && y < part.nHeight; ++y)
        std::memmove(to.Row(y), from.Row(y), from.RowBytes());
    return to;
}

// The paper's luminance, where it has been measured and is neither dark nor white. Else negative.
int ThresholdOfPaper(const CDCBackgroundInfo &bg)
{
    const int nLevel = cdcLevelOfPaper(bg.DocBGColor.byRed, bg.DocBGColor.byGreen, bg.DocBGColor.byBlue);
    if (!bg.nHasDocBGColor || nLevel < 97 || nLevel > 192)
        return -1;
    QM_LOG_AS(LOG_VALUES, READ_OUT, "Set background threshold of cdcErodeDarkBorder, BGThreshold=%d.\n", nLevel);
    return nLevel;
}

int ErodeBorders(const CDCStateBank &bank, const Page &page, const ConstPage &mask, Rgb padding)
{
    const CDCInfo &info = bank.info;
    const bool bDocumentColor =
        info.DoErodeDarkBorder == DARK_BORDERS_IN_DOC_COLOR || info.DoErodeDarkBorder == DARK_BORDERS_TORN_IN_DOC_COLOR;
    // One side with a depth under 0.005 is enough to lift the limit for the whole page, and then
    // the padding colour is painted. The document colour modes come first and rule this out.
    const bool bUnlimited = !bDocumentColor && std::ranges::min(info.EdgeFill) < 0.005;
    if (bUnlimited)
        QM_LOG_AS(LOG_VALUES, READ_OUT, "Enable nSetPadColor by setting nIsUnlimit = 1.\n");
    QM_LOG_AS(LOG_INNER, READ_OUT, "cdcErodeDarkBorder%s\n", mask ? "" : " wo pbyOutMaskROI");
    return cdcErodeDarkBorder(page, OutputResolution(bank),
                              {.bAdaptive = info.AdaptiveMode,
                               .bStrong = info.DoErodeDarkBorder == DARK_BORDERS_TORN,
                               .bUnlimited = bUnlimited,
                               .paint = bDocumentColor ? BorderPaint::DOCUMENT_COLOR
                                        : bUnlimited   ? BorderPaint::GIVEN_COLOR
                                                       : BorderPaint::PAPER_BESIDE,
                               .color = padding,
                               .depth = {info.EdgeFill[CDC_TOP], info.EdgeFill[CDC_LEFT], info.EdgeFill[CDC_RIGHT],
                                         info.EdgeFill[CDC_BOTTOM]},
                               .nBacking = bank.Backing().nDoGetBackground ? bank.Backing().backgroundVal : -1,
                               .nThreshold = ThresholdOfPaper(bank.bg),
                               .dFactor = info.dEdgeFillBGFactorScale,
                               .mask = bank.bg.padding.DoPadColor == PAD_WITH_PAPER ? mask : ConstPage()});
}

// Searches the mask and not the picture, because the mask marks padding and backing with fixed
// values that can be matched exactly. A failed search is only logged and does not fail the
// read-out.
bool HasCutCorners(const CDCStateBank &bank, const ConstPage &mask)
{
    const DogEarResult corners = QMDetectDogEar(mask, OutputResolution(bank),
                                                {.dLength = bank.info.dCutCornersShortSideLength,
                                                 .fill = {OUT_PADDING, OUT_PADDING, OUT_PADDING},
                                                 .backing = {OUT_BACKING, OUT_BACKING, OUT_BACKING},
                                                 .bExactColors = true});
    if (corners.nMessage < MSG_SUCCESS)
        QM_LOG_AS(LOG_API, READ_OUT, "Warning!!Bypass corners detection. nMsg=%d, nHaveCutCorners=%d\n",
                  corners.nMessage, corners.bFound);
    return corners.bFound;
}

int MakeImage(CDCStateBank &bank, const SourceRows &source, const Page &output, CDCImage &image)
{
    QM_LOG_AS(LOG_INNER, READ_OUT, "cdcGetOutputImage%s\n", bank.info.DoSwitchBackground ? "WithBgSwitch" : "");
    if (const int nMessage = cdcGetOutputImage(bank, source, output, &image.padding); nMessage < MSG_SUCCESS)
        return nMessage;
    const FoundCard card = FindCard(bank, output);
    if (card.nMessage < MSG_SUCCESS)
        return card.nMessage;
    const Part part = PartToKeep(bank, card, output);
    const Page page = MoveToTopLeft(output, part);
    // The mask is not moved as the page was, but viewed at the part's old place, so that pixel (0,
    // 0) of both is the same point.
    const Page mask = bank.out.outMaskROI ? part.Of(bank.out.outMaskROI) : Page();
    image.nWidth = page.nWidth;
    image.nHeight = page.nHeight;
    image.nDetectedDocType = card.bFound ? card.nDocType : 0;
    // Comes after the cut, so that it works on the borders of the final image and not on those of
    // the larger window.
    if (bank.info.ErodesAtReadOut())
        if (const int nMessage = ErodeBorders(bank, page, mask, image.padding.color); nMessage < MSG_SUCCESS)
            return nMessage;
    image.nHaveCutCorners = bank.info.doDetectDocCutCorners && mask && HasCutCorners(bank, mask);
    return MSG_SUCCESS;
}

// Unless this gives MSG_SUCCESS, QMReadCDCImage_2D changes neither the kept rows nor the page.
// With IsNoOutput the output itself is not looked at, but the window must still have a size.
int CheckPages(const CDCStateBank &bank, const SourceRows &page, const Page &output)
{
    // Kept rows and column tables are those of the page that was analysed.
    if (page.IsEmpty() || page.nWidth != bank.Run().nWidth || page.format != bank.Run().format)
        return cdcWrongParameters(LOG_HERE);
    if (!bank.info.IsNoOutput &&
        (!output || output.nWidth != bank.out.OutWidth || output.nHeight != bank.out.OutHeight))
        return cdcWrongParameters(LOG_HERE);
    if (!bank.info.IsNoOutput && output.IsColor() != page.IsColor())
        return cdcWrongParameters(LOG_HERE, MSG_NOTSUPPORT);
    if (bank.out.OutWidth < 1 || bank.out.OutHeight < 1) {
        QM_LOG_AS(LOG_API, READ_OUT, "Error!! No output image.\n");
        return CDC_NOOUTPUT;
    }
    return MSG_SUCCESS;
}

// The view is passed by value, so shortening it leaves the caller's as it was. With equal
// resolutions, a source 2000 wide keeps at most 1000 rows. An empty view is passed on too, not
// skipped.
int KeepFollowingRows(CDCIn &in, SourceRows following)
{
    const int nMostRows = RowsAsHighAs(following.nWidth / 2, in.Resolutions());
    if (following.nHeight > nMostRows) {
        QM_LOG_AS(LOG_API, READ_OUT, "Warning!!Set the maximum srcBottomHeight to 0.5*srcWidth.\n");
        following.nHeight = nMostRows;
    }
    QM_LOG_AS(LOG_INNER, READ_OUT, "cdcSetTopImageNext\n");
    return cdcSetTopImageNext(in, following);
}

} // namespace

CDCImage QMReadCDCImage_2D(CDCStateBank &bank, const SourceRows &page, const SourceRows &following, const Page &output)
{
    LogScope scope(LOG_ENGINE, LOG_HERE, MESSAGES);
    // The window's size is the answer if nothing is rendered; MakeImage replaces it with that of
    // the part it keeps.
    CDCImage image = {CheckPages(bank, page, output),
                      bank.out.OutWidth,
                      bank.out.OutHeight,
                      {ColorOnPage(bank.bg.padding.PaddedColor, page.format)}};
    if (image.nMessage == MSG_SUCCESS)
        image.nMessage = KeepFollowingRows(bank.in, following);
    if (image.nMessage == MSG_SUCCESS) {
        if (bank.info.IsNoOutput)
            QM_LOG(LOG_API, "Set with no output image buffer.\n");
        else
            image.nMessage = MakeImage(bank, page, output, image);
        // Also runs without an output, but not after a failed rendering. It works on the bank's
        // page and so has to come before cdcDeletePage.
        if (image.nMessage == MSG_SUCCESS) {
            QM_LOG(LOG_INNER, "cdcBgCompensation\n");
            image.nMessage = cdcBgCompensation(bank, page);
        }
        // The page is forgotten even if the rendering failed, so it cannot be read out a second
        // time. It stays only if the checks or the keeping of rows failed.
        cdcDeletePage(bank);
    }
    if (image.nMessage < MSG_SUCCESS)
        bank.Results().nErrorFlag = true;
    scope.Out(image.nMessage);
    return image;
}

int cdcResetCDCPage_2D(CDCStateBank &bank, const SourceRows &page, const Page &output)
{
    LogScope scope(LOG_INNER, LOG_HERE, MESSAGES);
    // The output must have the size of the source here, not OutWidth x OutHeight, since nothing is
    // cut or turned.
    if (!output || output.nWidth != page.nWidth || output.nHeight != page.nHeight)
        return scope.Out(cdcWrongParameters(LOG_HERE));
    if (output.IsColor() != page.IsColor())
        return scope.Out(cdcWrongParameters(LOG_HERE, MSG_NOTSUPPORT));
    cdcSetTopImageNext(bank.in, {});
    // Row by row, because the source is reached through a row table and its rows need not follow
    // one another in memory.
    for (int y = 0; y < page.nHeight; ++y)
        ConvertLayout(PackedView(page.Row(y), page.nWidth, 1, page.format), output.Region(0, y, page.nWidth, 1));
    cdcDeletePage(bank);
    return scope.Out(MSG_SUCCESS);
}
} // namespace crop
