// Black-and-white forms whose lines and writing are known apart, and pages that are hard on the removal of lines.
#pragma once

#include "support/Pages.h"

// Drawn in millimetres from the top left corner, on a page that is turned about its middle by dSkew degrees.
class RuledForm
{
  public:
    // What a pixel belongs to, as bits.
    static constexpr std::uint8_t LYING = 1, UPRIGHT = 2, WRITING = 4;

    RuledForm(double dWidth, double dHeight, int nDpi = 200, double dSkew = 0);

    // A bar with square ends.
    RuledForm &Stroke(double x0, double y0, double x1, double y1, double dThickness, std::uint8_t byKind = WRITING);
    RuledForm &Table(double x, double y, int nColumns, double dColumn, int nRows, double dRow, double dThickness = 0.3);
    RuledForm &Ring(double x, double y, double dRadius, double dThickness);
    // A line of something like handwriting: letters of three strokes each, on the base line y.
    RuledForm &Write(double x, double y, double dLength, double dHeight, unsigned unSeed = 1);

    DrawnPage Page() const; // asks for all lines, of any length

    // Which share of the pixels that are of one of these kinds, and of no other, is black in the result.
    double ShareLeft(const ConstPage &result, std::uint8_t byKinds) const;

  private:
    int m_nWidth, m_nHeight, m_nDpi;
    double m_dCosine, m_dSine;
    std::vector<std::uint8_t> m_kinds;
};

// A table of rows of 9 mm over the whole page, with writing in the fields and across the lines.
RuledForm FilledTable(double dWidth, double dHeight, int nDpi, double dSkew);

// Lines at 45 degrees, and rings round the middle, 2 mm apart.
RuledForm Hatched(double dWidth, double dHeight, int nDpi);
RuledForm Rings(double dWidth, double dHeight, int nDpi);

// Tables, rows of fields, bars, rings and writing at random, over one another, with holes and specks.
DrawnPage RandomForm(unsigned unSeed, double dWidth, double dHeight, int nDpi);
