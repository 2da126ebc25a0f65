/*
 * Checks which debug files are written, how long they are and what they hold. DebugLog sets the
 * debug value and gives access to the folder, so each test makes one before it saves and then
 * reads the files back by name. A file that was not written reads as empty text.
 */
#include "image/DebugImage.h"

#include "base/Guard.h"
#include "Quillmarch.h"
#include "support/DebugLog.h"

#include <gtest/gtest.h>

TEST(DebugImage, IsWrittenFromItsLevelOn)
{
    constexpr struct {
        std::uint32_t unDebug, unLevel;
        bool bImage, bData;
    } CASES[] = {
        {DEBUG_IMAGES | 3, 3, true, true},
        {DEBUG_IMAGES | 3, 4, false, false},
        {DEBUG_IMAGES, 0, true, true},
        {3, 0, false, false},
        {DEBUG_IMAGES | 0x10000, 1, false, true}, // images look at the low 16 bits only
    };
    const std::uint8_t abyPixels[4] = {1, 2, 3, 4};
    for (const auto &c : CASES) {
        SCOPED_TRACE(testing::Message() << std::hex << c.unDebug << " " << c.unLevel);
        const DebugLog log(c.unDebug);
        SaveDebugImage(std::uint16_t(c.unLevel), {abyPixels, 2, 2, 2, Format::GRAY}, {300, 300}, "page.tif");
        SaveDebugData(c.unLevel, abyPixels, 3, "page.bin");
        // The pixels follow 168 bytes of other data, and two rows of two bytes make 172.
        EXPECT_EQ(log.Text("page.tif").size(), c.bImage ? 172u : 0u);
        EXPECT_EQ(log.Text("page.bin"), c.bData ? "\1\2\3" : "");
    }
}

TEST(DebugImage, HasTheDepthOfItsKind)
{
    constexpr struct {
        std::uint32_t unKind;
        std::size_t nRowBytes;
    } CASES[] = {{BWIMAGE, 1}, {GRAYIMAGE, 8}, {COLORIMAGE, 24}, {COLORIMAGE_RGBX, 0}, {0, 0}};
    // Eight pixels take 1, 8 or 24 bytes. The rows lie 32 bytes apart, and that padding must not
    // reach the file; kinds without a fitting format leave none.
    const std::uint8_t abyPixels[2 * 32] = {};
    for (const auto &c : CASES) {
        const DebugLog log(DEBUG_IMAGES);
        SaveDebugImage(0, {abyPixels, 8, 2, 32, FormatOfMode(c.unKind)}, {300, 300}, "page.tif");
        EXPECT_EQ(log.Text("page.tif").size(), c.nRowBytes ? 168 + 2 * c.nRowBytes : 0);
    }
}

TEST(DebugImage, GathersRows)
{
    const DebugLog log(DEBUG_IMAGES);
    const std::uint8_t aabyRows[3][4] = {{1, 2, 3, 4}, {5, 6, 7, 8}, {9, 10, 11, 12}};
    const std::uint8_t *const apRows[] = {aabyRows[2], aabyRows[0]};
    SaveDebugImageRows(apRows, 3, 2, {300, 300}, "rows.tif");
    // Bytes 9, 10 and 11, then 1, 2 and 3: rows come in the order of the pointers, and the fourth
    // byte of each is beyond the width.
    EXPECT_EQ(log.Text("rows.tif").substr(168), "\t\n\v\1\2\3");
    SaveDebugImageRows(apRows, 3, -1, {300, 300}, "none.tif");
    SaveDebugImageRows(nullptr, 3, 2, {300, 300}, "none.tif");
    EXPECT_TRUE(log.Text("none.tif").empty());
}

TEST(DebugImage, OfMissingPixelsFaultsAndLeavesNoFile)
{
    const DebugLog log(DEBUG_IMAGES);
    // An address this low is not mapped, so reading from it faults. Guarded turns that into true,
    // and no half-written file may remain.
    const auto *pNowhere = reinterpret_cast<const std::uint8_t *>(64);
    EXPECT_TRUE(Guarded([&] { SaveDebugImage(0, {pNowhere, 8, 8, 8, Format::GRAY}, {300, 300}, "page.tif"); }));
    EXPECT_TRUE(Guarded([&] { SaveDebugData(0, pNowhere, 64, "page.bin"); }));
    EXPECT_TRUE(std::filesystem::is_empty(log.Folder()));
}

TEST(DebugImage, CanBeForcedForOneFileAndDeleted)
{
    const DebugLog log(0);
    const std::uint8_t abyPixels[4] = {1, 2, 3, 4};
    // The debug value is 0 here, which stops the ordinary calls, but not the forced ones.
    ForceDebugImage(PackedView(abyPixels, 2, 2), {300, 300}, "page.tif");
    ForceDebugData(abyPixels, 3, "page.bin");
    EXPECT_EQ(log.Text("page.tif").size(), 172u);
    EXPECT_EQ(log.Text("page.bin"), "\1\2\3");
    EXPECT_TRUE(DeleteDebugFile("page.tif"));
    EXPECT_FALSE(DeleteDebugFile("page.tif"));
}
