// Both sides of an identity card, cropped to the same size. The card's rear goes through the engine first, whichever
// way it lay in the scanner, and its front takes the outline from that.
#include "api/crop/CropExports.h"
#include "api/crop/CropRequest.h"
#include "image/Destination.h"

namespace
{
constexpr char CARD_EXPORT[] = "TaiwanIDCard"; // in the log

// A side counts as given only with both its source and its output pointer. An output without a
// source is left out.
struct CardSide {
    const std::uint8_t *pSrc;
    std::uint8_t **pDes;

    explicit operator bool() const { return pSrc && pDes; }
};

bool IsCardStatus(std::int32_t lStatus)
{
    return lStatus == SS_TAIWANIDCARDFRONT || lStatus == SS_TAIWANIDCARDREAR;
}

void LogIllegalBuffers(const char *szFor, const CardSide &first, const CardSide &second)
{
    QM_LOG_AS(LOG_API, CARD_EXPORT, "Error!!Illegal input buffer%s: pSrc1=%p, pSrc2=%p, pDes1=%p, pDes2=%p\n", szFor,
              first.pSrc, second.pSrc, first.pDes, second.pDes);
}

Outcome CheckRecord(const NIDATA &ni, const CardSide &first, const CardSide &second)
{
    const int nScanType = ni.InImage.ScanType;
    if (nScanType == FLATBED) {
        QM_LOG_AS(LOG_API, CARD_EXPORT, "Error!!Don't support simplex or flatbed scanning!!\n");
        return UNSUPPORTED_FUNCTION;
    }
    // A scanner set to one side can bring one side of the card, but not both in one call.
    if (first && second && (nScanType == SIMPLEX || nScanType == SIMPLEXREAR)) {
        LogIllegalBuffers(" for SIMPLEX/SIMPLEXREAR", first, second);
        return NO_RECORD;
    }
    if ((ni.InImage.ScanMode & JPEGACCESS) || (ni.OutImage.Merge2Side & MERGE_SIDES) ||
        (ni.OutImage.AutoCrop & AUTOCROP_NOT_TOP_ALIGNED)) {
        QM_LOG_AS(LOG_API, CARD_EXPORT, "Unsupported mode! \n");
        return UNSUPPORTED_DATA;
    }
    return SUCCESS;
}

// Runs single sides through the engine on a copy of the record, which is kept from one side to the
// next. Of what changes in the copy, OutMode and the size go back to the caller; the page number
// and the cleared flags do not.
struct CardCrop {
    ExportFrame &frame;
    NIDATA ni = frame.ni; // as the engine sees the pages

