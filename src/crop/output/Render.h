// The steps of a read-out that work on the source.
#pragma once

#include "crop/output/Output.h"

namespace crop
{
// The luminance of a pixel with the weights of the rendering. A gray pixel keeps its level.
inline int OutputLuminance(const std::uint8_t *pPixel, const PixelLayout &layout)
{
    if (layout.nBits == 8)
        return *pPixel;
    return (612 * pPixel[layout.nRed] + 1202 * pPixel[layout.nGreen] + 233 * pPixel[layout.nBlue]) >> 11;
}

// That of the page in hand, the other way round where the output lies on its side.
Resolution OutputResolution(const CDCStateBank &bank);

// Renders the window of bank.out from the page and the rows kept above and below it. What lies outside them is padding,
// and with DoSwitchBackground so is all the backing. Where they are wanted, the output's mask and the colour of the
// paper are left in the bank. MSG_SUCCESS or MSG_LOWMEMORY.
int cdcGetOutputImage(CDCStateBank &bank, const SourceRows &page, const Page &output, RenderedPadding *pPadding);

// Gives the pixels of a page a colour, with a grain if it is the document's, and their fourth byte 0.
void PaintPadding(const Page &page, int y, int xFirst, int xEnd, const RenderedPadding &padding);

// Lamp and sensor drift during a run: blends the level of the gap above the document into the side's backing.
// MSG_SUCCESS, also where there is nothing to do, or CDC_NOBACKGROUND.
int cdcBgCompensation(CDCStateBank &bank, const SourceRows &page);
} // namespace crop
