#include "standins/DynamicBarcode.h"
#include "support/Installed.h"
#include "support/Pages.h"
#include "support/ScarceHeap.h"
#include "support/ScarceMemory.h"
#include "support/ShortBuffer.h"

#include <future>
#include <gtest/gtest.h>

namespace
{
struct Barcodes {
    BarcodeResultList *pList = nullptr;

    Barcodes() = default;
    Barcodes(const Barcodes &) = delete;
    ~Barcodes()
    {
        FreeTexts();
        FreeMemory(pList);
    }
    BarcodeResult operator[](std::uint32_t n) const { return static_cast<const BarcodeResult *>(pList->Results)[n]; }
    void FreeTexts()
    {
        for (std::uint32_t n = 0; pList && n < pList->Count; ++n)
            FreeMemory((*this)[n].Text);
    }
    Outcome Read(DrawnPage page, BarcodeArea area)
    {
        Outcome outcome = {0, 12345};
        outcome.lResult = BarcodeDetection(page.data(), &pList, &page.ni, &area, &outcome.lStatus);
        return outcome;
    }
    Outcome Read(int nType) { return Read(DrawnPage(8, 8), {0, 0, -1, -1, nType, 0}); }
    std::string Line(std::uint32_t n) const
    {
        const BarcodeResult r = (*this)[n];
        return (std::ostringstream() << r.Type << " '" << +r.Text << "' " << r.X << ',' << r.Y << ' ' << r.Width << 'x'
                                     << r.Height)
            .str();
    }
};

class DynamicBarcode : public testing::Test
{
    void TearDown() override { EXPECT_EQ(ScarceHeap::LiveBlocks(), m_nLiveBefore); }

    const Installed m_first{"DynamicBarcode", "DynamicBarcode.dll"}, m_second{"AccuBarcode", "AccuBarcode.dll"};
    const StartedLibrary m_library;
    const int m_nLiveBefore = ScarceHeap::LiveBlocks();
};
} // namespace

TEST(Barcodes, WithoutAnEngineOnlyTheRequestIsChecked)
{
    const StartedLibrary library;
    constexpr struct {
        BarcodeArea area;
        Outcome outcome;
    } CASES[] = {
        {{0, 0, 40, 30, 0, 0}, SUCCESS},  {{5, 5, -1, -1, 0, 0}, SUCCESS},   {{0, 0, 40, 31, 0, 0}, BAD_DATA},
        {{1, 0, 40, 30, 0, 0}, BAD_DATA}, {{-1, 0, 10, 10, 0, 0}, BAD_DATA}, {{INT32_MAX, 0, 10, 10, 0, 0}, BAD_DATA},
        {{0, 0, -2, 30, 0, 0}, BAD_DATA},
    };
    DrawnPage page(40, 30);
    Barcodes barcodes;
    for (const auto &c : CASES)
        EXPECT_EQ(barcodes.Read(page, c.area), c.outcome) << &c - CASES;
    EXPECT_EQ(barcodes.pList, nullptr);
    EXPECT_EQ(BarcodeDetection(nullptr, &barcodes.pList, &page.ni, &CASES[0].area, nullptr), ERR_ILLEGALINPUTBUFFER);
    EXPECT_EQ(BarcodeDetection(page.data(), &barcodes.pList, nullptr, &CASES[0].area, nullptr), ERR_BADVALUE);
    EXPECT_EQ(BarcodeDetection(page.data(), &barcodes.pList, &page.ni, nullptr, nullptr), ERR_BADVALUE);
}

