// An EXIF segment holds a small TIFF file. Only its first directory is read, and the one that is written has no other.
#include "jpeg/stream/Exif.h"

#include "base/Log.h"
#include "jpeg/Common.h"

#include <algorithm>
#include <cstring>

namespace jpeg
{
namespace
{
using namespace std::string_view_literals;

// The suffix sv keeps the zeros inside the literals: "Exif\0\0" counts six bytes here, where a
// plain char pointer would end after four. That size is also the distance from a segment's data to
// its TIFF header.
constexpr std::string_view IDENTIFIER = "Exif\0\0"sv, BIG_ENDIAN_TIFF = "MM\0*"sv, LITTLE_ENDIAN_TIFF = "II*\0"sv;
constexpr std::uint32_t TIFF_HEADER = 8, ENTRY_SIZE = 12;
constexpr std::uint32_t INLINE_BYTES = 4; // a value up to this size stands in its entry, in place of an offset
constexpr std::uint32_t TAG_X_RESOLUTION = 0x011A, TAG_Y_RESOLUTION = 0x011B, TAG_SOFTWARE = 0x0131,
                        TAG_ARTIST = 0x013B;
constexpr int TYPE_ASCII = 2;

using Text = decltype(EXIFImageInfo::Software);

// unOffset and inlineValue are the same last four bytes of the entry, once as a number in the
// file's byte order and once raw, because it takes the count and the value to tell which reading
// applies. The type between tag and count is not kept.
struct Entry {
    std::uint32_t unTag, unCount, unOffset;
    JpegBytes inlineValue;
};

// From the TIFF header on, which is known to be there.
struct Tiff {
    JpegBytes bytes;

    // With 64 bits an offset and a size of 32 bits each cannot wrap in the sum: 0xFFFFFFFF + 8
    // stays too large instead of becoming 7.
    bool Holds(std::uint64_t unAt, std::uint64_t unSize) const { return unAt + unSize <= bytes.size(); }
    // The header's first byte tells the byte order: after 'M' the bytes 00 00 00 08 give 8,
    // otherwise 08 00 00 00 do. The caller has to know that the bytes exist, from Holds or from
    // HasTiffHeader.
    std::uint32_t Number(std::uint64_t unAt, int nBytes) const
    {
        std::uint32_t unValue = 0;
        for (int i = 0; i < nBytes; ++i)
            unValue = unValue << 8 | bytes[unAt + (bytes[0] == 'M' ? i : nBytes - 1 - i)];
        return unValue;
    }

