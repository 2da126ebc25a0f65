/*
 * Prints characters from FreeType fonts on a square grey sheet, wears them with blur and noise,
 * and has a BlockReader trace them back into outlines. Font renders one glyph at a time into a
 * slot that its face reuses, so each glyph must be printed before the next is drawn. Each public
 * method of Press that makes specimens first refills the shared sheet, then marks it and ends in
 * Read. Worn and Blots also advance one shared random sequence, so their results depend on the
 * calls made before them.
 */
#include "Specimens.h"

#include "analysis/orientation/blocks/BlockInk.h"
#include "analysis/orientation/signatures/Signature.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

using namespace orientation;

namespace
{
constexpr int SIDE = PLANE_SIDE;
// Ink is subtracted from this level, down to 0 for black.
constexpr std::uint8_t PAPER = 255;
} // namespace

Font::Font(const std::string &file)
{
    // The face is opened only if the library started, as || stops at the first error code.
    if (FT_Init_FreeType(&m_pLibrary) || FT_New_Face(m_pLibrary, ("/usr/share/fonts/" + file).c_str(), 0, &m_pFace))
        throw std::runtime_error("cannot read the font " + file);
}

Font::~Font()
{
    // This also frees the faces opened from the library, so m_pFace needs no call of its own.
    FT_Done_FreeType(m_pLibrary);
}

std::string Font::Name() const
{
    return std::string(m_pFace->family_name) + " " + m_pFace->style_name;
}

FT_GlyphSlot Font::Draw(char32_t cCharacter, const Type &type, int nShift64) const
{
    const auto lCosine = FT_Fixed(0x10000 * std::cos(type.dDegrees * RADIANS_PER_DEGREE));
    const auto lSine = FT_Fixed(0x10000 * std::sin(type.dDegrees * RADIANS_PER_DEGREE));
    // The entries are 16.16 fixed point, where 0x10000 is 1. The stretch multiplies only the first
    // column, so the glyph is widened along its own baseline and then turned, counterclockwise for
    // positive degrees.
    FT_Matrix turn{FT_Fixed(lCosine * type.dStretch), -lSine, FT_Fixed(lSine * type.dStretch), lCosine};
    // Spreads 0 to 63 over an 8 by 8 grid of offsets within a pixel, in 64ths: 29 gives 40 across
    // and 24 up.
    FT_Vector shift{nShift64 % 8 * 8, nShift64 / 8 * 8};
    FT_Set_Transform(m_pFace, &turn, &shift);
    FT_Set_Pixel_Sizes(m_pFace, 0, type.nEmPixels);
    const FT_UInt unGlyph = FT_Get_Char_Index(m_pFace, cCharacter);
    // Index 0 is the font's missing-character box, which must not pass for a character. Embedded
    // bitmaps are refused because the transform works on outlines only.
    if (!unGlyph || FT_Load_Glyph(m_pFace, unGlyph, FT_LOAD_RENDER | FT_LOAD_NO_HINTING | FT_LOAD_NO_BITMAP))
        return nullptr;
    // The slot belongs to the face and is overwritten by the next Draw; callers must not free it.
    return m_pFace->glyph;
}

// m_random keeps its default seed, so every Press starts the same sequence.
Press::Press() : m_sheet(SIDE * SIDE)
{
    if (!m_reader.Prepare())
        throw std::bad_alloc();
}

void Press::Print(FT_GlyphSlot pGlyph, int xPen, int yBaseline)
{
    if (!pGlyph)
        return;
    const FT_Bitmap &cover = pGlyph->bitmap;
    const int xLeft = xPen + pGlyph->bitmap_left, yTop = yBaseline - pGlyph->bitmap_top;
    // Clips the glyph to the sheet. The casts keep the sums signed, as a negative yTop plus an
    // unsigned height would wrap.
    for (int y = std::max(yTop, 0); y < std::min(yTop + int(cover.rows), SIDE); ++y)
        for (int x = std::max(xLeft, 0); x < std::min(xLeft + int(cover.width), SIDE); ++x) {
            // The difference is an int, so 100 less a cover of 180 is caught at 0, and overlapping
            // glyphs just darken.
            std::uint8_t &byLevel = m_sheet[y * SIDE + x];
            byLevel = std::max(byLevel - cover.buffer[(y - yTop) * cover.pitch + x - xLeft], 0);
        }
}

