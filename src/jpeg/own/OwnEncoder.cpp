// The own baseline encoder. The page is cut into restart intervals of 512 lines, which the threads of the team code
// each into a buffer of its own. It is simpler than libjpeg-turbo: chrominance is taken from the first pixel of each
// group without averaging, coefficients are truncated, and intervals end in zero bits.
#include "base/Log.h"
#include "base/Threads.h"
#include "jpeg/own/Colors.h"
#include "jpeg/own/Dct.h"
#include "jpeg/own/OwnCodec.h"
#include "jpeg/own/Tile.h"
#include "jpeg/stream/Headers.h"

#include <bit>
#include <cstring>

namespace jpeg
{
namespace
{
constexpr int STRIP_LINES = 512, MOST_STRIP_MCUS = 65535;

// What a tile can take at worst: a coefficient has a code of 16 bits and a value of 11, and the writer stores 8 bytes.
constexpr std::size_t TILE_ROOM = sizeof(Tile) * (LONGEST_CODE + 11) / 8 + 8;

struct BitWriter {
    std::uint8_t *pNext = nullptr; // the byte that is being filled; its free bits are 0
    std::uint64_t unBits = 0;
    unsigned unUsed = 0; // bits of that byte

    void Put(std::uint32_t unValue, unsigned unCount)
    {
        unBits = unBits << unCount | unValue;
        unUsed += unCount;
        const std::uint64_t unBytes = __builtin_bswap64(unBits << (64 - unUsed));
        std::memcpy(pNext, &unBytes, sizeof unBytes);
        pNext += unUsed / 8;
        unUsed %= 8;
    }
};

// One restart interval, and how far it has been coded.
struct ECSNode {
    int nNextMCU = 0, nEndMCU = 0;
    std::uint8_t *pData = nullptr;
    std::size_t nRoom = 0;
    BitWriter writer = {};
    int lDCPred[COLOR_COMPONENTS] = {};

