// A pixel is content when it differs from the backing, which is measured in the top twentieth of an inch, or from the
// pixel a few rows below it. Content is counted for each column and row; the range reaches as far as these counts,
// averaged over a short window, come to about a third of an inch. So it lies up to a window outside the paper, and a
// page without backing at its top is cut to its print. The last rows of a strip have none below them, so the counts
// depend a little on where the strips end.
#include "jpeg/cut/RangeSearch.h"

#include "base/EngineLog.h"
#include "base/Outcome.h"
#include "base/Threads.h"
#include "platform/Vectors.h"

#include <cstdlib>
#include <numeric>
#include <optional>

namespace jpeg
{
namespace
{
constexpr int FROM_BACKING = 40, FROM_BELOW = 20; // the least differences of content
constexpr int SAME_BACKING = 24;                  // levels that differ by less
constexpr int EVEN_VARIANCE = 140;

int Dots(double dInches, int nDpi)
{
    return int(dInches * nDpi + 0.5);
}

// ---- Rows

// Green lies between the other two in every layout. The pointer is that of the first colour.
VECTOR_FORMS void LuminanceRow(const std::uint8_t *pColors, int nPixelBytes, std::uint8_t *pLevels, int nWidth)
{
    const auto level = [](const std::uint8_t *p) { return std::uint8_t((p[0] + 2 * p[1] + p[2]) >> 2); };
    if (nPixelBytes == 3) {
#pragma omp simd
        for (std::ptrdiff_t x = 0; x < nWidth; ++x)
            pLevels[x] = level(pColors + 3 * x);
    } else {
#pragma omp simd
        for (std::ptrdiff_t x = 0; x < nWidth; ++x)
            pLevels[x] = level(pColors + 4 * x);
    }
}

// Writes 1 for content and 0 for the rest, and gives their sum.
VECTOR_FORMS int MarkRow(const std::uint8_t *pRow, const std::uint8_t *pBelow, const std::int16_t *pReference,
                         std::uint8_t *pMarks, int nWidth)
{
    int nCount = 0;
#pragma omp simd reduction(+ : nCount)
    for (int x = 0; x < nWidth; ++x) {
        const auto fromBacking = std::int16_t(pRow[x] - pReference[x]), fromBelow = std::int16_t(pRow[x] - pBelow[x]);
        const bool bOffBacking = (fromBacking >= FROM_BACKING) | (fromBacking <= -FROM_BACKING);
        const bool bEdge = (fromBelow >= FROM_BELOW) | (fromBelow <= -FROM_BELOW);
        pMarks[x] = (bOffBacking & (pReference[x] != Profiles::NO_REFERENCE)) | bEdge;
        nCount += pMarks[x];
    }
    return nCount;
}

VECTOR_FORMS void AddRow(const std::uint8_t *pMarks, std::int32_t *pCounts, int nWidth)
{
#pragma omp simd
    for (int x = 0; x < nWidth; ++x)
        pCounts[x] += pMarks[x];
}

// ---- The backing

// The mean of columns that are all alike.
std::optional<int> EvenLevel(std::span<const std::int16_t> means)
{
    const std::int64_t llCount = std::ssize(means);
    const std::int64_t llMean = std::accumulate(means.begin(), means.end(), llCount / 2) / llCount;
    std::int64_t llSquares = llCount / 2;
    for (const int nMean : means)
        llSquares += (nMean - llMean) * (nMean - llMean);
    return llSquares / llCount < EVEN_VARIANCE ? std::optional(int(llMean)) : std::nullopt;
}

// From the two regions between the edges and the centre, where the feeder shows neither guides nor rollers.
std::optional<int> BackingLevel(std::span<const std::int16_t> means, int nXResolution)
{
    const int nEdge = Dots(0.8, nXResolution), nHalfCentre = Dots(0.6, nXResolution);
    const int nWidth = int(means.size()), nMiddle = nWidth / 2;
    if (nWidth <= (2 * nEdge + nHalfCentre) * 2)
        return {};
    const std::optional<int> left = EvenLevel(means.first(nMiddle - nHalfCentre).subspan(nEdge));
    const std::optional<int> right = EvenLevel(means.first(nWidth - nEdge).subspan(nMiddle + nHalfCentre));
    if (left && right && std::abs(*left - *right) < SAME_BACKING)
        return (*left + *right) >> 1;
    return left ? left : right;
}

void MeasureBacking(const ConstPage &levels, Profiles &profiles)
{
    const int nRows = std::min(levels.nHeight, Dots(0.05, profiles.resolution.nY));
    if (nRows < 1)
        return;
    for (int x = 0; x < levels.nWidth; ++x) {
        int nSum = nRows / 2;
        for (int y = 0; y < nRows; ++y)
            nSum += levels.Row(y)[x];
        profiles.reference[x] = std::int16_t(nSum / nRows);
    }
    if (const std::optional<int> level = BackingLevel(profiles.reference, profiles.resolution.nX))
        for (std::int16_t &mean : profiles.reference)
            if (std::abs(mean - *level) >= SAME_BACKING)
                mean = Profiles::NO_REFERENCE;
}

void CountContent(const ConstPage &levels, int nPosY, const Page &marks, Profiles &profiles)
{
    ForRows(levels.nHeight, [&](int y) {
        const int yBelow = y + profiles.nHalfWindow < levels.nHeight ? y + profiles.nHalfWindow : y;
        profiles.rows[nPosY + y] +=
            MarkRow(levels.Row(y), levels.Row(yBelow), profiles.reference.begin(), marks.Row(y), levels.nWidth);
    });
    for (int y = 0; y < marks.nHeight; ++y)
        AddRow(marks.Row(y), profiles.columns.begin(), marks.nWidth);
}
} // namespace

int PrepareProfiles(Profiles &profiles, int nWidth, int nHeight, Resolution resolution)
{
    if (std::min({nWidth, nHeight, resolution.nX, resolution.nY}) < 1)
        return MSG_BADPARAMETER;
    profiles = {};
    profiles.resolution = resolution;
    profiles.nHalfWindow = resolution.nY <= 150 ? 1 : resolution.nY <= 400 ? 3 : 5;
    const bool bMade = profiles.columns.Resize(nWidth) && profiles.rows.Resize(nHeight) &&
                       profiles.reference.Resize(nWidth, Profiles::NO_REFERENCE);
    return bMade ? MSG_SUCCESS : MSG_LOWMEMORY;
}

int jpgPositionHistogram(const ConstPage &strip, int nPosY, Profiles &profiles)
{
    LogScope scope(LOG_INNER, LOG_HERE, MESSAGES);
    if (nPosY >= profiles.rows.Count() - profiles.nHalfWindow)
        return scope.Out(MSG_SUCCESS);
    if (!strip || strip.IsEmpty() || strip.Bits() < 8 || strip.nWidth != profiles.columns.Count() || nPosY < 0)
        return scope.Out(MSG_BADPARAMETER);
    const int nWidth = strip.nWidth, nRows = std::min(strip.nHeight, profiles.rows.Count() - nPosY);
    const PageBuffer marks = MakePageRetry(nWidth, nRows);
    const PageBuffer luminance = strip.IsColor() ? MakePageRetry(nWidth, nRows) : PageBuffer();
    if (!marks || (strip.IsColor() && !luminance))
        return scope.Out(MSG_LOWMEMORY);
    ConstPage levels = strip.Region(0, 0, nWidth, nRows);
    if (strip.IsColor()) {
        const int nFirst = LayoutOf(strip.format).nGreen - 1;
        ForRows(nRows,
                [&](int y) { LuminanceRow(strip.Row(y) + nFirst, strip.PixelBytes(), luminance.Row(y), nWidth); });
        levels = luminance;
    }
    if (nPosY == 0)
        MeasureBacking(levels, profiles);
    CountContent(levels, nPosY, marks, profiles);
    return scope.Out(MSG_SUCCESS);
}

Span jpgGetPosition(std::span<const std::int32_t> profile, int nHalfWindow, int nThreshold, int nLeastSpan)
{
    LogScope scope(LOG_INNER, LOG_HERE, MESSAGES);
    const int nCount = int(profile.size());
    const auto reaches = [&](int i) {
        return std::accumulate(profile.begin() + std::max(i - nHalfWindow, 0),
                               profile.begin() + std::min(i + nHalfWindow + 1, nCount), std::int64_t(0)) >= nThreshold;
    };
    Span span = {0, nCount};
    while (span.nPos1 < nCount && !reaches(span.nPos1))
        ++span.nPos1;
    while (span.nPos2 > span.nPos1 && !reaches(span.nPos2 - 1))
        --span.nPos2;
    if (span.nPos2 - span.nPos1 < nLeastSpan)
        span = {0, nCount};
    QM_LOG(LOG_INNER, "nPos1=%d, nPos2=%d\n", span.nPos1, span.nPos2);
    scope.Out(MSG_SUCCESS);
    return span;
}

OutputRange RangeOf(const Profiles &profiles)
{
    const auto spanOf = [&](std::span<const std::int32_t> profile, int nDpi) {
        return jpgGetPosition(profile, profiles.nHalfWindow, Dots(0.8 * profiles.nHalfWindow, nDpi), nDpi);
    };
    return {spanOf(profiles.columns, profiles.resolution.nX), spanOf(profiles.rows, profiles.resolution.nY)};
}
} // namespace jpeg
