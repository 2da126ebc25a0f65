/*
 * Draws forms into a map of one byte per pixel, whose bits tell which kinds of stroke cover it.
 * Tables, rings and writing all end in Stroke, which scales, turns and clips. Page makes a picture
 * of the map as it stands, so shapes have to be drawn before it; ShareLeft holds a processed
 * picture against the map to see how much of a kind remains. Random choices come from Dice, so a
 * seed repeats them.
 */
#include "support/RuledForms.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <random>

namespace
{
// The distributions of the standard library differ between its makers; the generator does not.
class Dice
{
  public:
    explicit Dice(unsigned unSeed) : m_generator(unSeed) {}

    // From 0 to n - 1; n must be above 0.
    int Below(int n) { return int(m_generator() % unsigned(n)); }
    // In steps of a thousandth, without reaching dHigh: Between(2, 14) ends at 13.988.
    double Between(double dLow, double dHigh) { return dLow + (dHigh - dLow) * Below(1000) / 1000; }

  private:
    std::mt19937 m_generator;
};

void DrawAtRandom(RuledForm &form, Dice &dice, double x, double y)
{
    // Each call takes ten rolls, whichever shape it draws, so a change within one case does not
    // shift the shapes that follow. Three in four strokes are thin.
    const double dThickness = dice.Below(4) ? dice.Between(0.15, 0.6) : dice.Between(0.6, 2.2);
    const double dLength = dice.Between(10, 70), dPitch = dice.Between(2, 14), dAcross = dice.Between(1, 9);
    // Half of the slopes are nearly straight, up to about 3 degrees; the others go up to about 50.
    const double dSlope = dice.Below(2) ? dice.Between(-0.06, 0.06) : dice.Between(-1.2, 1.2);
    const int nFew = 1 + dice.Below(4), nMany = 2 + dice.Below(7);
    switch (dice.Below(9)) {
    case 0:
        form.Table(x, y, nMany, dPitch + 3, nFew + 1, dAcross + 3, dThickness);
        break;
    case 1:
        // A low strip of fields: dAcross is the height of all rows together, so 6 mm in 3 rows
        // gives 2 mm each. The next case is the same standing upright.
        form.Table(x, y, nMany, dPitch, nFew, dAcross / nFew, dThickness / 2);
        break;
    case 2:
        form.Table(x, y, nFew, dAcross / nFew, nMany, dPitch, dThickness / 2);
        break;
    case 3:
        form.Stroke(x, y, x + dLength, y + dSlope * dLength, dThickness);
        break;
    case 4:
        form.Stroke(x, y, x + dSlope * dLength, y + dLength, dThickness);
        break;
    case 5:
        // The base line lies 0.5 mm below the stroke, so the letters cross it.
        form.Stroke(x, y, x + dLength, y, dThickness).Write(x + 2, y + 0.5, dLength / nFew, dAcross, nMany);
        break;
    case 6:
        // Letters 3 mm high are 1.8 mm wide, so nothing is written when dAcross is below 3.6.
        form.Stroke(x, y, x, y + dLength, dThickness).Write(x - 1, y + dPitch, dAcross / 2, 3, nMany);
        break;
    case 7:
        form.Ring(x, y, dPitch, dThickness);
        break;
    default:
        form.Write(x, y, dLength, dAcross, nMany);
    }
}
} // namespace

// The map is sized by m_nWidth and m_nHeight, which must stay declared before it. 210 mm at 200
// dpi are 1653 pixels. A map of zeros is an empty page.
RuledForm::RuledForm(double dWidth, double dHeight, int nDpi, double dSkew)
    : m_nWidth(int(dWidth * nDpi / 25.4)), m_nHeight(int(dHeight * nDpi / 25.4)), m_nDpi(nDpi),
      m_dCosine(std::cos(dSkew * std::numbers::pi / 180)), m_dSine(std::sin(dSkew * std::numbers::pi / 180)),
      m_kinds(std::size_t(m_nWidth) * m_nHeight)
{
}

