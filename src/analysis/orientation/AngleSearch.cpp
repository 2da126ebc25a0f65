// The page is read block by block: as dark print on light paper or the other way round, whichever a block looks like,
// then the opposite, and in one mode with many fixed thresholds. Every character that is recognised votes for the angle
// at which it stands. The search ends when an angle has enough votes; failing that, the most votes win.
//
// There are two recognisers: outline templates for Latin letters and digits (glyphs/), and signatures, which also know
// Chinese, kana and Korean (signatures/). Both need characters that stand apart, since they trace each outline by
// itself. A page in which nothing is recognised has no angle, and on a page with print in several directions the blocks
// that are read first can decide. The answer is in whole degrees and the same on any number of threads.
#include "analysis/orientation/AngleSearch.h"

#include "analysis/orientation/blocks/BlockInk.h"
#include "analysis/orientation/blocks/BlockReader.h"
#include "analysis/orientation/glyphs/GlyphMatch.h"
#include "analysis/orientation/signatures/SignatureVotes.h"
#include "analysis/orientation/WorkAhead.h"
#include "base/Log.h"

namespace orientation
{
namespace
{
enum ModeFlag { EVERY_VOTE = 1, INSIDE_AREA = 2, OUTSIDE_AREA = 4, SWEEPS = 8 };

constexpr int MOST_READERS = 8;

// Fixed thresholds, from the first by so many steps.
struct Sweep {
    int nFirst, nStep, nCount;
    bool bDarkInk;
};

constexpr Sweep SWEEPS_FROM_300_DPI[] = {{8, 8, 26, true}, {212, -8, 26, false}};
constexpr Sweep SWEEPS_BELOW_300_DPI[] = {{6, 5, 51, true}, {247, -5, 50, false}};

// The number of a mode is its set of flags, except for AOMODE_FAINT_PRINT.
int FlagsOfMode(int nMode)
{
    return nMode == AOMODE_FAINT_PRINT ? SWEEPS : nMode > 0 && nMode < AOMODE_FAINT_PRINT ? nMode : 0;
}

// A limit that is out of order, or lies outside the page, is replaced by the edge of the page.
void LimitSearch(int &nFrom, int &nTo, int nPixels)
{
    const bool bProper = nFrom < nTo;
    nFrom = bProper && nFrom >= 0 && nFrom < nPixels ? nFrom : 0;
    nTo = bProper && nTo >= 0 && nTo < nPixels ? nTo : nPixels - 1;
}

AOPSearchArea AreaToSearch(const ConstPage &page, int nFlags, const OrientationArea &given)
{
    OrientationArea within = nFlags & INSIDE_AREA ? given : OrientationArea{};
    LimitSearch(within.nLeft, within.nRight, page.nWidth);
    LimitSearch(within.nTop, within.nBottom, page.nHeight);
    OrientationArea excluded = nFlags & OUTSIDE_AREA ? given : OrientationArea{};
    if (excluded.nLeft > excluded.nRight)
        excluded.nLeft = excluded.nRight = 0;
    if (excluded.nTop > excluded.nBottom)
        excluded.nTop = excluded.nBottom = 0;
    return {within, excluded};
}

struct AOPContext {
    PageToRead source;
    int nVoteLimit;
    AOPTiling tiling = {};
    std::array<BlockReader, MOST_READERS> readers = {};
    int nReaders = 0;
    AOAngleVotes votes = {};
    AOVoteTables tables = {};
};

bool Prepare(AOPContext &search, int nFlags)
{
    const PageToRead &source = search.source;
    search.tiling = AOPTileBlocks(source.page.nWidth, source.page.nHeight, ScaleOfResolution(source.nDpi), source.area,
                                  nFlags & (EVERY_VOTE | SWEEPS));
    search.nReaders = std::min({TeamSize(), MOST_READERS, search.tiling.nCount});
    return search.tiling.blocks &&
           std::ranges::all_of(std::span(search.readers).first(search.nReaders), &BlockReader::Prepare);
}

// The letters after "#" in the log lines of this file tell which way the search ended.
bool GlyphsDecide(AOPContext &search, const BlockReader &block)
{
    if (block.Direction() == NO_DIRECTION ||
        !AOMatchGlyphContours(block.Candidates(), block.Direction(), search.nVoteLimit, search.votes))
        return false;
    const int nChosen = AOPArgMaxVote(search.votes).nDegrees;
    const auto [nUpright, nTurned] = AnglesAlong(block.Direction());
    if ((nChosen != nUpright && nChosen != nTurned) || search.votes[nChosen] <= search.nVoteLimit)
        return false;
    QM_LOG_AT(LOG_API, "Recognition success. #%s\n", nChosen == nUpright ? "QGDSUJNYYGPZODJE" : "EOJDKSNJUGXPLWUF");
    return true;
}

bool SignaturesDecide(AOPContext &search, const BlockReader &block)
{
    AOContourFeatures(block.Characters(), block.Direction(), search.nVoteLimit, search.tables, search.votes);
    AOContourVote(search.tables, search.votes);
    if (AOPArgMaxVote(search.votes).nVotes <= search.nVoteLimit)
        return false;
    QM_LOG_AT(LOG_API, "Recognition success. #FTJHSKMUHSTRKSBVKSPK\n");
    return true;
}

// One pass over all blocks, each with the band that bandOf gives it. True when it has decided.
template <class BandOf> bool AOPRecognize(AOPContext &search, BandOf bandOf)
{
    std::array<bool, MOST_READERS> isRead{};
    const auto read = [&](int nBlock, int nSlot) {
        AOPBlock &block = search.tiling.blocks[nBlock];
        isRead[nSlot] = search.readers[nSlot].Read(search.source, block, bandOf(block));
    };
    const auto vote = [&](int, int nSlot) {
        const BlockReader &block = search.readers[nSlot];
        return isRead[nSlot] && (GlyphsDecide(search, block) || SignaturesDecide(search, block));
    };
    return WorkAhead(search.tiling.nCount, search.nReaders, read, vote);
}

bool SweepsDecide(AOPContext &search)
{
    for (const Sweep &sweep : search.source.nDpi >= 300 ? SWEEPS_FROM_300_DPI : SWEEPS_BELOW_300_DPI)
        for (int i = 0, nLevel = sweep.nFirst; i < sweep.nCount; ++i, nLevel += sweep.nStep) {
            const InkBand band = sweep.bDarkInk ? InkBand{-1, nLevel} : InkBand{nLevel, 256};
            if (AOPRecognize(search, [=](const AOPBlock &) { return band; }))
                return true;
        }
    return false;
}

void CollectVotes(AOPContext &search, int nFlags)
{
    const auto ownBand = [&](AOPBlock &block) {
        AOPBlockThresholds(search.source.page, ScaleOfResolution(search.source.nDpi), block);
        return block.band;
    };
    const auto inverted = [](const AOPBlock &block) { return InkBand{block.band.nLower, block.band.nUpper, true}; };
    const bool bSweeps = (nFlags & SWEEPS) && search.source.page.format != Format::BW;
    if (!AOPRecognize(search, ownBand) && !AOPRecognize(search, inverted) && !(bSweeps && SweepsDecide(search)))
        QM_LOG_AT(LOG_API, "All process done. #NEIFJSOFKUEJFHDL\n");
}
} // namespace

std::optional<int> AOPProcess(const ConstPage &page, const OrientationRequest &request)
{
    const int nFlags = FlagsOfMode(request.nMode);
    QM_LOG_AT(LOG_API, "AOP Start.\n");
    QM_LOG_AT(LOG_API, "AOP mode: %d\n", nFlags);
    AOPContext search{{page, std::uint16_t(request.nXRes), AreaToSearch(page, nFlags, request.area)},
                      nFlags & EVERY_VOTE ? NO_VOTE_LIMIT : QUICK_VOTE_LIMIT};
    if (!page.IsEmpty()) {
        if (!Prepare(search, nFlags)) {
            QM_LOG_AT(LOG_API, "Allocate memory failed.\n");
            return std::nullopt;
        }
        CollectVotes(search, nFlags);
    }
    const int nDegrees = AOPArgMaxVote(search.votes).nDegrees;
    QM_LOG_AT(LOG_API, "AODegree = %f\n", double(nDegrees));
    QM_LOG_AT(LOG_API, "AOP End.\n\n");
    return nDegrees;
}
} // namespace orientation
