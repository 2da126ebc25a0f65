// The steps on whole pages, against their formulas pixel by pixel.
#include "image/scale/Rotate.h"
#include "mrz/page/MRDInk.h"
#include "mrz/page/MRDRotate.h"
#include "mrz/page/MRDScale.h"
#include "support/Pages.h"
#include "support/Team.h"

#include <algorithm>
#include <cmath>
#include <gtest/gtest.h>

using namespace mrz;

namespace
{
DrawnPage Grainy(int nWidth, int nHeight, Format format = Format::GRAY)
{
    // The dark square is filled in last, so the noise leaves it flat.
    return DrawnPage(nWidth, nHeight, format, 180).Print(0, 0, nWidth, nHeight).AddNoise(40).Fill(9, 9, 30, 30, 77);
}

// Bilinear value, cut down to a whole number. Neighbours beyond the last row or column are
// replaced by the last one, but x and y themselves must lie on the page.
int Between(const ConstPage &page, int x, int y, double fx, double fy, int nByte = 0)
{
    const auto p = [&](int dx, int dy) {
        return page.Row(
            std::min(y + dy, page.nHeight - 1))[std::min(x + dx, page.nWidth - 1) * page.PixelBytes() + nByte];
    };
    return int(p(0, 0) * (1 - fx) * (1 - fy) + p(1, 0) * fx * (1 - fy) + p(0, 1) * (1 - fx) * fy + p(1, 1) * fx * fy);
}

DrawnPage Turned(const DrawnPage &page, std::uint32_t unAngle)
{
    Result result;
    Page turned;
    return unAngle == 0 ? page
                        : (RotateImageRightAngle(page.View(), &result.pDes, unAngle, &turned), DrawnPage(turned));
}

// By side, the turn that brings this side of the page to the bottom.
constexpr std::uint32_t TURN_TO_BOTTOM[SIDES] = {ANGLE_180, ANGLE_90, 0, ANGLE_270};
} // namespace

TEST(MRDPage, IsScaledBilinearly)
{
    for (const Format format : {Format::GRAY, Format::RGB})
        for (const int nDpi : {150, 200, 300, 600}) {
            // Padding makes the rows longer than their pixels, so that a mix-up of width and row
            // length shows.
            const DrawnPage page = Grainy(431, 50, format).Padded(3);
            PageBuffer scaled;
            ASSERT_EQ(MRDScaleImage(page.View(), nDpi, scaled), 0);
            ASSERT_EQ(scaled.nWidth, 431 * 200 / nDpi);
            for (int y = 0; y < scaled.nHeight; ++y)
                for (int i = 0, n = scaled.PixelBytes(); i < scaled.RowBytes(); ++i) {
                    // The first and last pixels of both pages fall on each other, hence the 430
                    // and 49 steps of the source.
                    const double dX = i / n * (430.0 / (scaled.nWidth - 1)), dY = y * (49.0 / (scaled.nHeight - 1));
                    // Stops one short of the last column, so that a right neighbour exists; the
                    // last column is then reached with a fraction of 1.
                    const int x0 = std::min(int(dX), 429), y0 = std::min(int(dY), 48);
                    ASSERT_EQ(scaled.Row(y)[i], Between(page.View(), x0, y0, dX - x0, dY - y0, i % n)) << nDpi;
                }
        }
}

TEST(MRDPage, InkIsDarkerThanTheMeanOfItsWindow)
{
    const OnTeam team(3);
    // The second page is smaller than the window, which then covers all of it for every pixel.
    for (const auto &[nWidth, nHeight] : {std::pair{130, 310}, {41, 47}}) {
        const DrawnPage page = Grainy(nWidth, nHeight);
        const ConstPage gray = page.View();
        DrawnPage map(nWidth, nHeight);
        ASSERT_EQ(MRDBWPreprocess(gray, map.View()), 0);
        for (int i = 0; i < nWidth * nHeight; i += 7) {
            const int x = i % nWidth, y = i / nWidth;
            int nSum = 0, nArea = 0;
            // The window runs from 50 before to 49 behind the pixel. At the rim it shrinks, and
            // nArea counts what is left of it.
            for (int v = std::max(y - 50, 0); v < std::min(y + 50, nHeight); ++v)
                for (int u = std::max(x - 50, 0); u < std::min(x + 50, nWidth); ++u, ++nArea)
                    nSum += gray.pPixels[v * nWidth + u];
            // Ink has to be darker than the mean by more than 25 levels.
            ASSERT_EQ(map.pixels[i] == MAP_INK, double(nSum) / nArea - 25 > gray.pPixels[i]) << x << " " << y;
        }
    }
}

TEST(MRDPage, TheOpeningLeavesCrossesAndTheRim)
{
    DrawnPage map = DrawnPage(20, 12).Fill(3, 3, 3, 3, 0).Fill(8, 2, 2, 8, 0).Fill(19, 5, 1, 1, 0), scratch = map;
    OpenInk(map.View(), scratch.View());
    // The block of 3 x 3 is left as a cross and the bar two columns wide vanishes. The pixel in
    // the last column survives and spreads one column inwards.
    const DrawnPage expected = DrawnPage(20, 12).Fill(3, 4, 3, 1, 0).Fill(4, 3, 1, 3, 0).Fill(18, 5, 2, 1, 0);
    EXPECT_EQ(map.pixels, expected.pixels);
}

