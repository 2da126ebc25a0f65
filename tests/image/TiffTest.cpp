/*
 * Checks the TIFF writer by reading back what it leaves on disk. The IMAGES table feeds two tests:
 * one compares the bytes of the file, the other asks the tiffinfo tool whether it accepts the file
 * and sees the expected tags. The remaining tests cover refused images, a pixel buffer that ends
 * too early and wide character paths. Each test works in a folder of its own, and the pixels are
 * expected from byte 168 of the file on.
 */
#include "image/Tiff.h"

#include "base/Guard.h"
#include "Quillmarch.h"
#include "support/Files.h"
#include "support/ShortBuffer.h"

#include <cstdlib>
#include <gtest/gtest.h>
#include <numeric>
#include <vector>

namespace
{
constexpr int HEIGHT = 3;

// Where a line is too short for the stated width, the file gets only the whole pixels it holds: 12
// bytes of bits make 96 pixels, and 14 bytes of RGB make 4 pixels in 12 bytes.
constexpr struct {
    const char *szName;
    int nWidth, nBytesPerLine;
    Format format;
    int nWidthInFile, nRowBytes;
    const char *szSeenByOthers;
} IMAGES[] = {
    {"bits", 100, 13, Format::BW, 100, 13, "Photometric Interpretation: min-is-black"},
    {"bits, short lines", 100, 12, Format::BW, 96, 12, "Bits/Sample: 1"},
    {"gray, padded", 5, 8, Format::GRAY, 5, 5, "Resolution: 300, 200"},
    {"colour", 5, 15, Format::RGB, 5, 15, "Photometric Interpretation: RGB color"},
    {"colour, short lines", 5, 14, Format::RGB, 4, 12, "Samples/Pixel: 3"},
};

std::vector<std::uint8_t> Counting(std::size_t nBytes)
{
    std::vector<std::uint8_t> pixels(nBytes);
    // Counting up from 1 gives neighbouring bytes different values, so a shifted row or padding
    // taken along shows.
    std::iota(pixels.begin(), pixels.end(), std::uint8_t(1));
    return pixels;
}

// What libtiff's own tool says about a file, with its complaints.
std::string TiffInfo(const std::string &path)
{
    std::string text;
    // The error output is joined to the normal one, so that warnings end up in the text too.
    std::FILE *pTool = popen(("tiffinfo -D '" + path + "' 2>&1").c_str(), "r");
    // The character is held as an int, since in a char the byte 0xFF could not be told from EOF.
    for (int c; (c = std::fgetc(pTool)) != EOF;)
        text += char(c);
    // A bad exit status puts "failed" into the text, one of the words that OpensWithLibtiff does
    // not accept.
    return pclose(pTool) == 0 ? text : "failed: " + text;
}
} // namespace

TEST(Tiff, HoldsTheRowsWithoutTheirPadding)
{
    const TestFolder folder;
    for (const auto &c : IMAGES) {
        SCOPED_TRACE(c.szName);
        const std::vector<std::uint8_t> pixels = Counting(std::size_t(c.nBytesPerLine * HEIGHT));
        const std::string path = folder.File("page.tif");
        // The images share one path, so the size check also shows that a longer file from the
        // round before was cut: 168 + 39 bytes come before 168 + 36.
        ASSERT_EQ(SaveTiffFile({pixels.data(), c.nWidth, HEIGHT, c.nBytesPerLine, c.format}, {300, 200}, path.c_str()),
                  0);
        const std::string file = ReadFile(path);
        ASSERT_EQ(file.size(), std::size_t(168 + HEIGHT * c.nRowBytes));
        for (int y = 0; y < HEIGHT; ++y)
            EXPECT_EQ(
                file.substr(std::size_t(168 + y * c.nRowBytes), std::size_t(c.nRowBytes)),
                std::string(pixels.begin() + y * c.nBytesPerLine, pixels.begin() + y * c.nBytesPerLine + c.nRowBytes));
    }
}

TEST(Tiff, OpensWithLibtiff)
{
    // A shell reports 127 for a command it cannot find; any other status means that the tool is
    // there.
    if (std::system("tiffinfo -h >/dev/null 2>&1; test $? -ne 127") != 0)
        GTEST_SKIP() << "tiffinfo (package libtiff-tools) is not installed";
    const TestFolder folder;
    for (const auto &c : IMAGES) {
        SCOPED_TRACE(c.szName);
        const std::vector<std::uint8_t> pixels = Counting(std::size_t(c.nBytesPerLine * HEIGHT));
        const std::string path = folder.File("page.tif");
        SaveTiffFile({pixels.data(), c.nWidth, HEIGHT, c.nBytesPerLine, c.format}, {300, 200}, path.c_str());
        const std::string info = TiffInfo(path);
        const std::string size = "Image Width: " + std::to_string(c.nWidthInFile) + " Image Length: 3";
        for (const std::string &part : {size, std::string(c.szSeenByOthers), std::string("Compression Scheme: None")})
            EXPECT_NE(info.find(part), std::string::npos) << info;
        for (const char *szComplaint : {"failed", "Warning", "Error"})
            EXPECT_EQ(info.find(szComplaint), std::string::npos) << info;
    }
}