RuledForm &RuledForm::Stroke(double x0, double y0, double x1, double y1, double dThickness, std::uint8_t byKind)
{
    // From millimetres to pixels, turned about the middle of the page. As y runs downwards, a
    // positive skew turns clockwise.
    const auto onPage = [&](double x, double y) {
        x = x * m_nDpi / 25.4 - m_nWidth / 2, y = y * m_nDpi / 25.4 - m_nHeight / 2;
        return std::pair(m_nWidth / 2 + x * m_dCosine - y * m_dSine, m_nHeight / 2 + x * m_dSine + y * m_dCosine);
    };
    const auto [xFrom, yFrom] = onPage(x0, y0);
    const auto [xTo, yTo] = onPage(x1, y1);
    const double dx = xTo - xFrom, dy = yTo - yFrom, dLength = std::sqrt(dx * dx + dy * dy);
    const double dHalf = dThickness * m_nDpi / 25.4 / 2;
    // The bar is searched in overlapping squares along its middle, which spares the whole box
    // round a slanting line. At 200 dpi, 0.3 mm gives dHalf = 1.18 and nReach = 4, and steps less
    // than 4 pixels apart.
    const int nReach = int(2 * dHalf) + 2, nSteps = int(dLength / nReach) + 1;
    // A stroke without length draws nothing; dLength is a divisor below.
    for (int i = 0; i <= nSteps && dLength > 0; ++i) {
        const int xStep = int(xFrom + dx * i / nSteps), yStep = int(yFrom + dy * i / nSteps);
        for (int y = std::max(yStep - nReach, 0); y <= std::min(yStep + nReach, m_nHeight - 1); ++y) {
            for (int x = std::max(xStep - nReach, 0); x <= std::min(xStep + nReach, m_nWidth - 1); ++x) {
                // Distances along the bar and across it, by which each pixel is judged exactly.
                const double dAlong = ((x - xFrom) * dx + (y - yFrom) * dy) / dLength;
                const double dAcross = ((x - xFrom) * dy - (y - yFrom) * dx) / dLength;
                // The half thickness added at both ends closes the corners of tables. Kinds are
                // added up: where lines cross, the pixel holds LYING and UPRIGHT, 3.
                if (std::abs(dAcross) <= dHalf && dAlong >= -dHalf && dAlong <= dLength + dHalf)
                    m_kinds[std::size_t(y) * m_nWidth + x] |= byKind;
            }
        }
    }
    return *this;
}

RuledForm &RuledForm::Table(double x, double y, int nColumns, double dColumn, int nRows, double dRow, double dThickness)
{
    // One line more than there are rows, for the lower edge; likewise for the columns.
    for (int i = 0; i <= nRows; ++i)
        Stroke(x, y + i * dRow, x + nColumns * dColumn, y + i * dRow, dThickness, LYING);
    for (int i = 0; i <= nColumns; ++i)
        Stroke(x + i * dColumn, y, x + i * dColumn, y + nRows * dRow, dThickness, UPRIGHT);
    return *this;
}

RuledForm &RuledForm::Ring(double x, double y, double dRadius, double dThickness)
{
    // Larger rings get more sides: 20 at a radius of 2 mm, 52 at 10 mm. They are drawn as WRITING.
    const int nSides = 12 + int(4 * dRadius);
    for (int i = 0; i < nSides; ++i) {
        const double dFrom = 2 * std::numbers::pi * i / nSides, dTo = 2 * std::numbers::pi * (i + 1) / nSides;
        Stroke(x + dRadius * std::cos(dFrom), y + dRadius * std::sin(dFrom), x + dRadius * std::cos(dTo),
               y + dRadius * std::sin(dTo), dThickness);
    }
    return *this;
}

RuledForm &RuledForm::Write(double x, double y, double dLength, double dHeight, unsigned unSeed)
{
    Dice dice(unSeed);
    const double dWidth = 0.6 * dHeight;
    // Only whole letters: at a height of 3, each is 1.8 wide and the next starts 2.8 further on,
    // so 24 mm hold 8.
    for (double xLetter = x; xLetter + dWidth <= x + dLength; xLetter += dWidth + 1) {
        double xPen = xLetter + dice.Between(0, dWidth), yPen = y;
        // The pen goes up to the full height, back to the middle and up again, each stroke
        // starting where the last ended.
        for (const double yTo : {y - dHeight, y - dHeight * dice.Between(0.2, 0.6), y - dHeight * 0.9}) {
            const double xTo = xLetter + dice.Between(0, dWidth);
            Stroke(xPen, yPen, xTo, yTo, 0.35);
            xPen = xTo, yPen = yTo;
        }
    }
    return *this;
}

DrawnPage RuledForm::Page() const
{
    DrawnPage page(m_nWidth, m_nHeight, Format::BW, 255, m_nDpi);
    for (std::size_t i = 0; i < m_kinds.size(); ++i)
        if (m_kinds[i])
            page.Set(int(i % m_nWidth), int(i / m_nWidth), 0);
    page.ni.OutImage.LineTypeBeRemoved = FORMLINES_ALL;
    page.ni.OutImage.LinePixelLengthIn300dpi = -1;
    return page;
}

