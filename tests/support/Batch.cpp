/*
 * Draws ten small scans once and then sends them through the library's exports again and again,
 * counting what becomes of each document. A scan is cropped first, by the export that suits its
 * source and format, and a bed with several papers goes on yielding documents until its status
 * says that none waits. Each document then passes the same chain of steps on its own copy of the
 * record, and leaves the chain early if it is blank, a patch sheet or in colour. The drawn scans
 * stay unchanged, so that every round starts from the same pixels.
 */
#include "support/Batch.h"

#include "repair/RepairPages.h"
#include "support/Beds.h"

namespace
{
constexpr int DPI = 100;
constexpr Format GRAY = Format::GRAY, RGB = Format::RGB;

DrawnPage Printed(int nWidth, int nHeight, Format format, int nDpi = DPI)
{
    return DrawnPage(nWidth, nHeight, format, 235, nDpi).Print(nDpi, nDpi / 2, nWidth - 3 * nDpi / 2, nHeight - nDpi);
}

DrawnPage PatchSheet()
{
    DrawnPage sheet(4 * DPI, 5 * DPI, GRAY, {}, DPI);
    const std::int32_t lType = SS_PATCH2;
    // A pointer of its own, since the export takes the address of one; the pixels still belong to
    // the sheet.
    std::uint8_t *pDes = sheet.data();
    Call(PatchCode, nullptr, &pDes, &sheet.ni, &lType);
    return sheet;
}

// A sheet that ends within its scan needs no lines of the next. A colour scan comes from the scanner as JPEG.
Outcome Crop(const DrawnPage &scan, std::uint8_t **pDes, NIDATA &ni)
{
    if (ni.InImage.ScanType == FLATBED)
        return Call(DeskewCrop, scan.data(), pDes, &ni);
    Outcome outcome;
    std::int32_t lLines = 0;
    if (scan.View().IsColor()) {
        // The compression is asked for on a copy, so that the record for the crop does not ask for
        // JPEG too.
        NIDATA coding = ni;
        coding.OutImage.Color.Compression = JPEGCOMPRESSION;
        Result stream;
        std::uint32_t ulSize = 0;
        Call(JpegEncoder, scan.data(), &stream.pDes, &coding, &ulSize);
        ni.InImage.ScanMode |= JPEGACCESS;
        outcome.lResult = JpegCrop(stream.pDes, pDes, &ni, nullptr, &outcome.lStatus, ulSize, &lLines);
        return outcome;
    }
    outcome.lResult = DeskewCropCont(scan.data(), pDes, &ni, nullptr, &outcome.lStatus, &lLines);
    // The first call does the crop and the second fetches the page, so the second makes sense only
    // if the first has succeeded.
    if (!outcome.Failed())
        outcome.lResult = GetDeskewCropContImage(scan.data(), pDes, &ni, nullptr, &outcome.lStatus, 0);
    return outcome;
}
} // namespace

// Nine fed sheets and one bed make up the ten scans of a ROUND. The sheets lie askew by -2 to 2
// degrees in turn: the seventh finds six scans in the list and gets 6 % 5 - 2 = -1.
Batch::Batch()
{
    DrawnPage punched = Printed(420, 590, GRAY);
    Punch(punched, 30, 150, 24, 20);
    Punch(punched, 30, 420, 24, 20);
    const DrawnPage sheets[] = {PatchSheet(),
                                DrawnPage(400, 500, GRAY, 235, DPI),
                                Printed(580, 830, GRAY),
                                punched,
                                Printed(500, 320, RGB, 150).Fill(300, 40, 150, 150, {200, 40, 40}),
                                DrawnPage(500, 320, RGB, 235, 150),
                                Printed(410, 580, RGB),
                                Printed(680, 430, GRAY, 200),
                                Printed(300, 1100, GRAY)};
    for (const DrawnPage &sheet : sheets) {
        m_scans.push_back(ScanOf(sheet, {.dAngle = double(m_scans.size() % 5) - 2, .nMargin = 40}));
        m_scans.back().ni.OutImage.AutoCrop = AUTOCROP_CROP | AUTOCROP_SIDES_APART;
        m_scans.back().ni.InImage.ScanType = DUPLEX;
    }
    m_scans.push_back(ScanOfBed({.nDpi = DPI, .papers = ThreePapers()}));
    m_scans.back().ni.OutImage.AutoCrop = AUTOCROP_CROP | AUTOCROP_SEVERAL_DOCUMENTS;
}

