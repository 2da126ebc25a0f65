/*
 * Checks that a row rendered in one go has the same bytes as the same row rendered pixel by pixel,
 * on pages of several sizes and layouts. Random lines are laid through each page and clipped to it
 * before they are rendered both ways. Source and output each end with their buffer, so a step too
 * far leaves the memory. The random generators start from their default seed, so a failure comes
 * back on the next run.
 */
#include "crop/output/Interpolation.h"
#include "support/Pages.h"
#include "support/ShortBuffer.h"

#include <gtest/gtest.h>
#include <random>

using namespace crop;

namespace
{

// A page that ends where the memory does.
Page PageAtEnd(const ShortBuffer &memory, int nWidth, int nHeight, Format format)
{
    Page page = PackedView(memory.get(), nWidth, nHeight, format);
    // Extent must not exceed ShortBuffer::SIZE, or the pixels would start before the buffer.
    page.pPixels += ShortBuffer::SIZE - page.Extent();
    std::generate_n(page.pPixels, page.Extent(), std::minstd_rand());
    return page;
}

// A pixel that is asked for alone goes through the plain loop.
void ExpectSameAsOneByOne(const Interpolation &interpolation, const SourceLine &line, Span pixels, const Page &row)
{
    // Both rows start at 77, so a byte written before pixels.nFirst, or skipped in just one of the
    // two ways, shows in the comparison.
    std::fill_n(row.pPixels, row.Extent(), 77);
    std::vector<std::uint8_t> plain(row.Extent(), 77);
    interpolation.Render(line, pixels, row.pPixels);
    for (int i = pixels.nFirst; i < pixels.nEnd; ++i)
        interpolation.Render(line, {i, i + 1}, plain.data());
    ASSERT_TRUE(std::equal(plain.begin(), plain.end(), row.pPixels)) << line.dx << ", " << line.dy;
}

TEST(CropInterpolation, GivesTheSameBytesInVectorsAndStaysWithinItsBuffers)
{
    constexpr struct {
        Format from, to;
        int nWidth, nHeight;
    } PAGES[] = {{Format::GRAY, Format::GRAY, 170, 24},
                 {Format::GRAY, Format::GRAY, 12, 40},
                 {Format::RGB, Format::BGR, 150, 9},
                 {Format::RGB, Format::XRGB, 36, 36},
                 {Format::XRGB, Format::RGB, 42, 24}};
    const ShortBuffer sourceMemory, outputMemory;
    std::minstd_rand random;
    for (const auto &c : PAGES) {
        const RowTable rows = MakeRowTable(PageAtEnd(sourceMemory, c.nWidth, c.nHeight, c.from));
        const JoinedSource source = {rows, {0, c.nHeight}, {}};
        const Interpolation interpolation(source, c.to);
        // Between 8.2 and 8.3 degrees eight pixels begin to need a fourth row.
        for (const double dAngle : {0.0, 0.1, 2.0, 8.2, 8.3, 30.0, 89.0, 171.7, 171.8, 179.0, 180.0})
            for (int n = 0; n < 200; ++n) {
                // Through a point of the page, every third time in its last rows and columns.
                const auto Position = [&](int nSize) {
                    // Counts back from the last position on the page: with nSize 12 and n = 3 only
                    // columns 8 to 11 and their fractions can come up.
                    return nSize * POSITION_ONE - 1 - int(random() % ((n % 3 ? nSize : 4) * POSITION_ONE));
                };
                const auto [nSinX, nSinY, nCos] = FixedTurnOf({n % 2 ? dAngle : -dAngle, {1, n % 5 ? 1 : 3}});
                // Starts 200 steps back, so that pixel 200, in the middle of the 400 asked for,
                // lands on the chosen point.
                const SourceLine line = {Position(c.nWidth) - 200 * nCos, Position(c.nHeight) - 200 * nSinY, nCos,
                                         nSinY};
                const Span pixels = line.Within({0, 400}, source.Columns(), source.rows);
                // The row is just pixels.nEnd wide, so a vector stored past the last pixel runs
                // over the end of the buffer.
                ASSERT_NO_FATAL_FAILURE(
                    ExpectSameAsOneByOne(interpolation, line, pixels, PageAtEnd(outputMemory, pixels.nEnd, 1, c.to)));
            }
    }
}

} // namespace
