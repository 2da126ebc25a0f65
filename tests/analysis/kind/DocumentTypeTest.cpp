/*
 * Checks how a page is sorted into text, photo, mixed or card, mostly one step at a time. Made-up
 * color lists and histograms go straight into the rules, so that limits can be hit exactly, while
 * drawn pages go through the whole decision. The variant that judges a page by its margin has
 * tests of its own, along with the photo threshold it takes from the settings file. Cases tend to
 * come in pairs on both sides of a limit.
 */
#include "analysis/kind/DocumentType.h"

#include "analysis/kind/TypeSteps.h"
#include "base/Settings.h"
#include "support/Files.h"
#include "support/Pages.h"

#include <gtest/gtest.h>

using namespace pagekind;

TEST(DocumentType, LooksAtEveryPageAsIfItWereAboutALetter)
{
    constexpr struct {
        int nWidth, nHeight, nDpi, nNominal;
    } CASES[] = {
        {2480, 3508, 300, 300}, {1500, 1500, 300, 225}, {900, 200, 200, 64}, {3300, 5100, 300, 469}, {20, 20, 1, 1}};
    for (const auto &c : CASES) {
        // The page has no pixels, so the result must come from its measures alone. At 300 dpi,
        // 1500 pixels square is 5 by 5 inches and is treated as a coarser 225, while 3300 x 5100
        // is 11 by 17 inches and becomes 469. A page of about letter size keeps its resolution.
        const Resolution nominal = NominalResolution({nullptr, c.nWidth, c.nHeight}, {c.nDpi, c.nDpi});
        EXPECT_EQ(nominal.nX, c.nNominal);
        EXPECT_EQ(nominal.nY, c.nNominal);
    }
}

TEST(DocumentType, FollowsTheFirstRuleThatTheColorsMeet)
{
    struct Group {
        int nColors, nAreaOfEach, nLevel, nRatio;
    };
    // The rules depend on the order in which they are tried and on whether the page is small:
    // three tints make a photo of a small page and nothing of a normal one. Neighbouring rows
    // differ by one step, as with level 63 against 64, or a paper share of 65 against 66.
    const struct {
        const char *szName;
        std::vector<Group> groups;
        DocType small, normal;
    } CASES[] = {
        {"paper", {{1, 95, 240, 100}}, QMDTType_None, QMDTType_None},
        {"four dark ones", {{2, 15, 63, 111}, {2, 15, 95, 100}}, QMDTType_Text, QMDTType_Text},
        {"not black enough", {{2, 15, 64, 100}, {2, 15, 95, 100}}, QMDTType_None, QMDTType_None},
        {"black", {{1, 60, 10, 89}}, QMDTType_Mixed, QMDTType_Mixed},
        {"three tints", {{3, 5, 200, 112}}, QMDTType_Photo, QMDTType_None},
        {"six tints", {{6, 5, 200, 88}}, QMDTType_Photo, QMDTType_Photo},
        {"two dark tints count twice", {{2, 7, 50, 130}}, QMDTType_Mixed, QMDTType_None},
        {"four large tints", {{4, 15, 200, 130}}, QMDTType_Photo, QMDTType_Mixed},
        {"five grays", {{5, 2, 191, 100}, {1, 65, 192, 100}}, QMDTType_Photo, QMDTType_Photo},
        {"five grays on more paper", {{5, 2, 191, 100}, {1, 66, 192, 100}}, QMDTType_None, QMDTType_None},
    };
    for (const auto &c : CASES) {
        // A new list for each case; the count grows with every color added, and colors left over
        // from the case before would change the sums.
        BGPColors colors;
        for (const Group &group : c.groups)
            for (int i = 0; i < group.nColors; ++i) {
                BGPColorInfo &color = colors[colors.nCount++];
                color.R = color.G = color.B = std::uint8_t(group.nLevel);
                color.lRegionSizeRatio = group.nAreaOfEach;
                color.lC1C2Ratio = group.nRatio;
            }
        EXPECT_EQ(TypeOfColors(colors, true), c.small) << c.szName;
        EXPECT_EQ(TypeOfColors(colors, false), c.normal) << c.szName;
    }
}

TEST(DocumentType, CardsAreNotExamined)
{
    // 337 x 213 at 100 dpi is 3.37 by 2.13 inches, the size of a bank card. 450 x 250 is 4.5 by
    // 2.5 inches and too large, but without a resolution 200 dpi is assumed, which makes it 2.25
    // by 1.25 inches and a card.
    EXPECT_EQ(dtDTDocumentType(DrawnPage(337, 213).View(), {100, 100}).type, QMDTType_Card);
    EXPECT_EQ(dtDTDocumentType(DrawnPage(450, 250).View(), {100, 100}).type, QMDTType_None);
    EXPECT_EQ(dtDTDocumentType(DrawnPage(450, 250).View(), {}).type, QMDTType_Card); // at 200 dpi
}

