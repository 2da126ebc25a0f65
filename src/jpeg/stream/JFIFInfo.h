// What the own codec knows about one picture, and how that is read from a stream.
#pragma once

#include "jpeg/Arena.h"
#include "jpeg/Common.h"
#include "jpeg/stream/Tables.h"

namespace jpeg
{
constexpr int TABLE_SLOTS = 4, COLOR_COMPONENTS = 3;

struct JFIFComponent {
    std::uint8_t byHSamp = 1, byVSamp = 1; // its blocks in an MCU, 1 or 2 each way
    std::uint8_t byQuantTbId = 0, byDCTbId = 0, byACTbId = 0;
};

// The headers. Plain data of some 30 KB.
struct JFIFInfo {
    int lSOFMarker = 0;
    int lWidth = 0, lHeight = 0;
    Resolution resolution;
    int lComponents = 0;    // 1 or 3
    bool lAdobeRGB = false; // the three are red, green and blue, not YCbCr
    JFIFComponent aComponents[COLOR_COMPONENTS];
    int lMCUWidth = BLOCK_SIDE, lMCUHeight = BLOCK_SIDE;
    int lStripMCUCount = 0; // the restart interval; 0 for none
    JFIFQuantTb aQuantTb[TABLE_SLOTS];
    JFIFHuffTb aDCHuffTb[TABLE_SLOTS], aACHuffTb[TABLE_SLOTS];

    std::span<const JFIFComponent> Components() const { return {aComponents, std::size_t(lComponents)}; }
    int MCUsAcross() const { return DivideUp(lWidth, lMCUWidth); }
    int MCUCount() const { return MCUsAcross() * DivideUp(lHeight, lMCUHeight); }
    int MCUsPerStrip() const { return lStripMCUCount > 0 ? lStripMCUCount : MCUCount(); }
    int StripCount() const { return DivideUp(MCUCount(), MCUsPerStrip()); }
};

// The picture data without stuffing and markers, one piece for each restart interval that the stream really has.
struct EntropyData {
    static constexpr int PADDING = 8; // zeros behind the last byte, so that bits can be fetched eight bytes at a time

    const std::uint8_t *pBytes = nullptr;
    const std::uint32_t *punStarts = nullptr; // of the pieces, and the end of the last one
    int nPieces = 0;
    bool bDamaged = false; // a marker stood where none belongs
};

// Reads the headers up to the first scan and gives a message. While libjpeg-turbo is in use, kinds of streams that only
// it decodes are accepted, and the tables are not read.
int jpgReadJFIFHeaders(JpegBytes stream, JFIFInfo &info);

// Reads a baseline stream for decoding: on success every table that a component names is there and built.
int jpgReadJFIFInfo(JpegBytes stream, JFIFInfo &info, EntropyData &data, Arena &memory);

// The JFIF density where it has a unit, else that of the EXIF segment, else 0.
Resolution ResolutionOfStream(JpegBytes stream);

// Replaces the stream by a copy where its frame does not name the lines that the picture really has: a scanner that
// learns the length of a page only at its end names it in a DNL segment in front of the EOI. False when there is no
// memory.
bool PutLineCountInFrame(JpegBytes &stream, Arena &memory);
} // namespace jpeg
