/*
 * Writes pictures of intermediate results into the debug folder. A path is built first, in plain
 * or wide characters, and a path left empty means that no file is written. The gray map and the
 * profile chart are drawn into pool blocks and then go through the same image dumps. Apart from
 * this, an atomic tick count shared by all threads tells whether some time has passed since the
 * last call.
 */
#include "image/wt/WTDump.h"

#include "base/Log.h"
#include "image/Tiff.h"
#include "image/wt/WTCodes.h"
#include "image/wt/WTPool.h"
#include "platform/Clock.h"

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <string>

namespace
{
std::atomic<std::uint32_t> unLastCall{platform::TickCount()};

template <class Char>
Char *MakeFileName(Char *szTarget, const std::basic_string<Char> &folder, std::uint32_t unMode, std::uint32_t unCounter,
                   const Char *szName)
{
    if (folder.empty()) // nothing is to be written
        return szTarget;
    // Large enough for the longest front: counters from 2^31 print as negative numbers, with up to
    // 11 characters before the underscore.
    char szFront[16] = "";
    if (unMode == WT_NAMEMARKED)
        std::strcpy(szFront, "_");
    else if (unMode == WT_NAMECOUNTED || unMode == 8)
        std::snprintf(szFront, sizeof szFront, "%04d_", int(unCounter));
    else if (unMode != WT_NAMEONLY)
        return szTarget;
    std::basic_string<Char> path = folder;
    // Appending by a pair of pointers converts each char to Char, so the ASCII front also fits a
    // wide path.
    path.append(szFront, szFront + std::strlen(szFront)).append(szName);
    // copy() adds no terminator but returns how many characters it wrote, at most 255, which
    // leaves room for the 0.
    szTarget[path.copy(szTarget, WT_NAMESIZE - 1)] = 0;
    return szTarget;
}

// Empty when the folder's name is no UTF-8.
std::wstring DumpFolderW()
{
    try {
        const std::u32string folder = std::filesystem::path(DebugFile("")).u32string();
        return std::wstring(folder.begin(), folder.end());
    } catch (const std::filesystem::filesystem_error &) {
        // MakeFileName takes an empty folder as nothing to write, so the dump is skipped and no
        // exception reaches the algorithm being followed.
        return {};
    }
}

// One byte for each pixel, rows packed without padding. Row 0 is the last in memory: with 100 rows
// it starts 99 widths into the block.
struct Chart {
    std::uint8_t *pPixels;
    std::int64_t llWidth, llHeight;

    // From the bottom up.
    std::uint8_t *Row(std::int64_t y) const { return pPixels + (llHeight - 1 - y) * llWidth; }
};

void DrawGrid(const Chart &chart, std::uint32_t unXStep, std::uint32_t unYStep, std::uint8_t byGrid)
{
    for (std::int64_t y = 0; y < chart.llHeight; ++y) {
        // A step of 0 must be tested first, here against division by zero and in the loop below
        // against running forever.
        if (unYStep != 0 && y % unYStep == 0)
            std::memset(chart.Row(y), byGrid, std::size_t(chart.llWidth));
        for (std::int64_t x = 0; unXStep != 0 && x < chart.llWidth; x += unXStep)
            chart.Row(y)[x] = byGrid;
    }
}

// Fixed goes before fitted, and both before the caller's step. A fitted size of 250 gives a line
// every 25; below 110 the step is 10, so that it cannot become 0 for tiny charts.
std::uint32_t GridStep(std::int64_t llSize, std::uint32_t unStep, bool bFixed, bool bFitted)
{
    return bFixed ? 100 : !bFitted ? unStep : llSize < 110 ? 10 : std::uint32_t(llSize / 10);
}
} // namespace

char *WTDebugFileName(char *szTarget, std::uint32_t unMode, std::uint32_t unCounter, const char *szName)
{
    return MakeFileName(szTarget, DebugFile(""), unMode, unCounter, szName);
}

wchar_t *WTDebugFileNameW(wchar_t *szTarget, std::uint32_t unMode, std::uint32_t unCounter, const wchar_t *szName)
{
    return MakeFileName(szTarget, DumpFolderW(), unMode, unCounter, szName);
}

void WTDumpImage(const ConstPage &page, int nResolution, std::uint32_t unMode, std::uint32_t unCounter,
                 const char *szName)
{
    // Has to start empty, because the name builder leaves it untouched when nothing is to be
    // written.
    char szPath[WT_NAMESIZE] = "";
    if (*WTDebugFileName(szPath, unMode, unCounter, szName))
        SaveTiffFile(page, {nResolution, nResolution}, szPath);
}

void WTDumpImageW(const ConstPage &page, int nResolution, std::uint32_t unMode, std::uint32_t unCounter,
                  const wchar_t *szName)
{
    wchar_t szPath[WT_NAMESIZE] = L"";
    if (*WTDebugFileNameW(szPath, unMode, unCounter, szName))
        SaveTiffFileW(page, {nResolution, nResolution}, szPath);
}

