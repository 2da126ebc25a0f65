/*
 * Makes random travel documents, draws them as scans and collects what the reader finds in them.
 * AnyZoneText builds the lines of a zone together with the expected texts by field code.
 * DrawDocument strokes these lines onto a Canvas, which holds ink coverage, and turns the coverage
 * into pixels. ZoneResult runs the reader on such a page, and FirstReadings returns its texts in
 * the same form as the expected ones, so that the two can be compared.
 */
#include "support/Zones.h"

#include <algorithm>
#include <cmath>
#include <complex>
#include <numbers>
#include <random>
#include <sstream>

namespace
{
using Point = std::complex<double>; // millimetres, or pixels; y points down

// Strokes of points, each a column from 0 to 8 and a height from 0 to c. After a "~" the corners are rounded.
const std::map<char, const char *> STROKES = {
    {'0', "~4c8c868000060c4c"},
    {'1', "195c50"},
    {'2', "~1b3c8c88140100 0080"},
    {'3', "0c7c37 ~3787803001"},
    {'4', "4c0383 6660"},
    {'5', "7c2c17 ~1787823010"},
    {'6', "~6c16040080872715"},
    {'7', "0c8c ~8c3530"},
    {'8', "~47191c7c7947 ~470500808547"},
    {'9', "~2076888c0c056577"},
    {'A', "004c80 1373"},
    {'B', "0c00 ~0c4c7c774707 ~074787804000"},
    {'C', "~7a6c1c106072"},
    {'D', "1c10 ~1c4c89834010"},
    {'E', "8c1c1080 1767"},
    {'F', "7c1c10 1767"},
    {'G', "~7a6c0c006081 818555"},
    {'H', "0c00 8c80 0686"},
    {'I', "1c7c 4c40 1070"},
    {'J', "~6c66601013"},
    {'K', "1c10 7c1680"},
    {'L', "1c1080"},
    {'M', "000c468c80"},
    {'N', "000c808c"},
    {'O', "~4c6c8884602004082c4c"},
    {'P', "000c ~0c4c8c854505"},
    {'Q', "~4c7c72020c4c 4480"},
    {'R', "000c ~0c4c7c764606 3670"},
    {'S', "~7a6c1c0884802002"},
    {'T', "0c8c 4c40"},
    {'U', "~0c060080868c"},
    {'V', "0c408c"},
    {'W', "0c1047708c"},
    {'X', "1c70 7c10"},
    {'Y', "0c468c 4640"},
    {'Z', "1c7c1070"},
    {'<', "8b0681"},
};

constexpr double PITCH = 2.54, PEN = 0.36;

// All in millimetres. The last baseline is measured from the top edge, and earlier lines lie above
// it at the line distance.
struct Sheet {
    double dWidth, dHeight, dLastBaseline, dLineDistance;
};

Sheet SheetOf(std::uint32_t unForm)
{
    switch (unForm) {
    case MRD_PASSPORT:
        return {125, 88, 81, 6.35};
    case MRD_VISA_44:
        return {120, 80, 74, 6.35};
    case MRD_VISA_36:
        return {105, 74, 68, 6.35};
    default:
        return {85.6, 54, 50.5, 4.23};
    }
}

// Cuts each inner corner twice and keeps both ends. A corner at (4,0) between (0,0) and (4,4)
// becomes (3,0) and (4,1) in the first pass. A closed stroke therefore stays sharp where it starts
// and ends, unless that point lies on a straight side, as in '0'.
std::vector<Point> Rounded(std::vector<Point> points)
{
    for (int nPass = 0; nPass < 2; ++nPass) {
        std::vector<Point> cut = {points.front()};
        for (std::size_t i = 1; i + 1 < points.size(); ++i)
            for (const Point neighbour : {points[i - 1], points[i + 1]})
                cut.push_back(0.75 * points[i] + 0.25 * neighbour);
        cut.push_back(points.back());
        points = cut;
    }
    return points;
}

// How much of each pixel the ink covers.
struct Canvas {
    int nWidth, nHeight;
    // As a complex number, millimetre is the step on the scan for one millimetre to the right on
    // the document, so one multiplication both scales and turns a point.
    Point origin, millimetre; // of the document on the scan
    std::vector<float> cover = std::vector<float>(std::size_t(nWidth) * nHeight);

