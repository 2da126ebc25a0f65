/*
 * Keeps the calibration of feeder and flatbed in one shared set, with a record for each calibrated
 * resolution. IM_Initialize reads a complete set aside and swaps it in under the lock;
 * IM_Terminate swaps in an empty one. FindCalibration hands out pointers into the set without
 * locking, so a pointer is good only while its caller holds the lock. Missing or senseless files
 * just leave a record empty, but a shortage of memory fails the whole start.
 */
#include "enhance/magnification/Calibration.h"

#include "base/Log.h"
#include "enhance/Magnification.h"
#include "enhance/magnification/CalibrationFiles.h"
#include "platform/Locks.h"
#include "platform/Paths.h"

#include <array>
#include <cstdlib>

using namespace magnification;

namespace
{
constexpr std::size_t RESOLUTIONS = std::size(CALIBRATED_RESOLUTIONS);

using UnitCalibrations = std::array<IMCalibration, RESOLUTIONS>;

// Entry i of either array belongs to CALIBRATED_RESOLUTIONS[i]; loading and lookup both rely on
// it.
struct Calibrations {
    UnitCalibrations feeder, flatbed;
};
// Made before everything else, so that it goes last: the library's way out empties it.
__attribute__((init_priority(101))) Calibrations loaded;

// Every nStep-th of the values. Without sizes when there is no memory.
AxisScale ScaleOf(std::span<const int> values, int nBlocks, int nStep, int nStandard)
{
    Buffer<int> sizes = MakeBuffer<int>(std::uint64_t(nBlocks));
    for (int i = 0; sizes && i < nBlocks; ++i)
        sizes[i] = values[std::size_t(i) * nStep];
    return {nBlocks, nStandard, LastingBuffer<int>(sizes.release())};
}

// The first row of the chart stands for all rows, and its first column for all columns.
IMCalibration IM_BuildScaleTables(const ChartBlocks &chart)
{
    // With 3 columns and 4 rows the widths are entries 0, 1, 2 of BWX and the heights entries 0,
    // 3, 6, 9 of BHY.
    return {ScaleOf(chart.Of(BWX), chart.nColumns, 1, chart.nStandardWidth),
            ScaleOf(chart.Of(BHY), chart.nRows, chart.nColumns, chart.nStandardHeight), chart.nBlocks};
}

// Each block can be brought to the standard by adding or dropping single lines.
bool IsUsable(const AxisScale &axis)
{
    constexpr int MAX_STANDARD = 1 << 16;
    if (axis.nStandard < 1 || axis.nStandard > MAX_STANDARD)
        return false;
    // For a standard of 300 the sizes 2 to 598 pass. With a size of 0 the loops that lay out the
    // blocks would never get on.
    for (int i = 0; i < axis.nBlocks; ++i)
        if (axis.SizeOf(i) < 1 || std::abs(axis.SizeOf(i) - axis.nStandard) >= axis.nStandard - 1)
            return false;
    return true;
}

// False only without memory. Files that make no sense leave the record empty.
bool IM_LoadCalibration(const CalibrationFiles &files, int nResolution, IMCalibration &record)
{
    ChartBlocks chart;
    if (const std::int32_t lResult = IM_ReadBlockArrays(files, nResolution, chart))
        return lResult != ERR_LOWMEMORY;
    // Two blocks an axis are the least for which SizeOf stays inside its array. The last height
    // read is entry (nRows - 1) * nColumns, so 10 columns and 12 rows need at least 111 blocks. In
    // 64 bits the product of absurd counts cannot overflow.
    bool bUsable =
        chart.nColumns >= 2 && chart.nRows >= 2 && std::int64_t(chart.nRows - 1) * chart.nColumns < chart.nBlocks;
    if (bUsable) {
        IMCalibration read = IM_BuildScaleTables(chart);
        if (!read.across.sizes || !read.down.sizes)
            return false;
        QM_LOG_AT(LOG_API, "ini buffer allocate success\n");
        bUsable = IsUsable(read.across) && IsUsable(read.down);
        // FindCalibration takes sizes in a record as the sign of a calibration, so unusable ones
        // must not get in.
        if (bUsable)
            record = std::move(read);
    }
    QM_LOG_AT(LOG_API, "load ini %s\n", bUsable ? "success" : "failed");
    return true;
}

bool LoadUnit(const std::string &folder, const UnitNames &names, UnitCalibrations &unit)
{
    QM_LOG_AT(LOG_API, "Check %s paper size : OK\n", names.szUnit);
    const CalibrationFiles files{platform::JoinPath(folder, names.szFiles)};
    if (platform::FileSize(files.Main()) == 0) {
        QM_LOG_AT(LOG_API, "image magnification %s.ini no exist\n", names.szFiles);
        return true;
    }
    for (std::size_t i = 0; i < RESOLUTIONS; ++i)
        if (!IM_LoadCalibration(files, CALIBRATED_RESOLUTIONS[i], unit[i]))
            return false;
    return true;
}

void Install(Calibrations calibrations)
{
    // The lock ends before the parameter does, so the old set is freed outside it.
    const platform::Hold lock(platform::LOCK_MAGNIFICATION);
    std::swap(loaded, calibrations);
}
} // namespace

std::int32_t IM_Initialize(const std::string &folder)
{
    QM_LOG_AT(LOG_API, "image magnification Initialize\n");
    if (folder.empty()) {
        QM_LOG_AT(LOG_API, "image magnification search path failed\n");
        return ERR_ENGINE;
    }
    Calibrations read;
    if (!LoadUnit(folder, FEEDER_NAMES, read.feeder) || !LoadUnit(folder, FLATBED_NAMES, read.flatbed)) {
        QM_LOG_AT(LOG_API, "ini buffer allocate error\n");
        QM_LOG_AT(LOG_API, "image magnification Initialize failed\n");
        // Drops a set from an earlier call too, whereas the return for an empty folder leaves it
        // in place.
        IM_Terminate();
        return ERR_LOWMEMORY;
    }
    Install(std::move(read));
    QM_LOG_AT(LOG_API, "image magnification Initialize finish\n");
    return 0;
}

void IM_Terminate()
{
    QM_LOG_AT(LOG_API, "image magnification Terminate\n");
    Install({});
    QM_LOG_AT(LOG_API, "image magnification Terminate finish\n");
}

const IMCalibration *magnification::FindCalibration(int nUnit, int nResolution)
{
    const UnitCalibrations &unit = nUnit == MAGNIFICATION_FEEDER ? loaded.feeder : loaded.flatbed;
    for (std::size_t i = 0; i < RESOLUTIONS; ++i)
        if (CALIBRATED_RESOLUTIONS[i] == nResolution && unit[i].across.sizes)
            return &unit[i];
    return nullptr;
}
