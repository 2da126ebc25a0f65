#include "multicrop/Geometry.h"

namespace multicrop
{
// A row goes on in its neighbours, as in packed memory. Above and below the image the outermost row repeats.
int SideView::Outside(Point point) const
{
    const int nWidth = m_gray.nWidth;
    const int x = (point.x % nWidth + nWidth) % nWidth;
    const int y = point.y + (point.x - x) / nWidth;
    return m_gray.Row(std::clamp(y, 0, m_gray.nHeight - 1))[x];
}

int SideView::Mean(int nFirstLine, int nLines, int nFrom, int nEnd) const
{
    if (nLines <= 0 || nEnd <= nFrom)
        return 0;
    std::int64_t llSum = 0;
    for (int nAlong = nFrom; nAlong < nEnd; ++nAlong)
        for (int i = 0; i < nLines; ++i)
            llSum += (*this)(nFirstLine + i, nAlong);
    return int(llSum / (std::int64_t(nLines) * (nEnd - nFrom)));
}
} // namespace multicrop
