// The binding is found and the gains are worked out on a gray copy of at most 100 dpi; only the last step touches every
// pixel of the page. Nothing is moved, though the log says "Dewarping".
#include "repair/BookScan.h"

#include "image/Destination.h"
#include "image/PixelFormats.h"
#include "image/scale/Resize.h"
#include "repair/books/Steps.h"
#include "repair/Pixels.h"

using namespace books;
using repair::LINES;
using repair::NoMemory;

namespace
{
constexpr int WORK_DPI = 100;
constexpr LogWording CORRECTION = {
    .szIn = "Book Scan Correction start.\n", .szOut = "Book Scan Correction end.\n", .head = LogHead::PLACE};

// A gray source can only give gray, while a colour source may give gray or any of the colour
// formats. The first failing test decides which message is logged.
bool AreSupported(Format src, Format des)
{
    if (!repair::IsGrayOrColor(src))
        QM_LOG(LINES, "Warning! Not support source image color mode: %d.\n", int(src));
    else if (!repair::IsGrayOrColor(des))
        QM_LOG(LINES, "Warning! Not support destination image color mode: %d.\n", int(des));
    else if (src == Format::GRAY && des != Format::GRAY)
        QM_LOG(LINES, "Error! Not support input value of SrcColorMode:%d and DesColorMode:%d.\n", int(src), int(des));
    else
        return true;
    return false;
}

// An empty buffer stands for every failure here, which BSCMain reports as lack of memory.
PageBuffer MakeWorkGray(const ConstPage &src, int nResolution)
{
    // The divisor never falls below 100, so a scan is only ever made smaller: 2550 pixels at 300
    // dpi become 850, and at 75 dpi they stay 2550. The product is taken in 64 bits.
    const auto atWorkDpi = [=](std::int64_t llPixels) {
        return int(llPixels * WORK_DPI / std::max(nResolution, WORK_DPI));
    };
    PageBuffer gray = MakePage(atWorkDpi(src.nWidth), atWorkDpi(src.nHeight));
    if (!gray || (nResolution > WORK_DPI ? ResizeBilinearConvert(src, gray) : ConvertPixels(src, gray)) != 0)
        return {};
    return gray;
}

// Makes the destination and fills it with the source.
int CopySource(const ConstPage &src, Format desFormat, Destination &destination)
{
    if (const Outcome made = destination.Make(src.nWidth, src.nHeight, desFormat); made.Failed())
        return made == NO_MEMORY ? NoMemory(LOG_HERE) : made.lResult;
    // Of the pairs that AreSupported lets through, this holds only for RGB to RGBX or XRGB, 24 to
    // 32 bits.
    if (destination.page.Bits() > src.Bits()) // the fourth bytes are not written
        std::fill_n(destination.page.pPixels, destination.page.Extent(), 0);
    ConvertPixels(src, destination.page);
    return 0;
}
} // namespace

int BSCMain(const ConstPage &src, Format desFormat, int nResolution, std::uint8_t **pDes)
{
    const LogScope scope(LOG_API, LOG_HERE, CORRECTION);
    if (!AreSupported(src.format, desFormat))
        return ERR_BADVALUE;
    const PageBuffer gray = MakeWorkGray(src, nResolution);
    if (!gray)
        return NoMemory(LOG_HERE);

    // The line is in pixels of the gray copy, so it fits the mask and the gains but not the full
    // page.
    const std::optional<BSCBindingLine> line = BSCFindBindingLine(gray);
    GainMap gains;
    if (line) {
        // Without a mask the gains stay empty, so the one test below catches the failure of either
        // step.
        if (const PageBuffer mask = MakeEdgeSideMask(gray, *line))
            gains = BSCBuildGainMap(gray, mask, *line);
        if (!gains)
            return NoMemory(LOG_HERE);
    } else {
        // This is no failure in spite of its wording: the page is still copied and the result is
        // 0.
        QM_LOG(LINES, "Error! Can not detect the binding line.\n");
    }

    Destination destination(pDes, src);
    if (const int nResult = CopySource(src, desFormat, destination))
        return nResult;
    // The shadow is lifted in place on the copy, already in the destination's format. The gains
    // were worked out with the line, so only its direction is still needed.
    if (line) {
        if (!BSCRemoveShadow(destination.page, gains, line->bVertical))
            return NoMemory(LOG_HERE);
        QM_LOG_AT(LOG_ENGINE, "Checked! Shadow removal done.\n");
        QM_LOG_AT(LOG_ENGINE, "Checked! Dewarping done.\n");
    }
    destination.HandOver();
    return 0;
}
