/*
 * Builds a table of row pointers into the caller's bands, so that code can address them as one
 * image without copying pixels. MakeTable checks the arguments, has CountLines check and add up
 * the bands, allocates the table and fills it band by band. The pointers lead into the bands
 * themselves, which must therefore outlive the table. The exported function only adds log entries
 * around this.
 */
#include "image/MultiBand.h"

#include "base/Log.h"
#include "base/Memory.h"

#include <algorithm>

namespace
{
constexpr char NAME[] = "ConvertMULTIBANDToImage2D_Offset";

// The number of rows of all bands, or 0 when one of them has no pixels or no rows.
std::uint64_t CountLines(std::int32_t nBands, const MULTIBANDIMAGE *pBands)
{
    // 0 can stand for failure because each valid band adds at least one row. Bands below the last
    // row asked for are checked as well.
    std::uint64_t unLines = 0;
    for (int i = 0; i < nBands; ++i) {
        if (!pBands[i].pBand) {
            QM_LOG_AS(LOG_API, NAME, "Error!!Wrong MULTIBANDIMAGE band pointer. Issued Band No lId=%d\n", i);
            return 0;
        }
        if (pBands[i].unLines == 0) {
            QM_LOG_AS(LOG_API, NAME, "Error!!Wrong MULTIBANDIMAGE band line number. Issued Band No lId=%d\n", i);
            return 0;
        }
        unLines += pBands[i].unLines;
    }
    return unLines;
}

std::uint8_t **AllocateRows(std::uint64_t unRows)
{
    void *pRows = nullptr;
    // The allocator is given its size in 32 bits, so a larger table must be refused before the
    // cast cuts it short.
    if (unRows <= UINT32_MAX / sizeof(std::uint8_t *))
        pRows = AllocateMemoryInternal(nullptr, std::uint32_t(unRows * sizeof(std::uint8_t *)), 0);
    if (!pRows)
        QM_LOG_AS(LOG_API, NAME, "Error!!Allocate buffer failed!\n");
    return static_cast<std::uint8_t **>(pRows);
}

std::uint8_t **MakeTable(std::int32_t nBands, const MULTIBANDIMAGE *pBands, std::uint8_t byBitsPerPixel,
                         std::uint16_t unX, std::uint16_t unY, std::uint32_t unPixel, std::uint32_t unLine,
                         std::uint32_t unBytesPerLine)
{
    // The last test wants pixel unX to start within the line: at 24 bits and 30 bytes a line,
    // column 9 passes and column 10 is refused (240 >= 240).
    if (nBands < 1 || !pBands || (byBitsPerPixel != 8 && byBitsPerPixel != 24 && byBitsPerPixel != 32) ||
        unPixel == 0 || unLine == 0 || std::uint64_t(byBitsPerPixel) * unX >= 8ull * unBytesPerLine) {
        QM_LOG_AS(LOG_API, NAME, "Error!!Wrong MULTIBANDIMAGE band.\n");
        return nullptr;
    }
    const std::uint64_t unAll = CountLines(nBands, pBands);
    if (unAll == 0)
        return nullptr;
    // Must come before the subtraction below, which would wrap round in unsigned numbers.
    if (unAll <= unY) {
        QM_LOG_AS(LOG_API, NAME, "Error!!Wrong MULTIBANDIMAGE lines. Total Band Line=%d\n", int(unAll));
        return nullptr;
    }
    if (unAll - unY < unLine) {
        QM_LOG_AS(LOG_API, NAME, "Error!!Wrong MULTIBANDIMAGE lines. Total Band offseted Line=%d\n", int(unAll - unY));
        return nullptr;
    }
    // Room for all rows from unY on, but only the first unLine entries are filled.
    std::uint8_t **ppRows = AllocateRows(unAll - unY);
    if (!ppRows)
        return nullptr;
    const std::uint32_t unToPixel = (std::uint32_t(byBitsPerPixel) * unX + 7) / 8;
    std::uint64_t unSkipped = unY, unFilled = 0; // rows
    // Needs no test against nBands, since the row counts checked above guarantee that unLine is
    // reached first. With bands of 3, 4 and 5 rows, unY = 4 and unLine = 5, the first band is
    // passed over and leaves 1 row to skip, the second gives its rows 1 to 3 and the third its
    // rows 0 and 1.
    for (const MULTIBANDIMAGE *pBand = pBands; unFilled < unLine; ++pBand) {
        for (std::uint64_t j = unSkipped; j < pBand->unLines && unFilled < unLine; ++j)
            ppRows[unFilled++] = pBand->pBand + j * unBytesPerLine + unToPixel;
        unSkipped -= std::min<std::uint64_t>(unSkipped, pBand->unLines);
    }
    return ppRows;
}
} // namespace

std::uint8_t **ConvertMULTIBANDToImage2D_Offset(std::int32_t nBands, const MULTIBANDIMAGE *pBands,
                                                std::uint8_t byBitsPerPixel, std::uint16_t unX, std::uint16_t unY,
                                                std::uint32_t unPixel, std::uint32_t unLine,
                                                std::uint32_t unBytesPerLine)
{
    QM_LOG(LOG_DETAIL, "In\n");
    std::uint8_t **ppRows = MakeTable(nBands, pBands, byBitsPerPixel, unX, unY, unPixel, unLine, unBytesPerLine);
    QM_LOG(LOG_DETAIL, "Out: pImage2D=%p\n", static_cast<void *>(ppRows));
    return ppRows;
}
