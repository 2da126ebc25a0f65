// The steps between the engine's image and the library's caller, which all read-outs have in common.
#pragma once

#include "crop/output/Output.h"
#include "image/Destination.h"

namespace crop
{
// Checks the page, the resolution and a fixed size. These functions log under the name szEntry.
Outcome cdcCheckReadRequest(const CropReadRequest &request, std::uint8_t **pDes, const char *szEntry);

// Gray must stay gray. Whether colour can become gray is left to the rendering.
bool IsOutputFormatKnown(const CropReadRequest &request);

void cdcLogReadRequest(const CropReadRequest &request, const char *szEntry);
void cdcLogReadAnswer(const CropReadAnswer &answer, const char *szEntry);

struct RowsToRead {
    RowTable page, following;
    bool bMade = false; // else there was no memory
};

// The following rows need both a buffer and a count. If only one of the two is given, there are none, and szWarning is
// logged.
RowsToRead MakeRowsToRead(const CropReadRequest &request, const char *szWarning);

// A card is cut from a larger window, so that the size of the result shows only after the rendering.
bool MayShrink(const CDCStateBank &bank);

// An image on its way into *pDes, in the format and perhaps the fixed size of the request.
class CallersImage
{
  public:
    CallersImage(const CropReadRequest &request, std::uint8_t **pDes)
        : m_request(request), m_destination(pDes, request.page), m_bGiven(*pDes)
    {
    }

    Outcome MakeCanvas(int nWidth, int nHeight, bool bMayShrink);
    Page Canvas() const { return m_aside ? Page(m_aside) : m_destination.page; }
    // Hands the image that was rendered at the top left of the canvas over to the caller.
    CropReadAnswer HandOver(const CDCImage &image);

  private:
    const CropReadRequest &m_request;
    Destination m_destination;
    const bool m_bGiven;
    bool m_bSizeLater = false;
    PageBuffer m_aside;
};
} // namespace crop
