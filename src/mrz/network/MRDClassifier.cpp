// A box is sampled at 16 x 16 points, without smoothing, and five networks vote on it. Where they disagree the
// position has several candidates, among which country codes and check digits decide later.
#include "mrz/network/MRDClassifier.h"

namespace mrz
{
namespace
{
constexpr int SINGLE_NETWORK = 3;

// nSamples of the grid's samples fall between nFirst and nLast; the others go on at the same spacing.
std::array<int, GRID_SIDE> SamplePositions(int nFirst, int nLast, int nSamples)
{
    std::array<int, GRID_SIDE> positions;
    // The sum is kept doubled until the final shift, so that half steps survive in integers. For
    // columns 10 to 19 and 8 samples, i = 4 to 11 give 11 to 19, while i = 0 gives 6 and i = 15
    // gives 24. nSamples must not be 0.
    for (int i = 0; i < GRID_SIDE; ++i)
        positions[i] = (nFirst + nLast + 1 + (nLast - nFirst + 1) * (2 * i - (GRID_SIDE - 1)) / nSamples) >> 1;
    return positions;
}

std::array<double, GRID_SIZE> InputOf(const Grid &grid)
{
    std::array<double, GRID_SIZE> input;
    std::ranges::transform(grid, input.begin(), [](std::uint8_t byLevel) { return byLevel * (1.0 / 255); });
    return input;
}
} // namespace

Grid MRDCharToInput(const ConstPage &image, const MRDCharBox &box)
{
    Grid grid;
    grid.fill(255);
    const int nShort = std::min(box.Width(), box.Height()), nLong = std::max(box.Width(), box.Height());
    // This is the shorter side's share of the 16 samples, rounded: a box of 10 by 20 gets (16 + 1)
    // / 2 = 8, and one of 1 by 40 gets 0. Testing nShort first also keeps nLong from being 0 as a
    // divisor.
    const int nShortSamples = nShort < 1 ? 0 : (2 * GRID_SIDE * nShort / nLong + 1) / 2;
    if (nShortSamples == 0)
        return grid;
    const bool bUpright = box.Width() < box.Height();
    const auto columns = SamplePositions(box.nLeft, box.nRight, bUpright ? nShortSamples : GRID_SIDE);
    const auto rows = SamplePositions(box.nTop, box.nBottom, bUpright ? GRID_SIDE : nShortSamples);
    for (int i = 0; i < GRID_SIDE; ++i)
        for (int j = 0; j < GRID_SIDE; ++j)
            if (rows[i] >= 0 && rows[i] < image.nHeight - 1 && columns[j] >= 0 && columns[j] < image.nWidth - 1)
                grid[i * GRID_SIDE + j] = image.Row(rows[i])[columns[j]];
    return grid;
}

Ballot CountVotes(const std::array<char, VOTERS> &votes)
{
    // Networks that read nothing do not lower the shares: A, B, ?, A, B gives A and B half each,
    // and A wins the tie because it was named first.
    const auto nCast = VOTERS - std::ranges::count(votes, UNREAD);
    if (nCast == 0)
        return {};
    Ballot ballot;
    Candidate *pEnd = ballot.candidates;
    for (const char chVote : votes) {
        if (chVote == UNREAD)
            continue;
        // A character not seen before yields pEnd, the next unused entry with zero votes and
        // share, so the same assignment below both opens a candidate and raises one. There is an
        // entry for each voter, so the array cannot overflow.
        Candidate *pCandidate = std::ranges::find(ballot.candidates, pEnd, chVote, &Candidate::chChar);
        pEnd += pCandidate == pEnd;
        *pCandidate = {chVote, pCandidate->nVotes + 1, pCandidate->dShare + 1.0 / double(nCast)};
    }
    ballot.nCount = int(pEnd - ballot.candidates);
    ballot.best = *std::ranges::max_element(ballot.candidates, pEnd, {}, &Candidate::nVotes);
    return ballot;
}

Classifier::Classifier(const MRDNetworkTable &table) : m_table(table)
{
    // All slots get the size that the largest layer output of any network calls for, so the table
    // must be loaded before this runs. It is kept by reference and must outlive the classifier.
    for (const auto &group : table.networks)
        for (const MRDNetwork &network : group)
            m_llSlotSize = std::max(m_llSlotSize, std::int64_t(2) * network.LargestOutput());
    m_work = MakeRows<double>(SLOTS, m_llSlotSize);
}

// The box is sampled once for all five networks, which run in turn through the same slot. nSlot
// must be below SLOTS. A network's class 0 becomes UNREAD, which CountVotes skips.
Ballot Classifier::MRDRecognizeChar(const ConstPage &image, const MRDCharBox &box, Group group, int nSlot) const
{
    const auto input = InputOf(MRDCharToInput(image, box));
    double *const pdWork = &m_work[nSlot * m_llSlotSize];
    std::array<char, VOTERS> votes;
    for (int i = 0; i < VOTERS; ++i)
        votes[i] = ALPHABETS[group][MRDNetForward(m_table.networks[group][i], input.data(), pdWork).nIndex];
    return CountVotes(votes);
}

// Works in slot 0, so it must not run while another thread uses that slot. Class 0 drops the
// network's output and returns no votes and no share.
Candidate Classifier::RecognizeAlone(const ConstPage &image, const MRDCharBox &box, Group group) const
{
    const auto input = InputOf(MRDCharToInput(image, box));
    const Strongest found = MRDNetForward(m_table.networks[group][SINGLE_NETWORK], input.data(), m_work.get());
    return found.nIndex == 0 ? Candidate{} : Candidate{ALPHABETS[group][found.nIndex], 1, found.dValue};
}

// Also uses slot 0. The result can be the filler, which belongs to the letters' alphabet, or
// UNREAD, but not 0.
char Classifier::Letter(const ConstPage &image, const MRDCharBox &box) const
{
    return MRDRecognizeChar(image, box, MRD_MODE_ALPHA).best.chChar;
}
} // namespace mrz
