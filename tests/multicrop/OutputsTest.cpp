// The pages that the options make.
#include "image/scale/Rotate.h"
#include "multicrop/output/Output.h"
#include "multicrop/output/Render.h"
#include "support/Beds.h"
#include "support/Scans.h"

#include <gtest/gtest.h>

using namespace multicrop;

namespace
{
using Cut = MultiCropCut;

// Built on the first call and the same object on later ones, so a test can recognise this scan by
// its address.
const DrawnPage &BedOfTwo()
{
    static const DrawnPage scan =
        ScanOfBed({150, 80, 100, Format::RGB, 18, 3, {{35, 38, 45, 55, 6}, {110, 42, 50, 40, -12}}});
    return scan;
}

const DrawnPage &BedOfOne()
{
    static const DrawnPage scan = ScanOfBed({90, 80, 100, Format::GRAY, 18, 3, {{45, 40, 60, 50, 6}}});
    return scan;
}

DrawnPage Turned(const ConstPage &page, std::uint32_t unAngle)
{
    Result result;
    Page turned;
    RotateImageRightAngle(page, &result.pDes, unAngle, &turned);
    return DrawnPage(turned);
}

// Each case is cut once without a turn. That page is turned here and must equal, pixel for pixel,
// what one call with cut and turn gives.
TEST(MultiCropOptions, ATurnedPageIsTheUnturnedOneTurned)
{
    const DrawnPage withoutBacking(300, 200, Format::GRAY, 240, 100);
    const struct {
        const DrawnPage &scan;
        // The cut asked for together with a turn, and the cut whose plain result it must equal.
        // With two documents on the bed, SCAN_STRAIGHT has to give the pages of STRAIGHT and SCAN
        // those of BOX.
        Cut cut, unturned;
    } CASES[] = {
        {BedOfTwo(), Cut::STRAIGHT, Cut::STRAIGHT},
        {BedOfTwo(), Cut::BOX, Cut::BOX},
        {BedOfTwo(), Cut::SCAN_STRAIGHT, Cut::STRAIGHT},
        {BedOfTwo(), Cut::SCAN, Cut::BOX},
        {BedOfOne(), Cut::SCAN_STRAIGHT, Cut::SCAN_STRAIGHT},
        {BedOfOne(), Cut::SCAN, Cut::SCAN},
        {withoutBacking, Cut::SCAN, Cut::SCAN},
    };
    for (const auto &c : CASES) {
        const MultiCropAnswer unturned = MultiCropDeskew(RequestFor(c.scan, {c.unturned}));
        // Compares addresses, which works because CASES holds references and BedOfTwo returns one
        // static object.
        ASSERT_EQ(unturned.nDocuments, &c.scan == &BedOfTwo() ? 2 : 1);
        for (const std::uint32_t unTurn : {ANGLE_90, ANGLE_270, ANGLE_180, MCD_TURN_BY_PRINT}) {
            // c must stay a reference, as the case number is its distance from the start of CASES.
            SCOPED_TRACE(testing::Message() << "case " << &c - CASES << " turned by " << unTurn);
            const std::uint32_t unAngle = unTurn == MCD_TURN_BY_PRINT ? 0 : unTurn; // the library is not started
            const MultiCropAnswer answer = MultiCropDeskew(RequestFor(c.scan, {c.cut, unTurn}));
            // Stops on a different count, since the loop indexes both answers.
            ASSERT_EQ(answer.nDocuments, unturned.nDocuments);
            for (int i = 0; i < answer.nDocuments; ++i) {
                EXPECT_TRUE(SamePixels(answer.documents[i].page, Turned(unturned.documents[i].page, unAngle).View()));
                // The reported angle is the skew alone, with no quarter turn added to it.
                EXPECT_EQ(answer.documents[i].fAngle, unturned.documents[i].fAngle);
            }
        }
    }
}

TEST(MultiCropOptions, SetThePrintUpright)
{
    const DrawnPage upright = ScanNamed("letter-gray");
    const StartedLibrary library;
    DrawnPage lying = Turned(upright.View(), ANGLE_270);
    lying.ni.InImage.XRes = lying.ni.InImage.YRes = upright.ni.InImage.XRes;
    lying.ni.InImage.BackgroundColor = 0;
    // The page lies turned by 270, so the print needs another 90 to make 360. Turning by print
    // must therefore equal the plain result turned by 90.
    for (const Cut cut : {Cut::STRAIGHT, Cut::SCAN_STRAIGHT})
        EXPECT_TRUE(SamePixels(MultiCropDeskew(RequestFor(lying, {cut, MCD_TURN_BY_PRINT})).documents[0].page,
                               Turned(MultiCropDeskew(RequestFor(lying, {cut})).documents[0].page, ANGLE_90).View()));
}

TEST(MultiCropOptions, StraightenTheWholeScanRoundASingleDocument)
{
    MultiCropRequest request = RequestFor(BedOfOne(), MCD_STRAIGHTEN_SCAN);
    request.back_gray_out = 7;
    DrawnPage page(MultiCropDeskew(request).documents[0].page, 100);
    // The bed of 90 by 80 mm is about 354 by 315 pixels at 100 dpi. Turned by 6 degrees it needs
    // 354 cos 6 + 315 sin 6 = 385 across and 315 cos 6 + 354 sin 6 = 350 down.
    EXPECT_NEAR(page.Width(), 384, 3);
    EXPECT_NEAR(page.Height(), 348, 3);
    // The corner lies outside the turned scan and so shows the fill.
    EXPECT_EQ(page.At(0, 0), Colour(7));
    page.ni.InImage.BackgroundColor = 0;
    // The result goes in again as a scan: of the 6 degrees less than one may be left.
    EXPECT_NEAR(MultiCropDeskew(RequestFor(page)).documents[0].fAngle, 0, 0.7);

    // So long that no other angle fits it as well as 0.
    const DrawnPage straight = ScanOfBed({1650, 50, 100, Format::GRAY, 18, 3, {{825, 25, 1600, 30}}});
    EXPECT_TRUE(
        SamePixels(MultiCropDeskew(RequestFor(straight, MCD_STRAIGHTEN_SCAN)).documents[0].page, straight.View()));
}

TEST(MultiCropOptions, SwitchTheBackgroundAndLeaveTheDocuments)
{
    MultiCropRequest request = RequestFor(BedOfTwo(), MCD_SWITCH_BACKGROUND);
    request.fill = {200, 0, 90};
    const MultiCropAnswer answer = MultiCropDeskew(request);
    // The whole scan comes back as one page, though two documents lie on it.
    ASSERT_EQ(answer.nDocuments, 1);
    const DrawnPage page(answer.documents[0].page);
    int nBackingLeft = 0, nPaperLost = 0;
    for (int y = 0; y < page.Height(); ++y)
        for (int x = 0; x < page.Width(); ++x) {
            const bool bFilled = page.At(x, y) == Colour(200, 0, 90);
            ASSERT_TRUE(bFilled || page.At(x, y) == BedOfTwo().At(x, y));
            // The backing is drawn at 18 with noise of 3, so a level below 30 that was not filled
            // is backing left over.
            nBackingLeft += !bFilled && BedOfTwo().At(x, y).Level() < 30;
            nPaperLost += bFilled && BedOfTwo().At(x, y).Level() > 200;
        }
    // The two outlines measure 2 * (45 + 55) + 2 * (50 + 40) = 380 mm, about 1496 pixels at 100
    // dpi, so each count may reach roughly one pixel along them.
    constexpr int OUTLINES = 1500; // pixels
    EXPECT_LT(nBackingLeft, OUTLINES);
    EXPECT_LT(nPaperLost, OUTLINES);
}

TEST(MultiCropOptions, PutPagesCentredAtTheTopOfAFixedSize)
{
    MultiCropRequest request = RequestFor(BedOfTwo());
    const MultiCropAnswer plain = MultiCropDeskew(request);
    request.IsAutoCrop |= AUTOCROP_FIXED_SIZE;
    request.fill = {200, 100, 50};
    request.unFixedWidth = 187; // between the widths of the two, and so is the height
    // A fixed width without a height changes nothing.
    EXPECT_TRUE(SamePixels(MultiCropDeskew(request).documents[0].page, plain.documents[0].page)) << "no height";
    request.unFixedHeight = 180;
    const MultiCropAnswer fixed = MultiCropDeskew(request);
    for (int i = 0; i < 2; ++i) {
        const DrawnPage document(plain.documents[i].page);
        DrawnPage expected(187, 180, Format::RGB, {200, 100, 50});
        // A document 177 wide starts at x = 5 and has fill on both sides. One 197 wide starts at
        // -5 and loses as much left as right. Rows start at 0, so height is filled up or cut off
        // at the bottom only.
        for (int y = 0; y < document.Height(); ++y)
            for (int x = 0; x < document.Width(); ++x)
                expected.Set(x + (187 - document.Width()) / 2, y, document.At(x, y));
        EXPECT_TRUE(SamePixels(fixed.documents[i].page, expected.View())) << i;
    }

    // With another background the first document is what is put there.
    request.option = MCD_SWITCH_BACKGROUND;
    request.unFixedWidth = request.unFixedHeight = 400;
    const DrawnPage first(MultiCropDeskew(request).documents[0].page);
    // A straightened document here is at most about 197 wide, so centred in 400 it starts right of
    // x = 100. The first point is on its paper, the second on the fill beside it.
    EXPECT_GT(first.At(200, 20).Level(), 200);
    EXPECT_EQ(first.At(80, 120), Colour(200, 100, 50));
}

TEST(MultiCropOptions, GiveColourInTheFormatAskedForAndGrayAsGray)
{
    const MultiCropAnswer expected = MultiCropDeskew(RequestFor(BedOfTwo(), {Cut::STRAIGHT, ANGLE_180}));
    for (const Format source : {Format::RGB, Format::RGBX, Format::XRGB})
        for (const Format asked : {Format::GRAY, Format::RGBX, Format::XRGB}) {
            const DrawnPage scan = BedOfTwo().As(source).Padded(7);
            MultiCropRequest request = RequestFor(scan, {Cut::STRAIGHT, ANGLE_180});
            request.outFormat = asked;
            const MultiCropAnswer answer = MultiCropDeskew(request);
            const Page &page = answer.documents[1].page;
            // Gray is not made from a colour scan: asking for it gives RGB.
            ASSERT_EQ(page.format, asked == Format::GRAY ? Format::RGB : asked);
            EXPECT_TRUE(SamePixels(DrawnPage(page).As(Format::RGB).View(), expected.documents[1].page));
            // Byte 40 starts the eleventh pixel of four bytes, and its unused byte must be 0. RGB
            // has no such byte, so that case is passed over.
            EXPECT_TRUE(asked == Format::GRAY || page.Row(9)[40 + LayoutOf(asked).nPad] == 0);
        }
    MultiCropRequest request = RequestFor(BedOfOne());
    request.outFormat = Format::RGBX;
    EXPECT_EQ(MultiCropDeskew(request).documents[0].page.format, Format::GRAY);
}

TEST(MultiCropOptions, TrimTheBackingOffACardOnlyAndLeaveTheMarginAskedFor)
{
    constexpr int BACKING = 3, CARD = 508, CARD_HEIGHT = 319; // pixels
    for (const int nWidth : {CARD, CARD + 60})
        for (const int nMargin : {0, 8}) {
            // What must be left round the paper. With a margin of 8 the rim is 11: the card's page
            // goes from 530 by 341 to 524 by 335, while the wider one keeps its full rim.
            const int nRim = BACKING + nMargin, nLeft = nWidth == CARD ? nMargin : nRim;
            const DrawnPage drawn = DrawnPage(nWidth + 2 * nRim, CARD_HEIGHT + 2 * nRim, Format::GRAY, 18)
                                        .Fill(nRim, nRim, nWidth, CARD_HEIGHT, 230);
            PageBuffer page = MakePage(drawn.Width(), drawn.Height());
            CopyPixels(drawn.View(), page);
            // The pixels to trim come from page, so the request's own image can be a single pixel.
            MultiCropRequest request = RequestFor(DrawnPage(1, 1, Format::GRAY, 18, 150));
            request.AdjCrop_Left = request.AdjCrop_Top = request.AdjCrop_Right = request.AdjCrop_Bottom = nMargin;
            TrimCard({request, page, 0, page});
            EXPECT_EQ(page.nWidth, nWidth + 2 * nLeft);
            EXPECT_EQ(page.nHeight, CARD_HEIGHT + 2 * nLeft);
            // Paper must begin right at this corner, which shows that the top and left were
            // trimmed and not just the far sides.
            EXPECT_EQ(DrawnPage(page).At(nLeft, nLeft), Colour(230));
        }
}

// Calls inside(x, y, sx, sy, fx, fy) for the points of the range that have all four pixels in the scan.
template <class Inside>
void ForPointsInScan(const DrawnPage &scan, Resolution resolution, double theta, const Box &range, Inside inside)
{
    const double dRatio = double(resolution.nX) / resolution.nY;
    // Fixed point with 11 bits, 2048 standing for 1. The cast cuts off, so at theta 0.0003 C is
    // 2047 and S is 0; rounding instead would change the expected bytes. The ratio turns steps
    // along one axis into pixels of the other where the resolutions differ.
    const int C = int(std::cos(theta) * 2048), S = int(std::sin(theta) / dRatio * 2048),
              T = int(std::sin(theta) * dRatio * 2048);
    for (int y = range.top; y < range.bottom; ++y)
        for (int x = range.left; x < range.right; ++x) {
            const int u = C * x - T * y, v = S * x + C * y;
            // The limit is the last pixel but one, because the right and lower neighbours are read
            // too. The sign is tested before the shift, and the low 11 bits go on as the fraction.
            if (u >= 0 && v >= 0 && u >> 11 <= scan.Width() - 2 && v >> 11 <= scan.Height() - 2)
                inside(x - range.left, y - range.top, u >> 11, v >> 11, u & 2047, v & 2047);
        }
}

TEST(MultiCropRender, IsThePlainFormulaAlsoBeyondTheScan)
{
    // 131 by 95 points round a scan of 77 by 50, so there are points beyond it on each side even
    // at angle 0.
    constexpr Box RANGE = {-30, -25, 101, 70};
    for (const Format format : {Format::GRAY, Format::RGB})
        for (const auto &[theta, resolution] : {std::pair(0.0, Resolution{300, 300}),
                                                {0.0003, {200, 200}},
                                                {0.02, {100, 100}},
                                                {-0.3, {300, 300}},
                                                {0.8, {300, 300}},
                                                {0.1, {200, 100}},
                                                {-0.7, {100, 200}},
                                                {0.7, {100, 400}}}) {
            SCOPED_TRACE(theta);
            const DrawnPage scan = DrawnPage(77, 50, format, 128).AddNoise(128);
            const int nBytes = scan.View().PixelBytes();
            // A gray page takes the first of the three fill values, 9, though the call below
            // passes all three. page itself starts without the fill, so MCDDeskew has to write it.
            const Colour fill = format == Format::GRAY ? Colour(9) : Colour(9, 80, 200);
            DrawnPage expected(Width(RANGE), Height(RANGE), format, fill), page(Width(RANGE), Height(RANGE), format);
            ForPointsInScan(scan, resolution, theta, RANGE, [&](int x, int y, int sx, int sy, int fx, int fy) {
                for (int c = 0; c < nBytes; ++c) {
                    // q is the pixel one row down, which holds because the rows of this 77 pixel
                    // wide scan follow each other without padding.
                    const std::uint8_t *p = scan.View().Row(sy) + sx * nBytes + c, *q = p + 77 * nBytes;
                    // The four weights add up to 2048 * 2048, or 2 to the 22nd, which the shift
                    // divides out. The largest sum, 255 times that, is 1069547520 and still fits
                    // an int.
                    expected.View().Row(y)[x * nBytes + c] =
                        std::uint8_t((p[0] * (2048 - fx) * (2048 - fy) + p[nBytes] * fx * (2048 - fy) +
                                      q[0] * (2048 - fx) * fy + q[nBytes] * fx * fy) >>
                                     22);
                }
            });
            MCDDeskew(scan.View(), resolution, theta, {RANGE.left, RANGE.top}, {9, 80, 200}, page.View());
            EXPECT_EQ(page.pixels, expected.pixels);

            page = expected = DrawnPage(77, 50, format);
            // One less to the right and below than the box given to MCDChangeBackground, whose
            // last column and row are thus expected to be left out. Each point brings over the
            // four pixels it touches, and the rest of the page stays as it was.
            ForPointsInScan(scan, resolution, theta, {-5, 8, 59, 39}, [&](int, int, int sx, int sy, int, int) {
                for (int i = 0; i < 4; ++i)
                    expected.Set(sx + i % 2, sy + i / 2, scan.At(sx + i % 2, sy + i / 2));
            });
            MCDChangeBackground(scan.View(), resolution, theta, {-5, 8, 60, 40}, page.View());
            EXPECT_EQ(page.pixels, expected.pixels);
        }
}
} // namespace
