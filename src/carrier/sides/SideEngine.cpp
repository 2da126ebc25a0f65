// The crop engine finds the outline of whatever lies on the backing. If the pattern along its top shows that to be a
// carrier sheet, the borders are moved onto the document inside. A side that is to be merged is rendered at once and
// held, since its scan is gone when the other one comes. A side on which the engine finds nothing is passed through.
#include "carrier/sides/SideEngine.h"

#include "carrier/document/Document.h"
#include "image/DebugImage.h"

namespace carrier
{
namespace
{
constexpr LogForm STEPS = {LOG_INNER, "QMCarrierSheet_2D"};
constexpr double MERGE_MARGIN = 2.0; // inches round a held side, from which it is widened to the size of the other
constexpr double SHEET_END = 0.2;    // inches of the carrier sheet behind the end of the document

// All that the analysis of one side works on.
struct Side {
    const CDCSSettings &sheet;
    const CDCContSettings &settings;
    const CDCContSideSettings &side;
    const SourceRows &rows;
    const Resolution resolution;
    CDCStateBank &bank = cdcEngine().carrierSheetBank;
    CDCSState &state = TheState();
    CDCCarrierSheetOptions model = {};
    bool bFollowsFront = false; // it is the rear of the sheet in the state
    bool bWithinImage = false;
    CDCContResult result = {};