TEST(MRDPage, TheZoneIsWhereCharactersLineUpAndStandApart)
{
    DrawnPage page(600, 500);
    // Each character stands one row lower than the one before at a pitch of 20, which gives the
    // angle atan(1/20) = 2.862 degrees.
    for (int i = 0; i < 2 * 25; ++i)
        page.Fill(40 + i / 2 * 20, 400 + i % 2 * 40 + i / 2, 14, 21, 0);
    for (int i = 0; i < 3 * 35; ++i) // more, but set too close
        page.Fill(40 + i / 3 * 15, 30 + i % 3 * 40, 14, 21, 0);
    page.Fill(300, 250, 4, 6, 0).Fill(320, 250, 5, 5, 0);
    for (int nSide = 0; nSide < SIDES; ++nSide) {
        // Turns the page the opposite way, so that its foot lands on nSide. A quarter turn is
        // undone by the one of the opposite side, hence SIDES - nSide for odd sides.
        DrawnPage map = Turned(page, TURN_TO_BOTTOM[nSide % 2 ? SIDES - nSide : nSide]);
        std::optional<ZoneSide> found;
        ASSERT_EQ(FindZoneSide(map.View(), found), 0);
        EXPECT_EQ(found.value().side, nSide);
        EXPECT_NEAR(found->dAngle, 2.862, 0.001);
        EXPECT_TRUE(found->size.nWidth == 13 && found->size.nHeight == 20); // the first of three equal windows
        // The search also changes the map: the speck of 4 x 6 is removed, the one of 5 x 5 stays.
        EXPECT_EQ(std::ranges::count(map.pixels, 0), std::ranges::count(page.pixels, 0) - 4 * 6);
    }
}

TEST(MRDPage, TheStripIsTheFootOfTheTurnedAndRotatedPage)
{
    const DrawnPage gray = Grainy(231, 210);
    DrawnPage map = gray;
    for (std::uint8_t &byPixel : map.pixels)
        byPixel = byPixel < 160 ? MAP_INK : MAP_PAPER;
    DrawnPage ink = map;
    // Inverted, so that ink is high and the 0 from outside the page counts as paper.
    for (std::uint8_t &byPixel : ink.pixels)
        byPixel = ~byPixel;
    for (const auto &[side, dAngle] :
         {std::pair{SIDE_TOP, 3.3}, {SIDE_LEFT, -2.0}, {SIDE_BOTTOM, 0.0}, {SIDE_RIGHT, 40.0}}) {
        Strips strips;
        ASSERT_EQ(MRDRotateImage(gray.View(), map.View(), side, dAngle, strips), 0);
        const DrawnPage upright = Turned(gray, TURN_TO_BOTTOM[side]), uprightInk = Turned(ink, TURN_TO_BOTTOM[side]);
        const int w = upright.Width(), h = upright.Height();
        const double s = std::sin((360 - dAngle) * 0.01745329252), c = std::cos((360 - dAngle) * 0.01745329252);
        // Where the four corners come to lie after the rotation. Each is cut to a whole number
        // before the extremes are taken, as the width depends on it.
        const auto [xLeast, xMost] = std::minmax({int(c - s), int(w * c - s), int(c - h * s), int(w * c - h * s)});
        const auto [yLeast, yMost] = std::minmax({int(s + c), int(w * s + c), int(s + h * c), int(w * s + h * c)});
        ASSERT_EQ(strips.Width(), xMost - xLeast + 1);
        const int xCenter = (xMost - xLeast) / 2, yCenter = (yMost - yLeast) / 2;
        // Shifts the source so that the centres of both pages meet.
        const int ox = int((w - 1) / 2 - (xCenter * c + yCenter * s)),
                  oy = int((h - 1) / 2 + xCenter * s - yCenter * c);
        for (int i = 0; i < strips.Width() * STRIP_ROWS; ++i) {
            // The strip holds the last STRIP_ROWS rows of the rotated page, so y starts that far
            // above its lower edge.
            const int x = i % strips.Width(), y = i / strips.Width() + yMost - yLeast + 1 - STRIP_ROWS;
            const double sx = x * c + y * s + ox, sy = y * c - x * s + oy;
            const auto level = [&](const DrawnPage &page) {
                // In the last column or row there is no further neighbour, and the fraction is
                // dropped.
                const double fx = sx < w - 1 ? sx - int(sx) : 0, fy = sy < h - 1 ? sy - int(sy) : 0;
                return sx < 0 || sx >= w || sy < 0 || sy >= h ? 0 : Between(page.View(), int(sx), int(sy), fx, fy);
            };
            ASSERT_EQ(strips.gray.pPixels[i], level(upright)) << side;
            ASSERT_EQ(strips.bw.pPixels[i], level(uprightInk) > 128 ? INK : 0) << side;
        }
    }
}
