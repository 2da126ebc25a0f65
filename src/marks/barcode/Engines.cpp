/*
 * Loads one of two barcode libraries and runs searches through it. StartBarcodeEngine fills the
 * shared engine record with entry points, RecognizeBarcode chooses its path by which of them are
 * set, and EndBarcodeEngine clears them. Search answers with a block that ConvertResults turns
 * into the caller's list, while SearchBarcode is given the caller's list pointer itself.
 */
#include "image/DebugImage.h"
#include "marks/Barcode.h"
#include "marks/barcode/Bitmap.h"
#include "marks/barcode/Results.h"
#include "platform/Clock.h"
#include "platform/Heap.h"
#include "platform/Locks.h"
#include "platform/OutsideEngine.h"

using namespace barcode;

namespace
{
constexpr int SECOND_TRY_AFTER_MS = 5000;
constexpr LogWording RECOGNITION = {.szOut = "out \n\n", .head = LogHead::PLACE};

// Under LOCK_BARCODE.
struct {
    platform::OutsideEngine library;
    QMBarcodeSearch *Search = nullptr;
    QMInitializeBarcode *InitializeBarcode = nullptr;
    QMSearchBarcode *SearchBarcode = nullptr;
    QMTerminateBarcode *TerminateBarcode = nullptr;
} engine;

// False only for an engine that is there and says that it is not ready.
bool StartAccuBarcode()
{
    engine.library.LoadFromAnywhere("AccuBarcode.dll");
    engine.library.Find("SearchBarcode", engine.SearchBarcode);
    engine.library.Find("TerminateBarcode", engine.TerminateBarcode);
    // InitializeBarcode answers 0 when it is ready. Where it cannot be found the result is true as
    // well, so a machine without the library does not sit through the pause.
    return !engine.library.Find("InitializeBarcode", engine.InitializeBarcode) || engine.InitializeBarcode() == 0;
}

std::int32_t FarEdge(std::int32_t lFrom, std::int32_t lSize)
{
    // Added in 64 bits, because signed overflow in 32 would be undefined; a sum that is too large
    // wraps in the conversion. X 100 with Pixel 50 gives 150.
    return std::int32_t(std::int64_t(lFrom) + lSize);
}

Outcome AskDynamicBarcode(const Bitmap &bitmap, const BarcodeArea &area, BarcodeResultList **ppList)
{
    constexpr std::int32_t FIXED_LAST_ARGUMENT = 240;
    std::uint32_t unSize = bitmap.unSize;
    void *pBlock = engine.Search(bitmap.bytes.get(), bitmap.unSize, 0, area.X, area.Y, FarEdge(area.X, area.Pixel),
                                 FarEdge(area.Y, area.Line), area.Type, &unSize, FIXED_LAST_ARGUMENT);
    if (!pBlock)
        return SUCCESS;
    // The block is from the C heap, and a fault would lose it: the work is done on a copy.
    const std::size_t nSize = platform::HeapBlockSize(pBlock);
    const Buffer<std::uint8_t> copy = MakeBuffer<std::uint8_t>(nSize);
    if (copy)
        std::memcpy(copy.get(), pBlock, nSize);
    // Done whether or not the copy succeeded, so the engine's block is released on both ways out.
    platform::HeapFree(pBlock);
    return copy ? ConvertResults({copy.get(), nSize}, ppList) : NO_MEMORY;
}
} // namespace

void StartBarcodeEngine()
{
    const platform::Hold lock(platform::LOCK_BARCODE);
    if (engine.library.LoadFromAnywhere("DynamicBarcode.dll")) {
        engine.library.Find("Search", engine.Search);
    } else if (!StartAccuBarcode()) {
        if (engine.TerminateBarcode)
            engine.TerminateBarcode();
        engine.library.Unload();
        // The lock stays held through the pause, so other users of LOCK_BARCODE wait too.
        platform::SleepMilliseconds(SECOND_TRY_AFTER_MS);
        StartAccuBarcode(); // it is used whatever it answers now
    }
}

void EndBarcodeEngine()
{
    const platform::Hold lock(platform::LOCK_BARCODE);
    engine.library.Unload();
    // The entry points lead into the unloaded library and must not survive it; RecognizeBarcode
    // takes null for no engine.
    engine = {};
}

Outcome RecognizeBarcode(const BarcodeRequest &request, BarcodeResultList **ppList)
{
    const LogScope scope(LOG_PLAIN, LOG_HERE, RECOGNITION);
    const BarcodeArea &area = request.area;
    QM_LOG(PLAIN, "[line:%d] Recognize Barcode : Type=%d, X=%d, Y=%d, Pixel=%d, Line=%d, Param=%d\n", __LINE__,
           area.Type, area.X, area.Y, area.Pixel, area.Line, area.Param);
    SaveDebugImage(0, request.page, request.resolution, "barcode_in.tif");
    if (!engine.Search && !engine.SearchBarcode)
        return SUCCESS;
    const Bitmap bitmap = MakeBitmap(request.page, request.resolution);
    if (!bitmap.bytes)
        return NO_MEMORY;
    if (engine.Search)
        return AskDynamicBarcode(bitmap, area, ppList);
    // The engine's return value and the status that it writes through the pointer go back to the
    // caller unchanged.
    Outcome outcome;
    outcome.lResult =
        engine.SearchBarcode(bitmap.bytes.get(), ppList, request.pRecordForEngine, &area, &outcome.lStatus);
    return outcome;
}
