// JpegCrop of an A4 colour page at 300 dpi, whole and in strips, beside the three calls that it stands for. Raw strips
// should cost little more than the raw page: one copy of it.
#include "jpeg/Jpeg.h"
#include "support/Pages.h"
#include "support/Team.h"

#include <benchmark/benchmark.h>

namespace
{
// The same skewed scan is cropped and straightened in three ways: by separate decode, crop and
// encode calls, by JpegCrop on JPEG strips, and by JpegCrop on raw rows. JpegScan cuts and
// compresses the strips before the timing starts. In both JpegCrop loops one NIDATA and one row
// counter go through all strips of a page, and only the last call gets a place for the result.
constexpr std::uint8_t QUALITY = 11;

DrawnPage Scan()
{
    // Drawn and turned once; each caller gets a copy with the crop and deskew settings.
    static const DrawnPage scan =
        ScanOf(DrawnPage(2480, 3508, Format::RGB, {225, 215, 190}).Print(200, 200, 2080, 3100), {.dAngle = 2});
    DrawnPage page = scan;
    page.ni.OutImage.AutoCrop = AUTOCROP_CROP | AUTOCROP_NO_CARRIER_SHEET;
    page.ni.OutImage.Rotate = ROTATE_DESKEW;
    return page;
}

struct JpegScan {
    NIDATA ni;
    std::vector<JpegStream> strips;

    explicit JpegScan(int nStripRows)
    {
        const DrawnPage scan = Scan();
        // The last strip takes what is left: 3508 rows in strips of 128 make 27 full ones and one
        // of 52. With JPEG_MAX_SIDE, a page no higher than that is a single strip.
        for (int y = 0; y < scan.Height(); y += nStripRows)
            EncodeJpeg(scan.View().Region(0, y, scan.Width(), std::min(nStripRows, scan.Height() - y)),
                       {{300, 300}, QUALITY}, strips.emplace_back());
        ni = scan.ni;
        // Tells the library that the input is JPEG; BM_JpegCropOfRows leaves it out for raw rows.
        ni.InImage.ScanMode |= JPEGACCESS;
        ni.OutImage.Color.Compression = JPEGCOMPRESSION;
        ni.OutImage.Color.JPEGQuality = QUALITY;
    }
};

void BM_DecodeCropEncode(benchmark::State &state)
{
    const StartedLibrary library;
    const OnTeam team(1);
    // One strip for the whole page, as the loop below decodes strips[0] alone.
    const JpegScan scan(JPEG_MAX_SIDE);
    for (auto _ : state) {
        NIDATA ni = scan.ni;
        Result raster, cropped, stream;
        auto ulSize = std::uint32_t(scan.strips[0].Count());
        std::int32_t lResult = JpegDecoder(scan.strips[0].begin(), &raster.pDes, &ni, &ulSize, nullptr);
        lResult |= DeskewCrop(raster.pDes, &cropped.pDes, &ni, nullptr, nullptr);
        // The encoder reads its source's layout from ni, which must therefore describe the cropped
        // raster, not the scan.
        DescribeSource(ni, cropped.View(ni, Format::RGB));
        if (lResult || JpegEncoder(cropped.pDes, &stream.pDes, &ni, &ulSize, nullptr))
            state.SkipWithError("no result");
    }
}

void BM_JpegCrop(benchmark::State &state)
{
    const StartedLibrary library;
    const OnTeam team(1);
    const JpegScan scan(int(state.range(0)));
    for (auto _ : state) {
        NIDATA ni = scan.ni;
        Result result;
        std::uint32_t ulSize = 0;
        std::int32_t lRows = 0;
        // Must be a reference: the last strip is recognised by its address.
        for (const JpegStream &strip : scan.strips)
            if (JpegCrop(strip.begin(), &strip == &scan.strips.back() ? &result.pDes : nullptr, &ni, &ulSize, nullptr,
                         std::uint32_t(strip.Count()), &lRows))
                state.SkipWithError("no result");
    }
}

void BM_JpegCropOfRows(benchmark::State &state)
{
    const StartedLibrary library;
    const OnTeam team(1);
    const DrawnPage scan = Scan();
    const int nStripRows = int(state.range(0));
    for (auto _ : state) {
        NIDATA ni = scan.ni;
        Result result;
        std::int32_t lRows = 0;
        for (int y = 0; y < scan.Height(); y += nStripRows) {
            const int nLeft = scan.Height() - y;
            // Tells how many rows this call brings. At 3508 rows in strips of 256, the fourteenth
            // call has 180 left and is the one that asks for the result.
            ni.InImage.Line = std::uint32_t(std::min(nStripRows, nLeft));
            if (JpegCrop(scan.View().Row(y), nLeft <= nStripRows ? &result.pDes : nullptr, &ni, nullptr, nullptr, 0,
                         &lRows))
                state.SkipWithError("no result");
        }
    }
}
} // namespace

BENCHMARK(BM_DecodeCropEncode)->Unit(benchmark::kMillisecond);
BENCHMARK(BM_JpegCrop)->ArgName("strip rows")->Arg(JPEG_MAX_SIDE)->Arg(128)->Unit(benchmark::kMillisecond);
BENCHMARK(BM_JpegCropOfRows)
    ->ArgName("strip rows")
    ->Arg(JPEG_MAX_SIDE)
    ->Arg(256)
    ->Arg(64)
    ->Arg(16)
    ->Unit(benchmark::kMillisecond);
