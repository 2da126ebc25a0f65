// What a run finds on a bed, and how it fails.
#include "multicrop/MultiCrop.h"
#include "base/Guard.h"
#include "image/scale/Rotate.h"
#include "platform/Locks.h"
#include "support/Beds.h"
#include "support/DebugLog.h"
#include "support/Scans.h"
#include "support/ScarceMemory.h"

#include <cmath>
#include <filesystem>
#include <gtest/gtest.h>

namespace
{
// Drawn at the first call and then shared by the tests. It is const because a change by one of
// them would reach the others.
const DrawnPage &BedOfThree()
{
    static const DrawnPage scan = ScanOfBed({.papers = ThreePapers()});
    return scan;
}

// Compares the size in millimetres and the angle in degrees; the place of the paper is not looked
// at, so callers may pass 0 for its centre. It works for MCD_DETECT_ONLY too, where the page has a
// size but no pixels. The slack of the angle stays at 0.3 whatever dMillimetres is.
void ExpectPaper(const CutDocument &document, const PaperOnBed &paper, int nDpi, double dMillimetres = 1)
{
    EXPECT_NEAR(document.page.nWidth * 25.4 / nDpi, paper.dWidth, dMillimetres);
    EXPECT_NEAR(document.page.nHeight * 25.4 / nDpi, paper.dHeight, dMillimetres);
    EXPECT_NEAR(document.fAngle, paper.dAngle, 0.3);
}

// Cuts the scan into bands of nLines rows without copying: they point into its pixels, so the scan
// must outlive them. With 62 rows and nLines 31 there are two bands, at rows 0 and 31.
std::vector<MULTIBANDIMAGE> BandsOf(DrawnPage &scan, int nLines)
{
    std::vector<MULTIBANDIMAGE> bands;
    for (int y = 0; y < scan.Height(); y += nLines)
        bands.push_back({scan.View().Row(y), std::uint32_t(nLines), {}}); // the last claims too many
    return bands;
}

// Size, format and resolution still come from the scan, but its pixels are taken out of the
// request, so that whatever is found must come from the bands.
MultiCropAnswer DetectInBands(const DrawnPage &scan, std::span<const MULTIBANDIMAGE> bands)
{
    MultiCropRequest request = RequestFor(scan, MCD_DETECT_ONLY);
    request.scan.pPixels = nullptr;
    request.bands = bands;
    return MultiCropDeskew(request);
}

TEST(MultiCrop, GivesThreePapersBackStraightAndCropped)
{
    for (const auto &[nBacking, format] : {std::pair(18, Format::RGB), {110, Format::GRAY}}) {
        SCOPED_TRACE(nBacking);
        const DrawnPage scan =
            ScanOfBed({.nDpi = 300, .format = format, .nBacking = nBacking, .papers = ThreePapers()});
        const MultiCropAnswer answer = MultiCropDeskew(RequestFor(scan));
        ASSERT_EQ(answer.nDocuments, 3);
        EXPECT_FALSE(answer.bWholeScan);
        for (int i = 0; i < 3; ++i) {
            // Documents are compared by index, so they must come out in the order of ThreePapers.
            // On gray the edges get 2 mm of slack instead of 1.
            ExpectPaper(answer.documents[i], ThreePapers()[i], 300, nBacking == 18 ? 1 : 2);
            const DrawnPage page(answer.documents[i].page);
            // Looks 6 pixels in from each corner, half a millimetre at 300 dpi. A page cut too
            // wide or turned wrongly would show the backing there, at a level of 18 or 110, far
            // below 200.
            for (const int x : {6, page.Width() - 7})
                for (const int y : {6, page.Height() - 7})
                    EXPECT_GT(page.At(x, y).Level(), 200) << "paper " << i;
        }
    }
}

TEST(MultiCrop, FindsThePaperOfWholePages)
{
    for (const char *szName : {"letter-gray", "punched-gray", "red-print-colour", "receipt-gray", "card-colour",
                               "blank-gray", "dog-ear-gray", "torn-gray", "form-colour", "streaks-gray"}) {
        SCOPED_TRACE(szName);
        const DrawnPage scan = ScanNamed(szName);
        const MultiCropAnswer answer = MultiCropDeskew(RequestFor(scan));
        ASSERT_EQ(answer.nDocuments, 1);
        // BedNamed tells what the scan was drawn from, and so the true size and angle. The torn
        // paper gets twice the slack.
        ExpectPaper(answer.documents[0], BedNamed(szName).papers[0], scan.ni.InImage.XRes,
                    szName == std::string("torn-gray") ? 2 : 1);
    }
}

TEST(MultiCrop, WorksAtEveryResolutionAndAdjustsInPixelsOfTheScan)
{
    const PaperOnBed paper = {43, 28, 70, 30, 5};
    for (const int nDpi : {100, 400, 750})
        for (const int nBacking : {18, 110}) {
            SCOPED_TRACE(testing::Message() << nDpi << " dpi on " << nBacking);
            const DrawnPage scan = ScanOfBed({86, 56, nDpi, Format::GRAY, nBacking, 0, {paper}});
            MultiCropRequest request = RequestFor(scan);
            const MultiCropAnswer plain = MultiCropDeskew(request);
            ASSERT_EQ(plain.nDocuments, 1);
            EXPECT_NEAR(plain.documents[0].page.nWidth * 25.4 / nDpi, paper.dWidth, 1);
            EXPECT_NEAR(plain.documents[0].page.nHeight * 25.4 / nDpi, paper.dHeight, 1);

            // The adjustment is in pixels of the scan at every resolution, although the search may
            // work on a smaller copy. Ten pixels are 2.5 mm at 100 dpi and 0.3 mm at 750, yet the
            // page must grow by exactly ten. A negative value takes rows away.
            request.AdjCrop_Left = 10;
            request.AdjCrop_Bottom = -20;
            const MultiCropAnswer adjusted = MultiCropDeskew(request);
            EXPECT_EQ(adjusted.documents[0].page.nWidth, plain.documents[0].page.nWidth + 10);
            EXPECT_EQ(adjusted.documents[0].page.nHeight, plain.documents[0].page.nHeight - 20);
        }
}

TEST(MultiCrop, MeasuresAPaperByItsOwnEdges)
{
    // In the third row the stripe has the level of the backing and lies 31 to 37 mm from the
    // middle of an 80 mm paper, along its height. Three millimetres of paper remain beyond it, and
    // the true edge is the one at 40 mm, not the one at 31.
    const struct {
        const char *szName;
        Bed bed; // the first paper is the one
    } CASES[] = {
        {"a neighbour in the corner of its box",
         {120, 120, 100, Format::GRAY, 18, 0, {{50, 60, 35, 88, 35}, {84, 95, 36, 36}}}},
        {"far from the corner of the scan", {220, 70, 100, Format::GRAY, 18, 0, {{185, 35, 63, 42, -2.1}}}},
        {"an edge beyond a stripe as black as the backing",
         {120, 120, 100, Format::GRAY, 18, 0, {{60, 60, 50, 80, 25}, {74.4, 29.2, 54, 6, 25, 18, false}}}},
        {"a fibre on gray",
         {150, 80, 100, Format::GRAY, 100, 0, {{40, 40, 49, 46, -7}, {115, 45, 40, 50}, {66.6, 26.7, 9, 1, -63}}}},
    };
    for (const auto &c : CASES) {
        SCOPED_TRACE(c.szName);
        // The document that is checked is the first found, so the paper in question must also come
        // out first.
        ExpectPaper(MultiCropDeskew(RequestFor(ScanOfBed(c.bed))).documents[0], c.bed.papers[0], 100);
    }
}

TEST(MultiCrop, StraightensAlsoWherePixelsAreNotSquare)
{
    constexpr double ANGLE = 8;
    const DrawnPage full = ScanOfBed({120, 90, 200, Format::GRAY, 18, 0, {{60, 45, 80, 50, ANGLE}}});
    for (const auto &[nX, nY] : {std::pair(200, 100), {100, 200}, {160, 45}}) {
        SCOPED_TRACE(nX);
        DrawnPage scan(full.Width() * nX / 200, full.Height() * nY / 200);
        // Picks the nearest earlier pixel of the square scan for each one here. At 160 by 45 dpi a
        // step of one row skips more than four rows of the original.
        for (int y = 0; y < scan.Height(); ++y)
            for (int x = 0; x < scan.Width(); ++x)
                scan.Set(x, y, full.At(x * 200 / nX, y * 200 / nY));
        scan.ni.InImage.XRes = std::uint16_t(nX);
        scan.ni.InImage.YRes = std::uint16_t(nY);
        // A page made by hand does not get its backing level from ScanOfBed, so it is set here
        // along with the resolutions.
        scan.ni.InImage.BackgroundColor = 18;
        const MultiCropAnswer answer = MultiCropDeskew(RequestFor(scan));
        const DrawnPage page(answer.documents[0].page);
        // The angle is that of the paper, not the one seen in pixels. At 200 by 100 dpi a top edge
        // that slopes by 8 degrees climbs half as many rows and looks like 4.
        EXPECT_NEAR(answer.documents[0].fAngle, ANGLE, 0.3);
        EXPECT_NEAR(page.Width() * 25.4 / nX, 80, 1);
        EXPECT_NEAR(page.Height() * 25.4 / nY, 50, 1);
        for (const int x : {4, page.Width() - 5})
            for (const int y : {4, page.Height() - 5})
                EXPECT_GT(page.At(x, y).Level(), 200);

        // Here the whole bed is turned, and the page must hold all of it. For 120 by 90 mm at 8
        // degrees that is 120 * 0.990 + 90 * 0.139, about 131 mm, by about 106 mm.
        const MultiCropAnswer whole = MultiCropDeskew(RequestFor(scan, MCD_STRAIGHTEN_SCAN));
        const double dSin = std::sin(ANGLE * M_PI / 180), dCos = std::cos(ANGLE * M_PI / 180);
        EXPECT_NEAR(whole.documents[0].page.nWidth * 25.4 / nX, 120 * dCos + 90 * dSin, 1);
        EXPECT_NEAR(whole.documents[0].page.nHeight * 25.4 / nY, 120 * dSin + 90 * dCos, 1);
    }
}

TEST(MultiCrop, TakesAllForOneDocumentUnlessSeveralAreAskedFor)
{
    MultiCropRequest request = RequestFor(BedOfThree(), MCD_BOXES);
    // With each of these values the three papers come out as one document, while the setting of
    // RequestFor gives three for the same bed.
    for (const int nAutoCrop : {0x00, 0x01, 0x21, 0xA1}) {
        request.IsAutoCrop = std::uint8_t(nAutoCrop);
        EXPECT_EQ(MultiCropDeskew(request).nDocuments, 1) << nAutoCrop;
    }
}

TEST(MultiCrop, JoinsThePiecesOfOneDocument)
{
    // The first pair leaves a gap of 65 - 55 = 10 mm, within the 12.7 allowed, the third one of 15
    // mm. The pair not in line differs by 7.5 mm at each side. The last pair is 15 mm apart too,
    // but joined all the same: together they measure 86 by 55 mm, about the size of a card.
    const struct {
        const char *szName;
        std::vector<PaperOnBed> pieces;
        double dDistance;
        int nDocuments;
    } CASES[] = {
        {"above each other", {{70, 35, 100, 40}, {70, 85, 100, 40}}, 12.7, 1},
        {"beside each other", {{40, 70, 40, 100}, {90, 70, 40, 100}}, 12.7, 1},
        {"far enough apart", {{70, 35, 100, 40}, {70, 90, 100, 40}}, 12.7, 2},
        {"not in line", {{70, 35, 100, 40}, {70, 85, 85, 40}}, 12.7, 2},
        {"merging is off", {{70, 35, 100, 40}, {70, 85, 100, 40}}, 0, 2},
        {"a card with a dark band", {{70, 40, 86, 20}, {70, 75, 86, 20}}, 12.7, 1},
    };
    for (const auto &c : CASES) {
        const DrawnPage scan = ScanOfBed({.dWidth = 140, .dHeight = 140, .papers = c.pieces});
        MultiCropRequest request = RequestFor(scan);
        // The greatest gap in millimetres that is still bridged; 0 turns joining off.
        request.between_two_doc_dist_mm = c.dDistance;
        EXPECT_EQ(MultiCropDeskew(request).nDocuments, c.nDocuments) << c.szName;
    }
}

TEST(MultiCrop, IgnoresADarkPhotoAndCrumbs)
{
    const PaperOnBed paper = {70, 70, 100, 90, 3};
    // The photo has level 18 and lies wholly inside the paper, turned like it. The crumb of 3 mm
    // lies apart near a corner of the bed. Neither may add a document or change the size of the
    // paper.
    const DrawnPage scan =
        ScanOfBed({.dWidth = 140, .dHeight = 140, .papers = {paper, {70, 70, 60, 50, 3, 18, false}, {8, 130, 3, 3}}});
    const MultiCropAnswer answer = MultiCropDeskew(RequestFor(scan));
    ASSERT_EQ(answer.nDocuments, 1);
    ExpectPaper(answer.documents[0], paper, 150);
}

TEST(MultiCrop, FindsAPaperBesideASkewedOne)
{
    // Turned by 45 degrees, the first paper has an upright box that reaches (40 + 160) / 2 * 0.707
    // = 71 mm from its centre to each side, from 14 to 156 mm. The small paper lies inside that
    // box without touching the other, so comparing upright boxes would lose it.
    const std::vector<PaperOnBed> CASES[] = {
        {{85, 85, 40, 160, 45}, {40, 35, 40, 35, 10}}, // in the empty corner of its upright box
        {{91, 58, 52, 109, -30}, {36, 122, 41, 44}},   // apart, but its range would lie within the other's
    };
    for (const auto &papers : CASES) {
        const DrawnPage scan = ScanOfBed({.dWidth = 170, .dHeight = 170, .nDpi = 100, .papers = papers});
        EXPECT_EQ(MultiCropDeskew(RequestFor(scan)).nDocuments, 2) << "case " << &papers - CASES;
    }
}

TEST(MultiCrop, OneDocumentTakesInLettersButNoFibre)
{
    // The paper ends at 80 mm and begins at 20. The letters reach down to 132, hence the height of
    // 112 in the last row; with fibres at the same place it must stay 60.
    const PaperOnBed paper = {60, 50, 80, 60};
    const struct {
        const char *szName;
        std::vector<PaperOnBed> specks;
        double dHeight; // with what belongs to the paper
    } CASES[] = {
        {"a fibre", {{90, 130, 5, 1, 30}}, 60},
        {"two fibres, far apart", {{90, 130, 5, 1, 30}, {30, 110, 4, 1}}, 60},
        {"white letters on a black page", {{60, 130, 3, 4}, {66, 130, 3, 4}}, 112},
    };
    for (const auto &c : CASES) {
        SCOPED_TRACE(c.szName);
        Bed bed = {.dWidth = 140, .dHeight = 150, .nDpi = 100, .papers = c.specks};
        bed.papers.push_back(paper);
        const DrawnPage scan = ScanOfBed(bed);
        MultiCropRequest request = RequestFor(scan);
        // Asks for one document, so that whatever counts as content widens the same box.
        request.IsAutoCrop = AUTOCROP_CROP;
        ExpectPaper(MultiCropDeskew(request).documents[0], {0, 0, paper.dWidth, c.dHeight}, 100);
    }
}

TEST(MultiCrop, KeepsWhatLiesInTheMarginOfTheScan)
{
    // Its left and top edges lie exactly on the border of the scan: 40 - 80 / 2 and 30 - 60 / 2
    // are both 0. A strip lost there would show at once, since the slack is just 0.5 mm.
    const PaperOnBed paper = {40, 30, 80, 60};
    const DrawnPage scan = ScanOfBed({.dWidth = 120, .dHeight = 100, .nDpi = 200, .papers = {paper}});
    ExpectPaper(MultiCropDeskew(RequestFor(scan)).documents[0], paper, 200, 0.5);
}

TEST(MultiCrop, HandsTheScanBackWholeWhenThereIsNothingToCut)
{
    // Margins of 0 and of 101 mm end in the same message as a backing that is too bright, even on
    // a bed whose papers are otherwise found. The other rows are a bright scan with one dark
    // square and one that is dark throughout.
    const struct {
        const char *szMessage;
        DrawnPage scan;
        double dMargin = 2;
    } CASES[] = {
        {"may be not black background", DrawnPage(300, 300, Format::RGB, 200, 100)},
        {"may be not black background", BedOfThree(), 0},
        {"may be not black background", BedOfThree(), 101},
        {"document may be filled all image", DrawnPage(300, 300, Format::GRAY, 200, 100).Fill(100, 100, 80, 80, 10)},
        {"Didn't find out any document !", DrawnPage(300, 300, Format::GRAY, 10, 100)},
    };
    for (const auto &c : CASES) {
        SCOPED_TRACE(c.szMessage);
        // Must exist before the run, since the message is read from what the run writes.
        const DebugLog log(1);
        MultiCropRequest request = RequestFor(c.scan);
        request.background_in = 20;
        request.up_reduce_mm = request.down_reduce_mm = request.left_reduce_mm = request.right_reduce_mm = c.dMargin;
        const MultiCropAnswer answer = MultiCropDeskew(request);
        ASSERT_EQ(answer.nDocuments, 1);
        // Finding nothing is no failure: the caller gets one document with the very pixels of the
        // scan, and bWholeScan tells it from a cut one.
        EXPECT_TRUE(answer.bWholeScan);
        EXPECT_TRUE(SamePixels(answer.documents[0].page, c.scan.View()));
        EXPECT_NE(log.Text().find(c.szMessage), std::string::npos);

        // Without cutting there are no pixels to hand back, but the size of the whole scan is
        // still told.
        request.option = MCD_DETECT_ONLY;
        const MultiCropAnswer place = MultiCropDeskew(request);
        EXPECT_FALSE(place.documents[0].page);
        EXPECT_EQ(place.documents[0].page.nHeight, c.scan.Height());
    }
}

TEST(MultiCrop, RefusesWhatItCannotCut)
{
    // Each spoils one field of a request that otherwise works, so a refusal can come from that
    // field alone. Unlike a scan without documents, a refused request gives back no document at
    // all.
    void (*const SPOILERS[])(MultiCropRequest &) = {
        [](MultiCropRequest &r) { r.resolution.nY = 0; },      [](MultiCropRequest &r) { r.scan.nWidth = 0; },
        [](MultiCropRequest &r) { r.scan.pPixels = nullptr; }, [](MultiCropRequest &r) { r.scan.format = Format::BW; },
        [](MultiCropRequest &r) { r.background_in = 151; },
    };
    for (const auto pfnSpoil : SPOILERS) {
        MultiCropRequest request = RequestFor(BedOfThree());
        pfnSpoil(request);
        const MultiCropAnswer answer = MultiCropDeskew(request);
        EXPECT_EQ(answer.outcome, UNSUPPORTED_FUNCTION);
        EXPECT_EQ(answer.nDocuments, 0);
    }
}

TEST(MultiCrop, ALackOfMemoryIsAFailureAndLeavesNothingBehind)
{
    // Conversion of the format, a turn by 90 degrees and a fixed size are all asked for, to take
    // the run through many steps that need memory.
    const DrawnPage scan = ScanOfBed({60, 40, 650, Format::RGB, 18, 0, {{30, 20, 48, 26, 4}}}).As(Format::XRGB);
    MultiCropRequest request = RequestFor(scan, {MultiCropCut::STRAIGHT, ANGLE_90});
    request.IsAutoCrop |= AUTOCROP_FIXED_SIZE;
    request.unFixedWidth = request.unFixedHeight = 200;
    request.outFormat = Format::RGBX;
    const MultiCropAnswer expected = MultiCropDeskew(request);
    // A run that fell back to the whole scan would pass by the cutting that the loop below is
    // meant to starve.
    ASSERT_FALSE(expected.bWholeScan);
    // Allows one block more in each round until the run no longer ends with NO_MEMORY. Thus every
    // allocation is once the first to fail.
    for (int nBlocks = 0, bDone = false; !bDone; ++nBlocks) {
        const ScarceMemory memory(nBlocks);
        {
            // The braces release the answer before the live blocks are counted; otherwise its page
            // would count as left behind.
            const MultiCropAnswer answer = MultiCropDeskew(request);
            bDone = answer.outcome != NO_MEMORY;
            // Stands for 0 documents after a failure and 1 after success. Any other failure also
            // ends the loop, but then gives no document and is noticed here.
            EXPECT_EQ(answer.nDocuments, bDone);
            EXPECT_TRUE(!bDone || SamePixels(answer.documents[0].page, expected.documents[0].page));
        }
        ASSERT_EQ(ScarceMemory::Live(), 0) << nBlocks;
    }
}

TEST(MultiCrop, WritesItsImagesAndLinesForSupport)
{
    const DebugLog log(DEBUG_IMAGES | 4);
    MultiCropDeskew(RequestFor(BedOfThree()));
    for (const char *szFile :
         {"MCD_in_raw_image.tif", "MCD_gray_image.tif", "MCD_label_image.tif", "MCD_out_2.tif", "MCD_out_modify_0.tif"})
        EXPECT_TRUE(std::filesystem::exists(log.Folder() + "/" + szFile)) << szFile;
    // The count of 3 in one of the lines belongs to the three papers of the bed, so another bed
    // needs another line.
    for (const char *szLine : {"=>In MultiCropDeskew <MultiCropDeskew>", "<=Out MCDLeastSquare <MCDLS>",
                               "(*area_num): 3", "out3.raw width: ", "Success!"})
        EXPECT_NE(log.Text().find(szLine), std::string::npos) << szLine;
}

TEST(MultiCropDetectOnly, TellsSizePlaceAndAngle)
{
    const MultiCropAnswer answer = MultiCropDeskew(RequestFor(BedOfThree(), MCD_DETECT_ONLY));
    ASSERT_EQ(answer.nDocuments, 3);
    // Where the top left corner of each paper lies once the paper is turned, in millimetres from
    // that of the scan. The 0.6 allowed below is between three and four pixels at 150 dpi.
    constexpr double TOP_LEFT_MM[3][2] = {{20.05, 10.16}, {112.05, 36.17}, {45.42, 124.17}};
    for (int i = 0; i < 3; ++i) {
        EXPECT_FALSE(answer.documents[i].page);
        ExpectPaper(answer.documents[i], ThreePapers()[i], 150);
        EXPECT_NEAR(answer.documents[i].x * 25.4 / 150, TOP_LEFT_MM[i][0], 0.6);
        EXPECT_NEAR(answer.documents[i].y * 25.4 / 150, TOP_LEFT_MM[i][1], 0.6);
    }
}

TEST(MultiCropDetectOnly, CountsAPhotoWithADarkMiddleOnce)
{
    // The dark band runs across the full width from 60 to 80 mm and parts the photo into two
    // bright pieces, each 35 mm high. Both ways of running must still take them for one.
    const DrawnPage scan =
        ScanOfBed({.dWidth = 140, .dHeight = 140, .papers = {{70, 70, 100, 90}, {70, 70, 100, 20, 0, 60, false}}});
    EXPECT_EQ(MultiCropDeskew(RequestFor(scan)).nDocuments, 1);
    EXPECT_EQ(MultiCropDeskew(RequestFor(scan, MCD_DETECT_ONLY)).nDocuments, 1);
}

TEST(MultiCropDetectOnly, MovesTheCornerWithTheMargin)
{
    MultiCropRequest request = RequestFor(BedOfThree(), MCD_DETECT_ONLY);
    const MultiCropAnswer plain = MultiCropDeskew(request);
    request.AdjCrop_Left = 40;
    request.AdjCrop_Top = 20;
    const MultiCropAnswer widened = MultiCropDeskew(request);
    for (int i = 0; i < 3; ++i) {
        // The margins widen along the edges of the paper, not of the scan. Going 40 to its left
        // moves the corner by -40 cos and -40 sin, going 20 up by +20 sin and -20 cos. For a
        // straight paper that is simply 40 left and 20 up.
        const double dSkew = plain.documents[i].fAngle * M_PI / 180;
        EXPECT_NEAR(widened.documents[i].x, plain.documents[i].x - 40 * std::cos(dSkew) + 20 * std::sin(dSkew), 1);
        EXPECT_NEAR(widened.documents[i].y, plain.documents[i].y - 40 * std::sin(dSkew) - 20 * std::cos(dSkew), 1);
    }
}

TEST(MultiCropDetectOnly, TakesTheScanInBands)
{
    for (const int nDpi : {150, 400})
        for (const Format format : {Format::GRAY, Format::RGB}) {
            // Padded rows make the bands depend on the true distance between rows and not on the
            // width.
            DrawnPage scan = ScanOfBed({90, 60, nDpi, format, 18, 0, {{45, 30, 70, 35, -6}}}).Padded(5);
            const MultiCropAnswer whole = MultiCropDeskew(RequestFor(scan, MCD_DETECT_ONLY));
            for (const int nLines : {33, scan.Height()}) {
                const MultiCropAnswer banded = DetectInBands(scan, BandsOf(scan, nLines));
                ASSERT_EQ(banded.nDocuments, 1);
                // A slack of 0 asks for equal numbers: at 150 dpi, or with the scan in a single
                // band, bands must change nothing. Twelve pixels at 400 dpi are about 0.8 mm.
                const int nSlack = nDpi > 300 && nLines == 33 ? 12 : 0; // each band is reduced by itself
                EXPECT_NEAR(banded.documents[0].page.nWidth, whole.documents[0].page.nWidth, nSlack);
                EXPECT_NEAR(banded.documents[0].page.nHeight, whole.documents[0].page.nHeight, nSlack);
                EXPECT_NEAR(banded.documents[0].y, whole.documents[0].y, nSlack);
            }
        }
}

TEST(MultiCropDetectOnly, RefusesBandsThatAreNotTheScan)
{
    DrawnPage scan(100, 62, Format::GRAY, 10, 1200);
    // Bands of 2 lines make 31 of them and are refused, while bands of 3 lines are taken.
    EXPECT_EQ(DetectInBands(scan, BandsOf(scan, 2)).outcome, UNSUPPORTED_FUNCTION);
    EXPECT_EQ(DetectInBands(scan, BandsOf(scan, 3)).outcome, SUCCESS); // rounded up, the first 16 fill the copy
    std::vector<MULTIBANDIMAGE> bands = BandsOf(scan, 31);
    // Half of the scan is absent here, and below the second band has no pixels. Both give
    // NO_BUFFER, unlike bands of a height that is not supported.
    EXPECT_EQ(DetectInBands(scan, std::span(bands).first(1)).outcome, NO_BUFFER);
    bands[1].pBand = nullptr;
    EXPECT_EQ(DetectInBands(scan, bands).outcome, NO_BUFFER);
}

TEST(MultiCropDetectOnly, GivesACardWithADarkRimItsTrueSize)
{
    // The bright part is 80 by 48 mm, and the size expected is 86 by 54: the rim adds 3 mm at each
    // side. The speck of 4 mm near the corner of the bed must not widen the one document asked
    // for.
    const DrawnPage scan =
        ScanOfBed({.dWidth = 130, .dHeight = 100, .nDpi = 200, .papers = {{65, 50, 80, 48, 7}, {8, 90, 4, 4}}});
    MultiCropRequest request = RequestFor(scan, MCD_DETECT_ONLY);
    request.IsAutoCrop = AUTOCROP_CROP;
    request.IsIDCard = true;
    ExpectPaper(MultiCropDeskew(request).documents[0], {0, 0, 86, 54, 7}, 200, 0.3);
}

TEST(MultiCropDetectOnly, FindsADarkCardOnAWhitePlateAndLeavesTheScanAlone)
{
    const DrawnPage scan = ScanOfBed({130, 100, 200, Format::GRAY, 240, 3, {{65, 50, 86, 54, 5, 70}}});
    const DrawnPage before = scan;
    MultiCropRequest request = RequestFor(scan, MCD_DETECT_ONLY);
    // Without IsIDCard the card is measured by its upright box: 86 * 0.996 + 54 * 0.087 = 90.4 mm
    // by 61.3 mm, at an angle of 0. With it, the 5 degrees of the card are found.
    const PaperOnBed box = {0, 0, 90.4, 61.3};
    ExpectPaper(MultiCropDeskew(request).documents[0], box, 200);
    request.IsIDCard = true;
    EXPECT_NEAR(MultiCropDeskew(request).documents[0].fAngle, 5, 0.6);
    // Compared with the copy made before both runs, since the caller's pixels must stay as they
    // were.
    EXPECT_EQ(scan.pixels, before.pixels);
}

TEST(WaitingDocuments, GoOutInOrderAndAreReplacedByTheNextScan)
{
    const MultiCropAnswer expected = MultiCropDeskew(RequestFor(BedOfThree()));
    // Held from the first change of the waiting documents to the last look at them.
    const platform::Hold lock(platform::LOCK_MULTI_STREAM);
    // Leaves the rest of an earlier scan waiting. The next KeepDocuments must drop it, or the
    // first count below would be more than 3.
    KeepDocuments(MultiCropDeskew(RequestFor(BedOfThree(), MCD_BOXES)));
    TakeWaitingDocument();
    // They outlast a fault of the call that made them.
    Guarded([] {
        KeepDocuments(MultiCropDeskew(RequestFor(BedOfThree())));
        throw std::bad_alloc();
    });
    for (int i = 0; i < 3; ++i) {
        ASSERT_EQ(WaitingDocumentCount(), 3 - i);
        const CutDocument next = TakeWaitingDocument();
        EXPECT_TRUE(SamePixels(next.page, expected.documents[i].page));
        EXPECT_EQ(next.fAngle, expected.documents[i].fAngle);
        // The angle can still be asked for by index after its document has been taken out.
        EXPECT_EQ(MCDGetAngle(i), expected.documents[i].fAngle);
    }
    // Taking from an empty store is allowed: it gives a document without a page and leaves the
    // count at 0.
    EXPECT_FALSE(TakeWaitingDocument().page);
    EXPECT_EQ(WaitingDocumentCount(), 0);
}

TEST(WaitingDocuments, AreReleasedAtTheEndOfTheLibrary)
{
    // Here the limit is meant to be ample; the object serves to count the live blocks.
    const ScarceMemory memory(1000);
    {
        const StartedLibrary library;
        const int nLiveAtStart = ScarceMemory::Live(); // the character networks
        const platform::Hold lock(platform::LOCK_MULTI_STREAM);
        KeepDocuments(MultiCropDeskew(RequestFor(BedOfThree())));
        // Each waiting document holds one block, its page, and everything else that the run needed
        // has been released.
        EXPECT_EQ(ScarceMemory::Live(), nLiveAtStart + 3);
    }
    // The braces end the library first. The lock, made after it, is released before it, and the
    // documents nobody took must go with the library.
    EXPECT_EQ(ScarceMemory::Live(), 0);
}
} // namespace