    void Line(Point from, Point to, double dPen, double dDensity = 1)
    {
        const Point a = origin + from * millimetre, b = origin + to * millimetre;
        const double dRadius = std::abs(millimetre) * dPen / 2, dSoft = std::abs(millimetre) * 0.2;
        // The box around the line with its soft edge, clipped to the canvas, so ink outside is
        // dropped.
        const auto range = [&](double dA, double dB, int nSize) {
            return std::pair(std::max(int(std::min(dA, dB) - dRadius - dSoft), 0),
                             std::min(int(std::max(dA, dB) + dRadius + dSoft) + 1, nSize));
        };
        const auto [xFrom, xTo] = range(a.real(), b.real(), nWidth);
        const auto [yFrom, yTo] = range(a.imag(), b.imag(), nHeight);
        // The real part of p * along is how far p lies along the line, 0 at a and 1 at b. Clamping
        // it gives round ends. The two ends must differ, or this divides by zero.
        const Point along = 1.0 / (b - a);
        for (int y = yFrom; y < yTo; ++y)
            for (int x = xFrom; x < xTo; ++x) {
                const Point p = Point(x, y) - a, aside = p - std::clamp((p * along).real(), 0.0, 1.0) * (b - a);
                // Half covered exactly on the edge of the pen, full from dSoft / 2 inside it and
                // none from dSoft / 2 outside.
                const double dCover = std::clamp(0.5 + (dRadius - std::sqrt(std::norm(aside))) / dSoft, 0.0, 1.0);
                float &fCover = cover[std::size_t(y) * nWidth + x];
                // The larger value, not the sum, so joints and crossings of strokes get no darker
                // than the strokes.
                fCover = std::max(fCover, float(dCover * dDensity));
            }
    }

    void Write(char chChar, Point baseline, double dPen)
    {
        const double dRow = chChar <= '9' ? 0.192 : 0.176; // digits are higher than letters
        std::istringstream strokes(STROKES.at(chChar));
        for (std::string stroke; strokes >> stroke;) {
            std::vector<Point> points;
            // Skips the "~", then takes pairs of column and height. Column 4 is the middle of the
            // character. Half a standard pen is added to the height, so that the ink and not its
            // centre line stands on the baseline.
            for (std::size_t i = stroke[0] == '~'; i < stroke.size(); i += 2)
                points.push_back(baseline + Point((stroke[i] - '4') * 0.16,
                                                  -PEN / 2 - std::stoi(stroke.substr(i + 1, 1), nullptr, 16) * dRow));
            if (stroke[0] == '~')
                points = Rounded(points);
            for (std::size_t i = 1; i < points.size(); ++i)
                Line(points[i - 1], points[i], dPen);
        }
    }
};

std::string Filled(std::string text, std::size_t nLength)
{
    text.resize(nLength, '<');
    return text;
}

std::string Checked(const std::string &text)
{
    return text + CheckDigitOf(text);
}
} // namespace

// The weights 7, 3, 1 repeat along the text; digits count as themselves, letters from A = 10 to Z
// = 35, and '<' as 0. "AB2" gives 70 + 33 + 2 = 105, so '5'. Other characters make std::stoi
// throw.
char CheckDigitOf(const std::string &text)
{
    int nSum = 0;
    for (std::size_t i = 0; i < text.size(); ++i)
        nSum += (text[i] == '<' ? 0 : std::stoi(text.substr(i, 1), nullptr, 36)) * ("731"[i % 3] - '0');
    return char('0' + nSum % 10);
}

