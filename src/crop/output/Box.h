// A rectangle of pixels.
#pragma once

namespace crop
{
struct Box {
    int nLeft = 0, nTop = 0, nRight = 0, nBottom = 0; // the last two lie outside

    int Width() const { return nRight - nLeft; }
    int Height() const { return nBottom - nTop; }
    Box Widened(int dx, int dy) const { return {nLeft - dx, nTop - dy, nRight + dx, nBottom + dy}; }
    Box Moved(int dx, int dy) const { return {nLeft + dx, nTop + dy, nRight + dx, nBottom + dy}; }
    bool operator==(const Box &) const = default;
};
} // namespace crop
