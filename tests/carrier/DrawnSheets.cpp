/*
 * Draws an empty carrier sheet, puts a document into it and scans the whole at an angle. TypeOf
 * holds the measures of the six types in inches, EmptySheet turns them into pixels, and
 * ScanInSheet adds the document, passes the page to ScanOf and works out where three points of it
 * end up in the scan.
 */
#include "carrier/DrawnSheets.h"

#include <cmath>
#include <numbers>

namespace
{
constexpr double CELL = 0.125, RIM = 0.02;
constexpr int DARK_PRINT = 12, LIGHT_PRINT = 235;

// Both cells belong to the mark, so {6, 6} is one cell of 0.125 inches wide and {20, 22.5} ends at
// 23.5 cells.
struct Mark {
    double dFirstCell, dLastCell;
    double dTop, dBottom;
    bool bFaint = false; // softens an edge that must not pass for the end of the pattern
};

struct SheetType {
    int nMask;
    double dWidth, dPatternHeight, dLength;
    double dGridStart = 0; // of the marks, from the left edge
    std::vector<Mark> marks = {};
    bool bPrintedMirrored = false;
};

const SheetType &TypeOf(int nType)
{
    static const std::vector<Mark> MARKS_1_AND_2 = {
        {6, 6, 0.25, 0.45}, {29, 29, 0.25, 0.45}, {52, 52, 0.25, 0.45}, {63, 67, 0.25, 0.56}, {61, 61, 0.64, 0.78}};
    static const std::vector<Mark> MARKS_5 = {
        {6, 6, 0.16, 0.34}, {28, 28, 0.16, 0.34}, {50, 50, 0.16, 0.34}, {13, 14, 0.48, 0.62}, {17, 19, 0.48, 0.62}};
    static const std::vector<Mark> MARKS_6 = {{5, 5, 0.25, 0.43},         {16, 18, 0.25, 0.43},
                                              {20, 22.5, 0.25, 0.43},     {22, 22.5, 0.43, 0.57},
                                              {21, 21, 0.43, 0.57, true}, {16, 22.5, 0.57, 0.70}};
    static const SheetType TYPES[] = {
        {0x01, 8.53, 0.835, 12.59, -0.01, MARKS_1_AND_2},
        {0x02, 8.333, 0.835, 12.59, -0.207, MARKS_1_AND_2},
        {0x05, 8.593, 0.475, 12.59},
        {0x08, 8.396, 0.475, 12.59},
        {0x11, 8.53, 0.835, 12.59, -0.047, MARKS_5, true},
        {0x20, 2.913, 0.835, 4.07, -0.065, MARKS_6},
    };
    return TYPES[nType - 1];
}

// The film, which hardly shows but for its rim, with the pattern printed on it.
DrawnPage EmptySheet(const CarrierSheet &sheet, const SheetFeed &feed, Format format, int nDpi)
{
    const SheetType &type = TypeOf(sheet.nType);
    const auto dots = [=](double dInches) { return int(std::lround(dInches * nDpi)); };
    const int nWidth = dots(type.dWidth), nBand = dots(type.dPatternHeight), nRim = dots(RIM);
    const int nHeight = nBand + dots(sheet.dLength > 0 ? sheet.dLength : type.dLength);
    // The rim differs from the backing by 60 levels and the film by 6, towards the middle so that
    // they stay in range: backing 130 gives 70 and 124, backing 20 gives 80 and 26.
    const int nBacking = feed.backing.Level(), nTowardsGray = nBacking < 96 ? 1 : -1;
    DrawnPage page(nWidth, nHeight, format, nBacking + 60 * nTowardsGray, nDpi);
    // The order counts: the page starts out as rim, the film leaves it on three sides, and the
    // band then covers the top.
    page.Fill(nRim, 0, nWidth - 2 * nRim, nHeight - nRim, nBacking + 6 * nTowardsGray);
    page.Fill(0, 0, nWidth, nBand, sheet.bLightBand ? LIGHT_PRINT : DARK_PRINT);
    if (nTowardsGray > 0 && !sheet.bLightBand) // the cut edge of the film glints
        page.Fill(0, 0, nWidth, nRim, nBacking + 60);
    // Each of the three turns the pattern round, so two of them cancel out: type 5, not inverted,
    // shows it unmirrored from the rear.
    const bool bMirrored = (sheet.bInverted != feed.bRear) != type.bPrintedMirrored;
    for (const Mark &mark : type.marks) {
        const int xFrom = dots(type.dGridStart + mark.dFirstCell * CELL);
        const int xTo = dots(type.dGridStart + (mark.dLastCell + 1) * CELL);
        const int nLevel = mark.bFaint ? DARK_PRINT + 60 : LIGHT_PRINT;
        page.Fill(bMirrored ? nWidth - xTo : xFrom, dots(mark.dTop), xTo - xFrom, dots(mark.dBottom) - dots(mark.dTop),
                  sheet.bLightBand ? LIGHT_PRINT + DARK_PRINT - nLevel : nLevel);
    }
    return page;
}
} // namespace

int MaskOfSheet(int nType)
{
    return TypeOf(nType).nMask;
}

double PatternHeightOfSheet(int nType)
{
    return TypeOf(nType).dPatternHeight;
}

SheetScan ScanInSheet(const DrawnPage &document, const CarrierSheet &sheet, const SheetFeed &feed)
{
    const int nDpi = document.ni.InImage.XRes;
    DrawnPage filled = EmptySheet(sheet, feed, FormatOfSource(document.ni), nDpi);
    const int xInFront = int(std::lround(sheet.dDocumentLeft * nDpi));
    // From the rear the distance counts from the other edge: on a sheet of 853 pixels, a document
    // of 400 that starts at 50 moves to 403.
    const int xDocument = feed.bRear ? filled.Width() - xInFront - document.Width() : xInFront;
    const int yDocument = int(std::lround((PatternHeightOfSheet(sheet.nType) + sheet.dDocumentTop) * nDpi));
    for (int y = 0; y < document.Height(); ++y)
        for (int x = 0; x < document.Width(); ++x)
            filled.Set(xDocument + x, yDocument + y, document.At(x, y));

    const double dAngle = feed.bRear ? -feed.dAngle : feed.dAngle;
    DrawnPage scan = ScanOf(filled, {dAngle, feed.backing, int(feed.dMargin * nDpi), feed.nNoise});
    const double dSin = std::sin(dAngle * std::numbers::pi / 180), dCos = std::cos(dAngle * std::numbers::pi / 180);
    // Turns a point about the middle of the page, which has to be the middle of the scan as well.
    // y grows downwards, so a positive angle is clockwise.
    const auto inScan = [&](int x, int y) {
        const double u = x - filled.Width() / 2.0, v = y - filled.Height() / 2.0;
        return ScanPoint{scan.Width() / 2.0 + u * dCos - v * dSin, scan.Height() / 2.0 + u * dSin + v * dCos};
    };
    const ScanPoint left = inScan(0, 0), right = inScan(filled.Width(), 0), corner = inScan(xDocument, yDocument);
    // inScan reads the scan's size, so the points are worked out before the scan is moved away.
    return {std::move(scan), left, right, corner};
}
