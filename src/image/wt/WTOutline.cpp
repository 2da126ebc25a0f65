// Each pixel of an object is looked at once, with its eight neighbours. They tell which outlines begin, go on and meet
// there. The sides of all outlines that reach the scan line form a ring from left to right, and a cursor walks along it
// with the pixels of the row.
#include "image/wt/WTOutline.h"

#include "base/Buffer.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

namespace
{
// What lies ahead of a pixel, by its neighbours right, down left, down and down right:
//   0 nothing                               4 right, and neither down nor down left
//   1 only down right                       5 right and down
//   2 down or down left, in one piece       6 right and down left, with a gap between them
//   3 down left and down right, with a gap between them
constexpr std::uint8_t AHEAD[16] = {0, 1, 2, 2, 2, 3, 2, 2, 4, 4, 5, 5, 6, 6, 5, 5};

// What to do at a pixel, by its neighbours up left, up, up right and left, and by what lies ahead. In order:
//   0         the chain from the left neighbour goes on here
//   1, 2, 3   the next chain of the ring, which comes from up left, up or up right, goes on here
//   4, 5      an object, a hole begins
//   6         two chains meet
constexpr char ACTIONS[16][7][7] = {
    {"", "4", "4", "45", "4", "4", "45"},                            // 0000
    {"006", "00", "0", "50", "00", "0", "50"},                       // 0001
    {"336", "33", "33", "353", "3", "3", "35"},                      // 0010
    {"003636", "00363", "0363", "03653", "0036", "036", "0365"},     // 0011
    {"226", "22", "22", "252", "2", "2", "25"},                      // 0100
    {"026", "02", "2", "52", "0", "", "5"},                          // 0101
    {"236", "23", "23", "253", "2", "2", "25"},                      // 0110
    {"036", "03", "3", "53", "0", "", "5"},                          // 0111
    {"116", "11", "11", "151", "11", "11", "151"},                   // 1000
    {"016", "01", "1", "51", "01", "1", "51"},                       // 1001
    {"113636", "11363", "11363", "113653", "1136", "1136", "11365"}, // 1010
    {"013636", "01363", "1363", "13653", "0136", "136", "1365"},     // 1011
    {"126", "12", "12", "152", "1", "1", "15"},                      // 1100
    {"026", "02", "2", "52", "0", "", "5"},                          // 1101
    {"136", "13", "13", "153", "1", "1", "15"},                      // 1110
    {"036", "03", "3", "53", "0", "", "5"},                          // 1111
};

constexpr WTPoint STEPS[] = {{-1, 0}, {-1, -1}, {0, -1}, {1, -1}, {0, 0}, {0, 0}, {0, 0}}; // by the code of a point

void InsertAfterCursor(WTOutlineContext *pContext, WTOutlineChain *pChain)
{
    WTOutlineChain *const pLeft = pContext->pCursor ? pContext->pCursor : pChain;
    WTOutlineChain *const pRight = pContext->pCursor ? pLeft->pRight : pChain;
    pChain->pLeft = pLeft;
    pChain->pRight = pRight;
    pLeft->pRight = pRight->pLeft = pChain;
    pContext->pCursor = pChain;
}

void TakeOut(WTOutlineContext *pContext, WTOutlineChain *pChain)
{
    WTOutlineChain *const pLeft = pChain->pLeft;
    pLeft->pRight = pChain->pRight;
    pChain->pRight->pLeft = pLeft;
    if (pContext->pCursor == pChain)
        pContext->pCursor = pLeft == pChain ? nullptr : pLeft;
}

void FreeChains(WTOutlineChain *pChain)
{
    while (pChain) {
        FreeMemory(pChain->pBuffer);
        FreeMemory(std::exchange(pChain, pChain->pNext));
    }
}

WTOutlineChain *MakeChain(bool bPrepends)
{
    constexpr int FIRST_POINTS = 3;
    Buffer<WTOutlineChain> chain = MakeBuffer<WTOutlineChain>(1, ZERO_FILLED);
    Buffer<WTPoint> points = MakeBuffer<WTPoint>(FIRST_POINTS);
    if (!chain || !points)
        return nullptr;
    chain[0].bPrepends = bPrepends;
    chain[0].pBuffer = points.release();
    chain[0].pBufferEnd = chain[0].pBuffer + FIRST_POINTS;
    chain[0].pWrite = bPrepends ? chain[0].pBufferEnd : chain[0].pBuffer;
    return chain.release();
}

// Room for another point at the end that grows.
int ReservePoint(WTOutlineChain *pChain)
{
    if (pChain->pWrite != (pChain->bPrepends ? pChain->pBuffer : pChain->pBufferEnd))
        return WT_SUCCESS;
    const std::ptrdiff_t nPoints = pChain->pBufferEnd - pChain->pBuffer;
    const std::ptrdiff_t nMore = std::max<std::ptrdiff_t>(25, nPoints / 2);
    WTPoint *const pBuffer = MakeBuffer<WTPoint>(std::uint64_t(nPoints + nMore)).release();
    if (!pBuffer)
        return WT_LOWMEMORY;
    std::copy_n(pChain->pBuffer, nPoints, pBuffer + (pChain->bPrepends ? nMore : 0));
    FreeMemory(std::exchange(pChain->pBuffer, pBuffer));
    pChain->pBufferEnd = pBuffer + nPoints + nMore;
    pChain->pWrite = pBuffer + (pChain->bPrepends ? nMore : nPoints);
    return WT_SUCCESS;
}

struct Points {
    const WTPoint *pFirst, *pEnd;
};

// What the chain has for the outline: not its last point, with which the next chain begins.
Points PointsOf(const WTOutlineChain &chain)
{
    if (chain.bPrepends)
        return {chain.pWrite, chain.pBufferEnd - 1};
    return {chain.pBuffer, chain.pWrite - 1};
}

bool MakeOutline(const WTOutlineChain *pHead, std::uint32_t uKind, WTOutline *pOutline)
{
    std::ptrdiff_t nPoints = 0;
    for (const WTOutlineChain *pChain = pHead; pChain; pChain = pChain->pNext)
        nPoints += PointsOf(*pChain).pEnd - PointsOf(*pChain).pFirst;
    std::int32_t *const pX = MakeBuffer<std::int32_t>(2 * std::uint64_t(nPoints)).release();
    if (!pX)
        return false;
    std::int32_t *const pY = pX + nPoints;
    std::ptrdiff_t i = 0;
    for (const WTOutlineChain *pChain = pHead; pChain; pChain = pChain->pNext) {
        const Points points = PointsOf(*pChain);
        for (const WTPoint *pPoint = points.pFirst; pPoint != points.pEnd; ++pPoint, ++i) {
            pX[i] = pPoint->x;
            pY[i] = pPoint->y;
        }
    }
    const auto [pMinX, pMaxX] = std::minmax_element(pX, pX + nPoints);
    const auto [pMinY, pMaxY] = std::minmax_element(pY, pY + nPoints);
    *pOutline = {*pMinX, *pMinY, *pMaxX, *pMaxY, uKind, *pMaxX - *pMinX + 1, *pMaxY - *pMinY + 1, std::int32_t(nPoints),
                 pX,     pY};
    return true;
}

bool ReserveOutline(WTOutlineList *pList)
{
    if (pList->uCount < pList->uCapacity)
        return true;
    const std::uint32_t uCapacity = pList->uCapacity ? pList->uCapacity + std::max(100u, pList->uCapacity / 4) : 300;
    if (uCapacity > UINT32_MAX / sizeof(WTOutline))
        return false;
    void *const pOutlines = AllocateMemory(pList->pOutlines, std::uint32_t(uCapacity * sizeof(WTOutline)), 0);
    if (!pOutlines)
        return false;
    pList->pOutlines = static_cast<WTOutline *>(pOutlines);
    pList->uCapacity = uCapacity;
    return true;
}

// The neighbours of the pixel at nBit of the middle byte in three rows of three bytes.
const char *ActionsAt(std::uint32_t unAbove, std::uint32_t unRow, std::uint32_t unBelow, int nBit)
{
    const std::uint32_t unSeen = (unAbove >> (nBit - 1) & 7) << 1 | (unRow >> (nBit + 1) & 1);
    const std::uint32_t unAhead = (unRow >> (nBit - 1) & 1) << 3 | (unBelow >> (nBit - 1) & 7);
    return ACTIONS[unSeen][AHEAD[unAhead]];
}

// The chain that goes on from the left neighbour.
WTOutlineChain *ChainFromLeft(WTOutlineContext *pContext, char cPrevious)
{
    WTOutlineChain *const pCursor = pContext->pCursor;
    if (cPrevious == '0')
        return pCursor->pLeft;
    if (cPrevious == '5') { // it passes the hole that has just begun
        WTOutlineChain *const pChain = pCursor->pLeft->pLeft;
        TakeOut(pContext, pChain);
        InsertAfterCursor(pContext, pChain);
    }
    return pContext->pCursor;
}

int RunAction(WTOutlineContext *pContext, char cAction, char cPrevious, int x, int y)
{
    switch (cAction) {
    case '0':
        return WTOutlineAddPoint(x, 0, ChainFromLeft(pContext, cPrevious), y);
    case '4':
        return WTOutlineOpenPair(pContext, 1, 0);
    case '5': {
        // A hole right below the top of an object lies between both sides of that.
        if (cPrevious == '4')
            pContext->pCursor = pContext->pCursor->pLeft;
        const int nResult = WTOutlineOpenPair(pContext, 0, 1);
        if (cPrevious == '4')
            pContext->pCursor = pContext->pCursor->pRight;
        return nResult;
    }
    case '6':
        return WTOutlineJoin(x, 6, pContext, y);
    default:
        pContext->pCursor = pContext->pCursor->pRight;
        return WTOutlineAddPoint(x, cAction - '0', pContext->pCursor, y);
    }
}

// A trace that ran out of memory leaves outlines half done.
void FreeOpenOutlines(WTOutlineContext *pContext)
{
    WTOutlineChain *pHeads = nullptr;
    while (WTOutlineChain *const pChain = pContext->pCursor) {
        TakeOut(pContext, pChain);
        if (pChain->bPrepends)
            pChain->pLeft = std::exchange(pHeads, pChain);
    }
    while (pHeads)
        FreeChains(std::exchange(pHeads, pHeads->pLeft));
}

int ScanRows(WTOutlineContext *pContext, const std::uint8_t *pImage, int nBytesPerLine, int nHeight)
{
    const int nStride = nBytesPerLine + 2;
    const Buffer<std::uint8_t> window = MakeRows<std::uint8_t>(3, nStride, ZERO_FILLED);
    if (!window)
        return WT_LOWMEMORY;
    const auto row = [&](int y) { return window.get() + std::size_t((y + 1) % 3) * std::size_t(nStride) + 1; };
    std::memcpy(row(0), pImage, std::size_t(nBytesPerLine));
    for (int y = 0; y < nHeight; ++y) {
        if (y + 1 < nHeight)
            std::memcpy(row(y + 1), pImage + std::int64_t(y + 1) * nBytesPerLine, std::size_t(nBytesPerLine));
        else
            std::memset(row(y + 1), 0, std::size_t(nBytesPerLine));
        const int nResult = WTOutlineScanRow(pContext, window.get(), y, nStride);
        if (nResult != WT_SUCCESS)
            return nResult;
    }
    return WT_SUCCESS;
}

void HandOver(const WTOutlineList &list, WTOutline **ppOutlines, std::uint32_t *punCount, std::uint32_t *punLargest)
{
    if (ppOutlines)
        *ppOutlines = list.pOutlines;
    else
        WTFreeOutlines(list.pOutlines, int(list.uCount));
    if (punCount)
        *punCount = list.uCount;
    if (punLargest)
        *punLargest = list.uLargest;
}
} // namespace

