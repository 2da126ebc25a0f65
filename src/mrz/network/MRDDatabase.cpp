// The file is fifteen networks in a row, in the order of the groups. Numbers have 32 bits, weights are doubles, both
// little-endian.
//
//     network      "cnn", a number without use, the count of layers, the layers, a number without use for each output
//     layer        type, input rows, columns, channels and count, output rows, columns, channels and count, and then
//     convolution  channels, kernel rows, kernel columns, activation, weights, biases
//     pooling      kind, window rows, window columns
//     full         activation, weights, biases
//
// The file has no checksum. Every count is held against the bytes that are left before memory is taken for it.
#include "mrz/network/MRDDatabase.h"

#include "base/Log.h"
#include "platform/Paths.h"

#include <new>

namespace mrz
{
namespace
{
constexpr std::size_t LARGEST_FILE = 256 << 20;

struct LayerHeader {
    std::uint32_t unType;
    Shape input;
    int nInputs;
    Shape output;
    int nOutputs;
};

// Null when the file ends before.
const char *Take(std::string_view &file, std::int64_t llCount, std::size_t nSize)
{
    if (std::uint64_t(llCount) > file.size() / nSize)
        return nullptr;
    const char *pTaken = file.data();
    file.remove_prefix(llCount * nSize);
    return pTaken;
}

template <class Record> bool Read(std::string_view &file, Record &record)
{
    const char *pBytes = Take(file, 1, sizeof record);
    if (pBytes)
        std::memcpy(&record, pBytes, sizeof record);
    return pBytes != nullptr;
}

Shape NextInput(const MRDNetwork &network)
{
    return network.layers.IsEmpty() ? Shape{GRID_SIDE, GRID_SIDE, 1} : network.layers.Last().output;
}

template <class AddLayer>
int ReadWeights(std::string_view &file, int nUnits, int nTerms, MRDNetwork &network, AddLayer addLayer)
{
    const char *pValues = nUnits < 1 ? nullptr : Take(file, nUnits * (nTerms + 1LL), sizeof(double));
    const int nResult = pValues ? addLayer() : ERR_ENGINE;
    if (nResult == 0)
        MRDSetWeights(network, pValues);
    return nResult;
}

int ReadConvolution(std::string_view &file, const LayerHeader &header, MRDNetwork &network)
{
    struct {
        int nChannels, nRows, nColumns;
        std::uint32_t unActivation;
    } kernel;
    const Shape input = NextInput(network);
    if (!Read(file, kernel) || header.input != input || kernel.nRows < 1 || kernel.nRows > input.nRows ||
        kernel.nColumns < 1 || kernel.nColumns > input.nColumns)
        return ERR_ENGINE;
    return ReadWeights(file, kernel.nChannels, kernel.nRows * kernel.nColumns * input.nChannels, network, [&] {
        return MRDAddConvLayer(network, input, kernel.nChannels, kernel.nRows, kernel.nColumns, kernel.unActivation);
    });
}

int ReadPooling(std::string_view &file, MRDNetwork &network)
{
    struct {
        std::uint32_t unKind;
        int nRows, nColumns;
    } window;
    return Read(file, window) ? MRDAddPoolLayer(network, window.unKind, window.nRows, window.nColumns) : ERR_ENGINE;
}

int ReadFullLayer(std::string_view &file, const LayerHeader &header, MRDNetwork &network)
{
    std::uint32_t unActivation;
    if (!Read(file, unActivation) || header.nInputs != NextInput(network).Count())
        return ERR_ENGINE;
    return ReadWeights(file, header.nOutputs, header.nInputs, network,
                       [&] { return MRDAddFullLayer(network, header.nInputs, header.nOutputs, unActivation); });
}

int ReadLayer(std::string_view &file, MRDNetwork &network)
{
    LayerHeader header;
    if (!Read(file, header))
        return ERR_ENGINE;
    if (header.unType & MRD_LAYER_CONV)
        return ReadConvolution(file, header, network);
    if (header.unType & MRD_LAYER_POOL)
        return ReadPooling(file, network);
    return header.unType & MRD_LAYER_FULL ? ReadFullLayer(file, header, network) : 0;
}

int ReadNetwork(std::string_view &file, int nClasses, MRDNetwork &network)
{
    network = {};
    int nLayers;
    if (!file.starts_with("cnn") || !Take(file, 1, 3 + sizeof(std::uint32_t)) || !Read(file, nLayers))
        return ERR_ENGINE;
    for (int i = 0; i < nLayers; ++i)
        if (const int nResult = ReadLayer(file, network))
            return nResult;
    const bool bFitsAlphabet = !network.layers.IsEmpty() && network.layers.Last().output.Count() == nClasses;
    return bFitsAlphabet && Take(file, nClasses, sizeof(std::uint32_t)) ? 0 : ERR_ENGINE;
}
} // namespace

int MRDParseDatabase(std::string_view file, MRDNetworkTable &table)
{
    for (int nGroup = 0; nGroup < GROUPS; ++nGroup)
        for (MRDNetwork &network : table.networks[nGroup])
            if (const int nResult = ReadNetwork(file, int(ALPHABETS[nGroup].size()), network))
                return nResult;
    return 0;
}

int MRDLoadDatabase(MRDNetworkTable &table)
{
    try {
        for (const std::string &folder : {std::string("."), platform::LibraryFolder()})
            if (const auto file = platform::ReadFile(platform::JoinPath(folder, DATABASE_FILE), LARGEST_FILE))
                return MRDParseDatabase(*file, table);
    } catch (const std::bad_alloc &) {
        return ERR_LOWMEMORY;
    }
    QM_LOG_AT(LOG_API, "ODR load fail.\n");
    return ERR_ENGINE;
}

int MRDInitAllDatabase(MRDNetworkTable &table)
{
    if (MRDLoadDatabase(table) == 0) {
        QM_LOG_AT(LOG_API, "MRD IAD success.\n");
        return 0;
    }
    QM_LOG_AT(LOG_API, "MRD IAD fail.\n");
    table = {};
    return NETWORKS_NOT_LOADED;
}
} // namespace mrz
