// Pixels of earlier pieces that still have their piece's label: specks that were left alone, and the rest of a piece of
// the last level. They count for every later piece in whose box they lie. Here they are found without a search through
// that box.
#pragma once

#include "image/wt/WTObject.h"
#include "lines/Map.h"

namespace lines
{
class FLRStrays
{
  public:
    // For the pieces of the next object.
    void Reset(const WTBox &object);

    // The runs may lose the label later, in part too.
    void Add(const WTImage &map, std::span<const WTRun> runs, std::uint8_t byLabel);

    // Adds to the runs what lies in the box and has the label now.
    void Collect(const WTImage &map, const WTBox &box, std::uint8_t byLabel, List<WTRun> &runs) const;

  private:
    static constexpr int NONE = -1;

    struct Stray {
        int xFirst, xLast;
        int iNext; // in its row
        std::uint8_t byLabel;
    };

    FLRRange m_rows = {};
    List<int> m_firstOfRow;
    List<Stray> m_strays;
};
} // namespace lines
