#include "api/ExportFrame.h"

#include "base/DebugImage.h"
#include "base/Log.h"
#include "base/Memory.h"

#include <algorithm>
#include <string>

namespace
{
constexpr std::uint8_t SCAN_MODE_CODE = 0x7F;

std::uint64_t BytesOfPixels(std::uint64_t unPixels, std::uint32_t unBitsPerPixel)
{
    return (unPixels * unBitsPerPixel + 7) / 8;
}

// The page counter's last four digits take the place of "XXXX".
std::string DumpName(const char *szName, unsigned unPage)
{
    std::string name(szName);
    const std::size_t nDigits = name.find("XXXX");
    for (std::size_t i = 4; nDigits != std::string::npos && i-- > 0; unPage /= 10)
        name[nDigits + i] = char('0' + unPage % 10);
    return name;
}
} // namespace

std::uint64_t StrideOfRegion(const NIDATA &ni)
{
    return std::max<std::uint64_t>(ni.InImage.BytesPerLine, BytesOfPixels(ni.InImage.Pixel, ni.InImage.BitsPerPixel));
}

std::uint64_t BytesOfLines(std::uint64_t unLines, std::uint32_t unBytesPerLine, std::uint64_t unLastLine)
{
    std::uint64_t unBytes = 0;
    if (unLines > 0 && (__builtin_mul_overflow(unLines - 1, std::uint64_t(unBytesPerLine), &unBytes) ||
                        __builtin_add_overflow(unBytes, unLastLine, &unBytes)))
        return UINT64_MAX;
    return unBytes;
}

std::uint64_t BytesUpToRegionEnd(const NIDATA &ni)
{
    const std::uint64_t unPixels = std::uint64_t(ni.InImage.x) + ni.InImage.Pixel;
    return BytesOfLines(std::uint64_t(ni.InImage.y) + ni.InImage.Line, ni.InImage.BytesPerLine,
                        BytesOfPixels(unPixels, ni.InImage.BitsPerPixel));
}

const std::uint8_t *StartOfRegion(const std::uint8_t *pSrc, const NIDATA &ni)
{
    return pSrc + ni.InImage.y * StrideOfRegion(ni) + std::uint32_t(ni.InImage.x) * ni.InImage.BitsPerPixel / 8;
}

std::int32_t ChannelSequenceOf(const NIDATA &ni)
{
    switch (ni.InImage.ScanMode & SCAN_MODE_CODE) {
    case COLORIMAGE:
        return 1;
    case COLORIMAGE_RGBX:
        return 2;
    case COLORIMAGE_XRGB:
        return 5;
    default:
        return 0;
    }
}

ExportFrame::ExportFrame(const char *szExport, std::int32_t *pStatus) : m_szExport(szExport), m_pStatus(pStatus)
{
    QM_LOG_AS(LOG_API, m_szExport, "In\n");
}

bool ExportFrame::Refuse(std::int32_t lRefusal, std::int32_t lReason)
{
    lResult = lRefusal;
    lStatus = lReason;
    return false;
}

bool ExportFrame::Probe(const void *pSrc, const NIDATA *pNi)
{
    if (!pNi)
        return true;
    const std::uint64_t unSize = std::min<std::uint64_t>(BytesUpToRegionEnd(*pNi), UINT32_MAX);
    lResult = MemoryAllocationTest(const_cast<void *>(pSrc), 1, std::uint32_t(unSize), &lStatus);
    return !Failed();
}

bool ExportFrame::HasRecord(const NIDATA *pNi)
{
    if (pNi)
        return true;
    QM_LOG_AS(LOG_API, m_szExport, "Error!!Bad value: pNi=%p\n", static_cast<const void *>(pNi));
    return Refuse(ERR_BADVALUE, SS_BADRECORD);
}

