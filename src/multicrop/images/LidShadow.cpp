// The lid of a flatbed may throw a faint shadow along the borders of a gray backing. Its outline would reach round all
// papers, and one that touches it would begin at the border. So it is painted over with the level of the backing, and
// so is a black border, where the scan reaches beyond the glass.
//
// Print at the edge of a paper may be as dark, and must stay. But the shadow looks alike all along a side, and where no
// paper lies it ends in backing. Such bare lines show its levels, and the other lines are in it as far as they have the
// same. Where a paper fills a whole side there may be no bare line, but a strip of backing beside the paper, as with A4
// on a glass that is as wide as Letter. It is dark all along the side, narrower than most printed bands, and shows the
// levels too.
#include "multicrop/images/Images.h"
#include "multicrop/Logs.h"

#include <cstring>

namespace multicrop
{
namespace
{
constexpr double WIDEST_MM = 15;
constexpr int MOST_PIXELS = int(TEST_DPI * WIDEST_MM / 25.4); // of the scaled image

// Along one side of the scaled image. Lines run from the border inward.
class LidShadow
{
  public:
    LidShadow(const AnalysisImages &images, Side ofSide)
        : side(ofSide), m_scaled(images.scale_image, side), m_backing(*images.backing),
          m_nDpi(std::min(DpiAcross(images.resolution, side), TEST_DPI))
    {
        std::array<int, MOST_PIXELS> lines = {}; // that show each level
        const auto learnFrom = [&](int nAlong, int nDepth) {
            for (int i = 0; i < nDepth; ++i) {
                m_usual[i] += Level(i, nAlong);
                ++lines[i];
            }
        };
        for (int n = 0; n < m_scaled.nLength; ++n)
            if (DepthIfBare(n))
                learnFrom(n, MOST_PIXELS);
        if (lines[0] <= Clear()) {
            m_usual = lines = {};
            for (int n = 0; n < m_scaled.nLength; ++n)
                learnFrom(n, StripBesidePaper(n));
            if (lines[0] <= m_scaled.nLength * 3 / 4)
                lines = {};
        }
        for (int i = 0; i < MOST_PIXELS; ++i)
            m_usual[i] = lines[i] > 0 ? m_usual[i] / lines[i] : m_backing.nPeak;
    }

    const Side side;

    int Lines() const { return m_scaled.nLength; }

    // How many pixels of a line are in the shadow; none where nothing there would be marked.
    int DepthAt(int nAlong) const
    {
        const int nDepth = DepthIfBare(nAlong).value_or(DepthAlike(nAlong));
        for (int i = 0; i < nDepth; ++i)
            if (Level(i, nAlong) < m_backing.band.nLower)
                return nDepth;
        return 0;
    }

  private:
    int Clear() const { return Pixels(m_nDpi, 1.5); } // so much backing is more than the blurred edge of a paper
    int Level(int nDepth, int nAlong) const { return m_scaled(m_scaled.Line(nDepth), nAlong); }
    bool IsDark(int nLevel) const { return nLevel <= (m_backing.nPeak + m_backing.band.nLower) / 2; }

    // The dark pixels of a line that then ends in backing.
    std::optional<int> DepthToBacking(int nAlong) const
    {
        const int nWidest = Pixels(m_nDpi, WIDEST_MM), nWidestBorder = Pixels(m_nDpi, 4);
        int nDepth = 0;
        for (int i = 0; i < nDepth + Clear(); ++i) {
            const int nLevel = Level(i, nAlong);
            // A shadow takes less than half the light, ink and a black border take more.
            const bool bInk = nLevel < m_backing.nPeak / 2 && i >= nWidestBorder;
            if (nLevel > m_backing.band.nUpper || bInk || nDepth > nWidest)
                return std::nullopt;
            if (IsDark(nLevel))
                nDepth = i + 1;
        }
        return nDepth > 0 && GrowsLighterSlowly(nDepth + Clear(), nAlong) ? std::nullopt : std::optional(nDepth);
    }

