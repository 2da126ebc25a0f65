// Whether a page is blank.
#include "analysis/blank/BlankPage.h"
#include "api/ExportFrame.h"
#include "base/DeviceGroup.h"

namespace
{
constexpr LogForm BLANK_LINE = {LOG_API, "BlankPageDetection"};

// The source as its scan mode describes it, whatever InImage.BitsPerPixel says. A mode that is no plain raster gives
// Format::NONE.
ConstPage PageToJudge(const std::uint8_t *pSrc, NIDATA ni)
{
    // ni is a copy, so the depth and width changed below steer SourcePage alone and do not show in
    // the record that goes back to the caller.
    NIINIMAGE &in = ni.InImage;
    const Format format = FormatOfMode(in.ScanMode);
    if (format == Format::NONE || (in.ScanMode & JPEGACCESS))
        return {};
    in.BitsPerPixel = std::uint8_t(LayoutOf(format).nBits);

    // By default lThreshold makes lines that end with their last whole byte, up to 7 pixels short of the width.
    const std::uint32_t unWidth = in.Pixel;
    // A width of 1003 with 125 bytes per line matches, as 1003 / 8 is 125. The row is then
    // described to SourcePage as 1000 pixels, which is what 125 bytes hold. A width that is a
    // multiple of 8 comes out unchanged.
    if (format == Format::BW && in.BytesPerLine != 0 && in.BytesPerLine == unWidth / 8)
        in.Pixel = 8 * in.BytesPerLine;
    ConstPage page = SourcePage(pSrc, ni);
    // The page keeps the width of the record, 1003 in that example.
    page.nWidth = int(unWidth);
    return page;
}

void LogRequest(const NIDATA &ni, const ConstPage &page, bool bEarlierMethod)
{
    const NIINIMAGE &in = ni.InImage;
    QM_LOG(BLANK_LINE, "in%s: TH= %d \n", bEarlierMethod ? "" : "(new)", ni.OutImage.BlankThreshold);
    if (!bEarlierMethod)
        QM_LOG_AT(LOG_API,
                  " pNi->InImage.BytesPerLine=%d, pNi->InImage.Pixel=%d, pNi->InImage.Line=%d, "
                  "pNi->InImage.XRes=%d,mode=%d\n",
                  in.BytesPerLine, in.Pixel, in.Line, in.XRes, page.format == Format::NONE ? in.ScanMode : page.Bits());
}

// Blank is no failure: it comes back as result 0 with SS_BLANKPAGE in the status, so a caller has
// to pass pStatus to learn of it.
Outcome Answer(BlankVerdict verdict)
{
    switch (verdict) {
    case BlankVerdict::NOT_BLANK:
        QM_LOG(BLANK_LINE, "out(Success-Not blank) \n");
        return SUCCESS;
    case BlankVerdict::BLANK:
        QM_LOG(BLANK_LINE, "out(Success-blank) \n");
        return {0, SS_BLANKPAGE};
    case BlankVerdict::LOW_MEMORY:
        QM_LOG(BLANK_LINE, "out(Fail-low memory) \n");
        return {ERR_LOWMEMORY, 0};
    default:
        QM_LOG(BLANK_LINE, "out(Fail-unknow) \n");
        return {ERR_FAILURE, 0};
    }
}
} // namespace

int32_t BlankPageDetection(const uint8_t *pSrc, uint8_t **, NIDATA *pNi, void *, int32_t *pStatus)
{
    // Read once, so that the rules, the log and the choice of method agree throughout the call.
    const bool bEarlierMethod = DeviceGroupFlag;
    // With both pSrc and pNi null, the earlier method answers NO_RECORD. The newer one looks at
    // the source first and answers NO_BUFFER.
    const ExportRules rules{.bSourceFirst = !bEarlierMethod,
                            .szSourceDump = "Blank_in.tif",
                            .noRecord = bEarlierMethod ? NO_RECORD : BAD_DATA,
                            .fault = {ERR_ENGINE, 0},
                            .pfnAfterFault = [] { QM_LOG(BLANK_LINE, "out(Crash)\n"); }};
    return ExportFrame::Run({LOG_HERE, pSrc, pNi, pStatus, rules}, [&](ExportFrame &frame) -> Outcome {
        // ExportFrame::Enter compares pSrc with null only under bSourceFirst, which the earlier
        // method leaves off.
        if (!pSrc)
            return NO_BUFFER;
        NIDATA &ni = frame.ni;
        const ConstPage page = PageToJudge(pSrc, ni);
        LogRequest(ni, page, bEarlierMethod);
        const BlankVerdict verdict = bEarlierMethod ? blank_page(page, ni) : blank_page2(page, ni);
        // The size is written whatever the verdict, failures included.
        WriteResultSize(ni, int(ni.InImage.Pixel), int(ni.InImage.Line));
        return Answer(verdict);
    });
}