TEST(Tiff, RefusesWhatIsNoImage)
{
    const std::uint8_t abyPixels[4] = {};
    const struct {
        const std::uint8_t *pPixels;
        std::int32_t nWidth, nHeight, nBytesPerLine;
        Format format;
        std::int32_t lResult;
    } CASES[] = {
        {nullptr, 2, 2, 2, Format::GRAY, ERR_BADVALUE},
        {abyPixels, 0, 2, 2, Format::GRAY, ERR_BADVALUE},
        {abyPixels, 2, -1, 2, Format::GRAY, ERR_BADVALUE},
        {abyPixels, 2, 2, 0, Format::GRAY, ERR_BADVALUE},
        {abyPixels, 2, 2, 2, Format::NONE, ERR_NOTSUPPORT},
        {abyPixels, 2, 2, 2, Format::RGBX, ERR_NOTSUPPORT},
        {abyPixels, INT32_MAX, INT32_MAX, INT32_MAX, Format::GRAY, ERR_BADVALUE}, // more than a TIFF holds
    };
    const TestFolder folder;
    for (const auto &c : CASES)
        EXPECT_EQ(SaveTiffFile({c.pPixels, c.nWidth, c.nHeight, c.nBytesPerLine, c.format}, {300, 300},
                               folder.File("page.tif").c_str()),
                  c.lResult);
    // The checks come before the file is opened, or at least nothing of it remains.
    EXPECT_TRUE(std::filesystem::is_empty(folder.Path()));
    // The result speaks only of the image: a path in a folder that does not exist still gives 0.
    EXPECT_EQ(SaveTiffFile({abyPixels, 2, 2, 2, Format::GRAY}, {300, 300}, folder.File("missing/page.tif").c_str()), 0);
}

TEST(Tiff, AShortBufferLeavesNoHalfFile)
{
    const ShortBuffer buffer;
    constexpr int ROW = 64, ROWS = int(ShortBuffer::SIZE) / ROW;
    const TestFolder folder;
    const std::string path = folder.File("page.tif");
    // One row more than the buffer holds makes the writer read past its end. Guarded returns true
    // for the caught fault, and by then the file must be gone.
    EXPECT_TRUE(Guarded([&] {
        SaveTiffFile({buffer.get(), ROW, ROWS + 1, ROW, Format::GRAY}, {300, 300}, path.c_str());
    }));
    EXPECT_FALSE(std::filesystem::exists(path));
    // The same buffer with just the rows it holds must go through, which shows that the extra row
    // alone caused the fault.
    EXPECT_FALSE(Guarded([&] {
        SaveTiffFile({buffer.get(), ROW, ROWS, ROW, Format::GRAY}, {300, 300}, path.c_str());
    }));
    EXPECT_EQ(std::filesystem::file_size(path), 168 + ShortBuffer::SIZE);
}

TEST(Tiff, TakesWidePaths)
{
    const TestFolder folder;
    // Widening char by char is right only while the folder's path is plain ASCII.
    const std::wstring path(folder.Path().begin(), folder.Path().end());
    const std::uint8_t byPixel = 7;
    // 0x110000 is one past the last Unicode code point, so it has no UTF-8 form; the call still
    // returns 0.
    const wchar_t NO_CHARACTER[] = {L'/', wchar_t(0x110000), 0};
    EXPECT_EQ(SaveTiffFileW({&byPixel, 1, 1, 1, Format::GRAY}, {300, 300}, (path + L"/Pr\u00fcf\u6587.tif").c_str()),
              0);
    // The narrow name is the UTF-8 form of the wide one. The literal is split because the f would
    // otherwise be read as a further hex digit of \xbc.
    EXPECT_EQ(ReadFile(folder.File("Pr\xc3\xbc"
                                   "f\xe6\x96\x87.tif"))
                  .size(),
              169u);
    EXPECT_EQ(SaveTiffFileW({&byPixel, 1, 1, 1, Format::GRAY}, {300, 300}, (path + NO_CHARACTER).c_str()), 0);
}
