// A reading scores a point for each cell that is as the template says and loses one for each that is not. Most cells
// are bare, so a bare band alone scores well: it is the bonus of the key cells that makes a reading count.
#include "carrier/recognition/MarkMatch.h"

namespace carrier
{
namespace
{
constexpr int FIRST_SHIFT = -8; // the sheet may begin an inch outside the scan
constexpr int KEY_FACTOR = 3;

const std::int8_t *CellOf(const MarkScheme &scheme, const CellRows &cells, Reading reading, int nRow, int nCell)
{
    return cells.rows[nRow] + reading.nShift + (reading.bMirrored ? scheme.Cells() - nCell : nCell);
}

int Score(const MarkScheme &scheme, const CellRows &cells, Reading reading)
{
    int nScore = 0;
    for (const int nRow : {ROW_A, ROW_B})
        for (int j = 0; j < scheme.Cells(); ++j) {
            const char cExpected = scheme.rows[nRow].cells[j];
            nScore += ((cExpected == '#') - (cExpected == '.')) * *CellOf(scheme, cells, reading, nRow, j);
        }
    return nScore;
}

int KeyBonus(const MarkScheme &scheme, const CellRows &cells, Reading reading)
{
    int nBonus = 0;
    for (const KeyCell &key : scheme.keys) {
        const std::int8_t *pCell = CellOf(scheme, cells, reading, key.nRow, key.nCell);
        const bool bHeavy = key.nWeight == 2;
        if (*pCell == CELL_MARK)
            nBonus += key.nWeight;
        else if (pCell[-1] == CELL_MARK || pCell[1] == CELL_MARK)
            nBonus += key.nWeight - (bHeavy && *pCell == CELL_BARE);
        else
            nBonus += *pCell == CELL_BARE ? -key.nWeight : bHeavy;
    }
    return nBonus;
}
} // namespace

std::optional<Reading> MatchMarks(const MarkScheme &scheme, const CellRows &cells, bool bMirroredToo)
{
    Reading best = {};
    int nBestScore = 0, nBestTotal = 0;
    for (int nShift = FIRST_SHIFT; nShift < cells.nCells; ++nShift)
        for (const bool bMirrored : {false, true}) {
            const Reading reading = {nShift, bMirrored};
            const int nBonus = KeyBonus(scheme, cells, reading);
            if (nBonus <= scheme.nKeysForBetter || (bMirrored && !bMirroredToo))
                continue;
            const int nScore = Score(scheme, cells, reading), nTotal = nScore + KEY_FACTOR * nBonus;
            const int nToBeat = nBonus > scheme.nKeysForNear ? nBestScore - scheme.nNearScore : nBestScore;
            if (nScore > nToBeat && nTotal > nBestTotal) {
                best = reading;
                nBestScore = nScore;
                nBestTotal = nTotal;
            }
        }
    return nBestScore > scheme.nFoundScore ? std::optional(best) : std::nullopt;
}
} // namespace carrier
