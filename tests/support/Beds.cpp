/*
 * Paints scans of papers on a bed from a description in millimetres, so that tests know exactly
 * where each paper lies. For each pixel near a paper, its centre is turned into the paper's own
 * coordinates; the distance to the edge then says how much of the pixel the paper covers, and the
 * surface says in which colour. Faults of the scanner, such as weak lamp ends, shifted colours,
 * streaks and noise, are laid over the finished picture. The reverse way, from a point of a paper
 * to its pixel, uses the same rounded sine and cosine.
 */
#include "support/Beds.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <numbers>
#include <stb/stb_image.h>
#include <stdexcept>

namespace
{
constexpr double INK = 30; // what black print gives back

// Rounded, so that no pixel hangs on the last bit of a sine, which processors disagree on.
struct Direction {
    double dSin, dCos;

    explicit Direction(double dDegrees)
        : dSin(Rounded(std::sin(dDegrees * std::numbers::pi / 180))),
          dCos(Rounded(std::cos(dDegrees * std::numbers::pi / 180)))
    {
    }
    // Keeps 40 binary places, steps of about 1e-12: far coarser than the differences between
    // processors, far finer than a pixel.
    static double Rounded(double d) { return std::round(d * 0x1p40) * 0x1p-40; }
};

const DrawnPage &PictureOf(const std::string &name)
{
    // Each picture is loaded once. A map never moves its entries, so the references and views
    // given out stay good when more pictures come in. After a failed load the entry stays empty,
    // and the next call tries again.
    static std::map<std::string, DrawnPage> pictures;
    DrawnPage &picture = pictures[name];
    if (!picture) {
        int nWidth = 0, nHeight = 0, nChannels = 0;
        // The 3 asks for RGB whatever the file holds, which the packed view below relies on.
        stbi_uc *pPixels = stbi_load((PAGES_FOLDER "/" + name).c_str(), &nWidth, &nHeight, &nChannels, 3);
        if (!pPixels)
            throw std::runtime_error("tests/pages has no " + name);
        picture = DrawnPage(PackedView(pPixels, nWidth, nHeight, Format::RGB));
        stbi_image_free(pPixels);
    }
    return picture;
}

// What a paper shows. Points are given from its centre.
class Surface
{
  public:
    Surface(const PaperOnBed &paper, double dPixel) : m_paper(paper)
    {
        if (!paper.szPage)
            return;
        m_picture = PictureOf(paper.szPage).View();
        // Picture pixels for each scan pixel, divided by 4. After an odd number of quarter turns
        // the picture's width runs along the paper's height. A picture 2100 pixels wide on 210 mm,
        // scanned at 150 dpi, has 1.69 of its pixels to one of the scan, and a spot of 0.42.
        m_dSpot = dPixel * m_picture.nWidth / (paper.nQuarterTurns % 2 ? paper.dHeight : paper.dWidth) / 4;
    }

    Colour At(double u, double v, double dInside) const
    {
        const Colour lit = LitAt(u, v, dInside);
        // The binding's reach less the distance from the left edge. The light falls with the
        // square of the depth: 1 where the shade begins, 0.79 halfway in, 0.15 at the edge itself.
        const double dIntoShade = m_paper.dBinding - m_paper.dWidth / 2 - u;
        if (m_paper.dBinding == 0 || dIntoShade <= 0)
            return lit;
        const double dDepth = dIntoShade / m_paper.dBinding, dLight = 1 - 0.85 * dDepth * dDepth;
        return {int(lit.byRed * dLight), int(lit.byGreen * dLight), int(lit.byBlue * dLight)};
    }

  private:
    Colour LitAt(double u, double v, double dInside) const
    {
        const Colour &paper = m_paper.colour;
        // Tests a square at the top right corner. DistanceToEdge cuts off its outer half along the
        // diagonal, so that only the triangle folded inwards shows the rear.
        if (m_paper.dFolded > 0 && std::max(m_paper.dWidth / 2 - u, m_paper.dHeight / 2 + v) < m_paper.dFolded)
            return {paper.byRed * 15 / 16, paper.byGreen * 15 / 16, paper.byBlue * 15 / 16}; // the corner's rear
        if (m_paper.szPage)
            return PrintAt(u / m_paper.dWidth + 0.5, v / m_paper.dHeight + 0.5);
        return m_paper.bPrinted && dInside > 8 && int(v + m_paper.dHeight) % 6 == 0 ? Colour(60) : paper;
    }

