/*
 * Allocates, compares, copies and packs pages. Both page makers go through MakePacked, which
 * checks the size and leaves the allocation to a function passed in. The packing functions build
 * on CopyOfPage or ConvertPixels and return a page together with the block that owns it, if there
 * is one. Failed allocations come back as empty pages, so callers must test the result.
 */
#include "image/Page.h"

#include "base/Threads.h"
#include "image/PixelFormats.h"

#include <cstring>
#include <functional>
#include <utility>

namespace
{
template <class Make> PageBuffer MakePacked(int nWidth, int nHeight, Format format, Make make)
{
    const std::int64_t llRow = BytesOfPixels(nWidth, format);
    if (llRow < 1 || llRow > INT32_MAX || nHeight < 1)
        return {};
    Buffer<std::uint8_t> block = make(std::uint64_t(llRow) * nHeight);
    if (!block)
        return {};
    return {PackedView(block.get(), nWidth, nHeight, format), std::move(block)};
}

PackedPage AsPacked(PageBuffer page)
{
    // The view of the pixels is taken before the block moves out; braces evaluate from left to
    // right.
    return {page, std::move(page.block)};
}
} // namespace

PageBuffer MakePage(int nWidth, int nHeight, Format format, std::uint16_t unFlags)
{
    return MakePacked(nWidth, nHeight, format,
                      [=](std::uint64_t unSize) { return MakeBuffer<std::uint8_t>(unSize, unFlags); });
}

PageBuffer MakePageRetry(int nWidth, int nHeight, Format format)
{
    return MakePacked(nWidth, nHeight, format,
                      [](std::uint64_t unSize) { return MakeBufferRetry<std::uint8_t>(unSize); });
}

bool Overlap(const ConstPage &first, const ConstPage &second)
{
    // std::less orders pointers into unrelated blocks too, for which a plain < promises nothing.
    // Pages that merely touch do not overlap, but side-by-side regions of one buffer can, as their
    // rows interleave.
    const std::less<> before;
    return first && second && before(first.pPixels, second.pPixels + second.Extent()) &&
           before(second.pPixels, first.pPixels + first.Extent());
}

void CopyPixels(const ConstPage &src, const Page &dst)
{
    constexpr std::size_t LEAST_FOR_TEAM = 1 << 20; // less is copied in the time that the team takes to wake up
    if (src.IsEmpty())
        return;
    // The copy takes its size from src, so dst must have room for that many rows and bytes, and
    // memcpy forbids that the two overlap. Row by row, the padding of dst stays as it was.
    const auto copy = [&](int yFrom, int yTo) {
        const std::size_t nRowBytes = src.RowBytes();
        if (src.IsPacked() && dst.IsPacked())
            std::memcpy(dst.Row(yFrom), src.Row(yFrom), nRowBytes * (yTo - yFrom));
        else
            for (int y = yFrom; y < yTo; ++y)
                std::memcpy(dst.Row(y), src.Row(y), nRowBytes);
    };
    if (src.Extent() < LEAST_FOR_TEAM)
        copy(0, src.nHeight);
    else
        ForBands(src.nHeight, copy);
}

PageBuffer CopyOfPage(const ConstPage &page)
{
    PageBuffer copy = MakePage(page.nWidth, page.nHeight, page.format);
    if (copy)
        CopyPixels(page, copy);
    return copy;
}

PackedPage Packed(const ConstPage &page)
{
    // A page that is already packed is only borrowed: the block is null, and the caller's pixels
    // must outlive the result.
    return page.IsPacked() ? PackedPage{page, nullptr} : AsPacked(CopyOfPage(page));
}

PackedPage PackedWithoutPad(const ConstPage &page)
{
    if (page.Bits() != 32)
        return Packed(page);
    PageBuffer rgb = MakePage(page.nWidth, page.nHeight, Format::RGB);
    if (rgb)
        ConvertPixels(page, rgb);
    return AsPacked(std::move(rgb));
}