int WTTraceOutlines(const std::uint8_t *pImage, int nBytesPerLine, int nHeight, WTOutline **ppOuter,
                    std::uint32_t *punOuter, std::uint32_t *punLargestOuter, WTOutline **ppInner,
                    std::uint32_t *punInner, std::uint32_t *punLargestInner)
{
    WTOutlineContext context = {};
    int nResult = WT_SUCCESS;
    if (nBytesPerLine > 0 && nHeight > 0)
        nResult = ScanRows(&context, pImage, nBytesPerLine, nHeight);
    FreeOpenOutlines(&context);
    HandOver(context.outer, ppOuter, punOuter, punLargestOuter);
    HandOver(context.inner, ppInner, punInner, punLargestInner);
    return nResult;
}

void WTFreeOutlines(WTOutline *pOutlines, int nCount)
{
    for (int i = 0; i < nCount; ++i)
        FreeMemory(pOutlines[i].piX); // and piY with it
    FreeMemory(pOutlines);
}

int WTOutlineScanRow(WTOutlineContext *pContext, const std::uint8_t *pWindow, int y, int nStride)
{
    if (nStride < 3)
        return WT_NOTFOUND;
    const std::uint8_t *const pAbove = pWindow + std::size_t(y % 3) * std::size_t(nStride);
    const std::uint8_t *const pRow = pWindow + std::size_t((y + 1) % 3) * std::size_t(nStride);
    const std::uint8_t *const pBelow = pWindow + std::size_t((y + 2) % 3) * std::size_t(nStride);
    const auto three = [](const std::uint8_t *p) { return std::uint32_t(p[0] << 16 | p[1] << 8 | p[2]); };
    for (int i = 0; i < nStride - 2; ++i) {
        for (std::uint32_t unPixels = pRow[i + 1]; unPixels != 0;) {
            const int nBit = std::bit_width(unPixels) - 1; // the leftmost that is left
            unPixels ^= 1u << nBit;
            const char *szActions = ActionsAt(three(pAbove + i), three(pRow + i), three(pBelow + i), nBit + 8);
            for (char cPrevious = 0; *szActions; cPrevious = *szActions++) {
                const int nResult = RunAction(pContext, *szActions, cPrevious, 8 * i + 7 - nBit, y);
                if (nResult != WT_SUCCESS)
                    return nResult;
            }
        }
    }
    return WT_SUCCESS;
}

