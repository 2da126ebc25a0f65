// The letters on a patch sheet, as dots of a hundredth of an inch.
#pragma once

namespace pcr
{
constexpr int DOTS_PER_INCH = 100;
constexpr int LETTER_WIDTH = 8, LINE_HEIGHT = 20; // dots

enum TextLine { CAPTION_LINE, NOTICE_LINE }; // from the top

// Whether a dot of the letter's cell is black. There are the digits and the capitals that the sheets need.
bool HasDot(char cLetter, int nColumn, int nRow, TextLine line);
} // namespace pcr
