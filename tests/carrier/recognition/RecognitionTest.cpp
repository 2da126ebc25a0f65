// Drawn sheets, as the crop engine's analysis leaves them in its carrier-sheet bank.
#include "carrier/recognition/Recognition.h"

#include "carrier/DrawnSheets.h"
#include "crop/Inside.h"
#include "support/ScarceHeap.h"

#include <gtest/gtest.h>

using namespace carrier;

namespace
{
// Runs the real crop engine over a drawn sheet and keeps what recognition needs from it. The
// engine is global, so its bank is emptied before each analysis and after each test, and no sheet
// is carried into the next one.
class SheetRecognition : public testing::Test
{
  protected:
    ~SheetRecognition() override { ForgetBank(); }

    // ASSERT_EQ leaves only this method. If the engine fails, the test goes on with the sample and
    // size it had before.
    void Analyse(const DrawnPage &scan)
    {
        ForgetBank();
        cdcEngine().nCDCUseCSBank = true;
        CDCRequest request;
        CDCContSettings &settings = request.settings;
        settings.nIsFirstDoc = settings.IsPageMode = true;
        settings.DoUseBackgroundLum = settings.DoUseBackgroundChr = true;
        settings.options.DoCrop = settings.options.DoDeskew = true;
        const CDCAnswer answer = cdcCropDeskewCont(scan.View(), ResolutionOf(scan.ni), request);
        ASSERT_EQ(answer.outcome, SUCCESS);
        sample = SampleOfSide(cdcEngine().carrierSheetBank, false);
        const double dDpi = scan.ni.InImage.XRes;
        // Recognition takes the size in inches: 850 pixels at 100 dpi become 8.5.
        size = {answer.found.nOutWidth / dDpi, answer.found.nOutHeight / dDpi};
    }

    SheetScan AnalyseSheet(CarrierSheet sheet, const SheetFeed &feed = {}, int nDpi = 100)
    {
        // The length is overwritten whatever the caller passes. The document is 2 inches high, and
        // its width follows the type, as type 6 has room for only 2 inches.
        sheet.dLength = 2.5;
        DrawnPage document((sheet.nType == 6 ? 2 : 7) * nDpi, 2 * nDpi, Format::GRAY, 245, nDpi);
        document.Print(nDpi / 4, nDpi / 2, document.Width() - nDpi / 2, nDpi);
        SheetScan drawn = ScanInSheet(document, sheet, feed);
        Analyse(drawn.scan);
        return drawn;
    }

    Recognition Recognize(int nMask, const SheetPattern &known = {}) const
    {
        return RecognizeSheet(sample, nMask, size, known);
    }

    // Tests may change the sample between Analyse and Recognize, to stage a wrong border or a rear
    // without drawing one.
    SheetSample sample;
    DocumentSize size;

  private:
    static void ForgetBank()
    {
        cdcEngine().nCDCUseCSBank = true;
        cdcResetCDC();
    }

    // The destructor's body runs before members are destroyed, so the bank is still emptied while
    // the library is up.
    const StartedLibrary m_library;
};

void ExpectEnds(const SheetPattern &pattern, const SheetScan &drawn, double dAcross)
{
    // Patterns are given in hundredths of an inch whatever the resolution. At 150 dpi a drawn x of
    // 300 is expected at 200.
    const double dScale = 100.0 / drawn.scan.ni.InImage.XRes;
    EXPECT_NEAR(pattern.left.x, drawn.left.x * dScale, dAcross);
    EXPECT_NEAR(pattern.right.x, drawn.right.x * dScale, dAcross);
    EXPECT_NEAR(pattern.left.y, drawn.left.y * dScale, 7); // the engine puts the top border inside the edge
    EXPECT_NEAR(pattern.right.y, drawn.right.y * dScale, 7);
}
} // namespace

