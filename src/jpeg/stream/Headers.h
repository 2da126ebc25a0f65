// Writes the segments of a baseline stream.
#pragma once

#include "jpeg/stream/JFIFInfo.h"
#include "jpeg/stream/Segments.h"

namespace jpeg
{
// The frame as the library writes it: luminance with the tables of slot 0, chrominance with those of slot 1, and the
// default Huffman tables in them. Gray ignores the sampling.
void DescribeBaseline(JFIFInfo &info, int nWidth, int nHeight, bool bColor, Sampling sampling);

constexpr int AC_TABLE = 0x10; // added to the slot of a Huffman table

void WriteColorSpace(StreamWriter &out, bool bAdobeRGB, Resolution resolution); // APP14, or APP0 with the resolution
void WriteComment(StreamWriter &out, std::string_view text);
void WriteQuantTable(StreamWriter &out, int nSlot, const JFIFQuantTb &table);
void WriteFrame(StreamWriter &out, const JFIFInfo &info);
void WriteHuffmanTable(StreamWriter &out, int nClassAndSlot, const JFIFHuffTb &table);
void WriteRestartInterval(StreamWriter &out, int nMCUs);
void WriteScanHeader(StreamWriter &out, const JFIFInfo &info);

// A whole stream from the headers and the data of each restart interval, which is not stuffed yet. Gives a message.
int jpgWriteJFIFInfo(const JFIFInfo &info, std::span<const JpegBytes> intervals, JpegStream &stream);
} // namespace jpeg
