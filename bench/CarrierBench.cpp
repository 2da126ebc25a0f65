// Two skewed A4 sides at 300 dpi: cropped singly as bare sheets, singly with the search for a carrier sheet, and
// merged.
#include "support/Pages.h"
#include "support/Team.h"

#include <benchmark/benchmark.h>

namespace
{
const DrawnPage &SideOfA4(bool bColor, bool bRear)
{
    // The sign of the angle also tells the sides apart: 2 gives page 1, the front, and -2 gives
    // page 2, the rear. An angle of 0 would count as a rear side.
    const auto draw = [](double dAngle) {
        DrawnPage scan =
            ScanOf(DrawnPage(2480, 3508, Format::GRAY, 235).Print(250, 300, 1980, 2900), {.dAngle = dAngle});
        scan.ni.InImage.ScanType = DUPLEX;
        scan.ni.InImage.CurPages = dAngle > 0 ? 1 : 2;
        scan.ni.OutImage.AutoCrop = AUTOCROP_CROP;
        scan.ni.OutImage.Rotate = ROTATE_DESKEW;
        scan.ni.OutImage.OutMode = 0;
        return scan;
    };
    // The colour pair is converted from the gray one, so both show the same content; gray must
    // therefore stay first in this declaration. The index is bRear: 0 for the front, 1 for the
    // rear.
    static const DrawnPage gray[] = {draw(2), draw(-2)}, color[] = {gray[0].As(Format::RGB), gray[1].As(Format::RGB)};
    return (bColor ? color : gray)[bRear];
}

// The work takes both sides and returns 0 on success, the reverse of a bool that means "done". The
// sides are fetched before the loop, so drawing them is not timed.
template <class Body> void TimePair(benchmark::State &state, Body work)
{
    const DrawnPage &front = SideOfA4(state.range(0), false), &rear = SideOfA4(state.range(0), true);
    const StartedLibrary library;
    const OnTeam team(int(state.range(1)));
    work(front, rear); // from then on the large blocks are kept
    for (auto _ : state)
        if (work(front, rear) != 0)
            state.SkipWithError("no page");
}

void BM_PairSingly(benchmark::State &state, int nAutoCrop)
{
    const auto crop = [=](const DrawnPage &scan) {
        NIDATA ni = scan.ni;
        // The flag is added to the AUTOCROP_CROP already set, on a copy of the record. With 0
        // nothing changes, and the search for a carrier sheet stays in.
        ni.OutImage.AutoCrop |= nAutoCrop;
        Result result;
        return DeskewCrop(scan.data(), &result.pDes, &ni, nullptr, nullptr);
    };
    // The rear is cropped only if the front returned 0. The two codes shrink to true or false,
    // which is enough for the comparison with 0 in TimePair.
    TimePair(state, [&](const DrawnPage &front, const DrawnPage &rear) { return crop(front) || crop(rear); });
}

void BM_PairMerged(benchmark::State &state, int nMerge)
{
    // One call handles both sides. It gets the front's record only; of the rear, just the pixels
    // are passed.
    TimePair(state, [=](const DrawnPage &front, const DrawnPage &rear) {
        NIDATA ni = front.ni;
        ni.OutImage.Merge2Side = std::uint8_t(MERGE_SIDES | nMerge);
        Result result;
        return Merge2Side(front.data(), &result.pDes, &ni, rear.data(), nullptr);
    });
}

void Pairs(benchmark::internal::Benchmark *pBench) // team 0: the library's own
{
    pBench->ArgNames({"color", "team"})->ArgsProduct({{0, 1}, {1, 0}})->Unit(benchmark::kMicrosecond)->UseRealTime();
}
} // namespace

// Bare and default differ in one flag, so the gap between their times is the price of the carrier
// search. The merged variants do both sides in one call and compare with either pair.
BENCHMARK_CAPTURE(BM_PairSingly, bare, AUTOCROP_NO_CARRIER_SHEET)->Apply(Pairs);
BENCHMARK_CAPTURE(BM_PairSingly, default, 0)->Apply(Pairs);
BENCHMARK_CAPTURE(BM_PairMerged, beside, 0)->Apply(Pairs);
BENCHMARK_CAPTURE(BM_PairMerged, vertical, MERGE_VERTICAL)->Apply(Pairs);
