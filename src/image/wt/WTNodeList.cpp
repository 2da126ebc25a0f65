#include "image/wt/WTNodeList.h"

#include "image/wt/WTPool.h"

#include <cstring>

namespace
{
// A further chunk and its nodes, one block.
struct NodeBlock {
    WTNodeChunk chunk;
    WTNode aNodes[WTNodeList::NODES];
};

WTNodeChunk *MakeChunk(const WTNodeList &list)
{
    void *pMemory = nullptr;
    if (list.iAllocMode == WT_POOLBLOCK)
        pMemory = PoolAlloc(1, nullptr, sizeof(NodeBlock), ZERO_FILLED, list.ullOwner);
    else if (list.iAllocMode == WT_PLAINBLOCK)
        pMemory = AllocateMemory(nullptr, sizeof(NodeBlock), ZERO_FILLED);
    if (!pMemory)
        return nullptr;
    auto *pBlock = static_cast<NodeBlock *>(pMemory);
    pBlock->chunk = {pBlock->aNodes, WTNodeList::NODES, 0, nullptr};
    return &pBlock->chunk;
}
} // namespace

WTNodeChunk *WTNodeListInit(WTNodeList *pList, std::uint64_t ullOwner)
{
    std::memset(pList->aFirstNodes, 0, sizeof pList->aFirstNodes);
    pList->pHead = pList->pTail = nullptr;
    pList->firstChunk = {pList->aFirstNodes, WTNodeList::NODES, 0, nullptr};
    pList->pCurrentChunk = &pList->firstChunk;
    pList->uCount = 0;
    pList->uInitialised = 1;
    pList->ullOwner = ullOwner;
    pList->iAllocMode = WT_POOLBLOCK;
    return &pList->firstChunk;
}

WTNode *WTNodeNew(int *pnStatus, WTNodeList *pList)
{
    if (pList->uInitialised != 1) {
        if (pnStatus)
            *pnStatus = WT_NOTSUPPORT;
        return nullptr;
    }
    while (pList->pCurrentChunk->uUsed == pList->pCurrentChunk->uCapacity) {
        WTNodeChunk *&pNext = pList->pCurrentChunk->pNextChunk;
        if (!pNext && !(pNext = MakeChunk(*pList)))
            return nullptr;
        pList->pCurrentChunk = pNext;
    }
    WTNode *pNode = &pList->pCurrentChunk->pNodes[pList->pCurrentChunk->uUsed++];
    pNode->pNext = nullptr;
    (pList->pTail ? pList->pTail->pNext : pList->pHead) = pNode;
    pList->pTail = pNode;
    ++pList->uCount;
    return pNode;
}

WTNode *WTNodeNew2(int *pnStatus, WTNodeList *pList)
{
    return WTNodeNew(pnStatus, pList);
}

void WTNodeReset(WTNodeList *pList)
{
    for (WTNodeChunk *pChunk = &pList->firstChunk; pChunk; pChunk = pChunk->pNextChunk) {
        std::memset(pChunk->pNodes, 0, pChunk->uCapacity * sizeof(WTNode));
        pChunk->uUsed = 0;
    }
    pList->uInitialised = 1;
    pList->pHead = pList->pTail = nullptr;
    pList->uCount = 0;
    pList->pCurrentChunk = &pList->firstChunk;
}
