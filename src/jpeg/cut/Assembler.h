// Joins the streams of strips that were encoded one by one into the stream of one picture, without decoding them.
#pragma once

#include "jpeg/Common.h"
#include "jpeg/stream/Segments.h"

namespace jpeg
{
constexpr int MOST_RESTART_MCUS = 65535; // a DRI segment has 16 bits for them

// A baseline stream with a single scan, taken apart where it lies.
struct StripStream {
    JpegBytes header;           // from the SOI to the end of the SOS segment
    JpegBytes data;             // the coded picture, without the EOI
    std::size_t nHeightPos = 0; // of the frame's height in the header
    int nWidth = 0, nHeight = 0, nBitsPerPixel = 0;
    Sampling sampling; // of the first component, as the frame has it
    int nRestartInterval = 0;
    bool bAdobe = false; // it has an APP14 segment
};

// None for another kind of stream, and for one that is cut off or has more than restart markers in its data.
std::optional<StripStream> SplitStrip(JpegBytes stream);

// Whether two strips have the same width, sampling and tables. Their restart intervals are not compared.
bool SameCoding(const StripStream &first, const StripStream &second);

// The MCUs of a strip, whose height must be a multiple of 16. Gives a message: they may not fit a restart interval.
int jpgJFIFGetDRI(Sampling sampling, int nBitsPerPixel, int nWidth, int nHeight, int &nMCUs);

struct JFIFWriter {
    int lHeight = 0; // of the whole picture
    Resolution resolution;

    JpegStream stream = {};      // complete with the strip that reaches that height
    JpegStream firstHeader = {}; // for comparing
    StripStream first = {};
    int lStripIndex = 0, nRows = 0;
};

// Appends a strip and gives a message. All strips are coded alike, have no restart markers unless there is only one,
// and are as high as the first, but for a shorter last one. A strip that is refused changes nothing.
int jpgJFIFWrite(JFIFWriter &writer, JpegBytes strip);
} // namespace jpeg