    // False when an entry lies outside the bytes, or when visit(entry) says so.
    template <class Visit> bool ForEntries(Visit visit) const
    {
        std::uint64_t unAt = Number(4, 4);
        if (!Holds(unAt, 2))
            return false;
        const std::uint32_t unEntries = Number(unAt, 2);
        unAt += 2;
        for (std::uint32_t i = 0; i < unEntries; ++i, unAt += ENTRY_SIZE)
            if (!Holds(unAt, ENTRY_SIZE) || !visit(Entry{Number(unAt, 2), Number(unAt + 4, 4), Number(unAt + 8, 4),
                                                         bytes.subspan(unAt + 8, INLINE_BYTES)}))
                return false;
        return true;
    }
};

// Streams of earlier versions have an offset also for a short text. It gives itself away by its first byte, which no
// text begins with.
bool ReadText(const Tiff &tiff, const Entry &entry, Text &text)
{
    const bool bShort = entry.unCount <= INLINE_BYTES;
    JpegBytes value;
    // A short text is taken from the entry when it looks like one: 'A' 'b' 0 begins with 0x41,
    // while the big-endian offset 00 00 00 32 begins with 0 and is followed. A count up to 1 has
    // no room for a character and its zero, and an offset of 0 would point at the header itself,
    // so these are read in place too.
    if (bShort && (entry.inlineValue[0] >= ' ' || entry.unCount <= 1 || entry.unOffset == 0))
        value = entry.inlineValue.first(entry.unCount);
    else if (tiff.Holds(entry.unOffset, entry.unCount))
        value = tiff.bytes.subspan(entry.unOffset, std::min<std::size_t>(entry.unCount, sizeof text));
    else
        return false;
    // Cleared only after the value was found, so a failure leaves the old text. A text that fills
    // the whole field gets no zero behind it; jpgWriteEXIFAPP1 measures with strnlen for that
    // case.
    std::ranges::fill(text, 0);
    std::copy(value.begin(), std::ranges::find(value, 0), text);
    return true;
}

// The end of the SOI; 0 without one.
std::size_t StartOfPicture(JpegBytes stream)
{
    Segment segment = jpgFindMarkerSegment(stream, 0);
    while (segment && segment.nMarker != SOI)
        segment = jpgFindMarkerSegment(stream, segment.nEnd);
    return segment ? segment.nEnd : 0;
}

// Gives an empty segment when none passes the test. The visit goes on after a match, hence the
// check that first is still empty.
template <class Test> Segment FirstHeaderSegment(JpegBytes stream, std::size_t nPosition, Test test)
{
    Segment first;
    ForHeaderSegments(stream, nPosition, [&](const Segment &segment) {
        if (!first && test(segment))
            first = segment;
    });
    return first;
}
} // namespace

bool IsExif(const Segment &segment)
{
    // Both forms have six bytes, so the TIFF header lies equally far behind either of them.
    return segment.nMarker == APP1 &&
           (BeginsWith(segment.data, IDENTIFIER) || BeginsWith(segment.data, "Exif\0\xFF"sv));
}

bool HasTiffHeader(const Segment &segment)
{
    const JpegBytes tiff = segment.data.subspan(IDENTIFIER.size());
    return tiff.size() >= TIFF_HEADER && (BeginsWith(tiff, BIG_ENDIAN_TIFF) || BeginsWith(tiff, LITTLE_ENDIAN_TIFF));
}

Resolution ResolutionOfExif(const Segment &segment)
{
    Resolution resolution;
    if (!HasTiffHeader(segment))
        return resolution;
    const Tiff tiff{segment.data.subspan(IDENTIFIER.size())};
    tiff.ForEntries([&](const Entry &entry) {
        if ((entry.unTag == TAG_X_RESOLUTION || entry.unTag == TAG_Y_RESOLUTION) && tiff.Holds(entry.unOffset, 8)) {
            // The value is a fraction of two numbers: 3000000 over 10000 gives 300. A denominator
            // of 0 counts as 1, and a quotient too large for an int becomes 0.
            const std::uint32_t unDpi =
                tiff.Number(entry.unOffset, 4) / std::max(tiff.Number(entry.unOffset + 4, 4), 1u);
            (entry.unTag == TAG_X_RESOLUTION ? resolution.nX : resolution.nY) = unDpi <= INT32_MAX ? int(unDpi) : 0;
        }
        return true;
    });
    return resolution;
}

// Offsets count from the TIFF header, not from the segment. With the one text "Scan" the directory
// ends at 8 + 2 + 12 + 4 = 26, so the text begins there, takes 5 bytes with its zero, and the
// segment holds 6 + 26 + 5 = 37.
void jpgWriteEXIFAPP1(const EXIFImageInfo &info, StreamWriter &out)
{
    struct Value {
        int nTag;
        std::string_view text;

        // With its zero, and with more of them where readers would look for a short text in the entry.
        int Size() const { return int(std::max<std::size_t>(text.size(), INLINE_BYTES)) + 1; }
    } aValues[2];
    int nValues = 0, nValueBytes = 0;
    // TIFF wants the entries in ascending order of their tags, so Software goes before Artist. An
    // empty text gets no entry.
    for (const auto &[unTag, szText] : {std::pair(TAG_SOFTWARE, info.Software), std::pair(TAG_ARTIST, info.Artist)})
        if (*szText) {
            aValues[nValues] = {int(unTag), {szText, strnlen(szText, sizeof(Text))}};
            nValueBytes += aValues[nValues++].Size();
        }
    const std::span values(aValues, std::size_t(nValues));

    int nOffset = int(TIFF_HEADER + 2 + ENTRY_SIZE * nValues + 4);
    out.BeginSegment(APP1, IDENTIFIER.size() + nOffset + nValueBytes);
    out.Put(IDENTIFIER);
    out.Put(BIG_ENDIAN_TIFF);
    out.Put32(TIFF_HEADER);
    out.Put16(nValues);
    for (const Value &value : values) {
        out.Put16(value.nTag);
        out.Put16(TYPE_ASCII);
        out.Put32(value.Size());
        out.Put32(nOffset);
        nOffset += value.Size();
    }
    out.Put32(0); // no further directory
    // The same order as in the entries above, whose offsets were added up from the same sizes.
    for (const Value &value : values) {
        out.Put(value.text);
        for (int i = int(value.text.size()); i < value.Size(); ++i)
            out.Put8(0);
    }
}

int QMJPGReadEXIFImageInfo(JpegBytes stream, EXIFImageInfo &info)
{
    if (const std::size_t nStart = StartOfPicture(stream)) {
        const Segment exif = FirstHeaderSegment(stream, nStart, IsExif);
        if (!BeginsWith(exif.data, IDENTIFIER) || exif.data.size() < IDENTIFIER.size() + TIFF_HEADER + 2 ||
            !HasTiffHeader(exif))
            return MSG_SUCCESS;
        // The view runs to the end of the stream, so a text is still found where its offset leads
        // beyond the segment.
        const Tiff tiff{stream.subspan(exif.nEnd - exif.data.size() + IDENTIFIER.size())};
        const auto readEntry = [&](const Entry &entry) {
            return (entry.unTag != TAG_SOFTWARE && entry.unTag != TAG_ARTIST) ||
                   ReadText(tiff, entry, entry.unTag == TAG_SOFTWARE ? info.Software : info.Artist);
        };
        if (tiff.ForEntries(readEntry))
            return MSG_SUCCESS;
    }
    QM_LOG(LOG_API, "Error!!MSGOut: %d\n", JPGMsg_DamagedStream);
    return JPGMsg_DamagedStream;
}

int QMJPGWriteEXIFImageInfo(const EXIFImageInfo &info, JpegBytes source, JpegStream &stream)
{
    constexpr std::size_t LARGEST_SEGMENT = sizeof info + 64;
    const std::size_t nStart = StartOfPicture(source);
    if (nStart == 0)
        return JPGMsg_DamagedStream;
    const Segment old = FirstHeaderSegment(source, nStart, IsExif);
    const Segment leader = FirstHeaderSegment(
        source, nStart, [](const Segment &segment) { return segment.nMarker == APP0 || segment.nMarker == APP14; });
    // The new segment goes behind the first APP0 or APP14, because JFIF wants its APP0 directly
    // after the SOI.
    const std::size_t nPlace = leader ? leader.nEnd : nStart;

    stream.Clear();
    StreamWriter out(stream);
    out.Reserve(source.size() + LARGEST_SEGMENT);
    // Copies a range without the part that the old EXIF segment covers. With the old one at 20 to
    // 120, the range 20 to 500 yields only 120 to 500. Where the old one lies outside the range,
    // both ends clamp to the same point and nothing is left out.
    const auto copyWithoutOld = [&](std::size_t nFrom, std::size_t nTo) {
        const std::size_t nGap = std::clamp(old.nBegin, nFrom, nTo), nRest = std::clamp(old.nEnd, nFrom, nTo);
        out.Put(source.subspan(nFrom, nGap - nFrom));
        out.Put(source.subspan(nRest, nTo - nRest));
    };
    copyWithoutOld(0, nPlace);
    jpgWriteEXIFAPP1(info, out);
    copyWithoutOld(nPlace, source.size());
    return out.Message();
}
} // namespace jpeg
