// When its lines are marked, the rest of an object falls into pieces: writing, the crossings of lines, and lines that
// lie at another angle. A speck takes the mark of its neighbours unless there is ink near it. A larger piece is tried
// at the object's other directions, as a row of fields, as a thin line between two crossing ones, as a grid, and as a
// bit of a line between marked pixels. What the marking leaves of a piece is taken apart once more.
//
// A page has 3000 such steps. After them all pieces stay, so a very busy page keeps crossings in its lower part.
#include "lines/analysis/PieceTests.h"
#include "lines/band/EndProbe.h"
#include "lines/object/Bands.h"

#include <cstring>

namespace lines
{
namespace
{
WTBox Widened(const WTBox &box)
{
    return {box.iLeft - 1, box.iRight + 1, box.iTop - 1, box.iBottom + 1};
}

// Whether searching all rows of the box is faster than sorting the runs in it. Both find the same pixels.
bool IsCrowded(const WTBox &box, int nRuns)
{
    constexpr std::int64_t PIXELS_PER_RUN = 100; // a ring or a slanted line has far more, noise far fewer
    return std::int64_t(RangeOf(box, HORIZONTAL).Length()) * RangeOf(box, VERTICAL).Length() < PIXELS_PER_RUN * nRuns;
}

void SortRuns(FLRObject &object)
{
    std::ranges::sort(object.runs, {}, [](const WTRun &run) { return std::int64_t(run.y) << 32 | run.xFirst; });
}

// One search for pieces, through the object or, on level 2, through a piece.
class PieceSearch
{
  public:
    PieceSearch(FLRAnalysis &analysis, int iLevel)
        : m_analysis(analysis), m_page(analysis.page), m_map(analysis.page.map), m_params(analysis.params),
          m_whole(analysis.object), m_piece(analysis.aPieces[iLevel - 1]), m_iLevel(iLevel),
          m_byMarker(std::uint8_t(OBJECT << iLevel))
    {
    }

    // Takes the pieces in the order in which a scan of the box meets them.
    void Run(FLRObject &parent, const WTBox &box)
    {
        QM_LOG(WT_LINE, "%s", "");
        Need(m_piece.runs.Reserve(parent.runs.Count())); // one piece may be nearly all of it
        const FLRRange rows = RangeOf(box, VERTICAL), columns = RangeOf(box, HORIZONTAL);
        const bool bWholeRows = IsCrowded(box, parent.runs.Count());
        if (!bWholeRows)
            SortRuns(parent);
        for (int i = 0; i < (bWholeRows ? rows.Length() : parent.runs.Count()); ++i) {
            const WTRun run = bWholeRows ? WTRun{box.iTop + i, box.iLeft, box.iRight} : parent.runs[i];
            if (!rows.Holds(run.y))
                continue;
            const std::uint8_t *const pRow = m_map.Row(run.y);
            for (auto [x, xLast] = columns.Within({run.xFirst, run.xLast}); x <= xLast; ++x) {
                const void *const pSeed = std::memchr(pRow + x, parent.byLabel, xLast - x + 1);
                if (!pSeed)
                    break;
                if (m_analysis.iAnalysisCount >= FLRParams::iLimit3000 || m_whole.IsAllMarked())
                    return;
                x = int(static_cast<const std::uint8_t *>(pSeed) - pRow);
                AnalysePiece({x, run.y});
            }
        }
    }

  private:
    enum class Then { NEXT_DIRECTION, PIECE_DONE };

    void AnalysePiece(WTPoint seed)
    {
        FLRObjectReset(m_piece, seed, m_byMarker);
        FLRExtractObject(m_map, m_piece, m_byMarker, m_analysis.arrays);
        QM_LOG(WT_LINE, " ");
        m_piece.ownRuns.Clear();
        Need(m_piece.ownRuns.Append(m_piece.runs));
        if (m_piece.iWidth < m_params.iSpeckSize && m_piece.iHeight < m_params.iSpeckSize)
            AnalyseSpeck();
        else
            AnalyseLargerPiece();
        m_analysis.strays.Add(m_map, m_piece.ownRuns, m_byMarker);
    }

    void AnalyseSpeck()
    {
        ++m_analysis.iAnalysisCount;
        const WTPoint centre = {(m_piece.iLeft + m_piece.iRight) / 2, (m_piece.iTop + m_piece.iBottom) / 2};
        if (FLRTestInkNearby(m_map, centre, m_params.Rounded(FLRParams::iCount2)))
            return;
        FLRRelabelObject(m_map, m_piece, FLRDominantNeighbourMark(m_map, m_piece, m_byMarker));
        m_whole.iNumOfMarkedPixels += m_piece.iPixelNum;
    }

    void AnalyseLargerPiece()
    {
        const WTBox savedBox = m_piece;
        static_cast<WTBox &>(m_piece) =
            Intersection(Widened(savedBox), BoxOfMap(m_map)); // takes in the marks beside it
        m_piece.iWidth = m_piece.iRight - m_piece.iLeft + 1;
        m_piece.iHeight = m_piece.iBottom - m_piece.iTop + 1;
        Survey();

        // Each level leaves out one more of the directions, which the levels above have tried first.
        Then then = Then::NEXT_DIRECTION;
        for (int i = m_iLevel; i < m_whole.iNumOfAngles && then == Then::NEXT_DIRECTION; ++i)
            then = TryDirection(m_whole.iAngle[i]);

        if (m_piece.iNumOfMarkedPixels == 0) {
            FLRMarkBoxPixels(m_map, m_piece, m_byMarker);
        } else if (m_iLevel < PIECE_LEVELS) {
            if (!m_piece.IsAllMarked() && m_whole.iNumOfAngles > m_iLevel + 1)
                return PieceSearch(m_analysis, m_iLevel + 1).Run(m_piece, savedBox);
            if (!m_piece.IsAllMarked())
                FLRMarkBoxPixels(m_map, m_piece, m_byMarker);
            m_whole.iNumOfMarkedPixels += std::max<std::int64_t>(m_piece.iNumOfMarkedPixels, m_piece.iPixelNum);
        }
    }

