// The driver of the analysis: decides whether a page begins a run or goes on with one, and takes it through the steps
// from its rows to the window that the read-out will render.
#include "crop/engine/Analysis.h"

#include "crop/borders/Borders.h"
#include "crop/borders/Slant.h"
#include "crop/cleanup/Cleanup.h"
#include "crop/engine/Steps.h"
#include "crop/output/Output.h"
#include "crop/samples/NextPageRows.h"

namespace crop
{
namespace
{
constexpr double LONGEST_CARD = 4.2; // inches, with its pouch

double Inches(int lLength)
{
    return double(lLength) / CDC_RESOLUTION_UNIT;
}

// These are the options before tuning; BeginPage hands them to cdcCheckModel. Filling bad pixels
// needs their detection, so one setting drives both fields, once inverted. A side range below the
// usual one is raised to it.
CDCTunedOptions OptionsAsGiven(const CDCContSettings &settings, const CDCContSideSettings &side)
{
    return {.IsPageMode = settings.IsPageMode,
            .DoUseBackgroundLum = settings.DoUseBackgroundLum,
            .DoUseBackgroundChr = settings.DoUseBackgroundChr,
            .DisableDetectBadPixels = !settings.options.DoFillBadPixels,
            .DoFillBadPixels = settings.options.DoFillBadPixels,
            .DoDetectCornerTop = !settings.DisableCropWithCornersT,
            .DoDetectCornerBottom = !settings.DisableCropWithCornersB,
            .DetectSideRange = std::max(Inches(side.lDetectSideRange), CDC_USUAL_SIDE_RANGE)};
}

// Whether this is a rear whose front was not the page analysed last. It is then cut and turned by its own edges.
bool LacksFront(const CDCStateBank &bank, const CDCContSideSettings &side)
{
    // The sheet number is recorded by QMCropDeskewCont_2D, after a front that gave a window and
    // had pairing switched on. After other pages it is empty.
    return side.nIsRearSide && bank.front.nSheet != side.nSheet;
}

// Mixes the caller's settings with the tuned options of the page, so it has to run after
// cdcCheckModel.
CDCPageSettings PageSettingsOf(const CDCStateBank &bank, const CDCPage &page)
{
    const CDCContSettings &given = page.settings;
    CDCPageSettings settings{given.options};
    settings.nDoCropWithinImage = cdcCropsWithinImage(given, DRIVER);
    // A rear without its front has nothing to refer to, so the option is dropped for this page.
    settings.DoCropReferFront &= !LacksFront(bank, page.side);
    settings.DisableDetectBadPixels = page.options.DisableDetectBadPixels;
    settings.DoFillBadPixels = page.options.DoFillBadPixels;
    // Eroding a dark border is left on only when the page is both cropped and deskewed.
    if (!settings.DoCrop || !settings.DoDeskew)
        settings.DoErodeDarkBorder = 0;
    if (!settings.doDetectDocCutCorners)
        settings.dCutCornersShortSideLength = 0;
    for (const CDCBorder border : CDC_BORDERS) {
        // A shadow length of 0 is passed on as a flag of its own, beside the length in inches.
        settings.nNoShadow[border] = page.side.lShadow[border] == 0;
        settings.Shadow[border] = Inches(page.side.lShadow[border]);
        settings.ExtraCrop[border] = Inches(given.lExtraCrop[border]);
        // The fill is kept between 0.02 and 0.5 inch, so a setting of 0 still gives 0.02.
        settings.EdgeFill[border] = std::clamp(Inches(given.lEdgeFill[border]), 0.02, 0.5);
    }
    settings.dExtraCropCompensationDocMax = Inches(given.lExtraCropCompensationDocMax);
    settings.dExtraCropCompensation = Inches(given.lExtraCropCompensation);
    return settings;
}

// The page mode and the use of the backing come from the tuned options, while the gap, the dark
// border and the region edges come straight from the settings.
CDCScanInfo ScanInfoOf(const CDCStateBank &bank, const CDCPage &page)
{
    return {.settings = PageSettingsOf(bank, page),
            .IsRearSide = page.side.nIsRearSide,
            .IsPageMode = page.options.IsPageMode,
            .DoUseBackgroundLum = page.options.DoUseBackgroundLum,
            .DoUseBackgroundChr = page.options.DoUseBackgroundChr,
            .doGetBackgroundRegionEdge = page.settings.doGetBackgroundRegionEdge,
            .resolution = page.resolution,
            .SzEOPGap = Inches(page.settings.lEOPGap),
            .dExtraCropDarkBorder = Inches(page.settings.lExtraCropDarkBorder)};
}

// ---- The run

// It has not begun, or its last page has failed.
bool IsRunOver(const CDCStateBank &bank, bool IsRearSide)
{
    return bank.in.side[IsRearSide].nNewDoc || bank.info.side[IsRearSide].nErrorFlag;
}

// Goes on with the run of this side or starts a new one. A new one starts when the caller says so,
// when the last page of the side failed, or when cdcContinuesRun finds a page of another kind.
int JoinRun(CDCStateBank &bank, CDCPage &page)
{
    const bool IsRearSide = page.side.nIsRearSide;
    const bool bBegins = page.settings.nIsFirstDoc || IsRunOver(bank, IsRearSide);
    // Refused before cdcStartRun is called, so the run in the bank is left as it was.
    if (bBegins && cdcEngine().side[IsRearSide].nSideOrderFlag) {
        QM_LOG_AS(LOG_API, DRIVER, "Error!! Wrong calling procedure.\n");
        return CDC_WRONGORDER;
    }
    const bool bJoins =
        !bBegins && cdcContinuesRun(bank, IsRearSide, page.rows.nWidth, page.rows.format, page.resolution);
    return bJoins ? MSG_SUCCESS : cdcStartRun(bank, page);
}

// Tunes the options to the backing, and fills the records.
int BeginPage(CDCStateBank &bank, CDCPage &page)
{
    CDCBacking &backing = bank.bg.side[page.side.nIsRearSide];
    // Has to come before ScanInfoOf, which reads the options that are tuned here.
    cdcCheckModel(page.tuning, page.resolution, backing, page.options);
    cdcEngine().finder = FinderBackingOf(backing);
    // What the front left behind is kept only for the rear of the same sheet. Fronts and single
    // rears begin with an empty record, so that they do not take over values from another sheet.
    if (!page.side.nIsRearSide || LacksFront(bank, page.side))
        bank.front = {};
    if (const int nMessage = cdcSetScanInfo(bank, ScanInfoOf(bank, page)); nMessage != MSG_SUCCESS)
        return nMessage;
    cdcSetPaddingInfo(bank.bg, page.settings.padding);
    bank.in.nScannedHeight = page.ScannedRows().nHeight;
    QM_LOG_AS(LOG_INNER, DRIVER, "pCDCIn->nScannedHeight=%d\n", bank.in.nScannedHeight);
    return cdcSetTopExImageNext(bank.in, page.ScannedRows());
}

// ---- The document

int FindBorders(CDCStateBank &bank, const CDCPage &page, CDCContResult &result)
{
    QM_LOG_AS(LOG_INNER, DRIVER, "cdcPreprocessing\n");
    // Messages below MSG_SUCCESS are failures. Those above it are not, but they end the search for
    // borders here unless the two sides are paired.
    const int nMessage = cdcPreprocessing(bank, page, &result.nBadPixels);
    // Two sides that belong together are both cropped, however little one of them shows.
    const bool bPaired = bank.info.DoCropReferFront && bank.info.DoDeskewReferFront;
    if (nMessage < MSG_SUCCESS || (nMessage != MSG_SUCCESS && !bPaired))
        return nMessage;
    const GeometryResult geometry =
        cdcCropDeskew(bank, {page.rows.nWidth, page.area.nBottom, page.options.DoDetectCornerTop,
                             page.options.DoDetectCornerBottom, cdcEngine().nCDCUseCSBank});
    // No further lines are asked for in page mode.
    result.nRequestLines = bank.in.IsPageMode ? 0 : geometry.RequestHeightLast;
    return geometry.nMessage;
}

// The outline of a carrier sheet, whose borders are searched on in samples.
void CutAtOutline(CDCInfo &info)
{
    // Turns positions in samples into pixels, counted from the junction row. With a scale of 4, a
    // border at y = 130 and the junction at 30 give 400.
    for (const CDCBorder border : CDC_BORDERS) {
        const SamplePoint point = info.nBorderPos[border];
        info.nCutPos[border] = {rd(float(point.x) * info.fScaleX),
                                rd(float(point.y - info.nJunctionRow) * info.fScaleY)};
    }
}

int SetWindow(CDCStateBank &bank, const CDCPage &page, CDCContResult &result)
{
    // A carrier sheet is cut at its outline, and the search for a card is left out. The front
    // keeps separate output sizes for outline and document, so that a rear shares the one of its
    // own kind.
    const bool bOutline = cdcEngine().nCDCUseCSBank;
    if (bOutline)
        CutAtOutline(bank.info);
    else
        cdcPrepareCardSearch(bank);
    const int nMessage =
        cdcGetOutputImageSize(bank, page.settings.lOrientationAngle, page.rows.nWidth, page.rows.nHeight);
    ShareOutputSize(bank, bOutline ? bank.front.outline.output : bank.front.document.output);

    result.origin = cdcOriginInSource(bank);
    result.nOutWidth = bank.out.OutWidth;
    result.nOutHeight = bank.out.OutHeight;
    return nMessage;
}

// Checks the page, fills in its tuning, options and scan area, and then takes it through the
// steps. A negative message ends the chain, while a positive one lets it go on. The message of a
// step that did not fail is replaced by that of the next.
int Analyse(CDCStateBank &bank, CDCPage &page, CDCContResult &result)
{
    const CDCContSettings &settings = page.settings;
    if (page.rows.IsEmpty())
        return cdcWrongParameters(LOG_HERE);
    // The lower of the two resolutions decides, as they may differ.
    if (page.rows.PixelBytes() < 1 || std::min(page.resolution.nX, page.resolution.nY) < CDC_LEAST_RESOLUTION)
        return cdcWrongParameters(LOG_HERE, MSG_NOTSUPPORT);
    QM_LOG_AS(LOG_INNER, DRIVER, "cdcCheckSeries\n");
    page.tuning = {.model = cdcCheckSeries(settings.wVID, settings.wPID),
                   .nDisableUseBackground = page.side.nDisableUseBackground,
                   .DoRoughCrop = settings.DoRoughCrop,
                   .DoRoughCropForCS = settings.DoRoughCropForCS,
                   .IsRearSide = page.side.nIsRearSide};
    page.options = OptionsAsGiven(settings, page.side);
    // Padding is looked for in page mode alone, and not on a dummy image. Otherwise the area spans
    // all rows.
    const bool bMayBePadded = settings.IsPageMode && !page.side.nIsDummyImage;
    page.area = bMayBePadded ? cdcDetectScanArea(page.rows, page.resolution,
                                                 settings.options.defaultBacking.DefaultBackgroundColor)
                             : ScanArea{0, page.rows.nHeight};
    // The size is judged by the scanned rows, without the padding, so the scan area must be known
    // by now.
    if (cdcCheckPageSize(page.ScannedRows(), page.resolution) == MSG_NOTSUPPORT)
        return cdcWrongParameters(LOG_HERE, MSG_NOTSUPPORT);

    int nMessage = JoinRun(bank, page);
    if (nMessage >= MSG_SUCCESS)
        nMessage = BeginPage(bank, page);
    if (nMessage >= MSG_SUCCESS)
        nMessage = FindBorders(bank, page, result);
    return nMessage >= MSG_SUCCESS ? SetWindow(bank, page, result) : nMessage;
}
} // namespace

// The kept rows and the lines of the backing fit only pages like those of the run.
bool cdcContinuesRun(const CDCStateBank &bank, bool IsRearSide, int nWidth, Format format, Resolution resolution)
{
    // A run whose backing has not been sought yet is not continued either. If just one value
    // differs, such as 300 dots after 200, JoinRun starts afresh.
    const CDCRun &run = bank.in.side[IsRearSide];
    return !IsRunOver(bank, IsRearSide) && run.bBackingSought && run.nWidth == nWidth && run.format == format &&
           run.resolution.nX == resolution.nX && run.resolution.nY == resolution.nY;
}

// Cropping within the image applies only to pages that are cropped but not deskewed. Recognition
// of the card overrules it, with a warning under the name of the calling entry.
bool cdcCropsWithinImage(const CDCContSettings &settings, const char *szEntry)
{
    const CDCPageOptions &options = settings.options;
    if (!options.nDoCropWithinImage || !options.DoCrop || options.DoDeskew)
        return false;
    const bool bCard = options.DetectDocType & CDCLFS_TaiwanID;
    if (bCard)
        QM_LOG_AS(LOG_API, szEntry,
                  "Warning!! Disable DoCropWithinImage mode because of Taiwan ID card recognition.\n");
    return !bCard;
}

void cdcPrepareCardSearch(CDCStateBank &bank)
{
    CDCInfo &info = bank.info;
    const PerBorder<CDCPoint> &points = info.nCutPos;
    // The longer side of the cut in inches, each direction by its own resolution. At 300 dots,
    // 1020 x 640 pixels give 3.4 inches, which may be a card; 1500 pixels give 5.0, which is too
    // long.
    const double dLength = std::max(double(points[CDC_RIGHT].x - points[CDC_LEFT].x) / bank.in.XResolution,
                                    double(points[CDC_BOTTOM].y - points[CDC_TOP].y) / bank.in.YResolution);
    const bool bWithBorder = info.DetectDocType == CDCLFS_TaiwanIDwBorder;
    if (info.DetectDocType != CDCLFS_TaiwanID && !bWithBorder)
        return;
    if (dLength < LONGEST_CARD) {
        // A wider margin that is already set stays.
        bank.Results().dExtraMargin = std::max(bank.Results().dExtraMargin, bWithBorder ? 0.1 : 0.04);
        return;
    }
    // Too long for a card, so the document type is cleared and the page goes on as an ordinary
    // one.
    info.DetectDocType = 0;
    QM_LOG(LOG_INNER, "Disable %s mode. dCroppedImageLength=%f\n",
           bWithBorder ? "CDCLFS_TaiwanIDwBorder" : "CDCLFS_TaiwanID", dLength);
}

// Turns the corner of the crop window back by the skew angle into the source. Sine has a value for
// each direction because the resolutions may differ. With 0.8 for dCos and 0.6 for both sines, the
// corner (100, 50) becomes (50, 100); without skew it stays where it is.
CDCPoint cdcOriginInSource(const CDCStateBank &bank)
{
    const int x = bank.out.CropPosX_Beg, y = bank.out.CropPosY_Beg;
    const PixelSlant slant(bank.Results().dSkewAngle, bank.in.Resolutions());
    return {rd(slant.dCos * x - slant.dSinX * y), rd(slant.dCos * y + slant.dSinY * x)};
}

// Takes one page through the analysis and returns its window. The bank carries the run and the
// front from call to call, so the pages of a run must come in order, and a rear directly after its
// front if it is to refer to it.
CDCContResult QMCropDeskewCont_2D(const CDCContSettings &settings, const CDCContSideSettings &side,
                                  const SourceRows &rows, Resolution resolution)
{
    LogScope scope(LOG_ENGINE, LOG_HERE, MESSAGES);
    CDCStateBank &bank = cdcEngine().Bank();
    cdcDeletePage(bank);
    CDCPage page{settings, side, rows, resolution};
    CDCContResult result;
    result.nMessage = Analyse(bank, page, result);

    const bool bPaired = settings.options.DoCropReferFront || settings.options.DoDeskewReferFront;
    // Must not come before Analyse, where LacksFront still compares this number with the sheet of
    // a rear. Clearing it here lets a front serve just the page that follows it.
    bank.front.nSheet.reset();
    if (bPaired && !side.nIsRearSide && result.nOutWidth > 0)
        bank.front.nSheet = side.nSheet;
    CDCSideResults &results = bank.info.side[side.nIsRearSide];
    // Without a window the result falls back to the whole source, with its origin at zero and no
    // lines requested, so the caller still gets a usable size beside the error.
    if (result.nOutWidth < 1 || result.nOutHeight < 1) {
        // An error that Analyse has already reported is kept, as it says more than the missing
        // output.
        if (result.nMessage >= MSG_SUCCESS) {
            QM_LOG(LOG_API, "Error!! No output image.\n");
            result.nMessage = CDC_NOOUTPUT;
        }
        cdcDeletePage(bank);
        // Makes IsRunOver true for this side, so its next page starts a new run.
        results.nErrorFlag = true;
        result.nRequestLines = 0;
        result.origin = {};
        result.nOutWidth = rows.nWidth;
        result.nOutHeight = rows.nHeight;
    }
    result.fSkewedAngle = float(results.dSkewAngle);
    scope.Out(result.nMessage);
    return result;
}
} // namespace crop
