// Which character stands in a box of a gray strip.
#pragma once

#include "mrz/MRDRecords.h"
#include "mrz/network/MRDDatabase.h"

#include <array>

namespace mrz
{
using Grid = std::array<std::uint8_t, GRID_SIZE>;

// The longer side of the box spans the grid, so what stands beside a narrow character is seen too. Outside the image,
// and on its last row and column, the grid is white; all of it for a box that is reversed or a mere line.
Grid MRDCharToInput(const ConstPage &image, const MRDCharBox &box);

struct Candidate {
    char chChar = UNREAD;
    int nVotes = 0;
    double dShare = 0;
};

// The characters that got a vote, in the order of their first. Without any there is the one candidate UNREAD.
struct Ballot {
    Candidate best; // the first with most votes
    Candidate candidates[VOTERS];
    int nCount = 1;
};

Ballot CountVotes(const std::array<char, VOTERS> &votes);

// Has the work memory of one request. Threads that classify at the same time name different slots.
class Classifier
{
  public:
    static constexpr int SLOTS = 8;

    explicit Classifier(const MRDNetworkTable &table);
    explicit operator bool() const { return bool(m_work); }

    Ballot MRDRecognizeChar(const ConstPage &image, const MRDCharBox &box, Group group, int nSlot = 0) const;
    // By the group's fourth network alone; the share is its output.
    Candidate RecognizeAlone(const ConstPage &image, const MRDCharBox &box, Group group) const;
    char Letter(const ConstPage &image, const MRDCharBox &box) const;

  private:
    const MRDNetworkTable &m_table;
    std::int64_t m_llSlotSize = 0;
    Buffer<double> m_work;
};
} // namespace mrz
