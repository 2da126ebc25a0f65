// Each row becomes a list of the places where its colour changes, found 64 pixels at a time. The codes follow from the
// list of the row and that of the row above it; no step looks at single pixels.
#include "bilevel/g4/G4Encoder.h"

#include "bilevel/g4/G4Codes.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <iterator>

using namespace bilevel;

namespace
{
struct Code {
    std::uint16_t unBits;
    std::uint8_t byLength;
};

constexpr Code CodeOf(const char *szBits)
{
    Code code{0, 0};
    for (; *szBits; ++szBits, ++code.byLength)
        code.unBits = std::uint16_t(code.unBits << 1 | (*szBits - '0'));
    return code;
}

constexpr Code PASS = CodeOf("0001");
constexpr Code HORIZONTAL = CodeOf("001");
constexpr Code VERTICAL[] = {
    // the change lies 3 pixels left of the one above it, up to 3 pixels right
    CodeOf("0000010"), CodeOf("000010"), CodeOf("010"), CodeOf("1"), CodeOf("011"), CodeOf("000011"), CodeOf("0000011"),
};
constexpr Code VERTICAL_0 = VERTICAL[3];
constexpr Code END_OF_LINE = CodeOf("000000000001");

constexpr unsigned LONGEST_MAKE_UP = 2560;

struct RunCodes {
    Code aTerminating[std::size(G4_TERMINATING)];
    Code aMakeUp[std::size(G4_MAKE_UP)];
};

constexpr RunCodes CodesOf(const char *G4RunCode::*pszColour)
{
    RunCodes codes{};
    for (std::size_t i = 0; i < std::size(G4_TERMINATING); ++i)
        codes.aTerminating[i] = CodeOf(G4_TERMINATING[i].*pszColour);
    for (std::size_t i = 0; i < std::size(G4_MAKE_UP); ++i)
        codes.aMakeUp[i] = CodeOf(G4_MAKE_UP[i].*pszColour);
    return codes;
}

constexpr RunCodes RUNS[] = {CodesOf(&G4RunCode::szWhite), CodesOf(&G4RunCode::szBlack)};

class BitWriter
{
  public:
    explicit BitWriter(std::uint8_t *pBytes) : m_pStart(pBytes), m_pNext(pBytes) {}

    void Put(std::uint32_t unBits, int nLength) // 32 bits at most
    {
        m_unPending = m_unPending << nLength | unBits;
        m_nPending += nLength;
        if (m_nPending >= 32) {
            m_nPending -= 32;
            StoreWord(std::uint32_t(m_unPending >> m_nPending));
        }
    }
    void Put(const Code &code) { Put(code.unBits, code.byLength); }

    // Completes the last byte with 0 bits. Writes up to 4 bytes.
    std::uint64_t Finish()
    {
        const std::uint64_t unBits = std::uint64_t(m_pNext - m_pStart) * 8 + std::uint64_t(m_nPending);
        StoreWord(std::uint32_t(m_unPending << (32 - m_nPending)));
        return unBits;
    }

  private:
    void StoreWord(std::uint32_t unWord)
    {
        unWord = __builtin_bswap32(unWord);
        std::memcpy(m_pNext, &unWord, sizeof unWord);
        m_pNext += sizeof unWord;
    }

    std::uint8_t *m_pStart;
    std::uint8_t *m_pNext;
    std::uint64_t m_unPending = 0; // the lowest m_nPending bits are still to be stored, at most 31 between two calls
    int m_nPending = 0;
};

// In the place of a BitWriter, where only the length matters.
struct BitCounter {
    std::uint64_t unBits = 0;

