// The page is read twice, 128 rows at a time: once for the range search, and once for the rows of the result. A JPEG
// result is encoded in blocks of as many rows, which become its restart intervals. A whole page is a page of one piece
// whose result comes as one strip.
#include "jpeg/StreamCrop.h"

#include "image/Destination.h"
#include "jpeg/Common.h"
#include "jpeg/cut/Cut.h"
#include "jpeg/cut/RangeSearch.h"

namespace jpeg
{
// Gives back the outcome it logs, so that a check can log and return in one statement.
Outcome Cut::Refuse(Outcome outcome) const
{
    QM_LOG(log, "Error!!Ordavel Jpeg %s: Out=%d, Status=%d\n",
           outcome.lResult == ERR_NOTSUPPORT ? "unsupported" : "failed", outcome.lResult, outcome.lStatus);
    return outcome;
}

Outcome Cut::CodecFailed(Outcome outcome) const
{
    QM_LOG(log, "Error!!Jpeg failed: ImageId=%d, Out=%d, Status=%d\n", 0, outcome.lResult, outcome.lStatus);
    return outcome;
}

// Keeps lack of memory apart from all other failures, because the raw form of JPGVeDoziCrop tries
// another way on NO_MEMORY alone.
Outcome Cut::StepFailed(int nMessage) const
{
    QM_LOG(log, "Error!!Failed: nMsg=%d\n", nMessage);
    return nMessage == MSG_LOWMEMORY ? NO_MEMORY : ENGINE_FAILED;
}

Outcome Cut::LackOfMemory(std::uint64_t unSize) const
{
    QM_LOG(log, "Error!!Memory allocated failed, size=%u\n", unsigned(unSize));
    return NO_MEMORY;
}

namespace
{
constexpr LogForm PAGE = {LOG_API, "JPGVeDoziCrop"}, STRIPS = {LOG_API, "JPGVeDoziCropStrip"};
// A JPEG height has 16 bits, so 65535 is the most. 65520 is 4095 * 16 and 65408 is 511 * 128; the
// next multiple of either would be 65536.
constexpr int MOST_PAGE_ROWS = 65520;  // in JPEG: whole MCUs
constexpr int MOST_STRIP_ROWS = 65408; // and whole blocks

LogForm AtLevel(const Cut &cut, std::uint32_t unLevel)
{
    return {unLevel, cut.log.szFunction};
}

// Logs the arguments before it tests them, so a refused call still shows what it was given. Later
// steps rely on these tests: EncodeBlock takes the sampling of the quality without asking again,
// and the rows of a raw page are read by nBytesPerLine.
Outcome CheckCall(const Cut &cut)
{
    const PiecedPage &page = cut.page;
    const StreamCropRequest &request = cut.request;
    const LogForm in = AtLevel(cut, LOG_ENGINE);
    QM_LOG(in, "In\n");
    QM_LOG(in, "In: lDoCrop=%d\n", request.bCrop);
    QM_LOG(in, "In: lDoFixedSizeCrop=%d\n", request.bFixedSize);
    QM_LOG(in, "In: lDoInputJpeg=%d\n", page.bJpeg);
    QM_LOG(in, "In: lDoOutputJpeg=%d\n", request.bJpegOut);
    QM_LOG(in, "In: lQuality=%d\n", request.byQuality);
    QM_LOG(in, "In: lDesRGBChannelSeq=%d\n", LayoutOf(cut.format).nSequence);
    if (LayoutOf(page.format).nBits < 8)
        return cut.Refuse(UNSUPPORTED_BITS);
    if (page.nWidth < 1 || page.nHeight < 1 ||
        (!page.bJpeg && page.nBytesPerLine < BytesOfPixels(page.nWidth, page.format)) ||
        (request.bJpegOut && !SamplingOf(request.byQuality)))
        return cut.Refuse(BAD_DATA);
    // CopyColors only reorders channels and makes no luminance, so a colour page cannot give a
    // gray result.
    return page.format != Format::GRAY && LayoutOf(cut.format).nBits <= 8 ? UNSUPPORTED_SCAN_MODE : SUCCESS;
}

// ---- Where the result lies

// The strips end every 128 rows of the page, and with each piece.
Outcome SearchRange(Cut &cut, OutputRange &range)
{
    // Feeds the whole page to the profiles and takes the range from them at the end. It leaves the
    // reader behind the last row, so OpenStrip has to seek again.
    const PiecedPage &page = cut.page;
    QM_LOG(AtLevel(cut, LOG_INNER), "Do cropping...\n");
    Profiles profiles;
    // PrepareProfiles wants a resolution of at least 1 both ways. Without one, a call that crops
    // ends in ENGINE_FAILED.
    if (const int nMessage = PrepareProfiles(profiles, page.nWidth, page.nHeight, page.resolution); nMessage < 0)
        return cut.StepFailed(nMessage);
    ConstPage strip;
    for (int y = 0; y < page.nHeight; y += strip.nHeight) {
        // Seeks only when a piece is used up, because a seek opens the piece anew and skips down
        // from its top.
        Outcome read = cut.reader.RowsLeftInPiece() > 0 ? SUCCESS : cut.reader.Seek(y);
        // With pieces of 200 rows the strips are 0 to 127, 128 to 199 and 200 to 255: at row 200
        // the next multiple of 128 is 56 rows away.
        if (!read.Failed())
            read = cut.reader.Read(std::min(BLOCK_ROWS - y % BLOCK_ROWS, cut.reader.RowsLeftInPiece()), strip);
        if (read.Failed())
            return cut.CodecFailed(read);
        if (const int nMessage = jpgPositionHistogram(strip, y, profiles); nMessage < 0)
            return cut.StepFailed(nMessage);
    }
    range = RangeOf(profiles);
    return SUCCESS;
}

// Centres the range across, but keeps its top and cuts or pads only at the bottom. For a range
// from 300 to 1900, a width of 1500 gives 350 to 1850, and a width of 1700 gives nPadLeft 50. An
// odd column goes to the right side.
void FitToSize(StreamCropState &state, int nWidth, int nHeight)
{
    if (nWidth < state.nDesWidth) {
        state.nRangeLeft += (state.nDesWidth - nWidth) / 2;
        state.nRangeRight = state.nRangeLeft + nWidth;
    } else {
        state.nPadLeft = (nWidth - state.nDesWidth) / 2;
    }
    // Needs the range's own height, so it must come before nDesHeight is replaced. If 2000 rows
    // are found and 2200 asked for, the range keeps 2000 and the other 200 become padding.
    state.nRangeBottom = state.nRangeTop + std::min(state.nDesHeight, nHeight);
    state.nDesWidth = nWidth;
    state.nDesHeight = nHeight;
}

// Decides the range and size of the result once for the page; the strips that follow only read
// them from the state. Without a crop the range is the whole page.
Outcome PlaceResult(Cut &cut)
{
    const StreamCropRequest &request = cut.request;
    OutputRange range = {{0, cut.page.nWidth}, {0, cut.page.nHeight}};
    if (const Outcome searched = request.bCrop ? SearchRange(cut, range) : SUCCESS; searched.Failed())
        return searched;
    // Replaces the whole state, so members not named here, such as the padding and the position,
    // return to their defaults.
    cut.state = {.nRangeTop = range.down.nPos1,
                 .nRangeLeft = range.across.nPos1,
                 .nRangeRight = range.across.nPos2,
                 .nRangeBottom = range.down.nPos2,
                 .nDesWidth = range.across.nPos2 - range.across.nPos1,
                 .nDesHeight = range.down.nPos2 - range.down.nPos1};
    // Both fixed sizes must be positive. Otherwise the call goes on with the size of the range and
    // only logs a warning.
    if (request.bFixedSize && request.nFixedWidth > 0 && request.nFixedHeight > 0)
        FitToSize(cut.state, request.nFixedWidth, request.nFixedHeight);
    else if (request.bFixedSize)
        QM_LOG(cut.log,
               "Warning!!Wrong arugments. Disable FixedSizeCrop mode. plDesWidth[0]=%d, plDesHeight[0]=%d, "
               "plDesBytesPerLine[0]=%d\n",
               request.nFixedWidth, request.nFixedHeight, int(BytesOfPixels(request.nFixedWidth, cut.format)));
    return SUCCESS;
}

// ---- One strip of the result

struct Strip {
    int nRows = 0, nContent = 0; // padding follows the content