TEST_F(SheetRecognition, FindsEachTypeWithItsEndsWhicheverWayItLies)
{
    constexpr struct {
        bool bInverted;
        SheetFeed feed;
        int nDpi = 100;
    } FEEDS[] = {{false, {}},
                 {true, {.dAngle = 2, .backing = 235}},
                 {false, {.bRear = true, .dAngle = 3}, 150},
                 {true, {.bRear = true, .dAngle = -1, .backing = 60}}};
    for (int nType = 1; nType <= 6; ++nType)
        for (const auto &c : FEEDS) {
            SCOPED_TRACE(testing::Message() << "type " << nType << " at " << c.feed.dAngle);
            const SheetScan drawn = AnalyseSheet({.nType = nType, .bInverted = c.bInverted}, c.feed, c.nDpi);
            const SheetPattern found = Recognize(MaskOfSheet(nType)).pattern;
            EXPECT_EQ(found.IsCarrierSheet, MaskOfSheet(nType));
            // Turning a sheet over and inverting it cancel each other out: the fourth feed is
            // both, and reads forwards. Types 3 and 4 never report an inversion.
            EXPECT_EQ(found.IsCSInvert, nType != 3 && nType != 4 && c.bInverted != c.feed.bRear);
            EXPECT_FALSE(found.CheckIsBlackSheet);
            EXPECT_NEAR(found.CSPtnHeight, PatternHeightOfSheet(nType), 0.07);
            ExpectEnds(found, drawn, nType >= 5 ? 12 : 5);
        }
}

TEST_F(SheetRecognition, TakesNoSheetForAnotherTypeAndNoPageForASheet)
{
    // Six bits ask for everything, but a code may have several bits: 0x0D of type 3 is 1 + 4 + 8,
    // and 0x11 of type 5 is 1 + 16.
    constexpr int ALL_TYPES = 0x3F;
    for (const auto &[nType, nCode] : {std::pair{1, 0x01}, {3, 0x0D}, {5, 0x11}, {6, 0x20}}) {
        SCOPED_TRACE(nType);
        AnalyseSheet({.nType = nType});
        EXPECT_EQ(Recognize(ALL_TYPES).pattern.IsCarrierSheet, nCode);
        // An empty mask still finds type 1, but none of the others.
        EXPECT_EQ(Recognize(0).pattern.IsCarrierSheet, nType == 1 ? SHEET_TYPE_1 : SHEET_NONE);
        // 0x14 is 4 + 16 and lacks the 1 that both codes contain, so neither type counts as asked
        // for.
        EXPECT_EQ(Recognize(0x14).pattern.IsCarrierSheet, nType == 1 ? SHEET_TYPE_2 : SHEET_NONE); // halves of 3 and 5
    }
    // A dark letterhead with light print resembles a band with marks. It must not pass for one,
    // and the top border must then stay where the engine put it.
    DrawnPage letter(850, 300, Format::GRAY, 240, 100);
    letter.Fill(0, 0, 700, 84, 15).Print(30, 20, 600, 50, 240).Print(50, 120, 750, 150);
    Analyse(ScanOf(letter, {.dAngle = 1, .backing = 130, .nMargin = 30}));
    const Recognition none = Recognize(ALL_TYPES);
    EXPECT_EQ(none.pattern.IsCarrierSheet, SHEET_NONE);
    EXPECT_EQ(none.pattern.right.x, 0);
    EXPECT_EQ(none.nTopY, sample.top.y);
}

TEST_F(SheetRecognition, ReadsDarkMarksOnASmallSheetForwardsOnly)
{
    const SheetScan drawn = AnalyseSheet({.nType = 6, .bLightBand = true}, {.dAngle = 2, .backing = 20});
    const SheetPattern found = Recognize(SHEET_TYPE_6).pattern;
    EXPECT_EQ(found.IsCarrierSheet, SHEET_TYPE_6);
    EXPECT_TRUE(found.CheckIsBlackSheet);
    ExpectEnds(found, drawn, 12);
    // Each size breaks one condition only: the width, the height, and a width of zero.
    for (const DocumentSize tooLarge : {DocumentSize{3.713, 4}, {3, 6.073}, {0, 4}})
        EXPECT_EQ(RecognizeSheet(sample, SHEET_TYPE_6, tooLarge, {}).pattern.IsCarrierSheet, SHEET_NONE);

    AnalyseSheet({.nType = 6, .bInverted = true, .bLightBand = true}, {.backing = 20});
    EXPECT_EQ(Recognize(SHEET_TYPE_6).pattern.IsCarrierSheet, SHEET_NONE);
}