    Outcome Crop(const CardSide &side, int nPage)
    {
        ni.InImage.CurPages = std::uint16_t(nPage);
        const auto [outcome, lCropStatus] = INT_DeskewCrop({frame, side.pSrc, side.pDes, ni}, nullptr);
        frame.ni.OutImage.OutMode = ni.OutImage.OutMode;
        WriteResultSize(frame.ni, int(ni.OutImage.ImageWidth), int(ni.OutImage.ImageHeight));
        // INT_DeskewCrop gives two statuses, since a later turn of the page may have replaced that
        // of the crop. If the crop recognised a card, its status is returned, because
        // CropBothSides chooses its way by it.
        if (outcome.Failed() || !IsCardStatus(lCropStatus))
            return outcome;
        QM_LOG_AS(LOG_ENGINE, CARD_EXPORT, "Detected the %s\n",
                  lCropStatus == SS_TAIWANIDCARDFRONT ? "front side: SS_TAIWANIDCARDFRONT"
                                                      : "rear side: SS_TAIWANIDCARDREAR");
        return {0, lCropStatus};
    }
};

// Crops the first side on the guess that it is the card's rear. The result goes to a block of its own first: if the
// side is the front it must be cropped again, and the caller's output buffer may be its source.
Outcome CropFirstAsRear(CardCrop &card, const CardSide &first)
{
    std::uint8_t *pTrial = nullptr;
    const Outcome outcome = card.Crop({first.pSrc, &pTrial}, 1);
    // The Buffer takes the block over before the first return, so it is released on each way out.
    const Buffer<std::uint8_t> trial(pTrial);
    // If the side is the front, the trial is dropped and the caller's buffers are still untouched,
    // ready for the second crop.
    if (outcome.Failed() || outcome.lStatus == SS_TAIWANIDCARDFRONT)
        return outcome;
    const ConstPage cropped = CroppedPageOf(pTrial, card.ni);
    Destination destination(first.pDes, SourceRegion(first.pSrc, card.ni));
    if (const Outcome made = destination.Make(cropped.nWidth, cropped.nHeight, cropped.format); made.Failed())
        return made;
    CopyPixels(cropped, destination.page);
    destination.HandOver();
    return outcome;
}

// If the first side is the rear, it is page 1 and the second side page 2. If it is the front, its
// trial is dropped, the second side is cropped as page 1 and the first side again as page 2.
Outcome CropBothSides(CardCrop &card, const CardSide &first, const CardSide &second)
{
    Outcome outcome = CropFirstAsRear(card, first);
    const bool bFrontFirst = outcome.lStatus == SS_TAIWANIDCARDFRONT;
    if (bFrontFirst) {
        QM_LOG_AS(LOG_API, CARD_EXPORT, "Single cropping according to the rear side.\n");
        outcome = card.Crop(second, 1);
    }
    if (!outcome.Failed())
        outcome = card.Crop(bFrontFirst ? first : second, 2);
    // A recognised card gives plain success, since with both sides there is no single status to
    // report. Otherwise the outcome of the last crop stands, be it a failure or a page that is no
    // card.
    return IsCardStatus(outcome.lStatus) ? SUCCESS : outcome;
}

Outcome CropCard(ExportFrame &frame, const CardSide &first, const CardSide &second)
{
    // Remembers which outputs were null on entry. After a failure, blocks that were made during
    // the call are freed and their pointers set back to null, while buffers that the caller
    // brought are kept.
    const std::array<std::uint8_t **, 2> ours = {first && !*first.pDes ? first.pDes : nullptr,
                                                 second && !*second.pDes ? second.pDes : nullptr};
    const Outcome outcome = RunOnCropEngine(frame, {__FILE_NAME__, __LINE__, CARD_EXPORT}, [&] {
        CardCrop card{frame};
        // Both settings are cleared in the copy, so the caller's record keeps them.
        card.ni.OutImage.AutoCrop &= std::uint8_t(~AUTOCROP_SIDES_APART);
        card.ni.OutImage.Merge2Side = 0;
        // A single side is page 1, whichever of the two it is, and its front or rear status
        // reaches the caller.
        return first && second ? CropBothSides(card, first, second) : card.Crop(first ? first : second, 1);
    });
    for (std::uint8_t **pDes : ours)
        if (pDes && outcome.Failed())
            FreeMemory(std::exchange(*pDes, nullptr));
    return outcome;
}
} // namespace

int32_t TaiwanIDCard(const uint8_t *pSrc1, const uint8_t *pSrc2, uint8_t **pDes1, uint8_t **pDes2, NIDATA *pNi, void *,
                     int32_t *pStatus)
{
    const CardSide first{pSrc1, pDes1}, second{pSrc2, pDes2};
    // At least one source is needed, and each source needs its own output: pSrc1 without pDes1 is
    // refused even if the second side is complete.
    const bool bBuffersFit = (pSrc1 || pSrc2) && (!pSrc1 || pDes1) && (!pSrc2 || pDes2);
    // If the buffers are wrong and the record is missing too, the buffers are what is reported.
    const ExportRules rules{.noRecord = bBuffersFit ? NO_RECORD : NO_BUFFER};
    return ExportFrame::Run({LOG_HERE, nullptr, pNi, pStatus, rules}, [&](ExportFrame &frame) {
        QM_LOG_AS(LOG_API, CARD_EXPORT, "In: pSrc1=%p, pSrc2=%p, pDes1=%p, pDes2=%p, pNi=%p\n", pSrc1, pSrc2, pDes1,
                  pDes2, pNi);
        if (!bBuffersFit) {
            LogIllegalBuffers("", first, second);
            return NO_BUFFER;
        }
        // The size is cleared before the record is checked, so a refused request leaves 0 by 0 and
        // not the size of an earlier page.
        WriteResultSize(frame.ni, 0, 0);
        const Outcome checked = CheckRecord(frame.ni, first, second);
        return checked.Failed() ? checked : CropCard(frame, first, second);
    });
}
