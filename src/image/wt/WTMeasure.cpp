/*
 * Shears a box of an image by an angle, counts pixels into profiles along sheared lines, and finds
 * the end of a segment at an angle. For steep angles the rows are shifted sideways, for the others
 * the columns vertically. WTShearSpread tells how much room the shifts add and WTShearShifts fills
 * them in, so storage is reserved before the shifts are written, and those are written before
 * pixels are copied or counted.
 */
#include "image/wt/WTMeasure.h"

#include "base/Buffer.h"
#include "image/wt/WTShear.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

namespace
{
WTPixels PixelsIn(const WTImage &image, const WTBox &box)
{
    // Both edges belong to the box: 10 to 19 is 10 pixels wide. Reversed edges give a size of 0.
    // The box is not clipped, so it has to lie inside the image.
    return {image.Row(box.iTop) + box.iLeft, image.iBytesPerLine, std::max(box.iRight - box.iLeft + 1, 0),
            std::max(box.iBottom - box.iTop + 1, 0)};
}

// The slope is taken to four decimals, so that all segments of one angle have the same slope in pixels.
int AlongSlope(int nSteps, double dSlope)
{
    // Whole part and decimals are both cut towards zero: 300 steps at 0.33339 use 3333 and give
    // 999900 / 10000 = 99.
    const auto llWhole = std::int64_t(dSlope);
    const auto llDecimals = std::int64_t((dSlope - double(llWhole)) * 10000);
    return int(llWhole * nSteps + llDecimals * nSteps / 10000);
}

bool HasStorageMode(const WTArray &array)
{
    return array.iAllocMode == WT_POOLBLOCK || array.iAllocMode == WT_PLAINBLOCK;
}

// An array of nCount zeros, with zeros in the rest of its storage.
int MakeZeros(int nPool, WTArray *pArray, int nCount)
{
    const int nResult = WTArrayReserve(nPool, pArray, std::int64_t(nCount) * std::int64_t(sizeof(std::int32_t)), 0);
    if (nResult != WT_SUCCESS)
        return nResult;
    // Clears the full capacity, in bytes, not just nCount elements: WTProjectObjectAtAngle later
    // declares all of it to be elements.
    std::fill_n(pArray->cpBuf, pArray->iCapacity, std::uint8_t(0));
    pArray->iDataNumber = nCount;
    return WT_SUCCESS;
}

// An empty profile of nBins, more where the shear needs them, and the shifts of the lines that are counted into it.
int MakeProfile(int nAngle, int nLines, int nBins, WTArray *pProfile, WTArray *pShifts)
{
    constexpr int POOL = 1;
    // A shifted line can end up to the spread beyond the last bin, hence the extra ones.
    int nResult = MakeZeros(POOL, pProfile, nBins + WTShearSpread(nAngle, nLines));
    if (nResult == WT_SUCCESS)
        nResult = MakeZeros(POOL, pShifts, nLines);
    if (nResult == WT_SUCCESS)
        WTShearShifts(nAngle, nLines, pShifts->Data<std::int32_t>());
    return nResult;
}

// Room for an image of that size, filled with one value.
int MakeImage(int nPool, WTImageBuffer *pOut, int nWidth, int nHeight, std::uint8_t byFill)
{
    const std::int64_t llBytes = std::int64_t(nWidth) * nHeight;
    const int nResult = WTArrayReserve(nPool, &pOut->pixels, llBytes, 0);
    if (nResult != WT_SUCCESS)
        return nResult;
    pOut->pixels.iDataNumber = int(llBytes);
    // Points into the array's storage, so it is set only after the reserve.
    pOut->pPixels = pOut->pixels.cpBuf;
    pOut->iWidth = pOut->iBytesPerLine = nWidth;
    pOut->iHeight = nHeight;
    pOut->byBitsPerPixel = 8;
    std::fill_n(pOut->pPixels, llBytes, byFill);
    return WT_SUCCESS;
}

void CopySheared(const WTPixels &from, bool bSteep, const std::int32_t *pShifts, const WTImage &to)
{
    // Whole rows move here. Pixels of the target that no row or stretch covers keep the fill
    // value.
    if (bSteep) {
        for (int y = 0; y < from.nHeight; ++y)
            std::copy_n(from.Row(y), from.nWidth, to.Row(y) + pShifts[y]);
        return;
    }
    // Neighbouring columns are copied together with the shift of the first, so a stretch may only
    // hold columns of equal shift.
    WTForStretches(from.nWidth, from.nHeight, pShifts, [&](int yFrom, int yEnd, int x, int nPixels) {
        for (int y = yFrom; y < yEnd; ++y)
            std::copy_n(from.Row(y) + x, nPixels, to.Row(y + pShifts[x]) + x);
    });
}
} // namespace