void Batch::SendRound()
{
    for (const DrawnPage &scan : m_scans)
        Send(scan);
}

void Batch::Send(const DrawnPage &scan)
{
    // A copy, because the crop and the settings below write to the record, and the next round
    // needs it as it was drawn.
    NIDATA ni = scan.ni;
    ni.InImage.CurPages = std::uint16_t(++m_nSent);
    // 13 shares no factor with the ten scans of a round: the first scan loses 1 line, then 11,
    // then 8, and gets the same number again only after 13 rounds.
    ni.InImage.Line -= m_nSent % 13; // of backing, so that the blocks do not have the same sizes in every round
    NIOUTIMAGE &out = ni.OutImage;
    out.Rotate = ROTATE_DESKEW;
    out.EdgeCleanup = EDGE_AUTOMODE;
    out.Gray.BackgroundColor = out.Color.BackgroundColorR = out.Color.BackgroundColorG = out.Color.BackgroundColorB =
        235;
    out.Color.JPEGQuality = 11;
    out.BlankThreshold = 30;
    Result page;
    Outcome outcome = Crop(scan, &page.pDes, ni);
    // The normal way out is the return inside. The loop itself ends only when a crop or a fetch
    // has failed, which is why the failure is counted behind it.
    for (; !outcome.Failed(); outcome = Call(GetMultipleImage, nullptr, &page.pDes, &ni)) {
        Finish(&page.pDes, ni);
        if (outcome.lStatus <= 0) // no further document of a flatbed waits
            return;
    }
    ++tally.nFailed;
}

// Takes the record by value, so that the output settings for one document do not reach the fetch
// of the next.
void Batch::Finish(std::uint8_t **pPage, NIDATA ni)
{
    const Format format = FormatOfSource(ni);
    NIOUTIMAGE &out = ni.OutImage;
    const auto step = [&](auto pfnExport, std::uint8_t **pDes, auto fourth) {
        // Described anew before every step, from the current pointer and size, because the step
        // before may have replaced the page or changed its measures.
        DescribeSource(ni, PackedView(*pPage, int(out.ImageWidth), int(out.ImageHeight), format));
        const Outcome outcome = Call(pfnExport, *pPage, pDes, &ni, fourth);
        tally.nFailed += outcome.Failed();
        return outcome.lStatus;
    };
    Result file;
    std::uint32_t ulSize = 0;
    if (step(BlankPageDetection, nullptr, nullptr) == SS_BLANKPAGE) {
        ++tally.nBlank;
        return;
    }
    if (step(PatchCode, nullptr, nullptr) == SS_PATCH2) {
        ++tally.nPatchSheets;
        return;
    }
    step(PunchHoleRemoval, pPage, nullptr);
    step(AutoOrientation, pPage, nullptr);
    // Only a colour scan is asked for its colours; one without any goes on to black and white like
    // a grey one.
    if (format == RGB && step(AutoColorDetection, nullptr, nullptr) == SS_COLORPAGE) {
        out.Color.Compression = JPEGCOMPRESSION;
        step(JpegEncoder, &file.pDes, &ulSize);
        tally.nJpeg += ulSize > 0;
        return;
    }
    out.OutMode = BWIMAGE;
    out.BW.Mode = BWMODE_DYNAMIC;
    out.BW.Compression = BWCOMPRESSION_G4TIFF;
    std::vector<std::uint8_t> bits(std::size_t(out.ImageWidth / 8) * out.ImageHeight);
    file.pDes = bits.data();
    step(lThreshold, &file.pDes, nullptr);
    // The pointer set out at the plain buffer, so a different one now means that the export has
    // handed over a file of its own.
    tally.nGroup4 += file.pDes != bits.data();
}