    // Padding goes first: 300 rows with 200 of content become 250 and 200 when limited to 250, but
    // 100 and 100 when limited to 100.
    void Limit(int nMost) { nRows = std::min(nRows, nMost), nContent = std::min(nContent, nMost); }
};

// Brings the reader to the strip's first row.
Outcome OpenStrip(Cut &cut, Strip &strip)
{
    // Asks for all that remains and then stops at the end of the open piece. With pieces of 1000
    // rows and a range from 100 to 2100, the strips have 900, 1000 and 100 rows.
    const StreamCropState &state = cut.state;
    QM_LOG(AtLevel(cut, LOG_INNER), "Get the output image range, T=%d, L=%d, R=%d, B=%d\n", state.nRangeTop,
           state.nRangeLeft, state.nRangeRight, state.nRangeBottom);
    strip = {state.nDesHeight - state.nNowPosOfPage,
             std::max(state.nRangeBottom - state.nRangeTop - state.nNowPosOfPage, 0)};
    // Only padding is left, and its place may lie below the last row of the page, where a seek
    // would fail.
    if (strip.nContent == 0)
        return SUCCESS;
    if (const Outcome sought = cut.reader.Seek(state.nRangeTop + state.nNowPosOfPage); sought.Failed())
        return cut.CodecFailed(sought);
    // Content that ends within this piece keeps its padding in the same strip.
    if (cut.reader.RowsLeftInPiece() < strip.nContent)
        strip.Limit(cut.reader.RowsLeftInPiece());
    return SUCCESS;
}

// A new block for a raw strip, which becomes shorter where it is very large or memory is short.
Outcome AllocateStrip(const Cut &cut, Strip &strip, PageBuffer &rows)
{
    // Each round takes off at least 512 rows and leaves a multiple of 16. 10000 rows of 10000
    // bytes go down in 14 rounds to 2832, the first height whose size is within 32 MiB. The rows
    // left out come with later calls, since Advance counts only those sent.
    constexpr int SPARE_ROWS = 16, FEWER_ROWS = 512, LEAST_ROWS = 2048;
    constexpr std::uint64_t USUAL_MOST = 32 << 20;
    const int nWanted = strip.nRows;
    const std::uint64_t unLine = BytesOfPixels(cut.state.nDesWidth, cut.format);
    while (!rows.block) {
        const std::uint64_t unSize = (std::uint64_t(strip.nRows) + SPARE_ROWS) * unLine;
        const int nFewer = (strip.nRows - FEWER_ROWS) / 16 * 16;
        // True for fewer than 2576 rows. Such a strip is not shortened any more: it may exceed
        // USUAL_MOST up to INT32_MAX, and if this request fails, so does the call.
        if (nFewer <= LEAST_ROWS) {
            if (unSize <= INT32_MAX)
                rows.block = Buffer(static_cast<std::uint8_t *>(comAllocateRetryExt(std::uint32_t(unSize))));
            if (!rows.block)
                return cut.LackOfMemory(unSize);
        } else if (unSize > USUAL_MOST || !(rows.block = MakeBuffer<std::uint8_t>(unSize))) {
            strip.Limit(nFewer);
        }
    }
    if (strip.nRows != nWanted)
        QM_LOG(cut.log,
               "Warning!! Change output image size. Because of memory allocated failed!! nDesStripHeight Org=%d, "
               "Final=%d\n",
               nWanted, strip.nRows);
    static_cast<Page &>(rows) = PackedView(rows.block.get(), cut.state.nDesWidth, strip.nRows, cut.format);
    return SUCCESS;
}

Outcome SendNewRows(Cut &cut, Strip &strip, std::uint8_t **pDes, StreamCropAnswer &answer)
{
    PageBuffer rows;
    Outcome outcome = AllocateStrip(cut, strip, rows);
    if (!outcome.Failed())
        outcome = CopyRows(cut, strip.nContent, rows);
    if (outcome.Failed())
        return outcome;
    // Comes after all rows are copied, so a failure before it leaves *pDes alone. Only the block
    // is moved away; the view in rows still points at the pixels and can be put in the answer.
    ReplaceDestination(pDes, std::move(rows.block));
    answer.rows = rows;
    return SUCCESS;
}

Outcome SendRows(Cut &cut, const Strip &strip, Destination destination, StreamCropAnswer &answer)
{
    const int nWidth = cut.state.nDesWidth;
    if (const Outcome made = destination.Make(nWidth, strip.nRows, cut.format); made.Failed())
        return made == NO_MEMORY ? cut.LackOfMemory(std::uint64_t(BytesOfPixels(nWidth, cut.format)) * strip.nRows)
                                 : cut.Refuse(made);
    if (const Outcome copied = CopyRows(cut, strip.nContent, destination.page); copied.Failed())
        return copied;
    // The result is handed over only when complete. A failed copy returns before this.
    destination.HandOver();
    answer.rows = destination.page;
    return SUCCESS;
}

// The stream is finished in memory of its own before *pDes is touched, so the source may lie in
// *pDes while it is read.
Outcome SendStream(Cut &cut, const Strip &strip, const ConstPage &source, std::uint8_t **pDes, StreamCropAnswer &answer)
{
    constexpr std::int64_t LEAST_ROOM = 4 << 20;
    const int nWidth = cut.state.nDesWidth;
    if (nWidth > JPEG_MAX_SIDE || strip.nRows > MOST_PAGE_ROWS) {
        QM_LOG(cut.log, "Error!!Output image is too large. Ordavel Jpeg unsupported: Out=%d, Status=%d\n",
               UNSUPPORTED_DATA.lResult, UNSUPPORTED_DATA.lStatus);
        return UNSUPPORTED_DATA;
    }
    JpegStream stream;
    if (const Outcome encoded = EncodeRows(cut, strip.nContent, strip.nRows, stream); encoded.Failed())
        return encoded;
    const std::int64_t llRaw = std::int64_t(nWidth) * strip.nRows * (cut.format == Format::GRAY ? 1 : 3);
    // Applies where SizeOfBlock gives no size for the caller's block. The stream may then be as
    // large as the raw pixels or 4 MiB, whichever is more: 1000 by 1000 in colour is 3000000
    // bytes, so 4 MiB counts, while 2000 by 3000 allows 18000000.
    if (*pDes && !SizeOfBlock(*pDes, false) && stream.Count() > std::max(llRaw, LEAST_ROOM))
        return cut.StepFailed(JPGMsg_Inconsistent);
    const Outcome handed = HandOverJpeg(pDes, stream, source);
    if (!handed.Failed())
        answer.ulJpegSize = std::uint32_t(stream.Count());
    return handed;
}

// Runs only after a strip has been sent, so a failed one does not move the position on. Damage is
// reported with the last strip; until then the status is SS_NOPAGEFINISHED.
Outcome Advance(Cut &cut, const Strip &strip, StreamCropAnswer &answer)
{
    StreamCropState &state = cut.state;
    answer.nStripHeight = strip.nRows;
    // The reader belongs to one call and the state to the whole page, so damage met now must be
    // kept for the last strip.
    state.bDamaged |= cut.reader.HasMetDamage();
    state.nNowPosOfPage += strip.nRows;
    QM_LOG(AtLevel(cut, LOG_INNER), "Send output image finished...\n");
    if (state.nNowPosOfPage < state.nDesHeight)
        return {0, SS_NOPAGEFINISHED};
    return state.bDamaged ? JPEG_DAMAGED : SUCCESS;
}

// Completes the answer after success and failure alike. Width and height are those of the whole
// result, while nStripHeight is that of the strip just sent.
StreamCropAnswer Finish(const Cut &cut, Outcome outcome, StreamCropAnswer answer)
{
    answer.outcome = outcome;
    answer.nWidth = cut.state.nDesWidth;
    answer.nHeight = cut.state.nDesHeight;
    const LogForm out = AtLevel(cut, LOG_ENGINE);
    QM_LOG(out, "Out: plDesStripHeight[0]=%d\n", answer.nStripHeight);
    QM_LOG(out, "Out: plDesWidth[0]=%d\n", answer.nWidth);
    QM_LOG(out, "Out: plDesHeight[0]=%d\n", answer.nHeight);
    if (cut.request.bJpegOut)
        QM_LOG(out, "Out: pulJpegSizeDes[0]=%u\n", answer.ulJpegSize);
    else
        QM_LOG(out, "Out: plDesBytesPerLine[0]=%d\n", answer.rows.nBytesPerLine);
    QM_LOG(out, "Out: *pStatus=%d\n", outcome.lStatus);
    QM_LOG(out, "MSGOut: %d\n", outcome.lResult);
    return answer;
}

// ---- The two kinds of call

Outcome CutNextStrip(Cut &cut, std::uint8_t **pDes, StreamCropAnswer &answer)
{
    Strip strip;
    Outcome outcome = CheckCall(cut);
    // A position below 1 marks the first strip, and only then is the range searched. After a strip
    // is sent, calls rely on the range and size kept in the state.
    if (!outcome.Failed() && cut.state.nNowPosOfPage < 1)
        outcome = PlaceResult(cut);
    if (!outcome.Failed())
        outcome = OpenStrip(cut, strip);
    if (outcome.Failed())
        return outcome;
    // Must come before SendStream, which refuses what is too high instead of shortening it. A
    // result of 70000 rows from one piece comes as 65408 and then 4592.
    if (cut.request.bJpegOut && strip.nRows > MOST_STRIP_ROWS) {
        QM_LOG(cut.log,
               "Warning!! Change output image size. Because the size is over the spec of JPEG!! nDesStripHeight "
               "Org=%d, Final=%d\n",
               strip.nRows, MOST_STRIP_ROWS);
        strip.Limit(MOST_STRIP_ROWS);
    }
    // Once the page is finished no rows remain. A further call sends nothing and Advance reports
    // the end again.
    if (strip.nRows > 0) {
        QM_LOG(AtLevel(cut, LOG_INNER), "Send output image...\n");
        outcome = cut.request.bJpegOut ? SendStream(cut, strip, {}, pDes, answer)
                  : *pDes              ? SendRows(cut, strip, Destination(pDes), answer)
                                       : SendNewRows(cut, strip, pDes, answer);
    }
    return outcome.Failed() ? outcome : Advance(cut, strip, answer);
}

// The source is the caller's raw page, if there is one. *pDes may hold it, and the page may have become a stream since.
Outcome CutWhole(Cut &cut, const ConstPage &source, std::uint8_t **pDes, StreamCropAnswer &answer)
{
    const StreamCropRequest &request = cut.request;
    Strip strip;
    Outcome outcome = CheckCall(cut);
    // Tested before PlaceResult, so no page is searched for a fixed size that cannot be encoded. A
    // size that comes from the range is tested in SendStream.
    if (!outcome.Failed() && request.bJpegOut && request.bFixedSize &&
        (request.nFixedWidth > JPEG_MAX_SIDE || request.nFixedHeight > MOST_PAGE_ROWS))
        outcome = cut.Refuse(UNSUPPORTED_BITS); // the pair that callers know, whatever its name
    if (!outcome.Failed())
        outcome = PlaceResult(cut);
    if (!outcome.Failed())
        outcome = OpenStrip(cut, strip);
    if (outcome.Failed())
        return outcome;
    QM_LOG(AtLevel(cut, LOG_INNER), "Send output image...\n");
    // Raw rows are still read from the source while the result is written. When they come from a
    // stream, the source's own memory is no longer needed.
    const SourceState state = cut.page.bJpeg ? SourceState::SPENT : SourceState::IN_USE;
    outcome = request.bJpegOut ? SendStream(cut, strip, source, pDes, answer)
                               : SendRows(cut, strip, Destination(pDes, source, Room::AS_GIVEN, state), answer);
    return outcome.Failed() ? outcome : Advance(cut, strip, answer);
}

// A page of one piece: the stream, or without one the raw source.
StreamCropAnswer CropPage(const JpegPicture &picture, const ConstPage &source, JpegBytes stream,
                          const StreamCropRequest &request, std::uint8_t **pDes)
{
    // A stream that is not empty decides what is read. The source then serves only to tell the
    // destination about the caller's raw page.
    const bool bJpeg = !stream.empty();
    const JpegPiece piece = {bJpeg ? stream : JpegBytes(source.pPixels, source.Extent()), picture.nHeight};
    const PiecedPage page = {picture, bJpeg, source.nBytesPerLine, {&piece, 1}};
    StreamCropState state;
    Cut cut = {PAGE, page, request, state};
    StreamCropAnswer answer;
    const Outcome outcome = CutWhole(cut, source, pDes, answer);
    return Finish(cut, outcome, answer);
}

// For calls that end before there is a Cut. All but the outcome keeps its default.
StreamCropAnswer Failure(Outcome outcome)
{
    QM_LOG(PAGE, "Error!!Ordavel Jpeg failed: Out=%d, Status=%d\n", outcome.lResult, outcome.lStatus);
    return {outcome};
}
} // namespace
} // namespace jpeg