    // For shares of width and height. A lens sees a spot, not a point.
    Colour PrintAt(double x, double y) const
    {
        // Goes from the paper back to the picture. With one turn, the paper's top right corner (1,
        // 0) becomes (0, 0), the picture's top left, as a clockwise turn demands.
        for (int i = 0; i < m_paper.nQuarterTurns; ++i)
            x = std::exchange(y, 1 - x);
        if (m_paper.bOtherSide)
            x = 1 - x;
        double adLight[3] = {};
        for (const double dx : {-m_dSpot, m_dSpot})
            for (const double dy : {-m_dSpot, m_dSpot})
                AddLight(x * m_picture.nWidth - 0.5 + dx, y * m_picture.nHeight - 0.5 + dy, adLight);
        // The light is the sum of four samples of up to 255 each. It is spread between INK and the
        // paper's own level; from the other side only a twentieth of that contrast is left, so on
        // paper of 235 black print shines through as 225.
        const auto level = [&](double dLight, int nPaper) {
            const double dWhite = dLight / (4 * 255);
            return int(INK + (nPaper - INK) * (m_paper.bOtherSide ? 0.95 + 0.05 * dWhite : dWhite) + 0.5);
        };
        const Colour &paper = m_paper.colour;
        return {level(adLight[0], paper.byRed), level(adLight[1], paper.byGreen), level(adLight[2], paper.byBlue)};
    }

    // Mixed from the four pixels round the point.
    void AddLight(double x, double y, double (&adLight)[3]) const
    {
        // Stops just short of the last pixel, because its right and lower neighbours are read too:
        // in a picture 100 wide, x ends at 98.999 and the pixels mixed are 98 and 99.
        x = std::clamp(x, 0.0, m_picture.nWidth - 1.001);
        y = std::clamp(y, 0.0, m_picture.nHeight - 1.001);
        const double dx = x - int(x), dy = y - int(y);
        const std::uint8_t *pUpper = m_picture.Row(int(y)) + 3 * int(x), *pLower = pUpper + m_picture.nBytesPerLine;
        for (int i = 0; i < 3; ++i)
            adLight[i] += (pUpper[i] * (1 - dx) + pUpper[i + 3] * dx) * (1 - dy) +
                          (pLower[i] * (1 - dx) + pLower[i + 3] * dx) * dy;
    }

