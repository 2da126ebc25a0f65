// Traces the outlines of the marked blobs, clockwise from neighbour to neighbour (Moore's method). Blobs that touch at
// a corner are one. The outline of a large hole counts as a blob too, and is removed later as lying within another.
#include "multicrop/documents/Documents.h"
#include "multicrop/Logs.h"

#include <cstring>

namespace multicrop
{
namespace
{
int StepLimit(const ConstPage &marks)
{
    return 12 * (marks.nWidth + marks.nHeight);
}

// In place of a mark: an outline that begins here is known to be too long.
constexpr std::uint8_t NO_START = MARK - 1;

// A place on an outline. The marks have a frame of backing, so no step leaves them.
class Cursor
{
  public:
    // At a pixel with backing to its left.
    Cursor(const Page &marks, std::ptrdiff_t nStart) : nAt(nStart), m_pMarks(marks.pPixels)
    {
        const std::ptrdiff_t w = marks.nWidth;
        m_neighbours = {1, w + 1, w, w - 1, -1, -w - 1, -w, -w + 1};
    }

    std::ptrdiff_t nAt;

    void Step()
    {
        for (int i = m_nBehind; i < m_nBehind + 8; ++i)
            if (HasNeighbour(i)) {
                nAt += m_neighbours[i & 7];
                m_nBehind = (i & 6) + 6; // the backing that was looked at last, seen from the new pixel
                return;
            }
    }

    // The backing round the pixel is in one piece, so a single outline passes it, a single time.
    bool IsPassedOnce() const
    {
        int nPieces = 0;
        for (int i = 0; i < 8; ++i)
            nPieces += HasNeighbour(i) && !HasNeighbour(i + 1);
        return nPieces == 1;
    }

  private:
    bool HasNeighbour(int i) const { return m_pMarks[nAt + m_neighbours[i & 7]] != 0; }

    const std::uint8_t *m_pMarks;
    std::array<std::ptrdiff_t, 8> m_neighbours; // clockwise from the right one
    int m_nBehind = 4;
};

class Tracer
{
  public:
    Tracer(const Page &marks, const Page &labels, std::uint32_t *punContour)
        : m_marks(marks), m_pLabels(labels.pPixels), m_punContour(punContour)
    {
    }

    // Labels what has no label yet. Returns the steps until it is back at the start, or 0 when that takes too long.
    int Trace(std::ptrdiff_t nStart, std::uint8_t byLabel)
    {
        m_nLabelled = 0;
        Cursor cursor(m_marks, nStart);
        for (int nSteps = 1, nLimit = StepLimit(m_marks); nSteps < nLimit; ++nSteps) {
            Label(cursor.nAt, byLabel);
            cursor.Step();
            if (cursor.nAt == nStart)
                return nSteps;
        }
        GiveUpOutline(nStart);
        return 0;
    }

    void Relabel(std::uint8_t byLabel) const
    {
        for (int i = 0; i < m_nLabelled; ++i)
            m_pLabels[m_punContour[i]] = byLabel;
    }

    Box BoxOfLabelled() const
    {
        Box box = {m_marks.nWidth, m_marks.nHeight, 0, 0};
        for (int i = 0; i < m_nLabelled; ++i) {
            const int x = int(m_punContour[i] % m_marks.nWidth), y = int(m_punContour[i] / m_marks.nWidth);
            box = Union(box, {x, y, x, y});
        }
        return box;
    }

  private:
    void Label(std::ptrdiff_t nAt, std::uint8_t byLabel)
    {
        if (m_pLabels[nAt] != NO_LABEL)
            return;
        m_pLabels[nAt] = byLabel;
        m_punContour[m_nLabelled++] = std::uint32_t(nAt);
    }

    // Otherwise it would be traced again from each of its rows, which takes many seconds on a striped scan.
    void GiveUpOutline(std::ptrdiff_t nStart)
    {
        Cursor cursor(m_marks, nStart);
        do {
            if (cursor.IsPassedOnce())
                m_marks.pPixels[cursor.nAt] = NO_START;
            cursor.Step();
        } while (cursor.nAt != nStart);
    }

    Page m_marks;
    std::uint8_t *m_pLabels;
    std::uint32_t *m_punContour; // the pixels that the last trace has labelled
    int m_nLabelled = 0;
};

// The first pixel of this value from x on, or xEnd.
int Find(const std::uint8_t *pRow, int x, int xEnd, std::uint8_t byValue)
{
    const void *pFound = x < xEnd ? std::memchr(pRow + x, byValue, xEnd - x) : nullptr;
    return pFound ? int(static_cast<const std::uint8_t *>(pFound) - pRow) : xEnd;
}
} // namespace

int ContourListSize(const ConstPage &marks)
{
    return StepLimit(marks) + 10;
}

bool FollowOutlines(const Page &marks, const Page &labels, int nShortest, bool bOneDocument, Blobs &blobs)
{
    const Buffer<std::uint32_t> contour = MakeBuffer<std::uint32_t>(ContourListSize(marks));
    if (!contour)
        return false;
    std::memset(labels.pPixels, NO_LABEL, labels.Extent());
    Tracer tracer(marks, labels, contour.get());
    const int xEnd = marks.nWidth - 3;
    for (int y = 0; y < marks.nHeight; ++y) {
        const std::uint8_t *pRow = marks.Row(y);
        for (int x = Find(pRow, 1, xEnd, MARK); x < xEnd; x = Find(pRow, Find(pRow, x, xEnd, 0), xEnd, MARK)) {
            if (pRow[x - 1] != 0 || labels.Row(y)[x] != NO_LABEL)
                continue;
            const int nLabel = std::min(blobs.Count() + 1, MCD_MAX_DOCUMENTS);
            if (tracer.Trace(pRow + x - marks.pPixels, std::uint8_t(nLabel)) <= nShortest) {
                tracer.Relabel(NO_LABEL);
                continue;
            }
            QM_LOG(STEP, "\n start_point_x: %d\n start_point_y: %d\n", x, y);
            const Box box = tracer.BoxOfLabelled();
            if (bOneDocument) { // the many holes of a page must not use up the labels
                const auto pHolder =
                    std::ranges::find_if(blobs, [&](const Blob &blob) { return Union(blob.box, box) == blob.box; });
                if (pHolder != blobs.end()) {
                    tracer.Relabel(std::uint8_t(pHolder->area_color));
                    continue;
                }
            }
            if (blobs.Count() == MCD_MAX_DOCUMENTS)
                blobs.Last().box = Union(blobs.Last().box, box);
            else if (!blobs.Add({.area_color = nLabel, .box = box}))
                return false;
            if (blobs.Count() == MCD_MAX_DOCUMENTS && !bOneDocument)
                return true;
        }
    }
    return true;
}
} // namespace multicrop
