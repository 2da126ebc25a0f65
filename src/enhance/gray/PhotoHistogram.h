// The histogram of a photograph, what is read from it, and the tone table that is built on it.
#pragma once

#include "enhance/gray/Levels.h"

namespace toning
{
struct PhotoHistogram {
    LevelCounts counts{}; // smoothed; they move along when the table changes
    ToneTable table{};
    int nTop = 0, nTopHighlight = 255; // the main peak, and the highest among the highlights
    int nOriTop = 0, nOriTopHigh = 0;  // the same two before any table
    int nLevelBeg = 255, nLevelEnd = 0;
};

int HighlightThreshold(); // highlights are the levels above it

// Starts anew from these counts with a table that changes nothing. The search for peaks and ends starts from their
// present values.
void Initial(PhotoHistogram &histogram, LevelCounts counts);

// The two peaks once more, after the counts have moved.
void FindMax(PhotoHistogram &histogram);

struct CountedPixels {
    std::uint32_t unDark, unAll; // dark is all that is no highlight
};
CountedPixels ScaleSum(const LevelCounts &counts);

// The brightest clear peak or valley among the highlights: where paper or sky sets in.
struct HighlightMark {
    enum { NONE, TOP, LOW } kind = NONE;
    int nLevel = 0;
};
HighlightMark MarkOnIt(const PhotoHistogram &histogram);

// Makes a level white, and lifts all below it by as much.
void highlight_up(PhotoHistogram &histogram, int nLevel);

// The first valley above that level with five even steps on both sides; 255 when there is none.
int ValleyAbove(const LevelCounts &counts, int nLevel);

enum class ToneStretch {
    FULL_IF_DUE,    // the occupied levels to all 256, if both their ends have pixels enough
    SHADOWS_IF_DUE, // only towards black, if they are not too few; fully if they are many and both ends have pixels
    FULL,
    SHADOWS,
};

// The number by which the log knows a stretch.
constexpr int OptionOf(ToneStretch stretch, std::uint32_t unKnownDark)
{
    return stretch == ToneStretch::SHADOWS ? -int(unKnownDark) : int(stretch);
}

struct PhotoSize {
    std::uint32_t unPixels; // of the image that was counted
    int nOption;            // each step divides by four the pixels that count as enough
};

// With SHADOWS, unKnownDark pixels count towards the dark end, which then gives up fewer levels.
void auto_level(PhotoHistogram &histogram, const PhotoSize &size, ToneStretch stretch, std::uint32_t unKnownDark = 0);
} // namespace toning
