// A small map to try single steps of the form-line analysis on.
#pragma once

#include "image/wt/WTPool.h"
#include "lines/object/Object.h"

#include <vector>

namespace lines
{
// Owns the pixels, one byte each and all white at first, while page merely points to them. A
// copy's page would still point into the old map, hence no copying.
class LabelMap
{
  public:
    LabelMap(int nWidth, int nHeight, const FormLinesRequest &request = {})
        : m_pixels(std::size_t(nWidth) * nHeight, WT_WHITE), page{{m_pixels.data(), nWidth, nHeight,
                                                                   request.wResolution, request.wResolution, 8, nWidth},
                                                                  FLRParams(request.wResolution),
                                                                  FLRRequest(request)}
    {
    }
    LabelMap(const LabelMap &) = delete;
    // Frees by owner, not by map, so declare the map before the lists and objects that are filled
    // from it.
    ~LabelMap() { PoolFreeOwner(POOL, OWNER_FLRmain); }

    // Nothing is clipped: the rectangle must lie inside the map. Later fills overwrite earlier
    // ones.
    LabelMap &Fill(int x, int y, int nWidth, int nHeight, std::uint8_t byLabel = UNVISITED)
    {
        for (int i = y; i < y + nHeight; ++i)
            std::fill_n(page.map.Row(i) + x, nWidth, byLabel);
        return *this;
    }

    // Measured.
    FLRObject ObjectAt(int x, int y, int iAngle = 0) const
    {
        // Although the method is const, the labels in the map can change, because page holds only
        // a pointer to them.
        FLRObject object;
        FLRWorkArrays arrays;
        FLRObjectReset(object, {x, y}, OBJECT);
        FLRExtractObject(page.map, object, OBJECT, arrays);
        FLRMeasureObject(object, iAngle);
        return object;
    }

    long Count(std::uint8_t byLabel) const { return std::ranges::count(m_pixels, byLabel); }

  private:
    std::vector<std::uint8_t> m_pixels;

  public:
    // Must stay below m_pixels: members are initialised in order of declaration, and this one
    // takes the address of the pixels.
    const FLRPage page;
};

template <class T> std::vector<T> AsVector(const List<T> &list)
{
    return {list.begin(), list.end()};
}

using Ranges = std::vector<FLRRange>;
} // namespace lines
