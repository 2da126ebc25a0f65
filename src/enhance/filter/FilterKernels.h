// The filters with radius and amount given directly, for gray planes (C1) and colour pages (C3). dst has the size and
// the format of src and may be src. MSG_SUCCESS, MSG_BADPARAMETER or MSG_LOWMEMORY; after a failure dst is as it was.
#pragma once

#include "image/Page.h"

namespace filtering
{
// The channel sequences that the colour forms know. With the first, three bytes of a pixel are filtered each by itself;
// with the others the luma alone. A fourth byte becomes 0 where the sequence names it, and is copied otherwise.
constexpr int SEQUENCE_BYTES = 0;
constexpr int SEQUENCE_RGB = LayoutOf(Format::RGB).nSequence;
constexpr int SEQUENCE_RGBX = LayoutOf(Format::RGBX).nSequence;
constexpr int SEQUENCE_XRGB = LayoutOf(Format::XRGB).nSequence;

// False for any other sequence, and for one that would put a colour outside the pixel.
bool KnowsSequence(const ConstPage &page, int nSequence);

// Amounts are percent: up to 100 for the blur, else up to 400. QMFBlur_8u_C1 stands in enhance/Filter.h.
int QMFBlur_8u_C3(const ConstPage &src, const Page &dst, int nSequence, int nRadius, int nAmount);
int QMFSharpen_8u_C1(const ConstPage &src, const Page &dst, int nRadius, int nAmount);
int QMFSharpen_8u_C3(const ConstPage &src, const Page &dst, int nSequence, int nRadius, int nAmount);

// Sharpens only where a pixel differs from its surroundings by nThreshold levels or more.
int QMFUnsharpMask_8u_C1(const ConstPage &src, const Page &dst, int nRadius, int nThreshold, int nAmount);
int QMFUnsharpMask_8u_C3(const ConstPage &src, const Page &dst, int nSequence, int nRadius, int nThreshold,
                         int nAmount);
} // namespace filtering
