// Points on the edges of a document in the gray image: in a window round its box some hundred rows and columns are
// read from both ends up to the first pixels that are not backing. What else reaches into the window is passed over.
// The window stays out of a margin of the scan that is bright, as the frame of the glass may be.
#include "multicrop/fit/Fit.h"
#include "multicrop/Logs.h"

namespace multicrop
{
namespace
{
constexpr int RUN = 4; // above 100 dpi an edge is so many pixels deep
constexpr int BRIGHT = 128, BORDER_LINES = 3;

bool IsFine(const Fit &fit)
{
    return fit.images.resolution.nX > TEST_DPI;
}

// Whether a line lies in the margin of the scan.
bool IsInMargin(const Fit &fit, Side side, int nLine, int nFarBorder)
{
    return IsStart(side) ? nLine < fit.images.Margin(side) : nLine > nFarBorder - fit.images.Margin(side);
}

// Beside a document that does not span the scan there.
bool HasBrightBorder(const Fit &fit, Side side)
{
    const SideView gray(fit.gray, side);
    return std::abs(LengthOf(fit.range, side) - gray.nLength) > gray.nLength / 4 &&
           gray.Mean(IsStart(side) ? 0 : gray.nDepth - BORDER_LINES, BORDER_LINES, 0, gray.nLength) > BRIGHT;
}

// Paper would end somewhere along the border, or carry print in the margin.
bool IsPlainBorder(const Fit &fit, Side side)
{
    constexpr int FALL = 30, PRINT_FALLS = 4;
    const SideView gray(fit.gray, side);
    const int nBorder = gray.Line(0), nMiddle = gray.nLength / 2;
    for (int n = 0; n + 1 < gray.nLength; ++n)
        if (gray(nBorder, n) - gray(nBorder, n + 1) > FALL)
            return false;
    int nFalls = 0;
    for (int nLine = nBorder; IsInMargin(fit, side, nLine, gray.nDepth); nLine += Inward(side))
        nFalls += gray(nLine, nMiddle) - gray(nLine + Inward(side), nMiddle) > FALL;
    return nFalls < PRINT_FALLS;
}

std::optional<int> FirstDarkLineOfMargin(const Fit &fit, Side side)
{
    const SideView gray(fit.gray, side);
    for (int nLine = gray.Line(BORDER_LINES); IsInMargin(fit, side, nLine, gray.nDepth - 1); nLine += Inward(side))
        if (gray.Mean(nLine, 1, 0, gray.nLength) < BRIGHT)
            return nLine;
    return std::nullopt;
}

// The line of the gray image that lies five pixels of the label image and a margin outside a line of that.
int Outside(const Fit &fit, Side side, int nLabelLine)
{
    constexpr int EDGE_INSET = 5;
    return Whole((nLabelLine - Inward(side) * EDGE_INSET) * fit.images.ScaleRatio.Across(side) -
                 Inward(side) * fit.images.Margin(side));
}

// Outside the box, but within the image.
int SideOfWindow(const Fit &fit, Side side)
{
    const SideView gray(fit.gray, side);
    const bool bFine = IsFine(fit);
    const int nRaw = Outside(fit, side, fit.blob.box[side]);
    const bool bAtBorder =
        IsStart(side) ? nRaw < (bFine ? 3 : 2) : nRaw >= gray.nDepth - (bFine || side == RIGHT ? 2 : 1);
    const bool bAtRim = std::abs(fit.blob.box[side] - BorderOf(fit.labels)[side]) < 2;
    int nSide = bAtBorder || bAtRim ? gray.Line(!bFine ? 0 : IsStart(side) ? 2 : 1) : nRaw;

    if (bAtBorder && HasBrightBorder(fit, side)) {
        const bool bBlack = IsBlackBacking(fit.request);
        if (bFine && !bBlack)
            if (const std::optional<int> dark = FirstDarkLineOfMargin(fit, side))
                return *dark;
        if (!bFine || !bBlack || IsPlainBorder(fit, side))
            nSide = gray.Line(Whole(fit.images.Margin(side)));
    }
    return bFine ? nSide + Inward(side) * RUN : nSide;
}

std::optional<int> FindCoarseEdge(const SideView &gray, Walk inward, int nAlong, Band backing)
{
    for (int n = inward.nFirst; inward.Holds(n); n += inward.nStep)
        if (backing.Lacks(gray(n, nAlong)))
            return n;
    return std::nullopt;
}

// Four pixels of the document in a row, with two more beside them or after a steep step. An edge in the margin of the
// scan is put on its border if the document shows there too.
std::optional<int> FindFineEdge(const Fit &fit, Side side, Walk inward, int nAlong, Band backing)
{
    constexpr struct {
        int nDepth, nAside;
    } BESIDE[4][2] = {{{1, 1}, {1, 2}}, {{1, -1}, {2, -1}}, {{1, -1}, {2, -1}}, {{1, 1}, {2, 1}}};
    constexpr int STEEP_FROM_LEFT = 40;
    const SideView gray(fit.gray, side);
    const bool bBlack = IsBlackBacking(fit.request);
    const int nSteep = bBlack ? backing.nUpper : backing.nLower;

    for (int n = inward.nFirst - RUN * inward.nStep; inward.Holds(n); n += inward.nStep) {
        const int nNext = n + inward.nStep;
        const auto IsDocument = [&](int nDepth, int nAside = 0) {
            return backing.Lacks(gray(n + nDepth * inward.nStep, nAlong + nAside));
        };
        const auto Step = [&] { return std::abs(gray(n, nAlong) - gray(nNext, nAlong)); };
        if (IsStart(side) ? n + RUN >= gray.nDepth : n < RUN) { // no room for four
            if ((IsDocument(1) && IsDocument(2)) || Step() > (!bBlack && side == LEFT ? STEEP_FROM_LEFT : nSteep))
                return nNext;
        } else if (IsDocument(1) && IsDocument(2) && IsDocument(3) && IsDocument(4) &&
                   (std::ranges::all_of(BESIDE[side], [&](auto at) { return IsDocument(at.nDepth, at.nAside); }) ||
                    Step() > nSteep)) {
            const bool bReachesBorder =
                IsInMargin(fit, side, n, gray.nDepth) && backing.Lacks(gray(gray.Line(0), nAlong));
            return bReachesBorder ? gray.Line(0) : nNext;
        }
    }
    return std::nullopt;
}

// Of the lines that cross this side.
int GapOfLines(const Box &window, Side side)
{
    constexpr int LINES = 100;
    return (window[EndOf(side)] - window[StartOf(side)] + 1) / LINES + 1;
}

int NearEnd(const Box &window, Side side)
{
    constexpr int GAPS = 15;
    return std::abs(window[EndOf(side)] - GAPS * GapOfLines(window, side));
}

enum class Met { BACKING, PIECE, NEIGHBOUR, DOCUMENT };

// What a line meets in the label image. The tip of a corner may show in the next line only.
Met MeetsAt(const Fit &fit, Side side, int n, int nLine)
{
    const SideView labels(fit.labels, side), marks(fit.images.Mark_background_image, side);
    Met met = Met::BACKING;
    for (const int nBeside : {nLine - 1, nLine, nLine + 1}) {
        const int nLabel = labels(n, nBeside);
        met = std::max(met, nLabel == fit.blob.area_color ? Met::DOCUMENT
                            : nLabel != NO_LABEL          ? Met::NEIGHBOUR
                            : marks(n, nBeside) != 0      ? Met::PIECE
                                                          : Met::BACKING);
    }
    return met;
}

// Where to begin reading a line from this side. The corners of the window round a turned document may hold other
// things: a line that meets one there before the document's own outline is read from just outside that outline, and one
// that never meets it is left out. Small pieces that lie close to the outline belong to the document, whose paper may
// be as dark as the backing between them.
std::optional<int> StartOfLine(const Fit &fit, const Box &window, Side side, int nAlong)
{
    const AnalysisImages &images = fit.images;
    const SideView labels(fit.labels, side);
    // The label image begins behind the margin, with a frame of one pixel.
    const auto ToLabels = [&](Side axis, int n, int nSize) {
        const int nMargin = images.reduce[IsVertical(axis) ? LEFT : TOP];
        return std::clamp(Whole(n / images.ScaleRatio.Across(axis)) - nMargin + 1, 1, nSize - 2);
    };
    const int nLine = ToLabels(StartOf(side), nAlong, labels.nLength);
    const int nFirst = ToLabels(side, window[side], labels.nDepth),
              nLast = ToLabels(side, window[Opposite(side)], labels.nDepth);
    const int nClose = Whole(fit.PixelsAcross(side, GapWithinDocument(fit.request)) / images.ScaleRatio.Across(side));
    // The window may begin within the document.
    const auto [nLower, nUpper] = std::minmax(nFirst, fit.blob.box[side]);
    Met last = Met::BACKING; // what was met last, unless that is all there was
    int nLastMet = 0, nFirstPiece = 0;
    for (int n = IsStart(side) ? nLower : nUpper; (nLast - n) * Inward(side) >= 0; n += Inward(side)) {
        const Met met = MeetsAt(fit, side, n, nLine);
        const bool bFollowsPiece = last == Met::PIECE && std::abs(n - nLastMet) <= nClose;
        if (met == Met::DOCUMENT) {
            const int nOutside = Outside(fit, side, bFollowsPiece ? nFirstPiece : n);
            return last != Met::BACKING && (nOutside - window[side]) * Inward(side) > 0 ? nOutside : window[side];
        }
        if (met == Met::BACKING || (n - nFirst) * Inward(side) < 0)
            continue;
        if (!bFollowsPiece)
            nFirstPiece = n;
        last = met;
        nLastMet = n;
    }
    return last == Met::BACKING ? std::optional(window[side]) : std::nullopt;
}

// The lines stand half a gap closer near both ends, where the corners are, and half a gap wider between.
void SampleBothEnds(const Fit &fit, Side start, EdgeSamples &samples)
{
    constexpr int LAST_CLOSE_LINE = 11, LAST_WIDE_LINE = 71;
    const Box &window = samples.window;
    const int nGap = GapOfLines(window, start), nHalf = nGap / 2 > 1 ? nGap / 2 : 0, nEnd = window[EndOf(start)];
    for (int k = 1, nAlong = window[StartOf(start)]; nAlong <= nEnd; ++k, nAlong += nGap) {
        if (k > LAST_CLOSE_LINE && k <= LAST_WIDE_LINE && nAlong + nHalf < nEnd)
            nAlong += nHalf;
        else if ((k > 1 && k <= LAST_CLOSE_LINE) || nAlong > std::abs(nEnd - NearEnd(window, start)))
            nAlong -= nHalf;

        for (const Side side : {start, Opposite(start)}) {
            // All things on the scan belong to a single document that is asked for.
            const std::optional<int> first =
                fit.company == Company::ONE_ASKED ? window[side] : StartOfLine(fit, window, side, nAlong);
            if (!first)
                continue;
            const Walk inward = {*first, window[Opposite(side)] + Inward(side), Inward(side)};
            const std::optional<int> edge = IsFine(fit)
                                                ? FindFineEdge(fit, side, inward, nAlong, samples.backing)
                                                : FindCoarseEdge({fit.gray, side}, inward, nAlong, samples.backing);
            if (edge && samples.nCount < MAX_EDGE_SAMPLES)
                samples.points[samples.nCount++] = PointAt(side, *edge, nAlong);
        }
    }
}
} // namespace

Band BandForEdges(const Fit &fit)
{
    constexpr Band AS_MEASURED = {26, 40};
    constexpr int ROOM_FOR_NOISE = 8;
    const int nLevel = fit.images.backing->background_level;
    // The level lies 15 above the peak of a black backing, so one that is up to 8 above the usual end leaves that clear
    // of the noise.
    if (IsBlackBacking(fit.request))
        return {0, AS_MEASURED.Lacks(nLevel) && nLevel <= AS_MEASURED.nUpper + ROOM_FOR_NOISE ? AS_MEASURED.nUpper
                                                                                              : nLevel};
    const Band &band = fit.images.backing->band;
    QM_LOG(FIT, " \n  Diff_gradient_upper=%d\n  Diff_gradient=%d \n  ", band.nUpper, band.nLower);
    return band;
}

EdgeSamples SampleEdges(const Fit &fit, Band backing)
{
    EdgeSamples samples = {backing};
    Box &window = samples.window;
    for (const Side side : SIDES)
        window[side] = SideOfWindow(fit, side);
    if (IsFine(fit)) {
        QM_LOG(FIT, " \n  SrcStrX=%d\n  SrcStrY=%d\n SrcEndX=%d\n SrcEndY=%d\n", window.left, window.top, window.right,
               window.bottom);
        QM_LOG(FIT, " \n  GapX=%d\n  GapY=%d\n SrcEndX_diff=%d\n SrcEndY_diff=%d\n", GapOfLines(window, TOP),
               GapOfLines(window, LEFT), NearEnd(window, TOP), NearEnd(window, LEFT));
    }
    SampleBothEnds(fit, LEFT, samples);
    SampleBothEnds(fit, TOP, samples);
    return samples;
}
} // namespace multicrop
