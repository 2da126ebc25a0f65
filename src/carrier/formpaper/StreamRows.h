// The rows of a stream that have come in and not yet left with a page.
#pragma once

#include "carrier/formpaper/Common.h"

namespace formpaper
{
// Row 0 is the top of the page in hand; the last rows of the page before it lie above.
class StreamRows
{
  public:
    // False, here and in Append, when there is no memory.
    bool Start(int nWidth, Format format, int nRoom);
    // A strip of another width is cut, or filled up with black. A block that must grow gets so many rows to spare.
    bool Append(const ConstPage &strip, int nSpare);
    // Row nRows becomes row 0, and up to nKept rows stay above it. Gives the rows by which it has really moved.
    int Shift(int nRows, int nKept);

    explicit operator bool() const { return bool(m_pixels); }
    int Width() const { return m_pixels.nWidth; }
    Format PixelFormat() const { return m_pixels.format; }
    int Height() const { return m_nHeight; }
    int HeightTop() const { return m_nHeightTop; }
    int Room() const { return m_pixels.nHeight; }
    Area Rows(Span rows) const;

  private:
    bool MoveToNewBlock(int nWidth, Format format, std::int64_t llRoom);
    void MoveToStart();

    LastingPage m_pixels, m_lum; // the second for colour only
    int m_nOrigin = 0;           // where row 0 lies in them
    int m_nHeightTop = 0, m_nHeight = 0;
};
} // namespace formpaper