TEST_F(SheetRecognition, MovesATopBorderThatMissedTheSheetsEdge)
{
    const SheetScan onBlack = AnalyseSheet({}, {.backing = 14});
    // Puts the border 25 rows too low. Recognition must work its way back to within 3 rows of the
    // drawn edge, and it reports the usual height instead of a measured one.
    sample.top.y = int(onBlack.left.y) + 25; // at the marks, where the band does not show
    const Recognition byLineBelow = Recognize(SHEET_TYPE_1);
    EXPECT_EQ(byLineBelow.pattern.IsCarrierSheet, SHEET_TYPE_1);
    EXPECT_EQ(byLineBelow.pattern.CSPtnHeight, USUAL_PATTERN_HEIGHT);
    EXPECT_NEAR(byLineBelow.nTopY, onBlack.left.y, 3);

    const SheetScan onGray = AnalyseSheet({}, {.dMargin = 0.64});
    sample.top.y -= 55; // on dust
    const Recognition bySecondPass = Recognize(SHEET_TYPE_1);
    EXPECT_EQ(bySecondPass.pattern.IsCarrierSheet, SHEET_TYPE_1);
    EXPECT_NEAR(bySecondPass.nTopY, onGray.left.y, 3);
}

TEST_F(SheetRecognition, LooksForABarOnlyOnABackingThatIsNotBlack)
{
    AnalyseSheet({.nType = 3});
    // The limit lies between 30 and 31. A backing that is not known at all counts like a black
    // one.
    for (const std::optional<int> level : {std::optional<int>(), {30}, {31}}) {
        sample.backingLevel = level;
        EXPECT_EQ(Recognize(SHEET_TYPE_3).pattern.IsCarrierSheet, level == 31 ? SHEET_TYPE_3 : SHEET_NONE);
    }
}

TEST_F(SheetRecognition, GoesByTheFrontOnTheRearButForTheSmallSheet)
{
    for (const int nType : {1, 3, 5, 6}) {
        SCOPED_TRACE(nType);
        const int nCode = MaskOfSheet(nType);
        const SheetScan drawn = AnalyseSheet({.nType = nType}, {.bRear = true});
        sample.bRearOfDuplex = true;
        EXPECT_EQ(Recognize(nCode).pattern.IsCarrierSheet, nType == 6 ? nCode : SHEET_NONE);

        // No real end lies at -1, so the value shows where the answer came from: still -1 means
        // copied from the front, anything else means found on the rear.
        const SheetPattern front = {.IsCarrierSheet = nCode, .left = {-1, -1}, .right = {}};
        const SheetPattern rear = Recognize(nCode, front).pattern;
        EXPECT_EQ(rear.IsCarrierSheet, nCode);
        EXPECT_NEAR(rear.left.x, nType == 3 ? -1 : drawn.left.x, 9); // a bar is not sought again
        // Once the sample is marked as failed, no type looks for its own ends, and the front's are
        // taken over as they are.
        sample.bFailed = true;
        EXPECT_EQ(Recognize(nCode, front).pattern.left.x, -1);
    }
}

TEST_F(SheetRecognition, SaysSoWhenMemoryIsShort)
{
    // If a block can be had although none is allowed, the limit has no effect in this program, and
    // the loop below would prove nothing.
    if (const ScarceHeap heap(0); MakeBuffer<int>(1))
        GTEST_SKIP() << "the program is linked without the wrappers of the heap";
    AnalyseSheet({});
    // Each round allows one block more, so the refusal moves on through the allocations one at a
    // time. The first round without a refusal must succeed, and ends the loop. The sheet is
    // analysed beforehand, so that only the blocks of the recognition are counted.
    for (int nBlocks = 0;; ++nBlocks) {
        const ScarceHeap heap(nBlocks);
        const Recognition answer = Recognize(0x1D);
        EXPECT_EQ(answer.nMessage, heap.HasRefused() ? MSG_LOWMEMORY : MSG_SUCCESS);
        if (!heap.HasRefused())
            break;
    }
}