ZoneText AnyZoneText(std::uint32_t unForm, unsigned unSeed)
{
    std::mt19937 random(unSeed);
    const std::string LETTERS = "ABCDEFGHIJKLMNOPQRSTUVWXYZ", DIGITS = "0123456789", BOTH = LETTERS + DIGITS + DIGITS;
    // Plain remainders of the engine's numbers, whose sequence the standard fixes, so a seed gives
    // the same text with any library. Both length limits are included.
    const auto any = [&](const std::string &alphabet, unsigned unLeast, unsigned unMost) {
        std::string text(unLeast + random() % (unMost - unLeast + 1), ' ');
        std::ranges::generate(text, [&] { return alphabet[random() % alphabet.size()]; });
        return text;
    };
    const auto country = [&] {
        return std::string("GBRFRAUSAJPNNLDCHEBRAKORMEXZAFQATSWEIND").substr(random() % 13 * 3, 3);
    };
    const bool bCard = unForm == MRD_IDCARD, bPassport = unForm == MRD_PASSPORT;
    const unsigned unLength = bCard ? 30 : unForm == MRD_VISA_36 ? 36 : 44;
    // What is left of the line. In a visa 28 characters come first: number 9 + 1, nationality 3,
    // dates and sex 15. That leaves 16 of 44 or 8 of 36. A passport needs two more for check
    // digits, hence 14.
    const unsigned unOptional = bCard ? 11 : bPassport ? 14 : unLength - 28;

    // At most 10 + 2 + 8 + 1 + 8 = 29 characters with the fillers, which fits a card's line of 30,
    // so Filled never cuts a name.
    const std::vector<std::string> parts = {any(LETTERS, 3, 10), any(LETTERS, 3, 8), any(LETTERS, 2, 8)};
    const std::string name = parts[0] + "<<" + parts[1] + "<" + parts[2];
    const std::string state = country(), nationality = country(), number = Filled(any(BOTH, 8, 9), 9);
    const std::string birth = any(DIGITS, 6, 6), expiry = any(DIGITS, 6, 6), sex = any("FM<", 1, 1);
    const std::string optional = Filled(any(BOTH, 0, unOptional), unOptional),
                      dates = Checked(birth) + sex + Checked(expiry);
    ZoneText text = {unForm, {}, {}};
    std::vector<std::vector<std::string>> fields;
    if (bCard) {
        const std::string upper = Filled(any(BOTH, 0, 15), 15), first = Checked(number) + upper;
        // The overall digit covers the number, both dates and the optional parts with their check
        // digits, but neither sex nor nationality.
        const char chDigit = CheckDigitOf(first + Checked(birth) + Checked(expiry) + optional);
        text.lines = {any("ACI", 1, 1) + "<" + state + first, dates + nationality + optional + chDigit,
                      Filled(name, 30)};
        fields = {{state},  {number},      {upper},    {birth},         {sex},
                  {expiry}, {nationality}, {optional}, {text.lines[1]}, parts};
    } else {
        text.lines = {Filled((bPassport ? "P<" : "V<") + state + name, unLength),
                      Checked(number) + nationality + dates};
        text.lines[1] += !bPassport ? optional
                                    : Checked(optional) + CheckDigitOf(Checked(number) + Checked(birth) +
                                                                       Checked(expiry) + Checked(optional));
        fields = {{state}, parts, {number}, {nationality}, {birth}, {sex}, {expiry}, {optional}};
        if (bPassport)
            fields.push_back({text.lines[1]});
    }
    for (std::uint32_t unCode = bCard ? 301 : bPassport ? 101 : 201; const auto &field : fields)
        text.fields[unCode++] = field;
    return text;
}

