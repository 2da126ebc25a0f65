/*
 * Crops scans of identity cards through TaiwanIDCard, and in some tests through the plain crop,
 * each test in both ways that the fixture provides. CardScan draws one side of a card and CropCard
 * runs the export on two sides with a single record. Callers may give the sides in either order or
 * leave one out, and the status names the side when there is only one. The last test checks that
 * DeskewCrop writes nothing behind the page it reports.
 */
#include "api/crop/CropTestSupport.h"
#include "crop/cleanup/DrawnCards.h"
#include "support/OtherResolution.h"

namespace
{
using IDCardExport = CropBothWays;

DrawnPage CardScan(bool bFront, double dAngle)
{
    DrawnPage scan = ToBeCropped(ScanOf(IDCardInPouch(bFront), {.dAngle = dAngle}));
    // The export turns down other scan types, as the test of refusals shows, so the drawn scan has
    // to be a duplex one.
    scan.ni.InImage.ScanType = DUPLEX;
    scan.ni.OutImage.EdgeCleanup = EDGE_TAIWANIDCARD;
    return scan;
}

// A side without a result stays an empty page, which tests as false.
struct Sides {
    Outcome outcome;
    DrawnPage first = {}, second = {};
};

// One record describes both sources and, after the call, both results. It is a copy, so the
// caller's record stays as it was and can be used for the next call.
Sides CropCard(const std::uint8_t *pFirst, const std::uint8_t *pSecond, NIDATA ni)
{
    Result first, second;
    Outcome outcome;
    outcome.lResult = TaiwanIDCard(pFirst, pSecond, &first.pDes, &second.pDes, &ni, nullptr, &outcome.lStatus);
    return {outcome, CopyOfResult(first, ni), CopyOfResult(second, ni)};
}
} // namespace

RUN_BOTH_WAYS(IDCardExport);

TEST_P(IDCardExport, NamesTheOneSideThatItIsGivenAlsoAfterATurn)
{
    DrawnPage front = CardScan(true, 2);
    for (const int nRotate : {ROTATE_DESKEW, ROTATE_DESKEW_BY_PRINT}) {
        front.ni.OutImage.Rotate = std::uint8_t(nRotate);
        // The card goes in as the second side with no first one, so its result has to appear in
        // the second place too.
        const Sides sides = CropCard(nullptr, front.data(), front.ni);
        EXPECT_EQ(sides.outcome, (Outcome{0, SS_TAIWANIDCARDFRONT}));
        ASSERT_TRUE(sides.second);
        // Width and height are added, so the check holds whether the card comes out upright or
        // lying.
        EXPECT_NEAR(sides.second.Width() + sides.second.Height(), ID_CARD_WIDTH + ID_CARD_HEIGHT, 16);
    }
}

TEST_P(IDCardExport, FindsTheCardInPixelsThatAreNotSquareAlsoAfterATurn)
{
    for (const int nRotate : {ROTATE_DESKEW, ROTATE_DESKEW_90}) {
        DrawnPage scan = ToBeCropped(AtResolution(ScanOf(IDCardInPouch(true), {.dAngle = 2}), 100, 200));
        scan.ni.OutImage.EdgeCleanup = EDGE_TAIWANIDCARD;
        scan.ni.OutImage.Rotate = std::uint8_t(nRotate);
        EXPECT_EQ(Crop(scan).outcome, (Outcome{0, SS_TAIWANIDCARDFRONT})) << nRotate;
    }
}