    bool IsDone() const { return nNextMCU == nEndMCU; }
    JpegBytes Bytes() const { return {pData, std::size_t(writer.pNext - pData) + (writer.unUsed > 0)}; }
};

// ---- Blocks

constexpr std::array<std::uint8_t, BLOCK_SIZE> PLACE_IN_ZIGZAG = [] {
    std::array<std::uint8_t, BLOCK_SIZE> places = {};
    for (int k = 0; k < BLOCK_SIZE; ++k)
        places[ZIGZAG[k]] = std::uint8_t(k);
    return places;
}();

// Samples round 0, from every second pixel or row where the component is smaller than the picture.
Block LoadBlock(const std::uint8_t *pSamples, bool bHalfWide, bool bHalfHigh)
{
    Block block;
    for (int y = 0; y < BLOCK_SIDE; ++y) {
        const auto *pRow = reinterpret_cast<const __m128i *>(pSamples + (bHalfHigh ? 2 * y : y) * TILE_WIDTH);
        const Lanes levels = bHalfWide ? Lanes(_mm_loadu_si128(pRow)) & 0xFF
                                       : Lanes(_mm_unpacklo_epi8(_mm_loadl_epi64(pRow), _mm_setzero_si128()));
        block.aRows[y] = levels - 128;
    }
    return block;
}

// Bit k tells whether the AC coefficient k of the zigzag order is not 0.
std::uint64_t NonZeroCoefficients(const Block &block)
{
    std::uint64_t unZeros = 1, unInZigzag = 0;
    for (int y = 0; y < BLOCK_SIDE; y += 2) {
        const __m128i twoRows = _mm_packs_epi16(__m128i(block.aRows[y]), __m128i(block.aRows[y + 1]));
        unZeros |= std::uint64_t(_mm_movemask_epi8(_mm_cmpeq_epi8(twoRows, _mm_setzero_si128()))) << BLOCK_SIDE * y;
    }
    for (std::uint64_t unLeft = ~unZeros; unLeft != 0; unLeft &= unLeft - 1)
        unInZigzag |= std::uint64_t(1) << PLACE_IN_ZIGZAG[std::countr_zero(unLeft)];
    return unInZigzag;
}

// The code for the zeros in front of a value and for its size, then its bits. A value of 0 has none.
inline void PutValue(BitWriter &writer, const JFIFHuffTb &table, int nZeros, int nValue)
{
    const unsigned unSize = unsigned(std::bit_width(unsigned(std::abs(nValue))));
    const unsigned unSymbol = unsigned(nZeros) << 4 | unSize;
    const unsigned unBits = unsigned(nValue - (nValue < 0)) & ((1u << unSize) - 1);
    writer.Put(unsigned(table.wCode[unSymbol]) << unSize | unBits, table.byCodeLen[unSymbol] + unSize);
}

inline void jpgEncodeACHuff(BitWriter &writer, const JFIFHuffTb &table, Block &block)
{
    constexpr int LARGEST = 1023; // that the tables have a code for
    int kLast = 0;
    for (std::uint64_t unLeft = NonZeroCoefficients(block); unLeft != 0; unLeft &= unLeft - 1) {
        const int k = std::countr_zero(unLeft);
        int nZeros = k - kLast - 1;
        for (; nZeros >= 16; nZeros -= 16)
            PutValue(writer, table, 15, 0);
        PutValue(writer, table, nZeros, std::clamp<int>(block[ZIGZAG[k]], -LARGEST, LARGEST));
        kLast = k;
    }
    if (kLast < BLOCK_SIZE - 1)
        PutValue(writer, table, 0, 0); // end of block
}

// ---- Tiles

// Where an MCU reaches beyond the page, the last pixel and the last line are repeated.
void LoadTile(const JFIFInfo &info, const ConstPage &page, const TilePlace &place, Tile &tile)
{
    auto &planes = tile.abyPlanes;
    for (int y = 0; y < info.lMCUHeight; ++y) {
        SplitRow(page.Row(place.y + std::min(y, place.nHeight - 1)) + place.x * page.PixelBytes(), page.format,
                 info.lAdobeRGB, {planes[0][y], planes[1][y], planes[2][y]}, place.nWidth);
        for (int c = 0; c < info.lComponents; ++c)
            std::fill(planes[c][y] + place.nWidth, planes[c][y] + place.nMCUs * info.lMCUWidth,
                      planes[c][y][place.nWidth - 1]);
    }
}

void jpgEncodeBlocks(const JFIFInfo &info, const Tile &tile, int nMCUs, ECSNode &node)
{
    BitWriter writer = node.writer; // a copy that the bytes written cannot alias stays in registers
    for (int nMCU = 0; nMCU < nMCUs; ++nMCU)
        ForBlocksOfMCU(info, nMCU, [&](int c, int x, int y) {
            const JFIFComponent &component = info.aComponents[c];
            Block block = LoadBlock(&tile.abyPlanes[c][y][x], IsHalfWide(info, c), IsHalfHigh(info, c));
            jpgFDCTQuant(block, info.aQuantTb[component.byQuantTbId]);
            PutValue(writer, info.aDCHuffTb[component.byDCTbId], 0, block[0] - node.lDCPred[c]);
            node.lDCPred[c] = block[0];
            jpgEncodeACHuff(writer, info.aACHuffTb[component.byACTbId], block);
        });
    node.writer = writer;
}

// ---- Restart intervals

// Until the interval is done or its buffer may not hold another tile.
void EncodeWhileRoom(const JFIFInfo &info, const ConstPage &page, ECSNode &shared)
{
    ECSNode node = shared; // its neighbours in the cache line belong to other threads
    Tile tile;
    while (!node.IsDone() && node.Bytes().size() + TILE_ROOM <= node.nRoom) {
        const TilePlace place = PlaceTile(info, node.nNextMCU, node.nEndMCU);
        LoadTile(info, page, place, tile);
        jpgEncodeBlocks(info, tile, place.nMCUs, node);
        node.nNextMCU += place.nMCUs;
    }
    shared = node;
}

// At first half a byte for each pixel, which is enough for most pages; then twice as much each time.
bool Enlarge(const JFIFInfo &info, ECSNode &node, Arena &memory)
{
    const std::size_t nPixels = std::size_t(node.nEndMCU - node.nNextMCU) * info.lMCUWidth * info.lMCUHeight;
    node.nRoom = node.pData ? 2 * node.nRoom : nPixels / 2 + TILE_ROOM;
    auto *pLarger = memory.Take<std::uint8_t>(node.nRoom);
    if (!pLarger)
        return false;
    std::ranges::copy(node.Bytes(), pLarger);
    node.writer.pNext = pLarger + (node.writer.pNext - node.pData);
    node.pData = pLarger;
    return true;
}

// The threads cannot take memory, so they come back for more when they run out.
bool EncodeIntervals(const JFIFInfo &info, const ConstPage &page, std::span<ECSNode> nodes, Arena &memory)
{
    for (int i = 0; i < std::ssize(nodes); ++i)
        nodes[i] = {i * info.MCUsPerStrip(), std::min((i + 1) * info.MCUsPerStrip(), info.MCUCount())};
    while (!std::ranges::all_of(nodes, &ECSNode::IsDone)) {
        for (ECSNode &node : nodes)
            if (!node.IsDone() && !Enlarge(info, node, memory))
                return false;
        ForRows(int(nodes.size()), [&](int i) { EncodeWhileRoom(info, page, nodes[i]); });
    }
    return true;
}

void SetUp(const ConstPage &page, const OwnSettings &settings, JFIFInfo &info)
{
    DescribeBaseline(info, page.nWidth, page.nHeight, page.IsColor(), settings.sampling);
    info.resolution = settings.resolution;
    info.lAdobeRGB = settings.bAdobeRGB && page.IsColor();
    for (int nSlot = 0; nSlot < (page.IsColor() ? 2 : 1); ++nSlot) {
        jpgInitBaselineDCTQuantTb(info.aQuantTb[nSlot], nSlot, settings.nQuality);
        jpgBuildQuantTb(info.aQuantTb[nSlot], SHIFT_ENCODING);
    }
    if (settings.bCompact || page.nHeight <= STRIP_LINES)
        return;
    info.lStripMCUCount = STRIP_LINES / info.lMCUHeight * info.MCUsAcross();
    while (info.lStripMCUCount > MOST_STRIP_MCUS)
        info.lStripMCUCount /= 2; // still whole rows: even the widest page has room for four
}
} // namespace

int QMJPGJpegEncoder(const ConstPage &page, const OwnSettings &settings, JpegStream &stream)
{
    if (page.nWidth > JPEG_MAX_SIDE || page.nHeight > JPEG_MAX_SIDE)
        return MSG_NOTSUPPORT;
    JFIFInfo info;
    SetUp(page, settings, info);
    const auto nStrips = std::size_t(info.StripCount());
    Arena memory;
    auto *pNodes = memory.Take<ECSNode>(nStrips);
    auto *pIntervals = memory.Take<JpegBytes>(nStrips);
    if (!pNodes || !pIntervals || !EncodeIntervals(info, page, {pNodes, nStrips}, memory)) {
        QM_LOG(LOG_API, "Error!!ID=%d, MSGOut: %d, Allocate ECS\n", 0, MSG_LOWMEMORY);
        return MSG_LOWMEMORY;
    }
    std::transform(pNodes, pNodes + nStrips, pIntervals, [](const ECSNode &node) { return node.Bytes(); });
    return jpgWriteJFIFInfo(info, {pIntervals, nStrips}, stream);
}
} // namespace jpeg
