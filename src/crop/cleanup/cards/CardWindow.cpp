// From the card that was found to the window that is cut out of the page.
#include "crop/cleanup/Cleanup.h"

namespace crop
{
namespace
{
constexpr LogForm CARD_WINDOW = {LOG_API, "cdcLaminatorFixedSize"};

// Where a stretch of nWanted pixels begins that has the same middle, unless the page's first edge is in the way.
int StartOfCentred(int nFirst, int nSize, int nWanted)
{
    return std::max(nFirst - (nWanted - nSize) / 2, 0);
}
} // namespace

Outcome NarrowToCard(ConstPage &page, Resolution resolution, std::optional<CardSize> setSize)
{
    const FoundCard card = QMLaminatorFixedSize(page, resolution, {CDCLFS_TaiwanID, cdcEngine().finder});
    if (card.nMessage < 0)
        return OutcomeOfCrop(card.nMessage);

    const int x = std::max(card.x, 0), y = std::max(card.y, 0);
    const int nWidth = std::min(card.x + card.nWidth, page.nWidth) - x;
    const int nHeight = std::min(card.y + card.nHeight, page.nHeight) - y;
    if (nWidth < 1 || nHeight < 1) {
        QM_LOG(CARD_WINDOW, "Warning!! Unprocessed\n");
        return NOTHING_FOUND;
    }
    if (setSize) {
        const int xSet = StartOfCentred(x, nWidth, setSize->nWidth),
                  ySet = StartOfCentred(y, nHeight, setSize->nHeight);
        if (xSet + setSize->nWidth <= page.nWidth && ySet + setSize->nHeight <= page.nHeight) {
            page = page.Region(xSet, ySet, setSize->nWidth, setSize->nHeight);
            return SUCCESS;
        }
        QM_LOG(CARD_WINDOW, "Warning!! Wrong size. Disable the mode to set size.\n");
    }
    page = page.Region(x, y, nWidth, nHeight);
    return SUCCESS;
}
} // namespace crop
