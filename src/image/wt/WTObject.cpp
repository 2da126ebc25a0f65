// Objects are filled by runs: a run of pixels is marked at once, and the fill goes on in the next row, as far as the
// run reaches and one pixel further. What branches off waits on a stack; one generation of branches is worked off while
// the next collects on the other stack, so that even a page of single dots leaves no more waiting than the front of the
// fill.
#include "image/wt/WTObject.h"

#include "base/Memory.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

static_assert(std::endian::native == std::endian::little, "eight pixels at a time, the first in the lowest byte");

namespace
{
constexpr std::uint64_t EACH = 0x0101010101010101; // once in every byte
constexpr std::uint64_t TOP = 0x80 * EACH;         // the top bit of every byte

// The top bit of each byte that is not 0.
std::uint64_t NotZero(std::uint64_t unBytes)
{
    return (((unBytes & ~TOP) + ~TOP) | unBytes) & TOP;
}

// Which of eight pixels belong to the object.
struct EqualPixels {
    std::uint64_t unValue;
    std::uint64_t operator()(std::uint64_t unPixels) const { return NotZero(unPixels ^ unValue) ^ TOP; }
};
struct FlaggedPixels {
    std::uint64_t unMask;
    std::uint64_t operator()(std::uint64_t unPixels) const { return NotZero(unPixels & unMask); }
};

// Columns xFrom to xTo of a row, where the object may go on. It came from the row iBack further, in which nothing is
// left between these columns.
struct Search {
    std::int32_t y, iBack, xFrom, xTo;
};

template <class Belongs> class Fill
{
  public:
    Fill(int nPool, const WTImage &image, Belongs belongs, std::uint8_t byMark, WTObjectBox *pBox, WTArray *pStackA,
         WTArray *pStackB, List<WTRun> *pRuns = nullptr)
        : m_nPool(nPool), m_image(image), m_belongs(belongs), m_byMark(byMark), m_pBox(pBox), m_pNow(pStackA),
          m_pNext(pStackB), m_pRuns(pRuns)
    {
    }

    int Run(std::int32_t x, std::int32_t y)
    {
        for (WTArray *pStack : {m_pNow, m_pNext}) {
            if (const int nStatus = WTArrayReserve(m_nPool, pStack, m_image.iWidth * std::int64_t(sizeof(Search)), 0))
                return nStatus;
            pStack->iDataNumber = 0;
        }
        *m_pBox = {{x, x, y, y}, 0, 0, 0};
        Push({y + 1, -1, x, x}); // the fill starts upwards from the seed, so the row below needs its own search
        int nStatus = Follow({y, 1, x, x});
        while (nStatus == WT_SUCCESS && m_pNext->iDataNumber > 0) {
            std::swap(m_pNow, m_pNext);
            for (int i = 0; i < m_pNow->iDataNumber && nStatus == WT_SUCCESS; ++i)
                nStatus = Follow(m_pNow->Data<Search>()[i]);
            m_pNow->iDataNumber = 0;
        }
        m_pNext->iDataNumber = 0;
        m_pBox->iWidth = m_pBox->iRight - m_pBox->iLeft + 1;
        m_pBox->iHeight = m_pBox->iBottom - m_pBox->iTop + 1;
        return nStatus;
    }

  private:
    // From row to row until the object ends or branches. Where it branches all ways wait, also the one straight on: if
    // it ran ahead, a page of dots would leave a branch waiting at every dot.
    int Follow(Search search)
    {
        const std::int32_t nWaiting = m_pNext->iDataNumber;
        while (HasRow(search.y) && m_pNext->iDataNumber == nWaiting) {
            Search next = {-1, 0, 0, 0};
            if (!MarkRuns(search, &next))
                return WT_LOWMEMORY;
            search = next;
        }
        Push(search);
        return WT_SUCCESS;
    }

    // Marks every run that reaches into the columns searched. The way on from the last of them is *pNext, from the
    // others it goes on the stack. False when that cannot grow.
    bool MarkRuns(const Search &search, Search *pNext)
    {
        std::uint8_t *const pRow = m_image.Row(search.y);
        // The processor does not guess by itself that the fill goes on a whole line further.
        if (const std::int32_t yAhead = search.y - 3 * search.iBack; HasRow(yAhead))
            __builtin_prefetch(m_image.Row(yAhead) + search.xFrom);
        for (std::int32_t x = search.xFrom; x <= search.xTo; ++x) {
            x = Find(pRow, x, search.xTo);
            if (x > search.xTo)
                break;
            std::int32_t xStart = x;
            while (xStart > 0 && m_belongs(pRow[xStart - 1]) & 0x80)
                --xStart;
            x = EndOfRun(pRow, x);
            Mark(pRow + xStart, x - xStart);
            Count(search.y, xStart, x - 1);
            if (!MakeRoom() || (m_pRuns && !m_pRuns->Add({search.y, xStart, x - 1})))
                return false;
            Push(*pNext);
            const std::int32_t xFrom = std::max(xStart - 1, 0), xTo = std::min(x, m_image.iWidth - 1);
            *pNext = {search.y - search.iBack, search.iBack, xFrom, xTo};
            PushBack({search.y + search.iBack, -search.iBack, xFrom, search.xFrom - 1});
            PushBack({search.y + search.iBack, -search.iBack, search.xTo + 1, xTo});
        }
        return true;
    }

    // Whether the eight pixels from x on belong, in the top bit of each byte. Those past the end of the row do not.
    std::uint64_t Look(const std::uint8_t *pRow, std::int32_t x) const
    {
        std::uint64_t unPixels = 0;
        const std::int32_t nLeft = m_image.iWidth - x;
        if (nLeft >= 8) {
            std::memcpy(&unPixels, pRow + x, 8);
            return m_belongs(unPixels);
        }
        std::memcpy(&unPixels, pRow + x, nLeft);
        return m_belongs(unPixels) & ((std::uint64_t(1) << (8 * nLeft)) - 1);
    }

    // The first pixel from x on that belongs, or one behind xTo.
    std::int32_t Find(const std::uint8_t *pRow, std::int32_t x, std::int32_t xTo) const
    {
        for (; x <= xTo; x += 8)
            if (const std::uint64_t unBelong = Look(pRow, x))
                return x + std::countr_zero(unBelong) / 8;
        return x;
    }

    // The first pixel from x on that does not.
    std::int32_t EndOfRun(const std::uint8_t *pRow, std::int32_t x) const
    {
        for (; x < m_image.iWidth; x += 8)
            if (const std::uint64_t unOthers = Look(pRow, x) ^ TOP)
                return x + std::countr_zero(unOthers) / 8;
        return x;
    }

    // Short runs are the rule, and a call would take longer than the run.
    void Mark(std::uint8_t *pPixels, std::int32_t nPixels) const
    {
        if (nPixels > 32) {
            std::memset(pPixels, m_byMark, nPixels);
            return;
        }
        const std::uint64_t unMark = m_byMark * EACH;
        for (; nPixels >= 8; nPixels -= 8, pPixels += 8)
            std::memcpy(pPixels, &unMark, 8);
        for (; nPixels > 0; --nPixels)
            *pPixels++ = m_byMark;
    }

    void Count(std::int32_t y, std::int32_t xStart, std::int32_t xEnd)
    {
        m_pBox->iLeft = std::min(m_pBox->iLeft, xStart);
        m_pBox->iRight = std::max(m_pBox->iRight, xEnd);
        m_pBox->iTop = std::min(m_pBox->iTop, y);
        m_pBox->iBottom = std::max(m_pBox->iBottom, y);
        m_pBox->iPixelNum += xEnd - xStart + 1;
    }

    // For the searches that a run can lead to.
    bool MakeRoom()
    {
        const std::int64_t llNeeded = (m_pNext->iDataNumber + std::int64_t(4)) * std::int64_t(sizeof(Search));
        return llNeeded <= m_pNext->iCapacity ||
               WTArrayReserve(m_nPool, m_pNext, llNeeded + std::max(m_pNext->iCapacity / 2, 4096), 0) == WT_SUCCESS;
    }

    bool HasRow(std::int32_t y) const { return y >= 0 && y < m_image.iHeight; }

    void Push(const Search &search)
    {
        if (HasRow(search.y))
            m_pNext->Data<Search>()[m_pNext->iDataNumber++] = search;
    }

    // Most searches back into the row that the fill came from are a pixel or two wide and find nothing, so they are
    // tested before they are pushed.
    void PushBack(const Search &search)
    {
        if (search.xFrom <= search.xTo && HasRow(search.y) &&
            search.xFrom + std::countr_zero(Look(m_image.Row(search.y), search.xFrom)) / 8 <= search.xTo)
            Push(search);
    }

    const int m_nPool;
    const WTImage m_image;
    const Belongs m_belongs;
    const std::uint8_t m_byMark;
    WTObjectBox *const m_pBox;
    WTArray *m_pNow, *m_pNext;
    List<WTRun> *const m_pRuns;
};

bool IsInside(const WTImage &image, std::int32_t x, std::int32_t y)
{
    return x >= 0 && x < image.iWidth && y >= 0 && y < image.iHeight;
}
} // namespace

