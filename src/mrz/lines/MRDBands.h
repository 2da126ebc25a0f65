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
};

// Closes the gaps of each row that are narrower than two characters, and counts the ink of the rows, smoothed.
Profile SmearedProfile(const ConstPage &bw, const Page &smeared, int nCharWidth);
void MRDSmoothProfile(Profile &profile);

// Up and down to where the profile has fallen below a half, at most by the height of a character.
Band BandAround(const Profile &profile, int nRow, int nCharHeight);

// The two or three peaks that look most like lines of that size, after so many better choices; none where no more peaks
// qualify. ERR_NOTSUPPORT for a profile with fewer than two.
int FindBands(const Profile &profile, int nWidth, int nCharHeight, int nLines, Bands &bands, int nBetter = 0);

constexpr std::uint8_t GAP = 128;
// The labels become GAP in the rows of a band wherever its column has no ink, and 0 everywhere else.
void LabelGaps(const ConstPage &bw, const Bands &bands, const Page &labels);

bool HasInk(const ConstPage &bw, int y, int xFirst, int xLast);
bool HasInkInColumn(const ConstPage &bw, int x, const Band &band);
} // namespace mrz