double RuledForm::ShareLeft(const ConstPage &result, std::uint8_t byKinds) const
{
    double dAll = 0, dBlack = 0;
    for (std::size_t i = 0; i < m_kinds.size(); ++i) {
        // Pixels shared with another kind are left out, since black there may rightly belong to
        // the other. With LYING alone, crossings do not count; with LYING | UPRIGHT they do.
        if (m_kinds[i] == 0 || (m_kinds[i] & ~byKinds))
            continue;
        const std::size_t x = i % m_nWidth;
        ++dAll;
        dBlack += !(result.Row(int(i / m_nWidth))[x / 8] & 0x80 >> x % 8);
    }
    // Without any such pixel this is 0 / 0, not a number, so ask for kinds that were drawn.
    return dBlack / dAll;
}

RuledForm FilledTable(double dWidth, double dHeight, int nDpi, double dSkew)
{
    constexpr double MARGIN = 10, COLUMN = 31, ROW = 9;
    // 210 by 297 mm gives 6 columns and 30 rows.
    const int nColumns = int((dWidth - 2 * MARGIN) / COLUMN), nRows = int((dHeight - 2 * MARGIN) / ROW);
    RuledForm form(dWidth, dHeight, nDpi, dSkew);
    form.Table(MARGIN, MARGIN, nColumns, COLUMN, nRows, ROW);
    for (int i = 0; i < nColumns * nRows; ++i) {
        const double x = MARGIN + i % nColumns * COLUMN, yLine = MARGIN + (i / nColumns + 1) * ROW;
        const bool bAcrossLine = i % 5 == 0;
        // Every fifth field is written from 4 mm above its lower line to 1 mm below it; the others
        // stay 2 mm clear of it. The number of the field is the seed, so the writing varies.
        form.Write(x + 3, yLine + (bAcrossLine ? 1 : -2), bAcrossLine ? 14 : 24, bAcrossLine ? 5 : 3, i);
    }
    return form;
}

RuledForm Hatched(double dWidth, double dHeight, int nDpi)
{
    RuledForm form(dWidth, dHeight, nDpi);
    // Starts left of the page to cover the lower left corner too. A step of 2 * sqrt2 sideways
    // puts lines at 45 degrees 2 mm apart.
    for (double x = -dHeight; x < dWidth; x += 2 * std::numbers::sqrt2)
        form.Stroke(x, 0, x + dHeight, dHeight, 0.3);
    return form;
}

RuledForm Rings(double dWidth, double dHeight, int nDpi)
{
    RuledForm form(dWidth, dHeight, nDpi);
    // Up to half the diagonal, so that the rings reach into the corners.
    for (double dRadius = 2; dRadius < std::hypot(dWidth, dHeight) / 2; dRadius += 2)
        form.Ring(dWidth / 2, dHeight / 2, dRadius, 0.3);
    return form;
}

DrawnPage RandomForm(unsigned unSeed, double dWidth, double dHeight, int nDpi)
{
    Dice dice(unSeed);
    RuledForm form(dWidth, dHeight, nDpi, dice.Below(4) ? dice.Between(-4, 4) : 0);
    // By area: 100 by 140 mm gets 2 to 22 shapes.
    for (int i = 2 + dice.Below(int(dWidth * dHeight / 700) + 1); i > 0; --i) {
        // Rolled on its own, because the order in which arguments are evaluated is not fixed.
        const double x = dice.Between(-10, dWidth - 10);
        DrawAtRandom(form, dice, x, dice.Between(-10, dHeight - 10));
    }
    DrawnPage page = form.Page();
    // Touches none, a sixtieth or a thirtieth as many places as there are pixels. Half become
    // white; the others turn black only next to black on the upper left, so ink grows from what is
    // there.
    for (int i = dice.Below(3) * page.Width() * page.Height() / 60; i > 0; --i) {
        const int x = dice.Below(page.Width()), y = dice.Below(page.Height());
        if (dice.Below(2))
            page.Set(x, y, 255);
        else if (page.At(std::max(x - 1, 0), std::max(y - 1, 0)) == Colour(0))
            page.Set(x, y, 0);
    }
    // Replaces the request that Page() has put into the record.
    page.ni.OutImage.LineTypeBeRemoved = std::uint8_t(dice.Below(2) ? FORMLINES_ALL : 2 + dice.Below(2));
    page.ni.OutImage.LinePixelLengthIn300dpi = std::int16_t(dice.Below(3) ? -1 : dice.Below(500));
    return page;
}
