// The data of a JPEG strip starts with fresh predictions and ends on a byte, like a restart interval. So a strip joins
// the stream before it by turning that one's EOI into a restart marker and raising the height in its header. That is
// right only under the same tables, and while all intervals but the last have the same whole number of MCU rows. Any
// other strip begins a node, and one that cannot be taken apart, such as a progressive one, is a node as it stands.
#include "jpeg/cut/Nodes.h"

#include "base/Log.h"
#include "jpeg/cut/Assembler.h"

namespace jpeg
{
namespace
{
constexpr int MARKER_BYTES = 2, DRI_BYTES = 6, INTERVAL_IN_DRI = 4;

std::uint8_t *Allocate(std::uint8_t *pBlock, std::int64_t llSize)
{
    return llSize <= INT32_MAX ? static_cast<std::uint8_t *>(AllocateMemoryInternal(pBlock, std::uint32_t(llSize), 0))
                               : nullptr;
}

// A node begins with its usual size and takes half as much again when it grows, so that a page is not copied once for
// every strip. It moves into a new block, which is mostly one that was kept from an earlier page: a block that is
// resized has fresh memory each time, and that costs more than the crop. When memory is short, it grows where it is.
bool jpgQMDoJpegResize(JpegCropImage &node, std::int64_t llAddSize, std::int64_t llUsualSize)
{
    const std::int64_t llNeeded = node.nImageSize + llAddSize;
    if (llNeeded <= node.nMemorySize)
        return true;
    const std::int64_t llWanted = std::max(llNeeded + node.nImageSize / 2, llUsualSize);
    if (std::uint8_t *pNew = Allocate(nullptr, llWanted)) {
        std::copy_n(node.pMemory, node.nImageSize, pNew);
        FreeMemoryInternal(std::exchange(node.pMemory, pNew));
        node.nMemorySize = int(llWanted);
        return true;
    }
    for (const std::int64_t llSize : {llWanted, llNeeded})
        if (std::uint8_t *pResized = Allocate(node.pMemory, llSize)) {
            node.pMemory = pResized;
            node.nMemorySize = int(llSize);
            return true;
        }
    QM_LOG(LOG_API, "Memory allocated failed, use the original buffer.\n");
    return false;
}

JpegCropImage *jpgQMCreateImage(JpegCropRecord &record)
{
    return record.nodes.Add({}) ? &record.nodes.Last() : nullptr;
}

// The last node, if it takes so many more rows.
JpegCropImage *OpenNode(JpegCropRecord &record, int nRows)
{
    QM_LOG_AS(LOG_INNER, "jpgQMSetInput", "Check if need to create a new image...\n");
    JpegCropImage *pLast = record.nodes.IsEmpty() ? nullptr : &record.nodes.Last();
    return pLast && !pLast->nIsClosed && pLast->nHeight + nRows <= MOST_NODE_ROWS ? pLast : nullptr;
}

bool MakeRoom(JpegCropImage *pNode, std::int64_t llSize, std::int64_t llUsualSize = 0)
{
    if (pNode && jpgQMDoJpegResize(*pNode, llSize, llUsualSize))
        return true;
    QM_LOG_AS(LOG_API, "jpgQMSetInput", "Error!!Low memory. Size = %d.\n", int(llSize));
    return false;
}

void Put(JpegCropImage &node, JpegBytes bytes)
{
    std::ranges::copy(bytes, node.pMemory + node.nImageSize);
    node.nImageSize += int(bytes.size());
}

void Write16(JpegCropImage &node, int nPosition, int nValue)
{
    node.pMemory[nPosition] = std::uint8_t(nValue >> 8);
    node.pMemory[nPosition + 1] = std::uint8_t(nValue);
}

JpegBytes WithoutLastMarker(JpegBytes bytes, int nLowest, int nHighest)
{
    const std::size_t n = bytes.size();
    const bool bThere =
        n >= MARKER_BYTES && bytes[n - 2] == 0xFF && bytes[n - 1] >= nLowest && bytes[n - 1] <= nHighest;
    return bThere ? bytes.first(n - MARKER_BYTES) : bytes;
}

constexpr std::uint8_t END_OF_IMAGE[] = {0xFF, EOI};

// Some scanners end a strip with a restart marker, with or without an EOI behind it, or with no marker at all. Such a
// strip is taken apart in a copy that ends as it should. False when there is no memory for that.
bool Split(JpegBytes stream, JpegStream &copy, std::optional<StripStream> &strip)
{
    if (!(strip = SplitStrip(stream))) {
        if (!copy.Append(WithoutLastMarker(WithoutLastMarker(stream, EOI, EOI), RST0, RST7)) ||
            !copy.Append(END_OF_IMAGE))
            return false;
        strip = SplitStrip(copy);
    }
    if (strip)
        strip->data = WithoutLastMarker(strip->data, RST0, RST7);
    return true;
}

bool IsOneInterval(const JpegImageInfo &info)
{
    return info.nStripCount <= 1 && info.nMCUCount <= MOST_RESTART_MCUS;
}

bool HasRestartMarker(JpegBytes data)
{
    for (auto p = data.begin(); (p = std::find(p, data.end(), 0xFF)) != data.end() && ++p != data.end();)
        if (*p >= RST0 && *p <= RST7)
            return true;
    return false;
}

bool CanJoin(const JpegCropImage &node, const StripStream &strip, const JpegImageInfo &info)
{
    StripStream first = strip;
    first.header = node.Bytes().first(std::size_t(node.nHeaderSize));
    return IsOneInterval(info) && strip.nHeight <= node.nFirstStripHeight && SameCoding(first, strip);
}

// The strip's own header, with a restart interval of its MCUs where it names none.
void BeginStream(JpegCropImage &node, const StripStream &strip, const JpegImageInfo &info)
{
    Segment segment = jpgFindMarkerSegment(strip.header, MARKER_BYTES);
    for (; segment && segment.nMarker != SOS; segment = jpgFindMarkerSegment(strip.header, segment.nEnd))
        if (segment.nMarker == DRI && segment.data.size() >= 2)
            node.nIntervalPos = int(segment.data.data() - strip.header.data());
    Put(node, strip.header.first(segment.nBegin));
    if (node.nIntervalPos == 0 && IsOneInterval(info)) {
        constexpr std::uint8_t NO_INTERVAL[DRI_BYTES] = {0xFF, DRI, 0, 4, 0, 0};
        node.nIntervalPos = node.nImageSize + INTERVAL_IN_DRI;
        Put(node, NO_INTERVAL);
    }
    Put(node, strip.header.subspan(segment.nBegin));
    if (strip.nRestartInterval == 0 && IsOneInterval(info))
        Write16(node, node.nIntervalPos, info.nMCUCount);
    node.nHeaderSize = node.nImageSize;
    node.nSOFHeightPos = int(strip.nHeightPos);
    node.nFirstStripHeight = strip.nHeight;
    node.nFirstStripMCUs = info.nMCUCount;
}

void AppendStrip(JpegCropImage &node, const StripStream &strip, const JpegImageInfo &info)
{
    if (node.nRestartCount == 0) {
        BeginStream(node, strip, info);
    } else {
        node.pMemory[node.nImageSize - 1] = std::uint8_t(RST0 + (node.nRestartCount - 1) % 8);
        Write16(node, node.nIntervalPos, node.nFirstStripMCUs); // the first strip may have named a longer one
    }
    Put(node, strip.data);
    Put(node, END_OF_IMAGE);
    node.nHeight += strip.nHeight;
    Write16(node, node.nSOFHeightPos, node.nHeight);
    ++node.nRestartCount;
    node.nIsClosed =
        !IsOneInterval(info) || strip.nHeight != node.nFirstStripHeight || strip.nHeight % info.nMCUHeight != 0;
}
} // namespace

bool StoreRows(JpegCropRecord &record, const ConstPage &rows)
{
    const std::int64_t llSize = std::int64_t(record.nImageWidthStep) * rows.nHeight;
    JpegCropImage *pNode = OpenNode(record, rows.nHeight);
    if (!pNode)
        pNode = jpgQMCreateImage(record);
    if (!MakeRoom(pNode, llSize, record.llUsualSize))
        return false;
    CopyColors(rows,
               {pNode->pMemory + pNode->nImageSize, rows.nWidth, rows.nHeight, record.nImageWidthStep, record.format});
    pNode->nImageSize += int(llSize);
    pNode->nHeight += rows.nHeight;
    record.nHeight += rows.nHeight;
    return true;
}

bool StoreStream(JpegCropRecord &record, JpegBytes stream, const JpegImageInfo &info)
{
    JpegStream copy;
    std::optional<StripStream> strip;
    if (!Split(stream, copy, strip))
        return false;
    if (strip && (strip->nHeight != info.nHeight || strip->nWidth != info.nWidth)) // a DNL segment says otherwise
        strip.reset();
    if (strip && IsOneInterval(info) && HasRestartMarker(strip->data)) // it would pass for the start of the next strip
        strip.reset();
    JpegCropImage *pNode = OpenNode(record, info.nHeight);
    if (!pNode || !strip || !CanJoin(*pNode, *strip, info))
        pNode = jpgQMCreateImage(record);
    if (!MakeRoom(pNode, std::ssize(stream) + DRI_BYTES + MARKER_BYTES))
        return false;
    if (strip) {
        AppendStrip(*pNode, *strip, info);
    } else {
        Put(*pNode, stream);
        pNode->nHeight = info.nHeight;
        pNode->nIsClosed = true;
    }
    record.nHeight += info.nHeight;
    return true;
}

void FreeNodes(LastingList<JpegCropImage> &nodes)
{
    for (const JpegCropImage &node : nodes)
        FreeMemoryInternal(node.pMemory);
    nodes = {};
}
} // namespace jpeg
