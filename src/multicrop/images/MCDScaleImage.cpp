// Reduces a gray image. Each new pixel is the mean of the two by two pixels at its place, whatever the ratio: that
// calms the noise of the backing and leaves the edges of the documents sharp.
#include "base/Threads.h"
#include "multicrop/images/Images.h"
#include "multicrop/Logs.h"
#include "platform/Vectors.h"

namespace multicrop
{
namespace
{
constexpr LogWording SCALE = Tagged("\n =>In MCDScaleImage <MCDScale> \n ", "\n <=Out MCDScaleImage <MCDScale> \n ");
constexpr LogWording SCALE_300 =
    Tagged("\n =>In MCDScaleImage_300dpi <MCDScale> \n ", "\n <=Out MCDScaleImage_300dpi <MCDScale> \n ");

constexpr int STEP_BITS = 16; // the fraction of a step through the source

std::int64_t StepOf(double dRatio)
{
    return std::int64_t(dRatio * (1 << STEP_BITS));
}

inline std::uint8_t MeanOfFour(const std::uint8_t *pUpper, const std::uint8_t *pLower, int xLeft, int xRight)
{
    return std::uint8_t((((pUpper[xLeft] + pUpper[xRight]) >> 1) + ((pLower[xLeft] + pLower[xRight]) >> 1)) >> 1);
}

// For the usual resolutions, whose step is a whole number of pixels.
template <int STEP>
VECTOR_FORMS void ScaleEvenly(const std::uint8_t *pUpper, const std::uint8_t *pLower, std::uint8_t *pOut, int nCount)
{
#pragma omp simd
    for (int x = 0; x < nCount; ++x)
        pOut[x] = MeanOfFour(pUpper, pLower, STEP * x, STEP * x + 1);
}

// The last row and column pair with the one before them, and the last pixel of all stays as it is.
void ScaleRow(const ConstPage &src, int sy, std::int64_t llStep, std::uint8_t *pOut, int nOutWidth)
{
    const int xLast = src.nWidth - 1;
    const bool bLastRow = sy >= src.nHeight - 1;
    const std::uint8_t *pLower = src.Row(bLastRow ? src.nHeight - 1 : sy + 1);
    const std::uint8_t *pUpper = bLastRow ? src.Row(std::max(src.nHeight - 2, 0)) : src.Row(sy);
    const int nInner =
        int(std::min<std::int64_t>(nOutWidth, ((std::int64_t(xLast) << STEP_BITS) + llStep - 1) / llStep));
    if (llStep == StepOf(2))
        ScaleEvenly<2>(pUpper, pLower, pOut, nInner);
    else if (llStep == StepOf(3))
        ScaleEvenly<3>(pUpper, pLower, pOut, nInner);
    else
        for (int x = 0; x < nInner; ++x) {
            const int sx = int(x * llStep >> STEP_BITS);
            pOut[x] = MeanOfFour(pUpper, pLower, sx, sx + 1);
        }
    std::fill(pOut + nInner, pOut + nOutWidth,
              bLastRow ? pLower[xLast] : MeanOfFour(pUpper, pLower, std::max(xLast - 1, 0), xLast));
}

void Scale(const ConstPage &src, const Page &dst, ExactPoint ratio)
{
    if (ratio == ExactPoint{1, 1})
        return CopyPixels(src, dst);
    const std::int64_t llStepX = StepOf(ratio.x), llStepY = StepOf(ratio.y);
    QM_LOG(STEP, " \n ratio_x: %d\n ratio_y: %d\n", int(llStepX), int(llStepY));
    ForRows(dst.nHeight, [&](int y) { ScaleRow(src, int(y * llStepY >> STEP_BITS), llStepX, dst.Row(y), dst.nWidth); });
}

void LogRatio(ExactPoint ratio)
{
    QM_LOG(STEP, " \n Ratio_X: %f\n Ratio_Y: %f\n", ratio.x, ratio.y);
}
} // namespace

PageBuffer MCDScaleImage(const ConstPage &gray, Resolution resolution, ExactPoint &ScaleRatio)
{
    const std::uint32_t unStart = Ticks();
    LogScope scope(LEVEL_STEP, LOG_HERE, SCALE);
    const auto RatioOf = [](int nDpi) { return nDpi <= TEST_DPI ? 1.0 : nDpi * (1.0 / TEST_DPI); };
    ScaleRatio = {RatioOf(resolution.nX), RatioOf(resolution.nY)};
    LogRatio(ScaleRatio);
    QM_LOG(STEP, " \n sizeof(int)=%d\n ", int(sizeof(int)));
    PageBuffer scaled =
        MakePage(Whole(std::ceil(gray.nWidth / ScaleRatio.x)), Whole(std::ceil(gray.nHeight / ScaleRatio.y)));
    QM_LOG(STEP, " \n *dstWidth: %d\n *dstHeight: %d\n", scaled.nWidth, scaled.nHeight);
    if (scaled)
        Scale(gray, scaled, ScaleRatio);
    LogRatio(ScaleRatio);
    LogOutAndTime(scope, unStart);
    return scaled;
}

void MCDScaleImage_300dpi(const ConstPage &gray, const Page &scaled, ExactPoint ratio)
{
    const std::uint32_t unStart = Ticks();
    LogScope scope(LEVEL_STEP, LOG_HERE, SCALE_300);
    LogRatio(ratio);
    Scale(gray, scaled, ratio);
    LogOutAndTime(scope, unStart);
}
} // namespace multicrop
