// A page as the modules pass it around: where its pixels are, how many there are, and how they lie in memory.
#pragma once

#include "base/Buffer.h"
#include "Quillmarch.h"

#include <cstddef>
#include <cstdint>

// The first five are the scan modes of the interface. X is a byte without meaning. Black and white has 8 pixels a
// byte, the leftmost in the highest bit, 1 for white.
enum class Format : std::uint8_t {
    NONE = 0,
    BW = BWIMAGE,
    GRAY = GRAYIMAGE,
    RGB = COLORIMAGE,
    RGBX = COLORIMAGE_RGBX,
    XRGB = COLORIMAGE_XRGB,
    BGR,
    BGRX,
};

struct PixelLayout {
    int nBits;                     // of a whole pixel
    int nSequence;                 // its code for comGetRGBChannelSequence
    int nRed, nGreen, nBlue, nPad; // offsets in bytes; a gray level is all three colours; -1 for no fourth byte
};

constexpr PixelLayout LayoutOf(Format format)
{
    // clang-format off
    switch (format) {
    case Format::BW:   return { 1, 0, 0, 0, 0, -1};
    case Format::GRAY: return { 8, 0, 0, 0, 0, -1};
    case Format::RGB:  return {24, 1, 0, 1, 2, -1};
    case Format::RGBX: return {32, 2, 0, 1, 2,  3};
    case Format::BGR:  return {24, 3, 2, 1, 0, -1};
    case Format::BGRX: return {32, 4, 2, 1, 0,  3};
    case Format::XRGB: return {32, 5, 1, 2, 3,  0};
    default:           return { 0, 0, 0, 0, 0, -1};
    }
    // clang-format on
}

// Of InImage.ScanMode or OutImage.OutMode; NONE where the low 7 bits are no single scan mode.
constexpr Format FormatOfMode(unsigned unMode)
{
    const unsigned unCode = unMode & 0x7F;
    return unCode <= COLORIMAGE_XRGB && (unCode & (unCode - 1)) == 0 ? Format(unCode) : Format::NONE;
}

// The bytes that so many pixels take.
constexpr std::int64_t BytesOfPixels(std::int64_t llPixels, Format format)
{
    return (llPixels * LayoutOf(format).nBits + 7) / 8;
}

struct Resolution {
    int nX = 0, nY = 0; // dots per inch
};

// A view: the pixels are somebody else's. Lines may be padded, and the last one may end with its pixels.
template <class Byte> struct PageView {
    Byte *pPixels = nullptr;
    int nWidth = 0, nHeight = 0;
    int nBytesPerLine = 0;
    Format format = Format::NONE;

    explicit operator bool() const { return pPixels != nullptr; }
    operator PageView<const Byte>() const requires(!std::is_const_v<Byte>)
    {
        return {pPixels, nWidth, nHeight, nBytesPerLine, format};
    }

    Byte *Row(int y) const { return pPixels + std::ptrdiff_t(y) * nBytesPerLine; }
    int Bits() const { return LayoutOf(format).nBits; }
    int PixelBytes() const { return Bits() / 8; } // 0 in black and white
    int RowBytes() const { return int(BytesOfPixels(nWidth, format)); }
    bool IsColor() const { return Bits() > 8; }
    bool IsEmpty() const { return nWidth <= 0 || nHeight <= 0; }
    bool IsPacked() const { return nBytesPerLine == RowBytes(); }
    // From the first byte to the last pixel.
    std::uint64_t Extent() const { return IsEmpty() ? 0 : std::uint64_t(nHeight - 1) * nBytesPerLine + RowBytes(); }

    // In black and white it begins with the byte that holds x.
    PageView Region(int x, int y, int nRegionWidth, int nRegionHeight) const
    {
        return {Row(y) + std::ptrdiff_t(x) * Bits() / 8, nRegionWidth, nRegionHeight, nBytesPerLine, format};
    }
};

using Page = PageView<std::uint8_t>;
using ConstPage = PageView<const std::uint8_t>;

// Rows that follow one another without a gap.
template <class Byte> PageView<Byte> PackedView(Byte *pPixels, int nWidth, int nHeight, Format format = Format::GRAY)
{
    return {pPixels, nWidth, nHeight, int(BytesOfPixels(nWidth, format)), format};
}

// A page that owns its pixels, for the time of a call as every Buffer.
struct PageBuffer : Page {
    Buffer<std::uint8_t> block;
};

// A page that outlives the call which made it:  lasting = Keep(MakePageRetry(...)).  Emptied by  lasting = {}.
struct LastingPage : Page {
    LastingBuffer<std::uint8_t> block;
};

inline LastingPage Keep(PageBuffer &&page)
{
    if (!page)
        return {};
    return {page, Keep(std::move(page.block))};
}

// A new packed page. It tests false when there is no memory, and for a size that is 0, negative or too large.
PageBuffer MakePage(int nWidth, int nHeight, Format format = Format::GRAY, std::uint16_t unFlags = 0);
PageBuffer MakePageRetry(int nWidth, int nHeight, Format format = Format::GRAY); // as MakeBufferRetry

// A view without pixels overlaps nothing, also where the other lies less than a page above address 0.
bool Overlap(const ConstPage &first, const ConstPage &second);

// Pixels only, never the padding. The pages have the same size and format, and do not overlap.
void CopyPixels(const ConstPage &src, const Page &dst);
PageBuffer CopyOfPage(const ConstPage &page); // packed

// For code that takes rows without gaps: the page's own where they are packed already, else a copy. It tests false when
// there is no memory for the copy.
struct PackedPage : ConstPage {
    Buffer<std::uint8_t> copy;
};

PackedPage Packed(const ConstPage &page);
PackedPage PackedWithoutPad(const ConstPage &page); // and pixels of four bytes become RGB
