// Outlines of characters as the library finds them on scans: drawn from a font, blurred, with noise, and read back.
#pragma once

#include "analysis/orientation/blocks/BlockReader.h"

#include <ft2build.h>
#include <random>
#include <string>
#include <vector>
#include FT_FREETYPE_H

using namespace orientation;

struct Specimen {
    std::vector<SCPoint> outline;
    int nHoles;
};

struct Type {
    int nEmPixels;
    double dStretch = 1.0; // in width
    double dDegrees = 0.0;
};

// How a block comes out of the scanner: the higher the threshold, the bolder.
struct Impression {
    int nBlurs, nThreshold;
};

class Font
{
  public:
    explicit Font(const std::string &file); // under /usr/share/fonts; throws when it is not there
    Font(const Font &) = delete;
    ~Font();

    std::string Name() const;
    // Null for a character that the font does not have.
    FT_GlyphSlot Draw(char32_t cCharacter, const Type &type, int nShift64) const;

  private:
    FT_Library m_pLibrary = nullptr;
    FT_Face m_pFace = nullptr;
};

// The same calls give the same specimens, as long as the fonts stay what they are.
class Press
{
  public:
    Press();

    // The largest part of a cleanly printed character; no outline where there is none.
    Specimen Clean(const Font &font, char32_t cCharacter, const Type &type, Impression impression);
    // A block of upright characters, picked from these, in any size, from broken to smeared
    // together. Inverted: what they enclose.
    std::vector<Specimen> Worn(const Font &font, const std::u32string &characters, bool bInverted);
    // The shapes that a threshold cuts out of pictures and dirt.
    std::vector<Specimen> Blots();

  private:
    int Between(int nLeast, int nMost) { return nLeast + int((m_random() >> 8) % unsigned(nMost - nLeast + 1)); }
    void Print(FT_GlyphSlot pGlyph, int x, int y);
    void Blur(int nTimes);
    void AddNoise(int nLevels);
    std::vector<Specimen> Read(int nThreshold, bool bInverted);

    std::minstd_rand m_random;
    std::vector<std::uint8_t> m_sheet;
    BlockReader m_reader;
};
