// The reader's first columns run through the lettering, which is drawn with that in mind:
// - A line runs along the top of the caption and of the notice, and under the caption. Above 200 dpi the reader does
//   not compare all rows, and at some resolutions (300, 370, 390 ...) it passes over every edge of the top bars. It
//   would then begin at the foot of the sheet and read the pattern backwards. Up to 2400 dpi it meets an edge of one of
//   these three lines wherever that happens; with two lines, or these in other rows, it may not.
// - The notice is in small print, in the upper half of its line. A stroke any nearer to the bars can count as the first
//   of them, or take away the light run that they need above them.
#include "marks/patch/Lettering.h"

#include <algorithm>
#include <cstdint>
#include <iterator>

namespace pcr
{
namespace
{
constexpr int GLYPH_WIDTH = 5, GLYPH_HEIGHT = 7;
constexpr int GLYPH_LEFT = 1, GLYPH_TOP = 2; // in the cell

constexpr struct Glyph {
    char cLetter;
    std::uint8_t abyRows[GLYPH_HEIGHT];
} GLYPHS[] = {
    {'0', {0b01110, 0b10001, 0b10011, 0b10101, 0b11001, 0b10001, 0b01110}},
    {'1', {0b00100, 0b01100, 0b00100, 0b00100, 0b00100, 0b00100, 0b01110}},
    {'2', {0b01110, 0b10001, 0b00001, 0b00010, 0b00100, 0b01000, 0b11111}},
    {'3', {0b11110, 0b00001, 0b00001, 0b01110, 0b00001, 0b00001, 0b11110}},
    {'4', {0b00010, 0b00110, 0b01010, 0b10010, 0b11111, 0b00010, 0b00010}},
    {'5', {0b11111, 0b10000, 0b11110, 0b00001, 0b00001, 0b10001, 0b01110}},
    {'6', {0b00110, 0b01000, 0b10000, 0b11110, 0b10001, 0b10001, 0b01110}},
    {'7', {0b11111, 0b00001, 0b00010, 0b00100, 0b01000, 0b01000, 0b01000}},
    {'8', {0b01110, 0b10001, 0b10001, 0b01110, 0b10001, 0b10001, 0b01110}},
    {'9', {0b01110, 0b10001, 0b10001, 0b01111, 0b00001, 0b00010, 0b01100}},
    {'A', {0b01110, 0b10001, 0b10001, 0b11111, 0b10001, 0b10001, 0b10001}},
    {'C', {0b01110, 0b10001, 0b10000, 0b10000, 0b10000, 0b10001, 0b01110}},
    {'D', {0b11110, 0b10001, 0b10001, 0b10001, 0b10001, 0b10001, 0b11110}},
    {'H', {0b10001, 0b10001, 0b10001, 0b11111, 0b10001, 0b10001, 0b10001}},
    {'I', {0b01110, 0b00100, 0b00100, 0b00100, 0b00100, 0b00100, 0b01110}},
    {'K', {0b10001, 0b10010, 0b10100, 0b11000, 0b10100, 0b10010, 0b10001}},
    {'N', {0b10001, 0b11001, 0b11001, 0b10101, 0b10011, 0b10011, 0b10001}},
    {'O', {0b01110, 0b10001, 0b10001, 0b10001, 0b10001, 0b10001, 0b01110}},
    {'P', {0b11110, 0b10001, 0b10001, 0b11110, 0b10000, 0b10000, 0b10000}},
    {'R', {0b11110, 0b10001, 0b10001, 0b11110, 0b10100, 0b10010, 0b10001}},
    {'T', {0b11111, 0b00100, 0b00100, 0b00100, 0b00100, 0b00100, 0b00100}},
    {'%', {0b11001, 0b11001, 0b00010, 0b00100, 0b01000, 0b10011, 0b10011}},
};
} // namespace

bool HasDot(char cLetter, int nColumn, int nRow, TextLine line)
{
    const int nDotsPerRow = line == CAPTION_LINE ? 2 : 1;
    if (nRow == 0 || (line == CAPTION_LINE && nRow == LINE_HEIGHT - 1))
        return true;
    const Glyph *pGlyph = std::ranges::find(GLYPHS, cLetter, &Glyph::cLetter);
    const int x = nColumn - GLYPH_LEFT, y = nRow - GLYPH_TOP;
    if (pGlyph == std::end(GLYPHS) || x < 0 || x >= GLYPH_WIDTH || y < 0 || y >= GLYPH_HEIGHT * nDotsPerRow)
        return false;
    return pGlyph->abyRows[y / nDotsPerRow] >> (GLYPH_WIDTH - 1 - x) & 1;
}
} // namespace pcr