int WTOutlineOpenPair(WTOutlineContext *pContext, int nLeftPrepends, int nRightPrepends)
{
    WTOutlineChain *const pLeft = MakeChain(nLeftPrepends != 0);
    WTOutlineChain *const pRight = MakeChain(nRightPrepends != 0);
    if (!pLeft || !pRight) {
        FreeChains(pLeft);
        FreeChains(pRight);
        return WT_LOWMEMORY;
    }
    (pLeft->bPrepends ? pLeft : pRight)->pNext = pLeft->bPrepends ? pRight : pLeft;
    pLeft->pOtherEnd = pRight;
    pRight->pOtherEnd = pLeft;
    InsertAfterCursor(pContext, pLeft);
    InsertAfterCursor(pContext, pRight);
    return WT_SUCCESS;
}

int WTOutlineAddPoint(int x, int nCode, WTOutlineChain *pChain, int y)
{
    if (!pChain)
        return WT_SUCCESS;
    if (ReservePoint(pChain) != WT_SUCCESS)
        return WT_LOWMEMORY;
    const WTPoint point{x + STEPS[nCode].x, y + STEPS[nCode].y};
    if (pChain->bPrepends)
        *--pChain->pWrite = point;
    else
        *pChain->pWrite++ = point;
    return WT_SUCCESS;
}

