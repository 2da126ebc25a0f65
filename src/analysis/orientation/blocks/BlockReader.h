// Finds the characters of a block and the direction of their lines.
#pragma once

#include "analysis/orientation/blocks/Tiling.h"
#include "analysis/orientation/Character.h"

namespace orientation
{
// What is the same for all blocks of a page.
struct PageToRead {
    ConstPage page;
    int nDpi;
    AOPSearchArea area;
};

// One for each thread: once it is prepared it allocates nothing.
class BlockReader
{
  public:
    bool Prepare(); // false without memory

    // False where the band does not part ink from paper. What it finds is good until the next call.
    bool Read(const PageToRead &source, const AOPBlock &block, const InkBand &band);

    std::span<const AOCharacter> Characters() const { return {m_characters.get(), m_nCharacters}; }
    std::span<const AOCharacter> Candidates() const { return {m_candidates.get(), m_nCandidates}; } // of 1 to 15 mm
    int Direction() const { return m_nDirection; }

  private:
    void AOPTraceContours(const AOPSearchArea &area);
    void Trace(int x, int y, bool bFromAbove, const AOPSearchArea &area);
    void ChooseCharacters(const AOPBlock &block, int nDpi);

    PageBuffer m_plane, m_visited;
    SCContourContext m_contours;
    Buffer<AOCharacter> m_characters, m_candidates;
    std::size_t m_nCharacters = 0, m_nCandidates = 0;
    int m_nDirection = NO_DIRECTION;
};
} // namespace orientation
