/*
 * Reads picture files into gray or RGB rows without gaps and turns such rows back into PNG.
 * ReadPicture unpacks the whole file into memory with zlib before stb decodes it, and AsPng
 * likewise encodes into memory, so that WriteFile only has to store finished bytes.
 */
#include "Pictures.h"

#include <cstdio>
#include <fstream>
#include <stb/stb_image.h>
#include <stb/stb_image_write.h>
#include <stdexcept>
#include <zlib.h>

namespace
{
Bytes ReadUnpacked(const std::filesystem::path &path)
{
    const gzFile file = gzopen(path.c_str(), "rb"); // what is not packed comes as it is
    if (!file)
        throw std::runtime_error(path.string() + " cannot be opened");
    // Grows piece by piece, as the unpacked size is not known beforehand.
    Bytes content, part(1 << 16);
    for (int nRead; (nRead = gzread(file, part.data(), unsigned(part.size()))) > 0;)
        content.insert(content.end(), part.begin(), part.begin() + nRead);
    gzclose(file);
    return content;
}
} // namespace

Picture ReadPicture(const std::filesystem::path &path)
{
    const Bytes content = ReadUnpacked(path);
    Picture picture;
    int nInFile = 0;
    stbi_info_from_memory(content.data(), int(content.size()), &picture.nWidth, &picture.nHeight, &nInFile);
    // Gray with alpha (2) becomes 1 and RGB with alpha (4) becomes 3. The loader converts to this
    // count, so RowBytes matches what it returns. If the header cannot be read, the count stays 0
    // and the load below reports the failure.
    picture.nChannels = nInFile < 3 ? 1 : 3;
    stbi_uc *pPixels = stbi_load_from_memory(content.data(), int(content.size()), &picture.nWidth, &picture.nHeight,
                                             &nInFile, picture.nChannels);
    if (!pPixels)
        throw std::runtime_error(path.string() + " cannot be read: " + stbi_failure_reason());
    picture.pixels.assign(pPixels, pPixels + std::size_t(picture.RowBytes()) * picture.nHeight);
    stbi_image_free(pPixels);
    return picture;
}

Picture SideBySide(const Picture &left, const Picture &right)
{
    Picture both{2 * left.nWidth, left.nHeight, left.nChannels, {}};
    for (std::ptrdiff_t y = 0; y < left.nHeight; ++y)
        for (const Picture *pHalf : {&left, &right}) {
            // The left picture's row length serves for both, so size and channels have to be the
            // same. For gray pictures 100 wide, row 2 starts at byte 200 in each and fills 200
            // bytes of the result.
            const auto row = pHalf->pixels.begin() + y * left.RowBytes();
            both.pixels.insert(both.pixels.end(), row, row + left.RowBytes());
        }
    return both;
}

Bytes AsPng(const Picture &picture)
{
    Bytes png;
    // stb takes a plain function pointer, so the lambda captures nothing and gets the vector
    // through the context pointer.
    const auto append = [](void *pPng, void *pPart, int nSize) {
        Bytes &bytes = *static_cast<Bytes *>(pPng);
        bytes.insert(bytes.end(), static_cast<std::uint8_t *>(pPart), static_cast<std::uint8_t *>(pPart) + nSize);
    };
    // The final 0, the stride, stands for rows without gaps.
    if (!stbi_write_png_to_func(append, &png, picture.nWidth, picture.nHeight, picture.nChannels, picture.pixels.data(),
                                0))
        throw std::runtime_error("no memory for a PNG file");
    return png;
}

void WriteFile(const std::filesystem::path &path, const Bytes &content)
{
    std::ofstream file(path, std::ios::binary);
    file.write(reinterpret_cast<const char *>(content.data()), std::streamsize(content.size()));
    // Flushing brings out errors still hidden by the buffer, such as a full disk, before success
    // is printed. A file that did not open fails here too.
    if (!file.flush())
        throw std::runtime_error(path.string() + " cannot be written");
    std::printf("%s: %zu bytes\n", path.c_str(), content.size());
}
