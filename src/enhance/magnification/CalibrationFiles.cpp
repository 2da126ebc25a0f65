/*
 * Turns the measurements of a chart into ini text and back. Reading takes the counts from the main
 * file first, since they decide how large the arrays are, and then fills the arrays from the
 * resolution's own file. Writing builds each text in memory, puts it under a temporary name and
 * renames both files at the end. Both ways use the same tables of names, so after a change to a
 * name the reader no longer finds it in files written before.
 */
#include "enhance/magnification/CalibrationFiles.h"

#include "base/IniFile.h"
#include "base/Log.h"
#include "platform/Paths.h"
#include "platform/Text.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace magnification
{
namespace
{
constexpr std::size_t MAX_FILE_SIZE = 16 << 20;
// Checked before the count decides an allocation: at this limit the six arrays of four-byte values
// take 24 MiB.
constexpr int MAX_BLOCKS = 1 << 20; // a chart has some hundred
constexpr char LINE_END[] = "\r\n";

// Indexed by BlockValue, so the order must be that of the enum.
constexpr const char *BLOCK_SECTIONS[BLOCK_VALUES] = {"BIX", "BIY", "HVD", "VVD", "BWX", "BHY"};

constexpr struct {
    const char *szKey;
    int ChartBlocks::*pnValue;
} COUNTS[] = {
    {"XpositionCnt", &ChartBlocks::nColumns},
    {"YpositionCnt", &ChartBlocks::nRows},
    {"StdBlockChartWidth", &ChartBlocks::nStandardWidth},
    {"StdBlockChartHeight", &ChartBlocks::nStandardHeight},
    {"VariationDataCnt", &ChartBlocks::nBlocks},
};

std::string Named(const char *szName, int nResolution)
{
    return szName + std::to_string(nResolution);
}

std::string BlockSection(int nValue, int nResolution)
{
    return Named(BLOCK_SECTIONS[nValue], nResolution) + "G";
}

std::string TextOf(const std::string &path)
{
    return platform::ReadFile(path, MAX_FILE_SIZE).value_or("");
}

// Takes the first line off the text, with its end.
std::string_view TakeLine(std::string_view &text)
{
    // Without a line end the whole rest is the line. Empty text gives an empty line, because
    // size() - 1 wraps to npos and the + 1 brings it to 0; ReadBlocks needs this when the text
    // ends within a section.
    const std::string_view line = text.substr(0, std::min(text.find('\n'), text.size() - 1) + 1);
    text.remove_prefix(line.size());
    return line;
}

// ---- Reading ----

// A plausibility check: the block in the middle of the list must have a position other than 0.
bool ListsBlocks(const std::string &text, int nResolution, int nBlocks)
{
    const IniFile ini(text);
    const auto middle = [&](BlockValue value) -> std::int64_t {
        // Here the key does count: with 130 blocks it is 65. A missing file or section comes out
        // as 0 as well and is refused.
        return ini.Find(BlockSection(value, nResolution), std::to_string(nBlocks / 2), IniNumber).value_or(0);
    };
    return middle(BIX) + middle(BIY) != 0;
}

// Values count in the order in which they stand, whatever their keys.
void ReadBlocks(std::string_view text, int nResolution, const ChartBlocks &chart)
{
    while (!text.empty()) {
        std::string_view line = TakeLine(text);
        for (int nValue = 0; nValue < BLOCK_VALUES; ++nValue) {
            // The names are tried in the order in which WriteIMVData writes the sections. The line
            // that ended one section is still in hand for the next name, and so a header directly
            // after the last entry is found.
            if (line.find(BlockSection(nValue, nResolution)) == line.npos)
                continue;
            line = TakeLine(text);
            // The span writes into the chart although that is const. A line without an equals sign
            // ends the section early and leaves the other entries at 0; entries beyond nBlocks are
            // passed over by the outer loop.
            for (int &nEntry : chart.Of(BlockValue(nValue))) {
                const std::size_t nEquals = line.find('=');
                if (nEquals == line.npos)
                    break;
                nEntry = int(std::strtol(std::string(line.substr(nEquals + 1)).c_str(), nullptr, 10));
                line = TakeLine(text);
            }
        }
    }
}

// ---- Writing ----

std::string Header(const std::string &section)
{
    return "[" + section + "]";
}

std::string KeyLine(const std::string &key, std::int64_t llValue)
{
    return key + "=" + std::to_string(llValue) + LINE_END;
}

// The text with this section in the place of the one that it had, or at its end.
std::string WithSection(std::string_view text, const std::string &header, const std::string &keys)
{
    std::string result, section = header + LINE_END + keys;
    bool bInOldSection = false;
    while (!text.empty()) {
        const std::string_view line = TakeLine(text);
        const std::string_view start = line.substr(std::min(line.find_first_not_of(" \t"), line.size()));
        // The closing bracket takes part in the comparison, so [IMP150] does not match [IMP1500].
        // Any other header ends the old section.
        if (start.starts_with('['))
            bInOldSection = platform::CompareNoCase(start.substr(0, header.size()), header) == 0;
        // The first line of the old section brings in the new one and leaves the string empty, so
        // the other old lines vanish and the return adds nothing more.
        if (bInOldSection)
            result += std::exchange(section, "");
        else
            result.append(line).append(line.ends_with('\n') ? "" : LINE_END);
    }
    return result + section;
}

bool WriteIMPData(const std::string &path, const std::string &oldText, int nResolution, const ChartBlocks &chart)
{
    const LogScope scope(LOG_API, LOG_HERE, PROOFREAD_STEP);
    std::string keys = KeyLine(Named("NewTotalPixelCnt", nResolution),
                               std::int64_t(chart.nBlocks) * chart.nStandardWidth * chart.nStandardHeight);
    for (const auto &count : COUNTS)
        keys += KeyLine(Named(count.szKey, nResolution), chart.*count.pnValue);
    return platform::WriteFile(path, WithSection(oldText, Header(Named("IMP", nResolution)), keys));
}

bool WriteIMVData(const std::string &path, int nResolution, const ChartBlocks &chart)
{
    const LogScope scope(LOG_API, LOG_HERE, PROOFREAD_STEP);
    std::string text;
    for (int nValue = 0; nValue < BLOCK_VALUES; ++nValue) {
        text += Header(BlockSection(nValue, nResolution)) + LINE_END;
        for (int i = 0; i < chart.nBlocks; ++i)
            text += KeyLine(std::to_string(i), chart.Of(BlockValue(nValue))[i]);
    }
    return platform::WriteFile(path, text);
}
} // namespace

bool ChartBlocks::Allocate()
{
    // nBlocks must be set before this and then stay, since Of() finds an array by it: BHY begins
    // at entry 5 * nBlocks.
    values = MakeRows<int>(BLOCK_VALUES, nBlocks, ZERO_FILLED);
    return bool(values);
}

std::int32_t IM_ReadBlockArrays(const CalibrationFiles &files, int nResolution, ChartBlocks &chart)
{
    const IniFile counts(TextOf(files.Main()));
    for (const auto &count : COUNTS)
        chart.*count.pnValue =
            counts.Find(Named("IMP", nResolution), Named(count.szKey, nResolution), IniNumber).value_or(0);
    if (chart.nBlocks <= 0 || chart.nBlocks > MAX_BLOCKS)
        return ERR_ENGINE;

    const std::string path = files.Blocks(nResolution);
    QM_LOG_AT(LOG_API, "load %s\n", path.substr(path.find_last_of("/\\") + 1).c_str());
    const std::string text = TextOf(path);
    if (!ListsBlocks(text, nResolution, chart.nBlocks)) {
        QM_LOG_AT(LOG_API, "load ini failed\n");
        return ERR_ENGINE;
    }
    if (!chart.Allocate())
        return ERR_LOWMEMORY;
    ReadBlocks(text, nResolution, chart);
    return 0;
}

bool WriteCalibration(const CalibrationFiles &files, int nResolution, const ChartBlocks &chart)
{
    // The new files are written under other names and then renamed, so that a full disk does not destroy the old
    // calibration.
    const std::string newMain = files.Main() + ".new", newBlocks = files.Blocks(nResolution) + ".new";
    // Each step runs only when the one before it succeeded, so no old file is replaced until both
    // new ones are written.
    const bool bWritten = WriteIMPData(newMain, TextOf(files.Main()), nResolution, chart) &&
                          WriteIMVData(newBlocks, nResolution, chart) &&
                          platform::RenameFile(newBlocks, files.Blocks(nResolution)) &&
                          platform::RenameFile(newMain, files.Main());
    if (!bWritten) {
        QM_LOG_AT(LOG_API, "%s cannot be written!\n", files.Main().c_str());
        // Any of the steps may have failed, so both temporary names are cleared.
        platform::DeleteFile(newMain);
        platform::DeleteFile(newBlocks);
    }
    return bWritten;
}
} // namespace magnification
