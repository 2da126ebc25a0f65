/*
 * Runs small exports through ExportFrame::Run and compares the result and status with the codes
 * expected for good pages, missing buffers, faults and impossible sizes. FirstLevel stands in for
 * a real export: it writes a height, then copies the first source pixel into the width, so the
 * record shows whether the body ran and which byte it read. Later tests fault on purpose and then
 * look at the debug log, the crash log, the lock and the dumped images. The DebugLog objects set
 * the level for as long as they live, so each is created before the call it observes.
 */
#include "api/ExportFrame.h"

#include "base/CrashLog.h"
#include "support/DebugLog.h"
#include "support/Pages.h"
#include "support/ShortBuffer.h"

#include <algorithm>
#include <filesystem>
#include <gtest/gtest.h>
#include <thread>

namespace
{
// Not null, so it passes a null check, yet reading through it faults. That tells a bad pointer
// from a missing one.
const auto *const NOWHERE = reinterpret_cast<const std::uint8_t *>(16);

// An export as all are built: the level of the first pixel becomes the width of the result.
std::int32_t FirstLevel(const std::uint8_t *pSrc, std::uint8_t **, NIDATA *pNi, ExportRules rules,
                        std::int32_t *pStatus)
{
    return ExportFrame::Run({LOG_HERE, pSrc, pNi, pStatus, rules}, [](ExportFrame &frame) {
        // Written before the source is read, so a fault on the next line leaves a height of 1
        // behind. The lock test relies on this order.
        frame.ni.OutImage.ImageHeight = 1;
        frame.ni.OutImage.ImageWidth = *frame.Source().pPixels;
        return SUCCESS;
    });
}

// Faults inside the read, so SUCCESS is returned only if the fault did not happen, and the test
// then fails.
Outcome Fault()
{
    ReadEveryPage(NOWHERE, 1);
    return SUCCESS;
}
} // namespace

TEST(ExportFrame, AnswersEveryKindOfCallWithItsCodes)
{
    const DrawnPage page(80, 60, Format::GRAY, 99);
    // Codes set in the rules replace FAULTED only when the body itself faults. If the dump or the
    // probe meets the bad page first, the answer is NO_BUFFER or FAULTED, even with ERR_ENGINE in
    // the rules.
    const struct {
        const char *szName;
        std::uint32_t unDebug;
        const std::uint8_t *pSrc;
        bool bRecord;
        ExportRules rules;
        Outcome outcome;
    } CASES[] = {
        {"a page", 0, page.data(), true, {}, SUCCESS},
        {"no record", 0, nullptr, false, {}, NO_RECORD},
        {"neither, the source first", 0, nullptr, false, {.bSourceFirst = true}, NO_BUFFER},
        {"no memory behind the page", 0, NOWHERE, true, {}, FAULTED},
        {"the same, with codes of its own", 0, NOWHERE, true, {.fault = {ERR_ENGINE}}, {ERR_ENGINE}},
        {"the same, found by the dump", DEBUG_IMAGES | 3, NOWHERE, true, {.szSourceDump = "a.tif"}, NO_BUFFER},
        {"the same, found by the probe", 10, NOWHERE, true, {.fault = {ERR_ENGINE}}, FAULTED},
    };
    for (const auto &c : CASES) {
        SCOPED_TRACE(c.szName);
        const DebugLog log(c.unDebug);
        // A fresh copy for each case, so a width left by an earlier success cannot hide a body
        // that did not run.
        NIDATA ni = page.ni;
        EXPECT_EQ(Call(FirstLevel, c.pSrc, nullptr, c.bRecord ? &ni : nullptr, c.rules), c.outcome);
        // The same call without a status pointer must still return the same result code.
        EXPECT_EQ(FirstLevel(c.pSrc, nullptr, c.bRecord ? &ni : nullptr, c.rules, nullptr), c.outcome.lResult);
        EXPECT_EQ(+ni.OutImage.ImageWidth, c.outcome == SUCCESS ? 99u : 0u);
    }
    NIDATA ni = page.ni;
    EXPECT_EQ(FirstLevel(page.data(), nullptr, &ni, {.bNeedsStatus = true}, nullptr), ERR_BADVALUE);
    EXPECT_EQ(Call(FirstLevel, page.data(), nullptr, reinterpret_cast<NIDATA *>(16), ExportRules()), FAULTED);
    // A line count of 4294967295 has to be refused as NO_MEMORY before the body reads a pixel.
    ni.InImage.Line = 0xFFFFFFFF;
    EXPECT_EQ(Call(FirstLevel, page.data(), nullptr, &ni, ExportRules()), NO_MEMORY);
}

TEST(ExportFrame, FindsTheRegionOnlyWhereItCounts)
{
    // The region's first pixel and the buffer's first byte are different places here. They get 7
    // and 9, so the width tells which of them Source() pointed at.
    DrawnPage page = DrawnPage(20, 10, Format::XRGB).AsRegion(3, 2);
    *page.View().pPixels = 7;
    *page.data() = 9;
    FirstLevel(page.data(), nullptr, &page.ni, {.bRegion = true}, nullptr);
    EXPECT_EQ(+page.ni.OutImage.ImageWidth, 7u);
    FirstLevel(page.data(), nullptr, &page.ni, {}, nullptr);
    EXPECT_EQ(+page.ni.OutImage.ImageWidth, 9u);
}

