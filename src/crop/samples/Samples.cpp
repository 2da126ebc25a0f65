// A sample is the mean of the 2 x 2 source pixels at its position, however many pixels it covers. At high resolutions a
// line thinner than a sample can therefore be missed.
#include "crop/samples/Samples.h"

#include "base/Threads.h"
#include "crop/samples/Pixels.h"
#include "crop/samples/SampleRows.h"

namespace crop
{
namespace
{

// From sample to source positions: in whole pixels where both factors allow it, else with 12 bits of fraction.
class Steps
{
  public:
    // At 300 dpi the scale is 3 and sample 10 begins at pixel 30. At 150 dpi it is 1.5, held as
    // 6144: sample 3 begins at 18432 >> 12 = 4.
    explicit Steps(SampleScale scale)
        : m_nShift(IsWhole(scale.fX) && IsWhole(scale.fY) ? 0 : 12), m_llX(tr(float(1 << m_nShift) * scale.fX)),
          m_llY(tr(float(1 << m_nShift) * scale.fY))
    {
    }

    // The product is formed in 64 bits, so the 12 bits of fraction do not make it overflow.
    int Column(int x) const { return tr(x * m_llX >> m_nShift); }
    int Row(int y) const { return tr(y * m_llY >> m_nShift); }

  private:
    // Hundredths decide: 2.25 gives 225 and needs the fraction, 2.001 gives 200 and counts as 2.
    static bool IsWhole(float fFactor) { return tr(fFactor * 100) % 100 == 0; }