    bool IsRearOfDuplex() const { return sheet.nIsDuplex && side.nIsRearSide; }
    bool IsNotTopAligned() const { return sheet.asked.nCheckCarrierSheet && sheet.asked.nIsNotTopAlignedDoc; }
    bool IsMerged() const { return state.merge.nIsMergeMode; }
    int TypeOfSheet() const { return state.sheet.pattern.IsCarrierSheet; }
    CSSideImage &Holder() const { return state.holders[side.nIsRearSide]; }
};

// Support knows this line from the end of every side.
void LogEndOfSide()
{
    QM_LOG_AS(LOG_INNER, "cdcSetCSTerminateState", "Out\n");
}

double Inches(int lLength)
{
    return double(lLength) / CDC_RESOLUTION_UNIT;
}

int CheckSide(const Side &work)
{
    const LogPlace place = {__FILE_NAME__, __LINE__, STEPS.szFunction};
    if (work.rows.IsEmpty()) {
        QM_LOG_FROM(LOG_API, place, "Error!! Wrong parameters - Bad srcImage.\n");
        return MSG_BADPARAMETER;
    }
    if (work.rows.PixelBytes() < 1 || std::min(work.resolution.nX, work.resolution.nY) < CDC_LEAST_RESOLUTION)
        return cdcWrongParameters(place, MSG_NOTSUPPORT);
    if (!work.sheet.asked.merge || (work.sheet.nIsDuplex && !work.settings.options.IsNoOutput))
        return MSG_SUCCESS;
    QM_LOG_FROM(LOG_API, place, "Error!! Wrong parameters - Wrong settings.\n");
    return work.settings.options.IsNoOutput ? MSG_NOTSUPPORT : MSG_BADPARAMETER;
}

// ---- The state

// Only a rear that follows its own front takes anything over.
void BeginSheet(Side &work)
{
    CDCSState &state = work.state;
    const bool bFrontOfDuplex = work.sheet.nIsDuplex && !work.side.nIsRearSide;
    if (work.settings.nIsFirstDoc && (!work.sheet.nIsDuplex || (bFrontOfDuplex && work.sheet.asked.merge))) {
        QM_LOG_AS(LOG_ENGINE, STEPS.szFunction, "Reset CDCS function.\n");
        QMResetCDCS();
        QMCDCSetCSMode(true);
    }
    work.bFollowsFront = work.IsRearOfDuplex() && state.frontSheet == work.side.nSheet;
    if (!work.bFollowsFront) {
        state.sheet = {};
        state.holders = {};
        state.layout = {};
    }
    state.frontSheet = bFrontOfDuplex ? std::optional(work.side.nSheet) : std::nullopt;
    state.nIsPassThrough = false;
}

void NoteRequest(const Side &work)
{
    CSMergeInfo &merge = work.state.merge;
    const CDCContSettings &settings = work.settings;
    merge.resolution = work.resolution;
    merge.padding = settings.padding;
    merge.nDoErodeDarkBorder =
        settings.options.DoCrop && settings.options.DoDeskew ? settings.options.DoErodeDarkBorder : 0;
    merge.dEdgeFill = {Inches(settings.lEdgeFill[CDC_TOP]), Inches(settings.lEdgeFill[CDC_LEFT]),
                       Inches(settings.lEdgeFill[CDC_RIGHT]), Inches(settings.lEdgeFill[CDC_BOTTOM])};
    merge.dEdgeFillBGFactorScale = settings.options.dEdgeFillBGFactorScale;
}

// ---- The merge, once it is known whether the side lies in a sheet

// Where only the sides in a carrier sheet are joined, the front decides: it is held or has been handed out.
bool IsToBeMerged(const Side &work)
{
    if (!work.sheet.asked.merge || !work.sheet.bMergeOnlySheets)
        return work.sheet.asked.merge.has_value();
    return work.side.nIsRearSide ? work.state.holders[CDC_FRONT].IsReady() : work.TypeOfSheet() != SHEET_NONE;
}

void ArrangeSides(const Side &work)
{
    const MergeOptions &asked = *work.sheet.asked.merge;
    CSMergeInfo &merge = work.state.merge;
    merge.nIsVerticalMerge = asked.nIsVerticalMerge;
    merge.nFrontVerticalNoFlip = asked.nFrontVerticalNoFlip;
    merge.IsCSInvert = asked.nDisableSideRecognize ? asked.nDoSideInvert : work.state.sheet.pattern.IsCSInvert;
}

// The front settles how the whole is turned. A side that stays alone has an angle of its own.
void ChooseAngles(const Side &work)
{
    CSMergeInfo &merge = work.state.merge;
    const int nAngleAsked = NearestRightAngle(work.settings.lOrientationAngle);
    if (!merge.nIsMergeMode) {
        merge.lOrientationAngle = nAngleAsked;
        return;
    }
    const MergeOptions &asked = *work.sheet.asked.merge;
    merge.nRotateAngle[CDC_REAR] = NearestRightAngle(asked.nRearRotateAngle);
    if (work.bFollowsFront)
        return;
    merge.nRotateAngle[CDC_FRONT] = NearestRightAngle(asked.nFrontRotateAngle);
    const bool bFrontUpsideDown = merge.IsCSInvert && merge.nIsVerticalMerge && !merge.nFrontVerticalNoFlip;
    const bool bHalfTurn = asked.nGetRotateAngle && bFrontUpsideDown;
    // Where bare sheets stay apart, the angle is meant for one side.
    merge.lOrientationAngle = ((work.sheet.bMergeOnlySheets ? 0 : nAngleAsked) + (bHalfTurn ? 180 : 0)) % 360;
}

void SettleMerge(const Side &work)
{
    work.state.merge.nIsMergeMode = IsToBeMerged(work);
    if (work.IsMerged())
        ArrangeSides(work);
    ChooseAngles(work);
}

// ---- The outline

CDCContSettings EngineSettingsOf(const Side &work)
{
    CDCContSettings settings = work.settings;
    settings.lOrientationAngle = 0; // both come in when the window is set anew
    settings.options.nDoCropWithinImage = false;
    settings.DoRoughCropForCS = AsksForBar(work.model.CSType);
    if (work.IsNotTopAligned()) {
        settings.DoUseBackgroundLum = true;
        // This drops the edges of what hardly differs from the backing. Sheets with a bar are told so, but marks are
        // not recognised without the film round them, and dark print would be cut off.
        settings.doGetBackgroundRegionEdge = AsksForBar(work.model.CSType);
    }
    return settings;
}

// Whether there is one.
bool FindOutline(Side &work)
{
    const CDCPageOptions &options = work.settings.options;
    const bool bRear = work.side.nIsRearSide;
    if (!options.DoCrop && !options.DoDeskew && !options.DoSwitchBackground) {
        cdcDeletePage(work.bank);
        work.bank.in.IsRearSide = bRear; // whose kept rows the read-out drops
        work.bank.front = {};
        return false;
    }
    // After a page that was passed through the engine begins a run by itself, which is not the caller's mistake.
    if (work.bank.info.side[bRear].nErrorFlag || work.bank.in.side[bRear].nNewDoc)
        QMCDCClearSideOrderFlag(bRear);
    QM_LOG(STEPS, "QMCropDeskewCont_2D\n");
    work.result = QMCropDeskewCont_2D(EngineSettingsOf(work), work.side, work.rows, work.resolution);
    QM_LOG(STEPS, "cdcsGetCSParameters\n");
    cdcsGetCSParameters(work.bank, bRear, work.state.merge);
    if (work.result.nMessage != MSG_SUCCESS)
        work.bank.info.side[bRear].dExtraMargin = 0;
    return work.result.nMessage == MSG_SUCCESS;
}

// ---- The sheet

// The front's findings stand. Only the small sheet, whose pattern shows from behind, is taken from the rear.
void CombineWithFront(const Side &work, const SheetPattern &rear)
{
    SheetInHand &sheet = work.state.sheet;
    SheetPattern &front = sheet.pattern;
    const int nWidth = work.bank.info.SampleWidth;
    const bool bSmall = rear.IsCarrierSheet == SHEET_TYPE_6;
    // A bar is not looked for on the rear, which then has the front's own points.
    const bool bMeasured =
        rear.IsCarrierSheet && !AsksForBar(rear.IsCarrierSheet) && !(bSmall && rear.CheckIsBlackSheet);
    if (front.IsCarrierSheet && bMeasured)
        sheet.nRearShiftX = (front.left.x + front.right.x + rear.left.x + rear.right.x - 2 * nWidth + 1) >> 1;
    if (AsksFor(work.model.CSType, SHEET_TYPE_6) && (bSmall || !rear.IsCarrierSheet)) {
        front.IsCarrierSheet = rear.IsCarrierSheet;
        front.left = {nWidth - rear.right.x + sheet.nRearShiftX, rear.right.y};
        front.right = {nWidth - rear.left.x + sheet.nRearShiftX, rear.left.y};
    }
}

Recognition Recognize(const Side &work)
{
    if (!work.sheet.asked.nCheckCarrierSheet)
        return {MSG_SUCCESS, {.left = {}, .right = {}, .CSPtnHeight = USUAL_PATTERN_HEIGHT}};
    const DocumentSize size = {double(work.result.nOutWidth) / work.resolution.nX,
                               double(work.result.nOutHeight) / work.resolution.nY};
    const Recognition found = RecognizeSheet(SampleOfSide(work.bank, work.sheet.nIsDuplex), work.model.CSType, size,
                                             work.state.sheet.pattern);
    if (found.nMessage < MSG_SUCCESS)
        return found;
    work.bank.info.nBorderPos[CDC_TOP].y = found.nTopY;
    if (work.IsRearOfDuplex()) {
        CombineWithFront(work, found.pattern);
    } else {
        work.state.sheet.pattern = found.pattern;
        work.state.sheet.pattern.CheckIsBlackSheet = false; // each side is to tell that for itself
    }
    return found;
}

// ---- The document

SheetCrop SheetCropOf(const Side &work, const SheetPattern &seen)
{
    const bool bSmall = seen.IsCarrierSheet == SHEET_TYPE_6;
    const bool bDarkBacking = work.bank.Backing().IsAtMost(LIGHTEST_BLACK_BACKING);
    return {.nIsDuplex = work.sheet.nIsDuplex,
            .dEdgeGap = Inches(work.side.lDetectSideRange),
            .nDoBlackBGPassCrop = work.model.DoBlackBGPassCrop,
            .nIsDarkBacking = bDarkBacking,
            .nIsA5Sheet = work.sheet.asked.nIsA5Sheet && !bSmall,
            .IsCarrierSheet = work.TypeOfSheet(),
            .nIsBlackSheet = bSmall && seen.CheckIsBlackSheet,
            .nIsNotTopAlignedDoc = work.IsNotTopAligned(),
            .left = work.state.sheet.pattern.left,
            .right = work.state.sheet.pattern.right,
            .nCSMirrorOffset = work.state.sheet.nRearShiftX,
            .CSPtnHeight = seen.CSPtnHeight,
            .bMerged = work.IsMerged()};
}

void MoveEndDown(CDCSideResults &outline, int nRows)
{
    outline.nLastImageBottomLeftPos += nRows;
    outline.nLastImageBottomPos += nRows;
}

// The side's next page must keep clear of the whole sheet, whose end moves down in `outline`.
int FindDocument(const Side &work, const SheetPattern &seen, CDCSideResults &outline)
{
    CDCInfo &info = work.bank.info;
    if (work.TypeOfSheet() == SHEET_NONE) {
        SamplePoint &left = info.nBorderPos[CDC_LEFT], &right = info.nBorderPos[CDC_RIGHT];
        left.x = std::min(left.x, info.nCSPosAfterBottom[CDC_LEFT].x);
        right.x = std::max(right.x, info.nCSPosAfterBottom[CDC_RIGHT].x);
        cdcKeepPrint(work.bank);
        MoveEndDown(outline, rd(double(info.fScaleY) * info.nOutForPrint[CDC_BOTTOM]));
        return MSG_SUCCESS;
    }
    QM_LOG(STEPS, "cdcsCSCropDeskew\n");
    const DocumentInSheet document = cdcsCSCropDeskew(work.bank, SheetCropOf(work, seen));
    const int nBelowPage = work.settings.IsPageMode ? 0 : rd(work.resolution.nY * document.dExtraLength);
    MoveEndDown(outline, nBelowPage + rd(work.resolution.nY * SHEET_END));
    return document.nMessage;
}

// The engine has given the rear the skew of the sheet. Where it is cut like its front, it needs that of the document.
void ShareSkewInSheet(const Side &work, const CDCSideResults &outline)
{
    double &dSkewAngle = work.bank.Results().dSkewAngle;
    if (work.bank.TakesAfterFront())
        dSkewAngle -= work.state.sheet.dSkewInSheet;
    else
        work.state.sheet.dSkewInSheet = dSkewAngle - outline.dSkewAngle;
}

// A window that is kept within the scan would lose a part of the margin, and nobody could tell which.
double MarginOf(const Side &work)
{
    return work.IsMerged() && !work.settings.options.DoSwitchBackground && !work.bWithinImage ? MERGE_MARGIN : 0;
}

int SetWindow(Side &work, const CDCSideResults &outline)
{
    CDCStateBank &bank = work.bank;
    const int nWidth = work.rows.nWidth, nHeight = work.rows.nHeight;
    QM_LOG(STEPS, "cdcsSetCSParameters\n");
    work.result.nRequestLines =
        cdcsSetCSParameters(bank, work.TypeOfSheet(), nWidth, nHeight, MarginOf(work)).nRequestHeight;
    cdcPrepareCardSearch(bank);
    QM_LOG(STEPS, "cdcGetCSOutputImageSize\n");
    const int nAngle = work.IsMerged() ? 0 : work.state.merge.lOrientationAngle;
    const int nMessage = cdcGetCSOutputImageSize(bank, nAngle, nWidth, nHeight, work.bWithinImage);
    LogEndOfSide();

    // The side's next page must know where the sheet has ended, not the document.
    CDCSideResults &results = bank.Results();
    results.dSkewAngle = outline.dSkewAngle;
    results.nLastImageBottomLeftPos = outline.nLastImageBottomLeftPos;
    results.nLastImageBottomPos = outline.nLastImageBottomPos;
    work.result.origin = cdcOriginInSource(bank);
    work.result.nOutWidth = bank.out.OutWidth;
    work.result.nOutHeight = bank.out.OutHeight;
    return nMessage;
}

// ---- A side of a merge

// The window without its margin. It has one only where it is cut round the document.
Box DocumentInWindow(const Side &work)
{
    const CDCOut &out = work.bank.out;
    const Box window = {0, 0, out.OutWidth, out.OutHeight};
    const int dx = tr(work.resolution.nX * MarginOf(work)), dy = tr(work.resolution.nY * MarginOf(work));
    const Box document = {dx, dy, out.OutWidth - dx, out.OutHeight - dy};
    const bool bRoundDocument = work.bank.info.DoCrop && !work.bank.Results().nErrorFlag;
    return bRoundDocument && document.Width() > 0 && document.Height() > 0 ? document : window;
}

// The whole margin would double the work, and a merge can use only some of it. But the colour of the paper, where it
// pads the image, is measured on all that is rendered.
Box PartToRender(const Side &work, const Box &document)
{
    const CDCOut &out = work.bank.out;
    const Box window = {0, 0, out.OutWidth, out.OutHeight};
    if (work.settings.padding.DoPadColor == PAD_WITH_PAPER)
        return window;
    Box part = document;
    const CSSideImage &front = work.state.holders[CDC_FRONT];
    if (work.state.merge.nIsVerticalMerge) {
        if (!front.IsReady() || front.shown.Width() > document.Width())
            part = {0, document.nTop, out.OutWidth, document.nBottom};
    } else if (!front.IsReady() || front.shown.Height() > document.Height()) {
        part.nBottom = out.OutHeight;
    }
    return part;
}

void NarrowWindow(CDCOut &out, const Box &part)
{
    out.CropPosX_Beg += part.nLeft;
    out.CropPosY_Beg += part.nTop;
    out.OutWidth = part.Width();
    out.OutHeight = part.Height();
    out.CropPosX_End = out.CropPosX_Beg + out.OutWidth;
    out.CropPosY_End = out.CropPosY_Beg + out.OutHeight;
}

int RenderIntoHolder(const Side &work)
{
    CDCStateBank &bank = work.bank;
    CSSideImage &holder = work.Holder();
    cdcsResetImageHolder(holder);
    const Box document = DocumentInWindow(work), part = PartToRender(work, document);
    NarrowWindow(bank.out, part);
    PageBuffer whole = MakePageRetry(part.Width(), part.Height(), work.rows.format);
    if (!whole)
        return cdcNoMemory(LOG_HERE, BytesOfPixels(part.Width(), work.rows.format) * part.Height());

    bank.info.DoErodeDarkBorder = 0; // that is done on the merged image, whose seam is no border
    QM_LOG(STEPS, "QMReadCDCImage_2D\n");
    const CDCImage image = QMReadCDCImage_2D(bank, work.rows, {}, whole);
    if (image.nMessage < MSG_SUCCESS)
        return image.nMessage;
    const bool bCard = image.nWidth != whole.nWidth || image.nHeight != whole.nHeight; // too small to have a margin
    holder.shown = bCard ? Box{0, 0, image.nWidth, image.nHeight} : document.Moved(-part.nLeft, -part.nTop);
    holder.padding = image.padding;
    holder.whole = Keep(std::move(whole));
    holder.whole.nWidth = image.nWidth;
    holder.whole.nHeight = image.nHeight;
    SaveDebugImage(1, holder.whole, work.resolution,
                   work.side.nIsRearSide ? "QMM2S_0002_pOutputSide.tif" : "QMM2S_0001_pOutputSide.tif");
    return MSG_SUCCESS;
}

int SizeMergedImage(Side &work)
{
    CDCSState &state = work.state;
    if (state.First().IsReady() && state.Second().IsReady() && !work.settings.options.DoSwitchBackground)
        EqualiseSides(state.First(), state.Second(), state.merge.nIsVerticalMerge);
    QM_LOG(STEPS, "cdcsGetCSSize\n");
    const int nMessage = cdcsGetCSSize(state.merge, state.First(), state.Second(), state.layout);
    work.result.origin = {};
    work.result.nOutWidth = state.layout.nWidth;
    work.result.nOutHeight = state.layout.nHeight;
    if (nMessage == CDCS_WAITFORREAR && work.side.nIsRearSide)
        return NoOutputImage({__FILE_NAME__, __LINE__, STEPS.szFunction});
    return nMessage;
}

// ---- The two ways of a side

int CropSide(Side &work)
{
    CDCSideResults outline = work.bank.Results();
    const Recognition found = Recognize(work);
    if (found.nMessage < MSG_SUCCESS)
        return found.nMessage;
    SettleMerge(work);
    if (const int nMessage = FindDocument(work, found.pattern, outline); nMessage < MSG_SUCCESS)
        return nMessage;
    ShareSkewInSheet(work, outline);
    const int nMessage = SetWindow(work, outline);
    return work.IsMerged() ? RenderIntoHolder(work) : nMessage;
}

int PassSideThrough(Side &work)
{
    work.state.nIsPassThrough = true;
    work.state.sheet = {};
    SettleMerge(work);
    LogEndOfSide();
    work.result.origin = {};
    work.result.nOutWidth = work.rows.nWidth;
    work.result.nOutHeight = work.rows.nHeight;
    if (!work.IsMerged())
        return work.result.nMessage;
    QM_LOG(STEPS, "cdcsSetCSImage_2D\n");
    const int nMessage = cdcsSetCSImage_2D(work.Holder(), work.rows);
    work.Holder().padding = {ColorOnPage(work.settings.padding.PaddedColor, work.rows.format)};
    return nMessage;
}

int Analyse(Side &work)
{
    if (const int nMessage = CheckSide(work); nMessage < MSG_SUCCESS)
        return nMessage;
    BeginSheet(work);
    NoteRequest(work);
    work.bWithinImage = cdcCropsWithinImage(work.settings, STEPS.szFunction);
    QM_LOG(STEPS, "cdcCheckSeries\n");
    const CDCModel model = cdcCheckSeries(work.settings.wVID, work.settings.wPID);
    QM_LOG(STEPS, "cdcCheckModelCS\n");
    work.model.CSType = work.sheet.CarrierSheetType;
    cdcCheckModelCS(model, work.model);

    const int nMessage = FindOutline(work) ? CropSide(work) : PassSideThrough(work);
    return nMessage >= MSG_SUCCESS && work.IsMerged() ? SizeMergedImage(work) : nMessage;
}
} // namespace

CDCContResult QMCarrierSheet_2D(const CDCSSettings &sheet, const CDCContSettings &settings,
                                const CDCContSideSettings &side, const SourceRows &rows, Resolution resolution)
{
    LogScope scope(LOG_ENGINE, LOG_HERE, MESSAGES);
    const InSheetBank selected;
    Side work{sheet, settings, side, rows, resolution};
    const int nMessage = scope.Out(Analyse(work));
    CDCContResult &result = work.result;
    result.nMessage = nMessage;
    if (settings.IsPageMode || work.bank.in.IsPageMode) // the engine takes fine pages whole, unasked
        result.nRequestLines = 0;
    if (nMessage < MSG_SUCCESS)
        return {nMessage, result.nBadPixels, result.fSkewedAngle, 0, {}};
    return result;
}

CDCImage QMReadCDCSImage_2D(const SourceRows &page, const SourceRows &following, const Page &output)
{
    LogScope scope(LOG_ENGINE, LOG_HERE, MESSAGES);
    const InSheetBank selected;
    CDCStateBank &bank = cdcEngine().carrierSheetBank;
    const CDCSState &state = TheState();
    if (state.merge.nIsMergeMode)
        return {scope.Out(WrongCallingSequence(LOG_HERE))};
    if (state.nIsPassThrough) {
        QM_LOG(LOG_INNER, "cdcResetCDCPage_2D\n");
        return {scope.Out(cdcResetCDCPage_2D(bank, page, output)),
                page.nWidth,
                page.nHeight,
                {ColorOnPage(state.merge.padding.PaddedColor, page.format)}};
    }
    if (bank.out.OutWidth < 1) // it has been read already
        return {scope.Out(NoOutputImage(LOG_HERE))};
    QM_LOG(LOG_INNER, "QMReadCDCImage_2D\n");
    const CDCImage image = QMReadCDCImage_2D(bank, page, following, output);
    scope.Out(image.nMessage);
    return image;
}
} // namespace carrier