int WTPointAlongAngle(const WTPoint *pStart, WTPoint *pEnd, int nAngle, int nResolution)
{
    if (!pStart || !pEnd)
        return WT_PARAERROR;
    const double dAngle = nAngle * WT_RADIANS;
    // At a resolution of 300 this is 48000 / 254 = 188 pixels.
    const int nLength = int(std::int64_t(nResolution) * 160 / 254);
    int x = int(std::cos(dAngle) * nLength + 0.5), y = int(std::sin(dAngle) * nLength + 0.5);
    const double dTangent = std::tan(nAngle % 180000 * WT_RADIANS);
    // The division by the tangent happens only where y is the longer way, so the tangent is not
    // near zero there.
    if (std::abs(x) < std::abs(y)) // the longer way is the exact one
        x = AlongSlope(y, 1.0 / dTangent);
    else
        y = AlongSlope(x, dTangent);
    *pEnd = {pStart->x + x, pStart->y + y};
    return WT_SUCCESS;
}

int WTProjectObjectAtAngle(int nPool, const WTImage *pImage, const WTBox *pBox, int nAngle, WTImageBuffer *pOut,
                           WTArray *pShifts, std::uint8_t byFill)
{
    if (!pOut)
        return WT_PARAERROR;
    if (pImage->byBitsPerPixel != 8 && pImage->byBitsPerPixel != 24)
        return WT_NOTSUPPORT;
    // Tested before anything is written: a refused call leaves both outputs as they were.
    if (!HasStorageMode(pOut->pixels) || (pShifts && !HasStorageMode(*pShifts)))
        return WT_PARAERROR;

    const WTPixels box = PixelsIn(*pImage, *pBox);
    const bool bSteep = WTIsSteep(nAngle);
    // The lines that are shifted as a whole: rows for a steep angle, columns otherwise.
    const int nLines = bSteep ? box.nHeight : box.nWidth;
    const int nSpread = WTShearSpread(nAngle, nLines);
    Buffer<std::int32_t> ownShifts;
    if (pShifts) {
        const int nResult = MakeZeros(nPool, pShifts, nLines);
        if (nResult != WT_SUCCESS)
            return nResult;
        // Counts the whole capacity, not nLines: 4096 bytes make 1024 elements, and those past the
        // last line are zeros.
        pShifts->iDataNumber = pShifts->iCapacity / int(sizeof(std::int32_t));
    } else {
        // At least one element, so that an empty box does not ask for an empty block.
        ownShifts = MakeBuffer<std::int32_t>(std::uint64_t(std::max(nLines, 1)));
        if (!ownShifts)
            return WT_LOWMEMORY;
    }
    // The image grows only in the direction of the shift: with a spread of 5, a box of 100 by 40
    // becomes 105 by 40 if steep, else 100 by 45.
    const int nResult =
        MakeImage(nPool, pOut, box.nWidth + (bSteep ? nSpread : 0), box.nHeight + (bSteep ? 0 : nSpread), byFill);
    if (nResult != WT_SUCCESS)
        return nResult;
    pOut->wXRes = pImage->wXRes;
    pOut->wYRes = pImage->wYRes;
    std::int32_t *const pLineShifts = pShifts ? pShifts->Data<std::int32_t>() : ownShifts.get();
    WTShearShifts(nAngle, nLines, pLineShifts);
    CopySheared(box, bSteep, pLineShifts, *pOut);
    return WT_SUCCESS;
}

int WTMeasureObjectAtAngle(const WTImage *pImage, const WTBox *pBox, int nAngle, std::uint8_t byMask,
                           WTArray *pProfileA, WTArray *pShiftsA, WTArray *pProfileB, WTArray *pShiftsB,
                           std::uint32_t unWhich)
{
    const WTPixels box = PixelsIn(*pImage, *pBox);
    const int nAcross = WTFoldAngle(nAngle) + 90000;
    // The given angle takes the place that suits it and the one across it the other. Profile A
    // therefore always belongs to the steep angle, whichever of the two was asked for.
    const int nSteepAngle = WTIsSteep(nAngle) ? nAngle : nAcross, nFlatAngle = WTIsSteep(nAngle) ? nAcross : nAngle;
    const auto isCounted = [=](std::uint8_t byPixel) { return (byPixel & byMask) != 0; };

    int nResult = WT_SUCCESS;
    // The two flags are independent. Arrays of a profile that is not selected are not touched and
    // may be null.
    if (unWhich & WT_STEEPPROFILE) {
        nResult = MakeProfile(nSteepAngle, box.nHeight, box.nWidth, pProfileA, pShiftsA);
        if (nResult != WT_SUCCESS)
            return nResult;
        WTCountSteep(box, pShiftsA->Data<std::int32_t>(), pProfileA->Data<std::int32_t>(), isCounted);
    }
    if (unWhich & WT_FLATPROFILE) {
        // Lines and bins change places against the steep case: every column has a shift and the
        // bins run down the height. If this fails, profile A is already filled.
        nResult = MakeProfile(nFlatAngle, box.nWidth, box.nHeight, pProfileB, pShiftsB);
        if (nResult != WT_SUCCESS)
            return nResult;
        WTCountFlat(box, pShiftsB->Data<std::int32_t>(), pProfileB->Data<std::int32_t>(), isCounted);
    }
    return WT_SUCCESS;
}
