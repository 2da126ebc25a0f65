// The EXIF segment, of which the library knows the resolution and two texts.
#pragma once

#include "jpeg/stream/Segments.h"

namespace jpeg
{
bool IsExif(const Segment &segment);

// These two take a segment that IsExif.
bool HasTiffHeader(const Segment &segment);
Resolution ResolutionOfExif(const Segment &segment); // 0 where it tells none

void jpgWriteEXIFAPP1(const EXIFImageInfo &info, StreamWriter &out);

// Both give a message. The reader fills the texts that it finds, up to their zero, and leaves the others.
int QMJPGReadEXIFImageInfo(JpegBytes stream, EXIFImageInfo &info);
int QMJPGWriteEXIFImageInfo(const EXIFImageInfo &info, JpegBytes source, JpegStream &stream);
} // namespace jpeg
