// Forms without their ruled lines.
#include "api/ExportFrame.h"
#include "image/DebugImage.h"
#include "image/wt/WTDump.h"
#include "lines/FormLines.h"

#include <array>
#include <atomic>
#include <cstdio>

namespace
{
// In these log lines the number of the source line stands behind "[FLR]".
constexpr LogForm MARKED = {LOG_API, nullptr, LogHead::NONE, "[FLR]"};
constexpr LogForm PLAIN = {LOG_PLAIN, nullptr, LogHead::NONE, "[FLR]"};

// LogEnd recognises this outcome by its lResult alone.
constexpr Outcome ILLEGAL_REQUEST = {ERR_ENGINE, SS_ILLEGALDATA};

// The number in the names of the dumps. It starts anew after five seconds without a page.
std::atomic<unsigned> qmCurrentPage{0};

// The value comes from the atomic operation itself and is kept by the caller, so IN and OUT of one
// page bear the same number even if another thread counts on meanwhile.
unsigned CountPage()
{
    const unsigned unPage = WTDebugIntervalElapsed() ? qmCurrentPage = 1 : ++qmCurrentPage;
    QM_LOG(PLAIN, "(%d):nDebugLevel= %d  qmCurrentPage=%u\n", __LINE__, int(DebugLevel), unPage);
    return unPage;
}

// Page 7 gives "FLR_0007_IN.tif". A number of ten digits with "OUT" takes 23 bytes with the
// closing zero, so 32 are enough. The array is returned by value; data() of such a temporary holds
// until the end of the full expression it stands in.
std::array<char, 32> NameOfDump(unsigned unPage, const char *szKind)
{
    std::array<char, 32> name;
    std::snprintf(name.data(), name.size(), "FLR_%04u_%s.tif", unPage, szKind);
    return name;
}

// The first page of a run clears away the dumps of the run before.
void DumpSource(const ConstPage &page, const NIDATA &ni, unsigned unPage)
{
    // For each kind the names are tried from 1 upwards, and the loop ends at the first one for
    // which DeleteDebugFile gives false.
    if ((DebugLevel & DEBUG_IMAGES) && unPage == 1)
        for (const char *szKind : {"IN", "OUT"})
            for (unsigned unOld = 1; DeleteDebugFile(NameOfDump(unOld, szKind).data());)
                ++unOld;
    SaveDebugImage(0, page, ResolutionOf(ni), NameOfDump(unPage, "IN").data());
}

// __LINE__ is part of the text: lines added or removed above a message change the number it shows
// in the log.
void LogRequest(const std::uint8_t *pSrc, const NIDATA &ni)
{
    QM_LOG(PLAIN, " (%d): pSrc = 0x%p\n", __LINE__, static_cast<const void *>(pSrc));
    QM_LOG(PLAIN, " (%d): InWidth = %d\n", __LINE__, ni.InImage.Pixel);
    QM_LOG(PLAIN, " (%d): InHeight = %d\n", __LINE__, ni.InImage.Line);
    QM_LOG(PLAIN, " (%d): InBytesPerLine = %d\n", __LINE__, ni.InImage.BytesPerLine);
    QM_LOG(PLAIN, " (%d): Resolution = %d\n", __LINE__, ni.InImage.XRes);
    QM_LOG(PLAIN, " (%d): LineTypeBeRemoved = %d(1:form, 2:hor, 3:ver)\n", __LINE__, ni.OutImage.LineTypeBeRemoved);
    QM_LOG(PLAIN, " (%d): LinePixelLengthIn300dpi = %d\n", __LINE__, ni.OutImage.LinePixelLengthIn300dpi);
}

void LogResult(const void *pResult, const NIDATA &ni)
{
    QM_LOG(PLAIN, " (%d): pDes = 0x%p\n", __LINE__, pResult);
    QM_LOG(PLAIN, " (%d): OutWidth = %d\n", __LINE__, ni.OutImage.ImageWidth);
    QM_LOG(PLAIN, " (%d): OutHeight = %d\n", __LINE__, ni.OutImage.ImageHeight);
    QM_LOG(PLAIN, " (%d): OutBytesPerLine = %d\n", __LINE__, ni.OutImage.BW.BytesPerLine);
}

// 0 for no known type.
std::uint8_t RemoveModeOf(int nLineType)
{
    switch (nLineType) {
    case FORMLINES_ALL:
        // The modes are bits, so both kinds of line can be asked for at once.
        return REMOVE_HORIZONTAL_LINES | REMOVE_VERTICAL_LINES;
    case FORMLINES_HORIZONTAL:
        return REMOVE_HORIZONTAL_LINES;
    case FORMLINES_VERTICAL:
        return REMOVE_VERTICAL_LINES;
    default:
        // RemoveLines refuses the request when it gets this 0.
        return 0;
    }
}

Outcome RemoveLines(const std::uint8_t *pSrc, std::uint8_t **pDes, NIDATA &ni)
{
    // Counted before any check, so a refused page uses up a number too.
    const unsigned unPage = CountPage();
    if (ni.InImage.ScanMode != BWIMAGE)
        return BAD_BITS;
    NIDATA bw = ni; // the scan mode alone says what the page is
    bw.InImage.BitsPerPixel = 1;
    const std::uint32_t unBytesPerLine = ni.InImage.BytesPerLine;
    // A line must hold all pixels of the page, and its length must fit the 16 bits of the result's
    // BytesPerLine: 70000 would arrive there as 4464.
    const bool bLinesFit =
        unBytesPerLine >= BytesOfPixels(ni.InImage.Pixel, Format::BW) && unBytesPerLine <= UINT16_MAX;
    // With a bad line length no page is formed from the record, so there is no dump. The request
    // is still logged below before it is refused.
    if (bLinesFit)
        DumpSource(SourcePage(pSrc, bw), ni, unPage);
    LogRequest(pSrc, ni);
    const FormLinesRequest request = {ni.InImage.XRes, RemoveModeOf(ni.OutImage.LineTypeBeRemoved),
                                      ni.OutImage.LinePixelLengthIn300dpi};
    // A length of -1 is let through to FLRmain; anything smaller is refused.
    if (!bLinesFit || request.byRemoveMode == 0 || request.sLinePixelLengthIn300dpi < -1)
        return ILLEGAL_REQUEST;

    ni.OutImage.BW.BytesPerLine = std::uint16_t(unBytesPerLine);
    ConstPage page = SourcePage(pSrc, bw);
    const int nResult = FLRmain(page, pDes, request);
    // The size is taken from page as it stands after FLRmain. It is written and logged before
    // nResult is looked at, so the record has it after a failure too.
    WriteResultSize(ni, page.nWidth, page.nHeight);
    // pDes has not been checked in this function, hence the test before it is dereferenced.
    page.pPixels = pDes ? *pDes : nullptr;
    LogResult(page.pPixels, ni);
    // Just the lack of memory keeps a code of its own; the other failures of FLRmain all become
    // ILLEGAL_REQUEST.
    if (nResult != WT_SUCCESS)
        return nResult == WT_LOWMEMORY ? NO_MEMORY : ILLEGAL_REQUEST;
    SaveDebugImage(0, page, ResolutionOf(ni), NameOfDump(unPage, "OUT").data());
    return SUCCESS;
}

// The order of the tests decides the text. A missing source comes before the codes, and bBadBits
// is passed separately because lResult no longer carries the status that belongs to an Outcome.
void LogEnd(std::int32_t lResult, bool bHasSource, bool bBadBits)
{
    if (lResult == 0)
        QM_LOG(MARKED, " (%d): Success: OUT  <=== \n", __LINE__);
    else if (!bHasSource)
        QM_LOG(PLAIN, " (%d): SS_ILLEGALINPUTBUFFER: OUT  <=== \n", __LINE__);
    else if (bBadBits)
        QM_LOG(MARKED, " (%d): SS_BITSUNSUPPORTED: OUT  <=== \n", __LINE__);
    else if (lResult == ILLEGAL_REQUEST.lResult)
        QM_LOG(PLAIN, " (%d): SS_ILLEGALDATA: OUT  <=== \n", __LINE__);
    else if (lResult == ERR_LOWMEMORY)
        QM_LOG(MARKED, " (%d): SS_LOWMEMORY: OUT  <=== \n", __LINE__);
    else
        QM_LOG(MARKED, " (%d): Other ERROR: %d OUT  <=== \n", __LINE__, lResult);
}
} // namespace

int32_t FormLinesRemoval(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *, int32_t *pStatus)
{
    QM_LOG(MARKED, " (%d): IN  ===> \n", __LINE__);
    Outcome outcome; // the body's, where it comes to its end
    const std::int32_t lResult =
        ExportFrame::Run({LOG_HERE, pSrc, pNi, pStatus, {.bSourceFirst = true}},
                         [&](ExportFrame &frame) { return outcome = RemoveLines(pSrc, pDes, frame.ni); });
    // If the frame refuses the call or a fault ends the body, outcome still has its initial value,
    // and the text then follows from lResult and pSrc.
    LogEnd(lResult, pSrc != nullptr, outcome == BAD_BITS);
    return lResult;
}
