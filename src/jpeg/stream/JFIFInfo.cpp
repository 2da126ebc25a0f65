// Reads the headers of a stream and, for the own decoder, its picture data. The bytes come from a file or a wire: every
// length, slot and size is checked here, so that the decoder can trust the record. Of the kinds of JPEG it knows
// baseline with one interleaved scan, one or three components and sampling factors up to 2.
#include "jpeg/stream/JFIFInfo.h"

#include "base/EngineLog.h"
#include "jpeg/stream/Exif.h"
#include "jpeg/stream/Segments.h"

#include <algorithm>
#include <numeric>

namespace jpeg
{
namespace
{
using namespace std::string_view_literals;

// Shared by the helpers below, so their messages carry one function name whichever entry point was
// called.
constexpr LogForm READER = {LOG_API, "jpgReadJFIFInfo"};

int Refuse(int nMessage)
{
    QM_LOG(READER, "Error!!MSGOut: %d\n", nMessage);
    return nMessage;
}

int DamagedData()
{
    QM_LOG(READER, "Error!!Damaged Jpeg data. MSGOut: %d\n", JPGMsg_DamagedStream);
    return JPGMsg_DamagedStream;
}

int DamagedHeader(const char *szDetail = "")
{
    QM_LOG(READER, "Error!!Damaged Jpeg header data. %sMSGOut: %d\n", szDetail, JPGMsg_DamagedStream);
    return JPGMsg_DamagedStream;
}

int NoPictureData()
{
    return DamagedHeader("No ECS data. ");
}

// ---- The segments

int ReadFrame(const Segment &segment, bool bLenient, JFIFInfo &info)
{
    const JpegBytes data = segment.data;
    // Later kinds of frames are refused even when bLenient is set. SOF1 to SOF3 get as far as the
    // end of this function, where bLenient decides.
    if (segment.nMarker > SOF3)
        return Refuse(MSG_NOTSUPPORT);
    // The marker is 0 until a frame was read, so a second frame is refused, and so is a record
    // that was used before.
    if (info.lSOFMarker != 0)
        return Refuse(JPGMsg_Inconsistent);
    if (data.size() < 6)
        return DamagedHeader();
    if (data[0] != 8 || (data[5] != 1 && data[5] != COLOR_COMPONENTS))
        return Refuse(MSG_NOTSUPPORT);
    if (data.size() < 6 + 3u * data[5])
        return DamagedHeader();
    info.lSOFMarker = segment.nMarker;
    info.lHeight = jpgRead16BE(&data[1]);
    info.lWidth = jpgRead16BE(&data[3]);
    info.lComponents = data[5];
    for (int c = 0; c < info.lComponents; ++c) {
        // One byte holds both factors: 0x21 means two blocks across and one down.
        const int nAcross = data[7 + 3 * c] >> 4, nDown = data[7 + 3 * c] & 15;
        if (nAcross > 2 || nDown > 2)
            return Refuse(MSG_NOTSUPPORT);
        if (nAcross == 0 || nDown == 0)
            return Refuse(JPGMsg_Inconsistent);
        // Any byte is taken here; BuildTables checks the slot before it is used as an index.
        info.aComponents[c].byQuantTbId = data[8 + 3 * c];
        if (info.lComponents == 1) // a lone component is coded block by block, whatever its factors say
            break;
        info.aComponents[c].byHSamp = std::uint8_t(nAcross);
        info.aComponents[c].byVSamp = std::uint8_t(nDown);
        // The MCU is as large as the largest factors ask for. Luminance of 2 by 1 with chrominance
        // of 1 by 1 gives 16 by 8 pixels.
        info.lMCUWidth = std::max(info.lMCUWidth, BLOCK_SIDE * nAcross);
        info.lMCUHeight = std::max(info.lMCUHeight, BLOCK_SIDE * nDown);
    }
    if (segment.nMarker == SOF0 || bLenient)
        return MSG_SUCCESS;
    QM_LOG(READER, "Error!! Ordavel JPEG only supports baseline Jpeg.\n");
    return MSG_NOTSUPPORT;
}

// One segment may hold several tables, so the loop goes on until the data is used up. A later
// table for the same slot replaces the earlier one.
int ReadHuffmanTables(JpegBytes data, JFIFInfo &info)
{
    constexpr std::size_t HEAD = 1 + LONGEST_CODE;
    while (!data.empty()) {
        const int nSlot = data[0] & 15;
        if (data.size() <= HEAD || nSlot >= TABLE_SLOTS)
            return DamagedHeader();
        JFIFHuffTb &table = (data[0] > 15 ? info.aACHuffTb : info.aDCHuffTb)[nSlot];
        const std::size_t nCount = std::accumulate(&data[1], &data[HEAD], 0u);
        // The sixteen counts can add up to far more than the table has room for, and to more than
        // the segment still holds. Both limits must be checked before the symbols are copied.
        if (nCount > std::size(table.byHuffVal) || nCount > data.size() - HEAD)
            return DamagedHeader();
        table.lCount = int(nCount);
        std::copy_n(&data[1], LONGEST_CODE, table.byBits);
        std::copy_n(&data[HEAD], nCount, table.byHuffVal);
        data = data.subspan(HEAD + nCount);
    }
    return MSG_SUCCESS;
}

int ReadQuantTables(JpegBytes data, JFIFInfo &info)
{
    // A table is its slot byte and 64 values, so the data must be a whole multiple of 65. The loop
    // relies on that when it reads without further checks.
    if (data.size() % (1 + BLOCK_SIZE) != 0)
        return DamagedHeader();
    for (; !data.empty(); data = data.subspan(1 + BLOCK_SIZE)) {
        if (data[0] > 15) // values of 16 bits
            return Refuse(MSG_NOTSUPPORT);
        if (data[0] >= TABLE_SLOTS)
            return DamagedHeader();
        JFIFQuantTb &table = info.aQuantTb[data[0]];
        table.bPresent = true;
        for (int k = 0; k < BLOCK_SIZE; ++k)
            table.byValue[ZIGZAG[k]] = data[1 + k];
    }
    return MSG_SUCCESS;
}

int ReadNumber(JpegBytes data, int &nValue)
{
    if (data.size() < 2)
        return DamagedHeader();
    nValue = jpgRead16BE(data.data());
    return MSG_SUCCESS;
}

int ReadScanHeader(JpegBytes data, bool bLenient, JFIFInfo &info)
{
    if (info.lSOFMarker == 0)
        return Refuse(JPGMsg_Inconsistent);
    if (bLenient)
        return MSG_SUCCESS;
    // The count, two bytes for each component and three for the spectrum: with three components at
    // least 10 bytes. Being checked first, this covers the reads below.
    if (data.empty() || data.size() < 4 + 2u * data[0])
        return DamagedHeader();
    const std::uint8_t *pSpectrum = &data[1 + 2 * data[0]];
    // Baseline has one pass over coefficients 0 to 63 with full precision. A scan with fewer
    // components than the frame is not interleaved as the decoder needs it.
    if (data[0] != info.lComponents || pSpectrum[0] != 0 || pSpectrum[1] != BLOCK_SIZE - 1 || pSpectrum[2] != 0)
        return Refuse(MSG_NOTSUPPORT);
    // The tables are assigned by position: the first entry of the scan belongs to the first
    // component of the frame.
    for (int c = 0; c < info.lComponents; ++c) {
        info.aComponents[c].byDCTbId = data[2 + 2 * c] >> 4;
        info.aComponents[c].byACTbId = data[2 + 2 * c] & 15;
    }
    return MSG_SUCCESS;
}

bool IsJFIF(const Segment &segment)
{
    return segment.nMarker == APP0 && BeginsWith(segment.data, "JFIF\0"sv);
}

// A negative message stops the reading. Segments without a case of their own are passed over,
// except for a restart marker, which has no place among the headers.
int ReadSegment(const Segment &segment, bool bLenient, JFIFInfo &info)
{
    constexpr std::size_t ADOBE_TRANSFORM = 11;
    const JpegBytes data = segment.data;
    if (IsFrame(segment.nMarker))
        return ReadFrame(segment, bLenient, info);
    switch (segment.nMarker) {
    case DHT:
        return bLenient ? MSG_SUCCESS : ReadHuffmanTables(data, info);
    case DQT:
        return bLenient ? MSG_SUCCESS : ReadQuantTables(data, info);
    case DRI:
        return ReadNumber(data, info.lStripMCUCount);
    case DNL: // out of place here, and libjpeg-turbo would deliver the frame's lines all the same
        return info.lHeight == 0 ? ReadNumber(data, info.lHeight) : MSG_SUCCESS;
    case SOS:
        return ReadScanHeader(data, bLenient, info);
    case APP1:
        return IsExif(segment) && !HasTiffHeader(segment) ? DamagedData() : MSG_SUCCESS;
    }
    // The last of the JFIF and Adobe segments decides about the colours, since either one sets the
    // flag anew.
    if (IsJFIF(segment))
        info.lAdobeRGB = false;
    else if (segment.nMarker == APP14 && BeginsWith(data, "Adobe") && data.size() > ADOBE_TRANSFORM)
        info.lAdobeRGB = data[ADOBE_TRANSFORM] == 0;
    return IsRestart(segment.nMarker) ? DamagedData() : MSG_SUCCESS;
}

// ---- The stream

// From the DNL segment that follows the first scan. The search runs through all of its data.
int LineCountBehindScan(JpegBytes scan)
{
    Segment segment = jpgFindMarkerSegment(scan, 0);
    // Restart markers belong to the scan. The first other marker ends the search, and it counts
    // only if it is a DNL.
    while (IsRestart(segment.nMarker))
        segment = jpgFindMarkerSegment(scan, segment.nEnd);
    return segment.nMarker == DNL && segment.data.size() >= 2 ? jpgRead16BE(segment.data.data()) : 0;
}

// What the frame names, unless a DNL segment knows better. A frame without lines needs one. Else a look at the last
// bytes saves the search, unless the stream is padded or cut off.
int LineCount(int nInFrame, JpegBytes scan)
{
    constexpr std::size_t TAIL = 8; // the DNL segment and the EOI
    int nAtEnd = 0;
    // The quick look needs an EOI at the very end. Behind FF DC 00 04 the tail 08 98 FF D9 then
    // names 0x0898 = 2200 lines.
    if (nInFrame == 0 || scan.size() < TAIL || !BeginsWith(scan.last(2), "\xFF\xD9"))
        nAtEnd = LineCountBehindScan(scan);
    else if (BeginsWith(scan.last(TAIL), "\xFF\xDC\0\4"sv))
        nAtEnd = jpgRead16BE(&scan[scan.size() - 4]);
    return nAtEnd > 0 ? nAtEnd : nInFrame;
}

// The scan is all that follows the SOS segment.
int ReadHeaders(JpegBytes stream, bool bLenient, JFIFInfo &info, JpegBytes &scan)
{
    if (stream.empty())
        return Refuse(MSG_BADPARAMETER);
    Segment segment;
    while (segment.nMarker != SOS && segment.nMarker != EOI) {
        segment = jpgFindMarkerSegment(stream, segment.nEnd);
        // Without this a stream that ends before its SOS would keep the loop going. The marker of
        // a cut segment chooses between the two messages.
        if (!segment || segment.bCut)
            return segment.nMarker == DHT || segment.nMarker == DQT ? DamagedHeader() : DamagedData();
        if (const int nMessage = ReadSegment(segment, bLenient, info); nMessage < 0)
            return nMessage;
    }
    if (segment.nMarker == SOS)
        scan = stream.subspan(segment.nEnd);
    // Only now is the scan known, and a DNL segment stands behind it. The check for a missing
    // height has to wait for the same reason.
    info.lHeight = LineCount(info.lHeight, scan);
    info.resolution = ResolutionOfStream(stream);
    // An EOI can end the loop before any frame was seen, and then the components are still 0.
    if (info.lComponents < 1 || info.lWidth < 1 || info.lHeight < 1)
        return DamagedHeader();
    return bLenient || (!scan.empty() && !BeginsWith(scan, "\xFF\xD9")) ? MSG_SUCCESS : NoPictureData();
}

int BuildTables(JFIFInfo &info)
{
    for (const JFIFComponent &component : info.Components()) {
        // The slots come straight from the stream, up to 15 for Huffman tables and 255 for the
        // others, and must be checked before they pick a table.
        if (std::max({component.byQuantTbId, component.byDCTbId, component.byACTbId}) >= TABLE_SLOTS)
            return Refuse(JPGMsg_Inconsistent);
        JFIFQuantTb &quant = info.aQuantTb[component.byQuantTbId];
        JFIFHuffTb &dc = info.aDCHuffTb[component.byDCTbId], &ac = info.aACHuffTb[component.byACTbId];
        if (!quant.bPresent || dc.lCount == 0 || ac.lCount == 0)
            return Refuse(JPGMsg_Inconsistent);
        // Components that share a slot have it built once for each of them, so building must give
        // the same result when it is repeated.
        jpgBuildQuantTb(quant, SHIFT_DECODING);
        if (!jpgBuildHuffTb(dc) || !jpgBuildHuffTb(ac))
            return DamagedHeader();
    }
    return MSG_SUCCESS;
}

// Copies the scan without stuffing and markers and notes where each piece begins. Both arrays come
// from the arena, so data must not outlive it.
int CopyEntropyData(JpegBytes scan, int nMCUs, EntropyData &data, Arena &memory)
{
    // A piece takes one byte at least, and the marker behind it two.
    const std::size_t nMostPieces = std::min<std::size_t>(nMCUs, scan.size() / 3 + 1);
    auto *pBytes = memory.Take<std::uint8_t>(scan.size() + EntropyData::PADDING);
    auto *punStarts = memory.Take<std::uint32_t>(nMostPieces + 1);
    if (!pBytes || !punStarts) {
        QM_LOG(READER, "Error!!MSGOut: %d, Allocate ECS\n", MSG_LOWMEMORY);
        return MSG_LOWMEMORY;
    }
    data = {pBytes, punStarts};
    std::uint32_t unFill = punStarts[0] = 0;
    std::size_t nPosition = 0;
    for (bool bLast = false; !bLast;) {
        const std::size_t nFrom = nPosition;
        const int nMarker = jpgNextMarker(scan, nPosition);
        // Running out of bytes ends the last piece just as EOI does, so a stream that was cut off
        // still yields what it has.
        bLast = nMarker == EOI || nMarker == DNL || nMarker == NO_MARKER;
        const bool bEndsPiece = bLast || IsRestart(nMarker), bForeign = !bEndsPiece && nMarker != STUFFED;
        if (bForeign || nMarker == NO_MARKER)
            QM_LOG(READER, "Error!!Damaged Jpeg data\n");
        data.bDamaged |= bForeign;
        // Of a stuffed pair only the zero goes, of a marker that ends a piece both bytes. The
        // bytes 12 FF 00 34 FF D0 thus give 12 FF and then 34, one piece of three bytes. A foreign
        // marker stays in the data, and bDamaged tells of it.
        const std::size_t nDropped = bForeign || nMarker == NO_MARKER ? 0 : nMarker == STUFFED ? 1 : 2;
        std::copy_n(scan.data() + nFrom, nPosition - nDropped - nFrom, pBytes + unFill);
        unFill += std::uint32_t(nPosition - nDropped - nFrom);
        // A piece without bytes is not recorded, so two restart markers in a row end only one.
        if (bEndsPiece && unFill > punStarts[data.nPieces]) {
            // There cannot be more pieces than MCUs. Checked before the count grows, this also
            // keeps punStarts within its size.
            if (data.nPieces == nMCUs)
                return Refuse(JPGMsg_Inconsistent);
            punStarts[++data.nPieces] = unFill;
        }
    }
    std::fill_n(pBytes + unFill, EntropyData::PADDING, 0);
    return data.nPieces > 0 ? MSG_SUCCESS : NoPictureData();
}

Resolution DensityOf(JpegBytes jfif)
{
    constexpr std::size_t UNIT = 7, X_DENSITY = 8, Y_DENSITY = 10;
    constexpr int PER_INCH = 1, PER_CENTIMETRE = 2; // 0 only tells the shape of a pixel
    if (jfif.size() < Y_DENSITY + 2 || (jfif[UNIT] != PER_INCH && jfif[UNIT] != PER_CENTIMETRE))
        return {};
    // Per centimetre becomes per inch, rounded: 118 * 2.54 = 299.72 gives 300.
    const double dFactor = jfif[UNIT] == PER_INCH ? 1 : 2.54;
    return {int(jpgRead16BE(&jfif[X_DENSITY]) * dFactor + 0.5), int(jpgRead16BE(&jfif[Y_DENSITY]) * dFactor + 0.5)};
}
} // namespace

int jpgReadJFIFHeaders(JpegBytes stream, JFIFInfo &info)
{
    LogScope scope(LOG_INNER, {__FILE_NAME__, __LINE__, READER.szFunction}, MESSAGES);
    JpegBytes scan;
    return scope.Out(ReadHeaders(stream, jpgDoRunLibJPEG(), info, scan));
}

// The info must be fresh, because ReadFrame refuses a record that already has a frame. The size
// has to pass JpegCanHold before tables are built and memory is taken for the data.
int jpgReadJFIFInfo(JpegBytes stream, JFIFInfo &info, EntropyData &data, Arena &memory)
{
    LogScope scope(LOG_INNER, LOG_HERE, MESSAGES);
    JpegBytes scan;
    int nMessage = ReadHeaders(stream, false, info, scan);
    if (nMessage >= 0)
        nMessage = JpegCanHold(stream, info.lWidth, info.lHeight) ? BuildTables(info) : Refuse(JPGMsg_Inconsistent);
    if (nMessage >= 0)
        nMessage = CopyEntropyData(scan, info.MCUCount(), data, memory);
    return scope.Out(nMessage);
}

Resolution ResolutionOfStream(JpegBytes stream)
{
    Resolution jfif, exif;
    ForHeaderSegments(stream, 0, [&](const Segment &segment) {
        if (IsJFIF(segment))
            jfif = DensityOf(segment.data);
        else if (IsExif(segment))
            exif = ResolutionOfExif(segment);
    });
    // Chosen for each direction by itself: a JFIF density of 0 gives way to the EXIF value.
    // Anything above 65535 becomes 0.
    const auto choose = [](int nFirst, int nSecond) {
        const int nDpi = nFirst > 0 ? nFirst : nSecond;
        return nDpi <= UINT16_MAX ? nDpi : 0; // no record holds more
    };
    return {choose(jfif.nX, exif.nX), choose(jfif.nY, exif.nY)};
}

bool PutLineCountInFrame(JpegBytes &stream, Arena &memory)
{
    int nInFrame = 0;
    Segment segment = jpgFindMarkerSegment(stream, 0);
    // Three bytes are enough to reach the height, which follows the sample precision.
    for (; segment && segment.nMarker != SOS; segment = jpgFindMarkerSegment(stream, segment.nEnd))
        if (IsFrame(segment.nMarker) && segment.data.size() >= 3)
            nInFrame = jpgRead16BE(&segment.data[1]);
    const int nLines = LineCount(nInFrame, stream.subspan(segment.nEnd));
    if (nInFrame == 0 || nLines == nInFrame) // without lines it is for the own codec
        return true;
    // The caller's bytes stay as they are. The height is changed in a copy from the arena, which
    // the stream then refers to and must not outlive; without memory the stream is left alone.
    auto *pCopy = memory.Take<std::uint8_t>(stream.size());
    if (!pCopy)
        return false;
    std::ranges::copy(stream, pCopy);
    jpgPutHeightInFrame({pCopy, stream.size()}, nLines);
    stream = {pCopy, stream.size()};
    return true;
}
} // namespace jpeg
