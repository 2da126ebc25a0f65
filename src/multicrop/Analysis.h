// Where the documents of a scan lie. Everything in this module but the making of pages.
#pragma once

#include "base/List.h"
#include "multicrop/Geometry.h"
#include "multicrop/MultiCrop.h"

namespace multicrop
{
// y = slope x + intercept, but for a vertical line, whose intercept is its column.
struct Line {
    static constexpr double VERTICAL = 1000;

    double slope = 0, intercept = 0;
};

// A document as it stands straight, without its right and its bottom side. Its frame is turned by its own skew, so the
// coordinates of two documents say nothing about each other until one is seen from the frame of the other.
class StraightBox
{
  public:
    StraightBox() = default;
    StraightBox(const Box &box, double dSkew) : theta(dSkew), m_box(box) {}

    double theta = 0; // the skew in radians, clockwise: Turn(theta) leads from the frame to the scan

    const Box &InOwnFrame() const { return m_box; }
    Box InFrameOf(const StraightBox &other) const { return BoxRound(Turn(theta - other.theta).Corners(m_box)); }
    // For an angle that is almost its own.
    StraightBox TurnedTo(double dAngle) const { return {Turn(theta - dAngle).Diagonal(m_box), dAngle}; }

  private:
    Box m_box = {};
};

inline int Width(const StraightBox &range)
{
    return Width(range.InOwnFrame());
}

inline int Height(const StraightBox &range)
{
    return Height(range.InOwnFrame());
}

struct Document {
    Box box = {}; // upright, round the document as it lies; all four sides included
    StraightBox range = {};
    std::array<ExactPoint, 4> corners = {}; // on the scan; the first is the one nearest to the origin
    std::array<Line, 4> lines = {};         // by Side, in pixels of the gray image; for the log
};

using Documents = List<Document>;

enum class Finding { DOCUMENTS, NO_BACKING, FILLED_SCAN, NO_DOCUMENT, NO_MEMORY };

struct Analysis {
    Finding finding = Finding::NO_MEMORY;
    Documents documents = {};          // in pixels of the scan, by the first row of their outlines
    std::uint32_t max_memory_size = 0; // for the log
};

// The request has passed the checks of MultiCropDeskew.
Analysis FindDocuments(const MultiCropRequest &request);

// What a request means to the steps.
inline bool IsBlackBacking(const MultiCropRequest &request)
{
    return MultiCropBacking(request.background_in) == 0;
}

// Dark cards and photos are sought on a white plate, in place of paper on a dark backing.
inline bool IsWhitePlate(const MultiCropRequest &request)
{
    return request.OnlyDetects() && request.background_in >= 200;
}

inline bool IsSingleFull(const MultiCropRequest &request)
{
    return (request.IsAutoCrop & (AUTOCROP_SEVERAL_DOCUMENTS | AUTOCROP_ONE_DOCUMENT)) != AUTOCROP_SEVERAL_DOCUMENTS;
}

// How far apart two pieces of one document may lie, in millimetres. Papers just the caller's distance apart stay two.
inline double GapWithinDocument(const MultiCropRequest &request)
{
    constexpr double SLACK_MM = 1.1;
    return request.between_two_doc_dist_mm - (request.between_two_doc_dist_mm >= SLACK_MM ? SLACK_MM : 0);
}

inline bool IDCardRequest(const MultiCropRequest &request)
{
    return request.OnlyDetects() && (request.IsIDCard || (request.IsAutoCrop & AUTOCROP_SEVERAL_DOCUMENTS));
}
} // namespace multicrop
