// Each zone draws its own weight of print, paper, guilloches, glare of the laminate, blur, noise and JPEG quality. The
// characters are warped a little, one by one, since the printers of real documents have their own cuts of the typeface.
#include "Scanner.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <span>
#include <stb/stb_image.h>
#include <stb/stb_image_write.h>

namespace
{
struct Plane {
    int nWidth, nHeight;
    std::vector<float> values = std::vector<float>(std::size_t(nWidth) * nHeight);

    float &At(int x, int y) { return values[std::size_t(y) * nWidth + x]; }
};

struct Wave {
    double dHeight, dAlongX, dAlongY, dPhase;

    double At(double dX, double dY) const { return dHeight * std::sin(dAlongX * dX + dAlongY * dY + dPhase); }
};

Wave AnyWave(Dice &dice, double dMostHeight, double dShortest)
{
    const double dMost = 2 * std::numbers::pi / dShortest;
    // Braces draw the four numbers from left to right, which the arguments of a call would not
    // promise; the wave of a given seed depends on that order.
    return {dice.Between(0, dMostHeight), dice.Around(0, dMost), dice.Around(0, dMost), dice.Between(0, 7)};
}

struct Type {
    double dWidth, dHeight, dSlant;
    double dBolder; // by so many pixels on each side of a stroke
    double dWarp;
};

// Works backwards: for each pixel of the glyph's box it finds the point of the unwarped glyph that
// belongs there, and turns its distance from the outline into cover. Plane::At checks no range, so
// the whole box must lie on the plane.
void PrintGlyph(const Glyph &glyph, double dX, double dBaseline, const Type &type, Dice &dice, Plane &ink)
{
    constexpr double MIDDLE = 10; // above the baseline
    const double dWidth = type.dWidth * dice.Around(1, 0.06), dHeight = type.dHeight * dice.Around(1, 0.03);
    const double dSlant = type.dSlant + 0.025 * dice.Bell(), dTurn = dice.Around(0, 0.025);
    const double dBolder = type.dBolder + dice.Around(0, 0.08);
    const Wave sideways = AnyWave(dice, type.dWarp, 18), upwards = AnyWave(dice, type.dWarp, 18);
    const double dWaist = dice.Chance(0.6) ? dice.Around(0, 2.4) : 0; // bars, bowls and the tip of an "M" move with it
    const Wave swelling = AnyWave(dice, 0.2, 8);
    for (int y = int(dBaseline) + Glyph::TOP; y < int(dBaseline) + Glyph::TOP + Glyph::HEIGHT; ++y)
        for (int x = int(dX) + Glyph::LEFT; x < int(dX) + Glyph::LEFT + Glyph::WIDTH; ++x) {
            const double dDown = (y - dBaseline) / dHeight, dAside = (x - dX) / dWidth + dSlant * (dDown + MIDDLE);
            // A parabola that is 0 at the baseline and at 20 above it, and 1 halfway, where 10 *
            // 10 / 100 = 1. So foot and head stay in place while the waist moves by dWaist.
            const double dLift = dWaist * std::max(-dDown * (dDown + 2 * MIDDLE) / (MIDDLE * MIDDLE), 0.0);
            const double dDistance =
                glyph.Distance(dAside + sideways.At(x, y), dDown + dLift + dTurn * dAside + upwards.At(x, y));
            // An outline through the middle of a pixel gives half cover. With dBolder at 0.4 and
            // no swelling, a point 0.3 outside the outline gets 0.5 + 0.4 - 0.3 = 0.6.
            const auto fCover = float(std::clamp(0.5 + dBolder + swelling.At(x, y) - dDistance, 0.0, 1.0));
            // Boxes are 28 wide but stand about 20 apart, so they overlap; the maximum keeps the
            // neighbour's ink.
            ink.At(x, y) = std::max(ink.At(x, y), fCover);
        }
}

void PrintZone(const Printed &zone, const Typeface &typeface, Dice &dice, Plane &ink)
{
    const Type type = {.dWidth = zone.dPitch / 20 * dice.Around(1, 0.08),
                       .dHeight = zone.dHeight,
                       .dSlant = dice.Around(0, 0.04),
                       .dBolder = dice.Chance(0.5) ? dice.Between(-0.2, 0.4) : dice.Between(-0.55, 0.95),
                       .dWarp = dice.Between(0, 1.1)};
    // One bend serves the whole zone and is read at y = 0 for each line, so the lines curve
    // together.
    const Wave bend = AnyWave(dice, 1.5, 700);
    for (std::size_t nLine = 0; nLine < zone.lines.size(); ++nLine)
        for (std::size_t i = 0; i < zone.lines[nLine].size(); ++i) {
            const double dX = zone.dLeft + (double(i) + 0.5) * zone.dPitch + dice.Around(0, 0.6);
            const double dBaseline =
                zone.dFirstBaseline + double(nLine) * zone.dLineDistance + bend.At(dX, 0) + dice.Around(0, 0.3);
            PrintGlyph(typeface.at(zone.lines[nLine][i]), dX, dBaseline, type, dice, ink);
        }
}

// Fine wavy lines, side by side in any direction.
void PrintGuilloche(Dice &dice, Plane &paper)
{
    const double dAngle = dice.Chance(0.5) ? dice.Around(0, 0.3) : dice.Between(0, std::numbers::pi);
    const double dCosine = std::cos(dAngle), dSine = std::sin(dAngle);
    const double dDistance = dice.Between(4, 24), dThickness = dice.Between(0.5, 1.8),
                 dDepth = dice.Between(0.04, 0.35);
    const Wave wave = AnyWave(dice, 14, 35);
    for (int y = 0; y < paper.nHeight; ++y)
        for (int x = 0; x < paper.nWidth; ++x) {
            const double dAcross = (y * dCosine + x * dSine + wave.At(x, y)) / dDistance;
            const double dFromLine = std::abs(dAcross - std::floor(dAcross) - 0.5) * dDistance;
            paper.At(x, y) *= float(1 - dDepth * std::clamp(0.5 + dThickness / 2 - dFromLine, 0.0, 1.0));
        }
}

// Dust, and what has flaked off the print.
void Soil(Dice &dice, Plane &ink)
{
    for (int n = dice.Below(600); n > 0; --n) {
        const int x = dice.Below(ink.nWidth - 1), y = dice.Below(ink.nHeight - 1);
        // The cover replaces what was there: 0 takes print away and changes nothing on bare paper,
        // while the other values leave a speck.
        const auto fCover = float(dice.Chance(0.8) ? 0 : dice.Between(0.3, 1));
        ink.At(x, y) = ink.At(x + dice.Below(2), y + 1) = ink.At(x + 1, y + dice.Below(2)) = fCover;
    }
}

// Blurs in one direction: a step of 1 goes along the rows, a step of the plane's width down the
// columns. Both passes are needed for a full blur.
void Blur(Plane &plane, double dSigma, int nStep)
{
    constexpr int REACH = 4;
    double adWeights[2 * REACH + 1], dSum = 0;
    for (int k = -REACH; k <= REACH; ++k)
        dSum += adWeights[k + REACH] = std::exp(-k * k / (2 * dSigma * dSigma));
    const std::vector<float> sharp = plane.values;
    // Leaving out four steps at either end keeps sharp[i + k * nStep] within the plane, with k =
    // REACH as the pixel itself. Down the columns, the first and last four rows therefore stay
    // unblurred.
    const std::span inner = std::span(plane.values).subspan(REACH * nStep, sharp.size() - 2 * REACH * nStep);
    std::ranges::fill(inner, 0);
    for (int k = 0; k <= 2 * REACH; ++k)
        for (std::size_t i = 0; i < inner.size(); ++i)
            inner[i] += float(adWeights[k] / dSum) * sharp[i + k * nStep];
}

void PassThroughJpeg(const Page &scan, int nQuality)
{
    std::string stream;
    const auto append = [](void *pStream, void *pBytes, int nSize) {
        static_cast<std::string *>(pStream)->append(static_cast<char *>(pBytes), nSize);
    };
    stbi_write_jpg_to_func(append, &stream, scan.nWidth, scan.nHeight, 1, scan.pPixels, nQuality);
    int nWidth, nHeight, nChannels;
    std::uint8_t *pDecoded = stbi_load_from_memory(reinterpret_cast<const std::uint8_t *>(stream.data()),
                                                   int(stream.size()), &nWidth, &nHeight, &nChannels, 1);
    if (!pDecoded)
        throw std::bad_alloc();
    CopyPixels(PackedView(pDecoded, nWidth, nHeight), scan);
    stbi_image_free(pDecoded);
}
} // namespace

