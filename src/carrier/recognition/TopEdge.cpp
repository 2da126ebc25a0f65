#include "carrier/recognition/TopEdge.h"

namespace carrier
{
namespace
{
constexpr int EDGE_POINT = 0xC0; // bits of the edge map

// A quarter of the way across a sheet that begins at the left of the scan, where its band has no mark.
int ReferenceColumn(const SheetSample &sample)
{
    const int x = (sample.nLeftX + sample.nRightX) >> 2, nWidth = sample.luminance.nWidth;
    return x >= 0 && x < nWidth ? x : nWidth >> 1;
}
} // namespace

TopEdge::TopEdge(const SheetSample &ofSample)
    : Slant(ofSample.dSkewAngle), sample(ofSample), xRef(ReferenceColumn(sample)),
      yRef(rd((xRef - sample.top.x) * dSlope) + sample.top.y), shifts(MakeBufferRetry<int>(sample.luminance.nWidth))
{
    const LineShift shift(dSlope);
    for (int x = 0; shifts && x < sample.luminance.nWidth; ++x)
        shifts[x] = shift(x - xRef);
}

std::optional<int> TopEdge::FindLine(int yFrom, int yTo, int nPoints) const
{
    const ConstPage edges = sample.edges;
    for (int nLine = yFrom; nLine < yTo; ++nLine) {
        int nCount = 0;
        for (int x = 0; x < edges.nWidth; ++x)
            if (const int y = nLine + shifts[x]; y >= 0 && y < edges.nHeight)
                nCount += (edges.Row(y)[x] & EDGE_POINT) != 0;
        if (nCount > nPoints)
            return nLine;
    }
    return std::nullopt;
}

Recognition Conclude(const TopEdge &edge, int nTopRow, const SheetPattern &pattern, const LogPlace &place,
                     bool bTellsBlackSheet)
{
    const auto log = [&](const char *szName, int nValue) {
        QM_LOG_FROM(LOG_VALUES, place, "CS Recognition - %s: %d\n", szName, nValue);
    };
    log("IsCarrierSheet", pattern.IsCarrierSheet);
    log("IsCSInvert", pattern.IsCSInvert);
    if (bTellsBlackSheet)
        log("CheckIsBlackSheet", pattern.CheckIsBlackSheet);
    log("CSLeftX", pattern.left.x);
    log("CSLeftY", pattern.left.y);
    log("CSRightX", pattern.right.x);
    log("CSRightY", pattern.right.y);
    QM_LOG_FROM(LOG_VALUES, place, "CS Recognition - CSPtnHeight: %lf\n", pattern.CSPtnHeight);
    if (pattern.IsCarrierSheet == SHEET_NONE)
        return {MSG_SUCCESS, pattern, edge.sample.top.y};
    log("New PosY of Top", nTopRow);
    return {MSG_SUCCESS, pattern, edge.PointOf(nTopRow, edge.sample.top.x).y};
}
} // namespace carrier
