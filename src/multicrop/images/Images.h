// The images that the analysis works on, and the steps that make them. All have one byte a pixel.
#pragma once

#include "multicrop/Analysis.h"

#include <optional>

namespace multicrop
{
constexpr int WORK_DPI = 300; // of the copy that stands in for a very fine scan, at most
constexpr int TEST_DPI = 100;
constexpr std::uint8_t MARK = 255; // not backing

// Whether the scanners have a yellow backing, which is told from paper by its colour. None has at present.
constexpr bool IsYellowBackground = false;

struct Backing {
    int background_level = 0;
    // Of a gray backing only.
    Band band = {};
    int nPeak = 0;
};

struct AnalysisImages {
    // The scan in gray, at its own size or as a copy with square pixels.
    ConstPage gray_image;
    PageBuffer ownGray; // holds it, unless it is the caller's page
    Resolution resolution;
    std::optional<ExactPoint> ratioToCopy; // pixels of the scan to one of the copy

    PageBuffer scale_image; // at about 100 dpi
    ExactPoint ScaleRatio;  // pixels of the gray image to one of these
    Box reduce;             // how many of them each side loses to the test area
    ConstPage testArea;     // what is left; may be empty

    PageBuffer Mark_background_image; // the test area in a frame of one pixel of backing
    std::optional<Backing> backing;   // nothing where none was found

    // The rim that the test area leaves out, in pixels of the gray image.
    double Margin(Side side) const { return reduce[side] * ScaleRatio.Across(side); }
};

// False when there is no memory.
bool PrepareImages(const MultiCropRequest &request, AnalysisImages &images);

// The brightest channel, so that coloured print stands out from a dark backing; on a white plate the darkest.
void MCDRGBToGray(const ConstPage &color, const Page &gray, bool bWhitePlate);

// Marks what has not the colour of a yellow backing, and returns that colour: its bands of L, a and b.
std::array<Band, 3> MCDRGBToLabGray(const ConstPage &color, const Page &mask, int nXRes);

// To about 100 dpi. Without pixels when there is no memory.
PageBuffer MCDScaleImage(const ConstPage &gray, Resolution resolution, ExactPoint &ScaleRatio);
void MCDScaleImage_300dpi(const ConstPage &gray, const Page &scaled, ExactPoint ratio);

// By a cross of five pixels, and by the left and right neighbour. A rim of two pixels does not spread or shrink.
void MCDDilation(const ConstPage &src, const Page &dst);
void MCDErosion(const ConstPage &src, const Page &dst);

// What is left within the margins, and how many pixels they take. Empty, with no pixels taken, when they do not fit.
ConstPage MCDReduceTestArea(const ConstPage &scaled, const FourSides<double> &millimetres, Resolution resolution,
                            Box &reduce);

struct MarkRequest {
    int nBacking = 0; // as the caller reports it: 0 for black, else a gray one
    bool IDCardRequest = false;
    bool bYellow = IsYellowBackground;
    bool bThreeByteColor = false; // the scan; counts on a yellow backing
};

// Both write the marks inside their frame, which is 0 already. Without a dark backing nothing is marked.
std::optional<Backing> MCDMarkBackground(const ConstPage &testArea, const Page &marks, const MarkRequest &request);
Backing MCDMarkWhiteBackground(const ConstPage &testArea, const Page &marks);

// Takes the shadow of the lid off a gray backing, in the gray images and not in the scan. Where there was one, the
// marks must be made anew. False when there is no memory.
bool PaintOverLidShadow(AnalysisImages &images, bool &bPainted);
} // namespace multicrop