// Soil touches the ink alone, before it meets the paper; noise follows the blur, which would
// otherwise smooth it away; JPEG comes last, as in a scanner's file. The rows of scan must lie
// without gaps, since pixels are addressed by the width alone.
void ScanZone(const Printed &zone, const Typeface &typeface, Dice &dice, const Page &scan)
{
    Plane ink{scan.nWidth, scan.nHeight}, sheet = ink;
    PrintZone(zone, typeface, dice, ink);
    if (dice.Chance(0.3))
        Soil(dice, ink);

    // Ink stays at least 70 darker than the paper: paper of 150 allows ink up to 80. Paper above
    // 255 ends up white through the clamp below.
    const double dPaper = dice.Between(135, 265), dInk = dice.Between(0, std::min(dPaper - 70, 135.0));
    std::ranges::fill(sheet.values, float(dPaper));
    for (int n = dice.Below(3); n > 0; --n)
        PrintGuilloche(dice, sheet);
    const Wave tint = AnyWave(dice, 14, 25), glare = AnyWave(dice, 0.25, 120);
    for (int y = 0; y < sheet.nHeight; ++y)
        for (int x = 0; x < sheet.nWidth; ++x) {
            const double dGround = sheet.At(x, y) + tint.At(x, y), dCover = ink.At(x, y);
            // Glare of either sign weakens the print: full cover of ink 40 on ground 200 gives 200
            // - 0.75 * 160 = 80 where the glare is 0.25.
            sheet.At(x, y) =
                float(dGround + (dCover > 0 ? dCover * (1 - std::abs(glare.At(x, y))) * (dInk - dGround) : 0));
        }

    const double dSigma = dice.Between(0.25, dice.Chance(0.25) ? 1.6 : 1);
    Blur(sheet, dSigma + dice.Between(0, 0.25), 1); // the reader's own alignment resamples the rows
    Blur(sheet, dSigma, sheet.nWidth);
    const double dNoise = dice.Between(0, dice.Chance(0.3) ? 11 : 5);
    for (std::size_t i = 0; i < sheet.values.size(); ++i)
        scan.pPixels[i] = std::uint8_t(std::clamp(sheet.values[i] + dNoise * dice.Bell() + 0.5, 0.0, 255.0));
    if (dice.Chance(0.5))
        PassThroughJpeg(scan, 20 + dice.Below(70));
}
