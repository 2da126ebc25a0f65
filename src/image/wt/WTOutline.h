// Outlines of everything in a packed page, taken in one pass from top to bottom. A set bit belongs to an object; pixels
// that touch at a corner are connected, those of a hole are not. A lone pixel has no outline.
#pragma once

#include "image/wt/WTCodes.h"
#include "image/wt/WTGeometry.h"

#include <cstdint>

constexpr std::uint32_t WT_HOLE = 0;
constexpr std::uint32_t WT_OBJECT = 1;

// The pixels of one outline in order, those of an object clockwise and those round a hole the other way.
struct WTOutline {
    std::int32_t iMinX, iMinY, iMaxX, iMaxY;
    std::uint32_t uKind;
    std::int32_t iWidth, iHeight;
    std::int32_t iCount;
    std::int32_t *piX, *piY; // in one block
};

// Every address may be null. The lists go back with WTFreeOutlines, also after WT_LOWMEMORY, when outlines are missing.
// All 8 * nBytesPerLine columns count, so the bits past the width have to be clear. The largest outline is that with
// the largest box.
int WTTraceOutlines(const std::uint8_t *pImage, int nBytesPerLine, int nHeight, WTOutline **ppOuter,
                    std::uint32_t *punOuter, std::uint32_t *punLargestOuter, WTOutline **ppInner,
                    std::uint32_t *punInner, std::uint32_t *punLargestInner);

void WTFreeOutlines(WTOutline *pOutlines, int nCount);

// The steps of the trace, for callers who feed it row by row.

// One side of an outline that is still growing. Its points lie in a buffer of its own. The sides of an outline are
// linked in the order of their points: the first prepends, the next appends, and so on.
struct WTOutlineChain {
    bool bPrepends;
    WTOutlineChain *pNext;          // along the outline
    WTOutlineChain *pOtherEnd;      // of the outline, while this is one end
    WTOutlineChain *pLeft, *pRight; // neighbours on the scan line, where the last is followed by the first
    WTPoint *pBuffer, *pBufferEnd;
    WTPoint *pWrite; // where the points end and, in a chain that prepends, begin
};

struct WTOutlineList {
    std::uint32_t uCount, uCapacity;
    std::uint32_t uLargest;
    std::uint64_t ullLargestArea;
    WTOutline *pOutlines;
};

// Begins as zeros.
struct WTOutlineContext {
    WTOutlineChain *pCursor; // null: nothing is open
    WTOutlineList outer, inner;
};

// pWindow: three rows of nStride bytes, of which the first and the last are margins and stay 0. Row y of the image lies
// in row (y + 1) % 3; the row above and the one below have to be there too.
int WTOutlineScanRow(WTOutlineContext *pContext, const std::uint8_t *pWindow, int y, int nStride);

int WTOutlineOpenPair(WTOutlineContext *pContext, int nLeftPrepends, int nRightPrepends);

// Adds a neighbour of (x, y), or with code 6 the pixel itself. Nothing for a null chain.
int WTOutlineAddPoint(int x, int nCode, WTOutlineChain *pChain, int y);
int WTOutlineAddPointChecked(int x, int nCode, WTOutlineChain *pChain, int y);

// Joins the chain at the cursor and the one left of it, which may close an outline.
int WTOutlineJoin(int x, int nCode, WTOutlineContext *pContext, int y);

// Turns the chains from pHead on into an outline of that kind, and frees them.
int WTOutlineClose(WTOutlineContext *pContext, WTOutlineChain *pHead, std::uint32_t uKind);
