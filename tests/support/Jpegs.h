// JPEG streams for the tests, and writers and readers of them that are not ours.
#pragma once

#include "jpeg/Jpeg.h"
#include "support/Pages.h"

#include <string>

inline JpegBytes BytesOf(const std::string &stream)
{
    return {reinterpret_cast<const std::uint8_t *>(stream.data()), stream.size()};
}

inline std::string StringOf(JpegBytes stream)
{
    return {stream.begin(), stream.end()};
}

// Coloured paper with a field, print and noise, at 200 dpi.
DrawnPage JpegSample(int nWidth, int nHeight, Format format = Format::RGB);

// By the program cjpeg, with such options as "-progressive -sample 2x1".
std::string Cjpeg(const DrawnPage &page, const std::string &options = "");

// By the program djpeg, which must find nothing to warn of, and by stb_image. Gray or RGB; false when it is refused.
DrawnPage Djpeg(const std::string &stream, const std::string &options = "");
DrawnPage StbJpeg(const std::string &stream);

// A marker, the length and the data; and a stream with that behind its SOI.
std::string JpegSegment(int nMarker, const std::string &data);
std::string WithSegment(const std::string &stream, int nMarker, const std::string &data);

// Where the first such marker stands, or npos.
std::size_t PlaceOfMarker(const std::string &stream, int nMarker);

// Between the colours of two pages, in levels. 255 for pages of different sizes.
double MeanDifference(const DrawnPage &first, const DrawnPage &second);
