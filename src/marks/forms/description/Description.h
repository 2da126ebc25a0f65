// The files that describe a form. They look like JSON, but are searched for their keys, and stored files rely on that.
// The public header shows their layout.
#pragma once

#include "base/List.h"
#include "marks/Forms.h"

#include <string_view>

namespace omr
{
constexpr int MALFORMED_FILE = -1;
constexpr int CORNERS = 4; // the first points of a description: top left, top right, bottom left, bottom right

// An outlined box, in cells of the grid between the corner marks. Its ends belong to it.
struct OMRTemplateArea {
    int nStartX, nStartY, nEndX, nEndY;
    std::int64_t llWidth, llHeight;
};

// The numbers of a file. One that is missing stays as it was; one that cannot be taken is -1.
struct FormValues {
    FormSize size;
    int nResolution = 0;
    int nPickNumber = 0; // the fewest pixels in the core of a mark
    int nAreaCount = 0;  // as the file says: it may list fewer
    int nMode = 0;       // the corner code
};

struct Description : FormValues {
    List<OMRPoint> points; // the centres of the marks
    List<OMRTemplateArea> areas;
};

// 0, ERR_LOADLIBRARY for a file that cannot be read, ERR_LOWMEMORY, and of the second MALFORMED_FILE.
int OMRParseTemplateJson(const char *szPath, Description &description);
int OMRParseRangeJson(const char *szPath, Description &description);

struct OMRJsonInfo : FormValues {
    int nFirstPoint, nPoints, nFirstArea, nAreas; // in the lists of the table
    char szName[260];
};

struct OMRTemplateTable {
    List<OMRJsonInfo> templates; // in the order of their names
    List<OMRPoint> points;
    List<OMRTemplateArea> areas;

    std::span<const OMRPoint> PointsOf(const OMRJsonInfo &info) const
    {
        return std::span(points).subspan(info.nFirstPoint, info.nPoints);
    }
    std::span<const OMRTemplateArea> AreasOf(const OMRJsonInfo &info) const
    {
        return std::span(areas).subspan(info.nFirstArea, info.nAreas);
    }
};

bool OMRIsJsonFile(std::string_view path);

// Reads the templates where the path names a folder, and nothing where it names a range file. 0; ERR_ENGINE when it is
// neither, or nothing in the folder ends in ".json" in any case; ERR_LOWMEMORY, also when none does in lower case.
int OMRCheckAndLoadJson(const char *szPath, OMRTemplateTable &table);
} // namespace omr
