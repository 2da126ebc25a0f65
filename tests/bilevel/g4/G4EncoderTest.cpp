/*
 * Holds the encoder against codes written out by hand for small pages, and against a slow encoder
 * that looks for every change pixel by pixel. Pages are text, and both ways end in strings of 0
 * and 1 that can be compared directly. Encode packs the text, calls EncodeG4 and cuts the stream
 * at its count of bits; EncodeByDefinition works on the text itself and takes only the tables for
 * runs from the library.
 */
#include "bilevel/g4/G4Encoder.h"

#include "bilevel/g4/G4Codes.h"

#include <cstdint>
#include <cstring>
#include <gtest/gtest.h>
#include <random>
#include <string>
#include <vector>

using namespace bilevel;

namespace
{
// A page as text, one string a row: '#' is black.
using Rows = std::vector<std::string>;

// A black pixel clears its bit and a white one sets it, the first pixel being the highest bit.
// byPadding stays in the bits behind each row, so changing it shows whether the encoder lets them
// into the code.
std::vector<std::uint8_t> Pack(const Rows &rows, std::size_t nBytesPerLine, std::uint8_t byPadding)
{
    std::vector<std::uint8_t> page(rows.size() * nBytesPerLine, byPadding);
    for (std::size_t y = 0; y < rows.size(); ++y)
        for (std::size_t x = 0; x < rows[y].size(); ++x) {
            std::uint8_t &byPixels = page[y * nBytesPerLine + x / 8];
            const auto byBit = std::uint8_t(0x80 >> x % 8);
            byPixels = std::uint8_t(rows[y][x] == '#' ? byPixels & ~byBit : byPixels | byBit);
        }
    return page;
}

// The code bits as text. The page has no byte more than its last pixel needs.
std::string Encode(const Rows &rows, std::size_t nPadding = 0, std::uint8_t byPadding = 0)
{
    const std::size_t nBytesPerLine = (rows[0].size() + 7) / 8 + nPadding;
    const std::vector<std::uint8_t> padded = Pack(rows, nBytesPerLine, byPadding);
    const std::vector<std::uint8_t> page(padded.begin(), padded.end() - std::ptrdiff_t(nPadding));
    const G4Stream stream =
        EncodeG4({page.data(), int(rows[0].size()), int(rows.size()), int(nBytesPerLine), Format::BW});
    std::string bits;
    for (std::uint64_t n = 0; n < stream.Size() * 8ull; ++n)
        bits += stream.bytes[n / 8] >> (7 - n % 8) & 1 ? '1' : '0';
    EXPECT_EQ(bits.find('1', stream.unBits), bits.npos) << "the last byte ends in 0 bits";
    bits.resize(stream.unBits);
    return bits;
}

const std::string END = "000000000001000000000001";

// Written with blanks between the codes.
std::string Bits(std::string codes)
{
    std::erase(codes, ' ');
    return codes;
}

// A run of 5200 is 81 times 64 and 16 more: two codes for 2560, one for 64 and the terminating
// code for 16. That last one is written even for 0, while entry 0 of the make-up table must add no
// bits.
std::string RunBits(std::size_t nRun, bool bBlack)
{
    const auto colour = bBlack ? &G4RunCode::szBlack : &G4RunCode::szWhite;
    std::string bits;
    for (std::size_t i = 0; i < nRun / 64 / 40; ++i)
        bits += G4_MAKE_UP[40].*colour;
    return bits + G4_MAKE_UP[nRun / 64 % 40].*colour + G4_TERMINATING[nRun % 64].*colour;
}

// The definition, pixel by pixel: a0 is the place reached, a1 and a2 the next changes of the row, b1 and b2 those of
// the row above that come into question.
std::string EncodeByDefinition(const Rows &rows)
{
    // Indexed by a1 - b1 + 3, so the middle entry stands for a change right below the one above.
    // The distance must be within 3 before it is used.
    static constexpr const char *VERTICAL[] = {"0000010", "000010", "010", "1", "011", "000011", "0000011"};
    const int nWidth = int(rows[0].size());
    const std::string white(rows[0].size(), ' ');
    std::string bits;
    for (std::size_t y = 0; y < rows.size(); ++y) {
        const std::string &row = rows[y], &above = y ? rows[y - 1] : white;
        const auto next = [&](const std::string &line, int x, char cNot) {
            while (x < nWidth && line[std::size_t(x)] == cNot)
                ++x;
            return std::min(x, nWidth);
        };
        char cColour = ' ';
        // The first search of a row starts at 0 itself, so a row that begins black has its first
        // change there. Later ones start behind a0.
        for (int a0 = 0, nFrom = 0; a0 < nWidth; nFrom = a0 + 1) {
            const int a1 = next(row, nFrom, cColour);
            // b1 has to be a change, and one to the colour opposite to the current one. The pixel
            // before the row counts as white.
            int b1 = nFrom;
            while (b1 < nWidth && (above[std::size_t(b1)] == cColour ||
                                   (b1 ? above[std::size_t(b1) - 1] : ' ') == above[std::size_t(b1)]))
                ++b1;
            const int b2 = b1 < nWidth ? next(above, b1, above[std::size_t(b1)]) : nWidth;
            const char cOther = cColour == ' ' ? '#' : ' ';
            // The first row takes neither this way nor the short distances: 14 white, 1 black and
            // 1 white pixel are written as runs, although the change is only 2 from the end.
            if (y > 0 && b2 < a1) {
                bits += "0001";
                a0 = b2;
            } else if (y > 0 ? std::abs(a1 - b1) <= 3 : a1 == nWidth) {
                bits += VERTICAL[a1 - b1 + 3];
                a0 = a1;
                cColour = cOther;
            } else {
                const int a2 = next(row, a1, cOther);
                bits += "001" + RunBits(std::size_t(a1 - a0), cColour == '#') +
                        RunBits(std::size_t(a2 - a1), cColour != '#');
                a0 = a2;
            }
        }
    }
    return bits + END;
}
} // namespace

