// One picture that is decoded from top to bottom, in strips of any height, by either codec. It needs no id, and on the
// stack of a guarded body it is freed after a fault like a Buffer; like one, it is not for another guard's body to
// open.
#pragma once

#include "jpeg/Arena.h"
#include "jpeg/Jpeg.h"

namespace jpeg
{
struct OwnDecoder;
struct TurboDecoder;

class Decoder
{
  public:
    // With libjpeg-turbo where that is in use and takes the stream, else with the own codec. Colour comes in the format
    // asked for, gray as it is. The stream is read where it lies. After a failure only another Open is allowed.
    Outcome Open(JpegBytes stream, Format color = Format::RGB);
    Outcome OpenWithOwnCodec(JpegBytes stream, Format color = Format::RGB);
    Outcome CopyStream(); // from here on the caller's may change or go

    const JpegPicture &Picture() const { return m_picture; }
    int NextLine() const { return m_nNextLine; }
    bool UsesLibJpeg() const { return m_pTurbo != nullptr; }

    // The page has the picture's width and format, and no more lines than are left: BAD_DATA otherwise. JPEG_DAMAGED is
    // no failure.
    Outcome Read(const Page &lines);
    Outcome Skip(int nLines);

    Arena &Memory() { return m_memory; }

  private:
    Arena m_memory;
    TurboDecoder *m_pTurbo = nullptr;
    OwnDecoder *m_pOwn = nullptr;
    JpegPicture m_picture;
    int m_nNextLine = 0;
};
} // namespace jpeg
