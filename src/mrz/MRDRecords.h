// What the stages of the reader hand to one another: the strip of the page that holds the zone, and where its
// characters stand.
#pragma once

#include "base/Log.h"
#include "image/Page.h"

#include <span>

namespace mrz
{
constexpr int WORKING_DPI = 200; // all sizes in pixels are meant at this resolution
constexpr int STRIP_ROWS = 200;
constexpr int MOST_LINES = 3, LONGEST_LINE = 44;
constexpr std::uint8_t INK = 255; // in a black-and-white strip; paper is 0

// The same STRIP_ROWS rows twice, packed.
struct Strips {
    PageBuffer gray, bw;

    explicit operator bool() const { return gray && bw; }
    int Width() const { return gray.nWidth; }
};

inline Strips MakeStrips(int nWidth)
{
    return {MakePage(nWidth, STRIP_ROWS), MakePage(nWidth, STRIP_ROWS)};
}

// Of most characters of the zone, in pixels.
struct CharSize {
    int nWidth = 0, nHeight = 0;
};

// All four sides belong to the box.
struct MRDCharBox {
    int nLeft = 0, nTop = 0, nRight = 0, nBottom = 0;

    int Width() const { return nRight - nLeft + 1; }
    int Height() const { return nBottom - nTop + 1; }
    double CenterX() const { return (nLeft + nRight) * 0.5; }
    double CenterY() const { return (nTop + nBottom) * 0.5; }
    bool HoldsColumn(double dX) const { return nLeft < dX && dX < nRight; }
    bool operator==(const MRDCharBox &) const = default;
};

// All lines of a zone are equally long. Without lines no zone was found.
struct ZoneLayout {
    int nLines = 0, nLength = 0;
    MRDCharBox boxes[MOST_LINES][LONGEST_LINE];
    // 1 when all cells and gaps are where they should be; one less where the first cell reads as no letter that such a
    // zone begins with, so that any place with one comes first.
    double dFit = -1;
    char chFirst = 0; // that letter, or 0

    std::span<MRDCharBox> Line(int nLine) { return {boxes[nLine], std::size_t(nLength)}; }
};

// The boxes are places in these strips, and in no earlier ones.
struct Zone {
    Strips strips;
    ZoneLayout layout;
};

// The first bin that has most counts together with its two neighbours; 0 for an empty histogram.
inline int DensestBin(std::span<const int> bins)
{
    int nBest = 0;
    for (int i = 1, nMost = 0; i + 1 < std::ssize(bins); ++i)
        if (const int nSum = bins[i - 1] + bins[i] + bins[i + 1]; nSum > nMost) {
            nBest = i;
            nMost = nSum;
        }
    return nBest;
}

inline int LogNoMemory(const LogPlace &place)
{
    QM_LOG_FROM((LogForm{LOG_API, nullptr, LogHead::PLACE}), place, "Error! Allocate memory fail.\n");
    return ERR_LOWMEMORY;
}
} // namespace mrz
