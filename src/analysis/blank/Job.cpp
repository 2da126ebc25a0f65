#include "analysis/blank/Job.h"

#include "analysis/blank/Converters.h"
#include "image/DebugImage.h"

#include <cstdio>

namespace blank
{
namespace
{
constexpr struct {
    std::uint32_t unLevel;
    const char *szIndent, *szIn, *szOut;
} DEPTHS[] = {
    {LOG_METHOD, "   ", "=>", "<="},
    {LOG_TEST, "      ", "->", "<-"},
    {LOG_HELPER, "        ", "-->", "<--"},
};
} // namespace

int SampleByte(const ConstPage &page)
{
    return WithinItsLines(page).Extent() > 128 ? page.pPixels[128] : 0;
}

StepLog::StepLog(Depth depth, const LogPlace &place) : m_depth(depth), m_place(place)
{
    GetDebugTickCount(&m_unStart);
}

const char *StepLog::Indent() const
{
    return DEPTHS[m_depth].szIndent;
}

long StepLog::Milliseconds() const
{
    std::uint32_t unNow = m_unStart;
    GetDebugTickCount(&unNow);
    return unNow - m_unStart;
}

void StepLog::In() const
{
    WriteDebugLog(DEPTHS[m_depth].unLevel, "", Indent(), "%s[%s:%d] %s in\n", DEPTHS[m_depth].szIn, m_place.szFile,
                  m_place.nLine, Name());
}

void StepLog::Out(const char *szHow) const
{
    WriteDebugLog(DEPTHS[m_depth].unLevel, "", Indent(), "%s[%s:%d] %s out%s\n", DEPTHS[m_depth].szOut, m_place.szFile,
                  m_place.nLine, Name(), szHow);
    WriteDebugLog(LOG_SUMMARY, "", Indent(), "[%s:%d] Time= %ld ms \n", m_place.szFile, m_place.nLine, Milliseconds());
}

BlankVerdict StepLog::Out(BlankVerdict verdict, const char *szHow) const
{
    Out(verdict == LOW_MEMORY ? "(OutofMemory)" : verdict == BAD_MODE ? "(Mode Err)" : szHow);
    return verdict;
}

void Job::Dump(const char *szStep, const ConstPage &image) const
{
    if (!(DebugLevel & DEBUG_IMAGES))
        return;
    char szName[64];
    std::snprintf(szName, sizeof szName, "%s_%u.tif", szStep, unPageNumber);
    SaveDebugImage(0, image, {nDpi, nDpi}, szName);
}

void Job::KeepBlankPage(const char *szLoggedAs) const
{
    if (DebugLevel == 0)
        return;
    char szName[64];
    std::snprintf(szName, sizeof szName, "BPInput_blank_%u.tif", unPageNumber);
    if (page.Bits() != 32)
        ForceDebugImage(page, {nDpi, nDpi}, szName);
    else if (const PackedPage rgb = PackedWithoutPad(page))
        ForceDebugImage(rgb, {nDpi, nDpi}, szName);
    QM_LOG_AS(0, szLoggedAs, "out %s \n", szName);
}
} // namespace blank
