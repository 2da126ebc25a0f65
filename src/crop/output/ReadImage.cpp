// The read-out as the library's caller sees it: checks, the caller's buffer, a fixed size, result and status.
#include "crop/output/ReadImage.h"

#include "base/EngineLog.h"
#include "base/MemoryWatch.h"
#include "base/Threads.h"
#include "crop/engine/State.h"
#include "crop/output/Render.h"

#include <cstring>

namespace crop
{
namespace
{

bool IsGrayOrColor(Format format)
{
    return LayoutOf(format).nBits >= 8;
}

// A failed CheckRequest, rendering or hand-over ends here. A null page, an unknown output format,
// or no memory for the row tables or the canvas returns without this reset.
CropReadAnswer FailAndReset(Outcome outcome)
{
    QM_LOG_AS(LOG_STEP, "cdcReadImage", "Reset CDC function.\n");
    QMResetCDC();
    return {outcome};
}

Outcome CheckRequest(const CropReadRequest &request, std::uint8_t **pDes)
{
    // The output size stands for a page that waits to be read. It is back at 0 once the rendering
    // has succeeded, so a second read of the same page stops here with BAD_DATA.
    if (cdcEngine().nCDCOutWidth < 1 || cdcEngine().nCDCOutHeight < 1)
        return BAD_DATA;
    if (const Outcome checked = cdcCheckReadRequest(request, pDes, "cdcReadImage"); checked.Failed())
        return checked;
    return request.IsRearSide == cdcEngine().Bank().in.IsRearSide ? SUCCESS : OutcomeOfCrop(CDC_WRONGORDER);
}

CropReadAnswer cdcReadImage_2D(const CropReadRequest &request, const RowsToRead &rows, std::uint8_t **pDes)
{
    CDCEngine &engine = cdcEngine();
    CallersImage result(request, pDes);
    if (const Outcome made = result.MakeCanvas(engine.nCDCOutWidth, engine.nCDCOutHeight, MayShrink(engine.Bank()));
        made.Failed())
        return {made};

    const MemoryWatch memory;
    const CDCImage image = QMReadCDCImage_2D(engine.Bank(), rows.page, rows.following, result.Canvas());
    if (image.nMessage < MSG_SUCCESS)
        return FailAndReset(OutcomeOfCrop(image.nMessage));
    if (memory.RanOut())
        return FailAndReset(NO_MEMORY);
    // Cleared before the hand-over, so the page counts as read even if that fails.
    engine.nCDCOutWidth = engine.nCDCOutHeight = 0;
    const CropReadAnswer answer = result.HandOver(image);
    return answer.outcome.Failed() ? FailAndReset(answer.outcome) : answer;
}

CropReadAnswer ReadPages(const CropReadRequest &request, std::uint8_t **pDes)
{
    // The height has to be tested here, since cdcCheckReadRequest leaves it out.
    if (!request.page || request.page.nHeight < 1 || request.page.nBytesPerLine < 1) {
        cdcWrongParameters(LOG_HERE);
        return {NO_RECORD};
    }
    if (const Outcome checked = CheckRequest(request, pDes); checked.Failed()) {
        cdcWrongParameters(LOG_HERE);
        return FailAndReset(checked);
    }
    if (!IsOutputFormatKnown(request))
        return {UNSUPPORTED_SCAN_MODE};
    const RowsToRead rows = MakeRowsToRead(request, "Wrong bottom image");
    return rows.bMade ? cdcReadImage_2D(request, rows, pDes) : CropReadAnswer{NO_MEMORY};
}

} // namespace

// pDes has to be tested before a CallersImage is made, because its constructor already reads
// *pDes.
Outcome cdcCheckReadRequest(const CropReadRequest &request, std::uint8_t **pDes, const char *szEntry)
{
    const ConstPage &page = request.page;
    if (!pDes)
        return NO_RECORD;
    if (!IsGrayOrColor(page.format))
        return UNSUPPORTED_SCAN_MODE;
    // A row may be longer than its pixels but not shorter: 100 pixels of 24 bits need at least 300
    // bytes per line.
    if (page.nWidth < 1 || request.resolution.nX < 1 || request.resolution.nY < 1 ||
        page.nBytesPerLine < BytesOfPixels(page.nWidth, page.format))
        return BAD_DATA;
    if (request.nDoFixedSizeCrop && (request.nFixedWidth < 1 || request.nFixedHeight < 1)) {
        QM_LOG_AS(LOG_API, szEntry,
                  "Error!! Wrong parameters. nDoFixedSizeCrop=%d, plDstWidth[0]=%d, plDstHeight[0]=%d\n", 1,
                  request.nFixedWidth, request.nFixedHeight);
        return BAD_DATA;
    }
    return SUCCESS;
}

// A gray output for a colour page passes here; CheckPages turns it down in the engine, unless
// IsNoOutput is set.
bool IsOutputFormatKnown(const CropReadRequest &request)
{
    return request.page.IsColor() ? IsGrayOrColor(request.format) : request.format == Format::GRAY;
}

void cdcLogReadRequest(const CropReadRequest &request, const char *szEntry)
{
    const ConstPage &page = request.page;
    QM_LOG_VALUES(LOG_STEP, szEntry, "In", {"lSrcBitsPerPixel", page.Bits()},
                  {"lSrcChannelSeq", LayoutOf(page.format).nSequence},
                  {"lDstChannelSeq", LayoutOf(request.format).nSequence}, {"lSrcWidth", page.nWidth},
                  {"lSrcHeight", page.nHeight}, {"lSrcHeightReq", request.following.nHeight},
                  {"lSrcBytesPerLine", page.nBytesPerLine}, {"lXResolution", request.resolution.nX},
                  {"lYResolution", request.resolution.nY}, LOGGED_FIELD(request, nDoFixedSizeCrop));
    if (request.nDoFixedSizeCrop)
        QM_LOG_AS(LOG_STEP, szEntry, "In: FixedSizeCrop: nDoFixedSizeCrop=%d, plDstWidth[0]=%d, plDstHeight[0]=%d\n", 1,
                  request.nFixedWidth, request.nFixedHeight);
}

void cdcLogReadAnswer(const CropReadAnswer &answer, const char *szEntry)
{
    QM_LOG_VALUES(LOG_STEP, szEntry, "Out", {"*plDetectedDocType", answer.nDetectedDocType},
                  {"*plDstWidth", answer.nWidth}, {"*plDstHeight", answer.nHeight},
                  {"*plStatus", answer.outcome.lStatus});
}

RowsToRead MakeRowsToRead(const CropReadRequest &request, const char *szWarning)
{
    const bool bFollowed = request.following && request.following.nHeight >= 1;
    // A count of 40 without a buffer warns, while no buffer with a count of 0 is the plain case of
    // no following rows and stays silent.
    if (!bFollowed && (request.following || request.following.nHeight >= 1))
        QM_LOG(LOG_API, "Warning!! %s, set null image.\n", szWarning);
    RowsToRead rows = {MakeRowTable(request.page), bFollowed ? MakeRowTable(request.following) : RowTable()};
    rows.bMade = rows.page && (!bFollowed || rows.following);
    if (!rows.bMade)
        cdcNoMemory(LOG_HERE, (rows.page ? request.following : request.page).nHeight * sizeof(void *));
    return rows;
}

bool MayShrink(const CDCStateBank &bank)
{
    return bank.info.SeeksCard() || bank.Results().dExtraMargin > 0;
}

// With a fixed size, the destination gets that size and the window is rendered aside: a fixed 1000
// x 1400 and a window of 1200 x 1500 need both pages. If the caller gave the memory and the result
// may shrink, only the page aside is made, and the destination waits for HandOver. Otherwise the
// destination itself is the canvas.
Outcome CallersImage::MakeCanvas(int nWidth, int nHeight, bool bMayShrink)
{
    const bool bFixed = m_request.nDoFixedSizeCrop;
    m_bSizeLater = !bFixed && m_bGiven && bMayShrink; // the caller's memory may end with the result
    // Without a fixed size this returns on success too. m_aside then stays empty, which tells
    // Canvas and HandOver that the destination was rendered into.
    if (!m_bSizeLater)
        if (const Outcome made = m_destination.Make(bFixed ? m_request.nFixedWidth : nWidth,
                                                    bFixed ? m_request.nFixedHeight : nHeight, m_request.format);
            made.Failed() || !bFixed)
            return made;
    m_aside = MakePageRetry(nWidth, nHeight, m_request.format);
    if (!m_aside)
        cdcNoMemory(LOG_HERE, BytesOfPixels(nWidth, m_request.format) * nHeight);
    return m_aside ? SUCCESS : NO_MEMORY;
}

CropReadAnswer CallersImage::HandOver(const CDCImage &image)
{
    Page &page = m_destination.page;
    // The destination now gets exactly the size of the result, so LayIntoFixedSize has nothing to
    // pad or cut and only copies.
    if (m_bSizeLater)
        if (const Outcome made = m_destination.Make(image.nWidth, image.nHeight, m_request.format); made.Failed())
            return {made};
    if (m_aside)
        LayIntoFixedSize(m_aside.Region(0, 0, image.nWidth, image.nHeight), page, image.padding);
    else
        page = CloseUpRows(page, image.nWidth, image.nHeight);
    m_destination.HandOver();
    return {SUCCESS, page.nWidth, page.nHeight, image.nDetectedDocType};
}

// A page 800 wide in an output of 1000 starts at column 100, with 100 columns of padding on each
// side. One 1200 wide loses 100 columns on each side. If the difference is odd, the right side
// gets the extra column. Height is cut or padded only at the bottom.
void LayIntoFixedSize(const ConstPage &page, const Page &output, const RenderedPadding &padding)
{
    const int nWidth = std::min(page.nWidth, output.nWidth), nHeight = std::min(page.nHeight, output.nHeight);
    const int xFirst = (output.nWidth - nWidth) / 2;
    CopyPixels(page.Region((page.nWidth - nWidth) / 2, 0, nWidth, nHeight), output.Region(xFirst, 0, nWidth, nHeight));
    ForRows(output.nHeight, [&](int y) {
        PaintPadding(output, y, 0, xFirst, padding);
        // Below the page this starts at xFirst, so that the two calls together paint the whole
        // row.
        PaintPadding(output, y, y < nHeight ? xFirst + nWidth : xFirst, output.nWidth, padding);
    });
}

// Row 0 is already in place. The others go from the top down, because a packed row starts before
// its old place and may overlap it: with 100 bytes per line cut to 60, row 1 moves from byte 100
// to byte 60, and row 2 is still intact when its turn comes.
Page CloseUpRows(const Page &page, int nWidth, int nHeight)
{
    const Page packed = PackedView(page.pPixels, nWidth, nHeight, page.format);
    for (int y = 1; packed.nBytesPerLine != page.nBytesPerLine && y < nHeight; ++y)
        std::memmove(packed.Row(y), page.Row(y), packed.RowBytes());
    return packed;
}
} // namespace crop

using namespace crop;

CropReadAnswer cdcReadImage(const CropReadRequest &request, std::uint8_t **pDes)
{
    LogScope scope(LOG_STEP, LOG_HERE, MESSAGES);
    cdcLogReadRequest(request, __func__);
    const CropReadAnswer result = ReadPages(request, pDes);
    // Reached after failures as well, so one-shot modes do not outlast this call.
    cdcClearOneShotModes();
    cdcLogReadAnswer(result, __func__);
    scope.Out(result.outcome.lResult);
    return result;
}
