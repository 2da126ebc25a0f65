// How the records of a bank are filled for a page, and emptied again.
#include "crop/engine/Records.h"

#include "crop/backing/Belief.h"

#include <cmath>
#include <cstdlib>
#include <utility>

namespace crop
{
namespace
{

constexpr double LEAST_GAP = 0.08; // between two sheets
// The limit in either direction; the sign is kept.
constexpr double LARGEST_COMPENSATION = 0.5;

// Narrows what the scan asks for to what the backing allows. SettingsThatApply reads the result,
// so this has to run first.
void SetBackingUse(CDCStateBank &bank, const CDCScanInfo &scan)
{
    const CDCBacking &backing = bank.Backing();
    // A backing with an odd end has no single level to compare with, so its level is not used. The
    // region edges below go by the wish of the scan and not by this narrowed value.
    bank.bg.nDoUseBackgroundLum = scan.DoUseBackgroundLum && !HasOddEnd(backing);
    bank.bg.nDoUseBackgroundChr = scan.DoUseBackgroundChr;
    // Paper that cannot be told from its backing has no region, and all its edges would be dropped.
    bank.bg.doGetBackgroundRegionEdge =
        scan.doGetBackgroundRegionEdge && backing.CanBeSwitched() && scan.DoUseBackgroundLum;
}

// Works on a copy, so the settings of the caller stay as they were given.
CDCPageSettings SettingsThatApply(const CDCStateBank &bank, const CDCScanInfo &scan)
{
    const CDCBacking &backing = bank.Backing();
    CDCPageSettings settings = scan.settings;
    // Settings that exclude each other are settled here: deskewing wins over cropping within the
    // image, and bad pixels that are not searched cannot be filled.
    settings.nDoCropWithinImage &= !settings.DoDeskew;
    settings.DoFillBadPixels &= !settings.DisableDetectBadPixels;
    // A region is needed only to switch the backing, and only where its level is in use and it can
    // be switched.
    settings.nDoGetROI = settings.DoSwitchBackground && bank.bg.nDoUseBackgroundLum && backing.CanBeSwitched();
    // The extra is added to whatever the user asked for, on each side alike.
    if (backing.LeavesDarkBorder()) {
        QM_LOG_AS(LOG_VALUES, "cdcSetScanInfo",
                  "In: Add dExtraCropDarkBorder=%f on borders according to backgroundVal=%d.\n",
                  scan.dExtraCropDarkBorder, backing.backgroundVal);
        for (double &dExtraCrop : settings.ExtraCrop)
            dExtraCrop += scan.dExtraCropDarkBorder;
    }
    // A compensation of -0.7 becomes -0.5. Exactly 0.5 also enters here, which logs the warning
    // but leaves the value as it is.
    if (std::abs(settings.dExtraCropCompensation) >= LARGEST_COMPENSATION) {
        QM_LOG_AS(LOG_API, "cdcSetScanInfo",
                  "Warning!! - ABS(pInfo->dExtraCropCompensation) > CDCExtraCroppingSize, set maximum default value. "
                  "abs()=%f\n",
                  LARGEST_COMPENSATION);
        settings.dExtraCropCompensation = std::copysign(LARGEST_COMPENSATION, settings.dExtraCropCompensation);
    }
    return settings;
}

// The last rows of the page before and those that followed it become the rows above this page.
int TakeOverKeptRows(CDCRun &run)
{
    // Both images are taken out of the run at once, so they cannot be used again for a later page.
    LastingPage last = std::exchange(run.topExImageNext, {}), following = std::exchange(run.topImageNext, {});
    // With only one of them there is nothing to join, and it is moved without a copy. With
    // neither, topExImage becomes empty.
    if (!last || !following) {
        run.topExImage = std::move(last ? last : following);
        return MSG_SUCCESS;
    }
    // Width and format are those of the first image, and the second is copied with the same width,
    // so both have to agree. With 40 and 100 rows the result has 140, and the second image starts
    // at row 40.
    PageBuffer joined = MakePageRetry(last.nWidth, last.nHeight + following.nHeight, last.format);
    // On failure both images are dropped on return, and the page goes without rows above it.
    if (!joined)
        return cdcNoMemory(LOG_HERE, last.Extent() + following.Extent());
    CopyPixels(last, joined.Region(0, 0, last.nWidth, last.nHeight));
    CopyPixels(following, joined.Region(0, last.nHeight, last.nWidth, following.nHeight));
    run.topExImage = Keep(std::move(joined));
    return MSG_SUCCESS;
}

void LogScanInfo(const CDCScanInfo &scan)
{
    const CDCPageSettings &given = scan.settings;
    QM_LOG_VALUES(LOG_VALUES, "cdcSetScanInfo", "In", LOGGED_FIELD(scan, IsRearSide), LOGGED_FIELD(given, AdaptiveMode),
                  LOGGED_FIELD(given, DoCrop), LOGGED_FIELD(given, nDoCropWithinImage), LOGGED_FIELD(given, DoDeskew),
                  LOGGED_FIELD(given, DoSwitchBackground), LOGGED_FIELD(given, DoKeepShadow),
                  LOGGED_FIELD(scan, IsPageMode), LOGGED_FIELD(scan, DoUseBackgroundLum),
                  LOGGED_FIELD(scan, DoUseBackgroundChr), LOGGED_FIELD(scan, doGetBackgroundRegionEdge),
                  LOGGED_FIELD(given, doDetectDocCutCorners), LOGGED_FIELD(given, dCutCornersShortSideLength),
                  LOGGED_FIELD(given, IsNoOutput), LOGGED_FIELD(given, DoCropReferFront),
                  LOGGED_FIELD(given, DoDeskewReferFront), LOGGED_FIELD(given, DisableDetectBadPixels),
                  LOGGED_FIELD(given, DoFillBadPixels), LOGGED_FIELD(given, DoFillCalibrationLine),
                  LOGGED_FIELD(given, DoErodeDarkBorder));
}

void LogScanLengths(const CDCScanInfo &scan, int nWidth)
{
    const CDCPageSettings &given = scan.settings;
    QM_LOG_VALUES(LOG_VALUES, "cdcSetScanInfo", "In", {"Width", nWidth}, {"XResolution", scan.resolution.nX},
                  {"YResolution", scan.resolution.nY}, LOGGED_FIELD(scan, SzEOPGap),
                  LOGGED_FIELD(scan, dExtraCropDarkBorder), {"ExtraCropT", given.ExtraCrop[CDC_TOP]},
                  {"ExtraCropB", given.ExtraCrop[CDC_BOTTOM]}, {"ExtraCropL", given.ExtraCrop[CDC_LEFT]},
                  {"ExtraCropR", given.ExtraCrop[CDC_RIGHT]}, LOGGED_FIELD(given, dExtraCropCompensationDocMax),
                  LOGGED_FIELD(given, dExtraCropCompensation), {"ShadowT", given.Shadow[CDC_TOP]},
                  {"ShadowB", given.Shadow[CDC_BOTTOM]}, {"ShadowL", given.Shadow[CDC_LEFT]},
                  {"ShadowR", given.Shadow[CDC_RIGHT]}, {"EdgeFillT", given.EdgeFill[CDC_TOP]},
                  {"EdgeFillB", given.EdgeFill[CDC_BOTTOM]}, {"EdgeFillL", given.EdgeFill[CDC_LEFT]},
                  {"EdgeFillR", given.EdgeFill[CDC_RIGHT]}, LOGGED_FIELD(given, DetectDocType),
                  LOGGED_FIELD(given, DetectDocLong), LOGGED_FIELD(given, DetectDocShort),
                  LOGGED_FIELD(given, DetectDocBorderL), LOGGED_FIELD(given, DetectDocBorderS));
}

void LogBackgroundInfo(bool IsRearSide, const CDCBacking &backing, int nLineSize, const CDCPadding &padding)
{
    QM_LOG_VALUES(LOG_VALUES, "cdcSetBackgroundInfo", "In", {"IsRearSide", IsRearSide},
                  {"DoDetectSide", backing.nDoDetectSide}, {"DoDetectHorizontal", backing.nDoDetectHorizontal},
                  LOGGED_FIELD(backing, IsLinePair), {"LineSize", nLineSize}, {"BackgroundVal", backing.backgroundVal},
                  LOGGED_FIELD(backing, BackgroundLumDiff), LOGGED_FIELD(backing, BackgroundLumVDiff),
                  LOGGED_FIELD(backing, backgroundWBCbStep), LOGGED_FIELD(backing, backgroundWBCrStep),
                  LOGGED_FIELD(backing, BackgroundChrDiff), {"BackgroundValL", backing.backgroundValL},
                  {"BackgroundValR", backing.backgroundValR}, LOGGED_FIELD(padding, DoPadColor),
                  {"PaddedColorR", padding.PaddedColor.byRed}, {"PaddedColorG", padding.PaddedColor.byGreen},
                  {"PaddedColorB", padding.PaddedColor.byBlue});
}

// False when there is no memory.
bool KeepLinePairs(CDCBacking &backing, const int *pnBgLine, int nLineSize)
{
    // One block holds the line twice. pBgLine owns it, and pBgComLine only points to its second
    // half, so it must not be freed or outlive the first.
    backing.pBgLine = Keep(MakeBufferRetry<int>(2 * std::uint64_t(nLineSize)));
    if (!backing.pBgLine)
        return false;
    // copy_n returns the end of what it wrote, which is where the second copy begins. Both copies
    // start out equal.
    backing.pBgComLine = std::copy_n(pnBgLine, nLineSize, backing.pBgLine.get());
    std::copy_n(pnBgLine, nLineSize, backing.pBgComLine);
    return true;
}
} // namespace

int cdcSetBackgroundInfo(CDCStateBank &bank, bool IsRearSide, CDCBacking measured, const int *pnBgLine, int nLineSize,
                         const CDCPadding &padding)
{
    // Logged before anything is corrected, so the log shows what the caller gave.
    LogBackgroundInfo(IsRearSide, measured, nLineSize, padding);
    // Worked out here from the backing itself, whatever the caller had set.
    measured.nDoDetectSideDiff = HasEvenEnds(measured);
    // Line pairs without a usable line are no failure: the backing is taken as a plain one.
    if (measured.IsLinePair && (!pnBgLine || nLineSize < 1)) {
        QM_LOG(LOG_API, "Warning!! - Use the wrong line pairs background info, pBgLine=%p, nLineSize=%d\n",
               static_cast<const void *>(pnBgLine), nLineSize);
        measured.IsLinePair = false;
    }
    // Returns before the bank is touched, so after a failure the former backing still stands.
    if (measured.IsLinePair && !KeepLinePairs(measured, pnBgLine, nLineSize)) {
        const int nMessage = cdcNoMemory(LOG_HERE, 2 * sizeof(int) * std::uint64_t(nLineSize));
        QM_LOG(LOG_VALUES, "Out=%d\n", nMessage);
        return nMessage;
    }
    bank.bg.side[IsRearSide] = std::move(measured);
    // The next cdcSetScanInfo for this side takes this flag and treats its page as the start of a
    // document.
    bank.in.side[IsRearSide].nNewDoc = true;
    cdcSetPaddingInfo(bank.bg, padding);
    // The colour found for a document belonged to the former backing, so it is forgotten. Like the
    // padding, it is shared by both sides.
    bank.bg.nHasDocBGColor = false;
    bank.bg.DocBGColor = {};
    QM_LOG(LOG_VALUES, "Out=%d\n", MSG_SUCCESS);
    return MSG_SUCCESS;
}

void cdcSetPaddingInfo(CDCBackgroundInfo &bg, const CDCPadding &padding)
{
    const LogScope scope(LOG_INNER, LOG_HERE);
    bg.padding = padding;
}

int cdcSetScanInfo(CDCStateBank &bank, const CDCScanInfo &scan)
{
    LogScope scope(LOG_INNER, LOG_HERE, MESSAGES);
    // Shows the settings as given; SettingsThatApply may change them afterwards.
    LogScanInfo(scan);
    LogScanLengths(scan, bank.in.side[scan.IsRearSide].nWidth);
    CDCIn &in = bank.in;
    // Has to come before the side is changed: it releases the rows above the page of the side that
    // in still names, which is that of the page before.
    cdcDeleteInputInfo(in);
    cdcDeleteCDCInfo(bank.info);

    // Backing(), Run() and Results() are called without a side, so the side is stored before their
    // first use.
    in.IsRearSide = scan.IsRearSide;
    in.IsPageMode = scan.IsPageMode;
    // Page mode has no gap between sheets. Otherwise the gap is at least 0.08: 0.05 becomes 0.08,
    // and 0.2 stays.
    in.SzEOPGap = scan.IsPageMode ? 0 : std::max(scan.SzEOPGap, LEAST_GAP);
    in.XResolution = scan.resolution.nX;
    in.YResolution = scan.resolution.nY;
    // The flag is read and cleared in one step, so only one page counts as the first of the
    // document.
    in.nIsNewDoc = std::exchange(bank.Run().nNewDoc, false);
    // Read before TakeOverKeptRows, which empties topImageNext.
    in.nTopNextLines = bank.Run().topImageNext.nHeight;
    SetBackingUse(bank, scan);
    // Assigns only the part of info that holds the settings. Samples and geometry stay empty until
    // the page is processed.
    static_cast<CDCPageSettings &>(bank.info) = SettingsThatApply(bank, scan);

    // A lack of memory is returned and also noted in nErrorFlag. By then all the settings are
    // already in place.
    const int nMessage = TakeOverKeptRows(bank.Run());
    bank.Results().dExtraMargin = 0;
    bank.Results().nErrorFlag = nMessage != MSG_SUCCESS;
    return scope.Out(nMessage);
}

// Puts one side back to its first state. The page that is being worked on is dropped as well,
// whichever side it belongs to.
void cdcResetInfo(CDCStateBank &bank, bool IsRearSide)
{
    cdcDeletePage(bank);
    bank.bg.nHasDocBGColor = false;
    bank.bg.DocBGColor = {};
    CDCBacking &backing = bank.bg.side[IsRearSide] = {};
    // An empty backing would have differences that no default has set, so both start from the
    // usual one.
    backing.BackgroundLumDiff = backing.BackgroundLumVDiff = CDCDefaultBacking().nDefaultBGLumDiff;

    bank.in.nIsNewDoc = true;
    bank.in.XResolution = bank.in.YResolution = 0;
    // Drops the rows kept for the next page too, so nothing of an earlier document can show above
    // it.
    bank.in.side[IsRearSide] = {};

    bank.info.side[IsRearSide] = {};
    QM_LOG(LOG_HELPERS, "cdcResetInfo: Out\n");
}

void cdcDeleteInputInfo(CDCIn &in)
{
    // The records calibration and columns hold bare pointers into these two blocks, so all four
    // are emptied together.
    in.pCalLLOI.reset();
    in.pPOI.reset();
    in.calibration = {};
    in.columns = {};
    in.nScannedHeight = in.nTopNextLines = in.nTopExLinesUsed = 0;
    // Only the rows above the current page go. Those kept for the next page stay in the run.
    in.side[in.IsRearSide].topExImage = {};
    QM_LOG(LOG_DETAIL, "cdcDeleteInputInfo: Out\n");
}

void cdcDeleteCDCInfo(CDCInfo &info)
{
    // Only these three parts are emptied. The results by side outlast the page, since the next one
    // needs the last skew and bottom edge; cdcResetInfo clears them.
    static_cast<CDCPageSettings &>(info) = {};
    static_cast<CDCSamples &>(info) = {};
    static_cast<CDCGeometry &>(info) = {};
    QM_LOG(LOG_DETAIL, "cdcDeleteCDCInfo: Out\n");
}

void cdcDeleteDocInfo(CDCDocInfo &doc)
{
    doc = {};
    QM_LOG(LOG_DETAIL, "cdcDeleteDocInfo: Out\n");
}

void cdcDeleteOutputInfo(CDCOut &out)
{
    out = {};
    QM_LOG(LOG_DETAIL, "cdcDeleteOutputInfo: Out\n");
}

// Releases all that belongs to one page. The backing, the padding and the colour of the document
// in bank.bg stay for the pages that follow.
void cdcDeletePage(CDCStateBank &bank)
{
    cdcDeleteInputInfo(bank.in);
    cdcDeleteCDCInfo(bank.info);
    cdcDeleteDocInfo(bank.doc);
    cdcDeleteOutputInfo(bank.out);
}
} // namespace crop
