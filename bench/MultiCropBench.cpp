// Three documents on an A4 bed at 300 dpi. The measure is BM_CopyOfPage at 8 bits.
#include "support/Beds.h"
#include "support/Team.h"

#include <benchmark/benchmark.h>

namespace
{
// A bed with three tilted documents is split by MultiCropDeskew directly, with three options, and
// by the DeskewCrop export, whose further documents are fetched one after another. Both run in
// colour and gray, alone and on the team, and check the number of documents in each pass. The beds
// are drawn once and shared, so callers must not change them.
const DrawnPage &BedOfThree(bool bColor)
{
    static const DrawnPage color = ScanOfBed(
        {210, 297, 300, Format::RGB, 18, 3, {{60, 75, 90, 130, 4}, {165, 70, 54, 86, -9}, {105, 225, 180, 110, 1.5}}});
    // Made from the colour bed, so both depths show the same documents.
    static const DrawnPage gray = color.As(Format::GRAY);
    return bColor ? color : gray;
}

void BM_MultiCrop(benchmark::State &state)
{
    constexpr MultiCropOption OPTIONS[] = {MCD_STRAIGHTEN, MCD_SWITCH_BACKGROUND, MCD_DETECT_ONLY};
    // The option also decides the expected count: one document if the cut is BACKGROUND, otherwise
    // three.
    const MultiCropOption &option = OPTIONS[state.range(2)];
    const StartedLibrary library;
    const OnTeam team(int(state.range(0)));
    const MultiCropRequest request = RequestFor(BedOfThree(state.range(1) == 24), option);
    MultiCropDeskew(request); // the first scan pays for fresh memory
    for (auto _ : state)
        if (MultiCropDeskew(request).nDocuments != (option.cut == MultiCropCut::BACKGROUND ? 1 : 3))
            state.SkipWithError("not the three documents");
}

// As a driver calls it: the export, and the two documents that wait.
void BM_DeskewCropOfBed(benchmark::State &state)
{
    const StartedLibrary library;
    const OnTeam team(int(state.range(0)));
    const DrawnPage &scan = BedOfThree(state.range(1) == 24);
    const auto cropAndFetch = [&] {
        NIDATA ni = scan.ni;
        ni.OutImage.AutoCrop = AUTOCROP_CROP | AUTOCROP_SEVERAL_DOCUMENTS;
        ni.OutImage.Rotate = ROTATE_DESKEW;
        Result result;
        // Status 2 stands for the two documents that still wait after the first.
        if (Call(DeskewCrop, scan.data(), &result.pDes, &ni) != Outcome{0, 2})
            state.SkipWithError("not the three documents");
        // The call in the condition does the work. It gets no source, as the documents come from
        // the crop before, and the loop ends once the status is no longer positive.
        while (Call(GetMultipleImage, nullptr, &result.pDes, &ni).lStatus > 0) {
        }
    };
    // An untimed first round, so that one-time costs stay out of the measure.
    cropAndFetch();
    for (auto _ : state)
        cropAndFetch();
}
} // namespace

// team 0: the library's own
BENCHMARK(BM_MultiCrop)
    ->ArgNames({"team", "bits", "option"})
    ->ArgsProduct({{1, 0}, {8, 24}, {0, 1, 2}})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(BM_DeskewCropOfBed)
    ->ArgNames({"team", "bits"})
    ->ArgsProduct({{1, 0}, {8, 24}})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
