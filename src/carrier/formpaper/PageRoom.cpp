// Callers hand the same buffer in for every page of a stream, and know only that it holds 22 inches and 32 rows. A
// page can be longer: then a block whose size is known grows, and other memory gets a shorter page.
#include "carrier/formpaper/Engine.h"
#include "crop/cleanup/Cleanup.h"
#include "image/Destination.h"

namespace formpaper
{
PageRoom::PageRoom(std::uint8_t **pDes, Format format, int nWidth, int nYResolution)
    : m_pDes(pDes), m_format(format), m_nUsualRows(Dots(LONGEST_PAPER + 2 * LARGEST_OVERLAP, nYResolution) + 32),
      m_unUsualSize(std::uint64_t(m_nUsualRows) * BytesOfPixels(nWidth, format))
{
}

bool PageRoom::Prepare()
{
    if (*m_pDes)
        return true;
    if (m_unUsualSize <= UINT32_MAX)
        m_block = Buffer<std::uint8_t>(static_cast<std::uint8_t *>(comAllocateRetryExt(std::uint32_t(m_unUsualSize))));
    if (!m_block)
        QM_LOG_AS(LOG_API, "cfpContFormPaper", "Error!! - Memory retry allocated. AllocatedSize=%d\n",
                  int(m_unUsualSize));
    return bool(m_block);
}

int PageRoom::MostRows() const
{
    return !*m_pDes || SizeOfBlock(*m_pDes, true) ? INT32_MAX : m_nUsualRows;
}

bool PageRoom::Put(const ConstPage &rows)
{
    const Page inBlock = PackedView(m_block.get(), rows.nWidth, rows.nHeight, m_format);
    if (m_block && inBlock.Extent() <= m_unUsualSize) {
        crop::ConvertLayout(rows, inBlock);
        ReplaceDestination(m_pDes, std::move(m_block));
        page = inBlock;
        return true;
    }
    m_block.reset();
    Destination destination(m_pDes, {}, Room::RESIZED);
    if (destination.Make(rows.nWidth, rows.nHeight, m_format).Failed())
        return LackOfMemory(LOG_HERE, inBlock.Extent());
    crop::ConvertLayout(rows, destination.page);
    destination.HandOver();
    page = destination.page;
    return true;
}
} // namespace formpaper
