// The one record of the module, and its resets.
#include "carrier/sides/State.h"

#include "carrier/CarrierSheet.h"

namespace carrier
{
namespace
{
// Never destroyed: threads may still be at work while the process ends.
constinit union Lasting {
    // The union's empty destructor leaves this member alone, and constinit has it ready before any
    // dynamic initialiser runs.
    CDCSState state = {};
    ~Lasting() {}
} lasting;
} // namespace

CDCSState &TheState()
{
    return lasting.state;
}

void QMResetCDCS()
{
    // The mode decides which bank the engine works in, so it is set before the reset. A caller
    // that goes on with a sheet must select the bank again afterwards, as BeginSheet does.
    QMCDCSetCSMode(true);
    QMResetCDC();
    TheState() = {};
}

void cdcsResetImageHolder(CSSideImage &holder)
{
    holder = {};
}

int cdcsSetCSImage_2D(CSSideImage &holder, const SourceRows &rows)
{
    LogScope scope(LOG_INNER, LOG_HERE, MESSAGES);
    // Emptying comes before the checks, so a failure below cannot leave the image of an earlier
    // sheet behind as if it were ready.
    cdcsResetImageHolder(holder);
    if (rows.IsEmpty())
        return scope.Out(NoOutputImage(LOG_HERE));
    holder.whole = Keep(MakePageRetry(rows.nWidth, rows.nHeight, rows.format));
    if (!holder.whole)
        return scope.Out(cdcNoMemory(LOG_HERE, std::uint64_t(rows.RowBytes()) * rows.nHeight));
    CopyRows(rows, holder.whole);
    holder.shown = {0, 0, rows.nWidth, rows.nHeight};
    QM_LOG(LOG_VALUES, "Out: pInImage->nIsReady=%d\n", holder.IsReady());
    return MSG_SUCCESS;
}

void cdcsGetCSParameters(const CDCStateBank &bank, bool nIsRearSide, CSMergeInfo &merge)
{
    const CDCBacking &backing = bank.bg.side[nIsRearSide];
    // Without a measured backing the level is cleared, so that one from an earlier side does not
    // linger.
    merge.backingLevel[nIsRearSide] = backing.nDoGetBackground ? std::optional(backing.backgroundVal) : std::nullopt;
}
} // namespace carrier

using namespace carrier;

int m2sIsCarrierSheet()
{
    // This is the type and not a yes or no, although the log calls it IsSheet. A side that was
    // passed through has cleared it.
    const int nType = TheState().sheet.pattern.IsCarrierSheet;
    QM_LOG(LOG_STEP, ": IsSheet=%d\n", nType);
    return nType;
}

bool IsSideOfMergedImage()
{
    return TheState().merge.nIsMergeMode;
}

void m2sResetM2S()
{
    const LogScope scope(LOG_COM, LOG_HERE);
    QMResetCDCS();
    QMCDCClearLFSBgValues();
    cdcClearOneShotModes();
}