TEST(G4Encoder, WritesTheCodes)
{
    // The last row of the last page first passes the black pixel above (0001), then has its change
    // at 9, one before the end at 10 (010), and its black run ends with the row (1).
    const struct {
        const char *szName;
        Rows rows;
        const char *szBits;
    } PAGES[] = {
        {"white", Rows(8, std::string(16, ' ')), "1 1 1 1 1 1 1 1"},
        {"black", Rows(2, "########"), "001 00110101 000101  1 1"},
        {"one white pixel", {" "}, "1"},
        {"the first row has runs also near its end", {"              # "}, "001 110100 010 1"},
        {"no fill between rows", {"          ", "#         ", "         #"}, "1  001 00110101 010 1  0001 010 1"},
    };
    for (const auto &c : PAGES) {
        SCOPED_TRACE(c.szName);
        EXPECT_EQ(Encode(c.rows), Bits(c.szBits) + END);
    }
}

TEST(G4Encoder, CodesLongRunsInPieces)
{
    const struct {
        std::size_t nRun;
        const char *szWhite, *szBlack;
    } RUNS[] = {
        {63, "00110100", "000001100111"},
        {64, "11011 00110101", "0000001111 0000110111"},
        {2560, "000000011111 00110101", "000000011111 0000110111"},
        {2623, "000000011111 00110100", "000000011111 000001100111"},
        {2624, "000000011111 11011 00110101", "000000011111 0000001111 0000110111"},
        {5120, "000000011111 000000011111 00110101", "000000011111 000000011111 0000110111"},
    };
    for (const auto &c : RUNS) {
        SCOPED_TRACE(c.nRun);
        // One pair of runs covers the whole row, so nothing but END may follow it.
        const std::string row = std::string(c.nRun, ' ') + std::string(c.nRun, '#');
        EXPECT_EQ(Encode({row}), "001" + Bits(c.szWhite) + Bits(c.szBlack) + END);
    }
}

// Every density and every kind of likeness between rows, so that all codes and all ways from one to the next come up.
TEST(G4Encoder, CodesRandomPagesByTheDefinition)
{
    std::mt19937 random(4);
    for (int i = 0; i < 6000; ++i) {
        // One page in ten may be up to 6000 wide, so that runs beyond 2560 can come up.
        const std::size_t nWidth = 1 + random() % (i % 10 ? 140 : 6000);
        const unsigned unRuns = 1 + random() % 60, unWobble = random() % 5;
        Rows rows(1 + random() % 6, std::string(nWidth, ' '));
        for (std::size_t y = 0; y < rows.size(); ++y) {
            if (y > 0 && random() % 4) { // the row above with some of its edges moved
                // Each pixel comes from a place up to unWobble, at most 4, further right, so that
                // changes can move by more than the 3 that have a short code. With 0 the row is a
                // plain copy.
                for (std::size_t x = 0; x < nWidth; ++x)
                    rows[y][x] = rows[y - 1][std::min(nWidth - 1, x + random() % (unWobble + 1))];
                continue;
            }
            char c = random() % 2 ? ' ' : '#';
            for (std::size_t x = 0; x < nWidth; ++x) {
                if (random() % unRuns == 0)
                    c = c == ' ' ? '#' : ' ';
                rows[y][x] = c;
            }
        }
        ASSERT_EQ(Encode(rows, random() % 3, std::uint8_t(random())), EncodeByDefinition(rows)) << "page " << i;
    }
}
