// The scans of ../shared/scans, packed PBM, PGM and PPM files. They are no part of the repository: a test that uses one
// skips when it is not there.
#pragma once

#include <cstdint>
#include <cstdio>
#include <string>
#include <vector>

#ifndef SCANS_FOLDER
#define SCANS_FOLDER "../shared/scans"
#endif

struct Scan {
    int nWidth = 0, nHeight = 0;
    int nBitsPerPixel = 0; // 1, 8 or 24
    int nBytesPerLine = 0;
    std::vector<std::uint8_t> pixels; // as the library takes them: of a page in black and white, a set bit is white

    explicit operator bool() const { return !pixels.empty(); }
    const std::uint8_t *Row(int y) const { return pixels.data() + std::size_t(y) * nBytesPerLine; }
};

// szFile such as "receipt-600-bw.pbm.gz". Empty when it cannot be read.
inline Scan ReadScan(const std::string &szFile)
{
    const std::string path = std::string(SCANS_FOLDER) + "/" + szFile;
    std::FILE *pFile = std::fopen(path.c_str(), "rb");
    if (!pFile)
        return {};
    std::fclose(pFile);
    pFile = popen(("gzip -dc '" + path + "'").c_str(), "r");
    if (!pFile)
        return {};
    Scan scan;
    char cKind = 0;
    int nHighest = 0;
    bool bRead = std::fscanf(pFile, "P%c %d %d", &cKind, &scan.nWidth, &scan.nHeight) == 3 && scan.nWidth > 0 &&
                 scan.nHeight > 0 && (cKind == '4' || std::fscanf(pFile, "%d", &nHighest) == 1);
    std::fgetc(pFile); // the one space before the pixels
    if (bRead) {
        scan.nBitsPerPixel = cKind == '4' ? 1 : cKind == '5' ? 8 : 24;
        scan.nBytesPerLine = (scan.nWidth * scan.nBitsPerPixel + 7) / 8;
        scan.pixels.resize(std::size_t(scan.nBytesPerLine) * scan.nHeight);
        bRead = std::fread(scan.pixels.data(), 1, scan.pixels.size(), pFile) == scan.pixels.size();
    }
    pclose(pFile);
    if (!bRead)
        return {};
    if (cKind == '4')
        for (std::uint8_t &byPixels : scan.pixels)
            byPixels = std::uint8_t(~byPixels);
    return scan;
}
