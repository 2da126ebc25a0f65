/*
 * Renders each character through FreeType at eight samples to the pixel, reduces it to ink or no
 * ink, and turns that into a field of signed distances from the outline. ReadTypeface drives these
 * steps once for each character; afterwards Glyph::Distance only looks values up, without
 * FreeType.
 */
#include "Typeface.h"

#include <algorithm>
#include <cmath>
#include <ft2build.h>
#include FT_FREETYPE_H
#include <stdexcept>

namespace
{
constexpr int COLUMNS = Glyph::WIDTH * Glyph::FINE, ROWS = Glyph::HEIGHT * Glyph::FINE;
constexpr int REACH = 5 * Glyph::FINE / 2;
constexpr double EM = 27.7;

std::vector<bool> InkOf(FT_GlyphSlot pGlyph)
{
    std::vector<bool> ink(COLUMNS * ROWS);
    const FT_Bitmap &cover = pGlyph->bitmap;
    // The advance is in 64ths of a sample, so dividing by 128 gives half of it and puts the middle
    // of the cell at column 14 * 8 = 112.
    const int xLeft = pGlyph->bitmap_left - int(pGlyph->advance.x / 128) - Glyph::LEFT * Glyph::FINE;
    const int yTop = -pGlyph->bitmap_top - Glyph::TOP * Glyph::FINE;
    for (int y = 0; y < int(cover.rows); ++y)
        for (int x = 0; x < int(cover.width); ++x)
            ink.at((yTop + y) * COLUMNS + xLeft + x) = cover.buffer[y * cover.pitch + x] >= 128;
    return ink;
}
} // namespace

// Distances begin at the cap of 20 samples, or 2.5 pixels, and shrink with each piece of outline
// found between two unlike neighbours. The sign comes last, because the minimum needs positive
// values.
Glyph::Glyph(const std::vector<bool> &ink) : m_distances(ink.size(), REACH)
{
    const auto markOutline = [&](double dX, double dY) {
        for (int y = std::max(int(dY) - REACH, 0); y < std::min(int(dY) + REACH, ROWS); ++y)
            for (int x = std::max(int(dX) - REACH, 0); x < std::min(int(dX) + REACH, COLUMNS); ++x) {
                float &fDistance = m_distances[y * COLUMNS + x];
                fDistance = std::min(fDistance, float(std::sqrt((x - dX) * (x - dX) + (y - dY) * (y - dY))));
            }
    };
    for (int y = 1; y < ROWS; ++y)
        for (int x = 1; x < COLUMNS; ++x) {
            if (ink[y * COLUMNS + x] != ink[y * COLUMNS + x - 1])
                markOutline(x - 0.5, y);
            if (ink[y * COLUMNS + x] != ink[(y - 1) * COLUMNS + x])
                markOutline(x, y - 0.5);
        }
    for (std::size_t i = 0; i < ink.size(); ++i)
        m_distances[i] /= ink[i] ? -FINE : FINE;
}

double Glyph::Distance(double dX, double dY) const
{
    // Warped points may fall outside the field and then take the value at its edge. A dX of 0
    // gives column 112.
    const int x = std::clamp(int((dX - LEFT) * FINE), 0, COLUMNS - 1);
    const int y = std::clamp(int((dY - TOP) * FINE), 0, ROWS - 1);
    return m_distances[y * COLUMNS + x];
}

Typeface ReadTypeface(const std::string &path, std::string_view characters)
{
    FT_Library pLibrary = nullptr;
    FT_Face pFace = nullptr;
    if (FT_Init_FreeType(&pLibrary) || FT_New_Face(pLibrary, path.c_str(), 0, &pFace) ||
        FT_Set_Char_Size(pFace, 0, std::lround(EM * Glyph::FINE * 64), 72, 72))
        throw std::runtime_error("cannot read the font " + path);
    Typeface typeface;
    for (const char chChar : characters) {
        if (FT_Load_Char(pFace, FT_ULong(chChar), FT_LOAD_RENDER | FT_LOAD_NO_HINTING))
            throw std::runtime_error(path + " has no " + chChar);
        // The next FT_Load_Char overwrites the glyph slot, so its bitmap is used up here.
        typeface[chChar] = Glyph(InkOf(pFace->glyph));
    }
    FT_Done_FreeType(pLibrary);
    return typeface;
}