int WTDumpGrayMap(const ConstPage &map, std::uint8_t **ppBuffer, int nResolution, const char *szName)
{
    const std::uint64_t unPixels = std::uint64_t(map.nWidth) * std::uint64_t(map.nHeight);
    // The pool takes sizes of 32 bits, so the product is formed in 64 and checked before the cast.
    if (unPixels > UINT32_MAX)
        return WT_LOWMEMORY;
    auto *pCopy = static_cast<std::uint8_t *>(PoolAlloc(1, *ppBuffer, std::uint32_t(unPixels), 0, OWNER_FLRmain));
    if (!pCopy)
        return WT_LOWMEMORY;
    *ppBuffer = pCopy;
    const Page copy = PackedView(pCopy, map.nWidth, map.nHeight);
    for (int y = 0; y < map.nHeight; ++y)
        std::transform(map.Row(y), map.Row(y) + map.nWidth, copy.Row(y),
                       [](int n) { return std::uint8_t(n == 64 ? 255 : n / 2); });
    WTDumpImage(copy, nResolution, WT_NAMECOUNTED, 0, szName);
    return WT_SUCCESS;
}

int WTDumpProfileChartW(std::uint32_t unEnable, int nPool, std::uint32_t unWidth, std::uint32_t unHeight,
                        std::uint32_t unSizeFlags, std::uint32_t unXStep, std::uint32_t unYStep,
                        std::uint32_t unGridFlags, std::uint8_t byGrid, const std::int32_t *pProfile,
                        std::int32_t nCount, std::int32_t nFirst, std::int32_t nLast, std::uint32_t unIndexFlags,
                        std::int32_t nLow, std::int32_t nHigh, std::uint8_t byValueFlags, const wchar_t *szName)
{
    if (unEnable == 0)
        return WT_SWITCHEDOFF;
    Chart chart = {nullptr, unWidth, unHeight};
    if (unSizeFlags & WT_CHARTFIXEDX)
        chart.llWidth = 1001;
    else if (unSizeFlags & WT_CHARTFITTEDX)
        chart.llWidth = nCount;
    if (unSizeFlags & WT_CHARTFIXEDY)
        chart.llHeight = 1001;
    else if (unSizeFlags & WT_CHARTFITTEDY)
        chart.llHeight = nCount > 0 ? *std::max_element(pProfile, pProfile + nCount) : 0;
    // Whole ranges follow from the final size of the chart, which is why the size is settled
    // above.
    if (unIndexFlags & (WT_CHARTFIXEDX | WT_CHARTFITTEDX)) {
        nFirst = 0;
        nLast = std::int32_t(chart.llWidth - 1);
    }
    if (byValueFlags & (WT_CHARTFIXEDY | WT_CHARTFITTEDY)) {
        nLow = 0;
        nHigh = std::int32_t(chart.llHeight - 1);
    }
    const std::int64_t llIndices = std::int64_t(nLast) - nFirst + 1, llValues = std::int64_t(nHigh) - nLow + 1;
    if (chart.llWidth < 1 || chart.llHeight < 1 || llValues == 0)
        return WT_BADVALUE;

    // A larger chart leaves the pointer null and so ends like a failed allocation.
    if (chart.llWidth * chart.llHeight <= INT32_MAX)
        chart.pPixels = static_cast<std::uint8_t *>(
            PoolAlloc(nPool, nullptr, std::uint32_t(chart.llWidth * chart.llHeight), 0, OWNER_WTDumpProfileChartW));
    if (!chart.pPixels)
        return WT_LOWMEMORY;
    std::memset(chart.pPixels, 255, std::size_t(chart.llWidth * chart.llHeight));
    DrawGrid(chart, GridStep(chart.llWidth, unXStep, unGridFlags & WT_CHARTFIXEDX, unGridFlags & WT_CHARTFITTEDX),
             GridStep(chart.llHeight, unYStep, unGridFlags & WT_CHARTFIXEDY, unGridFlags & WT_CHARTFITTEDY), byGrid);
    for (std::int64_t x = 0; x < chart.llWidth; ++x) {
        // Spreads the indices over the columns, rounded to the nearest: with 200 columns for
        // indices 0 to 99, column 3 shows (100 + 300) / 200 = 2.
        const std::int64_t llIndex = nFirst + (chart.llWidth / 2 + x * llIndices) / chart.llWidth;
        if (llIndex < 0 || llIndex >= nCount)
            continue;
        // Scales the value to rows: with values 0 to 99 on 50 rows, 40 gives a bar of 20. Values
        // below nLow come out negative and draw nothing; bars too high are cut at the top.
        const std::int64_t llBar = (pProfile[llIndex] - std::int64_t(nLow)) * chart.llHeight / llValues;
        for (std::int64_t y = 0; y < std::min(llBar, chart.llHeight); ++y)
            chart.Row(y)[x] = 0;
    }
    WTDumpImageW(PackedView(chart.pPixels, int(chart.llWidth), int(chart.llHeight)), 100, WT_NAMECOUNTED, 0, szName);
    // A failure to write goes unreported: the result is that of freeing the block.
    return PoolFreeBlock(nPool, chart.pPixels);
}

int WTDebugIntervalElapsed()
{
    const std::uint32_t unNow = platform::TickCount();
    // The exchange reads the old time and stores the new one in one step, so no two threads
    // measure from the same call. Unsigned subtraction survives the wrap of the counter: from
    // 4294967000 to 5000 is 5296.
    return unNow - unLastCall.exchange(unNow) > 5000 ? 1 : 0;
}
