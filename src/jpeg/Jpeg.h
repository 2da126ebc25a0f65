// JPEG streams from pages and pages from streams. libjpeg-turbo does the coding; the library's own baseline codec takes
// over where that is switched off or refuses a picture. The two give slightly different pixels and bytes.
// Everything here runs inside a guard, on any number of threads at once.
#pragma once

#include "base/List.h"
#include "base/Outcome.h"
#include "image/Page.h"

#include <span>

using JpegBytes = std::span<const std::uint8_t>;
using JpegStream = List<std::uint8_t>;

constexpr int JPEG_MAX_SIDE = 65535;

// The picture is complete, but parts of it are gray or wrong.
constexpr Outcome JPEG_DAMAGED = {0, SS_ILLEGALDATA};

struct JpegPicture {
    int nWidth = 0, nHeight = 0;
    Format format = Format::NONE;
    Resolution resolution; // 0 where the stream tells none
};

struct JpegImageInfo : JpegPicture { // GRAY or RGB
    int nMCUWidth = 0, nMCUHeight = 0, nMCUCount = 0;
    int nStripCount = 0;    // restart intervals
    int nStripMCUCount = 0; // 0 without restart markers
};

// From the headers alone, so the size may be a lie: ask JpegCanHold before you take memory for it.
Outcome jpgGetJFIFImageInfo(JpegBytes stream, JpegImageInfo &info);

// False for a picture so large that the stream could not code a sixteenth of it, or with bWhole all of it. The decoders
// refuse those.
bool JpegCanHold(JpegBytes stream, int nWidth, int nHeight, bool bWhole = false);

struct JpegDecodeRequest {
    JpegBytes stream;
    Format color = Format::RGB; // of a colour picture; gray stays gray
    int nStripStart = 0;
    int nStripLines = 0;   // 0: the whole picture
    int nBytesPerLine = 0; // of the strips after the first, with libjpeg-turbo; all other results are packed
};

struct DecodedJpeg : JpegPicture {
    int nBytesPerLine = 0;
};

// The lines go to *pDes by the rule of Destination; it may hold the stream itself. A picture with lines left stays open
// under byImageId, which is 0 otherwise. After a fault the id is still to be released.
Outcome DecodeJpeg(const JpegDecodeRequest &request, std::uint8_t &byImageId, std::uint8_t **pDes,
                   DecodedJpeg &decoded);
void jpgReset(std::uint8_t &byImageId); // closes the picture, if there is one, and sets the id to 0

struct JpegEncodeRequest {
    Resolution resolution;
    std::uint8_t byQuality = 0; // JPEGQuality of the record
    bool bCompact = false;      // the own codec writes no restart markers
};

// Of a gray or colour page in any layout.
Outcome EncodeJpeg(const ConstPage &page, const JpegEncodeRequest &request, JpegStream &stream);

// For a stream that comes from outside and names the lines of its picture only at its end, where few readers look.
void jpgPutHeightInFrame(std::span<std::uint8_t> stream, int nHeight);

// Into *pDes by the rule of Destination; a new block has 4 MB to spare. The source is the page that *pDes may hold.
Outcome HandOverJpeg(std::uint8_t **pDes, JpegBytes stream, const ConstPage &source = {});

// A stream without the texts gives empty ones. After a failure the record is as it was.
Outcome jpgReadEXIFImageInfo(JpegBytes stream, EXIFImageInfo &info);
// A copy of the stream whose EXIF segment holds the two texts and nothing else.
Outcome jpgWriteEXIFImageInfo(JpegBytes source, const EXIFImageInfo &info, JpegStream &stream);

void StartJpeg(); // reads the choice of the codec from the settings
void ResetJpeg(); // closes all open pictures
