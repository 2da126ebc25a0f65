// Gray and colour pages to gray pages with better tones.
#include "api/GrayExports.h"

#include "api/DropoutExports.h"
#include "api/ExportFrame.h"
#include "base/Settings.h"
#include "enhance/GrayQuality.h"
#include "image/DebugImage.h"
#include "image/Destination.h"
#include "image/PixelFormats.h"

namespace
{
// Messages logged with this place carry this name and this line number, not those of the function
// that writes them.
constexpr LogPlace ENTRY = {__FILE_NAME__, __LINE__, "INT_GrayQuality"};

std::int32_t ToneDocument(const ConstPage &src, const Page &gray, const NIDATA &ni, bool bAutoContrast)
{
    QM_LOG_AT(LOG_PLAIN, "Document Mode\n");
    // 100 where the model has no AutoPercent setting.
    const auto unPercent = std::uint16_t(ReadScannerSettings(ni.Model, "AutoPercent").value_or(100));
    const NIGRAYOUTPUT &request = ni.OutImage.Gray;
    return GrayDocument(src, gray, {request.ColorFilter, request.BackgroundLevel, unPercent, bAutoContrast});
}

std::int32_t TonePhoto(const ConstPage &src, const Page &gray, const NIDATA &ni)
{
    QM_LOG_AT(LOG_PLAIN, "Photo Mode\n");
    if (src.IsColor())
        if (const std::int32_t lResult = Color2Gray(src, gray, ni.OutImage.Gray.ColorFilter))
            return lResult;
    // A colour page has been reduced into the destination by now and gets its tones in place
    // there, with gray as both source and target. A gray page is read straight from the source.
    const std::int32_t lResult = PhotoGray(src.IsColor() ? ConstPage(gray) : src, gray);
    QM_LOG_FROM(LOG_API, ENTRY, "%s\n", lResult == 0 ? "out(Success)" : "out of memory(Fail)");
    return lResult;
}

std::int32_t TonePage(const ConstPage &src, const Page &gray, const NIDATA &ni, bool bAutoContrast)
{
    switch (ni.OutImage.Gray.Mode) {
    case GRAYMODE_DOCUMENT:
        return ToneDocument(src, gray, ni, bAutoContrast);
    case GRAYMODE_PHOTO:
        return TonePhoto(src, gray, ni);
    default:
        // Any other mode is a plain conversion without tone correction; a gray source takes this
        // way too.
        return Color2Gray(src, gray, ni.OutImage.Gray.ColorFilter);
    }
}

// The order settles which error the caller sees when several things are wrong.
Outcome CheckRequest(const std::uint8_t *pSrc, std::uint8_t **pDes, const NIDATA &ni)
{
    if (!pSrc)
        return NO_BUFFER;
    if (ScanModeOf(ni) < GRAYIMAGE)
        return BAD_SCAN_MODE;
    // Depths such as 32 bits are refused, even though the scan mode has passed.
    if (ni.InImage.BitsPerPixel != 8 && ni.InImage.BitsPerPixel != 24)
        return BAD_BITS;
    // The caller has to bring the buffer: an empty *pDes is refused just like a null pDes.
    return pDes && *pDes ? SUCCESS : NO_BUFFER;
}

Outcome MakeGrayPage(const std::uint8_t *pSrc, std::uint8_t **pDes, NIDATA &ni, bool bAutoContrast)
{
    if (const Outcome checked = CheckRequest(pSrc, pDes, ni); checked.Failed())
        return checked;
    const ConstPage src = SourcePage(pSrc, ni);
    SaveDebugImage(0, src, ResolutionOf(ni), "gray_in.tif");
    const NIGRAYOUTPUT &request = ni.OutImage.Gray;
    // This case is decided before a size is written or a destination made, so the dropout starts
    // from the caller's buffer and record as they came.
    if (request.Mode == GRAYMODE_PHOTO && src.IsColor() && request.ColorFilter == COLORFILTER_CUSTOM) {
        if (ni.OutImage.OutMode & (GRAYIMAGE | BWIMAGE)) // the dropout gives its gray page a photograph's tones itself
            return INT_AdvColorDrop(pSrc, pDes, ni);
        QM_LOG_FROM(LOG_API, ENTRY, "not support\n");
        return {ERR_NOTSUPPORT, 0};
    }
    // Written before the test for an empty page, which thus succeeds with its size in the record
    // and *pDes untouched.
    WriteResultSize(ni, src.nWidth, src.nHeight);
    if (src.IsEmpty())
        return SUCCESS;

    Destination destination(pDes, src);
    if (const Outcome made = destination.Make(src.nWidth, src.nHeight, Format::GRAY); made.Failed())
        return made;
    // ERR_EXCEPTION is turned into the common outcome for faults; other codes go out as they are,
    // with status 0.
    if (const std::int32_t lResult = TonePage(src, destination.page, ni, bAutoContrast))
        return lResult == ERR_EXCEPTION ? FAULTED : Outcome{lResult, 0};
    // Handed over only once the tones are done; the failures above return without it.
    destination.HandOver();
    SaveDebugImage(0, destination.page, ResolutionOf(ni), "gray_out.tif");
    return SUCCESS;
}
} // namespace

// Has no frame, and so no guard, of its own; the exports below call it inside theirs. Results go
// straight into the record passed in.
Outcome INT_GrayQuality(const std::uint8_t *pSrc, std::uint8_t **pDes, NIDATA &ni, bool bAutoContrast)
{
    QM_LOG(LOG_API, "in \n");
    const Outcome outcome = MakeGrayPage(pSrc, pDes, ni, bAutoContrast);
    QM_LOG(LOG_API, "out \n");
    return outcome;
}

int32_t GrayQuality(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, const int32_t *plOption, int32_t *pStatus)
{
    return ExportFrame::Run({LOG_HERE, pSrc, pNi, pStatus, {.bSourceFirst = true}}, [&](ExportFrame &frame) {
        // A null plOption means no automatic contrast. The option is read inside the body, so a
        // bad pointer faults under the guard.
        return INT_GrayQuality(pSrc, pDes, frame.ni, plOption && *plOption == GRAYOPTION_AUTOCONTRAST);
    });
}

// GrayQuality with the contrast option fixed to on. It makes a difference only in document mode,
// as the other modes do not use the flag.
int32_t AutoContrast(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *, int32_t *pStatus)
{
    return ExportFrame::Run({LOG_HERE, pSrc, pNi, pStatus, {.bSourceFirst = true, .szInCrashLog = "GrayQuality"}},
                            [&](ExportFrame &frame) { return INT_GrayQuality(pSrc, pDes, frame.ni, true); });
}