    const PaperOnBed &m_paper;
    ConstPage m_picture;
    double m_dSpot = 0; // a quarter of the scan's pixel, in pixels of the picture
};

// How much is gone from the bottom of a torn paper: more and more to the left, with teeth of two sizes.
double TornOff(const PaperOnBed &paper, double u)
{
    // Gives 0 to 1 from the place alone, so the same paper tears the same way in each run. Whole
    // steps get scrambled levels, and places between them are mixed from both neighbours.
    const auto teeth = [&](double dSize) {
        const double dPlace = u / dSize + 1000;
        const auto at = [](int n) { return double(unsigned(n) * 2654435761u >> 24) / 255; };
        return std::lerp(at(int(dPlace)), at(int(dPlace) + 1), dPlace - int(dPlace));
    };
    // At the left edge between half of dTorn and all of it, at the right edge nothing.
    return paper.dTorn * (0.5 - u / paper.dWidth) * (0.5 + 0.4 * teeth(11) + 0.1 * teeth(1.3));
}

// From a point, given from the paper's centre, to the nearest edge; less than 0 where there is no paper.
double DistanceToEdge(const PaperOnBed &paper, double u, double v)
{
    const double dSide = paper.dWidth / 2 - std::abs(u), dEnd = paper.dHeight / 2 - std::abs(v);
    double dInside = std::min(dSide, dEnd);
    const auto distance = [](double dX, double dY) { return std::sqrt(dX * dX + dY * dY); };
    // Only where both edges are nearer than the radius; there the arc counts instead of the sides.
    // With a radius of 5, the very corner is 5 - 7.07 = -2.07, so off the paper.
    if (paper.dRounded > 0 && std::max(dSide, dEnd) < paper.dRounded)
        dInside = paper.dRounded - distance(paper.dRounded - dSide, paper.dRounded - dEnd);
    // The distance to the diagonal of the fold. With a fold of 20, a point 5 from the right and 5
    // from the top gets (10 - 20) / 1.41 = -7.1 and is gone.
    if (paper.dFolded > 0)
        dInside =
            std::min(dInside, (paper.dWidth / 2 - u + paper.dHeight / 2 + v - paper.dFolded) / std::numbers::sqrt2);
    if (paper.dTorn > 0)
        dInside = std::min(dInside, paper.dHeight / 2 - v - TornOff(paper, u));
    for (const double dHole : {-40.0, 40.0})
        if (paper.bPunched)
            dInside = std::min(dInside, distance(u + paper.dWidth / 2 - 12, v - dHole) - 3);
    return dInside;
}

void Lay(DrawnPage &scan, const PaperOnBed &paper, double dPixel, double dShadow)
{
    const auto [dSin, dCos] = Direction(paper.dAngle);
    const double dRim = dPixel + 2 * dShadow;
    // Half the box around the turned paper, with a rim for the blended edge and the shadow. A
    // paper of 75 by 50 at -9 degrees reaches 41 mm to each side before the rim.
    const double dReachX = (paper.dWidth * std::abs(dCos) + paper.dHeight * std::abs(dSin)) / 2 + dRim;
    const double dReachY = (paper.dWidth * std::abs(dSin) + paper.dHeight * std::abs(dCos)) / 2 + dRim;
    const auto At = [&](double dMillimetres, int nSize) { return std::clamp(int(dMillimetres / dPixel), 0, nSize); };
    const Surface surface(paper, dPixel);
    const auto cover = [&](int x, int y, Colour top, double dCovered) {
        const Colour under = scan.At(x, y);
        const auto Mix = [&](int nTop, int nUnder) { return int(nUnder + (nTop - nUnder) * dCovered + 0.5); };
        scan.Set(x, y, {Mix(top.byRed, under.byRed), Mix(top.byGreen, under.byGreen), Mix(top.byBlue, under.byBlue)});
    };
    for (int y = At(paper.dCentreY - dReachY, scan.Height()); y < At(paper.dCentreY + dReachY, scan.Height()); ++y)
        for (int x = At(paper.dCentreX - dReachX, scan.Width()); x < At(paper.dCentreX + dReachX, scan.Width()); ++x) {
            const double dx = (x + 0.5) * dPixel - paper.dCentreX, dy = (y + 0.5) * dPixel - paper.dCentreY;
            // Turns the offset back by the paper's angle, the exact reverse of PlaceOnScan; the
            // two must change together.
            const double u = dx * dCos + dy * dSin, v = dy * dCos - dx * dSin;
            // An edge through the pixel's centre covers half of it, one half a pixel further out
            // all of it. This gives smooth edges at any angle.
            const double dInside = DistanceToEdge(paper, u, v), dCovered = std::min(dInside / dPixel + 0.5, 1.0);
            // The shadow has to come before the paper, since cover mixes with what is already
            // there. It is the paper's own outline moved right and down by half of dShadow,
            // blurred over dShadow, and takes at most 40% of the light.
            if (dShadow > 0 && dCovered < 1) {
                const double dShade = DistanceToEdge(paper, u - dShadow / 2, v - dShadow / 2) / dShadow + 0.5;
                cover(x, y, 0, 0.4 * std::clamp(dShade, 0.0, 1.0));
            }
            if (dCovered > 0)
                cover(x, y, surface.At(u, v, dInside), dCovered);
        }
}

void AddFallOff(DrawnPage &scan, double dFallOff)
{
    const Page page = scan.View();
    std::vector<double> light; // for each byte of a row
    for (int i = 0; i < page.RowBytes(); ++i) {
        // The whole-number division gives all bytes of a pixel the same light. With a fall-off of
        // 0.2 it is 1 in the middle, 0.95 halfway out and 0.8 at the ends.
        const double dFromCentre = 2.0 * (i / page.PixelBytes()) / page.nWidth - 1;
        light.push_back(1 - dFallOff * dFromCentre * dFromCentre);
    }
    for (int y = 0; y < page.nHeight; ++y)
        std::transform(light.begin(), light.end(), page.Row(y), page.Row(y),
                       [](double dLight, int nLevel) { return std::uint8_t(nLevel * dLight); });
}

void ShiftColours(DrawnPage &scan, double dRows)
{
    // Reads from a copy, because the row above has already been changed when its blue is needed.
    // The first and last rows lack a neighbour and stay as they are. Only adjacent rows are mixed,
    // so the shift must not exceed 1.
    const DrawnPage straight = scan;
    for (int y = 1; y + 1 < scan.Height(); ++y)
        for (int x = 0; x < scan.Width(); ++x) {
            const Colour colour = straight.At(x, y), above = straight.At(x, y - 1), below = straight.At(x, y + 1);
            scan.Set(x, y,
                     {int(std::lerp(colour.byRed, below.byRed, dRows)), colour.byGreen,
                      int(std::lerp(colour.byBlue, above.byBlue, dRows))});
        }
}

// Before the papers are laid, which keep it off themselves.
void AddLidShadow(DrawnPage &scan, const Bed &bed)
{
    const double dReach = bed.dLidShadow * bed.nDpi / 25.4;
    for (int y = 0; y < scan.Height(); ++y)
        for (int x = 0; x < scan.Width(); ++x) {
            // Counts from the nearest of the four borders; the shade is full there and fades
            // evenly to nothing at dReach.
            const int nFromBorder = std::min({x, y, scan.Width() - 1 - x, scan.Height() - 1 - y});
            if (nFromBorder < dReach)
                scan.Set(x, y, int(bed.nBacking * (1 - bed.dLidShade * (1 - nFromBorder / dReach))));
        }
}
} // namespace

