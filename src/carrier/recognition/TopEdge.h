// What all recognisers share: the lines parallel to the top edge that was found, and the form of their answer.
#pragma once

#include "carrier/recognition/Recognition.h"

namespace carrier
{
constexpr int DPI = CDC_SAMPLE_RESOLUTION;

// A line is named by the row that it has at the reference column.
struct TopEdge : Slant {
    explicit TopEdge(const SheetSample &sample);

    explicit operator bool() const { return bool(shifts); } // false when there is no memory

    // The first line that has more than so many edge points.
    std::optional<int> FindLine(int yFrom, int yTo, int nPoints) const;
    SamplePoint PointOf(int nLine, int x) const { return {x, nLine + rd((x - xRef) * dSlope)}; }

    const SheetSample &sample;
    int xRef, yRef;     // a point of the top edge
    Buffer<int> shifts; // for each column, the rows by which a line lies lower there than at xRef
};

// The answer of a recogniser that has not looked.
inline Recognition Unchanged(const SheetSample &sample, const SheetPattern &known, int nMessage = MSG_SUCCESS)
{
    return {nMessage, known, sample.top.y};
}

// That of one which has. It goes into the log.
Recognition Conclude(const TopEdge &edge, int nTopRow, const SheetPattern &pattern, const LogPlace &place,
                     bool bTellsBlackSheet = false);

// A rear shows no sheet where its front has shown none.
inline bool HasNoFrontSheet(const SheetSample &sample, const SheetPattern &known)
{
    return sample.bRearOfDuplex && known.IsCarrierSheet == SHEET_NONE;
}
} // namespace carrier
