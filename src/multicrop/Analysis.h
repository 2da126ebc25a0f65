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

struct Document {
    int area_color = 0; // the label of its outline
    Box box = {};       // upright, round the document as it lies; all four sides included
    // The document in the frame in which it stands straight, without the right and the bottom side. Turn(theta) leads
    // from that frame to the scan.
    Box range = {};
    double theta = 0;                       // the skew in radians, clockwise
    std::array<ExactPoint, 4> corners = {}; // the first is the one nearest to the origin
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
    return request.option == MCD_DETECT_ONLY && request.background_in >= 200;
}

inline bool IsSingleFull(const MultiCropRequest &request)
{
    return (request.IsAutoCrop & (AUTOCROP_SEVERAL_DOCUMENTS | AUTOCROP_ONE_DOCUMENT)) != AUTOCROP_SEVERAL_DOCUMENTS;
}

inline bool IDCardRequest(const MultiCropRequest &request)
{
    return request.option == MCD_DETECT_ONLY && (request.IsIDCard || (request.IsAutoCrop & AUTOCROP_SEVERAL_DOCUMENTS));
}
} // namespace multicrop
