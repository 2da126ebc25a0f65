/*
 * Turns a picture's record and its coded intervals into a complete JPEG stream. DescribeBaseline
 * fills the frame and the Huffman tables of the record, while the quantisation tables have to come
 * from the caller. jpgWriteJFIFInfo then writes the headers in a fixed order, with the tables in
 * front of the scan that uses them, and after them each interval with its stuffing and the restart
 * markers between. The segment writers share no state but the StreamWriter, whose message is asked
 * for at the end.
 */
#include "jpeg/stream/Headers.h"

#include "base/EngineLog.h"

#include <algorithm>
#include <cstring>

namespace jpeg
{
namespace
{
using namespace std::string_view_literals;

constexpr std::string_view HEADER_COMMENT = "Quillmarch document image library, baseline JPEG encoder.";
static_assert(HEADER_COMMENT.size() == 57, "the segments behind it keep their places");

void WriteHeaders(StreamWriter &out, const JFIFInfo &info, bool bRestarts)
{
    out.PutMarker(SOI);
    WriteColorSpace(out, info.lAdobeRGB, info.resolution);
    WriteComment(out, HEADER_COMMENT);
    for (int nSlot = 0; nSlot < TABLE_SLOTS; ++nSlot)
        if (info.aQuantTb[nSlot].bPresent)
            WriteQuantTable(out, nSlot, info.aQuantTb[nSlot]);
    WriteFrame(out, info);
    // The class is also the upper half of the table's first byte: slot 1 is written as 0x01 for DC
    // and as 0x11 for AC.
    for (const int nClass : {0, AC_TABLE})
        for (int nSlot = 0; nSlot < TABLE_SLOTS; ++nSlot)
            if (const JFIFHuffTb &table = (nClass ? info.aACHuffTb : info.aDCHuffTb)[nSlot]; table.lCount > 0)
                WriteHuffmanTable(out, nClass + nSlot, table);
    // A single interval has no restart marker, so it needs no DRI segment either.
    if (bRestarts)
        WriteRestartInterval(out, info.lStripMCUCount);
    WriteScanHeader(out, info);
}

// A 0xFF in the data would pass for the start of a marker, so a zero follows each one: 12 FF 34
// becomes 12 FF 00 34. The bytes between go out in whole runs.
void WriteStuffed(StreamWriter &out, JpegBytes data)
{
    while (const auto *pFF = static_cast<const std::uint8_t *>(std::memchr(data.data(), 0xFF, data.size()))) {
        const auto nBytes = std::size_t(pFF + 1 - data.data());
        out.Put(data.first(nBytes));
        out.Put8(STUFFED);
        data = data.subspan(nBytes);
    }
    out.Put(data);
}
} // namespace

void DescribeBaseline(JFIFInfo &info, int nWidth, int nHeight, bool bColor, Sampling sampling)
{
    if (!bColor)
        sampling = {};
    info.lSOFMarker = SOF0;
    info.lWidth = nWidth;
    info.lHeight = nHeight;
    info.lComponents = bColor ? COLOR_COMPONENTS : 1;
    // Chrominance has one block per MCU, so the luminance factors alone set the size of the MCU:
    // sampling 2 by 2 gives 16 by 16 pixels with four luminance blocks.
    info.aComponents[0] = {std::uint8_t(sampling.nAcross), std::uint8_t(sampling.nDown), 0, 0, 0};
    info.aComponents[1] = info.aComponents[2] = {1, 1, 1, 1, 1};
    info.lMCUWidth = BLOCK_SIDE * sampling.nAcross;
    info.lMCUHeight = BLOCK_SIDE * sampling.nDown;
    for (int nSlot = 0; nSlot < (bColor ? 2 : 1); ++nSlot)
        jpgInitBaselineDCTHuffmanTb(info.aDCHuffTb[nSlot], info.aACHuffTb[nSlot], nSlot);
}

void WriteColorSpace(StreamWriter &out, bool bAdobeRGB, Resolution resolution)
{
    // Twelve bytes, the last of which is the transform. Its 0 is what ReadSegment takes as the
    // sign of RGB.
    constexpr std::string_view ADOBE_WITHOUT_TRANSFORM = "Adobe\0\0\0\0\0\0\0"sv;
    constexpr std::string_view JFIF_1_0_PER_INCH = "JFIF\0\1\0\1"sv;
    if (bAdobeRGB) {
        out.BeginSegment(APP14, ADOBE_WITHOUT_TRANSFORM.size());
        out.Put(ADOBE_WITHOUT_TRANSFORM);
        return;
    }
    // The six bytes are the two densities and the two sides of the thumbnail. The last byte of the
    // literal is the unit, 1 for inches.
    out.BeginSegment(APP0, JFIF_1_0_PER_INCH.size() + 6);
    out.Put(JFIF_1_0_PER_INCH);
    out.Put16(resolution.nX);
    out.Put16(resolution.nY);
    out.Put16(0); // no thumbnail
}

void WriteComment(StreamWriter &out, std::string_view text)
{
    out.BeginSegment(COM, text.size());
    out.Put(text);
}

void WriteQuantTable(StreamWriter &out, int nSlot, const JFIFQuantTb &table)
{
    out.BeginSegment(DQT, 1 + BLOCK_SIZE);
    out.Put8(nSlot);
    // byValue is in the order of rows, the stream in zigzag order. ReadQuantTables undoes this
    // with the same table.
    for (const int i : ZIGZAG)
        out.Put8(table.byValue[i]);
}

void WriteFrame(StreamWriter &out, const JFIFInfo &info)
{
    out.BeginSegment(info.lSOFMarker, 6 + 3 * info.lComponents);
    out.Put8(8); // bits of a sample
    out.Put16(info.lHeight);
    out.Put16(info.lWidth);
    out.Put8(info.lComponents);
    for (int nId = 0; const JFIFComponent &component : info.Components()) {
        // Ids count from 1 in the order of the components. WriteScanHeader counts the same way,
        // and the two must agree for a decoder to match them.
        out.Put8(++nId);
        out.Put8(component.byHSamp << 4 | component.byVSamp);
        out.Put8(component.byQuantTbId);
    }
}

// The counts in byBits must add up to lCount, because a reader finds the end of the symbols from
// them.
void WriteHuffmanTable(StreamWriter &out, int nClassAndSlot, const JFIFHuffTb &table)
{
    out.BeginSegment(DHT, 1 + LONGEST_CODE + table.lCount);
    out.Put8(nClassAndSlot);
    out.Put(table.byBits);
    out.Put(JpegBytes(table.byHuffVal, table.lCount));
}

void WriteRestartInterval(StreamWriter &out, int nMCUs)
{
    out.BeginSegment(DRI, 2);
    out.Put16(nMCUs);
}

void WriteScanHeader(StreamWriter &out, const JFIFInfo &info)
{
    out.BeginSegment(SOS, 4 + 2 * info.lComponents);
    out.Put8(info.lComponents);
    for (int nId = 0; const JFIFComponent &component : info.Components()) {
        out.Put8(++nId);
        out.Put8(component.byDCTbId << 4 | component.byACTbId);
    }
    out.Put("\0\x3F\0"sv); // coefficients 0 to 63, with all their bits
}

int jpgWriteJFIFInfo(const JFIFInfo &info, std::span<const JpegBytes> intervals, JpegStream &stream)
{
    constexpr std::uint64_t HEADER_ROOM = 1024;
    LogScope scope(LOG_INNER, LOG_HERE, MESSAGES);
    stream.Clear();
    StreamWriter out(stream);
    std::uint64_t unData = 0;
    for (const JpegBytes interval : intervals)
        unData += interval.size();
    out.Reserve(HEADER_ROOM + unData + unData / 32); // a guess at the stuffing
    WriteHeaders(out, info, intervals.size() > 1);
    for (std::size_t i = 0; i < intervals.size(); ++i) {
        // The markers go round in eights: intervals 1 to 8 are preceded by RST0 to RST7, and
        // interval 9 by RST0 again.
        if (i > 0)
            out.PutMarker(RST0 + int((i - 1) % 8));
        WriteStuffed(out, intervals[i]);
    }
    out.PutMarker(EOI);
    if (out.Message() < 0)
        QM_LOG(LOG_API, "Error!!MSGOut: %d, Allocate ECS\n", out.Message());
    return scope.Out(out.Message());
}
} // namespace jpeg
