// Columns 0.4 inch apart are decoded from left to right, until one type has come twice in a row or four times in all.
// Only bars that run across the page are seen, and those at the foot of a sheet read backwards: a sheet whose top bars
// are lost can pass for the type with the mirrored pattern.
#include "color/DocumentThreshold.h"
#include "image/PageLog.h"
#include "marks/patch/Runs.h"
#include "marks/patch/Types.h"
#include "marks/PatchCode.h"

using namespace pcr;

namespace
{
// Of so many columns the last two are skipped when the second has an edge, and neither it nor the first a type.
constexpr int GROUP = 4;
constexpr int USUAL_THRESHOLD = 80, LOWEST_THRESHOLD = 65, HIGHEST_THRESHOLD = 136;

struct SampleLines {
    int nMargin, nSpacing, nCount;

    SampleLines(int nWidth, int nDpi) : nMargin(Pixels(0.6, nDpi)), nSpacing(Pixels(0.4, nDpi))
    {
        nCount = ((nWidth - 2 * nMargin) / nSpacing + GROUP - 1) / GROUP * GROUP;
        if (nCount * nSpacing + nMargin >= nWidth)
            nCount -= GROUP;
    }
    int X(int nLine) const { return (nLine * nSpacing + nSpacing / 2 + nMargin) & ~7; }
};

class Votes
{
  public:
    // Whether that decides it.
    bool Add(int nCode)
    {
        constexpr int ENOUGH = 4;
        return ++m_anCounts[nCode] == ENOUGH || std::exchange(m_nLast, nCode) == nCode;
    }

  private:
    int m_anCounts[(KODAK | BAR_BITS) + 1] = {};
    int m_nLast = 0;
};

const PatchType *DecideType(const ConstPage &page, const SampleLines &lines, int nYResolution, int nThreshold)
{
    Votes votes;
    for (int nFirst = 0; nFirst < lines.nCount; nFirst += GROUP) {
        bool bAnyType = false;
        for (int n = 0; n < GROUP; ++n) {
            const std::optional<RunList> runs =
                pcrGetLineProjectData(page, lines.X(nFirst + n), nYResolution, nThreshold);
            if (!runs)
                continue;
            const int nOneTwo = pcrCheckPatchCode(*runs);
            const PatchType *pType = FindType(&PatchType::nCode, nOneTwo ? nOneTwo : pcrCheckKodakPatchCode(*runs));
            if (pType && votes.Add(pType->nCode))
                return pType;
            bAnyType = bAnyType || pType;
            if (n == 1 && !bAnyType)
                break;
        }
    }
    return nullptr;
}

struct Reading {
    int nMessage;
    const PatchType *pType = nullptr;
};

Reading ReadPage(const ConstPage &page, Resolution resolution, const LogPlace &reader)
{
    if (!IsSupported(resolution, reader))
        return {MSG_NOTSUPPORT};
    const SampleLines lines(page.nWidth, resolution.nX);
    if (page.nWidth < resolution.nX || page.nHeight < resolution.nY || lines.nCount < 1)
        return {MSG_NOTHINGFOUND};
    int nThreshold = USUAL_THRESHOLD;
    if (page.format != Format::BW) {
        const DocumentThreshold measured = QMBGPAutoThreshold(page, resolution);
        if (measured.nMessage < MSG_SUCCESS)
            return {measured.nMessage};
        if (measured.bFound && measured.nThreshold >= LOWEST_THRESHOLD && measured.nThreshold <= HIGHEST_THRESHOLD) {
            nThreshold = measured.nThreshold;
            QM_LOG_FROM(LOG_VALUES, reader, "Set background threshold of QMPCRPatchCodeReader, BGThreshold=%d.\n",
                        nThreshold);
        }
    }
    return {MSG_SUCCESS, DecideType(page, lines, resolution.nY, nThreshold)};
}

Outcome QMPCRPatchCodeReader(const ConstPage &page, Resolution resolution)
{
    LogScope scope(LOG_INNER, LOG_HERE, MESSAGES);
    const auto [nMessage, pType] = ReadPage(page, resolution, LOG_HERE);
    if (scope.Out(nMessage) >= MSG_SUCCESS)
        QM_LOG(LOG_INNER, "Patch Code Type: 0x%02X\n", pType ? pType->nCode : 0);
    return pType ? Outcome{0, pType->lStatus} : OutcomeOfMessage(nMessage);
}
} // namespace

bool IsPatchType(std::int32_t lStatus)
{
    return FindType(&PatchType::lStatus, lStatus) != nullptr;
}

Outcome pcrPatchCodeReader(const ConstPage &page, Resolution resolution)
{
    LogEntryPage(LOG_STEP, page, resolution, LOG_HERE);
    if (page.format == Format::NONE)
        return LogEntryOutcome(UNSUPPORTED_SCAN_MODE, LOG_HERE);
    return LogEntryOutcome(page.IsEmpty() ? BAD_DATA : QMPCRPatchCodeReader(page, OrUsual(resolution)), LOG_HERE);
}
