/*
 * Turns a scaled page into the strips that hold its zone. A colour page is first made gray; the
 * map of ink drawn from it is cleaned, searched for the zone's side and skew, and rotated along
 * with the gray page. The order matters, because OpenInk and FindZoneSide change the same map that
 * the rotation reads.
 */
#include "mrz/page/MRDPreprocess.h"

#include "base/Threads.h"
#include "mrz/page/MRDInk.h"
#include "mrz/page/MRDRotate.h"
#include "platform/Vectors.h"

namespace mrz
{
namespace
{
// Red and blue have each other's usual weight. Only the reader sees these levels.
VECTOR_FORMS void GrayRow(std::uint8_t *pGray, const std::uint8_t *pRgb, int nWidth)
{
#pragma omp simd
    for (int x = 0; x < nWidth; ++x)
        pGray[x] = std::uint8_t(int(0.1 * pRgb[3 * x] + 0.6 * pRgb[3 * x + 1] + 0.3 * pRgb[3 * x + 2]));
}

void ClearCenter(const Page &map)
{
    // A map no wider than both bands together has no centre and stays whole.
    for (int y = EDGE_BAND; y < map.nHeight - EDGE_BAND && map.nWidth > 2 * EDGE_BAND; ++y)
        std::fill_n(map.Row(y) + EDGE_BAND, map.nWidth - 2 * EDGE_BAND, MAP_PAPER);
}
} // namespace

int MRDPreprocessImage(const ConstPage &scaled, bool bCard, Strips &cut, CharSize &size)
{
    if (!scaled) {
        QM_LOG_AT(LOG_API, "MRD Not support image mode.\n");
        return ERR_NOTSUPPORT;
    }
    const auto makePage = [&] { return MakePage(scaled.nWidth, scaled.nHeight); };
    const PageBuffer map = makePage(), scratch = makePage(), converted = scaled.IsColor() ? makePage() : PageBuffer{};
    const ConstPage gray = scaled.IsColor() ? ConstPage(converted) : scaled;
    // If the buffer for a colour page is lacking, gray is empty too.
    if (!map || !scratch || !gray)
        return LogNoMemory(LOG_HERE);
    if (converted)
        ForRows(scaled.nHeight, [&](int y) { GrayRow(converted.Row(y), scaled.Row(y), scaled.nWidth); });

    if (const int nResult = MRDBWPreprocess(gray, map)) {
        QM_LOG_AT(LOG_API, "MRD BW preprocess fail.\n");
        return nResult;
    }
    if (!bCard)
        ClearCenter(map);
    OpenInk(map, scratch);
    std::optional<ZoneSide> found;
    // Nothing is found after an error, but also on a page without objects, where nResult is 0 and
    // cut and size stay untouched.
    if (const int nResult = FindZoneSide(map, found); !found)
        return nResult;

    size = found->size;
    QM_LOG_AT(LOG_API, "MRD method Rotate Image.\n");
    const int nResult = MRDRotateImage(gray, map, found->side, found->dAngle, cut);
    if (nResult != 0)
        QM_LOG_AT(LOG_API, "MRD Rotate src image fail is %d.\n", nResult);
    return nResult;
}
} // namespace mrz