int WTExtractObject(int nPool, const WTImage *pImage, std::int32_t x, std::int32_t y, std::uint8_t byMark,
                    WTObjectBox *pBox, WTArray *pStackA, WTArray *pStackB, List<WTRun> *pRuns)
{
    if (!IsInside(*pImage, x, y) || pImage->Row(y)[x] == byMark)
        return WT_BADSEED;
    const EqualPixels belongs{pImage->Row(y)[x] * EACH};
    return Fill(nPool, *pImage, belongs, byMark, pBox, pStackA, pStackB, pRuns).Run(x, y);
}

int WTMarkConnectedPixels(int nPool, const WTImage *pImage, std::int32_t x, std::int32_t y, std::uint8_t byFindMask,
                          std::uint8_t bySetValue, WTObjectBox *pBox, WTArray *pStackA, WTArray *pStackB)
{
    if (byFindMask & bySetValue)
        return WT_BADVALUE;
    if (!IsInside(*pImage, x, y) || !(pImage->Row(y)[x] & byFindMask))
        return WT_BADSEED;
    const FlaggedPixels belongs{byFindMask * EACH};
    return Fill(nPool, *pImage, belongs, bySetValue, pBox, pStackA, pStackB).Run(x, y);
}

int WTFindFirstPixel(const WTImage *pImage, const WTBox *pWindow, WTBox *pResult, std::uint8_t byValue)
{
    if (pImage->byBitsPerPixel != 8)
        return WT_PARAERROR;
    WTBox found = {INT32_MAX, INT32_MIN, 0, 0};
    bool bFound = false;
    for (std::int32_t y = pWindow->iTop; y <= pWindow->iBottom; ++y) {
        const std::uint8_t *const pRow = pImage->Row(y);
        std::int32_t x = pWindow->iLeft;
        while (x <= pWindow->iRight && pRow[x] != byValue)
            ++x;
        if (x > pWindow->iRight)
            continue;
        if (!bFound)
            found.iTop = y;
        bFound = true;
        found.iBottom = y;
        found.iLeft = std::min(found.iLeft, x);
        // From the right, only as far as would widen the box.
        std::int32_t xLast = pWindow->iRight;
        while (xLast > std::max(found.iRight, x) && pRow[xLast] != byValue)
            --xLast;
        found.iRight = std::max(found.iRight, xLast);
    }
    if (!bFound)
        return WT_NOTFOUND;
    *pResult = found;
    return WT_SUCCESS;
}
