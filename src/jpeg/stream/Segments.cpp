/*
 * Splits a JPEG stream into markers and segments without copying any of it. jpgNextMarker steps
 * from one FF code to the next, and jpgFindMarkerSegment adds the length and the bounds. Positions
 * only move forward, so a caller goes on from the nEnd of the last segment.
 */
#include "jpeg/stream/Segments.h"

#include <cstring>

namespace jpeg
{
namespace
{
constexpr bool HasLength(int nMarker)
{
    return nMarker >= SOF0 && !IsRestart(nMarker) && nMarker != SOI && nMarker != EOI;
}
} // namespace

bool BeginsWith(JpegBytes bytes, std::string_view text)
{
    return bytes.size() >= text.size() && std::memcmp(bytes.data(), text.data(), text.size()) == 0;
}

int jpgNextMarker(JpegBytes stream, std::size_t &nPosition)
{
    while (nPosition + 1 < stream.size()) {
        // The last byte is not searched: an FF there has no code behind it, and stream[nPosition]
        // below would leave the stream.
        const void *pFound = std::memchr(&stream[nPosition], 0xFF, stream.size() - 1 - nPosition);
        if (!pFound)
            break;
        nPosition = std::size_t(static_cast<const std::uint8_t *>(pFound) - stream.data()) + 1;
        if (stream[nPosition] != 0xFF) // else the first one was a fill byte
            return stream[nPosition++];
    }
    nPosition = stream.size();
    return NO_MARKER;
}

Segment jpgFindMarkerSegment(JpegBytes stream, std::size_t nPosition)
{
    int nMarker = STUFFED;
    while (nMarker == STUFFED)
        nMarker = jpgNextMarker(stream, nPosition);
    if (nMarker == NO_MARKER)
        return {NO_MARKER, nPosition, nPosition, {}};
    const std::size_t nBegin = nPosition - 2, nLeft = stream.size() - nPosition;
    if (!HasLength(nMarker))
        return {nMarker, nBegin, nPosition, {}};
    const std::size_t nLength = nLeft >= 2 ? jpgRead16BE(&stream[nPosition]) : 0;
    if (nLength < 2 || nLength > nLeft)
        return {nMarker, nBegin, stream.size(), {}, true};
    // The length counts its own two bytes: 00 05 gives three bytes of data.
    return {nMarker, nBegin, nPosition + nLength, stream.subspan(nPosition + 2, nLength - 2)};
}
} // namespace jpeg
