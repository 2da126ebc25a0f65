// What the searches for the four borders have in common, and the corners in which they meet.
#pragma once

#include "crop/borders/search/BorderSearch.h"

#include <optional>

namespace crop
{
// The marks on the last so many lines, the newest first.
class HitHistory
{
  public:
    explicit HitHistory(int nLines) : m_nLines(std::clamp(nLines, 1, int(m_hits.size()))) {}

    // Gives back the count that drops out.
    int Push(int nHits)
    {
        const int nOldest = m_hits[m_nLines - 1];
        std::copy_backward(m_hits.begin(), m_hits.begin() + m_nLines - 1, m_hits.begin() + m_nLines);
        m_hits[0] = nHits;
        return nOldest;
    }
    int SumOfNewest(int nLines) const
    {
        int nSum = 0;
        for (int i = 0; i < std::min(nLines, m_nLines); ++i)
            nSum += m_hits[i];
        return nSum;
    }
    int operator[](int nLinesBack) const { return m_hits[nLinesBack]; }
    int Lines() const { return m_nLines; }
    void Clear() { m_hits = {}; }

  private:
    std::array<int, 64> m_hits = {};
    int m_nLines;
};

// The least samples from one border of a document to the opposite one.
inline int ShortestSide(const CDCInfo &info)
{
    return tr(CDC_LEAST_SIDE * float(info.SampleResolution));
}

inline bool AreTooClose(const CDCInfo &info, CDCBorder first, CDCBorder second)
{
    const std::int64_t dx = info.nBorderPos[first].x - info.nBorderPos[second].x;
    const std::int64_t dy = info.nBorderPos[first].y - info.nBorderPos[second].y;
    return dx * dx + dy * dy <= ShortestSide(info) * ShortestSide(info);
}

// The middle of that border of the first guess.
SamplePoint GuessedPoint(const CDCInfo &info, CDCBorder border);

// Finds the corners of a top or bottom border. The caller reports each column from left to right as marked or unmarked;
// left and right become the outer ends of the runs of more than nCornerCount marked columns.
class CornerRuns
{
  public:
    explicit CornerRuns(int nCornerCount) : m_nCornerCount(nCornerCount) {}

    void Marked(SamplePoint mark, bool bCanBeRightCorner = true)
    {
        if (m_nRun++ == 0)
            m_first = mark;
        if (m_nRun <= m_nCornerCount)
            return;
        if (!left)
            left = m_first;
        if (bCanBeRightCorner)
            right = mark;
    }
    void Unmarked(SamplePoint onLine)
    {
        if (m_nRun > m_nCornerCount)
            right = onLine;
        m_nRun = 0;
    }

    std::optional<SamplePoint> left, right;

  private:
    int m_nCornerCount, m_nRun = 0;
    SamplePoint m_first;
};

// Moves the left and right borders out to the corners of the top or bottom one, where these lie further out.
void MoveSidesToCorners(BorderSearch &search, CDCBorder end, const CornerRuns &runs, const EndLimits &limits);
} // namespace crop
