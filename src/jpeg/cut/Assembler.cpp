// A strip's data starts with fresh predictions and ends on a byte, just as a restart interval does. So the strips
// become the intervals of one stream, under the first strip's tables and the whole picture's height.
#include "jpeg/cut/Assembler.h"

#include "base/Log.h"
#include "jpeg/stream/Headers.h"

namespace jpeg
{
namespace
{
constexpr std::string_view WRITER_COMMENT = "Quillmarch document image library, JFIF strip assembler.";
static_assert(WRITER_COMMENT.size() == 56, "the segments behind it keep their places");

// Two bytes of marker, two of length and one of precision come before it.
constexpr std::size_t HEIGHT_IN_FRAME = 5; // from the marker on

// The caller hands in its own place, so the log names the check that failed and not this helper.
int WrongParameters(const LogPlace &place)
{
    QM_LOG_FROM(LOG_API, place, "Error!!Wrong parameters.\n");
    return MSG_BADPARAMETER;
}

// The writer has its own in place of these.
bool IsDescription(int nMarker)
{
    return nMarker == APP0 || nMarker == APP1 || nMarker == APP14 || nMarker == COM;
}

// The next segment of a header that the decoding depends on.
Segment NextCodingSegment(JpegBytes header, std::size_t nPosition)
{
    // APP14 is among them because it can change how the colours are to be read. At the end of the
    // header the segment is false, which ends the loop as well.
    Segment segment = jpgFindMarkerSegment(header, nPosition);
    while (segment && !IsFrame(segment.nMarker) && segment.nMarker != DQT && segment.nMarker != DHT &&
           segment.nMarker != SOS && segment.nMarker != APP14)
        segment = jpgFindMarkerSegment(header, segment.nEnd);
    return segment;
}

// The nine bytes are precision, height, width, component count and the first component's three.
// With 8 bits and 3 components this gives 24 bits per pixel, and a sampling byte of 0x22 gives 2
// across and 2 down. A second frame is refused, since the height can be patched in one place only.
bool ReadFrame(const Segment &frame, StripStream &strip)
{
    const JpegBytes data = frame.data;
    if (frame.nMarker != SOF0 || strip.nHeightPos != 0 || data.size() < 9)
        return false;
    strip.nHeightPos = frame.nBegin + HEIGHT_IN_FRAME;
    strip.nHeight = jpgRead16BE(&data[1]);
    strip.nWidth = jpgRead16BE(&data[3]);
    strip.nBitsPerPixel = data[0] * data[5];
    strip.sampling = {data[7] >> 4, data[7] & 15};
    return strip.nWidth > 0 && strip.nHeight > 0;
}

// With a restart interval of 0 the strip is the whole picture, and keeps its own.
void WriteHeader(StreamWriter &out, const JFIFWriter &writer, const StripStream &strip, int nRestartInterval)
{
    out.PutMarker(SOI);
    WriteColorSpace(out, strip.bAdobe, writer.resolution);
    WriteComment(out, WRITER_COMMENT);
    if (nRestartInterval > 0)
        WriteRestartInterval(out, nRestartInterval);
    // The search starts behind the SOI, which is already written. The SOS is the last segment of
    // the header, so the coded data can follow directly.
    for (Segment segment = jpgFindMarkerSegment(strip.header, 2); segment;
         segment = jpgFindMarkerSegment(strip.header, segment.nEnd)) {
        const JpegBytes bytes = strip.header.subspan(segment.nBegin, segment.nEnd - segment.nBegin);
        if (segment.nMarker == SOF0) {
            out.Put(bytes.first(HEIGHT_IN_FRAME));
            out.Put16(writer.lHeight);
            out.Put(bytes.subspan(HEIGHT_IN_FRAME + 2));
        } else if (!IsDescription(segment.nMarker) && (segment.nMarker != DRI || nRestartInterval == 0)) {
            out.Put(bytes);
        }
    }
}

// Restart markers inside a strip would mix with those between strips, so they are allowed only
// where one strip is the whole picture. In a picture of 300 rows with a first strip of 128, the
// next must have 128 and the last 44. When no rows are left, no further strip fits.
bool Fits(const JFIFWriter &writer, const StripStream &strip)
{
    const int nLeft = writer.lHeight - writer.nRows;
    if (writer.lHeight > JPEG_MAX_SIDE || (strip.nRestartInterval != 0 && strip.nHeight != writer.lHeight))
        return false;
    if (writer.lStripIndex == 0)
        return strip.nHeight <= nLeft;
    return strip.nHeight == std::min(writer.first.nHeight, nLeft) && SameCoding(writer.first, strip);
}

int Append(JFIFWriter &writer, const StripStream &strip)
{
    StreamWriter out(writer.stream);
    if (writer.lStripIndex == 0) {
        int nMCUs = 0;
        // An interval is needed only when more strips follow. A single strip may therefore have
        // any height, while the first of several must pass the check for multiples of 16.
        if (strip.nHeight < writer.lHeight)
            if (const int nMessage =
                    jpgJFIFGetDRI(strip.sampling, strip.nBitsPerPixel, strip.nWidth, strip.nHeight, nMCUs);
                nMessage < 0)
                return nMessage;
        // The strip only points into the caller's memory, so the header is copied for comparing
        // with later strips. The data is not needed again.
        if (!writer.firstHeader.Append(strip.header))
            return MSG_LOWMEMORY;
        writer.first = strip;
        writer.first.header = writer.firstHeader;
        writer.first.data = {};
        WriteHeader(out, writer, strip, nMCUs);
    }
    out.Put(strip.data);
    writer.nRows += strip.nHeight;
    // The markers count from RST0 to RST7 and start over: the ninth strip is followed by RST0
    // again. The strip that completes the height gets the EOI instead.
    out.PutMarker(writer.nRows == writer.lHeight ? EOI : RST0 + writer.lStripIndex % 8);
    ++writer.lStripIndex;
    return out.Message();
}
} // namespace

std::optional<StripStream> SplitStrip(JpegBytes stream)
{
    if (!BeginsWith(stream, "\xFF\xD8\xFF"))
        return {};
    StripStream strip;
    Segment segment = {SOI, 0, 2, {}};
    while (segment.nMarker != SOS) {
        segment = jpgFindMarkerSegment(stream, segment.nEnd);
        // A comment may be empty and is passed over; any other segment without data ends the
        // attempt.
        if (segment.data.empty() && segment.nMarker != COM) // the end of the stream, or a marker out of place
            return {};
        if (IsFrame(segment.nMarker) && !ReadFrame(segment, strip))
            return {};
        if (segment.nMarker == DRI && segment.data.size() >= 2)
            strip.nRestartInterval = jpgRead16BE(segment.data.data());
        strip.bAdobe |= segment.nMarker == APP14;
    }
    strip.header = stream.first(segment.nEnd);
    // Restart markers are skipped only where the header announced an interval. Any other marker
    // before the EOI, such as the tables or SOS of a second scan, makes the strip unusable here.
    do
        segment = jpgFindMarkerSegment(stream, segment.nEnd);
    while (strip.nRestartInterval != 0 && IsRestart(segment.nMarker));
    if (segment.nMarker != EOI || strip.nHeightPos == 0)
        return {};
    strip.data = stream.first(segment.nBegin).subspan(strip.header.size());
    return strip;
}

// Walks both headers in step, so the same tables in another order count as different. The frame is
// compared from the width on, because the last strip may be shorter. That skips the precision too,
// which the bits per pixel then cover, as the component count has already been compared.
bool SameCoding(const StripStream &first, const StripStream &second)
{
    constexpr std::size_t BEHIND_HEIGHT = 3; // in the data of a frame
    Segment one, other;
    do {
        one = NextCodingSegment(first.header, one.nEnd);
        other = NextCodingSegment(second.header, other.nEnd);
        const std::size_t nFrom = one.nMarker == SOF0 ? BEHIND_HEIGHT : 0;
        if (one.nMarker != other.nMarker || !std::ranges::equal(one.data.subspan(nFrom), other.data.subspan(nFrom)))
            return false;
    } while (one);
    return first.nBitsPerPixel == second.nBitsPerPixel;
}

int jpgJFIFGetDRI(Sampling sampling, int nBitsPerPixel, int nWidth, int nHeight, int &nMCUs)
{
    nMCUs = 0;
    // A scan of one component has one block to an MCU, whatever factors its frame names.
    if (nBitsPerPixel == 8)
        sampling = {};
    if ((nBitsPerPixel != 8 && nBitsPerPixel != 24) || nWidth < 1 || nHeight < 1 || nHeight % 16 != 0 ||
        std::min(sampling.nAcross, sampling.nDown) < 1 || std::max(sampling.nAcross, sampling.nDown) > 2)
        return WrongParameters(LOG_HERE);
    // A colour strip of 1600 x 128 with 2 x 2 sampling has 100 x 8 = 800 MCUs. The height rule
    // makes each interval end on a whole MCU row, whether that has 8 or 16 rows.
    nMCUs = DivideUp(nWidth, BLOCK_SIDE * sampling.nAcross) * DivideUp(nHeight, BLOCK_SIDE * sampling.nDown);
    return nMCUs <= MOST_RESTART_MCUS ? MSG_SUCCESS : WrongParameters(LOG_HERE);
}

int jpgJFIFWrite(JFIFWriter &writer, JpegBytes strip)
{
    const std::optional<StripStream> split = SplitStrip(strip);
    // Both checks come before Append, so a strip that does not match never reaches the writer.
    const int nMessage = split && Fits(writer, *split) ? Append(writer, *split) : WrongParameters(LOG_HERE);
    if (nMessage == MSG_LOWMEMORY)
        QM_LOG(LOG_API, "Error!!MSGOut: %d, Allocate size: %zu\n", nMessage, writer.stream.Count() + strip.size());
    QM_LOG(LOG_INNER, "Out: Msg=%d\n", nMessage);
    return nMessage;
}
} // namespace jpeg
