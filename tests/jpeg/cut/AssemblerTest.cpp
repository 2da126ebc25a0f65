/*
 * Joins separately encoded strips of a page into one JPEG stream and compares its pixels with
 * those of the page encoded whole. The writer is told the page height and resolution first and
 * then takes the strips from top to bottom. A refused strip must leave it able to go on.
 */
#include "jpeg/cut/Assembler.h"

#include "jpeg/stream/JFIFInfo.h"
#include "support/Jpegs.h"

#include <gtest/gtest.h>

using namespace jpeg;

namespace
{
std::string StripOf(const DrawnPage &page, int y, int nRows, const std::string &options = "")
{
    // The last strip may be shorter: of 150 rows in steps of 16, it gets 6.
    return Cjpeg(DrawnPage(page.View().Region(0, y, page.Width(), std::min(nRows, page.Height() - y))), options);
}
} // namespace

TEST(Assembler, JoinsStripsIntoWhatAnotherWriterMakesOfTheWholePage)
{
    const DrawnPage page = JpegSample(100, 150);
    for (const std::string options :
         {"-sample 1x1", "-sample 2x1", "-sample 1x2", "-sample 2x2", "-grayscale -sample 2x2", "-rgb"}) {
        SCOPED_TRACE(options);
        JFIFWriter writer = {page.Height(), {300, 200}};
        for (int y = 0; y < page.Height(); y += 16) {
            // The segment holds end and scan markers, so it must be skipped by its length, and
            // what follows the strip's end must not be copied.
            const std::string strip = WithSegment(StripOf(page, y, 16, options), APP1, "dropped \xFF\xD9\xFF\xDA");
            ASSERT_EQ(jpgJFIFWrite(writer, BytesOf(strip + "rubbish")), MSG_SUCCESS);
        }
        const std::string joined = StringOf(writer.stream);
        EXPECT_TRUE(SamePixels(Djpeg(joined).View(), Djpeg(Cjpeg(page, options)).View()));
        EXPECT_EQ(joined.find("dropped"), std::string::npos);
        // An RGB stream has no JFIF header to carry the resolution.
        EXPECT_EQ(ResolutionOfStream(writer.stream).nY, options == "-rgb" ? 0 : 200);
    }
}

TEST(Assembler, RefusesStripsThatWouldNotDecode)
{
    const DrawnPage page = JpegSample(40, 64);
    const std::string good = StripOf(page, 0, 32);
    JFIFWriter writer = {64, {200, 200}};
    // 20 rows end inside an MCU row but not at the end of the page.
    EXPECT_EQ(jpgJFIFWrite(writer, BytesOf(StripOf(page, 0, 20))), MSG_BADPARAMETER);
    ASSERT_EQ(jpgJFIFWrite(writer, BytesOf(good)), MSG_SUCCESS);
    for (const char *szOptions :
         {"-quality 50", "-optimize", "-sample 1x1", "-restart 1", "-progressive", "-grayscale"})
        EXPECT_EQ(jpgJFIFWrite(writer, BytesOf(StripOf(page, 32, 32, szOptions))), MSG_BADPARAMETER) << szOptions;
    // Whole MCU rows, but fewer than in the first strip and short of row 64.
    EXPECT_EQ(jpgJFIFWrite(writer, BytesOf(StripOf(page, 32, 16))), MSG_BADPARAMETER);
    // Cut at every possible length, the strip is refused and adds nothing.
    for (std::size_t nBytes = 0; nBytes < good.size(); ++nBytes)
        EXPECT_EQ(jpgJFIFWrite(writer, BytesOf(good).first(nBytes)), MSG_BADPARAMETER);
    ASSERT_EQ(jpgJFIFWrite(writer, BytesOf(good)), MSG_SUCCESS);
    // The 64 rows are complete, so even a good strip is one too many.
    EXPECT_EQ(jpgJFIFWrite(writer, BytesOf(good)), MSG_BADPARAMETER);
    EXPECT_EQ(Djpeg(StringOf(writer.stream)).Height(), 64);
}
