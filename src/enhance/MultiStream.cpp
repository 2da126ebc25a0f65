/*
 * Makes a gray page, a black-and-white page or both from one scan and holds them in a shared array
 * until a caller fetches them. MultiStreamProcess empties the array and fills it, the gray page
 * first, because the black-and-white one may be thresholded from it instead of from the colour
 * scan. HandOutStream then gives out one page a call, writes its size into the record and clears
 * its slot. Processing, counting and fetching take no lock themselves, so LOCK_MULTI_STREAM must
 * be held around them.
 */
#include "enhance/MultiStream.h"

#include "bilevel/g4/G4Tiff.h"
#include "bilevel/lThreshold.h"
#include "enhance/GrayQuality.h"
#include "image/Destination.h"
#include "image/PixelFormats.h"
#include "image/Record.h"
#include "platform/Locks.h"

#include <algorithm>
#include <array>

namespace
{
struct MultiStreamOutput {
    LastingBuffer<std::uint8_t> image; // null: nothing waits here
    ConstPage bytes;                   // of the image, as lines; a Group 4 stream is a single one
    int nWidth = 0, nHeight = 0;
    Format kind = Format::NONE;
};

enum { GRAY_STREAM, BW_STREAM, STREAMS }; // in the order in which they are handed out

// Made before everything else, so that it goes last: the library's way out empties it.
__attribute__((init_priority(101))) std::array<MultiStreamOutput, STREAMS> waiting;

// Size and format come from page, the data from image, and the two differ for Group 4. The block
// of page may already have been moved away, so its pixels must not be read here.
void Keep(int nStream, const ConstPage &page, Buffer<std::uint8_t> image, int nLineBytes, int nLines)
{
    const ConstPage bytes = PackedView(image.get(), nLineBytes, nLines);
    waiting[nStream] = {LastingBuffer<std::uint8_t>(image.release()), bytes, page.nWidth, page.nHeight, page.format};
}

Outcome MakeGrayStream(const ConstPage &src, NIDATA &ni)
{
    PageBuffer gray = MakePage(src.nWidth, src.nHeight);
    if (!gray)
        return NO_MEMORY;
    const NIGRAYOUTPUT request = ni.OutImage.Gray;
    // Document mode does its own conversion to gray; any other mode takes the plain one, which
    // photo mode then improves in place.
    std::int32_t lResult = request.Mode == GRAYMODE_DOCUMENT
                               ? GrayDocument(src, gray, {request.ColorFilter, request.BackgroundLevel})
                               : Color2Gray(src, gray, request.ColorFilter);
    if (lResult == 0 && request.Mode == GRAYMODE_PHOTO)
        lResult = PhotoGray(gray, gray);
    if (lResult != 0)
        return lResult == ERR_LOWMEMORY ? NO_MEMORY : Outcome{lResult, SS_CONVERSIONFAILED};
    WriteResultSize(ni, gray.nWidth, gray.nHeight);
    Keep(GRAY_STREAM, gray, std::move(gray.block), gray.nWidth, gray.nHeight);
    return SUCCESS;
}

std::int32_t ThresholdDynamically(const ConstPage &src, std::uint8_t *pDst, NIDATA &ni)
{
    // A copy takes the description of the gray stream, so that the caller's record goes on
    // describing the colour scan. Just the background colour and the output settings travel back,
    // with OutMode as the caller set it.
    NIDATA described = ni;
    if (src.format != FormatOfSource(ni)) // the gray stream stands in for the scan
        DescribeSource(described, src);
    described.OutImage.OutMode |= BWIMAGE; // a gray scan gives its stream unasked
    const Outcome outcome = DoScanEye(pDst, src.pPixels, described);
    ni.InImage.BackgroundColor = described.InImage.BackgroundColor;
    described.OutImage.OutMode = ni.OutImage.OutMode;
    ni.OutImage = described.OutImage;
    // A failure can come with result 0, which MakeBWStream would take for success, so it gets a
    // code here.
    return outcome == Outcome{0, SS_CONVERSIONFAILED} ? ERR_FAILURE : outcome.lResult;
}

std::int32_t Threshold(const ConstPage &src, const Page &lines, NIDATA &ni)
{
    const NIBWOUTPUT request = ni.OutImage.BW;
    if (request.Mode != BWMODE_FIXED)
        return ThresholdDynamically(src, lines.pPixels, ni);
    const Page bw = lines.Region(0, 0, src.nWidth, src.nHeight);
    return src.IsColor() ? Color2BW(src, bw, request.Threshold, request.BackgroundColor, request.ColorFilter)
                         : Gray2BW(src, bw, request.Threshold, request.BackgroundColor);
}

Outcome MakeBWStream(const ConstPage &src, NIDATA &ni, bool bAsG4)
{
    NIBWOUTPUT &request = ni.OutImage.BW;
    if (request.BytesPerLine == 0)
        request.BytesPerLine = std::uint16_t(src.nWidth / 8);
    PageBuffer bw = MakePage(8 * request.BytesPerLine, src.nHeight, Format::BW, ZERO_FILLED);
    if (!bw)
        return NO_MEMORY;
    if (const std::int32_t lResult = Threshold(src, bw, ni))
        return {lResult, SS_CONVERSIONFAILED};
    if (!bAsG4) {
        Keep(BW_STREAM, bw, std::move(bw.block), bw.nBytesPerLine, bw.nHeight);
        return SUCCESS;
    }
    WriteResultSize(ni, bw.nWidth, bw.nHeight);
    std::uint8_t *pStream = nullptr;
    if (const std::int32_t lResult = SaveBWToG4Tiff(bw, ni, &pStream))
        return {lResult, SS_CONVERSIONFAILED};
    Buffer<std::uint8_t> stream(pStream);
    // Three bytes of the record hold the size: 1, 2 and 3 give 65536 + 512 + 3 = 66051.
    const int nBytes = request.G4SizeHighByte << 16 | request.G4SizeMedianByte << 8 | request.G4SizeLowByte;
    if (nBytes == 0xFFFFFF) // or more: nobody could tell where the stream ends
        return {ERR_NOTSUPPORT, SS_CONVERSIONFAILED};
    Keep(BW_STREAM, bw, std::move(stream), nBytes, 1);
    return SUCCESS;
}

Outcome MakeStreamsOfColor(const ConstPage &src, NIDATA &ni)
{
    const NIOUTIMAGE &out = ni.OutImage;
    if (out.OutMode & GRAYIMAGE)
        if (const Outcome made = MakeGrayStream(src, ni); made.Failed())
            return made;
    if (!(out.OutMode & BWIMAGE))
        return SUCCESS;
    const MultiStreamOutput &gray = waiting[GRAY_STREAM];
    // With different colour filters the gray page shows another channel than the one to be
    // thresholded, so the scan itself is used. MultiStreamProcess has emptied the slots, so a gray
    // page found here is from this scan.
    const bool bFromGray = gray.image && out.Gray.ColorFilter == out.BW.ColorFilter;
    return MakeBWStream(bFromGray ? gray.bytes : src, ni, AsksForG4(ni));
}
} // namespace

