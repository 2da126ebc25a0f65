// The page becomes a map of one byte a pixel, in which every connected black object is analysed once and the pixels of
// lines get a label that comes out white (lines/Map.h). Pixels are only ever whitened: a stroke that crosses a line
// keeps the piece of the line that lies under it.
//
// On tables skewed by up to 3 degrees some 99 % of the lines go. What stays: objects of less than 14 mm both ways, and
// so dotted and dashed lines; lines packed closer than 3 mm; four or more lines within 10 mm. What goes though it is no
// line: straight strokes of 14 mm and more, but for the bars of a barcode (lines/barcode/Barcodes.h).
#include "lines/FormLines.h"

#include "image/Destination.h"
#include "image/wt/WTDump.h"
#include "image/wt/WTPool.h"
#include "lines/analysis/Analysis.h"
#include "lines/barcode/Barcodes.h"

namespace lines
{
namespace
{
constexpr LogWording DRIVER = {
    .szIn = " FLRmain ==> In\n", .szOut = " FLRmain <== Out\n", .head = LogHead::PLACE_ABOVE};

constexpr int PAGES_IN_NEW_BLOCK = 12; // callers may count on the room

void MakeMap(const ConstPage &page, std::uint16_t wResolution, WTImage &map)
{
    WTImage source = WTImageOf(page);
    source.byBitsPerPixel = 1;
    source.wXRes = source.wYRes = wResolution;
    map.ullOwner = OWNER_FLRmain;
    map.iAllocMode = WT_POOLBLOCK;
    Need(std::int64_t(page.nWidth) * page.nHeight <= INT32_MAX); // pixels are counted in an int
    Need(WTBWTo2ValueGray(&source, &map, page.nWidth) == WT_SUCCESS);
}

void LabelLines(const FLRPage &page)
{
    FLRBlockList shortLines;
    FLRAnalyseObjects(page, shortLines);

    const FLRBlockListChain groups = FLRBarcodeLinesMatching(shortLines);
    FLRLineRecordList records = FLRBuildLineRecords(page.map, groups);
    FLRFindBarcodeRanges(page.map, records);
    FLRRestoreBarcodeLines(page.map, records);
}

int HandOver(const ConstPage &map, const ConstPage &source, std::uint8_t **ppDst)
{
    if (!*ppDst) {
        Buffer<std::uint8_t> block =
            MakeRows<std::uint8_t>(std::int64_t(PAGES_IN_NEW_BLOCK) * map.nHeight, source.nBytesPerLine, ZERO_FILLED);
        std::uint8_t *pPixels = block.get();
        Need(pPixels != nullptr);
        WTGrayToBW_V2(map, source.nBytesPerLine, &pPixels);
        ReplaceDestination(ppDst, std::move(block));
    } else if (map.nHeight > 0 && source.nBytesPerLine > 0) {
        Destination destination(ppDst, source);
        // The padding is written too, also that of the last line, so it counts as pixels.
        const Outcome made = destination.Make(8 * source.nBytesPerLine, map.nHeight, Format::BW);
        Need(made != NO_MEMORY);
        if (made.Failed())
            return WT_PARAERROR;
        WTGrayToBW_V2(map, source.nBytesPerLine, &destination.page.pPixels);
        destination.HandOver();
    }
    return WT_SUCCESS;
}

int CleanPage(const ConstPage &source, std::uint8_t **ppDst, const FormLinesRequest &request)
{
    FLRPage page = {{}, FLRParams(request.wResolution), FLRRequest(request)};
    MakeMap(source, request.wResolution, page.map);
    LabelLines(page);
    const ConstPage map = PackedView(page.map.pPixels, source.nWidth, source.nHeight);
    if (std::uint8_t *pCopy = nullptr; DebugLevel & DEBUG_IMAGES)
        WTDumpGrayMap(map, &pCopy, request.wResolution, "_Result.tif");
    return HandOver(map, source, ppDst);
}
} // namespace
} // namespace lines

int FLRmain(const ConstPage &page, std::uint8_t **ppDst, const FormLinesRequest &request)
{
    const LogScope scope(LOG_PLAIN, LOG_HERE, lines::DRIVER);
    if (!page || !ppDst) {
        QM_LOG(WT_LINE, " Return ERROR (WT_PARAERROR)!\n");
        return WT_PARAERROR;
    }
    int nResult = WT_LOWMEMORY;
    try {
        nResult = lines::CleanPage(page, ppDst, request);
    } catch (const std::bad_alloc &) {
        QM_LOG(WT_LINE, " Return ERROR (WT_LOWMEMORY)!\n");
    }
    if (nResult != WT_SUCCESS)
        QM_LOG(WT_LINE, " Return ERROR = %d\n", nResult);
    return PoolFreeOwnerReturn(lines::POOL, nResult, OWNER_FLRmain);
}