    void Put(std::uint32_t, int nLength) { unBits += std::uint64_t(nLength); }
    void Put(const Code &code) { unBits += code.byLength; }
};

// 64 pixels, the leftmost in the highest bit, 1 for black. Pixels past the end of the row are white.
std::uint64_t BlackPixels(const std::uint8_t *pPixels, std::uint64_t unLeft)
{
    std::uint64_t unWhite = 0;
    if (unLeft >= 64) {
        std::memcpy(&unWhite, pPixels, 8);
        return ~__builtin_bswap64(unWhite);
    }
    std::memcpy(&unWhite, pPixels, (unLeft + 7) / 8);
    return ~__builtin_bswap64(unWhite) & ~(UINT64_MAX >> unLeft);
}

// The places where the colour changes, the first one to black, and then the width for every change that is missing.
void FindChanges(const std::uint8_t *pRow, std::uint32_t unWidth, std::uint32_t *punChange)
{
    std::uint64_t unLastBlack = 0; // the row begins as if white stood before it
    for (std::uint64_t x = 0; x < unWidth; x += 64) {
        const std::uint64_t unBlack = BlackPixels(pRow + x / 8, unWidth - x);
        std::uint64_t unChanges = unBlack ^ (unBlack >> 1 | unLastBlack << 63);
        unLastBlack = unBlack & 1;
        while (unChanges) {
            const int n = std::countl_zero(unChanges);
            *punChange++ = std::uint32_t(x) + std::uint32_t(n);
            unChanges ^= 1ull << 63 >> n;
        }
    }
    std::fill_n(punChange, 3, unWidth);
}

template <class Out> void PutRun(Out &out, const RunCodes &codes, std::uint32_t unRun)
{
    for (; unRun >= LONGEST_MAKE_UP + 64; unRun -= LONGEST_MAKE_UP)
        out.Put(codes.aMakeUp[LONGEST_MAKE_UP / 64]);
    const Code &makeUp = codes.aMakeUp[unRun / 64];
    const Code &rest = codes.aTerminating[unRun % 64];
    out.Put(std::uint32_t(makeUp.unBits) << rest.byLength | rest.unBits, makeUp.byLength + rest.byLength);
}

// The first row has no changes above it to refer to: runs up to the last change.
void CodeFirstRow(BitWriter &out, const std::uint32_t *punRow, std::uint32_t unWidth)
{
    std::uint32_t unDone = 0;
    for (; punRow[0] < unWidth; punRow += 2) {
        out.Put(HORIZONTAL);
        PutRun(out, RUNS[0], punRow[0] - unDone);
        PutRun(out, RUNS[1], punRow[1] - punRow[0]);
        unDone = punRow[1];
    }
    if (unDone < unWidth)
        out.Put(VERTICAL_0);
}

// punAbove[-1] is 0, so that the search in the row above may step back from its first change.
template <class Out>
void CodeRow(Out &out, const std::uint32_t *punRow, const std::uint32_t *punAbove, std::uint32_t unWidth)
{
    std::uint32_t unDone = 0; // pixels coded
    unsigned unColour = 0;    // of the run that begins there, 1 for black; it may be empty
    for (;;) {
        const std::uint32_t unDistance = punRow[0] - punAbove[0] + 3; // 0 to 6 for one that is near
        if (punAbove[1] < punRow[0]) {
            out.Put(PASS);
            unDone = punAbove[1];
        } else if (unDistance < std::size(VERTICAL)) {
            out.Put(VERTICAL[unDistance]);
            unDone = *punRow++;
            unColour ^= 1;
            --punAbove;
        } else {
            out.Put(HORIZONTAL);
            PutRun(out, RUNS[unColour], punRow[0] - unDone);
            PutRun(out, RUNS[unColour ^ 1], punRow[1] - punRow[0]);
            unDone = punRow[1];
            punRow += 2;
        }
        if (unDone == unWidth)
            return;
        while (*punAbove <= unDone) // changes to the other colour are every second one
            punAbove += 2;
    }
}

// The changes of the latest row and of the one above it. Before the first, all is white.
class ChangeLists
{
  public:
    explicit ChangeLists(std::uint32_t unWidth) : m_unWidth(unWidth)
    {
        // A change for every pixel, one where the row ends inside a word, and the 3 behind the last; one place before.
        const std::uint64_t unMostChanges = std::uint64_t(unWidth) + 5;
        m_lists = MakeBuffer<std::uint32_t>(2 * unMostChanges);
        if (!m_lists)
            return;
        m_punRow = m_lists.get() + 1;
        m_punAbove = m_punRow + unMostChanges;
        m_punRow[-1] = m_punAbove[-1] = 0;
        std::fill_n(m_punRow, 3, unWidth);
    }

    explicit operator bool() const { return bool(m_lists); }
    const std::uint32_t *Row() const { return m_punRow; }
    const std::uint32_t *Above() const { return m_punAbove; }
    void Advance(const std::uint8_t *pRow)
    {
        std::swap(m_punRow, m_punAbove);
        FindChanges(pRow, m_unWidth, m_punRow);
    }

  private:
    std::uint32_t m_unWidth;
    Buffer<std::uint32_t> m_lists;
    std::uint32_t *m_punRow = nullptr, *m_punAbove = nullptr;
};
} // namespace

G4Stream EncodeG4(const ConstPage &page)
{
    const auto unWidth = std::uint32_t(page.nWidth), unHeight = std::uint32_t(page.nHeight);
    // No code takes more than 7 bits for each pixel that it moves on, counted from the one before the row.
    const std::uint64_t unMostPerRow = (std::uint64_t(unWidth) + 1) * 7 / 8 + 1;
    G4Stream stream{MakeBuffer<std::uint8_t>(unMostPerRow * unHeight + 8)}; // 8 for the end of the stream
    ChangeLists changes(unWidth);
    if (!stream.bytes || !changes)
        return {};

    BitWriter out(stream.bytes.get());
    for (std::uint32_t y = 0; y < unHeight; ++y) {
        changes.Advance(page.Row(int(y)));
        if (y == 0)
            CodeFirstRow(out, changes.Row(), unWidth);
        else
            CodeRow(out, changes.Row(), changes.Above(), unWidth);
    }
    out.Put(END_OF_LINE);
    out.Put(END_OF_LINE);
    stream.unBits = out.Finish();
    return stream;
}

std::optional<std::uint64_t> CountG4Bits(const ConstPage &page, std::uint64_t unEnough)
{
    const auto unWidth = std::uint32_t(page.nWidth);
    ChangeLists changes(unWidth);
    if (!changes)
        return {};
    BitCounter counter;
    for (int y = 0; y < page.nHeight && counter.unBits < unEnough; ++y) {
        changes.Advance(page.Row(y));
        CodeRow(counter, changes.Row(), changes.Above(), unWidth);
    }
    return counter.unBits;
}

int G4RunBits(bool bBlack, std::uint32_t unRun)
{
    BitCounter counter;
    PutRun(counter, RUNS[bBlack], unRun);
    return int(counter.unBits);
}