using namespace jpeg;

StreamCropAnswer JPGVeDoziCrop(const ConstPage &page, Resolution resolution, const StreamCropRequest &request,
                               std::uint8_t **pDes)
{
    constexpr int LONG_INCHES = 32;
    constexpr std::uint8_t INTERIM_QUALITY = 0x2C;
    // CheckCall tests this too, but the page may be encoded below before CheckCall runs.
    if (!page.IsEmpty() && page.nBytesPerLine < BytesOfPixels(page.nWidth, page.format))
        return Failure(BAD_DATA);
    JpegPicture picture = {page.nWidth, page.nHeight, page.format, resolution};
    // A stream takes the place of the page only when it is complete, so that the rows can be read where they lie.
    const bool bInPlace = page.pPixels == *pDes && page.Bits() >= 8 && !request.bJpegOut;
    // A page in place whose height is at least 32 times the resolution goes straight to the
    // interim stream. At 300 dpi 9599 rows are still tried directly, while 9600 are not.
    if (!bInPlace || page.nHeight / LONG_INCHES < resolution.nY) {
        const StreamCropAnswer answer = CropPage(picture, page, {}, request, pDes);
        // Only a page in place that lacked memory goes on, since turning it into a stream frees
        // its block for the result.
        if (!bInPlace || answer.outcome != NO_MEMORY)
            return answer;
        QM_LOG(PAGE, "Warning!!Memory allocated failed, convert to Jpeg.\n");
    }
    QM_LOG(PAGE, "Convert RAW image into Jpeg format.\n");
    JpegStream stream;
    if (const Outcome encoded = EncodeJpeg(page, {resolution, INTERIM_QUALITY, true}, stream); encoded.Failed())
        return Failure(encoded);
    // The rows now come from the stream, so the format is plain RGB or GRAY and no longer the
    // channel order of the raw page.
    picture.format = page.IsColor() ? Format::RGB : Format::GRAY;
    return CropPage(picture, page, stream, request, pDes);
}

