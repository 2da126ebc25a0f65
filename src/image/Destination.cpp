#include "image/Destination.h"

#include "base/Guard.h"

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
    page = {*m_pDes, nWidth, nHeight, int(llLine), format};
    if (!page)
        return MakeOwnBlock(unSize);
    const bool bSourceInBlock = m_source && LiveBlockHolds(page.pPixels, m_source.pPixels);
    return bSourceInBlock || Overlap(page, m_source) ? MakeBesideSource(unSize) : UseGivenBlock(unSize);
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

Outcome Destination::MakeBesideSource(std::uint64_t unSize)
{
    const std::uint64_t unWholeLines = std::uint64_t(m_source.nHeight) * m_source.nBytesPerLine;
    const bool bFitsSource = page.pPixels + page.Extent() <= m_source.pPixels + m_source.Extent() ||
                             (page.pPixels <= m_source.pPixels && page.Extent() <= unWholeLines);
    m_bCopyBack = bFitsSource || LiveBlockHolds(page.pPixels, page.pPixels + page.Extent() - 1);
    if (m_bCopyBack)
        WriteEveryPage(page.pPixels, page.Extent());
    else if (!CanResize(page.pPixels, m_room == Room::RESIZED))
        return {ERR_BADVALUE, SS_ILLEGALDATA};
    return MakeOwnBlock(unSize);
}

Outcome Destination::UseGivenBlock(std::uint64_t unSize)
{
    if (CanResize(page.pPixels, m_room == Room::RESIZED) &&
        !LiveBlockHolds(page.pPixels, page.pPixels + page.Extent() - 1)) {
        page.pPixels = static_cast<std::uint8_t *>(AllocateMemory(page.pPixels, std::uint32_t(unSize), 0));
        if (!page)
            return NO_MEMORY;
        *m_pDes = page.pPixels;
    }
    WriteEveryPage(page.pPixels, page.Extent());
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

Outcome HandOverCopy(std::uint8_t **pDes, const ConstPage &page, Room room)
{
    if (*pDes == page.pPixels && page.IsPacked())
        return SUCCESS;
    Destination destination(pDes, page, room);
    const Outcome made = destination.Make(page.nWidth, page.nHeight, page.format);
    if (!made.Failed()) {
        CopyPixels(page, destination.page);
        destination.HandOver();
    }
    return made;
}

void ReplaceDestination(std::uint8_t **pDes, Buffer<std::uint8_t> result)
{
    std::uint8_t *pOld = std::exchange(*pDes, result.get()); // first: *pDes may fault, and the result is freed then
    result.release();
    FreeMemory(pOld);
}
