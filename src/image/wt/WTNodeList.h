// A list of small nodes that never move. They come in chunks of ten, the first of them in the record itself, and are
// given back only with the owner's blocks.
#pragma once

#include "image/wt/WTArray.h"

#include <cstdint>

struct WTNode {
    std::int32_t iFirst, iLast; // the user's: a range, a point
    WTNode *pNext;
};

struct WTNodeChunk {
    WTNode *pNodes;
    std::uint32_t uCapacity;
    std::uint32_t uUsed;
    WTNodeChunk *pNextChunk;
};

struct WTNodeList {
    static constexpr int NODES = 10;

    WTNodeList() = default;
    WTNodeList(const WTNodeList &) = delete; // it points into itself
    WTNodeList &operator=(const WTNodeList &) = delete;

    WTNode aFirstNodes[NODES] = {};
    WTNode *pHead = nullptr;
    WTNode *pTail = nullptr;
    WTNodeChunk firstChunk = {};
    WTNodeChunk *pCurrentChunk = nullptr;
    std::uint32_t uCount = 0;
    std::uint32_t uInitialised = 0;
    std::uint64_t ullOwner = 0;
    std::uint32_t iAllocMode = 0; // WT_POOLBLOCK: pool 1
};

WTNodeChunk *WTNodeListInit(WTNodeList *pList, std::uint64_t ullOwner);

// A new node at the end of the list. Null when there is no memory, for a list that was never initialised
// (*pnStatus, where given, is then WT_NOTSUPPORT), and for one that is full and whose mode has no more storage.
WTNode *WTNodeNew(int *pnStatus, WTNodeList *pList);
WTNode *WTNodeNew2(int *pnStatus, WTNodeList *pList);

// Empties the list and keeps its chunks for the next nodes.
void WTNodeReset(WTNodeList *pList);
