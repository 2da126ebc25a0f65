// Samples of worn sheets, drawn without the crop engine: marks are missing, faint or stray, and the top border is off.
// Many lie near one of the recognisers' limits, so that a changed limit or rounding changes some answer.
#include "carrier/recognition/MarkSchemes.h"
#include "carrier/recognition/Recognition.h"
#include "support/Pages.h"

#include <gtest/gtest.h>
#include <random>

using namespace carrier;

namespace
{
// Draws one worn sheet from a seed. The sample only views the two pages held here, so it must not
// outlive this object. Each random number depends on how many were drawn before it, so adding,
// removing or reordering a draw changes the sheets and with them the checksums below.
class WornSheet
{
  public:
    WornSheet(int nType, unsigned unSeed) : m_random(unSeed)
    {
        // The two types with a bar have no scheme of marks, and the null pointer tells the rest of
        // the constructor so.
        const MarkScheme *pScheme = nType == SHEET_TYPE_6   ? &SCHEME_6
                                    : nType == SHEET_TYPE_5 ? &SCHEME_5
                                    : AsksForBar(nType)     ? nullptr
                                                            : &SCHEME_1;
        const int nLength = pScheme ? pScheme->Cells() * 25 / 2 : Between(835, 865);
        const int nHeight = pScheme ? Between(76, 90) : Between(44, 52);
        const int xLeft = Between(-10, 40), nSlope = Between(-30, 30); // in thousandths
        const int nBacking = OneOf({24, 31, 60, 130});
        const int nBand = nType == SHEET_TYPE_6 ? OneOf({12, 95, 96, 230})
                          : pScheme             ? OneOf({12, 24, 25, 30, 152, 153})
                                                : OneOf({12, 30, 30, 31});
        m_luminance = DrawnPage(xLeft + nLength + Between(5, 40), 190, Format::GRAY, nBacking);
        m_edges = DrawnPage(m_luminance.Width(), 190, Format::GRAY, 0);
        // Drawn one column at a time, so that the slope can shift each: at 30 thousandths, column
        // 800 lies 24 rows lower than column 0.
        const auto fill = [&](DrawnPage &page, int xFrom, int xTo, int y, int nRows, int nLevel) {
            for (int x = xFrom; x < xTo; ++x)
                page.Fill(xLeft + x, 60 + y + x * nSlope / 1000, 1, nRows, nLevel);
        };
        fill(m_luminance, 0, nLength, 0, nHeight, nBand);
        // Edges of the band's top and bottom. In one of three draws an edge stops after 180
        // columns.
        for (const int y : {0, nHeight}) {
            const int nShown = OneOf({180, nLength, nLength});
            fill(m_edges, 0, nShown, y, 2, OneOf({0x3F, 0x40, 0x80, 0xC0}));
        }

        const bool bMirrored = Between(0, 1);
        const int nSign = nType == SHEET_TYPE_6 && nBand >= 96 ? -1 : 1, nWear = OneOf({10, 25, 100});
        // Even steps draw into the first row of marks and odd ones into the second, and a pair of
        // steps shares a cell.
        for (int i = 0; pScheme && i < 2 * pScheme->Cells(); ++i) {
            const MarkRow &row = pScheme->rows[i % 2];
            const int nCell = bMirrored ? pScheme->Cells() - 1 - i / 2 : i / 2;
            // On average one cell in nWear gets a faint or missing contrast in place of the right
            // one, which is 90 for a mark and 0 for a gap.
            const int nContrast =
                Between(1, nWear) == 1 ? OneOf({0, 20, 21, 24, 25, 28, 29}) : 90 * (row.cells[i / 2] == '#');
            // A cell is 12.5 columns wide. Both ends are rounded down in the same way, so
            // neighbours meet without a gap: cell 3 covers 37 to 49, and cell 4 starts at 50.
            fill(m_luminance, nCell * 25 / 2, (nCell + 1) * 25 / 2, int(row.dDepth * 100) - 4, i % 2 ? 9 : 21,
                 nBand + nSign * nContrast);
        }
        sample.luminance = m_luminance.View();
        sample.edges = m_edges.View();
        sample.top = {xLeft, 60 + OneOf({0, 0, 1, 3, -2, 25, -50})};
        sample.nLeftX = xLeft;
        sample.nRightX = xLeft + nLength;
        // A slope of one thousandth is 0.0573 degrees, so 30 gives -1.72.
        sample.dSkewAngle = -0.0573 * nSlope;
        sample.backingLevel = nBacking;
        sample.bRearOfDuplex = Between(0, 2) == 0;
    }

    SheetSample sample;

  private:
    // The sequence of std::mt19937 is fixed by the standard, but the results of the standard
    // distributions are not. The plain remainder keeps the sheets alike with every library.
    int Between(int nLeast, int nMost) { return nLeast + int(m_random() % (nMost - nLeast + 1)); }
    int OneOf(std::initializer_list<int> values) { return values.begin()[m_random() % values.size()]; }

    std::mt19937 m_random;
    DrawnPage m_luminance, m_edges;
};
} // namespace

// Callers compare our pages with others byte for byte, and these positions decide where a page is cut.
TEST(WornSheets, GiveTheAnswersThatTheyAlwaysHave)
{
    constexpr struct {
        int nType, nFound;
        std::uint32_t unChecksum;
    } TYPES[] = {{SHEET_TYPE_1, 36, 0xB136FCD8}, {SHEET_TYPE_2, 37, 0xD5DA77F3}, {SHEET_TYPE_3, 17, 0xB13762A8},
                 {SHEET_TYPE_4, 13, 0x21086C41}, {SHEET_TYPE_5, 32, 0x2E6A97A1}, {SHEET_TYPE_6, 17, 0x4CDB3F52}};
    for (const auto &c : TYPES) {
        SCOPED_TRACE(c.nType);
        int nFound = 0;
        std::uint32_t unChecksum = 0;
        for (int i = 0; i < 60; ++i) {
            // Type codes differ by at least 1 and i stays below 60, so no two sheets share a seed.
            const WornSheet sheet(c.nType, 100 * c.nType + i);
            SheetPattern front;
            // Bars get no known front even on a rear, so those samples are answered without one.
            front.IsCarrierSheet = sheet.sample.bRearOfDuplex && !AsksForBar(c.nType) ? c.nType : SHEET_NONE;
            const Recognition answer = RecognizeSheet(sheet.sample, c.nType, {3, 5}, front);
            const SheetPattern &found = answer.pattern;
            nFound += found.IsCarrierSheet == c.nType;
            // The order of the values counts, because each step multiplies what came before by 31.
            // Unsigned arithmetic wraps, so negative values do no harm. The height enters in
            // thousandths, which makes a small change of it visible.
            for (const int nValue : {found.IsCarrierSheet, int(found.IsCSInvert), found.left.x, found.left.y,
                                     found.right.x, found.right.y, rd(found.CSPtnHeight * 1000), answer.nTopY})
                unChecksum = unChecksum * 31 + nValue;
        }
        EXPECT_EQ(nFound, c.nFound);
        EXPECT_EQ(unChecksum, c.unChecksum);
    }
}