TEST(ExportFrame, WritesToTheRecordOnlyWhenItHasChanged)
{
    DrawnPage page(8, 8);
    // Puts in advance what FirstLevel will produce from a white page, width 255 and height 1, so
    // the first call has nothing to change.
    WriteResultSize(page.ni, 255, 1);
    const ShortBuffer memory;
    auto *pNi = new (memory.get()) NIDATA(page.ni);
    // Has to follow the copy into the buffer. From here on a write to the record faults, even one
    // that stores the same value.
    mprotect(memory.get(), ShortBuffer::SIZE, PROT_READ);
    EXPECT_EQ(FirstLevel(page.data(), nullptr, pNi, {}, nullptr), 0);
    // The width would now become 3, so the record must be written and the write fails.
    page.Set(0, 0, 3);
    EXPECT_EQ(FirstLevel(page.data(), nullptr, pNi, {}, nullptr), ERR_EXCEPTION);
}

TEST(ExportFrame, NamesExportAndStepOfAFault)
{
    const DebugLog log(0x80000001);
    std::remove(CrashLogPath());
    NIDATA ni = {};
    // The source is null, yet the body still runs, because these rules do not ask for a source.
    // The debug log names the guarded step, while the crash log names the export alone.
    EXPECT_EQ(ExportFrame::Run({{"Here.cpp", 7, "DetectDogEar"}, nullptr, &ni, nullptr},
                               [](ExportFrame &frame) { return frame.Guard("DetectDogEar:cdcDetectDogEar", Fault); }),
              ERR_EXCEPTION);
    EXPECT_NE(log.Text().find("[Here.cpp:7] DetectDogEar In\n"), std::string::npos);
    EXPECT_NE(log.Text().find("Exception thrown by: DetectDogEar:cdcDetectDogEar\n"), std::string::npos);
    EXPECT_TRUE(ReadFile(CrashLogPath()).ends_with("Exception thrown by: DetectDogEar\n"));
}

TEST(ExportFrame, SomeExportsGoByAnotherNameInTheCrashLog)
{
    const StartedLibrary library;
    DrawnPage page(400, 400);
    const auto expectCrashOf = [&](const std::string &name, auto call) {
        std::remove(CrashLogPath());
        // Set again for each call, since the export gets the pointer's address and may change it.
        std::uint8_t *pDes = page.data();
        std::int32_t lStatus = 0;
        EXPECT_EQ(call(&pDes, &lStatus), ERR_EXCEPTION) << name;
        EXPECT_TRUE(ReadFile(CrashLogPath()).ends_with("Exception thrown by: " + name + "\n")) << name;
    };
    const MagnificationParameters correction = {};
    // Here the page is good and the parameters are the bad pointer, unlike the calls that pass
    // NOWHERE as their source.
    const ProofreadParameters *pProofread = reinterpret_cast<const ProofreadParameters *>(NOWHERE);
    expectCrashOf("GrayQuality",
                  [&](auto pDes, auto pStatus) { return AutoContrast(NOWHERE, pDes, &page.ni, nullptr, pStatus); });
    expectCrashOf("AutoOrientation", [&](auto pDes, auto pStatus) {
        return AutoOrientationOnlyDetectAngle(NOWHERE, pDes, &page.ni, nullptr, pStatus);
    });
    expectCrashOf("IMImageMagnification", [&](auto pDes, auto pStatus) {
        return ImageMagnification(NOWHERE, pDes, &page.ni, &correction, nullptr, pStatus);
    });
    expectCrashOf("IMImageMagnificationProofread", [&](auto, auto pStatus) {
        return ImageMagnificationProofread(page.data(), &page.ni, pProofread, nullptr, pStatus);
    });
}

TEST(ExportFrame, PutsAModuleInOrderAndOpensItsLockAfterAFault)
{
    // Static, because a lambda that becomes a plain function pointer cannot capture. It is set to
    // 0 below so that a repeated run starts afresh.
    static int nResets;
    nResets = 0;
    DrawnPage page(8, 8);
    const ExportRules rules = {.lock = platform::LOCK_CROP, .pfnAfterFault = [] { ++nResets; }};
    EXPECT_EQ(FirstLevel(NOWHERE, nullptr, &page.ni, rules, nullptr), ERR_EXCEPTION);
    EXPECT_EQ(+page.ni.OutImage.ImageHeight, 1u); // written before the fault
    // Runs on another thread, since a lock that its owner may take twice would let this thread in
    // even if it were still held. The good call must not reset again, so the count stays 1.
    std::jthread([&] { EXPECT_EQ(FirstLevel(page.data(), nullptr, &page.ni, rules, nullptr), 0); }).join();
    EXPECT_EQ(nResets, 1);
}

TEST(ExportFrame, DumpsEachImageInItsOwnFormat)
{
    const DebugLog log(DEBUG_IMAGES | 3);
    DrawnPage page(80, 60);
    // The last four digits take the place of XXXX in the file names, so 12345 gives 2345.
    page.ni.InImage.CurPages = 12345;
    const Export call{LOG_HERE, page.data(), &page.ni, nullptr, {.szSourceDump = "QMPCR_XXXX_pSrc.tif"}};
    ExportFrame::Run(call, [&](ExportFrame &frame) {
        return frame.Dump("QMPCR_XXXX_pDes.tif", PackedView(page.data(), 30, 20, Format::BW));
    });
    constexpr std::size_t HEADER = 168;
    EXPECT_EQ(std::filesystem::file_size(log.Folder() + "/QMPCR_2345_pSrc.tif"), HEADER + 80 * 60);
    // A black and white line of 30 pixels takes 4 bytes, so 20 lines add 80 bytes, against 4800
    // for the gray source.
    EXPECT_EQ(std::filesystem::file_size(log.Folder() + "/QMPCR_2345_pDes.tif"), HEADER + 4 * 20);
}
