// The own baseline decoder. Restart intervals do not depend on one another, so each goes to a thread of the team; a
// stream without them is decoded by one. Chrominance is enlarged by repeating it, and the transform is the fast one, so
// pixels differ from libjpeg-turbo's by a few levels, and by more along coloured edges and at the highest qualities.
// From a code that makes no sense, or from the end of the data, the rest of the interval is mid-gray.
#include "base/Log.h"
#include "base/Threads.h"
#include "jpeg/own/Colors.h"
#include "jpeg/own/Dct.h"
#include "jpeg/own/OwnCodec.h"
#include "jpeg/own/Tile.h"

#include <atomic>
#include <cstring>

namespace jpeg
{
namespace
{
// How far the decoding of a restart interval has come.
struct Cursor {
    int nPiece = 0;
    std::uint64_t unBit = 0, unEndBit = 0; // in the entropy data
    std::uint16_t aunDCPred[COLOR_COMPONENTS] = {};
    bool bLost = false;
};
} // namespace

struct OwnDecoder {
    JFIFInfo info;
    EntropyData data;
    int nNextLine = 0;
    Cursor cursor; // in the interval that the lines so far have ended in
    Page mcuRow;   // the row of MCUs that they have ended in, if they did not end with one
};

namespace
{
// ---- Bits and blocks

// At least 57 bits from the position on, the first one highest.
std::uint64_t PeekBits(const std::uint8_t *pBytes, std::uint64_t unBit)
{
    std::uint64_t unWindow;
    std::memcpy(&unWindow, pBytes + unBit / 8, sizeof unWindow);
    return __builtin_bswap64(unWindow) << unBit % 8;
}

inline HuffSymbol SymbolAt(std::uint64_t unWindow, const JFIFHuffTb &table)
{
    if (const HuffSymbol symbol = table.aFast[unWindow >> (64 - FAST_CODE_BITS)]; symbol.byLength > 0)
        return symbol;
    for (int nLength = FAST_CODE_BITS + 1; nLength <= LONGEST_CODE; ++nLength)
        if (const int nCode = int(unWindow >> (64 - nLength)); nCode < table.anCodeEnd[nLength])
            return {std::uint8_t(nLength), table.byHuffVal[nCode + table.anIndexOffset[nLength]]};
    return {};
}

// The number in the first nSize bits, at least one. A leading 0 marks a negative one.
int ValueAt(std::uint64_t unWindow, int nSize)
{
    const int nBits = int(unWindow >> (64 - nSize)), nNegative = int(unWindow >> 63) - 1;
    return nBits - (nNegative & ((1 << nSize) - 1));
}

bool jpgDecodingDCFirst(const std::uint8_t *pBytes, Cursor &cursor, const JFIFHuffTb &table, std::uint16_t &unPredictor)
{
    if (cursor.unBit >= cursor.unEndBit)
        return false;
    const std::uint64_t unWindow = PeekBits(pBytes, cursor.unBit);
    const auto [byLength, bySize] = SymbolAt(unWindow, table);
    if (byLength == 0 || bySize > 16)
        return false;
    if (bySize > 0)
        unPredictor = std::uint16_t(unPredictor + ValueAt(unWindow << byLength, bySize));
    cursor.unBit += byLength + bySize;
    return true;
}

// The AC coefficients. Where the data ends, the block does.
bool jpgDecodingHuff(const std::uint8_t *pBytes, Cursor &cursor, const JFIFHuffTb &table, Block &block)
{
    constexpr int SIXTEEN_ZEROS = 0xF0;
    std::uint64_t unBit = cursor.unBit;
    for (int k = 1; k < BLOCK_SIZE && unBit < cursor.unEndBit; ++k) {
        const std::uint64_t unWindow = PeekBits(pBytes, unBit);
        const auto [byLength, byRunAndSize] = SymbolAt(unWindow, table);
        const int nSize = byRunAndSize & 15;
        unBit += byLength + nSize;
        k += byRunAndSize >> 4;
        if (nSize > 0) {
            if (k >= BLOCK_SIZE)
                return false;
            block[ZIGZAG[k]] = std::int16_t(ValueAt(unWindow << byLength, nSize));
        } else if (byLength == 0) {
            return false;
        } else if (byRunAndSize != SIXTEEN_ZEROS) {
            break;
        }
    }
    cursor.unBit = unBit;
    return true;
}

Block DecodeBlock(const OwnDecoder &decoder, int c, Cursor &cursor)
{
    const JFIFInfo &info = decoder.info;
    const JFIFComponent &component = info.aComponents[c];
    const std::uint8_t *pBytes = decoder.data.pBytes;
    Block block = {};
    cursor.bLost = cursor.bLost ||
                   !jpgDecodingDCFirst(pBytes, cursor, info.aDCHuffTb[component.byDCTbId], cursor.aunDCPred[c]) ||
                   !jpgDecodingHuff(pBytes, cursor, info.aACHuffTb[component.byACTbId], block);
    if (cursor.bLost)
        return {};
    cursor.bLost = cursor.unBit > cursor.unEndBit; // the last code was cut, and ended in bits that are not its own
    block[0] = std::int16_t(cursor.aunDCPred[c]);
    jpgDequantIDCT(block, info.aQuantTb[component.byQuantTbId]);
    return block;
}

// As levels from 0 to 255, each twice where the component is half as wide as the picture.
void StoreBlock(const Block &block, bool bTwice, std::uint8_t *pSamples)
{
    for (int y = 0; y < BLOCK_SIDE; ++y) {
        const auto row = __m128i(block.aRows[y] + 128);
        const __m128i levels = _mm_packus_epi16(row, row);
        auto *pRow = reinterpret_cast<__m128i *>(pSamples + y * TILE_WIDTH);
        if (bTwice)
            _mm_storeu_si128(pRow, _mm_unpacklo_epi8(levels, levels));
        else
            _mm_storel_epi64(pRow, levels);
    }
}

// ---- Restart intervals

Cursor StartOfPiece(const EntropyData &data, int nPiece)
{
    if (nPiece >= data.nPieces)
        return {.nPiece = nPiece, .bLost = true};
    return {nPiece, 8 * std::uint64_t(data.punStarts[nPiece]), 8 * std::uint64_t(data.punStarts[nPiece + 1])};
}

// For restart markers that no header has announced: a piece is over when only its fill bits are left.
void FollowUnannouncedRestart(const EntropyData &data, Cursor &cursor)
{
    if (cursor.nPiece + 1 >= data.nPieces || cursor.unBit + 8 <= cursor.unEndBit || cursor.bLost)
        return;
    const int nMask = cursor.unBit < cursor.unEndBit ? 0xFF >> cursor.unBit % 8 : 0;
    const int nRest = data.pBytes[cursor.unEndBit / 8 - 1] & nMask;
    if (nRest == 0 || nRest == nMask)
        cursor = StartOfPiece(data, cursor.nPiece + 1);
}

// Some MCUs of one interval, into lines that begin with line yTop of the picture.
void jpgDecodeMCURows(const OwnDecoder &decoder, Cursor &cursor, int nFirstMCU, int nEndMCU, const Page &lines,
                      int yTop)
{
    const JFIFInfo &info = decoder.info;
    Tile tile;
    for (int nMCU = nFirstMCU; nMCU < nEndMCU;) {
        const TilePlace place = PlaceTile(info, nMCU, nEndMCU);
        for (int i = 0; i < place.nMCUs; ++i, ++nMCU) {
            if (info.lStripMCUCount == 0)
                FollowUnannouncedRestart(decoder.data, cursor);
            ForBlocksOfMCU(info, i, [&](int c, int x, int y) {
                StoreBlock(DecodeBlock(decoder, c, cursor), IsHalfWide(info, c), &tile.abyPlanes[c][y][x]);
            });
        }
        for (int y = 0; y < place.nHeight; ++y) {
            const auto rowOf = [&](int c) { return tile.abyPlanes[c][IsHalfHigh(info, c) ? y / 2 : y]; };
            MergeRow({rowOf(0), rowOf(1), rowOf(2)}, info.lAdobeRGB,
                     lines.Row(place.y - yTop + y) + place.x * lines.PixelBytes(), lines.format, place.nWidth);
        }
    }
}

// The next whole rows of MCUs, as many as the page has lines for. False when some of it is lost.
bool DecodeRows(OwnDecoder &decoder, const Page &lines)
{
    const JFIFInfo &info = decoder.info;
    const int nPerStrip = info.MCUsPerStrip();
    const int nFirstMCU = decoder.nNextLine / info.lMCUHeight * info.MCUsAcross();
    const int nEndMCU = nFirstMCU + DivideUp(lines.nHeight, info.lMCUHeight) * info.MCUsAcross();
    const int nFirstStrip = nFirstMCU / nPerStrip;
    const Cursor before = decoder.cursor;
    std::atomic<bool> bLost = false;
    ForRows(DivideUp(nEndMCU, nPerStrip) - nFirstStrip, [&](int i) {
        const int nStrip = nFirstStrip + i, nBegin = nStrip * nPerStrip, nEnd = nBegin + nPerStrip;
        Cursor cursor = nBegin < nFirstMCU ? before : StartOfPiece(decoder.data, nStrip);
        jpgDecodeMCURows(decoder, cursor, std::max(nBegin, nFirstMCU), std::min(nEnd, nEndMCU), lines,
                         decoder.nNextLine);
        if (cursor.bLost)
            bLost = true;
        if (nEnd >= nEndMCU)
            decoder.cursor = cursor;
    });
    return !bLost;
}
} // namespace

int QMJPGWriteJFIF(JpegBytes stream, Format color, Arena &memory, OwnDecoder *&pDecoder, JpegPicture &picture)
{
    const auto noMemory = [](std::size_t nSize) {
        QM_LOG_AS(LOG_API, "QMJPGWriteJFIF", "Error!!ID=%d, MSGOut: %d, Allocate size: %d\n", 0, MSG_LOWMEMORY,
                  int(nSize));
        return MSG_LOWMEMORY;
    };
    pDecoder = memory.Make<OwnDecoder>();
    if (!pDecoder)
        return noMemory(sizeof(OwnDecoder));
    const JFIFInfo &info = pDecoder->info;
    if (const int nMessage = jpgReadJFIFInfo(stream, pDecoder->info, pDecoder->data, memory); nMessage < 0)
        return nMessage;
    picture = {info.lWidth, info.lHeight, info.lComponents == 1 ? Format::GRAY : color, info.resolution};
    Page &mcuRow = pDecoder->mcuRow;
    mcuRow = PackedView<std::uint8_t>(nullptr, info.lWidth, info.lMCUHeight, picture.format);
    mcuRow.pPixels = memory.Take<std::uint8_t>(mcuRow.Extent());
    return mcuRow ? MSG_SUCCESS : noMemory(mcuRow.Extent());
}

int QMJPGJpegDecoderStrip(OwnDecoder &decoder, const Page &lines)
{
    const int nMCUHeight = decoder.info.lMCUHeight;
    bool bSound = !decoder.data.bDamaged;
    for (int y = 0; y < lines.nHeight;) {
        const int nInRow = decoder.nNextLine % nMCUHeight, nLeft = lines.nHeight - y;
        int nLines = nLeft - nLeft % nMCUHeight;
        if (nInRow == 0 && nLines > 0) {
            bSound &= DecodeRows(decoder, lines.Region(0, y, lines.nWidth, nLines));
        } else {
            bSound &= nInRow == 0 ? DecodeRows(decoder, decoder.mcuRow) : !decoder.cursor.bLost;
            nLines = std::min(nLeft, nMCUHeight - nInRow);
            CopyPixels(decoder.mcuRow.Region(0, nInRow, lines.nWidth, nLines),
                       lines.Region(0, y, lines.nWidth, nLines));
        }
        y += nLines;
        decoder.nNextLine += nLines;
    }
    if (bSound)
        return MSG_SUCCESS;
    QM_LOG(LOG_API, "Error!!Damaged Jpeg data. MSGOut: %d\n", JPGMsg_DamagedData);
    return JPGMsg_DamagedData;
}
} // namespace jpeg
