// Single steps of the analysis, where a whole run would not show a slip.
#include "multicrop/fit/Fit.h"
#include "support/Pages.h"

#include <gtest/gtest.h>

using namespace multicrop;

namespace
{
TEST(MultiCropImages, GrayLiftsDarkColoursAboveTheBacking)
{
    // On white the smallest of the three components is expected. On a dark backing it is the
    // largest, except that {10, 20, 38} comes out at 58, 20 above its blue, while a blue of 60
    // stays 60.
    constexpr struct {
        Colour colour;
        int nOnDark, nOnWhite;
    } CASES[] = {{{30, 30, 60}, 60, 30}, {{10, 20, 38}, 58, 10}, {{35, 20, 10}, 35, 10}, {{0, 40, 0}, 40, 0}};
    for (const auto &c : CASES)
        for (const Format format : {Format::RGB, Format::RGBX, Format::XRGB})
            for (const bool bWhite : {false, true}) {
                DrawnPage gray(70, 2);
                MCDRGBToGray(DrawnPage(70, 2, format, c.colour).View(), gray.View(), bWhite);
                EXPECT_EQ(gray.pixels, std::vector<std::uint8_t>(140, bWhite ? c.nOnWhite : c.nOnDark));
            }
}

TEST(MultiCropImages, ScalingAveragesPairsUpToTheLastPixel)
{
    for (const int nDpi : {200, 300, 450})
        for (const Point size : {Point{100, 10}, {101, 11}, {1, 7}, {64, 1}}) {
            const DrawnPage gray = DrawnPage(size.x, size.y, Format::GRAY, 128).AddNoise(128);
            ExactPoint ratio;
            const PageBuffer scaled = MCDScaleImage(gray.View(), {nDpi, nDpi}, ratio);
            // Rounded up, so a last partial step still gets a pixel: 101 pixels at 200 dpi become
            // 51.
            ASSERT_EQ(scaled.nWidth, (size.x * 100 + nDpi - 1) / nDpi);
            // Clamped at 0 because a scan one pixel wide or high makes l or t -1; the pair is then
            // the same pixel twice.
            const auto At = [&](int x, int y) { return gray.View().Row(std::max(y, 0))[std::max(x, 0)]; };
            for (int y = 0; y < scaled.nHeight; ++y)
                for (int x = 0; x < scaled.nWidth; ++x) {
                    // The pair is moved back by one where it would pass the edge. In the scan of
                    // 101 by 11 at 200 dpi, x = 50 gives sx = 100 but l = 99.
                    const int sx = x * nDpi / 100, sy = y * nDpi / 100, l = std::min(sx, size.x - 2),
                              t = std::min(sy, size.y - 2);
                    // Each halving cuts off, so the order counts: 1, 2 above 2, 3 gives (1 + 2) /
                    // 2 = 1, where one sum divided by 4 would give 2.
                    const int nMean = ((At(l, t) + At(l + 1, t)) / 2 + (At(l, t + 1) + At(l + 1, t + 1)) / 2) / 2;
                    // Where both directions had to move back, in the last corner, the pixel itself
                    // is expected and no mean.
                    ASSERT_EQ(scaled.Row(y)[x], l < sx && t < sy ? At(sx, sy) : nMean)
                        << nDpi << ": " << x << ", " << y;
                }
        }
}

TEST(MultiCropImages, DilationAndErosionLeaveTheRimAlone)
{
    // Takes the five rows of nine characters as one string, '#' for a marked pixel.
    const auto Marks = [](std::string_view text) {
        DrawnPage marks(9, 5);
        std::ranges::transform(text, marks.data(), [](char c) { return c == '#' ? MARK : 0; });
        return marks;
    };
    DrawnPage result(9, 5);
    // clang-format off
    MCDDilation(Marks("........#" "......#.." "..#......" "........." ".........").View(), result.View());
    // Only the mark in the middle row grows, to its four neighbours. The one on the edge and the
    // one a row below it are kept as they are.
    EXPECT_EQ(result.pixels, Marks("........#" "..#...#.." ".###....." "..#......" ".........").pixels);
    MCDErosion(Marks("........." "...#....." "..###..#." "........." "....#....").View(), result.View());
    // Of the three marks in a row the right one goes, as does the lone one beside them. Those in
    // the second and the last row stay, though they stand as thinly.
    EXPECT_EQ(result.pixels, Marks("........." "...#....." "..##....." "........." "....#....").pixels);
    // clang-format on
}

TEST(MultiCropImages, AYellowBackingIsToldByItsColour)
{
    const DrawnPage scan = DrawnPage(400, 400, Format::RGB, {180, 145, 40}).AddNoise(2).Fill(150, 150, 100, 100, 146);
    DrawnPage mask(400, 400);
    const std::array<Band, 3> bands = MCDRGBToLabGray(scan.View(), mask.View(), 100);
    EXPECT_FALSE(bands[0].Lacks(146)); // the paper is just as bright
    // The backing must come out unmarked in spite of its noise, and the paper marked to its exact
    // edges.
    EXPECT_EQ(mask.pixels, DrawnPage(400, 400, Format::GRAY, 0).Fill(150, 150, 100, 100, MARK).pixels);

    // Its level is not trusted far from the caller's, and its band is narrow.
    const DrawnPage area = DrawnPage(200, 200, Format::GRAY, 90).Fill(50, 50, 100, 100, 230);
    // One pixel wider than the area on each side.
    DrawnPage marks(202, 202, Format::GRAY, 0);
    const Backing backing = MCDMarkBackground(area.View(), marks.View(), {140, false, true, true}).value();
    // The area is at 90, yet the caller's 140 is kept, with a band of 6 to either side.
    EXPECT_EQ(backing.background_level, 140);
    EXPECT_EQ(backing.band.nLower, 134);
    EXPECT_EQ(backing.band.nUpper, 146);
}

TEST(MultiCropImages, TheLevelOfABlackBackingLiesAboveItsPeakDespiteShadows)
{
    // The shadow is a ring 6 pixels wide at 30 round the paper, darker than the backing at 34. The
    // level must be counted from the backing's peak: 49, not 45.
    const DrawnPage area =
        DrawnPage(200, 200, Format::GRAY, 34).Fill(44, 44, 112, 112, 30).AddNoise(1).Fill(50, 50, 100, 100, 230);
    DrawnPage marks(202, 202, Format::GRAY, 0);
    EXPECT_EQ(MCDMarkBackground(area.View(), marks.View(), {}).value().background_level, 34 + 15);
}

TEST(MultiCropImages, BlackInkDoesNotPassForTheBacking)
{
    // The ten bars of ink cover 24000 pixels at level 2, a strong peak below the backing's. Taking
    // it for the backing would give 17 instead of 43.
    DrawnPage area = DrawnPage(400, 400, Format::GRAY, 28).AddNoise(1).Fill(30, 30, 240, 240, 230);
    for (int x = 50; x < 250; x += 20)
        area.Fill(x, 30, 10, 240, 2);
    DrawnPage marks(402, 402, Format::GRAY, 0);
    EXPECT_EQ(MCDMarkBackground(area.View(), marks.View(), {}).value().background_level, 28 + 15);
}

TEST(MultiCropOutlines, AreKeptFromTheirLengthOnAndAreNoMoreThan254)
{
    DrawnPage marks(200, 200, Format::GRAY, 0), labels = marks;
    // The two squares touch at a corner and are followed as one: 20 steps round each and 2 across
    // the corner. The rectangle has 2 * (10 + 11). The box includes its last pixel, hence 16.
    marks.Fill(5, 5, 6, 6, MARK).Fill(11, 11, 6, 6, MARK).Fill(30, 5, 11, 12, MARK); // 42 steps each
    for (const int nShortest : {41, 42}) {
        Blobs blobs;
        ASSERT_TRUE(FollowOutlines(marks.View(), labels.View(), nShortest, false, blobs));
        // An outline has to be longer than nShortest: 42 steps pass 41 but not 42.
        ASSERT_EQ(blobs.Count(), nShortest == 41 ? 2 : 0);
        EXPECT_TRUE(blobs.IsEmpty() || blobs[0].box == (Box{5, 5, 16, 16}));
        EXPECT_EQ(labels.At(16, 16), Colour(blobs.IsEmpty() ? NO_LABEL : 1));
    }
    for (int i = 0; i < 300; ++i)
        marks.Fill(5 + i % 20 * 8, 30 + i / 20 * 8, 4, 4, MARK);
    for (const bool bOneDocument : {false, true}) {
        Blobs blobs;
        ASSERT_TRUE(FollowOutlines(marks.View(), labels.View(), 5, bOneDocument, blobs));
        EXPECT_EQ(blobs.Count(), 254);
        // The two shapes from above are still there, so 252 squares fit. Twelve rows of 20 and 12
        // more end in the row whose bottom is 30 + 12 * 8 + 3 = 129. For one document the last
        // row, down to 145, must be reached.
        EXPECT_EQ(blobs.Last().box.bottom, bOneDocument ? 145 : 129); // of one document nothing is left out
    }
}

TEST(MultiCropOutlines, TheHolesOfAPageLeaveLabelsForItsOtherPieces)
{
    DrawnPage marks(200, 200, Format::GRAY, 0), labels = marks;
    marks.Fill(5, 5, 180, 150, MARK).Fill(20, 170, 10, 10, MARK).Fill(150, 170, 10, 10, MARK);
    // 300 holes, more than the 254 outlines there can be. If each took a label, none would be left
    // for the two pieces below the page.
    for (int i = 0; i < 300; ++i)
        marks.Fill(10 + i % 20 * 8, 10 + i / 20 * 8, 4, 4, 0);
    Blobs blobs;
    ASSERT_TRUE(FollowOutlines(marks.View(), labels.View(), 5, true, blobs));
    EXPECT_EQ(blobs.Count(), 3);
}

TEST(MultiCropOutlines, OneThatIsTooLongIsGivenUpButNotItsHole)
{
    DrawnPage marks(400, 600, Format::GRAY, 0), labels = marks;
    marks.Fill(5, 5, 380, 30, MARK);
    // 47 teeth reach 550 pixels below the bar, which makes the outer outline more than 51000 steps
    // long.
    for (int x = 5; x < 380; x += 8)
        marks.Fill(x, 5, 4, 580, MARK);
    marks.Fill(50, 10, 40, 20, 0);
    Blobs blobs;
    ASSERT_TRUE(FollowOutlines(marks.View(), labels.View(), 30, false, blobs));
    ASSERT_EQ(blobs.Count(), 1);
    // The hole covers 50 to 89 and 10 to 29; its outline runs on the marked pixels round it.
    EXPECT_EQ(blobs[0].box, (Box{49, 9, 90, 30}));
}

TEST(MultiCropPieces, AreJudgedInOneFrameThoughEachWasMeasuredInItsOwn)
{
    Documents halves, inset;
    // Each range is measured in a frame turned by its own theta. The angles differ by 0.018, which
    // at a height of about 1000 shifts x by 18: 452 against 434 for the same left edge. Compared
    // as they stand, the halves would seem displaced.
    ASSERT_TRUE(halves.Add({.box = {443, 846, 798, 1029}, .range = {{452, 843, 802, 1023}, 0.008}}));
    ASSERT_TRUE(halves.Add({.box = {444, 1006, 795, 1081}, .range = {{434, 1014, 784, 1086}, -0.010}}));
    MergePieces(halves, {100, 100}, 11.6);
    ASSERT_EQ(halves.Count(), 1);
    EXPECT_EQ(halves[0].box, (Box{443, 846, 798, 1081}));

    ASSERT_TRUE(inset.Add({.range = {{201, 643, 856, 965}, 0.046}}));
    ASSERT_TRUE(inset.Add({.range = {{228, 818, 353, 944}, 0.077}}));
    RemoveCovered(inset, {100, 100});
    ASSERT_EQ(inset.Count(), 1);
    EXPECT_EQ(inset[0].range.theta, 0.046);
}

TEST(MultiCropFit, ALineFollowsThePrevailingDirection)
{
    const auto LineThrough = [](auto sample, Point start = {}, Point *pMoved = nullptr) {
        std::vector<Point> samples;
        for (int i = 0; i < 20; ++i)
            samples.push_back(sample(i));
        Point end;
        const FittedLine line = MCDLeastSquare(samples, start, end);
        if (pMoved)
            *pMoved = start;
        return std::tuple(line.slope, line.intercept, line.error);
    };
    // The last four samples leave the line by 28 to 40. A fit through all 20 would tilt; slope 0.5
    // with error 0 shows that they were set aside.
    const auto Torn = [](int i) { return Point{10 * i, 50 + 5 * i + (i > 15 ? i * i / 9 : 0)}; };
    EXPECT_EQ(LineThrough(Torn), std::tuple(0.5, 50, 0));
    // For a vertical line the intercept is its x.
    EXPECT_EQ(LineThrough([](int i) { return Point{7, 10 * i}; }), std::tuple(Line::VERTICAL, 7, 0));
    EXPECT_EQ(LineThrough([](int i) { return Point{10 * i, 9}; }), std::tuple(0, 9, 0));
    // On a scan of 60 cm the sums of squares leave 32 bits.
    EXPECT_EQ(std::get<0>(LineThrough([](int i) { return Point{1200 * i, 300 * i}; })), 0.25);

    Point moved;
    LineThrough(Torn, {0, 55}, &moved);
    // A start 5 off the line is moved onto it, while one 12 off, below, stays where it is.
    EXPECT_EQ(moved, (Point{0, 50}));
    LineThrough(Torn, {0, 62}, &moved);
    EXPECT_EQ(moved, (Point{0, 62}));
}

TEST(MultiCropFit, TheMedianSetsTheSmallestAside)
{
    // This is no ordinary median, which would give 12, 12, 28 and 10 for these four calls.
    EXPECT_EQ(MCDMedian3(12, 10, 14, 5), 10);
    EXPECT_EQ(MCDMedian3(10, 30, 12, 5), 30);
    EXPECT_EQ(MCDMedian3(30, 28, 10, 5), 28);
    EXPECT_EQ(MCDMedian3(10, 10, 15, 5), 15);
}

TEST(MultiCropFit, TheSkewComesFromTheSidesThatDeserveIt)
{
    // In the first case the side with error 0 counts twice: (2 * 0.1 + 3 * 0.105) / 5 = 0.103.
    // Where opposite sides agree, 0.11 and 0.112 lie closer than 0.1 and 0.104, so their mean
    // 0.111 is taken. Where a best side wins, it is the one with the smallest error, and the first
    // of equals.
    constexpr struct {
        const char *szName;
        double adAngles[4], adErrors[4], dSkew;
    } CASES[] = {
        {"all agree, the perfect fit counts double", {0.1, 0.105, 0.105, 0.105}, {0, 1, 1, 1}, 0.103},
        {"three level sides", {0, 0, 0.2, 0}, {1, 1, 1, 1}, 0},
        {"no side fitted well", {0.1, 0.1, 0.1, 0.1}, {46, 46, 46, 46}, 0},
        {"two level sides, the others agree", {0, 0, 0.010, 0.012}, {1, 1, 20, 20}, 0.011},
        {"two level sides, the others are poor and differ", {0, 0, 0.01, 0.03}, {1, 1, 20, 20}, 0},
        {"opposite sides agree, the closer pair wins", {0.1, 0.11, 0.104, 0.112}, {2, 2, 2, 2}, 0.111},
        {"none agree, the best side wins", {0.2, 0.21, 0.22, 0.23}, {5, 3, 3, 4}, 0.21},
        {"a torn side, of the others a pair agrees", {0.2, 0.5, 0.21, 0.212}, {2, 1, 2, 2}, 0.211},
        {"a torn side, the others are all poor", {0.2, 0.5, 0.21, 0.22}, {9, 1, 9, 9}, 0.21},
        {"one right angle decides", {0.2, 0.21, 0.4, -0.3}, {12, 10, 1, 1}, 0.21},
        {"no right angle and nothing passable", {0.1, 0.3, 0.5, -0.3}, {20, 20, 20, 20}, 0},
        {"no right angle, the best side wins", {0.1, 0.3, 0.5, -0.3}, {20, 20, 19, 20}, 0.5},
    };
    for (const auto &c : CASES) {
        FittedLines lines;
        for (const Side side : SIDES) {
            const double dFlat = -std::tan(c.adAngles[side]);
            // The upright sides stand at a right angle to the level ones, so theirs is the
            // negative reciprocal: 0.1 gives -0.1003 and 9.967. Angle 0 would divide by zero and
            // gets the value for vertical.
            lines[side] = {{!IsVertical(side) ? dFlat : dFlat == 0 ? Line::VERTICAL : -1 / dFlat}, c.adErrors[side]};
        }
        EXPECT_NEAR(ChooseSkew(lines).dAngle, c.dSkew, 1e-9) << c.szName;
    }
}
} // namespace
