// What every page goes through, whichever option has made it: the log, the fixed size and the caller's format.
#include "image/DebugImage.h"
#include "image/PixelFormats.h"
#include "multicrop/Logs.h"
#include "multicrop/output/Output.h"
#include "multicrop/output/Render.h"

#include <cstdio>

namespace multicrop
{
namespace
{
// One page of another size is enough, and then all pages are put on a new canvas. If either fixed
// measure is 0, none is.
bool NeedsFixedSize(const MultiCropRequest &request, const MultiCropAnswer &answer)
{
    const auto Differs = [&](const CutDocument &document) {
        return unsigned(document.page.nWidth) != request.unFixedWidth ||
               unsigned(document.page.nHeight) != request.unFixedHeight;
    };
    return (request.IsAutoCrop & AUTOCROP_FIXED_SIZE) && request.unFixedWidth != 0 && request.unFixedHeight != 0 &&
           std::ranges::any_of(answer.Documents(), Differs);
}

// Centred at the top. What does not fit is lost.
bool PutOnFixedSize(const Output &output, const Box *pBox)
{
    // Make empties output.page, so the old pixels are moved out first and kept here while the view
    // below reads them.
    const PageBuffer whole = std::move(output.page);
    const ConstPage document =
        pBox ? whole.Region(pBox->left, std::max(pBox->top - 1, 0), Width(*pBox), Height(*pBox)) : Page(whole);
    if (!output.Make(int(output.request.unFixedWidth), int(output.request.unFixedHeight)))
        return false;
    const Page &canvas = output.page;
    FillPage(canvas, output.Fill());
    SaveDebugImage(0, canvas, output.request.resolution, "MCD_out_t2.tiff");

    // The same formula centres both ways. On a canvas of 800 columns, a document of 1000 loses 100
    // at each side, and one of 600 starts at column 100.
    const int nWidth = std::min(document.nWidth, canvas.nWidth), nHeight = std::min(document.nHeight, canvas.nHeight);
    CopyPixels(document.Region((document.nWidth - nWidth) / 2, 0, nWidth, nHeight),
               canvas.Region((canvas.nWidth - nWidth) / 2, 0, nWidth, nHeight));
    output.LogSize("_FixSize");
    output.Dump("MCD_out_FixSize");
    return true;
}

bool AddFourthByte(PageBuffer &page, Format format)
{
    // Starts at zero, so a byte that the conversion leaves alone is 0. The old page is given up
    // only once the new one is filled.
    PageBuffer wider = MakePage(page.nWidth, page.nHeight, format, ZERO_FILLED);
    if (!wider)
        return LogNoMemory(LOG_HERE, "*(*pOutImage+i)");
    ConvertPixels(page, wider);
    page = std::move(wider);
    return true;
}
} // namespace

bool Output::Make(int nWidth, int nHeight) const
{
    // Frees the old page before the new one is allocated, so that both are never held at once.
    // After a failure the page is therefore empty.
    page = {};
    page = MakePage(nWidth, nHeight, scan.format);
    return page || LogNoMemory(LOG_HERE, "*(*pOutImage+i)");
}

void Output::Dump(const char *szStem) const
{
    char szName[50];
    std::snprintf(szName, sizeof szName, "%s%d.tif", szStem, nIndex);
    SaveDebugImage(0, page, request.resolution, szName);
}

void Output::LogSize(const char *szKind) const
{
    // Pages count from 1 in the log, but from 0 in the names that Dump makes.
    QM_LOG(DRIVER, "\nout%d.raw width%s: %d \nout%d.raw height%s: %d \n", nIndex + 1, szKind, page.nWidth, nIndex + 1,
           szKind, page.nHeight);
}

bool FinishPages(const MultiCropRequest &request, const ConstPage &scan, const Box *pBox, MultiCropAnswer &answer)
{
    const bool bFixedSize = NeedsFixedSize(request, answer);
    // The fourth byte comes last, because the canvas of fixed size is made in the format of the
    // scan. Gray pages stay gray whatever format is asked for.
    const bool bFourBytes = scan.IsColor() && (request.outFormat == Format::RGBX || request.outFormat == Format::XRGB);
    for (int i = 0; i < answer.nDocuments; ++i) {
        PageBuffer &page = answer.documents[i].page;
        if (bFixedSize && !PutOnFixedSize({request, scan, i, page}, pBox))
            return false;
        if (bFourBytes && !AddFourthByte(page, request.outFormat))
            return false;
    }
    return true;
}
} // namespace multicrop
