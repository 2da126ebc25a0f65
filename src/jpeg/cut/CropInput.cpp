// The table of ids, and the way of a strip into its record. In compact mode raw rows gather in a tail, which is
// compressed whenever it holds as many blocks as one restart interval can. That bounds the raw memory of a long page,
// and is lossy.
#include "jpeg/CropInput.h"

#include "base/Log.h"
#include "jpeg/Common.h"
#include "jpeg/cut/Nodes.h"

namespace jpeg
{
namespace
{
constexpr LogForm INPUT = {LOG_API, "jpgQMSetInput"}, COMPACT = {LOG_INNER, "jpgQMSetInput"};

// Never destroyed: the library resets it while the process ends.
constinit union CropTable {
    // Place 0 is never handed out: an id of 0 means that the caller has none.
    struct {
        bool bAssigned = false;
        JpegCropRecord record;
    } aIds[JPEG_CROP_IDS + 1];

    constexpr CropTable() : aIds() {}
    ~CropTable() {}
} jpgCrop;

Outcome IllegalParameters()
{
    QM_LOG(INPUT, "Error!!Illegal input parameters.\n");
    return BAD_DATA;
}

// Whether the strip has a size and a resolution, and is as wide and as gray or colour as those before it.
bool Continues(const JpegCropRecord &record, const JpegPicture &strip)
{
    // The limit is compared by subtraction, so that adding the heights cannot overflow.
    constexpr int MOST_PAGE_ROWS = INT32_MAX / 32;
    if (std::min({strip.nWidth, strip.nHeight, strip.resolution.nX, strip.resolution.nY}) < 1 ||
        strip.nHeight > MOST_PAGE_ROWS - record.nHeight)
        return false;
    // While there is a tail, its layout counts: in compact mode rows may wait there before the
    // record has been described. A width of 0 means that nothing has come yet, and any strip will
    // do. Colour layouts may differ, as CopyColors converts them.
    const int nWidth = record.tail ? record.tail.nWidth : record.nWidth;
    const Format format = record.tail ? record.tail.format : record.format;
    return nWidth == 0 || (strip.nWidth == nWidth && (strip.format == Format::GRAY) == (format == Format::GRAY));
}

// Shrinks only slowly, so that some short sheets between long ones change nothing. In bytes: a long sheet is often
// narrow. A page that has come out in parts does not count: mostly there was no memory to crop it whole.
std::int64_t UsualSizeAfter(const JpegCropRecord &page)
{
    // A first node of 3,200,000 bytes gives 3,600,000. If a small page follows, that falls by one
    // part in 32 to 3,487,500. Streams leave the value as it was.
    if (page.nIsJpegInput || page.nodes.IsEmpty() || page.way != JpegCropRecord::NOT_BEGUN)
        return page.llUsualSize;
    const std::int64_t llSize = page.nodes[0].nImageSize;
    return std::max(llSize + llSize / 8, page.llUsualSize - page.llUsualSize / 32);
}

// Only the picture part of the record is replaced; nodes and tail stay. The height starts at 0
// because storing a strip adds its rows. Later raw strips are stored with the width step given
// here, whatever their own is.
void DescribePage(JpegCropRecord &record, const JpegPicture &strip, int nWidthStep)
{
    static_cast<JpegPicture &>(record) = {strip.nWidth, 0, strip.format, strip.resolution};
    record.nImageWidthStep = nWidthStep;
}

// ---- Streams

Outcome ReadStrip(JpegBytes stream, Resolution resolution, JpegImageInfo &info)
{
    Outcome read = jpgGetJFIFImageInfo(stream, info);
    if (!read.Failed() && !JpegCanHold(stream, info.nWidth, info.nHeight))
        read = ENGINE_FAILED;
    if (read.Failed())
        QM_LOG(INPUT, "Error!! Out=%d, Status=%d\n", read.lResult, read.lStatus);
    // Each axis is filled in by itself: a stream that tells 300 across and nothing down takes only
    // the vertical value from the caller.
    info.resolution = {info.resolution.nX > 0 ? info.resolution.nX : resolution.nX,
                       info.resolution.nY > 0 ? info.resolution.nY : resolution.nY};
    return read;
}

Outcome AddStream(JpegCropRecord &record, JpegBytes stream, Resolution resolution, bool bDirectOut)
{
    JpegImageInfo info;
    if (const Outcome read = ReadStrip(stream, resolution, info); read.Failed())
        return read;
    // A record holds either raw nodes or streams, never both. Raw nodes must be moved out of the
    // way before the first stream is added.
    if (!Continues(record, info) || (!record.nodes.IsEmpty() && !record.nIsJpegInput))
        return IllegalParameters();
    // The first stream settles the description and the direct output for the whole page; later
    // ones only have to match it.
    if (record.nodes.IsEmpty()) {
        DescribePage(record, info, int(BytesOfPixels(info.nWidth, info.format)));
        record.nIsJpegInput = true;
        record.nDoDirectJpegOut = bDirectOut;
    }
    return StoreStream(record, stream, info) ? SUCCESS : NO_MEMORY;
}

// ---- Compact mode

Outcome CompressTail(JpegCropRecord &record, const CropInputOptions &options)
{
    constexpr std::uint8_t INTERIM_QUALITY = 0x1E;
    // An empty tail is a success, so callers need not ask first.
    if (record.nTailHeight == 0)
        return SUCCESS;
    // The count goes back to 0 but the buffer stays, so the rows can still be read for encoding
    // and the next ones start at the top. If encoding fails, they are no longer counted in the
    // tail.
    const ConstPage rows = record.tail.Region(0, 0, record.tail.nWidth, std::exchange(record.nTailHeight, 0));
    // For a JPEG result the rows get the caller's quality at this point already; otherwise a fixed
    // interim one is used.
    const std::uint8_t byQuality = options.lIsJpegOut ? options.byJpegQuality : INTERIM_QUALITY;
    JpegStream stream;
    if (const Outcome encoded = EncodeJpeg(rows, {record.tailResolution, byQuality}, stream); encoded.Failed()) {
        QM_LOG(INPUT, "Error!!Jpeg encoder failed: Out=%d, Status=%d\n", encoded.lResult, encoded.lStatus);
        return encoded;
    }
    const Outcome added =
        AddStream(record, stream, record.tailResolution, options.lIsJpegOut || options.lIsCompactMode);
    if (added.Failed())
        QM_LOG(INPUT, "Error!!Input failed: Out=%d, Status=%d\n", added.lResult, added.lStatus);
    return added;
}

Outcome MakeTail(JpegCropRecord &record, const ConstPage &rows, Resolution resolution)
{
    constexpr int MOST_BLOCKS = 65535, BLOCK = 8;
    // The tail is encoded as one JPEG picture, so a wider page could not be compressed at all.
    if (rows.nWidth > JPEG_MAX_SIDE)
        return UNSUPPORTED_DATA;
    // A width of 2480 makes 310 blocks, 65535 / 310 gives 211 rows of blocks, and so the tail
    // holds 1688 rows. On narrow pages the limit of a node applies instead.
    const int nTailCapacity = std::min(MOST_BLOCKS / DivideUp(rows.nWidth, BLOCK) * BLOCK, MOST_NODE_ROWS);
    record.tail = Keep(MakePage(rows.nWidth, nTailCapacity, rows.format));
    record.tailResolution = resolution;
    if (!record.tail)
        QM_LOG(INPUT, "Error!!Low memory. Size = %d.\n", rows.RowBytes() * nTailCapacity);
    return record.tail ? SUCCESS : NO_MEMORY;
}

Outcome AddToTail(JpegCropRecord &record, const ConstPage &rows, Resolution resolution, const CropInputOptions &options)
{
    Outcome outcome = record.tail ? SUCCESS : MakeTail(record, rows, resolution);
    // A strip may fill the tail several times. With room for 1688 rows and 1500 in it, a strip of
    // 400 gives 188 rows, the tail is compressed, and the other 212 start a new one.
    for (int y = 0, nRows = 0; y < rows.nHeight && !outcome.Failed(); y += nRows) {
        nRows = std::min(rows.nHeight - y, record.tail.nHeight - record.nTailHeight);
        CopyColors(rows.Region(0, y, rows.nWidth, nRows),
                   record.tail.Region(0, record.nTailHeight, rows.nWidth, nRows));
        if ((record.nTailHeight += nRows) == record.tail.nHeight)
            outcome = CompressTail(record, options);
    }
    return outcome;
}

Outcome CompressRawNodes(JpegCropRecord &record, const CropInputOptions &options)
{
    QM_LOG(COMPACT, "Do convert to Jpeg. Previous strips.\n");
    // Layout and resolution are taken before anything is added, because the first new stream
    // describes the record afresh, with another width step and a height counted from 0.
    const ConstPage layout = record.RowsOf({});
    const Resolution resolution = record.resolution;
    // With the raw nodes set aside the page looks empty, so AddStream accepts streams for it. If a
    // step fails, they stay in rawNodes, where jpgQMClear frees them.
    std::swap(record.nodes, record.rawNodes);
    for (const JpegCropImage &node : record.rawNodes) {
        const ConstPage rows = {node.pMemory, layout.nWidth, node.nHeight, layout.nBytesPerLine, layout.format};
        if (const Outcome added = AddToTail(record, rows, resolution, options); added.Failed())
            return added;
    }
    // The raw blocks go only when all their rows have been copied or compressed, so for a while
    // both forms take up memory.
    FreeNodes(record.rawNodes);
    return SUCCESS;
}

// ---- Raw rows

Outcome AddRows(JpegCropRecord &record, const ConstPage &rows, Resolution resolution, const CropInputOptions &options)
{
    constexpr int MOST_RAW_INCHES = 32;
    const JpegPicture strip = {rows.nWidth, rows.nHeight, rows.format, resolution};
    if (!Continues(record, strip) || rows.nBytesPerLine < rows.RowBytes())
        return IllegalParameters();
    // At 300 rows to the inch the page turns compact when it reaches 9600 rows: 9599 / 32 is still
    // 299.
    const bool bTooLong = (record.nHeight + rows.nHeight) / MOST_RAW_INCHES >= resolution.nY;
    // Once a page has a stream or a tail it stays compact, even if a later call does not ask for
    // that.
    if (!record.nIsJpegInput && !record.tail && !options.lIsCompactMode && !bTooLong) {
        if (record.nodes.IsEmpty())
            DescribePage(record, strip, rows.nBytesPerLine);
        return StoreRows(record, rows) ? SUCCESS : NO_MEMORY;
    }
    const bool bHoldsRaw = !record.nIsJpegInput && !record.nodes.IsEmpty();
    QM_LOG(COMPACT, "Compact Mode! nIsFirst=%d\n", bHoldsRaw);
    // The earlier rows must enter the tail before the new ones, or the page would lose its order.
    if (const Outcome compressed = bHoldsRaw ? CompressRawNodes(record, options) : SUCCESS; compressed.Failed())
        return compressed;
    QM_LOG(COMPACT, "Do convert to Jpeg. Now strip.\n");
    return AddToTail(record, rows, resolution, options);
}

// Takes the place of the caller, so that the log tells the entries apart. A failure is logged on
// two levels, a success on one.
Outcome LogEnd(const LogPlace &place, const CropInputOptions &options, Outcome outcome)
{
    if (outcome.Failed())
        QM_LOG_FROM(LOG_API, place, "Reset JpegCrop: IsRearSide=%d, msg=%d, lStatus=%d\n", options.lIsRearSide,
                    outcome.lResult, outcome.lStatus);
    QM_LOG_FROM(LOG_ENGINE, place, "Out: msg=%d, lStatus=%d\n", outcome.lResult, outcome.lStatus);
    return outcome;
}
} // namespace
} // namespace jpeg

