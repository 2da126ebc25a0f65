#include "image/Destination.h"

#include "base/Guard.h"
#include "platform/Heap.h"

#include <cstring>
#include <utility>

Outcome Destination::Make(int nWidth, int nHeight, Format format, int nBytesPerLine)
{
    const std::int64_t llPixelBytes = BytesOfPixels(nWidth, format);
    const std::int64_t llLine = nBytesPerLine ? nBytesPerLine : llPixelBytes;
    if (llPixelBytes < 1 || nHeight < 1 || llLine < llPixelBytes || llLine > INT32_MAX || llLine * nHeight > UINT32_MAX)
        return NO_MEMORY;
    const auto unSize = std::uint64_t(llLine * nHeight);
    WriteEveryPage(m_pDes, sizeof *m_pDes);
    if (platform::IsKept(*m_pDes)) // the caller has freed it, and has not set the pointer to null
        *m_pDes = nullptr;
    page = {*m_pDes, nWidth, nHeight, int(llLine), format};
    if (!page)
        return MakeOwnBlock(unSize);
    // In place in memory that is not ours: the host's allocator may not know it and must not be asked. For a block of
    // ours the real size decides, below.
    if (page.pPixels == m_source.pPixels && FitsSource() && !SizeOfBlock(page.pPixels, false))
        return MakeOverSource(unSize);
    if (const std::optional<std::size_t> blockSize = SizeOfBlock(page.pPixels, m_room == Room::RESIZED)) {
        const bool bHoldsSource =
            !m_bSpent && std::uintptr_t(m_source.pPixels) - std::uintptr_t(page.pPixels) < *blockSize;
        if (page.Extent() > *blockSize)
            return bHoldsSource ? MakeOwnBlock(unSize) : Enlarge(unSize);
        return bHoldsSource ? MakeOverSource(unSize) : SUCCESS;
    }
    if (Overlap(page, m_source))
        return FitsSource() ? MakeOverSource(unSize) : BAD_DATA;
    WriteEveryPage(page.pPixels, page.Extent());
    return SUCCESS;
}

// Whether the result ends within what is known to be there.
bool Destination::FitsSource() const
{
    const std::uint64_t unWholeLines = std::uint64_t(m_source.nHeight) * m_source.nBytesPerLine;
    return page.pPixels + page.Extent() <= m_source.pPixels + m_source.Extent() ||
           (page.pPixels <= m_source.pPixels && page.Extent() <= unWholeLines);
}

Outcome Destination::MakeOwnBlock(std::uint64_t unSize)
{
    m_block = MakeBuffer<std::uint8_t>(unSize);
    page.pPixels = m_block.get();
    if (!page)
        return NO_MEMORY;
    for (int y = 0; y < page.nHeight && !page.IsPacked(); ++y)
        std::memset(page.Row(y) + page.RowBytes(), 0, std::size_t(page.nBytesPerLine - page.RowBytes()));
    return SUCCESS;
}

Outcome Destination::MakeOverSource(std::uint64_t unSize)
{
    WriteEveryPage(page.pPixels, page.Extent());
    if (m_bSpent)
        return SUCCESS;
    const Outcome made = MakeOwnBlock(unSize);
    m_bCopyBack = !made.Failed();
    return made;
}

Outcome Destination::Enlarge(std::uint64_t unSize)
{
    page.pPixels = static_cast<std::uint8_t *>(AllocateMemory(page.pPixels, std::uint32_t(unSize), 0));
    if (!page)
        return NO_MEMORY;
    *m_pDes = page.pPixels;
    return SUCCESS;
}

void Destination::HandOver()
{
    if (m_bCopyBack) {
        const ConstPage made = page;
        page.pPixels = *m_pDes;
        CopyPixels(made, page);
        m_block.reset();
        m_bCopyBack = false;
    } else if (m_block) {
        ReplaceDestination(m_pDes, std::move(m_block));
    }
}

bool LiesOver(const std::uint8_t *pDes, const ConstPage &source)
{
    ConstPage place = source;
    place.pPixels = pDes;
    return Overlap(place, source);
}

namespace
{
Outcome Copy(const ConstPage &page, Destination destination)
{
    const Outcome made = destination.Make(page.nWidth, page.nHeight, page.format);
    if (!made.Failed()) {
        CopyPixels(page, destination.page);
        destination.HandOver();
    }
    return made;
}
} // namespace

Outcome HandOverCopy(std::uint8_t **pDes, const ConstPage &page, Room room)
{
    return *pDes == page.pPixels && page.IsPacked() ? SUCCESS : Copy(page, Destination(pDes, page, room));
}

Outcome HandOverResult(std::uint8_t **pDes, const ConstPage &result, const ConstPage &source)
{
    return Copy(result, Destination(pDes, source, Room::AS_GIVEN, SourceState::SPENT));
}

void ReplaceDestination(std::uint8_t **pDes, Buffer<std::uint8_t> result)
{
    std::uint8_t *pOld = std::exchange(*pDes, result.get()); // first: *pDes may fault, and the result is freed then
    result.release();
    if (pOld != *pDes) // else the caller had freed it, and it has just become the result
        FreeMemory(pOld);
}
