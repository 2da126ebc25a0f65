// The read-out as the library's caller sees it: checks, the caller's buffer, a fixed size, result and status.
#include "base/EngineLog.h"
#include "base/MemoryWatch.h"
#include "base/Threads.h"
#include "crop/engine/State.h"
#include "crop/output/Render.h"
#include "image/Destination.h"

#include <cstring>

namespace crop
{
namespace
{

bool IsGrayOrColor(Format format)
{
    return LayoutOf(format).nBits >= 8;
}

Outcome CheckRequest(const CropReadRequest &request, std::uint8_t **pDes)
{
    const ConstPage &page = request.page;
    if (cdcEngine().nCDCOutWidth < 1 || cdcEngine().nCDCOutHeight < 1)
        return BAD_DATA;
    if (!pDes)
        return NO_RECORD;
    if (!IsGrayOrColor(page.format))
        return UNSUPPORTED_SCAN_MODE;
    if (page.nWidth < 1 || request.resolution.nX < 1 || request.resolution.nY < 1 ||
        page.nBytesPerLine < BytesOfPixels(page.nWidth, page.format))
        return BAD_DATA;
    if (request.nDoFixedSizeCrop && (request.nFixedWidth < 1 || request.nFixedHeight < 1)) {
        QM_LOG_AS(LOG_API, "cdcReadImage",
                  "Error!! Wrong parameters. nDoFixedSizeCrop=%d, plDstWidth[0]=%d, plDstHeight[0]=%d\n", 1,
                  request.nFixedWidth, request.nFixedHeight);
        return BAD_DATA;
    }
    return request.IsRearSide == cdcEngine().Bank().in.IsRearSide ? SUCCESS : OutcomeOfCrop(CDC_WRONGORDER);
}

void LogRequest(const CropReadRequest &request)
{
    const ConstPage &page = request.page;
    QM_LOG_VALUES(LOG_STEP, "cdcReadImage", "In", {"lSrcBitsPerPixel", page.Bits()},
                  {"lSrcChannelSeq", LayoutOf(page.format).nSequence},
                  {"lDstChannelSeq", LayoutOf(request.format).nSequence}, {"lSrcWidth", page.nWidth},
                  {"lSrcHeight", page.nHeight}, {"lSrcHeightReq", request.following.nHeight},
                  {"lSrcBytesPerLine", page.nBytesPerLine}, {"lXResolution", request.resolution.nX},
                  {"lYResolution", request.resolution.nY}, LOGGED_FIELD(request, nDoFixedSizeCrop));
    if (request.nDoFixedSizeCrop)
        QM_LOG_AS(LOG_STEP, "cdcReadImage",
                  "In: FixedSizeCrop: nDoFixedSizeCrop=%d, plDstWidth[0]=%d, plDstHeight[0]=%d\n", 1,
                  request.nFixedWidth, request.nFixedHeight);
}

CropReadAnswer FailAndReset(Outcome outcome)
{
    QM_LOG_AS(LOG_STEP, "cdcReadImage", "Reset CDC function.\n");
    QMResetCDC();
    return {outcome};
}

// A card is cut from a larger window, so that the size of the result shows only after the rendering.
bool MayShrink(const CDCStateBank &bank)
{
    return bank.info.SeeksCard() || bank.Results().dExtraMargin > 0;
}

CropReadAnswer cdcReadImage_2D(const CropReadRequest &request, const SourceRows &page, const SourceRows &following,
                               std::uint8_t **pDes)
{
    CDCEngine &engine = cdcEngine();
    const int nWidth = engine.nCDCOutWidth, nHeight = engine.nCDCOutHeight;
    const bool bFixed = request.nDoFixedSizeCrop;
    const bool bSizeLater = !bFixed && *pDes && MayShrink(engine.Bank()); // the caller's memory may end with the result
    Destination destination(pDes, request.page);
    if (!bSizeLater)
        if (const Outcome made = destination.Make(bFixed ? request.nFixedWidth : nWidth,
                                                  bFixed ? request.nFixedHeight : nHeight, request.format);
            made.Failed())
            return {made};
    const PageBuffer aside = bFixed || bSizeLater ? MakePageRetry(nWidth, nHeight, request.format) : PageBuffer();
    if ((bFixed || bSizeLater) && !aside) {
        cdcNoMemory(LOG_HERE, BytesOfPixels(nWidth, request.format) * nHeight);
        return {NO_MEMORY};
    }

    const MemoryWatch memory;
    const CDCImage image = QMReadCDCImage_2D(engine.Bank(), page, following, aside ? Page(aside) : destination.page);
    if (image.nMessage < MSG_SUCCESS)
        return FailAndReset(OutcomeOfCrop(image.nMessage));
    if (memory.RanOut())
        return FailAndReset(NO_MEMORY);
    engine.nCDCOutWidth = engine.nCDCOutHeight = 0;
    if (bSizeLater)
        if (const Outcome made = destination.Make(image.nWidth, image.nHeight, request.format); made.Failed())
            return FailAndReset(made);
    if (aside)
        LayIntoFixedSize(aside.Region(0, 0, image.nWidth, image.nHeight), destination.page, image.padding);
    else
        destination.page = CloseUpRows(destination.page, image.nWidth, image.nHeight);
    destination.HandOver();
    return {SUCCESS, destination.page.nWidth, destination.page.nHeight, image.nDetectedDocType};
}

CropReadAnswer ReadPages(const CropReadRequest &request, std::uint8_t **pDes)
{
    if (!request.page || request.page.nHeight < 1 || request.page.nBytesPerLine < 1) {
        cdcWrongParameters(LOG_HERE);
        return {NO_RECORD};
    }
    if (const Outcome checked = CheckRequest(request, pDes); checked.Failed()) {
        cdcWrongParameters(LOG_HERE);
        return FailAndReset(checked);
    }
    if (request.page.IsColor() ? !IsGrayOrColor(request.format) : request.format != Format::GRAY)
        return {UNSUPPORTED_SCAN_MODE};

    const bool bFollowed = request.following && request.following.nHeight >= 1;
    if (!bFollowed && (request.following || request.following.nHeight >= 1))
        QM_LOG(LOG_API, "Warning!! Wrong bottom image, set null image.\n");
    const RowTable page = MakeRowTable(request.page),
                   following = bFollowed ? MakeRowTable(request.following) : RowTable();
    if (!page || (bFollowed && !following)) {
        cdcNoMemory(LOG_HERE, (page ? request.following : request.page).nHeight * sizeof(void *));
        return {NO_MEMORY};
    }
    return cdcReadImage_2D(request, page, following, pDes);
}

} // namespace

void LayIntoFixedSize(const ConstPage &page, const Page &output, const RenderedPadding &padding)
{
    const int nWidth = std::min(page.nWidth, output.nWidth), nHeight = std::min(page.nHeight, output.nHeight);
    const int xFirst = (output.nWidth - nWidth) / 2;
    CopyPixels(page.Region((page.nWidth - nWidth) / 2, 0, nWidth, nHeight), output.Region(xFirst, 0, nWidth, nHeight));
    ForRows(output.nHeight, [&](int y) {
        PaintPadding(output, y, 0, xFirst, padding);
        PaintPadding(output, y, y < nHeight ? xFirst + nWidth : xFirst, output.nWidth, padding);
    });
}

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
    LogRequest(request);
    const CropReadAnswer result = ReadPages(request, pDes);
    cdcClearOneShotModes();
    QM_LOG_VALUES(LOG_STEP, __func__, "Out", {"*plDetectedDocType", result.nDetectedDocType},
                  {"*plDstWidth", result.nWidth}, {"*plDstHeight", result.nHeight},
                  {"*plStatus", result.outcome.lStatus});
    scope.Out(result.outcome.lResult);
    return result;
}
