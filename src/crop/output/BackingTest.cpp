// Tells backing from document for each output pixel, when the backing is to be switched. The region plane follows the
// true outline, but in steps of one sample. The rectangle is the fallback, and leaves the backing in torn or folded
// corners as it is.
#include "crop/output/BackingTest.h"

#include "crop/borders/RegionBorders.h"
#include "crop/edges/Edges.h"
#include "crop/engine/Steps.h"
#include "crop/output/Render.h"
#include "crop/samples/Samples.h"

#include <cstring>

namespace crop
{
namespace
{

constexpr int REGION_BITS = 12;

bool HasStripes(const CDCStateBank &bank)
{
    return bank.Backing().IsLinePair && bank.Backing().pBgLine && bank.info.pEdgeOrigin && !bank.info.bInCarrierSheet;
}

template <class Test> Span FirstRunWhere(const SourceLine line, Span pixels, Test test)
{
    while (pixels.nFirst < pixels.nEnd && !test(line.Pixel(pixels.nFirst)))
        ++pixels.nFirst;
    int nEnd = pixels.nFirst;
    while (nEnd < pixels.nEnd && test(line.Pixel(nEnd)))
        ++nEnd;
    return {pixels.nFirst, nEnd};
}

// The rows of a sample or a plane that come after its last.
Page Appended(const Page &plane, int nRows)
{
    return plane.Region(0, plane.nHeight, plane.nWidth, nRows);
}

// On a non-uniform black backing only those marks stay that lie on what is brighter than it.
int SiftAppendedEdges(const CDCStateBank &bank, int nRows)
{
    const CDCInfo &info = bank.info;
    const PageBuffer infrared = MakePageRetry(info.SampleWidth, nRows);
    if (!infrared)
        return cdcNoMemory(LOG_HERE, std::uint64_t(info.SampleWidth) * nRows);
    QM_LOG(LOG_VALUES, "cdcConvertImageIntoIRImage for nonuniform black BG\n");
    cdcConvertImageIntoIRImage(Appended(info.Luminance(), nRows), {}, infrared, 0);
    const Page irEdges = Appended(info.IREdges(), nRows);
    const int nMessage = cdcGetDocIREdges(infrared, irEdges, InfraredThreshold(bank.Backing()));
    if (nMessage == MSG_SUCCESS)
        cdcMergeIREdges(irEdges, Appended(info.Edges(), nRows));
    return nMessage;
}

int AppendRows(CDCStateBank &bank, const SourceRows &following, int nRows)
{
    CDCInfo &info = bank.info;
    const Sampling sampling = {.scale = {info.fScaleX, info.fScaleY}, .pColumnMap = bank.in.columns.pPOIPos};
    const bool bNonuniformBlack = cdcDefaultBackgroundColor(info.defaultBacking).nDefaultIsNonuniformBlackBG;
    const Page samples = Appended(info.Luminance(), nRows);
    int nMessage = cdcResizeFromTwoInputs({}, following, sampling, samples);
    if (nMessage >= MSG_SUCCESS)
        nMessage = cdcMarkLuminanceEdges(bank, samples, Appended(info.Edges(), nRows), 0, HasStripes(bank));
    if (nMessage >= MSG_SUCCESS && bNonuniformBlack)
        nMessage = SiftAppendedEdges(bank, nRows);
    if (nMessage < MSG_SUCCESS)
        return nMessage;

    // The search for the bottom border has cleared the page's last row, also where the sheet goes on below it.
    if (info.HasRegion() && info.SampleHeight > 1)
        std::memcpy(info.Region().Row(info.SampleHeight - 1), info.Region().Row(info.SampleHeight - 2),
                    info.SampleWidth);
    // All of the new rows is document until the outside flows into them.
    for (int y = 0; info.HasRegion() && y < nRows; ++y)
        std::memset(info.Region().Row(info.SampleHeight + y), REGION_INSIDE, info.SampleWidth);
    info.SampleHeight += nRows;
    info.SmpHeightExtra -= nRows;
    info.SmpHeightMemDiff = 0;
    cdcSaveSamples(info.Edges(), "QMCDC_Edge_w_Bottom.tif");
    if (bNonuniformBlack)
        cdcSaveSamples(info.IREdges(), "QMCDC_Edge_IR_w_Bottom.tif");
    return info.HasRegion() ? cdcFillROIBorders({info.Region(), info.Edges(), CELL_ANY_MARK, info.SampleResolution})
                            : MSG_SUCCESS;
}

} // namespace

BackingTest::BackingTest(const CDCStateBank &bank, const JoinedSource &source)
    : m_bank(bank), m_source(source), m_test(bank.info.HasRegion() ? REGION
                                             : HasStripes(bank)    ? STRIPES
                                                                   : RECTANGLE),
      m_nSampleRows(bank.info.SampleHeight + bank.info.SmpHeightMemDiff),
      m_regionStep{tr((1 << REGION_BITS) / bank.info.fScaleX), tr((1 << REGION_BITS) / bank.info.fScaleY)},
      m_sampleStep{rd(POSITION_ONE / bank.info.fScaleX), rd(POSITION_ONE / bank.info.fScaleY)},
      m_turn(FixedTurnOf({bank.doc.dDocAngle, bank.in.Resolutions()})),
      m_nPollStep(std::max(rd(0.006 * bank.in.XResolution), 1)), m_nPolled(rd(0.05 * bank.in.XResolution)),
      m_nRowVote(rd((2 * m_nPolled + 1) * 0.85)), m_nSideVote(rd(m_nPolled * 0.95))
{
}

Span BackingTest::NextRun(const SourceLine &line, Span pixels) const
{
    switch (m_test) {
    case REGION:
        return FirstRunWhere(line, pixels, [this](CDCPoint pixel) { return IsOutsideRegion(pixel); });
    case STRIPES:
        return FirstRunWhere(line, pixels, [this](CDCPoint pixel) { return IsAmongStripes(pixel); });
    default:
        return FirstRunWhere(line, pixels, [this](CDCPoint pixel) { return IsOutsideRectangle(pixel); });
    }
}

// The region plane begins with the kept rows that were sampled. A column beyond its width falls into its frame, which
// may be read.
bool BackingTest::IsOutsideRegion(CDCPoint pixel) const
{
    const std::int64_t llRow = (std::int64_t(m_bank.in.nTopExLinesUsed) + pixel.y) * m_regionStep.y >> REGION_BITS;
    const int y = int(std::clamp<std::int64_t>(llRow, 0, m_nSampleRows - 1));
    return m_bank.info.Region().Row(y)[pixel.x * m_regionStep.x >> REGION_BITS] == REGION_OUTSIDE;
}

bool BackingTest::IsOutsideRectangle(CDCPoint pixel) const
{
    const CDCDocInfo &doc = m_bank.doc;
    const std::int64_t dx = pixel.x - doc.nDocOriginX, dy = pixel.y - doc.nDocOriginY;
    const std::int64_t llAcross = (m_turn.nCos * dx + m_turn.nSinX * dy) >> POSITION_BITS;
    const std::int64_t llDown = (m_turn.nCos * dy - m_turn.nSinY * dx) >> POSITION_BITS;
    return llAcross < 0 || llAcross >= doc.nDocWidth || llDown < 0 || llDown >= doc.nDocHeight;
}

// Whether the pixel has the level of its column's stripe, either as first measured or as compensated for this page.
bool BackingTest::HasLevelOfStripes(int x, int y) const
{
    const CDCBacking &backing = m_bank.Backing();
    const SourceRows &page = m_source.page;
    const int nColumn = m_source.ColumnFor(x);
    const int nLevel = OutputLuminance(page.Row(y) + nColumn * page.PixelBytes(), LayoutOf(page.format));
    return std::min(std::abs(nLevel - backing.pBgLine[nColumn]), std::abs(nLevel - backing.pBgComLine[nColumn])) <
           backing.BackgroundLumDiff;
}

// A pixel without a mark is backing where nearly all of its neighbours in the row, or all on one side, look like it.
bool BackingTest::IsAmongStripes(CDCPoint pixel) const
{
    const CDCInfo &info = m_bank.info;
    const int x = pixel.x * m_sampleStep.x >> POSITION_BITS;
    const std::int64_t y = (std::int64_t(pixel.y) * m_sampleStep.y >> POSITION_BITS) + info.nScaleOriginPos;
    if (y < 0 || x >= info.SampleWidth)
        return true;
    if (y < m_nSampleRows ? info.Edges().Row(int(y))[x] != 0 : !HasLevelOfStripes(pixel.x, pixel.y))
        return false;
    int nLeft = 0, nRight = 0;
    for (int i = 1; i <= m_nPolled; ++i) {
        nLeft += HasLevelOfStripes(pixel.x - i * m_nPollStep, pixel.y);
        nRight += HasLevelOfStripes(pixel.x + i * m_nPollStep, pixel.y);
    }
    return nLeft + nRight + 1 >= m_nRowVote || std::max(nLeft, nRight) >= m_nSideVote;
}

int ExtendSamples(CDCStateBank &bank, const SourceRows &following)
{
    const CDCInfo &info = bank.info;
    if (following.IsEmpty() || !(info.HasRegion() || HasStripes(bank)))
        return MSG_SUCCESS;
    const SampleSize size = cdcGetResizeInfo(following.nWidth, following.nHeight, {info.fScaleX, info.fScaleY});
    const int nRows = size.nMessage == MSG_SUCCESS ? std::min(size.nHeight, info.SmpHeightExtra) : 0;
    const int nMessage = nRows > 0 ? AppendRows(bank, following, nRows) : MSG_SUCCESS;
    if (nMessage < MSG_SUCCESS)
        QM_LOG(LOG_API, "Warning!! - Can't get the line pairs background info of bottom image.\n");
    return nMessage;
}
} // namespace crop