StreamCropAnswer JPGVeDoziCrop(JpegBytes stream, Resolution resolution, const StreamCropRequest &request,
                               std::uint8_t **pDes)
{
    JpegImageInfo info;
    if (const Outcome read = jpgGetJFIFImageInfo(stream, info); read.Failed())
        return Failure(read);
    if (info.nHeight > MOST_PAGE_ROWS)
        return Failure(BAD_DATA);
    // Each axis is chosen by itself: the stream's value if it is positive, otherwise the caller's.
    info.resolution = {info.resolution.nX > 0 ? info.resolution.nX : resolution.nX,
                       info.resolution.nY > 0 ? info.resolution.nY : resolution.nY};
    if (stream.data() != *pDes || request.bJpegOut) // a new stream is handed over when the old one has been read
        return CropPage(info, {}, stream, request, pDes);
    // A raw result would be written into *pDes while the stream there is still being decoded, so
    // the decoder reads a copy that lives until CropPage returns.
    JpegStream copy;
    return copy.Append(stream) ? CropPage(info, {}, copy, request, pDes) : Failure(NO_MEMORY);
}

// Each call makes a new Cut and reader, and only the state carries the progress. The caller passes
// the same page, request and state until the status is no longer SS_NOPAGEFINISHED.
StreamCropAnswer JPGVeDoziCropStrip(const PiecedPage &page, const StreamCropRequest &request, StreamCropState &state,
                                    std::uint8_t **pDes)
{
    Cut cut = {STRIPS, page, request, state};
    StreamCropAnswer answer;
    const Outcome outcome = CutNextStrip(cut, pDes, answer);
    return Finish(cut, outcome, answer);
}
