// Points, boxes and sides. A step that treats the four sides of a document alike is written once, in coordinates that
// run across the side (the row of a top side, the column of a left one) and along it.
#pragma once

#include "image/Page.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <span>

namespace multicrop
{
// The integer part. Values that no coordinate has are limited, so that sums of a few cannot overflow.
inline int Whole(double dValue)
{
    constexpr int LIMIT = 1 << 28;
    return dValue > -LIMIT ? (dValue < LIMIT ? int(dValue) : LIMIT) : -LIMIT;
}

inline double ExactPixels(int nResolution, double dMillimetres)
{
    return nResolution * dMillimetres / 25.4;
}

inline int Pixels(int nResolution, double dMillimetres)
{
    return Whole(ExactPixels(nResolution, dMillimetres));
}

// The rows in a length that one column takes: 1 where pixels are square. A record that claims more than four, or less
// than a quarter, is wrong, and does not count.
inline double RowsPerColumn(Resolution resolution)
{
    constexpr int MOST = 4;
    const auto [nX, nY] = resolution;
    return nX > MOST * nY || nY > MOST * nX ? 1 : double(nY) / nX;
}

inline double Degrees(double dRadians)
{
    return dRadians * 180 / std::numbers::pi;
}

enum Side { TOP, RIGHT, BOTTOM, LEFT };
constexpr Side SIDES[] = {TOP, RIGHT, BOTTOM, LEFT};

constexpr bool IsVertical(Side side)
{
    return side == LEFT || side == RIGHT;
}

// The side with the smaller coordinate.
constexpr bool IsStart(Side side)
{
    return side == TOP || side == LEFT;
}

constexpr int Inward(Side side)
{
    return IsStart(side) ? 1 : -1;
}

constexpr Side Opposite(Side side)
{
    return Side((side + 2) % 4);
}

// The neighbour at which the coordinate along the side begins.
constexpr Side StartOf(Side side)
{
    return IsVertical(side) ? TOP : LEFT;
}

constexpr Side EndOf(Side side)
{
    return Opposite(StartOf(side));
}

constexpr int DpiAcross(Resolution resolution, Side side)
{
    return IsVertical(side) ? resolution.nX : resolution.nY;
}

template <class T> struct Pair {
    T x = 0, y = 0;

    T &Across(Side side) { return IsVertical(side) ? x : y; }
    T Across(Side side) const { return IsVertical(side) ? x : y; }
    T Along(Side side) const { return IsVertical(side) ? y : x; }
    bool operator==(const Pair &) const = default;
};

using Point = Pair<int>;
using ExactPoint = Pair<double>;

constexpr Point PointAt(Side side, int nAcross, int nAlong)
{
    return IsVertical(side) ? Point{nAcross, nAlong} : Point{nAlong, nAcross};
}

template <class T> struct FourSides {
    T left = {}, top = {}, right = {}, bottom = {};

    T &operator[](Side side) { return side == TOP ? top : side == RIGHT ? right : side == BOTTOM ? bottom : left; }
    const T &operator[](Side side) const { return const_cast<FourSides &>(*this)[side]; }
    bool operator==(const FourSides &) const = default;
};

using Box = FourSides<int>;

// From one side to the opposite one: a box that includes both has one pixel more.
inline int Width(const Box &box)
{
    return std::abs(box.right - box.left);
}

inline int Height(const Box &box)
{
    return std::abs(box.bottom - box.top);
}

inline int LengthOf(const Box &box, Side side)
{
    return IsVertical(side) ? Height(box) : Width(box);
}

inline bool IsTurnedOver(const Box &box)
{
    return box.left > box.right || box.top > box.bottom;
}

inline Box Union(const Box &a, const Box &b)
{
    return {std::min(a.left, b.left), std::min(a.top, b.top), std::max(a.right, b.right), std::max(a.bottom, b.bottom)};
}

inline Box BoxRound(std::span<const Point> points)
{
    Box box = {points[0].x, points[0].y, points[0].x, points[0].y};
    for (const Point &point : points)
        box = Union(box, {point.x, point.y, point.x, point.y});
    return box;
}

// The outermost rows and columns.
inline Box BorderOf(const ConstPage &page)
{
    return {0, 0, page.nWidth - 1, page.nHeight - 1};
}

inline Box ClippedTo(const Box &box, const Box &limits)
{
    return {std::max(box.left, limits.left), std::max(box.top, limits.top), std::min(box.right, limits.right),
            std::min(box.bottom, limits.bottom)};
}

// A turn about the origin, clockwise as the page is seen. Coordinates are cut toward zero.
struct Turn {
    double dSin, dCos;

    explicit Turn(double dAngle) : dSin(std::sin(dAngle)), dCos(std::cos(dAngle)) {}
    Point operator()(Point p) const { return {Whole(p.x * dCos - p.y * dSin), Whole(p.x * dSin + p.y * dCos)}; }

    std::array<Point, 4> Corners(const Box &box) const
    {
        const Turn &turn = *this;
        return {turn({box.left, box.top}), turn({box.left, box.bottom}), turn({box.right, box.top}),
                turn({box.right, box.bottom})};
    }

    // Only the first and the last corner are turned, which will do for small angles.
    Box Diagonal(const Box &box) const
    {
        const Point first = (*this)({box.left, box.top}), last = (*this)({box.right, box.bottom});
        return {first.x, first.y, last.x, last.y};
    }
};

// Coordinates from nFirst on in steps of nStep, 1 or -1, up to but without nEnd.
struct Walk {
    int nFirst, nEnd, nStep = 1;

    bool Holds(int n) const { return (nEnd - n) * nStep > 0; }
};

// A gray image as one of its sides sees it.
class SideView
{
  public:
    SideView(const ConstPage &gray, Side side)
        : nDepth(IsVertical(side) ? gray.nWidth : gray.nHeight), nLength(IsVertical(side) ? gray.nHeight : gray.nWidth),
          m_gray(gray), m_side(side), m_nStepAcross(IsVertical(side) ? 1 : gray.nBytesPerLine),
          m_nStepAlong(IsVertical(side) ? gray.nBytesPerLine : 1)
    {
    }

    const int nDepth, nLength; // of the image, across the side and along it

    // Any position may be asked for: some probes reach a few pixels beyond the image.
    int operator()(int nAcross, int nAlong) const
    {
        if (unsigned(nAcross) < unsigned(nDepth) && unsigned(nAlong) < unsigned(nLength)) [[likely]]
            return m_gray.pPixels[nAcross * m_nStepAcross + nAlong * m_nStepAlong];
        return Outside(PointAt(m_side, nAcross, nAlong));
    }

    // The coordinate of the line that lies so many lines inside the border.
    int Line(int nInside) const { return IsStart(m_side) ? nInside : nDepth - 1 - nInside; }

    // Of nLines lines from nFirstLine upward, between two positions along them. 0 where that holds no pixel.
    int Mean(int nFirstLine, int nLines, int nFrom, int nEnd) const;

  private:
    int Outside(Point point) const;

    ConstPage m_gray;
    Side m_side;
    std::ptrdiff_t m_nStepAcross, m_nStepAlong;
};

// The gray levels of the backing, both ends included.
struct Band {
    int nLower = 0, nUpper = 0;

    bool Lacks(int nLevel) const { return nLevel < nLower || nLevel > nUpper; }
};
} // namespace multicrop