Outcome MultiStreamProcess(const ConstPage &src, NIDATA &ni)
{
    waiting = {};
    // A gray scan yields just the black-and-white page, uncompressed, whatever OutMode asks for.
    const Outcome made = src.IsColor() ? MakeStreamsOfColor(src, ni) : MakeBWStream(src, ni, false);
    return made.Failed() ? made : Outcome{0, MultiStreamCount()};
}

int MultiStreamCount()
{
    return int(std::ranges::count_if(waiting, [](const MultiStreamOutput &output) { return bool(output.image); }));
}

Outcome HandOutStream(std::uint8_t **pDes, NIDATA &ni)
{
    const unsigned unKinds = ni.OutImage.OutMode;
    // Slots are searched in order, so the gray page goes first if both match. The value of a kind
    // doubles as its bit in OutMode.
    const auto found = std::ranges::find_if(waiting, [=](const MultiStreamOutput &output) {
        return output.image && (unKinds == 0 || (unKinds & unsigned(output.kind)));
    });
    if (found == waiting.end())
        return BAD_KIND_OF_PAGE;
    if (!*pDes) {
        *pDes = found->image.get(); // may fault, so the block is released only afterwards
        found->image.release();
    } else if (const Outcome copied = HandOverCopy(pDes, found->bytes, Room::RESIZED); copied.Failed()) {
        // The slot is untouched, so the page still waits and can be fetched again.
        return copied;
    }
    if (unKinds == 0)
        ni.OutImage.OutMode = std::uint16_t(found->kind);
    WriteResultSize(ni, found->nWidth, found->nHeight);
    *found = {};
    return {0, MultiStreamCount()};
}

void ReleaseStreams()
{
    const platform::Hold lock(platform::LOCK_MULTI_STREAM);
    waiting = {};
}
