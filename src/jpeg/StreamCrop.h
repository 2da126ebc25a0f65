// Crops a page of any length without holding its raster: to the rectangle that has content, to a fixed size, or both.
// Nothing is straightened. The page is raw rows or JPEG, and so is the result. Everything here runs inside a guard, on
// any number of threads at once.
#pragma once

#include "image/Rgb.h"
#include "jpeg/Jpeg.h"

// Some rows of a page: raw, or as a whole JPEG stream.
struct JpegPiece {
    JpegBytes bytes;
    int nHeight = 0;
};

struct PiecedPage : JpegPicture { // GRAY or RGB where the pieces are JPEG
    bool bJpeg = false;
    int nBytesPerLine = 0; // of raw pieces
    std::span<const JpegPiece> pieces;
};

struct StreamCropRequest {
    bool bCrop = false;      // to the content
    bool bFixedSize = false; // centred across and kept at the top; ignored with a size below 1
    int nFixedWidth = 0, nFixedHeight = 0;
    Rgb pad = {};               // round the content in a fixed size
    Format color = Format::RGB; // of a raw colour result; gray stays gray
    bool bJpegOut = false;
    std::uint8_t byQuality = 0; // JPEGQuality of the record
};

// Where the result lies in the page, and how much of it is out. All 0 before the first strip.
struct StreamCropState {
    int nRangeTop = 0, nRangeLeft = 0, nRangeRight = 0, nRangeBottom = 0; // right and bottom are exclusive
    int nPadLeft = 0;
    int nDesWidth = 0, nDesHeight = 0;
    int nNowPosOfPage = 0; // the next row of the result
    bool bDamaged = false; // a piece has decoded with errors
};

struct StreamCropAnswer {
    Outcome outcome;             // SS_NOPAGEFINISHED while strips follow; then SUCCESS or JPEG_DAMAGED
    int nWidth = 0, nHeight = 0; // of the whole result
    int nStripHeight = 0;        // the rows of this call
    Page rows = {};              // a raw result, packed, at *pDes
    std::uint32_t ulJpegSize = 0;
};

// A whole page in one call. *pDes follows the rule of Destination and may hold the source; memory of the caller's own
// has room for the raw result, and for 4 MB at least where that is JPEG. After a failure no new block is left there.
// A raw page whose place a raw result is to take goes through JPEG when it has 32 inches or more, or when there is no
// memory for a copy of the result: that costs less.
StreamCropAnswer JPGVeDoziCrop(const ConstPage &page, Resolution resolution, const StreamCropRequest &request,
                               std::uint8_t **pDes);
// The resolution is for a stream that tells none.
StreamCropAnswer JPGVeDoziCrop(JpegBytes stream, Resolution resolution, const StreamCropRequest &request,
                               std::uint8_t **pDes);

// The next strip of the result: what one piece has of it, and behind the last content the padding. Each JPEG strip is
// a stream of its own, of at most 65,408 rows. Into a null *pDes a raw strip above 32 MB comes in parts. After a
// failure the same strip comes again, and after the last one none. *pDes is as above, but holds no piece.
StreamCropAnswer JPGVeDoziCropStrip(const PiecedPage &page, const StreamCropRequest &request, StreamCropState &state,
                                    std::uint8_t **pDes);

// Between pages of one size that do not overlap: a copy, or colour in another layout, whose fourth byte is then 0.
void CopyColors(const ConstPage &src, const Page &dst);
