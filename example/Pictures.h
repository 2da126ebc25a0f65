// Picture files, which the library itself knows nothing of. Failures are thrown as std::runtime_error.
#pragma once

#include <cstdint>
#include <filesystem>
#include <vector>

using Bytes = std::vector<std::uint8_t>;

struct Picture {
    int nWidth = 0, nHeight = 0;
    int nChannels = 1; // 1 gray, 3 colour
    Bytes pixels;      // rows without gaps

    int RowBytes() const { return nWidth * nChannels; }
};

Picture ReadPicture(const std::filesystem::path &path);        // JPEG, PNG, BMP, PGM or PPM, also packed with gzip
Picture SideBySide(const Picture &left, const Picture &right); // of one size
Bytes AsPng(const Picture &picture);
void WriteFile(const std::filesystem::path &path, const Bytes &content);