    int m_nShift;
    std::int64_t m_llX, m_llY;
};

// The source column that is read for the first (0) or second (1) pixel of a sample.
int ColumnOf(const Sampling &sampling, const Steps &steps, int x, int nPixel, int nWidth)
{
    // Limited before the map is looked up, which has one entry for each source column. At the
    // right edge both pixels become the same column.
    const int nColumn = std::min(steps.Column(x) + nPixel, nWidth - 1);
    return sampling.pColumnMap ? sampling.pColumnMap[nColumn] : nColumn;
}

// Works out the byte offsets of the samples once, since they are the same for every row, then
// makes each sample row from two source rows. rowAt hides whether the source is one page or two.
template <class RowAt>
int Resize(RowAt rowAt, int nWidth, int nHeight, Format format, const Sampling &sampling, const Page &luminance,
           const Page &chroma)
{
    if (luminance.IsEmpty() || nWidth < 1 || nHeight < 1)
        return cdcWrongParameters(LOG_HERE);
    const int nSamples = luminance.nWidth;
    // The offsets of all first pixels, then those of all second ones. The sampler only points into
    // this buffer, which must outlast it.
    const Buffer<int> offsets = MakeBufferRetry<int>(2 * std::uint64_t(nSamples));
    if (!offsets)
        return cdcNoMemory(LOG_HERE, 2 * sizeof(int) * nSamples);

    const Steps steps(sampling.scale);
    const int nPixelBytes = PixelReader(format).nBytes;
    for (int x = 0; x < nSamples; ++x) {
        offsets[x] = nPixelBytes * ColumnOf(sampling, steps, x, 0, nWidth);
        // With a single column both offsets are equal and each pixel counts twice: 100 above 120
        // gives (100 + 100 + 120 + 120) >> 2 = 110.
        offsets[nSamples + x] = nPixelBytes * ColumnOf(sampling, steps, x, sampling.bSingleColumn ? 0 : 1, nWidth);
    }
    const RowSampler sampler({offsets.get(), offsets.get() + nSamples, nSamples}, nWidth, format);
    // For a gray source the chroma page is left as it was.
    const bool bChroma = chroma && nPixelBytes > 1;
    ForRows(luminance.nHeight, [&](int y) {
        const RowPair rows = {rowAt(std::min(steps.Row(y), nHeight - 1)),
                              rowAt(std::min(steps.Row(y) + 1, nHeight - 1))};
        sampler.Luminance(rows, luminance.Row(y));
        if (bChroma)
            sampler.Chroma(rows, sampling.nCbStep, sampling.nCrStep, chroma.Row(y));
    });
    return MSG_SUCCESS;
}

} // namespace

SampleSize cdcGetResizeInfo(int nWidth, int nHeight, SampleScale scale, int nHeightEx, int nTopLines)
{
    LogScope scope(LOG_HELPERS, LOG_HERE, MESSAGES);
    // Written as a negation so that NaN is refused too.
    if (!(scale.fX >= 0.01f && scale.fY >= 0.01f))
        return {scope.Out(cdcWrongParameters(LOG_HERE))};

    // The last sample is dropped if its second pixel would lie outside the page.
    const Steps steps(scale);
    const auto rowsIn = [&](int nRows) { return tr(float(nRows) * (1 / scale.fY)); };
    // At a scale of 1, 100 rows give only 99 samples, since the last would need row 100. At 3, 300
    // rows give 100: the last begins at row 297.
    const auto heightOf = [&](int nRows) { return rowsIn(nRows) - (steps.Row(rowsIn(nRows) - 1) >= nRows - 1); };
    const int nColumns = tr(float(nWidth) / scale.fX), nTopRows = rowsIn(nTopLines);
    SampleSize size = {.nMessage = MSG_SUCCESS,
                       .nWidth = nColumns - (steps.Column(nColumns - 1) >= nWidth - 1),
                       .nHeight = heightOf(nHeight),
                       .nHeightEx = heightOf(nHeightEx),
                       .nTopLines = nTopRows + (nTopRows > 0 && steps.Row(nTopRows - 1) < nTopLines)};
    if (size.nWidth < 1 || size.nHeight < 1) {
        QM_LOG(LOG_API, "Error!! Wrong output parameters.\n");
        size.nMessage = CDC_WRONGSIZE;
    }
    scope.Out(size.nMessage);
    return size;
}

int cdcResizeFromTwoInputs(const ConstPage &top, const SourceRows &rows, const Sampling &sampling,
                           const Page &luminance, const Page &chroma)
{
    LogScope scope(LOG_VALUES, LOG_HERE, MESSAGES);
    // Width and format are taken from rows, so top must match them. With 10 rows in top, row 10 is
    // the first of rows, and a sample may mix rows 9 and 10.
    const auto rowAt = [&](int y) { return y < top.nHeight ? top.Row(y) : rows.Row(y - top.nHeight); };
    return scope.Out(Resize(rowAt, rows.nWidth, top.nHeight + rows.nHeight, rows.format, sampling, luminance, chroma));
}

int cdcResize(const ConstPage &src, const Sampling &sampling, const Page &luminance, const Page &chroma)
{
    LogScope scope(LOG_HELPERS, LOG_HERE, MESSAGES);
    const auto rowAt = [&](int y) { return src.Row(y); };
    return scope.Out(Resize(rowAt, src.nWidth, src.nHeight, src.format, sampling, luminance, chroma));
}

void cdcResizeChrominance(const ConstPage &src, const Sampling &sampling, const Page &chroma)
{
    LogScope scope(LOG_VALUES, LOG_HERE);
    const Steps steps(sampling.scale);
    const PixelReader pixels(src.format);
    for (int y = 0; y < chroma.nHeight; ++y) {
        const std::uint8_t *pRow = src.Row(std::min(steps.Row(y), src.nHeight - 1));
        for (int x = 0; x < chroma.nWidth; ++x) {
            // The first pixel is read whatever bSingleColumn says, and no mean is taken, which
            // would level out the noise.
            const int nColumn = ColumnOf(sampling, steps, x, 0, src.nWidth);
            chroma.Row(y)[x] =
                ChromaAmount(pixels.Cb(pRow, nColumn) + sampling.nCbStep, pixels.Cr(pRow, nColumn) + sampling.nCrStep);
        }
    }
}

void cdcResizeRGB(const ConstPage &src, SampleScale scale, const Page &rgb)
{
    LogScope scope(LOG_HELPERS, LOG_HERE);
    const Steps steps(scale);
    const PixelReader pixels(src.format);
    ForRows(rgb.nHeight, [&](int y) {
        const std::uint8_t *pUpper = src.Row(std::min(steps.Row(y), src.nHeight - 1));
        const std::uint8_t *pLower = src.Row(std::min(steps.Row(y) + 1, src.nHeight - 1));
        std::uint8_t *pOut = rgb.Row(y);
        for (int x = 0; x < rgb.nWidth; ++x) {
            // An empty Sampling has no column map, so bad columns show in this image.
            const int nFirst = pixels.nBytes * ColumnOf({}, steps, x, 0, src.nWidth);
            const int nSecond = pixels.nBytes * ColumnOf({}, steps, x, 1, src.nWidth);
            // Red, green and blue go out in this order whatever the source's; a gray level is
            // written three times.
            for (const int c : {pixels.nRed, pixels.nGreen, pixels.nBlue})
                *pOut++ = (pUpper[nFirst + c] + pUpper[nSecond + c] + pLower[nFirst + c] + pLower[nSecond + c]) >> 2;
        }
    });
}

void cdcResizeLine(const int *pnLine, int nWidth, const Sampling &sampling, int *pnSampled, int nSampleWidth)
{
    const Steps steps(sampling.scale);
    // Looked up through the column map like a sample's first pixel, so the value belongs to the
    // column that was really read.
    for (int x = 0; x < nSampleWidth; ++x)
        pnSampled[x] = pnLine[ColumnOf(sampling, steps, x, 0, nWidth)];
}

void cdcConvertImageIntoIRImage(const ConstPage &luminance, const ConstPage &chroma, const Page &ir, int nChrThreshold)
{
    LogScope scope(LOG_VALUES, LOG_HERE);
    ForRows(ir.nHeight, [&](int y) {
        const int nWidth = ir.nWidth;
        std::uint8_t *pIR = ir.Row(y);
        // Level 40 becomes 215. Where chroma reaches the threshold it is then set to 0; rows below
        // the end of the chroma sample keep the inverted level.
        std::transform(luminance.Row(y), luminance.Row(y) + nWidth, pIR, [](int nLevel) { return 255 - nLevel; });
        if (chroma && y < chroma.nHeight)
            std::transform(pIR, pIR + nWidth, chroma.Row(y), pIR,
                           [=](int nLevel, int nChroma) { return nChroma >= nChrThreshold ? 0 : nLevel; });
    });
}
} // namespace crop
