#include "crop/cleanup/Cleanup.h"
#include "crop/cleanup/DrawnCards.h"
#include "crop/engine/Common.h"

#include <gtest/gtest.h>

using namespace crop;

namespace
{
const Rgb PAINT = {250, 200, 150};

DrawnPage Card(Format format = Format::RGB)
{
    return DrawnPage(674, 425, format, 220, 200);
}

unsigned PaintedCorners(const DrawnPage &page)
{
    unsigned unCorners = 0;
    for (int n = 0; n < 4; ++n)
        if (page.At(n % 2 ? page.Width() - 2 : 1, n / 2 ? page.Height() - 2 : 1) == Colour(250, 200, 150))
            unCorners |= 1u << n;
    return unCorners;
}

TEST(FillCorner, RoundCornersVouchForEachOther)
{
    constexpr struct {
        const char *szName;
        unsigned unRound, unNotched;
        CornerShape shape;
        unsigned unPainted;
    } CASES[] = {
        {"all round", 15, 0, CornerShape::ROUND, 15},
        {"three take the fourth along", 7, 8, CornerShape::ROUND, 15},
        {"two at one side", 10, 1, CornerShape::ROUND, 10},
        {"a diagonal", 9, 0, CornerShape::ROUND, 0},
        {"one", 1, 0, CornerShape::ROUND, 0},
        {"none round", 0, 15, CornerShape::ROUND, 0},
        {"any shape", 1, 4, CornerShape::ANY, 5},
    };
    for (const auto &c : CASES) {
        SCOPED_TRACE(c.szName);
        DrawnPage page = Card();
        RoundCorners(page, c.unRound, 24);
        TakeCorners(page, c.unNotched, 28, [](int x, int y) { return y < 4 + x / 2; });
        EXPECT_EQ(QMFillCorner(page.View(), {200, 200}, c.shape, PAINT), MSG_SUCCESS);
        EXPECT_EQ(PaintedCorners(page), c.unPainted);
    }
}

TEST(FillCorner, CutCornersAreThoseWithAStraightEdge)
{
    const auto painted = [](CornerShape shape, bool (*pfnIsMissing)(int, int)) {
        DrawnPage page = Card();
        TakeCorners(page, 15, 32, pfnIsMissing);
        DrawnPage output = Card(Format::XRGB);
        EXPECT_EQ(cdcFillCorner(page.View(), output.View(), {200, 200}, shape, PAINT), SUCCESS);
        return PaintedCorners(output);
    };
    const auto flatCut = [](int x, int y) { return x + 3 * y < 30; };
    EXPECT_EQ(painted(CornerShape::CUT, flatCut), 15u);
    EXPECT_EQ(painted(CornerShape::CUT, [](int x, int y) { return x + y < 26; }), 15u);
    EXPECT_EQ(painted(CornerShape::CUT, [](int x, int y) { return y < 4 + x / 2 && x < 28; }), 0u);
    EXPECT_EQ(painted(CornerShape::CUT, [](int x, int y) { return x < 3 ? y < 30 : y < 3 && x < 30; }), 0u);
}

TEST(FillCorner, PaintsTheBackingAndNothingElse)
{
    for (const Format format : {Format::GRAY, Format::RGB, Format::XRGB}) {
        DrawnPage page = Card(format);
        FoldCorners(page, 15, 20);
        page = page.Padded(3);
        ASSERT_EQ(QMFillCorner(page.View(), {200, 200}, CornerShape::ANY, {220, 220, 220}), MSG_SUCCESS);
        EXPECT_TRUE(SamePixels(page.As(Format::RGB).View(), Card().View()));
    }
}

TEST(FillCorner, ADarkSideHasNoCorners)
{
    for (const int nBand : {32, 14}) { // the whole side is dark; the corner's square has a dark band
        DrawnPage page = Card();
        FoldCorners(page, 15, 20);
        page.Fill(0, 0, page.Width(), nBand, 20);
        QMFillCorner(page.View(), {200, 200}, CornerShape::ANY, PAINT);
        EXPECT_EQ(PaintedCorners(page), 12u);
    }
}

TEST(FillCorner, TakesWhatHasTheSizeOrTheShapeOfACard)
{
    constexpr struct {
        int nWidth, nHeight;
        Resolution resolution;
        int nMessage;
    } CASES[] = {
        {674, 425, {300, 300}, MSG_SUCCESS}, {425, 674, {0, 0}, MSG_SUCCESS},
        {674, 450, {200, 212}, MSG_SUCCESS}, {674, 570, {200, 267}, MSG_NOTSUPPORT},
        {425, 550, {50, 50}, CDC_TOOSMALL},  {160, 100, {300, 300}, CDC_TOOSMALL},
    };
    for (const auto &c : CASES) {
        DrawnPage page(c.nWidth, c.nHeight, Format::RGB, 220);
        FoldCorners(page, 15, 20);
        EXPECT_EQ(QMFillCorner(page.View(), c.resolution, CornerShape::ANY, PAINT), c.nMessage) << c.nHeight;
        EXPECT_EQ(PaintedCorners(page), c.nMessage == MSG_SUCCESS ? 15u : 0u);
    }
}

TEST(DogEar, CountsFromTheLengthAskedFor)
{
    constexpr struct {
        const char *szName;
        int nLeg;
        double dLength;
        bool bFound;
    } CASES[] = {
        {"by its line", 100, 0.48, true},      {"a line too short", 100, 0.56, false},
        {"by its area", 60, 0.24, true},       {"an area too small", 60, 0.32, false},
        {"no fold", 0, 0.08, false},           {"the least length", 10, 0.001, true},
        {"the greatest length", 405, 3, true},
    };
    for (const auto &c : CASES)
        for (const Format format : {Format::GRAY, Format::RGBX}) {
            SCOPED_TRACE(c.szName);
            DrawnPage page(500, 600, format, 220, 200);
            FoldCorners(page, 8, c.nLeg);
            const DogEarResult result =
                QMDetectDogEar(page.View(), {200, 200}, {0, c.dLength, {255, 255, 255}, {25, 25, 25}});
            EXPECT_EQ(result.nMessage, MSG_SUCCESS);
            EXPECT_EQ(result.bFound, c.bFound);
        }
}

TEST(DogEar, CountsItsShorterLegOnPaper)
{
    DrawnPage page(300, 700, Format::GRAY, 220); // at 100 x 200 dots per inch the fold measures 0.6 x 0.5 inch
    TakeCorners(page, 1, 100, [](int x, int y) { return 5 * x + 3 * y < 300; });
    EXPECT_TRUE(QMDetectDogEar(page.View(), {100, 200}, {0, 0.48, {255, 255, 255}, {25, 25, 25}}).bFound);
    EXPECT_FALSE(QMDetectDogEar(page.View(), {100, 200}, {0, 0.56, {255, 255, 255}, {25, 25, 25}}).bFound);
}

TEST(DogEar, IsToldFromPaperOfMuchTheSameLevel)
{
    constexpr struct {
        const char *szName;
        int nPaper, nBacking;
        int nLeg, nShown; // the fold, and what shows there
    } CASES[] = {
        {"paper as white as the fill colour", 250, 15, 0, 0},
        {"paper as white as the backing", 235, 240, 0, 0},
        {"a fold in white paper", 250, 15, 50, 15},
        {"a fold in the fill colour", 245, 15, 50, 255},
    };
    for (const auto &c : CASES)
        for (const Format format : {Format::GRAY, Format::RGB}) {
            SCOPED_TRACE(c.szName);
            DrawnPage page(300, 400, format, c.nPaper, 100);
            FoldCorners(page, 8, c.nLeg, c.nShown);
            const auto isFound = [&](double dLength) {
                const auto byBacking = std::uint8_t(c.nBacking);
                const Rgb backing = {byBacking, byBacking, byBacking};
                return QMDetectDogEar(page.View(), {100, 100}, {0, dLength, {255, 255, 255}, backing}).bFound;
            };
            EXPECT_EQ(isFound(0.48), c.nLeg > 0);
            EXPECT_FALSE(isFound(0.56));
        }
}

TEST(DogEar, ShowsInTheFillColourAndInAMask)
{
    DrawnPage page(300, 300, Format::GRAY, 200, 100);
    FoldCorners(page, 1, 50, 250);
    DogEarSearch search{0, 0.4, {255, 255, 255}, {20, 20, 20}};
    EXPECT_TRUE(QMDetectDogEar(page.View(), {100, 100}, search).bFound);
    search.bExactColors = true;
    EXPECT_FALSE(QMDetectDogEar(page.View(), {100, 100}, search).bFound);
    search.fill = {250, 250, 250};
    EXPECT_TRUE(QMDetectDogEar(page.View(), {100, 100}, search).bFound);
}
} // namespace