using namespace jpeg;

Outcome jpgQMAssignedImageId(std::uint8_t &byId)
{
    // The caller's old page is dropped first, so its place is free for this very search.
    jpgQMReset(byId);
    for (std::uint8_t byFree = 1; byFree <= JPEG_CROP_IDS; ++byFree)
        if (!std::exchange(jpgCrop.aIds[byFree].bAssigned, true)) {
            byId = byFree;
            return SUCCESS;
        }
    QM_LOG(LOG_API, "Error!!Busy...\n");
    QM_LOG(LOG_API,
           "Error!!All %d places for open pages are taken. A cancelled page keeps its own until a call with pSrc and "
           "pDes null drops it.\n",
           JPEG_CROP_IDS);
    return MODULE_FAILED;
}

// Marks the id as taken, so that jpgQMAssignedImageId does not give it to another page. The id
// must not be above JPEG_CROP_IDS.
JpegCropRecord &jpgQMRecord(std::uint8_t byId)
{
    jpgCrop.aIds[byId].bAssigned = true;
    return jpgCrop.aIds[byId].record;
}

void jpgQMClear(JpegCropRecord &record)
{
    // Must be worked out while the first node still exists. It is the one value that outlives the
    // page, and lets the next one under this id begin with a block of about the right size.
    const std::int64_t llUsualSize = UsualSizeAfter(record);
    FreeNodes(record.nodes);
    FreeNodes(record.rawNodes);
    record = {};
    record.llUsualSize = llUsualSize;
}

