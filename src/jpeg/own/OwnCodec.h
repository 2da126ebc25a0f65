// The library's own baseline codec. Its functions give a message, for jpgTranslateMessage.
#pragma once

#include "jpeg/Arena.h"
#include "jpeg/Common.h"

namespace jpeg
{
struct OwnDecoder; // lives in the arena, and needs the stream no more

// Loads a stream. The picture gets the format that is asked for, or GRAY.
int QMJPGWriteJFIF(JpegBytes stream, Format color, Arena &memory, OwnDecoder *&pDecoder, JpegPicture &picture);

// Fills the page, which is as wide as the picture, with the next lines. JPGMsg_DamagedData where some are lost.
int QMJPGJpegDecoderStrip(OwnDecoder &decoder, const Page &lines);

struct OwnSettings {
    Resolution resolution;
    int nQuality; // 1 to 100
    Sampling sampling;
    bool bCompact = false;  // one restart interval, and so one thread
    bool bAdobeRGB = false; // red, green and blue are coded as they are
};

// Of a gray or colour page that has pixels.
int QMJPGJpegEncoder(const ConstPage &page, const OwnSettings &settings, JpegStream &stream);
} // namespace jpeg