TEST_F(DynamicBarcode, GetsABitmapFromTheBottomUpWhateverThePadding)
{
    constexpr struct {
        Format format;
        const char *szBitsToSize, *szColorsAndPalette, *szRows;
        std::size_t nSize;
    } CASES[] = {
        {Format::BW, "01000000000008000000", "020000000200000000000000ffffff00", "", 56},
        {Format::GRAY, "08000000000008000000", "000100000000000000000000010101000202", "ffffff00ffff000012ff0000",
         1072},
        {Format::RGB, "18000000000010000000", "0000000000000000", "ffffffffffff00001e140affffff0000", 56},
        {Format::XRGB, "20000000000010000000", "0000000000000000", "ffffff00ffffff001e140a00ffffff00", 56},
    };
    for (const auto &c : CASES) {
        const DrawnPage page = DrawnPage(2, 2, c.format).Fill(0, 0, 1, 1, {10, 20, 30});
        Barcodes barcodes;
        ASSERT_EQ(barcodes.Read(page.Padded(9), {1, 0, 1, 2, ECHO_REQUEST, 0}), SUCCESS);
        const std::string bitmap = barcodes[0].Text;
        EXPECT_EQ(bitmap.size(), 2 * c.nSize);
        EXPECT_TRUE(bitmap.starts_with(std::string("2800000002000000020000000100") + c.szBitsToSize +
                                       "232e0000232e0000" + c.szColorsAndPalette))
            << bitmap;
        EXPECT_TRUE(bitmap.ends_with(c.szRows)) << bitmap;
        EXPECT_TRUE(barcodes.Line(0).ends_with("' 1,0 1x2"));
    }
}

TEST_F(DynamicBarcode, HasItsAnswerTurnedIntoAListThatCanBeUsedAgain)
{
    Barcodes barcodes;
    ASSERT_EQ(barcodes.Read(COUNT_NONE), SUCCESS);
    EXPECT_EQ(barcodes.pList->Count, 0u);
    ASSERT_EQ(barcodes.Read(FIND_THREE), SUCCESS);
    ASSERT_EQ(barcodes.pList->Count, 3u);
    EXPECT_EQ(barcodes.Line(0), "7 '12345' 10,20 100x40");
    EXPECT_EQ(barcodes.Line(1), "8 'ab' -3,-2147483648 0x0");
    EXPECT_EQ(barcodes.Line(2), "9 '' 1,2 0x0");
}

TEST_F(DynamicBarcode, CanFailInEveryWayAndIsAskedAgain)
{
    Barcodes barcodes;
    for (const int nType : {FIND_NOTHING, CRASH, END_TOO_EARLY})
        EXPECT_EQ(barcodes.Read(nType), SUCCESS) << nType;
    EXPECT_EQ(barcodes.Read(COUNT_TOO_MANY), NO_MEMORY);
    DrawnPage page(100, 100);
    const BarcodeArea area = {0, 0, -1, -1, FIND_THREE, 0};
    EXPECT_EQ(BarcodeDetection(ShortBuffer().get(), &barcodes.pList, &page.ni, &area, nullptr), 0);
    EXPECT_EQ(BarcodeDetection(page.data(), nullptr, &page.ni, &area, nullptr), 0);
    EXPECT_EQ(barcodes.pList, nullptr);

    for (int nBlocks = 0; !barcodes.pList; ++nBlocks) {
        const ScarceMemory memory(nBlocks);
        const Outcome outcome = std::async(std::launch::async, [&] { return barcodes.Read(FIND_THREE); }).get();
        ASSERT_EQ(outcome, barcodes.pList ? SUCCESS : NO_MEMORY);
    }
    EXPECT_EQ(barcodes.pList->Count, 3u);
}

TEST(AccuBarcode, GetsASecondStartAndAnswersForItself)
{
    const Installed engine("AccuBarcode", "AccuBarcode.dll");
    for (const auto &[szBefore, szAfter] : {std::pair{"ready", "readyI"}, {"busy", "busyITI"}}) {
        setenv("ACCU_BARCODE", szBefore, 1);
        Barcodes barcodes;
        {
            const ScarceHeap withoutWaiting(INT32_MAX);
            const StartedLibrary library, again;
            EXPECT_EQ(barcodes.Read(DrawnPage(40, 30), {0, 0, -1, -1, 77, -88}), (Outcome{-88, 77}));
            ASSERT_NE(barcodes.pList, nullptr);
            EXPECT_EQ(barcodes[0].Width * barcodes[0].Height, 40 * 30);
            barcodes.pList = nullptr; // the engine's own
        }
        EXPECT_STREQ(std::getenv("ACCU_BARCODE"), szAfter);
        EXPECT_EQ(barcodes.Read(77), SUCCESS);
    }
}
