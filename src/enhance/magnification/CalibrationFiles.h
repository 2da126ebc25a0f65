// The files that hold a unit's calibration. The main one, NAME.ini, has a section of counts for each resolution; beside
// it NAME300.ini and so on list every block of the chart.
#pragma once

#include "base/Buffer.h"
#include "base/Log.h"

#include <span>
#include <string>

namespace magnification
{
struct UnitNames {
    const char *szFiles;
    const char *szUnit; // in the log
};
constexpr UnitNames FEEDER_NAMES = {"NuvarIMPD", "ADF"}, FLATBED_NAMES = {"NuvarIMPDFB", "FB"};

constexpr int CALIBRATED_RESOLUTIONS[] = {150, 200, 300, 400, 600};

// Of a block: its corner, by how much it differs from the standard, its size. In the order of the file.
enum BlockValue { BIX, BIY, HVD, VVD, BWX, BHY, BLOCK_VALUES };

// Blocks are counted row by row. The first and the last of a row or column are the margins of the chart.
struct ChartBlocks {
    int nColumns = 0, nRows = 0, nBlocks = 0;
    int nStandardWidth = 0, nStandardHeight = 0;
    Buffer<int> values;

    bool Allocate(); // all 0
    std::span<int> Of(BlockValue value) const
    {
        return {values.get() + std::size_t(value) * nBlocks, std::size_t(nBlocks)};
    }
};

// The path of the files without resolution and ending.
struct CalibrationFiles {
    std::string stem;

    std::string Main() const { return stem + ".ini"; }
    std::string Blocks(int nResolution) const { return stem + std::to_string(nResolution) + ".ini"; }
};

// 0, ERR_ENGINE when the files do not have this resolution, or ERR_LOWMEMORY. Blocks that they leave out are 0.
std::int32_t IM_ReadBlockArrays(const CalibrationFiles &files, int nResolution, ChartBlocks &chart);

// Other resolutions stay in the main file. After a failure both files are as they were.
bool WriteCalibration(const CalibrationFiles &files, int nResolution, const ChartBlocks &chart);

inline constexpr LogWording PROOFREAD_STEP = {.szIn = "start\n", .szOut = "end\n"};
} // namespace magnification
