// Hue and saturation of the paper are the peaks of their histograms. Its value is looked for near that of some pixels
// which have this very hue and saturation, since dark print may share them.
#include "analysis/kind/PaperColor.h"

#include "base/Threads.h"
#include "platform/Vectors.h"

#include <array>
#include <atomic>
#include <optional>
#include <span>

namespace pagekind
{
namespace
{
constexpr int HUES = 361, PERCENTS = 101;
constexpr int NEUTRAL_BELOW = 6; // saturation

// A piece of a row, small enough for the first cache: a plane for the whole page would have twice the page's size.
struct HsvPiece {
    static constexpr int MAX_PIXELS = 1024;
    int nPixels;
    std::uint16_t aunHue[MAX_PIXELS], aunSaturation[MAX_PIXELS], aunValue[MAX_PIXELS];
};

VECTOR_FORMS void ConvertPiece(HsvPiece &piece, const ConstPage &rgb, int x, int y)
{
    const std::uint8_t *pRGB = rgb.Row(y) + 3 * x;
    const int nPixels = piece.nPixels = std::min(rgb.nWidth - x, int(HsvPiece::MAX_PIXELS));
#pragma omp simd
    for (int i = 0; i < nPixels; ++i) {
        const auto [nHue, nSaturation, nValue] = PercentHsv(pRGB[3 * i], pRGB[3 * i + 1], pRGB[3 * i + 2]);
        piece.aunHue[i] = std::uint16_t(nHue);
        piece.aunSaturation[i] = std::uint16_t(nSaturation);
        piece.aunValue[i] = std::uint16_t(nValue);
    }
}

struct Histograms {
    std::array<std::uint32_t, HUES> hue = {};
    std::array<std::uint32_t, PERCENTS> saturation = {}, value = {};
};

void AddAtomically(std::span<std::uint32_t> sums, std::span<const std::uint32_t> counts)
{
    for (std::size_t i = 0; i < sums.size(); ++i)
        if (counts[i] != 0)
            std::atomic_ref(sums[i]).fetch_add(counts[i], std::memory_order_relaxed);
}

void CountBand(Histograms &sums, const ConstPage &rgb, int yFrom, int yTo)
{
    // Neighbours are mostly alike: in a single set of bins each count would wait for the one before.
    std::array<Histograms, 4> sets;
    HsvPiece piece;
    const auto count = [&](Histograms &set, int i) {
        ++set.hue[piece.aunHue[i]];
        ++set.saturation[piece.aunSaturation[i]];
        ++set.value[piece.aunValue[i]];
    };
    for (int y = yFrom; y < yTo; ++y)
        for (int x = 0; x < rgb.nWidth; x += HsvPiece::MAX_PIXELS) {
            ConvertPiece(piece, rgb, x, y);
            const int nPixels = piece.nPixels;
            int i = 0;
            while (i + int(sets.size()) <= nPixels)
                for (Histograms &set : sets)
                    count(set, i++);
            while (i < nPixels)
                count(sets[0], i++);
        }
    for (const Histograms &set : sets) {
        AddAtomically(sums.hue, set.hue);
        AddAtomically(sums.saturation, set.saturation);
        AddAtomically(sums.value, set.value);
    }
}

// The lowest bin that holds the most together with its two neighbours. The last bin is in none of the sums.
int SmoothedPeak(std::span<const std::uint32_t> bins)
{
    const auto smoothed = [&](int i) { return bins[i - 1] + bins[i] + bins[i + 1]; };
    int nPeak = 1;
    for (int i = 2; i < int(bins.size()) - 2; ++i)
        if (smoothed(i) > smoothed(nPeak))
            nPeak = i;
    return nPeak;
}

// The value at the end of the first four pixels in succession that have this hue and saturation. Dark ones among them
// are passed over, and a run goes on in the next row.
std::optional<int> ValueOfFirstRun(const ConstPage &rgb, int nHue, int nSaturation)
{
    constexpr int RUN = 4, DARK_UP_TO = 20;
    HsvPiece piece;
    int nRun = 0;
    for (int y = 0; y < rgb.nHeight; ++y)
        for (int x = 0; x < rgb.nWidth; x += HsvPiece::MAX_PIXELS) {
            ConvertPiece(piece, rgb, x, y);
            for (int i = 0; i < piece.nPixels; ++i) {
                const bool bSame = (piece.aunHue[i] == nHue) & (piece.aunSaturation[i] == nSaturation);
                nRun = (nRun + (piece.aunValue[i] > DARK_UP_TO)) * bSame;
                if (nRun == RUN)
                    return piece.aunValue[i];
            }
        }
    return {};
}

// The fullest bin within 10 of nStart. The upper end of the search moves along with the fullest bin so far.
int PeakNear(std::span<const std::uint32_t> bins, int nStart)
{
    constexpr int REACH = 10;
    int nPeak = nStart;
    for (int i = std::max(nStart - REACH, 0); i < nPeak + REACH && i < int(bins.size()); ++i)
        if (bins[i] > bins[nPeak])
            nPeak = i;
    return nPeak;
}
} // namespace

Hsv AutoColorHSVHistograms(const ConstPage &rgb)
{
    Histograms histograms;
    ForBands(rgb.nHeight, [&](int yFrom, int yTo) { CountBand(histograms, rgb, yFrom, yTo); });
    const int nHue = SmoothedPeak(histograms.hue), nSaturation = SmoothedPeak(histograms.saturation);
    if (nSaturation < NEUTRAL_BELOW)
        return {nHue, nSaturation, 1};
    const std::optional<int> nValue = ValueOfFirstRun(rgb, nHue, nSaturation);
    return {nHue, nSaturation, nValue ? PeakNear(histograms.value, *nValue) : SmoothedPeak(histograms.value)};
}
} // namespace pagekind