TEST(DocumentType, AMarginIsAPhotosWhenItIsDarkOrUneven)
{
    const struct {
        const char *szName;
        std::vector<std::pair<int, int>> bins;
        bool bPhoto;
    } CASES[] = {
        {"68 percent of paper", {{30, 32}, {200, 68}}, false},
        {"67 percent", {{30, 33}, {200, 67}}, true},
        {"15 levels apart", {{185, 40}, {200, 60}}, false},
        {"16 levels apart", {{184, 40}, {200, 60}}, true},
        {"just light enough", {{68, 90}, {70, 1}, {200, 9}}, false},
        {"too dark", {{67, 90}, {70, 1}, {200, 9}}, true},
        {"the peak above a mean of 67", {{0, 5}, {60, 20}, {68, 30}, {69, 40}}, false},
        {"one light level", {{255, 100}}, false},
        {"one level that is just light enough", {{68, 100}}, false},
        {"one dark level", {{67, 100}}, true},
    };
    for (const auto &c : CASES) {
        GrayHistogram histogram = {};
        for (const auto &[nLevel, nPixels] : c.bins)
            histogram[nLevel] = nPixels;
        EXPECT_EQ(dtCheckPhoto(histogram, 68), c.bPhoto) << c.szName;
    }
}

TEST(DocumentType, RoundingDecidesBetweenTwoEqualSplits)
{
    GrayHistogram histogram = {};
    histogram[50] = histogram[150] = 1;
    histogram[100] = 11; // parted at 50 the main level is 104; parted at 100 it would be 150, and a photo
    // (11 * 100 + 150) / 12 is 104.17, rounded down to 104. That meets a limit of 104 and falls
    // short of 105.
    EXPECT_FALSE(dtCheckPhoto(histogram, 104));
    EXPECT_TRUE(dtCheckPhoto(histogram, 105));
}

TEST(DocumentType, TheVariantSeesOnlyATenthOfAnInch)
{
    const auto typeOf = [](DrawnPage page, Format format) {
        return dtDTDocumentType_Brontavel(page.AddNoise(3).As(format).Padded(3).View(), {100, 100}, 68).type;
    };
    for (const Format format : {Format::GRAY, Format::RGB, Format::RGBX, Format::XRGB}) {
        // An inch of page at 100 dpi has a margin of 10 pixels. The first dark square starts just
        // inside it and goes unseen; the second reaches 4 pixels into it.
        EXPECT_EQ(typeOf(DrawnPage(100, 100, Format::RGB, 220).Fill(10, 10, 80, 80, 20), format), QMDTType_None);
        EXPECT_EQ(typeOf(DrawnPage(100, 100, Format::RGB, 220).Fill(6, 6, 88, 88, 20), format), QMDTType_Photo);
        // Red is lighter than blue once turned to gray, so a format whose channels were read in
        // the wrong order would swap these two answers.
        EXPECT_EQ(typeOf(DrawnPage(100, 100, Format::RGB, {250, 10, 10}), format), QMDTType_None);
        EXPECT_EQ(typeOf(DrawnPage(100, 100, Format::RGB, {10, 10, 250}), format), QMDTType_Photo);
        // The page is dark, but its 20 columns are no more than the two margins, so it is not
        // judged.
        EXPECT_EQ(typeOf(DrawnPage(20, 100, Format::RGB, 20), format), QMDTType_None);
    }
}

TEST(DocumentType, ThePhotoThresholdMustBeALevel)
{
    const TestFolder settings;
    WriteFile(settings.File("Quillmarch.ini"),
              "[A]\nDTBRONTAVELPhotoThreshold=255\n[B]\nDTBRONTAVELPhotoThreshold=256\n[Quillmarch]\n");
    SetQuillmarchINIPath(settings.Path().c_str());
    // Settings may still be cached from an earlier test, so the cache is cleared after the path
    // has changed, and again at the end to keep later tests from seeing these values.
    ResetIniCache();
    EXPECT_EQ(ReadPhotoThreshold("A"), 255);
    EXPECT_EQ(ReadPhotoThreshold("B"), 68);
    EXPECT_EQ(ReadPhotoThreshold(""), 68);
    SetQuillmarchINIPath(nullptr);
    ResetIniCache();
}