int WTOutlineAddPointChecked(int x, int nCode, WTOutlineChain *pChain, int y)
{
    return WTOutlineAddPoint(x, nCode, pChain, y);
}

int WTOutlineJoin(int x, int nCode, WTOutlineContext *pContext, int y)
{
    WTOutlineChain *const pRight = pContext->pCursor, *const pLeft = pRight->pLeft;
    if (WTOutlineAddPoint(x, nCode, pLeft, y) != WT_SUCCESS || WTOutlineAddPoint(x, nCode, pRight, y) != WT_SUCCESS)
        return WT_LOWMEMORY;
    TakeOut(pContext, pRight);
    TakeOut(pContext, pLeft);
    WTOutlineChain *const pHead = pLeft->bPrepends ? pLeft : pRight, *const pTail = pLeft->bPrepends ? pRight : pLeft;
    if (pHead->pOtherEnd == pTail)
        return WTOutlineClose(pContext, pHead, pLeft == pHead ? WT_OBJECT : WT_HOLE);
    // One outline goes on where the other begins, and has the ends that both still have open.
    pTail->pNext = pHead;
    pTail->pOtherEnd->pOtherEnd = pHead->pOtherEnd;
    pHead->pOtherEnd->pOtherEnd = pTail->pOtherEnd;
    return WT_SUCCESS;
}

int WTOutlineClose(WTOutlineContext *pContext, WTOutlineChain *pHead, std::uint32_t uKind)
{
    WTOutlineList &list = uKind == WT_OBJECT ? pContext->outer : pContext->inner;
    const bool bMade = ReserveOutline(&list) && MakeOutline(pHead, uKind, &list.pOutlines[list.uCount]);
    FreeChains(pHead);
    if (!bMade)
        return WT_LOWMEMORY;
    const WTOutline &outline = list.pOutlines[list.uCount];
    const std::uint64_t ullArea = std::uint64_t(outline.iWidth) * std::uint64_t(outline.iHeight);
    if (ullArea > list.ullLargestArea) {
        list.ullLargestArea = ullArea;
        list.uLargest = list.uCount;
    }
    ++list.uCount;
    return WT_SUCCESS;
}
