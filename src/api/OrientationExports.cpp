// The exports that tell which way the print of a page stands.
#include "api/OrientationExports.h"

#include "analysis/orientation/Orientation.h"
#include "api/ExportFrame.h"
#include "image/DebugImage.h"
#include "image/Destination.h"
#include "image/scale/Rotate.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstring>

namespace
{
constexpr struct {
    std::int32_t lCode, lStatus;
} STATUS_OF_ANGLES[] = {
    {0, SS_ORIENTATION0},
    {ANGLE_90, SS_ORIENTATION90},
    {ANGLE_180, SS_ORIENTATION180},
    {ANGLE_270, SS_ORIENTATION270},
};

std::int32_t StatusOfAngle(std::int32_t lCode)
{
    for (const auto &row : STATUS_OF_ANGLES)
        if (row.lCode == lCode)
            return row.lStatus;
    return SS_NOTHINGFOUND;
}

constexpr char IN_CRASH_LOG[] = "AutoOrientation"; // both exports
constexpr char SOURCE_DUMP[] = "", RESULT_DUMP[] = "_Out";

std::array<char, 32> NameOfDump(unsigned unPage, const char *szKind)
{
    std::array<char, 32> name;
    std::snprintf(name.data(), name.size(), "AutoOri%04u%s.tif", unPage, szKind);
    return name;
}

void Dump(const ConstPage &page, const NIDATA &ni, const char *szKind)
{
    if (DebugLevel & DEBUG_IMAGES)
        SaveDebugImage(0, page, ResolutionOf(ni), NameOfDump(ni.InImage.CurPages, szKind).data());
}

// The first page of a run clears away the dumps of the run before.
void DumpSource(const ConstPage &page, const NIDATA &ni)
{
    if ((DebugLevel & DEBUG_IMAGES) && ni.InImage.CurPages == 1)
        for (const char *szKind : {SOURCE_DUMP, RESULT_DUMP})
            for (unsigned unPage = 1; DeleteDebugFile(NameOfDump(unPage, szKind).data());)
                ++unPage;
    Dump(page, ni, SOURCE_DUMP);
}

// lThreshold leaves out the last pixels of a line where they fill no byte: such lines are shorter than the width.
ConstPage PageAsGiven(const std::uint8_t *pSrc, const NIDATA &ni)
{
    const std::uint32_t unWidth = ni.InImage.Pixel, unBytes = ni.InImage.BytesPerLine;
    NIDATA stored = ni;
    if (ni.InImage.BitsPerPixel == 1 && unBytes > 0 && unBytes == unWidth / 8)
        stored.InImage.Pixel = 8 * unBytes;
    ConstPage page = SourcePage(pSrc, stored);
    page.nWidth = int(unWidth);
    return page;
}

// A copy of a page whose lines are a byte short of its width. Each line is completed with the first byte of the next,
// and the last one with white.
PageBuffer WithWholeLines(const ConstPage &page)
{
    PageBuffer whole = MakePage(page.nWidth, page.nHeight, page.format);
    for (int y = 0; y < page.nHeight && whole; ++y)
        *std::copy_n(page.Row(y), page.nBytesPerLine, whole.Row(y)) = y + 1 < page.nHeight ? *page.Row(y + 1) : 0xFF;
    return whole;
}

DetectedAngle AskEngine(decltype(DetectAngle) &detect, const ConstPage &page, const NIDATA &ni)
{
    if (page.nBytesPerLine < page.RowBytes() && !page.IsEmpty()) {
        const PageBuffer whole = WithWholeLines(page);
        return whole ? AskEngine(detect, whole, ni) : DetectedAngle{ENGINE_WITHOUT_MEMORY};
    }
    DumpSource(page, ni);
    OrientationRequest request = OrientationRequestOf(ni, AngleType::RIGHT_ANGLES);
    request.szInCrashLog = IN_CRASH_LOG;
    return detect(page, request);
}

bool TurnPage(const ConstPage &page, std::uint32_t unAngle, std::uint8_t **pDes, NIDATA &ni)
{
    QM_LOG_AT(LOG_PLAIN, "Auto Orientation Rotate Image Start.\n");
    Page turned{nullptr, page.nWidth, page.nHeight, page.nBytesPerLine, page.format};
    if (!page.IsEmpty() && RotateImageRightAngle(page, pDes, unAngle, &turned) != 0)
        return false;
    WriteResultSize(ni, unAngle == 0 ? page.nWidth : turned.nWidth, turned.nHeight); // short lines keep their width
    if (turned.format == Format::BW)
        ni.OutImage.BW.BytesPerLine = turned.nBytesPerLine;
    QM_LOG_AT(LOG_PLAIN, "Auto Orientation Rotate Image End.\n");
    Dump(turned, ni, RESULT_DUMP);
    return true;
}

Outcome CheckAndOrient(const std::uint8_t *pSrc, std::uint8_t **pDes, NIDATA &ni)
{
    if (!pSrc)
        return NO_BUFFER;
    if (!HasOrientationEngine())
        return NO_ORIENTATION_ENGINE;
    if (FormatOfSource(ni) == Format::NONE) {
        QM_LOG_AT(LOG_API, "Error! Wrong input value of bitsPerPixel: %d\n", ni.InImage.BitsPerPixel);
        return UNKNOWN_PIXELS;
    }
    return INT_AutoOrientation(PageAsGiven(pSrc, ni), pDes, ni);
}

// The scan mode says what the pixels are, whatever the depth in the record is.
Outcome TellAngle(const std::uint8_t *pSrc, std::uint8_t **pDes, NIDATA ni)
{
    if (!pSrc || !pDes)
        return NO_BUFFER;
    if (!*pDes) {
        QM_LOG_AT(LOG_PLAIN, "DetectAngle allocate memory.\n");
        Buffer<std::uint8_t> block = MakeBuffer<std::uint8_t>(sizeof(std::int32_t));
        if (!block) {
            QM_LOG_AT(LOG_PLAIN, "Allocate memory fail!\n");
            return NO_MEMORY;
        }
        ReplaceDestination(pDes, std::move(block));
    }
    std::memset(*pDes, 0, sizeof(std::int32_t));

    const Format format = FormatOfMode(ni.InImage.ScanMode);
    if (format == Format::NONE || ni.InImage.ScanMode != ScanModeOf(ni)) {
        QM_LOG_AT(LOG_API, "Error! Wrong input value of ColorMode: %d\n", ni.InImage.ScanMode);
        return UNKNOWN_PIXELS;
    }
    ni.InImage.BitsPerPixel = std::uint8_t(LayoutOf(format).nBits);
    const DetectedAngle angle = AskEngine(AODetectAngleOnly, PageAsGiven(pSrc, ni), ni);
    if (angle.outcome.Failed())
        return angle.outcome;
    std::memcpy(*pDes, &angle.lCode, sizeof angle.lCode);
    return {0, StatusOfAngle(angle.lCode)};
}
} // namespace