void ExportFrame::LogRecord(const NIDATA &ni) const
{
    const NIINIMAGE &in = ni.InImage;
    const NIOUTIMAGE &out = ni.OutImage;
    QM_LOG_AS(LOG_API, m_szExport, "In: pNi->Model=%.*s\n", int(sizeof ni.Model), ni.Model); // its zero may be missing
    QM_LOG_AS(LOG_API, m_szExport, "In: pNi->InImage.ScanType=%d, pNi->InImage.ScanMode=0x%02X\n", in.ScanType,
              in.ScanMode);
    QM_LOG_AS(LOG_API, m_szExport,
              "In: pNi->InImage.CurPages=%d, pNi->InImage.BackgroundColor=%d, pNi->InImage.BackgroundType=0x%02X\n",
              in.CurPages, in.BackgroundColor, in.BackgroundType);
    QM_LOG_AS(LOG_API, m_szExport,
              "In: pNi->InImage.x=%d, pNi->InImage.y=%d, pNi->InImage.Pixel=%d, pNi->InImage.Line=%d\n", in.x, in.y,
              in.Pixel, in.Line);
    QM_LOG_AS(LOG_API, m_szExport,
              "In: pNi->InImage.BitsPerPixel=%d, pNi->InImage.BytesPerLine=%d, pNi->InImage.XRes=%d, "
              "pNi->InImage.YRes=%d\n",
              in.BitsPerPixel, in.BytesPerLine, in.XRes, in.YRes);
    QM_LOG_AS(LOG_API, m_szExport, "In: pNi->OutImage.OutMode=0x%04X\n", out.OutMode);
    if (in.BitsPerPixel == 1)
        QM_LOG_AS(LOG_API, m_szExport, "In: pNi->OutImage.BW.BackgroundColor=%d\n", out.BW.BackgroundColor);
    else if (in.BitsPerPixel == 8)
        QM_LOG_AS(LOG_API, m_szExport, "In: pNi->OutImage.Gray.BackgroundColor=%d\n", out.Gray.BackgroundColor);
    else
        QM_LOG_AS(LOG_API, m_szExport,
                  "In: pNi->OutImage.Color.BackgroundColorR=%d, pNi->OutImage.Color.BackgroundColorG=%d, "
                  "pNi->OutImage.Color.BackgroundColorB=%d\n",
                  out.Color.BackgroundColorR, out.Color.BackgroundColorG, out.Color.BackgroundColorB);
}

template <class Save> bool ExportFrame::Dump(const char *szName, const NIDATA &ni, Save save)
{
    if (!(DebugLevel & DEBUG_IMAGES))
        return true;
    const std::string name = DumpName(szName, ni.InImage.CurPages);
    const std::string where = std::string(m_szExport) + ":QMSAVEMDBG_IMG";
    return Run(
        where.c_str(), [&] { save(name.c_str()); }, ERR_ILLEGALINPUTBUFFER, SS_ILLEGALINPUTBUFFER);
}

bool ExportFrame::DumpSource(const char *szName, const std::uint8_t *pSrc, const NIDATA &ni)
{
    return Dump(szName, ni, [&](const char *szFile) {
        const NIINIMAGE &in = ni.InImage;
        SaveDebugImage(0, pSrc, std::int32_t(in.x + in.Pixel), std::int32_t(in.y + in.Line),
                       std::int32_t(in.BytesPerLine), in.ScanMode & SCAN_MODE_CODE, in.XRes, in.YRes, szFile);
    });
}

void ExportFrame::LogResult(const NIDATA &ni, const void *pResult) const
{
    QM_LOG_AS(LOG_API, m_szExport, "Out: OutImage.ImageWidth=%d, OutImage.ImageHeight=%d\n", ni.OutImage.ImageWidth,
              ni.OutImage.ImageHeight);
    QM_LOG_AS(LOG_API, m_szExport, "Out: *pDes=%p\n", pResult);
}

bool ExportFrame::DumpResult(const char *szName, const std::uint8_t *pResult, std::uint8_t byMode, const NIDATA &ni)
{
    if (Failed() || !pResult)
        return true;
    return Dump(szName, ni, [&](const char *szFile) {
        const std::uint32_t unBits = byMode == BWIMAGE ? 1 : byMode == GRAYIMAGE ? 8 : byMode == COLORIMAGE ? 24 : 32;
        const std::uint32_t unWidth = ni.OutImage.ImageWidth;
        SaveDebugImage(0, pResult, std::int32_t(unWidth), std::int32_t(ni.OutImage.ImageHeight),
                       std::int32_t(BytesOfPixels(unWidth, unBits)), byMode, ni.InImage.XRes, ni.InImage.YRes, szFile);
    });
}

bool ExportFrame::Fail(const platform::Fault &fault, const char *szWhere, std::int32_t lFaultResult,
                       std::int32_t lFaultStatus)
{
    ReportException(m_szExport, szWhere);
    const bool bNoMemory = fault.unCode == platform::FAULT_OUT_OF_MEMORY;
    if (lResult >= 0)
        lResult = bNoMemory ? ERR_LOWMEMORY : lFaultResult;
    if (lStatus >= 0)
        lStatus = bNoMemory ? SS_LOWMEMORY : lFaultStatus;
    return false;
}

std::int32_t ExportFrame::Out() const
{
    if (m_pStatus)
        platform::RunTrapped([this] { *m_pStatus = lStatus; }); // the caller's pointer may be anything
    QM_LOG_AS(LOG_API, m_szExport, "Out: Msg=%d, Status=%d\n", lResult, lStatus);
    return lResult;
}
