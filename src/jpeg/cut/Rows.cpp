// The way of the rows through a stream crop: out of their piece, between the padding, and into a page or a stream.
#include "base/Threads.h"
#include "jpeg/cut/Assembler.h"
#include "jpeg/cut/Cut.h"
#include "jpeg/own/OwnCodec.h"
#include "jpeg/turbo/TurboCodec.h"

#include <cstring>

namespace jpeg
{
namespace
{
// A fourth byte is 0.
void PutColor(std::uint8_t *pPixel, const PixelLayout &layout, Rgb color)
{
    pPixel[layout.nRed] = color.byRed;
    pPixel[layout.nGreen] = color.byGreen;
    pPixel[layout.nBlue] = color.byBlue;
    if (layout.nPad >= 0)
        pPixel[layout.nPad] = 0;
}

// Builds the first row pixel by pixel and copies it to the rows below. An empty area must leave
// first, because padding of no width or height is usual here and there is no first row to write.
void FillWithPad(const Page &area, Rgb pad)
{
    if (area.IsEmpty())
        return;
    // The sum is taken from the old colours before any of the three is replaced. Red 255, 0, 0
    // gives 76.245 + 0.5, so level 76.
    if (!area.IsColor())
        pad.byRed = pad.byGreen = pad.byBlue =
            std::uint8_t(0.299 * pad.byRed + 0.587 * pad.byGreen + 0.114 * pad.byBlue + 0.5);
    for (int x = 0; x < area.nWidth; ++x)
        PutColor(area.pPixels + x * area.PixelBytes(), LayoutOf(area.format), pad);
    for (int y = 1; y < area.nHeight; ++y)
        std::memcpy(area.Row(y), area.pPixels, std::size_t(area.RowBytes()));
}

// The part of the next rows that lies in the range. Empty for no rows.
Outcome ReadContent(Cut &cut, int nRows, ConstPage &content)
{
    // nRows falls below zero once a block starts under the content: with 200 content rows, the
    // block at 256 asks for -56. The caller then gets an empty page and pads the whole block.
    content = {};
    if (nRows < 1)
        return SUCCESS;
    if (const Outcome read = cut.reader.Read(nRows, content); read.Failed())
        return cut.CodecFailed(read);
    content = content.Region(cut.state.nRangeLeft, 0, cut.state.nRangeRight - cut.state.nRangeLeft, nRows);
    // An outcome that does not count as failed becomes SUCCESS here. Damage is not lost, since the
    // reader keeps it in m_bDamaged.
    return SUCCESS;
}

// Lays content and padding into one block. With nPadLeft 50, content 1600 wide and a block of
// 1700, the right padding starts at 1650. Without content nRows is 0, and the last fill covers the
// whole block.
void Compose(const Cut &cut, const ConstPage &content, const Page &block)
{
    const int nLeft = cut.state.nPadLeft, nRight = nLeft + content.nWidth, nRows = content.nHeight;
    if (content) {
        FillWithPad(block.Region(0, 0, nLeft, nRows), cut.request.pad);
        CopyColors(content, block.Region(nLeft, 0, content.nWidth, nRows));
        FillWithPad(block.Region(nRight, 0, block.nWidth - nRight, nRows), cut.request.pad);
    }
    FillWithPad(block.Region(0, nRows, block.nWidth, block.nHeight - nRows), cut.request.pad);
}

Outcome EncodeBlock(const Cut &cut, const ConstPage &block, JpegStream &stream)
{
    const std::uint8_t byQuality = cut.request.byQuality;
    // Needs a quality that SamplingOf accepts. CheckCall has refused any other for a JPEG result.
    const Sampling sampling = *SamplingOf(byQuality);
    stream.Clear();
    if (jpgDoRunLibJPEG())
        return jpgLibJPEGEncoder(block, cut.page.resolution, QualityOf(byQuality), sampling, stream);
    // Only the low four bits count: 0x2C gives 12, so (12 + 5) * 5 = 85.
    const int nQuality = ((byQuality & 0x0F) + 5) * 5; // 25 to 100: not the scale of whole pages
    return jpgTranslateMessage(QMJPGJpegEncoder(block, {cut.page.resolution, nQuality, sampling}, stream));
}
} // namespace

// Adds up piece heights until one holds row y. With pieces of 1000 rows, row 2500 lies in the
// third, whose top is 2000, and a decoder then skips 500 rows. Pieces that end before y give
// BAD_DATA.
Outcome PieceReader::Seek(int y)
{
    std::int64_t llTop = 0;
    for (const JpegPiece &piece : m_page.pieces) {
        if (y < llTop + piece.nHeight) {
            // OpenPiece works out the rows to skip from m_y and m_nPieceTop, so both are set
            // before it is called.
            m_y = y;
            m_nPieceTop = int(llTop);
            m_nPieceEnd = int(std::min<std::int64_t>(llTop + piece.nHeight, m_page.nHeight));
            return OpenPiece(piece);
        }
        llTop += piece.nHeight;
    }
    return BAD_DATA;
}

// A raw piece becomes a view of its bytes once they are known to hold all its rows. A JPEG piece
// is opened, compared with the page and decoded up to row m_y.
Outcome PieceReader::OpenPiece(const JpegPiece &piece)
{
    if (!m_page.bJpeg) {
        m_raw = {piece.bytes.data(), m_page.nWidth, piece.nHeight, m_page.nBytesPerLine, m_page.format};
        return m_raw.Extent() <= piece.bytes.size() ? SUCCESS : BAD_DATA;
    }
    if (const Outcome opened = m_decoder.Open(piece.bytes, m_color == Format::GRAY ? Format::RGB : m_color);
        opened.Failed())
        return opened;
    const JpegPicture &picture = m_decoder.Picture();
    if (picture.nWidth != m_page.nWidth || picture.nHeight < piece.nHeight || picture.format != m_color)
        return BAD_DATA;
    // One block serves all pieces, so decoded rows last only until the next Read.
    if (!m_block)
        m_block = MakePageRetry(m_page.nWidth, std::min(BLOCK_ROWS, m_page.nHeight), m_color);
    return m_block ? m_decoder.Skip(m_y - m_nPieceTop) : NO_MEMORY;
}

// The caller keeps nRows within the open piece, and within BLOCK_ROWS for a JPEG. Raw rows are
// given where they lie, without a copy.
Outcome PieceReader::Read(int nRows, ConstPage &rows)
{
    QM_LOG(LOG_DETAIL, "Read input strip image, nPosY=%d, nStripLines=%d\n", m_y, nRows);
    const int yInPiece = m_y - m_nPieceTop;
    m_y += nRows;
    if (!m_page.bJpeg) {
        rows = m_raw.Region(0, yInPiece, m_raw.nWidth, nRows);
        return SUCCESS;
    }
    const Page lines = m_block.Region(0, 0, m_block.nWidth, nRows);
    rows = lines;
    const Outcome read = m_decoder.Read(lines);
    m_bDamaged |= read == JPEG_DAMAGED;
    return read;
}

Outcome CopyRows(Cut &cut, int nContent, const Page &rows)
{
    for (int y = 0; y < rows.nHeight; y += BLOCK_ROWS) {
        const int nBlockRows = std::min(BLOCK_ROWS, rows.nHeight - y);
        ConstPage content;
        if (const Outcome read = ReadContent(cut, std::min(nBlockRows, nContent - y), content); read.Failed())
            return read;
        QM_LOG_AS(LOG_DETAIL, cut.log.szFunction, "Save output image with RAW. Send output image...\n");
        Compose(cut, content, rows.Region(0, y, rows.nWidth, nBlockRows));
    }
    return SUCCESS;
}

// Encodes each block as a JPEG of its own and lets the writer join them. For 300 rows with 200 of
// content the blocks have 128, 128 and 44 rows; the second holds 72 content rows, the third none.
Outcome EncodeRows(Cut &cut, int nContent, int nRows, JpegStream &stream)
{
    const int nWidth = cut.state.nDesWidth;
    JFIFWriter writer = {nRows, cut.page.resolution};
    JpegStream strip;
    PageBuffer padded;
    for (int y = 0; y < nRows; y += BLOCK_ROWS) {
        const int nBlockRows = std::min(BLOCK_ROWS, nRows - y);
        ConstPage block;
        if (const Outcome read = ReadContent(cut, std::min(nBlockRows, nContent - y), block); read.Failed())
            return read;
        // A block that the content fills is encoded straight from the reader's rows. Only one that
        // needs padding is composed in a page of its own.
        if (block.nWidth < nWidth || block.nHeight < nBlockRows) {
            if (!padded && !(padded = MakePageRetry(nWidth, nBlockRows, cut.format))) // no later block is higher
                return cut.LackOfMemory(BytesOfPixels(nWidth, cut.format) * nBlockRows);
            const Page composed = padded.Region(0, 0, nWidth, nBlockRows);
            Compose(cut, block, composed);
            block = composed;
        }
        if (const Outcome encoded = EncodeBlock(cut, block, strip); encoded.Failed())
            return cut.CodecFailed(encoded);
        if (const int nMessage = jpgJFIFWrite(writer, strip); nMessage < 0)
            return cut.StepFailed(nMessage);
    }
    QM_LOG_AS(LOG_INNER, cut.log.szFunction, "Save output with Jpeg image. Send output image...\n");
    // The caller's stream is set only when every block is in it.
    stream = std::move(writer.stream);
    return SUCCESS;
}
} // namespace jpeg

void CopyColors(const ConstPage &src, const Page &dst)
{
    if (src.format == dst.format)
        return CopyPixels(src, dst);
    // Each row is converted on its own, so the rows may be shared out among threads.
    ForRows(src.nHeight, [&](int y) {
        const PixelLayout from = LayoutOf(src.format), to = LayoutOf(dst.format);
        const std::uint8_t *pFrom = src.Row(y);
        std::uint8_t *pTo = dst.Row(y);
        for (int n = src.nWidth; n > 0; --n, pFrom += from.nBits / 8, pTo += to.nBits / 8)
            jpeg::PutColor(pTo, to, {pFrom[from.nRed], pFrom[from.nGreen], pFrom[from.nBlue]});
    });
}
