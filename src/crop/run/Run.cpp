// Counts the pages of the exports' run, and keeps the crop settings, which are read once in the life of the process.
#include "crop/run/Run.h"

#include "base/Lifetime.h"

namespace crop
{
namespace
{
struct Run {
    int nImageNum = 0;                        // of the last page
    PerSide<bool> bSeen = {};                 // the run has had a page of this side
    PerSide<const CDCStateBank *> banks = {}; // in which the side's last page was analysed
};

// Under platform::LOCK_CROP.
constinit Run run;
constinit std::optional<CropSettings> keptSettings; // for the model of the first page of the process

// A page number that is not above the last one begins a new run on both sides.
bool CountsOn(int nPage)
{
    return nPage > run.nImageNum;
}

// Of a page that has not entered yet. The engine may still begin a run for reasons of its own.
bool IsFirstOfSide(const PageInRun &place, const CDCStateBank &bank)
{
    const bool bSeen = CountsOn(place.nPage) && run.bSeen[place.bRearSide] && run.banks[place.bRearSide] == &bank;
    return place.Sheet() == 1 || !bSeen || !keptSettings || keptSettings->bEveryPageIsFirst || nQMInitializeCount <= 0;
}

void CountPage(int nPage)
{
    if (!CountsOn(nPage))
        run.bSeen = {};
    run.nImageNum = nPage;
    QM_LOG_AS(LOG_API, "INT_DeskewCropCont", "nImageNum=%d\n", run.nImageNum);
}
} // namespace

CDCRequest EnterRun(const CropRequest &request, const CDCStateBank &bank)
{
    const PageInRun &place = request.place;
    const bool bFirst = IsFirstOfSide(place, bank);
    CountPage(place.nPage);
    run.bSeen[place.bRearSide] = true;
    run.banks[place.bRearSide] = &bank;
    if (!keptSettings) {
        keptSettings = ReadCropSettings(request);
        m2sSetCarrierSheetType(true, keptSettings->unCarrierSheetType);
    }
    CropSettings &settings = *keptSettings;
    if ((request.unBackingType | settings.byBackgroundType) & BACKING_NONUNIFORM)
        // For the rest of the process: the backing belongs to the scanner.
        settings.bUseBackgroundLum = settings.bUseBackgroundChr = false;

    const CDCRequest asked = EngineRequestOf(request, settings, bFirst);
    TuneEngine(request, settings, asked.settings);
    return asked;
}

CropAnswer NoteAnalysis(const CropRequest &request, const CDCAnswer &answer)
{
    if (answer.outcome.Failed() || keptSettings->bEveryPageIsFirst)
        cdcClearSideOrderFlag(request.place.bRearSide);
    else
        cdcSetSideOrderFlag(request.place.bRearSide);
    const CDCContResult &found = answer.found;
    return {answer.outcome,      -found.fSkewedAngle, found.nBadPixels,
            found.nRequestLines, found.nOutWidth,     found.nOutHeight};
}

int CarriedLinesInBank(const ConstPage &page, const CropRequest &request, const CDCStateBank &bank)
{
    const bool bRearSide = request.place.bRearSide;
    const bool bJoins = !IsFirstOfSide(request.place, bank) &&
                        cdcContinuesRun(bank, bRearSide, page.nWidth, page.format, request.resolution);
    return bJoins ? CarriedLines(bRearSide) : 0;
}

const CropSettings &SettingsOfRun()
{
    return *keptSettings;
}

void ForgetCropSettings()
{
    keptSettings.reset();
}
} // namespace crop

using namespace crop;

CropAnswer AnalyseSheet(const ConstPage &page, const CropRequest &request)
{
    return AnalyseInRun(request, cdcEngine().normalBank,
                        [&](const CDCRequest &asked) { return cdcCropDeskewCont(page, request.resolution, asked); });
}

int CarriedLines(bool bRearSide)
{
    const CDCStateBank *pBank = run.banks[bRearSide];
    return pBank ? pBank->in.side[bRearSide].topImageNext.nHeight : 0;
}

int CarriedLinesAbove(const ConstPage &page, const CropRequest &request)
{
    return CarriedLinesInBank(page, request, cdcEngine().normalBank);
}

void ResetCropRuns()
{
    QMCDCSetCSMode(false); // a fault may have left the other bank selected
    cdcResetCDC();
    cdcEngine().carrierSheetBank = {};
    run = {};
}
