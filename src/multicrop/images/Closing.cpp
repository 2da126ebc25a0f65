// Dilation and erosion of marks, which are 0 or 255. The erosion works along rows only, so a closing leaves the marks
// a little higher than they were.
#include "base/Threads.h"
#include "multicrop/images/Images.h"
#include "multicrop/Logs.h"
#include "platform/Vectors.h"

#include <cstring>

namespace multicrop
{
namespace
{
constexpr LogWording DILATION = Tagged("\n =>In MCDDilation <MCDDil> \n ", "\n <=Out MCDDilation <MCDDil> \n ");
constexpr LogWording EROSION = Tagged("\n =>In MCDErosion <MCDEro> \n ", "\n <=Out MCDErosion <MCDEro> \n ");

constexpr int RIM = 2;

VECTOR_FORMS void AddMarks(std::uint8_t *pDst, const std::uint8_t *pMarks, int nCount)
{
#pragma omp simd
    for (int x = 0; x < nCount; ++x)
        pDst[x] |= pMarks[x];
}

VECTOR_FORMS void KeepMarks(std::uint8_t *pDst, const std::uint8_t *pMarks, int nCount)
{
#pragma omp simd
    for (int x = 0; x < nCount; ++x)
        pDst[x] &= pMarks[x];
}

bool IsInnerRow(const ConstPage &page, int y)
{
    return y >= RIM && y < page.nHeight - RIM;
}

// Copies each row, and lets change(y, first inner pixel of the copy, number of inner pixels) work on it.
template <class Change>
void CopyAndChange(const LogWording &wording, const ConstPage &src, const Page &dst, Change change)
{
    const std::uint32_t unStart = Ticks();
    LogScope scope(LEVEL_STEP, LOG_HERE, wording);
    ForRows(src.nHeight, [&](int y) {
        std::memcpy(dst.Row(y), src.Row(y), src.nWidth);
        if (src.nWidth > 2 * RIM)
            change(y, dst.Row(y) + RIM, src.nWidth - 2 * RIM);
    });
    LogOutAndTime(scope, unStart);
}
} // namespace

void MCDDilation(const ConstPage &src, const Page &dst)
{
    CopyAndChange(DILATION, src, dst, [&](int y, std::uint8_t *pInner, int nInner) {
        for (const int yOther : {y - 1, y + 1})
            if (IsInnerRow(src, yOther))
                AddMarks(pInner, src.Row(yOther) + RIM, nInner);
        if (IsInnerRow(src, y)) {
            AddMarks(pInner - 1, src.Row(y) + RIM, nInner);
            AddMarks(pInner + 1, src.Row(y) + RIM, nInner);
        }
    });
}

// Each inner pixel and its right neighbour keep their marks only if both have one.
void MCDErosion(const ConstPage &src, const Page &dst)
{
    CopyAndChange(EROSION, src, dst, [&](int y, std::uint8_t *pInner, int nInner) {
        if (IsInnerRow(src, y)) {
            KeepMarks(pInner, src.Row(y) + RIM + 1, nInner);
            KeepMarks(pInner + 1, src.Row(y) + RIM, nInner);
        }
    });
}
} // namespace multicrop
