// Pins the documents and pages of drawn beds, on which papers also overlap and hang over the border. A second,
// independent version of the method gives the same results on all of them.
#include "multicrop/Analysis.h"
#include "support/Beds.h"
#include "support/Team.h"

#include <gtest/gtest.h>
#include <random>
#include <zlib.h>

namespace
{
// One to three papers. Every other lies almost straight, and every third against a border.
DrawnPage RandomBed(std::mt19937 &random, int nDpi, Format format, int nBacking)
{
    // Steps of a thousandth of the range, so dLeast can come up and dMost cannot. Each call takes
    // one number from the generator. An extra call, or one moved, shifts all later draws and with
    // them the checksums.
    const auto Between = [&](double dLeast, double dMost) {
        return dLeast + (dMost - dLeast) * (random() % 1000) / 1000;
    };
    Bed bed = {130, 110, nDpi, format, nBacking, 0};
    for (int nPapers = 1 + random() % 3; nPapers > 0; --nPapers) {
        // The braces fix the order of the five draws from left to right; arguments in round
        // brackets would leave it to the compiler. Centres are drawn without regard to size, so
        // papers may overlap or hang over the border.
        PaperOnBed paper = {Between(20, 110), Between(20, 90), Between(30, 70), Between(30, 50), Between(-40, 40)};
        // Divided by 150, the 40 degrees at most become less than 0.27.
        if (random() % 2 == 0)
            paper.dAngle /= 150;
        // Puts the left edge of a straight paper between 1 mm outside the scan and 2 mm inside it.
        if (random() % 3 == 0)
            paper.dCentreX = paper.dWidth / 2 + Between(-1, 2);
        // On a plate this bright the papers are drawn dark, so that they still stand out.
        paper.colour = nBacking > 200 ? Colour(90, 60, 70) : paper.colour;
        bed.papers.push_back(paper);
    }
    return ScanOfBed(bed);
}

// One or two straight papers near the borders, with tabs that stand out. The frame of the glass may show.
DrawnPage BedWithTabs(std::mt19937 &random)
{
    const auto Between = [&](int nLeast, int nMost) { return nLeast + int(random() % (nMost - nLeast + 1)); };
    // Four inches square: 400, 500 or 600 pixels. A paper of at most 210 therefore leaves at least
    // 190 over, and the range from 20 upwards in Place is never empty.
    const int nDpi = 100 + 25 * Between(0, 2), nSize = 4 * nDpi, nBacking = Between(0, 1) ? 110 : 10;
    DrawnPage scan(nSize, nSize, Format::GRAY, nBacking, nDpi);
    scan.ni.InImage.BackgroundColor = std::uint8_t(nBacking);
    // Where a side of the given length starts. Two times in three its gap to the border is -3 to
    // 16 pixels, where a negative one hangs over; otherwise it lies anywhere further in. Half of
    // the gaps count from the far border: 200 pixels with a gap of 10 on a scan of 400 start at 10
    // or at 190.
    const auto Place = [&](int nLength) {
        const int nGap = Between(0, 2) ? Between(-3, 16) : Between(20, nSize - nLength);
        return Between(0, 1) ? nGap : nSize - nLength - nGap;
    };
    for (int nPapers = Between(1, 2); nPapers > 0; --nPapers) {
        const int nWidth = Between(135, 210), nHeight = Between(135, 210), x = Place(nWidth), y = Place(nHeight);
        scan.Fill(x, y, nWidth, nHeight, 230);
        for (int nTabs = Between(0, 3); nTabs > 0; --nTabs) {
            // A tab may start before the corner of the paper or run on past the next one: 130
            // along and 60 long ends at 190, beside a paper that may be just 135 long.
            const int nOut = Between(2, 30), nLength = Between(4, 60), nAlong = Between(-10, 130);
            // With its full depth the tab touches the paper. With a depth of 5 it may float: 30
            // out leaves 25 pixels of backing between them, while 2 out reaches 3 pixels into the
            // paper.
            const int nDepth = Between(0, 1) ? nOut : 5;
            const bool bFar = Between(0, 1);
            if (Between(0, 1))
                scan.Fill(bFar ? x + nWidth + nOut - nDepth : x - nOut, y + nAlong, nDepth, nLength, 230);
            else
                scan.Fill(x + nAlong, bFar ? y + nHeight + nOut - nDepth : y - nOut, nLength, nDepth, 230);
        }
    }
    // Sides 0 to 3 are top, bottom, left and right; 4 to 7 draw nothing, so about half of the beds
    // have no frame. It comes last and covers papers and tabs at that border.
    const int nFrame = Between(2, 9), nSide = Between(0, 7);
    if (nSide < 2)
        scan.Fill(0, nSide * (nSize - nFrame), nSize, nFrame, 200);
    else if (nSide < 4)
        scan.Fill((nSide - 2) * (nSize - nFrame), 0, nFrame, nSize, 200);
    return scan;
}

// The far sides are tested for a bright frame only where the margins at the near ones are narrow.
MultiCropRequest RequestAtBorder(const DrawnPage &scan, std::mt19937 &random)
{
    MultiCropRequest request = RequestFor(scan, MCD_DETECT_ONLY);
    if (random() % 2 == 0)
        request.IsAutoCrop = AUTOCROP_CROP;
    // At 100 to 150 dpi, 0.2 mm is about one pixel.
    if (random() % 4 == 0)
        request.up_reduce_mm = request.left_reduce_mm = 0.2;
    return request;
}

// Carries the checksum on through two runs: the geometry that FindDocuments reports, then the
// pixels that MultiCropDeskew cuts. Each value goes into the next, so the order of documents and
// of beds counts too.
std::uint32_t Checksum(const MultiCropRequest &request, uLong unSoFar)
{
    for (const multicrop::Document &d : multicrop::FindDocuments(request).documents) {
        const multicrop::Box &range = d.range.InOwnFrame();
        // Whole numbers keep the last bits of floating point out of the checksum. The angle is in
        // radians and keeps seven decimals.
        const int anValues[] = {d.box.left,
                                d.box.top,
                                d.box.right,
                                d.box.bottom,
                                range.left,
                                range.top,
                                range.right,
                                range.bottom,
                                int(d.corners[0].x),
                                int(d.corners[0].y),
                                int(d.range.theta * 1e7)};
        unSoFar = crc32(unSoFar, reinterpret_cast<const Bytef *>(anValues), sizeof anValues);
    }
    const MultiCropAnswer answer = MultiCropDeskew(request);
    // With MCD_DETECT_ONLY the documents have no pixels, and the geometry alone counts.
    for (const CutDocument &document : answer.Documents())
        if (document.page)
            unSoFar = crc32(unSoFar, document.page.pPixels, uInt(document.page.Extent()));
    return std::uint32_t(unSoFar);
}

TEST(MultiCropExactness, SameBitsOnAnyTeamAndForPaddedRows)
{
    constexpr struct {
        int nDpi;
        Format format;
        int nBacking;
        MultiCropOption option;
        int nAutoCrop;
        bool bCard;
        std::uint32_t unChecksum;
    } CASES[] = {
        {100, Format::GRAY, 18, MCD_STRAIGHTEN, 0x81, false, 0xD312F4C0},
        {200, Format::GRAY, 18, MCD_STRAIGHTEN, 0x01, false, 0xC6B2F03E},
        {150, Format::RGB, 0, MCD_BOXES, 0x81, false, 0xF0FA178E},
        {150, Format::RGB, 30, MCD_STRAIGHTEN_SCAN, 0x00, false, 0x882BFF77},
        {100, Format::GRAY, 110, MCD_SWITCH_BACKGROUND, 0x01, false, 0x3EB71E46},
        {200, Format::GRAY, 110, MCD_STRAIGHTEN, 0x81, false, 0xA843D0AD},
        {150, Format::GRAY, 18, MCD_DETECT_ONLY, 0x01, true, 0xA5358FAC},
        {150, Format::GRAY, 110, MCD_DETECT_ONLY, 0x01, true, 0x4268DA76},
        {150, Format::GRAY, 240, MCD_DETECT_ONLY, 0x81, true, 0x5D9D1B66},
    };
    for (const auto &c : CASES) {
        // The row number is the seed. A row put in between gives those after it other beds and
        // thus other checksums, so new ones belong at the end.
        std::mt19937 random(unsigned(&c - CASES));
        std::uint32_t aunChecksums[2] = {};
        for (int i = 0; i < 6; ++i) {
            const DrawnPage bed = RandomBed(random, c.nDpi, c.format, c.nBacking);
            // The same bed twice: on a team of one with its rows close together, then on a team of
            // four with padded rows.
            for (const bool bOther : {false, true}) {
                const OnTeam team(bOther ? 4 : 1);
                const DrawnPage scan = bOther ? bed.Padded(3) : bed;
                MultiCropRequest request = RequestFor(scan, c.option);
                request.IsAutoCrop = std::uint8_t(c.nAutoCrop);
                request.IsIDCard = c.bCard;
                aunChecksums[bOther] = Checksum(request, aunChecksums[bOther]);
            }
        }
        // The first comparison fails when results have changed, the second when they depend on the
        // team or on the padding.
        EXPECT_EQ(aunChecksums[0], c.unChecksum) << "case " << &c - CASES;
        EXPECT_EQ(aunChecksums[1], aunChecksums[0]) << "case " << &c - CASES;
    }
}

// The seeds were picked for beds on which the rule acts, one for each side where there was one.
TEST(MultiCropExactness, SameBitsForEachRuleAtTheBorder)
{
    const struct {
        const char *szRule;
        std::vector<unsigned> seeds;
        std::uint32_t unChecksum;
    } CASES[] = {
        {"dark band beside an upright side", {32, 2, 22, 157}, 0x8861E9CF},
        {"bright frame on gray", {278, 584, 152, 71}, 0x066FB90F},
        {"no room for a run of four", {3167, 841, 1543, 8292}, 0xD60233CB},
        {"many samples beyond a side", {52, 7, 3, 34}, 0xCA9695EA},
        {"tab on black", {147, 573, 411, 447}, 0x220591F6},
        {"tab on gray", {210, 462, 72, 368}, 0x9DEB265B},
        {"sample on the border, black", {665, 7425, 551}, 0xB9F6717B},
        {"sample on the border, gray", {264, 104, 421, 1314}, 0x3B1A8F9A},
        {"paper reaches the border", {43, 188, 386, 4}, 0xAABB3A2B},
        {"dark margin", {1784, 4319, 658, 7635}, 0x4136B77C},
        {"bright border beside the paper", {747, 2505, 1803, 2663}, 0xCEE39F06},
        {"one of several on gray, in the margin", {1699, 6, 457, 322, 258, 1923, 494, 713}, 0x7BF11D61},
    };
    for (const auto &c : CASES) {
        std::uint32_t unChecksum = 0;
        for (const unsigned unSeed : c.seeds) {
            // A new generator for each seed, so that a bed does not depend on those before it.
            // BedWithTabs must draw first and RequestAtBorder go on from there; the seeds hold for
            // that order alone.
            std::mt19937 random(unSeed);
            const DrawnPage scan = BedWithTabs(random);
            const MultiCropRequest request = RequestAtBorder(scan, random);
            unChecksum = Checksum(request, unChecksum);
            for (const multicrop::Document &document : multicrop::FindDocuments(request).documents)
                for (const multicrop::Line &line : document.lines) // all that a dark band moves
                    unChecksum = 31 * unChecksum + unsigned(multicrop::Whole(line.intercept));
        }
        EXPECT_EQ(unChecksum, c.unChecksum) << c.szRule;
    }
}
} // namespace
