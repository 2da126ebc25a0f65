// The steps of the stream crop.
#pragma once

#include "base/Log.h"
#include "jpeg/Decoder.h"
#include "jpeg/StreamCrop.h"

namespace jpeg
{
constexpr int BLOCK_ROWS = 128; // read at a time, and encoded into one restart interval

// Reads a page from top to bottom, a block at a time. The pieces are raw or JPEG; one of them is open.
class PieceReader
{
  public:
    // JPEG colour is decoded into the format given.
    PieceReader(const PiecedPage &page, Format color) : m_page(page), m_color(color) {}

    Outcome Seek(int y); // opens the piece that holds the row; BAD_DATA where there is none
    int RowsLeftInPiece() const { return m_nPieceEnd - m_y; }
    Outcome Read(int nRows, ConstPage &rows); // at most a block, within the piece; they last until the next call
    bool HasMetDamage() const { return m_bDamaged; }

  private:
    Outcome OpenPiece(const JpegPiece &piece);

    const PiecedPage &m_page;
    Format m_color;
    int m_y = 0, m_nPieceTop = 0, m_nPieceEnd = 0;
    ConstPage m_raw;
    Decoder m_decoder;
    PageBuffer m_block;
    bool m_bDamaged = false;
};

// One call of either entry.
struct Cut {
    LogForm log; // names the entry
    const PiecedPage &page;
    const StreamCropRequest &request;
    StreamCropState &state;
    Format format = !request.bJpegOut && LayoutOf(page.format).nBits > 8 ? request.color : page.format; // of the result
    PieceReader reader{page, format};

    // Each logs why the call ends, and gives the outcome.
    Outcome Refuse(Outcome outcome) const;
    Outcome CodecFailed(Outcome outcome) const;
    Outcome StepFailed(int nMessage) const;
    Outcome LackOfMemory(std::uint64_t unSize) const;
};

// Both make the next rows of the result from nContent rows of the reader, and padding below them.
Outcome CopyRows(Cut &cut, int nContent, const Page &rows);
Outcome EncodeRows(Cut &cut, int nContent, int nRows, JpegStream &stream);
} // namespace jpeg
