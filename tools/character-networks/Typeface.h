// The characters of a font as distances from their outlines, so that they can be drawn in any weight and shape.
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

// Lengths are pixels at 200 dpi. The origin is the middle of the cell on the baseline, and y points down.
class Glyph
{
  public:
    static constexpr int LEFT = -14, TOP = -28, WIDTH = 28, HEIGHT = 34;
    static constexpr int FINE = 8; // samples in a pixel

    Glyph() = default;
    explicit Glyph(const std::vector<bool> &ink);

    double Distance(double dX, double dY) const; // negative inside; right up to two pixels

  private:
    std::vector<float> m_distances;
};

using Typeface = std::map<char, Glyph>;

// At ten characters to the inch. Throws when the font cannot be read.
Typeface ReadTypeface(const std::string &path, std::string_view characters);