void jpgQMReset(std::uint8_t &byId)
{
    // An id outside the table is left as it is; any other comes back as 0, so the caller cannot go
    // on using the place.
    if (byId > JPEG_CROP_IDS)
        return;
    jpgQMClear(jpgCrop.aIds[byId].record);
    jpgCrop.aIds[byId].bAssigned = false;
    byId = 0;
}

// The next raw page under each id then begins with only the memory that its first strip needs.
void jpgQMForgetUsualSizes()
{
    for (auto &id : jpgCrop.aIds)
        id.record.llUsualSize = 0;
}

Outcome jpgQMSetInput(JpegCropRecord &record, const ConstPage &rows, Resolution resolution,
                      const CropInputOptions &options)
{
    QM_LOG(LOG_ENGINE, "In\n");
    return LogEnd(LOG_HERE, options, AddRows(record, rows, resolution, options));
}

Outcome jpgQMSetInput(JpegCropRecord &record, JpegBytes stream, Resolution resolution, const CropInputOptions &options)
{
    constexpr std::size_t LEAST_STREAM = 256;
    QM_LOG(LOG_ENGINE, "In\n");
    // Checked before the tail is touched, so a refused buffer leaves the waiting rows where they
    // are.
    if (stream.size() < LEAST_STREAM) {
        QM_LOG(LOG_API, "Error!!Illegal input buffer: pSrc=%p, ulSrcJFIFSize=%zu\n", stream.data(), stream.size());
        return LogEnd(LOG_HERE, options, BAD_DATA);
    }
    Outcome outcome = CompressTail(record, options); // those rows came first
    if (!outcome.Failed())
        outcome = AddStream(record, stream, resolution, options.lIsCompactMode);
    return LogEnd(LOG_HERE, options, outcome);
}

Outcome jpgQMFinishInput(JpegCropRecord &record, const CropInputOptions &options)
{
    QM_LOG(LOG_ENGINE, "In\n");
    CropInputOptions compact = options;
    // Compact mode is set in a copy, and only for the flag of direct output, which counts if this
    // tail becomes the page's first stream. A page of raw nodes has no tail and passes through
    // unchanged.
    compact.lIsCompactMode = true;
    const Outcome outcome = CompressTail(record, compact);
    // The buffer is given back even when compressing failed.
    record.tail = {};
    return LogEnd(LOG_HERE, options, outcome);
}
