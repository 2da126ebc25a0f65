// What the steps of the hole search hand to each other. They work on a copy of the page at 200 dpi, and sizes and
// places are in its pixels unless said otherwise.
#pragma once

#include "image/Page.h"
#include "image/Rgb.h"

#include <algorithm>

namespace holes
{
constexpr int WORK_DPI = 200;
constexpr int BAND = 150; // a hole is found only if all of it lies within this distance of an edge

// The last column and the last row belong to it.
struct Box {
    int left, top, right, bottom;

    int Width() const { return right - left + 1; }
    int Height() const { return bottom - top + 1; }
    int CenterX() const { return (left + right) >> 1; }
    int CenterY() const { return (top + bottom) >> 1; }
    bool SidesWithin(int nLeast, int nMost) const
    {
        return std::min(Width(), Height()) >= nLeast && std::max(Width(), Height()) <= nMost;
    }
    Box Grown(int n) const { return {left - n, top - n, right + n, bottom + n}; }
    Box Within(const Box &other) const
    {
        return {std::max(left, other.left), std::max(top, other.top), std::min(right, other.right),
                std::min(bottom, other.bottom)};
    }
    // With x and y exchanged, or as it is: a step is written for one direction and serves both.
    Box TransposedIf(bool bTransposed) const { return bTransposed ? Box{top, left, bottom, right} : *this; }
    bool operator==(const Box &) const = default;
};

inline Box BoxOf(const ConstPage &page)
{
    return {0, 0, page.nWidth - 1, page.nHeight - 1};
}

inline bool AreClose(int nFirst, int nSecond, int nLimit)
{
    return std::abs(nFirst - nSecond) < nLimit;
}

// Holes of one punch have about the same size.
inline bool AreOfOneSize(const Box &a, const Box &b)
{
    return AreClose(a.Width(), b.Width(), 20) && AreClose(a.Height(), b.Height(), 20);
}

// Holes stand in line when the distances of their centres from the edge differ by less than this.
constexpr int IN_LINE = 25;

// Scores, weights and shares are in 1/1024.
constexpr int WHOLE = 1024;
constexpr int NO_SCORE = -1;

struct PHRHoleBox {
    Box box = {};
    int nScore = NO_SCORE;

    Box Bounds() const { return box; }
};

// A hole that was punched twice: two circles of one diameter.
struct PHRDoubleHoleBox {
    Box first = {}, second = {};
    int nScore = NO_SCORE;

    Box Bounds() const
    {
        return {std::min(first.left, second.left), std::min(first.top, second.top), std::max(first.right, second.right),
                std::max(first.bottom, second.bottom)};
    }
};

// How long a list may get is part of the results, so these do not grow. Nothing is added to a full one.
template <class T, int ROOM = PHR_MAX_HOLES> class BoundedList
{
  public:
    int Count() const { return m_nCount; }
    int Room() const { return ROOM - m_nCount; }
    bool IsFull() const { return m_nCount == ROOM; }
    T &operator[](int i) { return m_aItems[i]; }
    const T &operator[](int i) const { return m_aItems[i]; }
    T *begin() { return m_aItems; }
    T *end() { return m_aItems + m_nCount; }
    const T *begin() const { return m_aItems; }
    const T *end() const { return m_aItems + m_nCount; }

    void Add(const T &item) { Insert(m_nCount, item); }
    void Insert(int i, const T &item)
    {
        if (IsFull())
            return;
        std::copy_backward(begin() + i, end(), end() + 1);
        m_aItems[i] = item;
        ++m_nCount;
    }
    void ReplaceByLast(int i) { m_aItems[i] = m_aItems[--m_nCount]; }
    void Shorten(int nCount) { m_nCount = nCount; }

  private:
    T m_aItems[ROOM];
    int m_nCount = 0;
};

using BoxRow = BoundedList<Box>;
using HoleList = BoundedList<PHRHoleBox>;

// Too large for a caller's stack: MakeBuffer<HoleLists>(1, ZERO_FILLED) gives empty ones.
struct HoleLists {
    HoleList squares, circles, ellipses;
    BoundedList<PHRDoubleHoleBox> doubles;
    BoundedList<PHRHoleBox, 4 * PHR_MAX_HOLES> irregular;
};

// The bits of the edge mask.
constexpr std::uint8_t PHR_MASK_EDGE = 1;
constexpr std::uint8_t PHR_MASK_HOLE = 2; // in the box of a hole that is listed
constexpr std::uint8_t PHR_MASK_ROW = 4;  // in a box of a row of holes

constexpr std::uint8_t MARKED = 255; // in the three maps

struct PHRInfo {
    Rgb backing;
    int BGGray;
    int SensitiveLevel; // 0 to 100

    PageBuffer gray = {}, edgeMask = {};
    // Made for a coloured backing only, and marked in the band only.
    PageBuffer backgroundMap = {}; // the colour of the backing
    PageBuffer colorMap = {};      // another strong colour; only of colour pages on a backing that is not dark
    PageBuffer extendedMap = {};   // the backing, grown up to the edges next to it; only for a mid-tone backing

    // On pure white or black the colour inside a hole is not looked at.
    bool IsColorBackground() const { return backing != Rgb{255, 255, 255} && backing != Rgb{0, 0, 0}; }
    bool IsDark() const { return BGGray <= DARK; }
    bool IsMidTone() const { return BGGray > DARK && BGGray < 180; }
    bool IsSensitive() const { return SensitiveLevel <= 40; } // smaller and rougher shapes count too
    int Right() const { return gray.nWidth - BAND; }
    int Bottom() const { return gray.nHeight - BAND; }

    static constexpr int DARK = 70;
};
} // namespace holes