DrawnPage DrawDocument(const ZoneText &text, const DocumentScan &how)
{
    const Sheet sheet = SheetOf(text.unForm);
    // With y pointing down, a positive angle turns clockwise. At 300 dpi a millimetre is about
    // 11.8 pixels long.
    const Point millimetre = std::polar(how.nDpi / 25.4, how.dAngle * std::numbers::pi / 180);
    const double dCosine = std::abs(millimetre.real()), dSine = std::abs(millimetre.imag());
    // The box around the turned sheet: at 90 degrees, 125 by 88 becomes 88 by 125. The origin
    // below then puts the middle of the sheet in the middle of the canvas.
    const Point size(sheet.dWidth * dCosine + sheet.dHeight * dSine, sheet.dWidth * dSine + sheet.dHeight * dCosine);
    Canvas canvas{int(size.real()), int(size.imag()), (size - Point(sheet.dWidth, sheet.dHeight) * millimetre) / 2.0,
                  millimetre};

    // The photo is one very thick line. It and the waves below are fainter than the text, which
    // therefore prevails wherever they overlap.
    canvas.Line({18, 18}, {18, sheet.dHeight / 2 - 4}, 22, 0.6);
    for (double dY = sheet.dHeight - 20; dY < sheet.dHeight - 2; dY += 1.5)
        for (double dX = 1; dX < sheet.dWidth - 2; ++dX)
            canvas.Line({dX, dY + std::sin(dX / 2)}, {dX + 1, dY + std::sin((dX + 1) / 2)}, 0.1, 0.2);
    for (std::size_t nLine = 0; nLine < text.lines.size(); ++nLine) {
        const std::string &line = text.lines[nLine];
        const double dY = sheet.dLastBaseline - double(text.lines.size() - 1 - nLine) * sheet.dLineDistance;
        // Centres the line on the sheet. With 44 characters the first lies 21.5 pitches, or 54.61
        // mm, left of the middle.
        for (std::size_t i = 0; i < line.size(); ++i)
            canvas.Write(line[i], {sheet.dWidth / 2 + (double(i) + 0.5 - double(line.size()) / 2) * PITCH, dY},
                         PEN * how.dPen);
    }

    DrawnPage page(canvas.nWidth, canvas.nHeight, how.format, {}, how.nDpi);
    const int nBytes = page.View().PixelBytes();
    // The channels of a pixel start at 230, 218 and so on, which gives the paper a tint. Full ink
    // leaves 15 percent: 230 becomes 34.
    for (std::size_t i = 0; i < page.pixels.size(); ++i)
        page.pixels[i] = std::uint8_t(double(230 - 12 * (i % nBytes)) * (1 - 0.85 * canvas.cover[i / nBytes]));
    return page.AddNoise(5);
}

Outcome ZoneResult::Read(const DrawnPage &page)
{
    // Releases what an earlier reading left, so one record can serve several pages.
    MachineReadableDetectionFreeMemory(this);
    NIDATA ni = page.ni;
    Outcome outcome{0, 12345};
    outcome.lResult = MachineReadableDetection(page.data(), this, &ni, nullptr, &outcome.lStatus);
    return outcome;
}

std::vector<std::string> ZoneResult::Texts(int nList) const
{
    std::vector<std::string> texts;
    for (int i = 0; i < List[nList].nCount; ++i)
        texts.push_back(std::string(List[nList].pFirst[i].pText));
    return texts;
}

std::map<std::uint32_t, std::vector<std::string>> ZoneResult::FirstReadings() const
{
    std::map<std::uint32_t, std::vector<std::string>> fields;
    // The plus signs pass values; without them emplace_back would bind references to the members
    // themselves.
    const auto add = [&](MRDResultEntry entry) { fields[+entry.nCode].emplace_back(+entry.pText, +entry.nLength); };
    for (const MRDResultList &list : List)
        if (list.nCount > 0)
            add(*list.pFirst);
    // Parts with the same code gather under it in their order.
    for (std::uint32_t i = 0; i < nNamePartCount; ++i)
        add(*pNamePart[i].pFirst);
    return fields;
}
