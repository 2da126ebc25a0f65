// The markers and segments of a JPEG stream: how they are found and how they are written.
#pragma once

#include "jpeg/Jpeg.h"

#include <optional>
#include <string_view>

namespace jpeg
{
enum Marker : int {
    STUFFED = 0x00, // FF 00 is the data byte FF
    SOF0 = 0xC0,
    SOF3 = 0xC3,
    DHT = 0xC4,
    JPG = 0xC8,
    DAC = 0xCC,
    SOF15 = 0xCF,
    RST0 = 0xD0,
    RST7 = 0xD7,
    SOI = 0xD8,
    EOI = 0xD9,
    SOS = 0xDA,
    DQT = 0xDB,
    DNL = 0xDC,
    DRI = 0xDD,
    APP0 = 0xE0,
    APP1 = 0xE1,
    APP14 = 0xEE,
    COM = 0xFE,
    NO_MARKER = -1,
};

constexpr bool IsRestart(int nMarker)
{
    return nMarker >= RST0 && nMarker <= RST7;
}

constexpr bool IsFrame(int nMarker)
{
    return nMarker >= SOF0 && nMarker <= SOF15 && nMarker != DHT && nMarker != JPG && nMarker != DAC;
}

constexpr int jpgRead16BE(const std::uint8_t *p)
{
    return p[0] << 8 | p[1];
}

bool BeginsWith(JpegBytes bytes, std::string_view text);

// The next FF with a code behind it, STUFFED too. The position ends up behind the code, or at the end with NO_MARKER.
int jpgNextMarker(JpegBytes stream, std::size_t &nPosition);

struct Segment {
    int nMarker = NO_MARKER;
    std::size_t nBegin = 0, nEnd = 0; // in the stream: the marker's FF, and the first byte behind the segment
    JpegBytes data;                   // behind the length; empty for a marker that stands alone
    bool bCut = false;                // the length is below 2 or leaves the stream: no data, and no further segment

    explicit operator bool() const { return nMarker != NO_MARKER; }
};

// The next segment from the position on; its nEnd is where to go on. What a segment holds is never taken for a marker.
// Behind an SOS the search passes over the picture data and finds the restart markers and the EOI.
Segment jpgFindMarkerSegment(JpegBytes stream, std::size_t nPosition);

// Calls visit(segment) for the whole segments from the position up to the first SOS or EOI, which is left out.
template <class Visit> void ForHeaderSegments(JpegBytes stream, std::size_t nPosition, Visit visit)
{
    for (Segment segment = jpgFindMarkerSegment(stream, nPosition);
         segment && !segment.bCut && segment.nMarker != SOS && segment.nMarker != EOI;
         segment = jpgFindMarkerSegment(stream, segment.nEnd))
        visit(segment);
}

// Appends to a stream, numbers with their high byte first. A lack of memory is asked for once, at the end.
class StreamWriter
{
  public:
    explicit StreamWriter(JpegStream &stream) : m_stream(stream) {}

    void Reserve(std::uint64_t unMore) { m_bFailed |= !m_stream.Reserve(m_stream.Count() + std::int64_t(unMore)); }
    void Put(JpegBytes bytes) { m_bFailed = m_bFailed || !m_stream.Append(bytes); }
    void Put(std::string_view text) { Put({reinterpret_cast<const std::uint8_t *>(text.data()), text.size()}); }
    void Put8(int nValue) { m_bFailed = m_bFailed || !m_stream.Add(std::uint8_t(nValue)); }
    void Put16(int nValue) { Put8(nValue >> 8), Put8(nValue); }
    void Put32(int nValue) { Put16(nValue >> 16), Put16(nValue); }
    void PutMarker(int nMarker) { Put8(0xFF), Put8(nMarker); }
    void BeginSegment(int nMarker, std::size_t nDataBytes) { PutMarker(nMarker), Put16(int(nDataBytes) + 2); }

    int Message() const { return m_bFailed ? MSG_LOWMEMORY : MSG_SUCCESS; }

  private:
    JpegStream &m_stream;
    bool m_bFailed = false;
};
} // namespace jpeg