void Press::Blur(int nTimes)
{
    for (int nPass = 0; nPass < 2 * nTimes; ++nPass) {
        // Without the copy, pixels already blurred in this pass would feed into their neighbours.
        const std::vector<std::uint8_t> sharp = m_sheet;
        // Even passes blur along rows, odd ones along columns, with weights 1, 2, 1: a 255 between
        // 255 and 0 becomes 191.
        const int nStep = nPass % 2 ? SIDE : 1;
        for (int i = nStep; i < SIDE * SIDE - nStep; ++i)
            m_sheet[i] = (sharp[i - nStep] + 2 * sharp[i] + sharp[i + nStep] + 2) / 4;
    }
}

void Press::AddNoise(int nLevels)
{
    for (std::uint8_t &byLevel : m_sheet)
        byLevel = std::clamp(byLevel + Between(-nLevels, nLevels), 0, 255);
}

std::vector<Specimen> Press::Read(int nThreshold, bool bInverted)
{
    const PageToRead source{PackedView(m_sheet.data(), SIDE, SIDE), 300, {{0, 0, SIDE - 1, SIDE - 1}, {}}};
    AOPBlock block{0, 0, false, false};
    AOPBlockThresholds(source.page, 1, block);
    std::vector<Specimen> specimens;
    // A failed read gives an empty list, just like a sheet without shapes. The points are copied,
    // so specimens outlast the reader's next run.
    if (m_reader.Read(source, block, {-1, nThreshold, bInverted}))
        for (const AOCharacter &character : m_reader.Characters())
            if (character.pOutline->count >= FEWEST_SIGNATURE_POINTS)
                specimens.push_back({{character.Points().begin(), character.Points().end()}, character.nHoles});
    return specimens;
}

Specimen Press::Clean(const Font &font, char32_t cCharacter, const Type &type, Impression impression)
{
    std::ranges::fill(m_sheet, PAPER);
    Print(font.Draw(cCharacter, type, 0), 10, 2 * type.nEmPixels);
    Blur(impression.nBlurs);
    const std::vector<Specimen> parts = Read(impression.nThreshold, false);
    // Size is the number of outline points, not the area. The check for empty comes first because
    // max needs at least one element.
    return parts.empty() ? Specimen{} : std::ranges::max(parts, {}, [](const Specimen &s) { return s.outline.size(); });
}

std::vector<Specimen> Press::Worn(const Font &font, const std::u32string &characters, bool bInverted)
{
    const bool bStretched = Between(0, 3) == 0, bRuined = Between(0, 1) == 0;
    // Braces evaluate from left to right, which keeps the order of the random draws fixed. Stretch
    // runs from 0.7 to 1.5, tilt from -3 to 3 degrees.
    const Type type{Between(20, 56), bStretched ? Between(70, 150) / 100.0 : 1.0, Between(-30, 30) / 10.0};
    const int nGap = bRuined ? Between(-1, 2) : 3;
    std::ranges::fill(m_sheet, PAPER);
    for (int y = type.nEmPixels + 4; y < SIDE; y += type.nEmPixels * 5 / 4 + 2)
        for (int x = 4; x < SIDE;) {
            // The string must not be empty, or Between would divide by zero.
            const char32_t cCharacter = characters[Between(0, int(characters.size()) - 1)];
            const FT_GlyphSlot pGlyph = font.Draw(cCharacter, type, Between(0, 63));
            Print(pGlyph, x, y);
            // The advance is in 64ths of a pixel and already stretched. At least one pixel is
            // added, so the row ends even when the font has none of the characters.
            x += std::max(pGlyph ? int(pGlyph->advance.x / 64) + nGap : 0, 1);
        }
    // Noise added before the blur turns into soft stains and ragged edges; the weaker noise after
    // it stays as fine grain.
    AddNoise(Between(0, bRuined ? 110 : 40));
    Blur(Between(1, bRuined ? 4 : 2));
    AddNoise(Between(0, 12));
    return Read(bRuined ? Between(80, 220) : Between(130, 195), bInverted);
}

std::vector<Specimen> Press::Blots()
{
    std::ranges::fill(m_sheet, 128);
    AddNoise(127);
    const int nBlurs = Between(1, 12);
    Blur(nBlurs);
    // Blurring pulls the noise towards 128, so the threshold must lie closer to it the more passes
    // there were: a draw of 12 gives 115 after one blur and 124 after four.
    return Read(128 - Between(0, 12) / nBlurs - 1, false);
}