DrawnPage ScanOfBed(const Bed &bed)
{
    const double dPixel = 25.4 / bed.nDpi;
    // Black and white is painted in grey and converted only at the end, since edges, shadows and
    // noise need levels between.
    const Format format = bed.format == Format::BW ? Format::GRAY : bed.format;
    DrawnPage scan(int(bed.dWidth / dPixel), int(bed.dHeight / dPixel), format, bed.nBacking, bed.nDpi);
    if (bed.dLidShadow > 0)
        AddLidShadow(scan, bed);
    for (const PaperOnBed &paper : bed.papers)
        Lay(scan, paper, dPixel, bed.dShadow);
    if (bed.dFallOff > 0)
        AddFallOff(scan, bed.dFallOff);
    if (bed.dColourShift > 0)
        ShiftColours(scan, bed.dColourShift);
    // Before the noise, so that the streaks are as grainy as the rest.
    for (const Streak &streak : bed.streaks)
        AddStreak(scan, streak);
    if (bed.nNoise > 0)
        scan.AddNoise(bed.nNoise);
    if (bed.format == Format::BW) {
        scan = scan.As(Format::BW);
        scan.ni.OutImage.OutMode = scan.ni.InImage.ScanMode;
    }
    scan.ni.InImage.ScanType = 0;
    scan.ni.InImage.BackgroundColor = std::uint8_t(bed.nBacking);
    return scan;
}

void AddStreak(DrawnPage &scan, const Streak &streak)
{
    const int xFirst = int(streak.dFromLeft / (25.4 / scan.ni.InImage.XRes));
    for (int i = 0; i < streak.nColumns; ++i) {
        // The column's middle on a scale from -1 to 1. Two columns lie at -0.5 and 0.5, so a soft
        // streak covers each with 0.75 of dCover.
        const double dFromMiddle = (2 * i + 1.0) / streak.nColumns - 1;
        const double dCover = streak.dCover * (streak.bSoft ? 1 - dFromMiddle * dFromMiddle : 1);
        const auto mix = [&](int nLevel) { return int(nLevel + (streak.nLevel - nLevel) * dCover); };
        for (int y = 0; y < scan.Height(); ++y) {
            const Colour colour = scan.At(xFirst + i, y);
            scan.Set(xFirst + i, y, {mix(colour.byRed), mix(colour.byGreen), mix(colour.byBlue)});
        }
    }
}

PixelPoint PlaceOnScan(const Bed &bed, const PaperOnBed &paper, double dRight, double dDown)
{
    const auto [dSin, dCos] = Direction(paper.dAngle);
    const double u = dRight - paper.dWidth / 2, v = dDown - paper.dHeight / 2;
    // Not rounded: pixel n reaches from n to n + 1, as Lay takes its centre at n + 0.5.
    return {(paper.dCentreX + u * dCos - v * dSin) * bed.nDpi / 25.4,
            (paper.dCentreY + u * dSin + v * dCos) * bed.nDpi / 25.4};
}

std::vector<PaperOnBed> ThreePapers()
{
    return {{52, 55, 70, 85, 4}, {153, 55, 75, 50, -9}, {105, 155, 120, 60, 0.8}};
}

MultiCropRequest RequestFor(const DrawnPage &scan, MultiCropOption option)
{
    // The request only looks at the pixels, so the scan has to outlive it.
    return {.scan = scan.View(),
            .resolution = ResolutionOf(scan.ni),
            .option = option,
            .IsAutoCrop = AUTOCROP_SEVERAL_DOCUMENTS | AUTOCROP_CROP,
            .background_in = scan.ni.InImage.BackgroundColor};
}
