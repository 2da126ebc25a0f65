// On a black backing a straightened identity card often keeps a few lines of backing at its edges. They are cut off,
// up to 8 mm deep, if what remains is still a card. A margin that the caller has asked for is no part of the card, and
// stays. The horizontal resolution serves for both directions.
#include "image/DebugImage.h"
#include "multicrop/Logs.h"
#include "multicrop/output/Output.h"

#include <cstring>

namespace multicrop
{
namespace
{
struct CardSize { // in inches
    double dLong, dShort;
};

constexpr CardSize SMALLEST = {3.267716535433071, 2.047244094488189}; // 83 by 52 mm
constexpr CardSize LARGEST = {3.582677165354331, 2.362204724409449};  // 91 by 60 mm
constexpr double TRIM_DEPTH = 0.31496062992125984;                    // 8 mm

bool IsAtLeast(CardSize size, int nWidth, int nHeight, int nDpi)
{
    return std::max(nWidth, nHeight) >= nDpi * size.dLong && std::min(nWidth, nHeight) >= nDpi * size.dShort;
}

bool IsAtMost(CardSize size, int nWidth, int nHeight, int nDpi)
{
    return std::max(nWidth, nHeight) <= nDpi * size.dLong && std::min(nWidth, nHeight) <= nDpi * size.dShort;
}

bool HasBrightSample(const ConstPage &line)
{
    constexpr int DARK = 40;
    for (int y = 0; y < line.nHeight; ++y)
        if (*std::max_element(line.Row(y), line.Row(y) + line.RowBytes()) > DARK)
            return true;
    return false;
}

// 0 when there is none within the depth, which on the right or at the bottom leaves too little for a card.
int FirstBrightLine(const ConstPage &page, Side side, int nDepth)
{
    for (int i = 0; i < nDepth; ++i) {
        const int nLine = BorderOf(page)[side] + i * Inward(side);
        if (HasBrightSample(IsVertical(side) ? page.Region(nLine, 0, 1, page.nHeight)
                                             : page.Region(0, nLine, page.nWidth, 1)))
            return nLine;
    }
    return 0;
}
} // namespace

void TrimCard(const Output &output)
{
    Page &page = output.page;
    const MultiCropRequest &request = output.request;
    const int nDpi = request.resolution.nX;
    const Box margin = {std::max(request.AdjCrop_Left, 0), std::max(request.AdjCrop_Top, 0),
                        std::max(request.AdjCrop_Right, 0), std::max(request.AdjCrop_Bottom, 0)};
    const int nMarginsX = margin.left + margin.right, nMarginsY = margin.top + margin.bottom;
    const int nCardWidth = page.nWidth - nMarginsX, nCardHeight = page.nHeight - nMarginsY;
    const bool IsChinaIDCardSize = IsBlackBacking(request) && IsAtLeast(SMALLEST, nCardWidth, nCardHeight, nDpi) &&
                                   IsAtMost(LARGEST, nCardWidth, nCardHeight, nDpi);
    QM_LOG(DRIVER_BARE, "\n IsChinaIDCardSize= %d\n", IsChinaIDCardSize);
    if (!IsChinaIDCardSize)
        return;

    Box card;
    for (const Side side : SIDES)
        card[side] = FirstBrightLine(page, side, int(nDpi * TRIM_DEPTH) + margin[side]) - Inward(side) * margin[side];
    card = ClippedTo(card, BorderOf(page));
    const int newWidth = card.right - card.left + 1, newHeight = card.bottom - card.top + 1;
    const bool ToDoModifySize =
        card != BorderOf(page) && IsAtLeast(SMALLEST, newWidth - nMarginsX, newHeight - nMarginsY, nDpi);
    QM_LOG(DRIVER_BARE, "\n ToDoModifySize= %d\n", ToDoModifySize);
    if (!ToDoModifySize)
        return;

    QM_LOG(DRIVER_BARE, "\n *(*pOutWidth+i)(Before Modified)= %d\n", page.nWidth);
    QM_LOG(DRIVER_BARE, "\n *(*pOutHeight+i)(Before Modified)= %d\n", page.nHeight);
    QM_LOG(DRIVER_BARE, "\n newWidth( After Modified)= %d\n", newWidth);
    QM_LOG(DRIVER_BARE, "\n newHeight(After Modified)= %d\n", newHeight);
    const Page kept = page.Region(card.left, card.top, newWidth, newHeight);
    page = PackedView(page.pPixels, newWidth, newHeight, page.format);
    for (int y = 0; y < newHeight; ++y)
        std::memmove(page.Row(y), kept.Row(y), page.RowBytes());
    SaveDebugImage(0, page, output.request.resolution, "MCD_changeSize_OutImage.tif");
}
} // namespace multicrop
