// What the steps of colour detection and background processing have in common: the pages they accept, their work
// memory, and the way from one resolution to another.
#pragma once

#include "base/EngineLog.h"
#include "image/Page.h"

namespace bgp
{
constexpr std::uint16_t DUMP_MASKS = 5, DUMP_RESULTS = 6, DUMP_PLANES = 7; // debug levels

constexpr int MSG_THRESHOLDFAILED = -7;
constexpr int MIN_ANALYSIS_DPI = 50;
constexpr int MAX_BGP_SENSITIVITY = 20;

// ---- Checks. Each logs its objection in the name of the caller. ----

int WrongParameters(const LogPlace &caller); // MSG_BADPARAMETER

// For an engine: MSG_SUCCESS, MSG_BADPARAMETER or MSG_NOTSUPPORT.
int CheckAnalysisPage(const ConstPage &page, Resolution resolution, const LogPlace &caller);
// Under an inch, or over 65,535 pixels, either way.
bool IsOutOfAnalysisSize(const ConstPage &page, Resolution resolution, const LogPlace &caller);

// For an entry, which answers the library's caller.
Outcome CheckEntryPage(const ConstPage &page, const LogPlace &caller);
Resolution KnownOr200Dpi(Resolution resolution);
Outcome OutcomeOfAnalysis(int nMessage, const LogPlace &caller);

// ---- The log ----

void LogNextStep(const LogPlace &engine, const char *szStep);
void LogNoMemory(const LogPlace &caller, std::uint64_t unBytes);

// ---- Grids ----

// So many samples at a resolution.
struct SampleGrid {
    int nWidth, nHeight;
    Resolution resolution;

    SampleGrid(int nColumns, int nRows, Resolution dpi) : nWidth(nColumns), nHeight(nRows), resolution(dpi) {}
    SampleGrid(const ConstPage &page, Resolution dpi) : SampleGrid(page.nWidth, page.nHeight, dpi) {}
    SampleGrid At(int nDpi) const; // the same area
};

// For each column and row of one grid the nearest of another. False when there is no memory.
struct NearestSamples {
    Buffer<int> columns, rows;

    explicit operator bool() const { return columns && rows; }
};

NearestSamples bgpGetPosition(const SampleGrid &from, const SampleGrid &to);

// As MakePageRetry, with a line in the log when it fails.
PageBuffer MakeAnalysisPage(int nWidth, int nHeight, Format format, const LogPlace &caller);
} // namespace bgp
