// What is done to a page once it is cropped and straight: dark borders and missing corners are painted over, a folded
// corner is found, a card is told from the pouch round it. Only Pipeline.cpp keeps state. Unless said otherwise pages
// are gray or colour, and results are the crop engine's messages. On a gray page a colour paints with its luminance.
#pragma once

#include "crop/Crop.h"
#include "crop/engine/State.h"

#include <array>
#include <optional>

namespace crop
{
// Whether the two pages are views of the same pixels, in the same layout.
inline bool LieAlike(const ConstPage &first, const ConstPage &second)
{
    return first.pPixels == second.pPixels && first.nBytesPerLine == second.nBytesPerLine &&
           first.format == second.format;
}

// Between two pages of one size that do not overlap: a copy, or from any colour layout to any other. A fourth byte is
// carried over; a pixel that gains one gets its own first byte there.
void ConvertLayout(const ConstPage &src, const Page &dst);

// Black and white, from a source whose rows begin so many bits into their first byte. The spare bits at the end of each
// row are copied from pGiven, the caller's buffer that the result is meant for; if that is null they are 0.
void CopyBits(const ConstPage &src, int nFirstBit, const Page &dst, const std::uint8_t *pGiven);

// ---- Edges ----

// The main colour of the page within the bands, or else its mean.
Outcome MeasureDocumentColor(const ConstPage &page, Resolution resolution, const EdgeBands<int> &bands, Rgb &color);

// Lays the source into the output at the origin. Its bands of so many pixels, and all of the output round it, get the
// colour, with 0 in a fourth byte. Black and white and gray stay what they are; colour may change its layout. The two
// pages may be one.
int QMFillEdge(const ConstPage &src, const Page &dst, CDCPoint origin, const EdgeBands<int> &bands, const Rgb &color);

enum class BorderPaint {
    PAPER_BESIDE,   // at each place the paper next to the border
    GIVEN_COLOR,    // lSetFillColor without lDoUseDocColor
    DOCUMENT_COLOR, // with it: the main colour of the page
};

constexpr int ADAPTIVE_FROM_BACKING = 96; // on so light a backing only the page's own colours tell border from paper

struct BorderErosion {
    bool bAdaptive = false;  // the page's own colours tell what is dark
    bool bStrong = false;    // for torn edges: the border may be as ragged as it likes
    bool bUnlimited = false; // borders of any depth, on pages of any size
    BorderPaint paint = BorderPaint::PAPER_BESIDE;
    Rgb color = {};               // of GIVEN_COLOR
    EdgeBands<double> depth = {}; // of the deepest border, in inches
    int nBacking = -1;            // gray level of the scanner's backing; negative when it is not known
    int nThreshold = -1;          // the darkest level of paper; negative to have it found
    double dFactor = 1;           // bends the threshold, above 1 to erode more: cdcEdgeFillBGFactorScale
    // Where the renderer has made one and DoPadColor is 2, in the size of the page: 0 padding, 1 backing, 255 document.
    // What it shows to be outside the document is painted too, whatever its level.
    ConstPage mask = {};
};

// Paints over the dark borders of the page. CDC_TOOSMALL for a page that is too small for it, and left alone.
int cdcErodeDarkBorder(const Page &page, Resolution resolution, const BorderErosion &erosion);

// The same for a page that comes from elsewhere: the threshold follows from the backing, and depths are held in bounds.
int QMEdgeClean(const Page &page, Resolution resolution, BorderErosion erosion);

// ---- Corners ----

enum class CornerShape { ANY, ROUND, CUT }; // CUT: off in a straight line

// Paints over the dark backing in the corners of a card. CDC_TOOSMALL for a page that has neither the size nor the
// shape of a card.
int QMFillCorner(const Page &page, Resolution resolution, CornerShape shape, const Rgb &color);

struct DogEarResult {
    int nMessage; // CDC_TOOSMALL for a page of less than an inch
    bool bFound = false;
};

DogEarResult QMDetectDogEar(const ConstPage &page, Resolution resolution, const DogEarSearch &search);

// ---- The same steps with the codes that the library's caller gets ----
// The output may be the source. Except in cdcFillEdge it has the source's size, and both are gray or both colour.

Outcome cdcFillEdge(const ConstPage &src, const Page &dst, CDCPoint origin, Resolution resolution,
                    const EdgeBands<double> &inches, const Rgb &color);
Outcome cdcEdgeClean(const ConstPage &src, const Page &dst, Resolution resolution, const BorderErosion &erosion);
Outcome cdcFillCorner(const ConstPage &src, const Page &dst, Resolution resolution, CornerShape shape,
                      const Rgb &color);

// ---- Cards in a laminating pouch ----

// DetectDocType
constexpr int CDCLFS_GivenSize = 0;
constexpr int CDCLFS_TaiwanID = 1;
constexpr int CDCLFS_TaiwanIDwBorder = 3; // with a tenth of an inch round the card

struct CardSearch {
    int nType = CDCLFS_TaiwanID;
    CDCFinderBacking backing = {};
    // Of CDCLFS_GivenSize, in inches: the document, and how far from the page's edges its own may lie along each side.
    double dLong = 0, dShort = 0, dBorderLong = 0, dBorderShort = 0;
};

struct FoundCard {
    int nMessage = 0; // CDC_NOTFITTING for a page that cannot be such a card
    bool bFound = false;
    int nDocType = 0;                          // CARD_FRONT or CARD_REAR of an identity card
    int x = 0, y = 0, nWidth = 0, nHeight = 0; // the whole page when there is none; may reach beyond the page
};

FoundCard QMLaminatorFixedSize(const ConstPage &page, Resolution resolution, const CardSearch &search);

struct CardSize {
    int nWidth, nHeight;
};

// Narrows the view to the identity card on the page, if there is one. With setSize the view gets that size, centred on
// the card, if the page has room for it. It reads the backing of the page that the engine has analysed last, so the
// caller holds platform::LOCK_CROP.
Outcome NarrowToCard(ConstPage &page, Resolution resolution, std::optional<CardSize> setSize);
// The same, with the log lines of an entry.
Outcome cdcLaminatorFixedSize(ConstPage &page, Resolution resolution, std::optional<CardSize> setSize);
} // namespace crop
