// What all files of the crop engine share: its messages, its rounding, and a page given as a table of rows.
#pragma once

#include "base/EngineLog.h"
#include "image/Page.h"
#include "image/Rgb.h"

#include <algorithm>
#include <cstdint>

namespace crop
{
// The crop engine's own messages, in addition to the MSG_ codes that all engines have. A message of 1 or more is no
// failure.
constexpr int CDC_TOOSMALL = MSG_NOTHINGFOUND; // the document is too small, or there is nothing to do
constexpr int CDC_NOEDGE = 102;
constexpr int CDC_NOBACKGROUND = 103;
constexpr int CDC_NOTFITTING = 106; // the page is not of the fixed size
constexpr int CDC_WRONGORDER = -6;  // calls in the wrong order
constexpr int CDC_WRONGSIZE = -7;
constexpr int CDC_NOOUTPUT = -102;

// What a message means to the library's caller.
Outcome OutcomeOfCrop(int nMessage);

constexpr int CDC_SAMPLE_RESOLUTION = 100; // all analysis works on samples of so many dots per inch
constexpr int CDC_EDGE_FRAME = 16;         // cells round the edge and region planes, which may be read without a test
constexpr int CDC_LARGEST_SIDE = 65535;    // pixels

constexpr Resolution CDC_SAMPLE_DPI = {CDC_SAMPLE_RESOLUTION, CDC_SAMPLE_RESOLUTION};

constexpr float CDC_LEAST_SIDE = 0.8f;                         // inches of a page, and of a document on it
constexpr double CDC_CARD_LONG = 3.37, CDC_CARD_SHORT = 2.125; // inches of an identity card

constexpr double CDC_RADIANS = 0.01745329; // of a degree. Every result depends on these very digits.

// Truncates towards zero. Only nonsense settings give values beyond 2^28; these are clamped, so that a few of them can
// still be added in an int.
template <class Real> constexpr int tr(Real value)
{
    constexpr int LIMIT = 1 << 28;
    return value >= LIMIT ? LIMIT : value > -LIMIT ? int(value) : -LIMIT;
}

// The engine's rounding: adds 0.5 and truncates. That is the nearest integer for positive values only: -0.6 gives 0.
constexpr int rd(double dValue)
{
    return tr(dValue + 0.5);
}

// How many rows are as high as so many columns are wide.
constexpr int RowsAsHighAs(int nColumns, Resolution resolution)
{
    return int(std::int64_t(nColumns) * resolution.nY / resolution.nX);
}

constexpr Rgb RgbOfLevel(int nLevel)
{
    return {std::uint8_t(nLevel), std::uint8_t(nLevel), std::uint8_t(nLevel)};
}

// The level that a colour of padding or paint has on a gray page.
constexpr int cdcGrayOfFill(int nRed, int nGreen, int nBlue)
{
    return std::clamp(rd(0.299 * nRed + 0.587 * nGreen + 0.114 * nBlue), 0, 255);
}

// The gray level of a colour that was measured on the paper.
constexpr int cdcLevelOfPaper(int nRed, int nGreen, int nBlue)
{
    return (306 * nRed + 601 * nGreen + 117 * nBlue) >> 10;
}

// By how much more of a dark border is eroded at a level above 0, up to 1.38 at 10, and by how much less below, down to
// 0.66 at -10. Levels beyond these count as -10 and 10.
double cdcEdgeFillBGFactorScale(int nLevel);

// A debug image at CDC_SAMPLE_RESOLUTION.
void cdcSaveSamples(const ConstPage &samples, const char *szName);

// Each writes its line and gives the message back:  return cdcNoMemory(LOG_HERE, nBytes);
inline int cdcNoMemory(const LogPlace &place, std::uint64_t unBytes)
{
    QM_LOG_FROM(LOG_API, place, "Error!! - Memory allocated. AllocatedSize=%u\n", unsigned(unBytes));
    return MSG_LOWMEMORY;
}

inline int cdcWrongParameters(const LogPlace &place, int nMessage = MSG_BADPARAMETER)
{
    QM_LOG_FROM(LOG_API, place, "Error!! Wrong parameters.\n");
    return nMessage;
}

// A page whose rows may lie anywhere, as those of a scan in several bands do. A view. Of each row only its pixels may
// be read: RowBytes, never a stride.
struct SourceRows {
    const std::uint8_t *const *ppRows = nullptr;
    int nWidth = 0, nHeight = 0;
    Format format = Format::NONE; // gray or colour

    explicit operator bool() const { return ppRows != nullptr; }
    const std::uint8_t *Row(int y) const { return ppRows[y]; }
    int PixelBytes() const { return LayoutOf(format).nBits / 8; }
    int RowBytes() const { return nWidth * PixelBytes(); }
    bool IsColor() const { return PixelBytes() > 1; }
    bool IsEmpty() const { return !ppRows || nWidth <= 0 || nHeight <= 0; }
    SourceRows Rows(int nFirst, int nCount) const { return {ppRows + nFirst, nWidth, nCount, format}; }
};

// The same with a table of its own, for the time of a call.
struct RowTable : SourceRows {
    Buffer<const std::uint8_t *> table;
};

// False when there is no memory, and for no rows at all.
RowTable MakeRowTable(const ConstPage &page);
// A table of the rows of three parts, one below the other; each may be empty. Width and format are those of the middle
// part.
RowTable JoinRows(const ConstPage &above, const SourceRows &middle, const SourceRows &below = {});

// Pixels only. The page has the rows' size and format.
void CopyRows(const SourceRows &src, const Page &dst);
} // namespace crop
