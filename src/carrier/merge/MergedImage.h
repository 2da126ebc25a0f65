// Two sides in one image: where each lands, and how it gets there. Nothing here has state. Angles are 0, 90, 180 or 270
// degrees, clockwise.
#pragma once

#include "crop/Inside.h"

#include <optional>

namespace carrier
{
using namespace crop;

constexpr int CDCS_WAITFORREAR = 104; // a message: one side is still missing

// Each writes its line and gives the message back.
inline int NoOutputImage(const LogPlace &place)
{
    QM_LOG_FROM(LOG_API, place, "Error!! No output image.\n");
    return CDC_NOOUTPUT;
}

inline int WrongCallingSequence(const LogPlace &place)
{
    QM_LOG_FROM(LOG_API, place, "Error!! Wrong calling sequence.\n");
    return CDC_WRONGORDER;
}

// A side that is rendered and waits for the merge.
struct CSSideImage {
    LastingPage whole; // with whatever margin it has
    Box shown;         // the side itself
    RenderedPadding padding;

    bool IsReady() const { return bool(whole); }
};

struct CSMergeInfo {
    bool nIsMergeMode = false, nIsVerticalMerge = false, nFrontVerticalNoFlip = false;
    bool IsCSInvert = false; // the rear is the first of the two
    PerSide<int> nRotateAngle = {};
    int lOrientationAngle = 0; // of the whole image, or of a side that is not merged
    Resolution resolution;
    CDCPadding padding;
    PerSide<std::optional<int>> backingLevel; // where it was measured
    int nDoErodeDarkBorder = 0;               // a DARK_BORDERS_ mode
    EdgeBands<double> dEdgeFill;              // inches
    double dEdgeFillBGFactorScale = 1;
};

// Both boxes lie in the merged image. What the side leaves of its cell is padding.
struct CSMergePlacement {
    Box cell, image;
    int nAngle = 0; // by which the side is turned
};

// The two cells make up the image.
struct CSMergeLayout {
    int nWidth = 0, nHeight = 0;
    CSMergePlacement FirstPlacement, SecondPlacement;
};

// The side that is shorter along the seam shows more of its margin, as far as it has one.
void EqualiseSides(CSSideImage &first, CSSideImage &second, bool nIsVerticalMerge);

// MSG_SUCCESS; else there is no size: CDCS_WAITFORREAR, or MSG_NULLPOINTER for sides of two formats.
int cdcsGetCSSize(const CSMergeInfo &merge, const CSSideImage &first, const CSSideImage &second,
                  CSMergeLayout &ImageOut);

// The output has the layout's size. It is gray for gray sides, and in any layout of colour for others. MSG_SUCCESS or
// MSG_LOWMEMORY.
int cdcsGetCSMergeImage(const Page &output, const CSMergeInfo &merge, const CSSideImage &first,
                        const CSSideImage &second, const CSMergeLayout &layout);
} // namespace carrier
