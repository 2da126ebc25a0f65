// The colour of a page, for edges that are to look like its paper.
#include "color/ColorDetection.h"
#include "crop/cleanup/EdgeView.h"

namespace crop
{
// Asks the detection for a single colour and falls back to the mean when it finds none; if the
// detection itself fails, color is left untouched.
Outcome MeasureDocumentColor(const ConstPage &page, Resolution resolution, const EdgeBands<int> &bands, Rgb &color)
{
    const int nWidth = page.nWidth - bands.left - bands.right, nHeight = page.nHeight - bands.top - bands.bottom;
    ConstPage area = page;
    // What remains inside the bands must be at least two inches each way, 600 pixels at 300 dpi.
    // Bands that overlap give a negative size and so also leave the whole page as the area.
    if (nWidth >= 2 * resolution.nX && nHeight >= 2 * resolution.nY)
        area = page.Region(bands.left, bands.top, nWidth, nHeight);
    else
        QM_LOG(LOG_API, "Warning!!The range of NIDATA.OutImage.Edge is larger than image size or image size is too "
                        "small. Calculate background within the whole image.\n");

    BGPColors colors;
    const Outcome detected =
        bgpColorDetection(area, resolution, {.nMaxColorCount = 1, .bHasColorCorrection = true}, colors);
    if (detected.Failed())
        return detected;
    if (colors.nCount > 0) {
        color = {colors[0].R, colors[0].G, colors[0].B};
    } else {
        QM_LOG(LOG_API, "Warning!! Detect document color failed! Fill image with the mean color.\n");
        // With no least level given, every pixel of the area counts, dark ones too.
        color = SumOfPixels(area).Mean();
    }
    QM_LOG(LOG_API, "EDGE_DETECTDOCUMENTCOLOR mode. byFillR=%d, byFillG=%d, byFillB=%d\n", color.byRed, color.byGreen,
           color.byBlue);
    return SUCCESS;
}
} // namespace crop
