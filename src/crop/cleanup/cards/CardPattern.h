// The print of the identity card as a pattern: a few lines of a mask, read along the card, vote at each place for print
// or paper, and a template weighs the votes.
#pragma once

#include "crop/cleanup/cards/Finders.h"
#include "crop/cleanup/EdgeView.h"

#include <span>

namespace crop
{
constexpr std::uint8_t PRINT_RED = 0x10, PRINT_DARK = 0x40; // marks of the two masks

constexpr int CARD_SAMPLES = 314;      // along the card
constexpr int CARD_SLACK = 32;         // how far from the page's end the card's is expected at most
constexpr int MOST_PAGE_SAMPLES = 420; // larger pages are not searched

// A number for each place of a line; 0 off the page.
struct CardProfile {
    std::array<int, MOST_PAGE_SAMPLES> anValues = {};
    int nExtent = 0;

    int operator[](int i) const { return i >= 0 && i < nExtent ? anValues[i] : 0; }
    CardProfile Reversed() const;
};

// For the lines across one axis: their strong edges, and their colourful cells.
struct AxisProfiles {
    CardProfile edges, colors;
};

struct CardPage {
    SampleAxis longAxis;
    int nTolerance; // how far the card is sought from each edge
    AxisProfiles along = {}, across = {};

    SampleRectangle Rectangle(SampleSpan lengthwise, SampleSpan crosswise) const
    {
        return longAxis == AXIS_X ? SampleRectangle{lengthwise, crosswise} : SampleRectangle{crosswise, lengthwise};
    }
};

// The mask from the card's top left corner, if the card lies this way round or the other.
EdgeView<const std::uint8_t> ViewOfCard(const ConstPage &mask, SampleAxis longAxis, bool bTurned);

// A stretch of a template: nWeight holds from nFirst up to the nFirst of the next stretch.
struct TemplateRun {
    int nFirst, nWeight;
};

struct CardVotes : CardProfile {
    std::array<int, MOST_PAGE_SAMPLES + 1> anSumBefore = {};

    // The weighted sum of the votes, with the card's left end at nShift. The last run only marks the end of the one
    // before.
    int Score(std::span<const TemplateRun> runs, int nShift) const;
};

// The votes of four lines from nDepth on: a cell counts +1 with the mark, and -1 without it or off the page.
CardVotes cdcGetDataLine(const EdgeView<const std::uint8_t> &mask, int nDepth, std::uint8_t byMark);

std::optional<SampleRectangle> cdcCheckTaiwanIDCardFront(const CardPage &page, const ConstPage &redMask);
std::optional<SampleRectangle> cdcCheckTaiwanIDCardRear(const CardPage &page, const ConstPage &darkMask);
} // namespace crop