Outcome INT_AutoOrientation(const ConstPage &page, std::uint8_t **pDes, NIDATA &ni)
{
    // With ROTATE_BY_PRINT the page is not turned: only the status is wanted.
    const bool bTurn = ni.OutImage.Rotate != ROTATE_BY_PRINT;
    if (bTurn && !pDes)
        return NO_BUFFER;
    const DetectedAngle angle = AskEngine(DetectAngle, page, ni);
    if (angle.outcome.Failed())
        return angle.outcome;
    const std::int32_t lStatus = StatusOfAngle(angle.lCode);
    if (bTurn && !TurnPage(page, lStatus == SS_NOTHINGFOUND ? 0 : angle.lCode, pDes, ni))
        return NO_MEMORY;
    return {0, lStatus};
}

int32_t AutoOrientation(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *, int32_t *pStatus)
{
    QM_LOG_AT(LOG_PLAIN, "AutoOrientation() start.\n");
    const std::int32_t lResult = ExportFrame::Run(
        {LOG_HERE, pSrc, pNi, pStatus}, [&](ExportFrame &frame) { return CheckAndOrient(pSrc, pDes, frame.ni); });
    QM_LOG_AT(LOG_PLAIN, "AutoOrientation() end.\n");
    return lResult;
}

int32_t AutoOrientationOnlyDetectAngle(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *, int32_t *pStatus)
{
    QM_LOG_AT(LOG_PLAIN, "AutoOrientationOnlyDetectAngle() start.\n");
    const std::int32_t lResult = ExportFrame::Run({LOG_HERE, pSrc, pNi, pStatus, {.szInCrashLog = IN_CRASH_LOG}},
                                                  [&](ExportFrame &frame) { return TellAngle(pSrc, pDes, frame.ni); });
    QM_LOG_AT(LOG_PLAIN, "AutoOrientationOnlyDetectAngle() end.\n");
    return lResult;
}
