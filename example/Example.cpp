// How a capture program uses the library: it loads a scan, turns it into black and white, and saves that as a Group 4
// TIFF and, to look at, as a PNG.
#include "Quillmarch.h"

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <stdexcept>
#include <string>
#include <vector>
#include <zlib.h>

namespace
{
using Bytes = std::vector<std::uint8_t>;

struct Scan {
    std::uint32_t unWidth = 0, unHeight = 0;
    std::uint32_t unChannels = 0; // 1 gray, 3 colour
    Bytes pixels;
};

// A number of a PNM header, behind blanks and comments.
std::uint32_t ReadNumber(gzFile pFile)
{
    int c = gzgetc(pFile);
    while (c == '#' || (c != -1 && std::isspace(c)))
        if (c == '#')
            while (c != '\n' && c != -1)
                c = gzgetc(pFile);
        else
            c = gzgetc(pFile);
    std::uint32_t unNumber = 0;
    for (; c >= '0' && c <= '9' && unNumber < 100000; c = gzgetc(pFile))
        unNumber = unNumber * 10 + std::uint32_t(c - '0');
    return unNumber;
}

// A binary PGM or PPM, as it is or packed with gzip.
Scan ReadScan(const std::string &path)
{
    gzFile pFile = gzopen(path.c_str(), "rb");
    if (!pFile)
        throw std::runtime_error(path + " cannot be opened");
    Scan scan;
    const int nMagic = gzgetc(pFile), nKind = gzgetc(pFile);
    scan.unChannels = nMagic == 'P' && nKind == '5' ? 1 : nMagic == 'P' && nKind == '6' ? 3 : 0;
    scan.unWidth = ReadNumber(pFile);
    scan.unHeight = ReadNumber(pFile);
    const bool bBytes = ReadNumber(pFile) == 255;
    if (scan.unChannels != 0 && bBytes)
        scan.pixels.resize(std::size_t(scan.unWidth) * scan.unHeight * scan.unChannels);
    const bool bComplete =
        !scan.pixels.empty() && gzfread(scan.pixels.data(), 1, scan.pixels.size(), pFile) == scan.pixels.size();
    gzclose(pFile);
    if (!bComplete)
        throw std::runtime_error(path + " is no complete binary PGM or PPM file with 8 bits a sample");
    return scan;
}

NIDATA Describe(const Scan &scan, std::uint16_t unDpi, std::uint8_t byCompression)
{
    NIDATA ni = {};
    ni.InImage.ScanMode = scan.unChannels == 1 ? GRAYIMAGE : COLORIMAGE;
    ni.InImage.Channels = std::uint8_t(scan.unChannels);
    ni.InImage.BitsPerPixel = std::uint8_t(scan.unChannels * 8);
    ni.InImage.Pixel = scan.unWidth;
    ni.InImage.Line = scan.unHeight;
    ni.InImage.BytesPerLine = scan.unWidth * scan.unChannels;
    ni.InImage.XRes = ni.InImage.YRes = unDpi;
    ni.OutImage.OutMode = BWIMAGE;
    ni.OutImage.BW.Mode = BWMODE_DYNAMIC;
    ni.OutImage.BW.BytesPerLine = std::uint16_t((scan.unWidth + 7) / 8);
    ni.OutImage.BW.BackgroundColor = 255;
    ni.OutImage.BW.Compression = byCompression;
    return ni;
}

// The page in black and white. A result of the library is the caller's, who gives it back with FreeMemory.
Bytes Threshold(const Scan &scan, std::uint16_t unDpi, std::uint8_t byCompression)
{
    NIDATA ni = Describe(scan, unDpi, byCompression);
    Bytes page(std::size_t(ni.OutImage.BW.BytesPerLine) * scan.unHeight);
    std::uint8_t *pResult = page.data();
    std::int32_t lStatus = 0;
    const std::int32_t lResult = lThreshold(scan.pixels.data(), &pResult, &ni, nullptr, &lStatus);
    if (lResult != 0)
        throw std::runtime_error("lThreshold gave " + std::to_string(lResult) + ", status " + std::to_string(lStatus));
    if (pResult != page.data()) {
        const NIBWOUTPUT &bw = ni.OutImage.BW;
        page.assign(pResult, pResult + (bw.G4SizeHighByte << 16 | bw.G4SizeMedianByte << 8 | bw.G4SizeLowByte));
        FreeMemory(pResult);
    }
    return page;
}

void PutNumber(Bytes &bytes, std::uint32_t unNumber)
{
    for (int nShift = 24; nShift >= 0; nShift -= 8)
        bytes.push_back(std::uint8_t(unNumber >> nShift));
}

void PutChunk(Bytes &png, const char *szType, const Bytes &content)
{
    PutNumber(png, std::uint32_t(content.size()));
    const std::size_t nChecked = png.size();
    png.insert(png.end(), szType, szType + 4);
    png.insert(png.end(), content.begin(), content.end());
    PutNumber(png, std::uint32_t(crc32(0, png.data() + nChecked, uInt(png.size() - nChecked))));
}

Bytes MakePng(const Bytes &page, std::uint32_t unWidth, std::uint32_t unHeight)
{
    const std::size_t nRow = (unWidth + 7) / 8;
    Bytes rows;
    for (std::size_t y = 0; y < unHeight; ++y) {
        rows.push_back(0); // no filter
        rows.insert(rows.end(), page.begin() + std::ptrdiff_t(y * nRow), page.begin() + std::ptrdiff_t((y + 1) * nRow));
    }
    uLongf nPacked = compressBound(rows.size());
    Bytes packed(nPacked), header, png = {0x89, 'P', 'N', 'G', '\r', '\n', 0x1A, '\n'};
    compress(packed.data(), &nPacked, rows.data(), rows.size());
    packed.resize(nPacked);
    PutNumber(header, unWidth);
    PutNumber(header, unHeight);
    header.insert(header.end(), {1, 0, 0, 0, 0}); // one bit of gray
    PutChunk(png, "IHDR", header);
    PutChunk(png, "IDAT", packed);
    PutChunk(png, "IEND", {});
    return png;
}

void Write(const std::filesystem::path &path, const Bytes &content)
{
    std::ofstream file(path, std::ios::binary);
    file.write(reinterpret_cast<const char *>(content.data()), std::streamsize(content.size()));
    if (!file.flush())
        throw std::runtime_error(path.string() + " cannot be written");
    std::printf("%s: %zu bytes\n", path.c_str(), content.size());
}
} // namespace

int main(int argc, char **argv)
{
    if (argc < 3) {
        std::fprintf(stderr, "usage: %s SCAN FOLDER [DPI]\n", argv[0]);
        return 2;
    }
    try {
        const Scan scan = ReadScan(argv[1]);
        const std::uint16_t unDpi = std::uint16_t(argc > 3 ? std::atoi(argv[3]) : 200);
        const std::filesystem::path folder = argv[2];
        std::string name = std::filesystem::path(argv[1]).filename().string();
        name = name.substr(0, name.find('.'));

        InitializeLib(nullptr);
        Write(folder / (name + ".tif"), Threshold(scan, unDpi, BWCOMPRESSION_G4TIFF));
        Write(folder / (name + ".png"),
              MakePng(Threshold(scan, unDpi, BWCOMPRESSION_NONE), scan.unWidth, scan.unHeight));
        TerminateLib();
        return 0;
    } catch (const std::exception &error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
