// Sample images: a page reduced to CDC_SAMPLE_RESOLUTION, on which all analysis is done. Sources are gray or colour,
// samples gray pages of the caller's; their size says how much is sampled. Results are the crop engine's messages.
#pragma once

#include "crop/engine/Common.h"

namespace crop
{
// Source pixels of one sample.
struct SampleScale {
    float fX = 1, fY = 1;
};

constexpr SampleScale SampleScaleOf(Resolution resolution)
{
    return {float(resolution.nX * 0.01), float(resolution.nY * 0.01)};
}

struct SampleSize {
    int nMessage = MSG_BADPARAMETER; // CDC_WRONGSIZE when not one sample fits
    int nWidth = 0, nHeight = 0;
    int nHeightEx = 0; // the sample rows of the argument nHeightEx
    int nTopLines = 0; // rows that reach into the first nTopLines of the source
};

SampleSize cdcGetResizeInfo(int nWidth, int nHeight, SampleScale scale, int nHeightEx = 0, int nTopLines = 0);

struct Sampling {
    SampleScale scale;
    const std::uint16_t *pColumnMap = nullptr; // for each source column the one that is read in its place
    bool bSingleColumn = false;                // line pairs: a sample is the mean of 1 x 2 pixels, not of 2 x 2
    int nCbStep = 0, nCrStep = 0;              // move the backing's colour to chroma 0
};

// Luminance and, of a colour source where it is wanted, the amount of chroma. The rows of top, which may be empty, lie
// directly above the others.
int cdcResizeFromTwoInputs(const ConstPage &top, const SourceRows &rows, const Sampling &sampling,
                           const Page &luminance, const Page &chroma = {});
// The same of one page.
int cdcResize(const ConstPage &src, const Sampling &sampling, const Page &luminance, const Page &chroma = {});

// The chroma of single pixels of a colour page, which shows all its noise.
void cdcResizeChrominance(const ConstPage &src, const Sampling &sampling, const Page &chroma);

// Into a sample of Format::RGB.
void cdcResizeRGB(const ConstPage &src, SampleScale scale, const Page &rgb);

// From a value for each source column, such as the line of a line-pair backing, to one for each sample column.
void cdcResizeLine(const int *pnLine, int nWidth, const Sampling &sampling, int *pnSampled, int nSampleWidth);

// What infrared light would show on a black backing: bright backing, dark paper and dark colours. The chroma sample
// may be empty, or lack the last rows.
void cdcConvertImageIntoIRImage(const ConstPage &luminance, const ConstPage &chroma, const Page &ir, int nChrThreshold);
} // namespace crop
