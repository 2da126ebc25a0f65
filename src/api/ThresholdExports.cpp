// Gray and colour pages to black and white.
#include "api/ExportFrame.h"
#include "bilevel/G4Tiff.h"
#include "bilevel/lThreshold.h"

namespace
{
constexpr std::uint8_t GRAY_OR_COLOR = GRAYIMAGE | COLORIMAGE | COLORIMAGE_RGBX | COLORIMAGE_XRGB;

bool CheckPage(ExportFrame &frame, const std::uint8_t *pSrc, std::uint8_t **pDes, const NIDATA *pNi)
{
    if (!pSrc)
        return frame.Refuse(ERR_ILLEGALINPUTBUFFER, SS_ILLEGALINPUTBUFFER);
    if (!frame.HasRecord(pNi))
        return false;
    if ((pNi->InImage.ScanMode & 0x7F) < GRAYIMAGE)
        return frame.Refuse(ERR_BADVALUE, SS_BADSCANMODE);
    if (!(pNi->InImage.ScanMode & GRAY_OR_COLOR))
        return frame.Refuse(ERR_BADVALUE, SS_BITSUNSUPPORTED);
    if (!pDes || !*pDes)
        return frame.Refuse(ERR_ILLEGALINPUTBUFFER, SS_ILLEGALINPUTBUFFER);
    return true;
}

// A buffer that is shorter than the record says shows here, before any work has begun.
void TouchPages(const std::uint8_t *pSrc, std::uint8_t *pDes, const NIDATA &ni)
{
    const NIINIMAGE &in = ni.InImage;
    ReadEveryPage(pSrc, BytesOfLines(in.Line, in.BytesPerLine, (std::uint64_t(in.Pixel) * in.BitsPerPixel + 7) / 8));
    if (ni.OutImage.OutMode & BWIMAGE) {
        const std::uint32_t unRow = ni.OutImage.BW.BytesPerLine ? ni.OutImage.BW.BytesPerLine : in.Pixel / 8;
        WriteEveryPage(pDes, BytesOfLines(in.Line, unRow, unRow));
    }
}

std::int32_t SaveAsG4(std::uint8_t **pDes, NIDATA *pNi)
{
    const std::uint32_t unWidth = pNi->OutImage.ImageWidth, unHeight = pNi->OutImage.ImageHeight;
    return SaveBWToG4Tiff(*pDes, &unWidth, &unHeight, pNi->OutImage.BW.BytesPerLine, pNi->InImage.XRes,
                          pNi->InImage.YRes, pNi, pDes);
}

void ThresholdPage(ExportFrame &frame, const std::uint8_t *pSrc, std::uint8_t **pDes, NIDATA *pNi)
{
    frame.LogRecord(*pNi);
    TouchPages(pSrc, *pDes, *pNi);
    frame.lResult = DoScanEye(*pDes, pSrc, pNi, pNi->InImage.Line, &frame.lStatus, 0);
    const bool bPacked = (pNi->OutImage.OutMode & BWIMAGE) && frame.lStatus != SS_CONVERSIONFAILED;
    const std::uint8_t byCompression = pNi->OutImage.BW.Compression;
    if (!frame.Failed() && bPacked && (byCompression == BWCOMPRESSION_G4TIFF || byCompression == BWCOMPRESSION_G4RAW))
        frame.lResult = SaveAsG4(pDes, pNi);
    frame.LogResult(*pNi, *pDes);
}
} // namespace

int32_t lThreshold(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *, int32_t *pStatus)
{
    ExportFrame frame("lThreshold", pStatus);
    frame.Run("lThreshold", [&] {
        if (!frame.Probe(pSrc, pNi) || !CheckPage(frame, pSrc, pDes, pNi))
            return;
        NIDATA ni = *pNi; // sizes stay what they are, whatever another thread of the caller does to the record
        ThresholdPage(frame, pSrc, pDes, &ni);
        *pNi = ni;
    });
    return frame.Out();
}
