// Decoding for a caller who may ask for one strip a call. Between two calls the decoder waits in a table under the id
// that the caller keeps. For the time of a call it is taken out, so that the lock is held only for a move, and neither
// a reset nor a second thread with the same id can free it under the hands of the first.
#include "base/Log.h"
#include "image/Destination.h"
#include "jpeg/Common.h"
#include "jpeg/Decoder.h"
#include "platform/Locks.h"

namespace jpeg
{
namespace
{
constexpr int IMAGE_IDS = 64;
constexpr LogForm DECODING = {LOG_API, "jpgDecoder"};

struct Slot {
    enum State { FREE, WAITING, AT_WORK } state = FREE;
    Decoder decoder;
};

// Never destroyed: the library resets it while the process ends.
constinit union Table {
    Slot aSlots[IMAGE_IDS]; // that of id 1 first

    constexpr Table() : aSlots() {}
    ~Table() {}
} table;

Slot *SlotOf(int nId)
{
    return nId >= 1 && nId <= IMAGE_IDS ? &table.aSlots[nId - 1] : nullptr;
}

// 0 when all are in use.
std::uint8_t jpgAssignImageId()
{
    const platform::Hold lock(platform::LOCK_JPEG_IDS);
    for (int nId = 1; nId <= IMAGE_IDS; ++nId)
        if (Slot &slot = *SlotOf(nId); slot.state == Slot::FREE) {
            slot.state = Slot::AT_WORK;
            return std::uint8_t(nId);
        }
    return 0;
}

// Swaps the decoder with that of the slot, if the slot is in the state expected.
bool Exchange(int nId, Slot::State expected, Slot::State next, Decoder &decoder)
{
    const platform::Hold lock(platform::LOCK_JPEG_IDS);
    Slot *pSlot = SlotOf(nId);
    if (!pSlot || pSlot->state != expected)
        return false;
    pSlot->state = next;
    std::swap(pSlot->decoder, decoder);
    pSlot->decoder.Memory().HangOn(0);
    decoder.Memory().HangOn(CurrentCall());
    return true;
}

Outcome WrongSequence(int nId)
{
    QM_LOG(DECODING, "Error!!ID=%d, Wrong Jpeg calling sequence.\n", nId);
    return ENGINE_FAILED;
}

// The place for the strip's lines, without its address yet.
Outcome PlanStrip(const JpegDecodeRequest &request, const Decoder &decoder, bool bGoesOn, int nId, Page &strip)
{
    const JpegPicture &picture = decoder.Picture();
    if (!decoder.UsesLibJpeg() && request.nStripStart > 0 && request.nStripLines >= picture.nHeight) {
        QM_LOG(DECODING, "Error!!ID=%d, Wrong Jpeg decoding lines: lPosY=%d, lStripLines=%d\n", nId,
               request.nStripStart, request.nStripLines);
        return BAD_DATA;
    }
    const int nLeft = picture.nHeight - request.nStripStart;
    strip.nHeight = request.nStripLines > 0 ? std::min(request.nStripLines, nLeft) : nLeft;
    if (bGoesOn && decoder.UsesLibJpeg())
        strip.nBytesPerLine = request.nBytesPerLine;
    if (strip.nBytesPerLine < strip.RowBytes()) {
        QM_LOG(DECODING, "Error!!Bad value: lBytesPerLine=%d\n", strip.nBytesPerLine);
        return ENGINE_FAILED;
    }
    return strip.Extent() <= UINT32_MAX ? SUCCESS : ENGINE_FAILED;
}

// What a picture needs before its first strip: an id if it stays open, and a stream of its own if the caller's may go.
Outcome PrepareNewPicture(JpegBytes stream, const Page &strip, bool bStaysOpen, std::uint8_t &byId, Decoder &decoder)
{
    if (bStaysOpen && (byId = jpgAssignImageId()) == 0) {
        QM_LOG_AS(LOG_API, "jpgAssignImageId", "Error!!Busy...MSGOut: %d\n", JPGMsg_Busy);
        return jpgTranslateMessage(JPGMsg_Busy);
    }
    const auto unStream = std::uintptr_t(stream.data()), unStrip = std::uintptr_t(strip.pPixels);
    const bool bOverwritten = strip && unStrip < unStream + stream.size() && unStream < unStrip + strip.Extent();
    return bStaysOpen || bOverwritten ? decoder.CopyStream() : SUCCESS;
}

// Leaves in byId the id of a picture that stays open.
Outcome jpgDecoder(const JpegDecodeRequest &request, std::uint8_t &byId, std::uint8_t **pDes, DecodedJpeg &decoded)
{
    Decoder decoder;
    bool bGoesOn = request.nStripStart > 0 && byId != 0;
    if (bGoesOn && !Exchange(byId, Slot::WAITING, Slot::AT_WORK, decoder))
        return WrongSequence(byId);
    bGoesOn = bGoesOn && decoder.NextLine() <= request.nStripStart; // lines that are past need a fresh start
    if (!bGoesOn) {
        jpgReset(byId);
        if (const Outcome opened = decoder.Open(request.stream, request.color); opened.Failed())
            return opened;
    }
    const JpegPicture picture = decoder.Picture();
    Page strip = PackedView(*pDes, picture.nWidth, 0, picture.format);
    decoded = {picture, strip.nBytesPerLine};
    if (request.nStripStart >= picture.nHeight) {
        jpgReset(byId);
        return bGoesOn ? SUCCESS : WrongSequence(byId);
    }

    Outcome outcome = PlanStrip(request, decoder, bGoesOn, byId, strip);
    const bool bStaysOpen = request.nStripStart + strip.nHeight < picture.nHeight;
    Destination destination(pDes);
    if (!outcome.Failed() && !bGoesOn)
        outcome = PrepareNewPicture(request.stream, strip, bStaysOpen, byId, decoder);
    if (!outcome.Failed())
        outcome = destination.Make(strip.nWidth, strip.nHeight, strip.format, strip.nBytesPerLine);
    if (!outcome.Failed())
        outcome = decoder.Skip(request.nStripStart - decoder.NextLine());
    if (!outcome.Failed())
        outcome = decoder.Read(destination.page);
    if (outcome.Failed())
        return outcome;

    destination.HandOver();
    decoded.nBytesPerLine = strip.nBytesPerLine;
    if (!bStaysOpen)
        jpgReset(byId);
    else if (!Exchange(byId, Slot::AT_WORK, Slot::WAITING, decoder))
        byId = 0; // it was reset meanwhile
    return outcome;
}
} // namespace
} // namespace jpeg

Outcome DecodeJpeg(const JpegDecodeRequest &request, std::uint8_t &byImageId, std::uint8_t **pDes, DecodedJpeg &decoded)
{
    const Outcome outcome = jpeg::jpgDecoder(request, byImageId, pDes, decoded);
    if (outcome.Failed())
        jpgReset(byImageId);
    return outcome;
}

void jpgReset(std::uint8_t &byImageId)
{
    jpeg::Slot closed; // freed when the lock is open again
    if (jpeg::Slot *pSlot = jpeg::SlotOf(std::exchange(byImageId, 0))) {
        const platform::Hold lock(platform::LOCK_JPEG_IDS);
        std::swap(*pSlot, closed);
    }
}

void ResetJpeg()
{
    QM_LOG_AS(LOG_STEP, "jpgReset", "LIBJPEG_VERSION=%d\n", 62);
    for (int nId = 1; nId <= jpeg::IMAGE_IDS; ++nId) {
        auto byId = std::uint8_t(nId);
        jpgReset(byId);
    }
}
