// The rows of a strip in which the lines of the zone lie, and their columns without ink.
#pragma once

#include "mrz/MRDRecords.h"

#include <array>

namespace mrz
{
using Profile = std::array<std::int32_t, STRIP_ROWS>;

struct Band {
    int nTop = 0, nBottom = 0; // both belong to it

    int Height() const { return nBottom - nTop + 1; }
    int Middle() const { return (nTop + nBottom) >> 1; }
    double Center() const { return (nTop + nBottom) * 0.5; }
    bool operator==(const Band &) const = default;
};

struct Bands {
    int nCount = 0;
    Band lines[MOST_LINES];
    int nScore = 0; // the more they look like lines of a zone, the higher
};

// From the best down.
struct BandChoices {
    static constexpr int MOST = 200;

    int nCount = 0;
    Bands choices[MOST];

    const Bands &Best() const { return choices[0]; } // without lines when there is no choice
    const Bands *begin() const { return choices; }
    const Bands *end() const { return choices + nCount; }
};

// Closes the gaps of each row that are narrower than two characters, and counts the ink of the rows, smoothed.
Profile SmearedProfile(const ConstPage &bw, const Page &smeared, int nCharWidth);
void MRDSmoothProfile(Profile &profile);

// Up and down to where the profile has fallen below a half, at most by the height of a character.
Band BandAround(const Profile &profile, int nRow, int nCharHeight);

// Two or three peaks can be lines of that size. 0, also where none qualify, or ERR_NOTSUPPORT for a profile with fewer
// than two.
int FindBands(const Profile &profile, int nWidth, int nCharHeight, int nLines, BandChoices &found);

constexpr std::uint8_t GAP = 128;
// The labels become GAP in the rows of a band wherever its column has no ink, and 0 everywhere else.
void LabelGaps(const ConstPage &bw, const Bands &bands, const Page &labels);

bool HasInk(const ConstPage &bw, int y, int xFirst, int xLast);
bool HasInkInColumn(const ConstPage &bw, int x, const Band &band);
} // namespace mrz
