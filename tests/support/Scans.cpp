/*
 * Keeps a table of named test scans and turns an entry into a bed with papers, which ScanOfBed
 * then draws. ScanNamed goes through BedNamed, so both describe the same scene under a name. The
 * table is never changed: a lookup completes its own copy. An entry either lists its papers in the
 * bed, or gives one paper and leaves the size of the bed and the place of the paper to be worked
 * out.
 */
#include "support/Scans.h"

#include <cmath>
#include <numbers>
#include <stdexcept>

namespace
{
constexpr Format BW = Format::BW, RGB = Format::RGB;

// A bed without papers of its own just holds that one, with 6 mm of backing round it.
const struct {
    // The key of the lookup. The first match is taken, so a second entry of the same name would
    // not be reached.
    const char *szName;
    // Read only when the bed lists no papers. Its centre is then overwritten, so there is no use
    // in giving one here.
    PaperOnBed paper;
    // Width and height count only together with papers of its own; otherwise they are computed
    // from the paper.
    Bed bed;
} SCANS[] = {
    {"letter-gray",
     {.dWidth = 215.9, .dHeight = 279.4, .dAngle = 2.4, .colour = 229, .szPage = "letter.png"},
     {.nDpi = 200, .nBacking = 17, .dFallOff = 0.05}},
    {"title-page-bw",
     {.dWidth = 210, .dHeight = 297, .dAngle = -6.5, .szPage = "title.png"},
     {.nDpi = 300, .format = BW, .nBacking = 25}},
    {"punched-gray",
     {.dWidth = 148, .dHeight = 210, .dAngle = -0.8, .colour = 220, .szPage = "book.png", .bPunched = true},
     {.nDpi = 200, .nBacking = 29}},
    {"red-print-colour",
     {.dWidth = 90, .dHeight = 127.7, .dAngle = 4.1, .colour = {228, 205, 160}, .szPage = "title.png"},
     {.nDpi = 200, .format = RGB, .nBacking = 31, .dColourShift = 0.33}},
    {"receipt-gray",
     {.dWidth = 80, .dHeight = 130, .dAngle = -11.3, .colour = 235, .szPage = "receipt.png"},
     {.nDpi = 200, .nBacking = 14, .nNoise = 9}},
    {"card-colour",
     {.dWidth = 85.6, .dHeight = 54, .dAngle = 1.7, .colour = 250, .szPage = "card.jpg", .dRounded = 3.2},
     {.nDpi = 300, .format = RGB, .nBacking = 22}},
    {"blank-gray",
     {.dWidth = 148, .dHeight = 210, .dAngle = -1.6, .colour = 227, .szPage = "book.png", .bOtherSide = true},
     {.nDpi = 200, .nBacking = 19, .dFallOff = 0.05}},
    {"dog-ear-gray",
     {.dWidth = 148, .dHeight = 210, .dAngle = 0.9, .colour = 214, .szPage = "book.png", .dFolded = 18},
     {.nDpi = 200, .nBacking = 35}},
    {"torn-gray",
     {.dWidth = 110, .dHeight = 156, .dAngle = -3.2, .colour = 229, .szPage = "book.png", .dTorn = 14},
     {.nDpi = 200, .nBacking = 118, .dShadow = 2}},
    {"landscape-bw",
     {.dWidth = 148, .dHeight = 210, .dAngle = 1.2, .szPage = "form.png", .nQuarterTurns = 1},
     {.nDpi = 200, .format = BW, .nBacking = 27}},
    {"upside-down-bw",
     {.dWidth = 148, .dHeight = 210, .dAngle = -2.7, .colour = 240, .szPage = "book.png", .nQuarterTurns = 2},
     {.nDpi = 300, .format = BW, .nBacking = 232, .dShadow = 2}},
    {"form-colour",
     {.dWidth = 210, .dHeight = 148, .dAngle = 0.6, .szPage = "form.png"},
     {.nDpi = 200, .format = RGB, .nBacking = 16}},
    {"receipt-600-bw",
     {.dWidth = 80, .dHeight = 130, .dAngle = 3.3, .szPage = "receipt.png"},
     {.nDpi = 600, .format = BW, .nBacking = 19}},
    {"streaks-gray",
     {.dWidth = 120, .dHeight = 170, .dAngle = -0.4, .colour = 205, .szPage = "book.png"},
     {.nDpi = 200, .nBacking = 34, .dFallOff = 0.1, .streaks = {{25}, {60}}}},
    {"white-backing-gray",
     {.dWidth = 210, .dHeight = 148, .dAngle = 1.5, .colour = 235, .szPage = "form.png"},
     {.nDpi = 200, .nBacking = 238, .dShadow = 2}},
    {"flatbed-gray",
     {},
     {.dWidth = 216,
      .dHeight = 170,
      .nDpi = 200,
      .nBacking = 234,
      .papers =
          {{.dCentreX = 56, .dCentreY = 80, .dWidth = 80, .dHeight = 130, .dAngle = -5.4, .szPage = "receipt.png"},
           {.dCentreX = 155, .dCentreY = 50, .dWidth = 90, .dHeight = 60, .dAngle = 8.2, .szPage = "photo.jpg"},
           {.dCentreX = 158, .dCentreY = 126, .dWidth = 86, .dHeight = 54, .dAngle = 3.1, .szPage = "card.jpg"}},
      .dShadow = 2}},
};
} // namespace

Bed BedNamed(const std::string &name)
{
    // Bound by value, so that the changes below stay in this copy and the next lookup starts from
    // the entry as written.
    for (auto [szName, paper, bed] : SCANS) {
        if (szName != name)
            continue;
        if (bed.papers.empty()) {
            // Without its sign, as a turn to the left needs as much room as one to the right.
            const double dSin = std::abs(std::sin(paper.dAngle * std::numbers::pi / 180));
            // The cosine is left out, which makes the bed slightly larger than needed, never
            // smaller. The 12 is 6 mm on both sides. For "letter-gray", 215.9 + 279.4 * 0.0419 =
            // 227.6 goes up to 228, and the bed is 240 mm wide.
            bed.dWidth = std::ceil(paper.dWidth + paper.dHeight * dSin) + 12;
            bed.dHeight = std::ceil(paper.dHeight + paper.dWidth * dSin) + 12;
            // The centre must be set before the paper goes into the list, which takes a copy.
            paper.dCentreX = bed.dWidth / 2;
            paper.dCentreY = bed.dHeight / 2;
            bed.papers = {paper};
        }
        return bed;
    }
    // An unknown name throws with that name as its message, so a misspelt one cannot pass as an
    // empty bed.
    throw std::out_of_range(name);
}

DrawnPage ScanNamed(const std::string &name)
{
    DrawnPage scan = ScanOfBed(BedNamed(name));
    // Set after the drawing, so that it holds whatever ScanOfBed has left in the record.
    scan.ni.InImage.ScanType = SIMPLEX;
    return scan;
}
