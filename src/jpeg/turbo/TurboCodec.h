// Coding through libjpeg-turbo.
#pragma once

#include "jpeg/Arena.h"
#include "jpeg/Common.h"

namespace jpeg
{
struct TurboDecoder; // lives in the arena

// The picture gets the format that is asked for, or GRAY. The stream is read where it lies.
Outcome jpgLibJPEGDecoderInitialize(JpegBytes stream, Format color, Arena &memory, TurboDecoder *&pDecoder,
                                    JpegPicture &picture);
Outcome CopyRestOfStream(TurboDecoder &decoder, Arena &memory);

// Fills the page, which is as wide as the picture, with the next lines. JPEG_DAMAGED from the first warning on.
Outcome jpgLibJPEGDecoderReadStrip(TurboDecoder &decoder, Arena &memory, const Page &lines);

// Of a gray or colour page that has pixels: baseline, with the standard Huffman tables and without restart markers.
Outcome jpgLibJPEGEncoder(const ConstPage &page, Resolution resolution, int nQuality, Sampling sampling,
                          JpegStream &stream);
} // namespace jpeg
