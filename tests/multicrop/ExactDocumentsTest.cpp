// Pins the documents and pages of drawn beds, on which papers also overlap and hang over the border.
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
    const auto Between = [&](double dLeast, double dMost) {
        return dLeast + (dMost - dLeast) * (random() % 1000) / 1000;
    };
    Bed bed = {130, 110, nDpi, format, nBacking, 0};
    for (int nPapers = 1 + random() % 3; nPapers > 0; --nPapers) {
        PaperOnBed paper = {Between(20, 110), Between(20, 90), Between(30, 70), Between(30, 50), Between(-40, 40)};
        if (random() % 2 == 0)
            paper.dAngle /= 150;
        if (random() % 3 == 0)
            paper.dCentreX = paper.dWidth / 2 + Between(-1, 2);
        paper.colour = nBacking > 200 ? Colour(90, 60, 70) : paper.colour;
        bed.papers.push_back(paper);
    }
    return ScanOfBed(bed);
}

std::uint32_t Checksum(const MultiCropRequest &request, uLong unSoFar)
{
    for (const multicrop::Document &d : multicrop::FindDocuments(request).documents) {
        const int anValues[] = {d.box.left,          d.box.top,           d.box.right,       d.box.bottom,
                                d.range.left,        d.range.top,         d.range.right,     d.range.bottom,
                                int(d.corners[0].x), int(d.corners[0].y), int(d.theta * 1e7)};
        unSoFar = crc32(unSoFar, reinterpret_cast<const Bytef *>(anValues), sizeof anValues);
    }
    const MultiCropAnswer answer = MultiCropDeskew(request);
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
        int nBacking, option, nAutoCrop;
        bool bCard;
        std::uint32_t unChecksum;
    } CASES[] = {
        {100, Format::GRAY, 18, MCD_STRAIGHTEN, 0x81, false, 0x2D384D66},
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
        std::mt19937 random(unsigned(&c - CASES));
        std::uint32_t aunChecksums[2] = {};
        for (int i = 0; i < 6; ++i) {
            const DrawnPage bed = RandomBed(random, c.nDpi, c.format, c.nBacking);
            for (const bool bOther : {false, true}) {
                const OnTeam team(bOther ? 4 : 1);
                const DrawnPage scan = bOther ? bed.Padded(3) : bed;
                MultiCropRequest request = RequestFor(scan, c.option);
                request.IsAutoCrop = std::uint8_t(c.nAutoCrop);
                request.IsIDCard = c.bCard;
                aunChecksums[bOther] = Checksum(request, aunChecksums[bOther]);
            }
        }
        EXPECT_EQ(aunChecksums[0], c.unChecksum) << "case " << &c - CASES;
        EXPECT_EQ(aunChecksums[1], aunChecksums[0]) << "case " << &c - CASES;
    }
}
} // namespace