    // A soft photo and the shadow in a book's binding pass through the levels of the backing too, but over some
    // millimetres. Where a paper lies on the backing, the levels jump.
    bool GrowsLighterSlowly(int nFrom, int nAlong) const
    {
        const int nUpper = m_backing.band.nUpper, nEnd = nFrom + Pixels(m_nDpi, 8);
        int nLighter = nFrom; // where the line leaves the levels of the backing
        while (nLighter < nEnd && Level(nLighter, nAlong) <= nUpper)
            ++nLighter;
        const int nBefore = Level(nLighter - 2, nAlong); // the edge of a paper takes two pixels at most
        return Level(nLighter, nAlong) > nUpper && nBefore > (m_backing.nPeak + nUpper) / 2;
    }

    // The edge of a letter in dark print may look like backing too, but only in a line or two.
    std::optional<int> DepthIfBare(int nAlong) const
    {
        return DepthToBacking(nAlong - 1) && DepthToBacking(nAlong + 1) ? DepthToBacking(nAlong) : std::nullopt;
    }

    // The dark pixels of a line, if they may be a strip of backing.
    int StripBesidePaper(int nAlong) const
    {
        const int nWidest = Pixels(m_nDpi, 8);
        int nWidth = 0;
        while (nWidth <= nWidest && IsDark(Level(nWidth, nAlong)))
            ++nWidth;
        return nWidth >= Clear() && nWidth <= nWidest && !GrowsLighterSlowly(nWidth, nAlong) ? nWidth : 0;
    }

    int DepthAlike(int nAlong) const
    {
        constexpr int ALIKE = 10;
        int nDepth = 0;
        while (nDepth < MOST_PIXELS && IsDark(m_usual[nDepth]) &&
               std::abs(Level(nDepth, nAlong) - m_usual[nDepth]) <= ALIKE)
            ++nDepth;
        return nDepth;
    }

    const SideView m_scaled;
    const Backing m_backing;
    const int m_nDpi;
    std::array<int, MOST_PIXELS> m_usual = {}; // the mean levels of the lines that show them
};

void Fill(const Page &image, const Box &box, int nLevel)
{
    const Box seen = ClippedTo(box, BorderOf(image));
    for (int y = seen.top; y <= seen.bottom; ++y)
        std::memset(image.Row(y) + seen.left, nLevel, Width(seen) + 1);
}

void PaintLine(const AnalysisImages &images, Side side, int nAlong, int nDepth)
{
    const SideView scaled(images.scale_image, side);
    Box line, inGray;
    line[side] = scaled.Line(0);
    line[Opposite(side)] = scaled.Line(nDepth - 1);
    line[StartOf(side)] = line[EndOf(side)] = nAlong;
    for (const Side s : SIDES) {
        const double dRatio = images.ScaleRatio.Across(s);
        inGray[s] = IsStart(s) ? Whole(line[s] * dRatio) : Whole((line[s] + 1) * dRatio) - 1;
    }
    Fill(images.scale_image, line, images.backing->nPeak);
    Fill(images.ownGray, inGray, images.backing->nPeak);
}
} // namespace

bool PaintOverLidShadow(AnalysisImages &images, bool &bPainted)
{
    bPainted = false;
    // All are measured before the first is painted, since two sides share a corner.
    const LidShadow shadows[] = {{images, LEFT}, {images, RIGHT}, {images, TOP}, {images, BOTTOM}};
    for (const LidShadow &shadow : shadows)
        for (int n = 0; n < shadow.Lines(); ++n) {
            const int nDepth = shadow.DepthAt(n);
            if (nDepth == 0)
                continue;
            if (!images.ownGray) {
                images.ownGray = CopyOfPage(images.gray_image);
                if (!images.ownGray)
                    return LogNoMemory(LOG_HERE, "gray_image");
                images.gray_image = images.ownGray;
            }
            PaintLine(images, shadow.side, n, nDepth);
            bPainted = true;
        }
    return true;
}
} // namespace multicrop