TEST_P(IDCardExport, GivesTheSameTwoSidesWhicheverWayTheCardLay)
{
    const DrawnPage front = CardScan(true, 2), rear = CardScan(false, -2);
    const Sides frontFirst = CropCard(front.data(), rear.data(), front.ni);
    // Only the order of the two sources changes, while the record stays the same. The results are
    // therefore expected crosswise: the first of one call is the second of the other.
    const Sides rearFirst = CropCard(rear.data(), front.data(), front.ni);
    ASSERT_EQ(frontFirst.outcome, SUCCESS);
    ASSERT_EQ(rearFirst.outcome, SUCCESS);
    EXPECT_TRUE(SamePixels(frontFirst.first.View(), rearFirst.second.View()));
    EXPECT_TRUE(SamePixels(frontFirst.second.View(), rearFirst.first.View()));

    DrawnPage inPlace = front; // which is read twice
    // The first result overwrites the first source, so anything still needed from that scan must
    // be read before.
    std::uint8_t *pInPlace = inPlace.data();
    Result second;
    ASSERT_EQ(TaiwanIDCard(pInPlace, rear.data(), &pInPlace, &second.pDes, &inPlace.ni, nullptr, nullptr), 0);
    const ConstPage expected = frontFirst.first.View();
    EXPECT_TRUE(SamePixels(PackedView(pInPlace, expected.nWidth, expected.nHeight, Format::RGB), expected));
}

TEST_P(IDCardExport, LeavesNoBlockAfterAFaultInTheSecondSide)
{
    const DrawnPage rear = CardScan(false, 2);
    // Nothing is mapped at address 16, so reading the second side faults after a valid first one
    // was given. No result of the first side may be left over.
    const Sides sides = CropCard(rear.data(), reinterpret_cast<const std::uint8_t *>(16), rear.ni);
    EXPECT_EQ(sides.outcome, FAULTED);
    EXPECT_FALSE(sides.first);
    // A normal call right after the fault must work again.
    EXPECT_EQ(CropCard(rear.data(), nullptr, rear.ni).outcome, (Outcome{0, SS_TAIWANIDCARDREAR}));
}

TEST_P(IDCardExport, RefusesWhatIsNoCardScan)
{
    const DrawnPage page(8, 8);
    const auto outcomeWith = [&](void (*pfnSet)(NIDATA &)) {
        NIDATA ni = page.ni;
        ni.InImage.ScanType = DUPLEX;
        // Runs after the scan type has been set, so a case may replace that as well.
        pfnSet(ni);
        return CropCard(page.data(), page.data(), ni).outcome;
    };
    EXPECT_EQ(outcomeWith([](NIDATA &ni) { ni.InImage.ScanType = FLATBED; }),
              (Outcome{ERR_NOTSUPPORT, SS_FUNCTIONUNSPPORTED}));
    EXPECT_EQ(outcomeWith([](NIDATA &ni) { ni.InImage.ScanType = SIMPLEX; }), NO_RECORD);
    EXPECT_EQ(outcomeWith([](NIDATA &ni) { ni.OutImage.Merge2Side = 1; }), (Outcome{ERR_NOTSUPPORT, SS_ILLEGALDATA}));
    EXPECT_EQ(CropCard(nullptr, nullptr, page.ni).outcome, NO_BUFFER);
    // Record and destinations are null too, and the answer is still the code for a missing buffer.
    EXPECT_EQ(TaiwanIDCard(page.data(), nullptr, nullptr, nullptr, nullptr, nullptr, nullptr), ERR_ILLEGALINPUTBUFFER);
}

TEST_P(IDCardExport, DeskewCropWritesNoFurtherThanTheCardReaches)
{
    constexpr std::uint8_t UNTOUCHED = 0x5A;
    DrawnPage noCard = CardScan(true, 2);
    // Paints over all but a border of 110 pixels, which hides the card and gives a scan without
    // one.
    noCard.Fill(110, 110, noCard.Width() - 220, noCard.Height() - 220, 130);
    for (DrawnPage scan : {CardScan(true, 2), noCard}) {
        const DrawnPage expected = Crop(scan).page;
        // Twice the size of the scan and filled with a marker. What is expected is the cropped
        // page at the front and the marker in all bytes behind it, so a single byte too many
        // shows.
        std::vector<std::uint8_t> memory(2 * scan.pixels.size(), UNTOUCHED), wanted = memory;
        std::ranges::copy(expected.pixels, wanted.begin());
        std::uint8_t *pDes = memory.data();
        ASSERT_EQ(Call(DeskewCrop, scan.data(), &pDes, &scan.ni).lResult, 0);
        EXPECT_TRUE(memory == wanted);
    }
}