    // The piece's own runs, and the strays in the box.
    void CollectRuns(const WTBox &box)
    {
        m_piece.runs.Clear();
        Need(m_piece.runs.Append(m_piece.ownRuns));
        m_analysis.strays.Collect(m_map, box, m_byMarker, m_piece.runs);
    }

    // Takes in the strays in the piece's box, and lists the marks there that touch either.
    void Survey()
    {
        m_piece.touchingMarks.Clear();
        CollectRuns(Widened(m_piece)); // a mark at the edge of the box may touch a stray outside
        FLRListTouchingMarks(m_map, m_piece.runs, m_byMarker, m_piece, m_piece.touchingMarks);
        CollectRuns(m_piece);
    }

    Then TryDirection(int iAngle)
    {
        m_analysis.work.wPassKind = PassKind::GROWTH;
        FLRProjectObjectAndMarks(m_piece, iAngle);
        const Axis axis = m_piece.Along(HORIZONTAL).iExtent > m_piece.Along(VERTICAL).iExtent ? HORIZONTAL : VERTICAL;
        const bool bOfRow = m_whole.iAnalysisType == AnalysisType::ROW;
        if (!bOfRow && IsBoxRow(axis)) {
            FLRAnalyseBoxRow(m_analysis, m_piece, axis);
        } else if (!bOfRow && IsThin(axis) && FLRTestObjectEnds(m_page, m_piece, axis, m_iProbeAngle)) {
            return MarkThinPiece(axis);
        } else if (FLRHasGridPeaks(m_piece, m_params)) {
            MarkLinesOfBothAxes();
        } else {
            return MarkBitOfLine();
        }
        return m_piece.iNumOfMarkedPixels == 0 ? Then::NEXT_DIRECTION : Then::PIECE_DONE;
    }

    bool IsBoxRow(Axis axis) const
    {
        const int iLength = m_piece.Along(axis).iExtent, iThickness = m_piece.Across(axis).iExtent;
        return iLength > m_params.iMinLineLength && iLength > iThickness && iThickness > m_params.iFourMillimetres &&
               iThickness < m_params.iTenMillimetres;
    }

    bool IsThin(Axis axis) const
    {
        return m_piece.Across(axis).iExtent < m_params.iSpeckSize &&
               m_piece.Along(axis).iExtent > m_params.iFourMillimetres;
    }

    // The piece has its own box again afterwards, and only the strays in that are left to look at. False the second
    // time, when the fill would run on into the lines that the piece has joined.
    bool Relabel(std::uint8_t byMark)
    {
        if (m_piece.ownRuns.IsEmpty())
            return false;
        FLRExtractObject(m_map, m_piece, byMark, m_analysis.arrays);
        m_piece.ownRuns.Clear();
        Survey();
        return true;
    }

    Then MarkThinPiece(Axis axis)
    {
        const FLRRequest &request = m_page.request;
        const bool bLongEnough = m_piece.Along(axis).iExtent >= request.ProjectedLength(m_piece.iMeasuredAngle);
        if (!Relabel(bLongEnough ? request.LabelOfLine(axis) : KEPT_LINE))
            return Then::PIECE_DONE;
        m_whole.iNumOfMarkedPixels += m_piece.iPixelNum;
        return Then::NEXT_DIRECTION;
    }

    void MarkLinesOfBothAxes()
    {
        m_analysis.iAnalysisCount += 2;
        for (const Axis axis : AXES) {
            FLRFindGridLines(m_piece, axis, m_params);
            FLRMarkCandidateLines(m_page, m_piece, m_analysis.work, axis);
        }
    }

    // A short piece that lies between marked pixels and is no thicker than the lines of its object.
    Then MarkBitOfLine()
    {
        m_analysis.iAnalysisCount += 2;
        const auto pAxis = std::ranges::find_if(AXES, [&](Axis a) { return FLRTestProfileEnds(m_piece, m_params, a); });
        if (pAxis == std::end(AXES))
            return Then::NEXT_DIRECTION;
        constexpr int TOLERANCE = 2; // pixels
        const FLRLineWork &work = m_analysis.work;
        const FLRProjection &across = m_piece.Across(*pAxis);
        const bool bAsThickAsLines = (work.iSavedB < m_params.iTwoMillimetres && across.iExtent <= work.iSavedB) ||
                                     across.iExtent <= work.iSavedA + TOLERANCE;
        if (!bAsThickAsLines || !FLRTestProfileWindow(across.profile, m_params.iThinPieceWindow))
            return Then::NEXT_DIRECTION;
        Relabel(FLRTestLineOnBothSides(m_map, m_piece, *pAxis) ? m_page.request.LabelOfLine(*pAxis) : KEPT_LINE);
        return Then::PIECE_DONE;
    }

    FLRAnalysis &m_analysis;
    const FLRPage &m_page;
    const WTImage &m_map;
    const FLRParams &m_params;
    FLRObject &m_whole; // its iNumOfMarkedPixels counts the pixels that are done with
    FLRPiece &m_piece;
    const int m_iLevel;
    const std::uint8_t m_byMarker;
    int m_iProbeAngle = 0;
};
} // namespace

void FLRAnalysePartialObject(FLRAnalysis &analysis)
{
    if (analysis.iAnalysisCount >= FLRParams::iLimit3000)
        return;
    analysis.strays.Reset(analysis.object);
    PieceSearch(analysis, 1).Run(analysis.object, analysis.object);
}
} // namespace lines
