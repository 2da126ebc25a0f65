// Black-and-white TIFF files as libtiff reads them.
#pragma once

#include <cstdarg>
#include <cstdint>
#include <cstdio>
#include <gtest/gtest.h>
#include <string>
#include <sys/mman.h>
#include <tiffio.h>
#include <unistd.h>
#include <vector>

struct DecodedPage {
    std::uint32_t unWidth = 0, unHeight = 0;
    std::vector<std::uint8_t> rows; // without padding, 1 for white
};

namespace decode_tiff
{
inline std::string messages;

__attribute__((format(printf, 2, 0))) inline void Note(const char *, const char *szFormat, std::va_list arguments)
{
    char szText[200];
    std::vsnprintf(szText, sizeof szText, szFormat, arguments);
    messages += std::string(szText) + "\n";
}
} // namespace decode_tiff

// The file must be one that libtiff has nothing to say about.
inline DecodedPage DecodeTiff(const std::vector<std::uint8_t> &file)
{
    const int nFile = memfd_create("page", 0);
    EXPECT_EQ(pwrite(nFile, file.data(), file.size(), 0), ssize_t(file.size()));
    decode_tiff::messages.clear();
    TIFFSetErrorHandler(decode_tiff::Note);
    TIFFSetWarningHandler(decode_tiff::Note);
    TIFF *pTiff = TIFFFdOpen(nFile, "page", "r"); // closing it closes the file
    EXPECT_TRUE(pTiff) << decode_tiff::messages;
    if (!pTiff)
        return {};
    DecodedPage page;
    TIFFGetField(pTiff, TIFFTAG_IMAGEWIDTH, &page.unWidth);
    TIFFGetField(pTiff, TIFFTAG_IMAGELENGTH, &page.unHeight);
    page.rows.resize(std::size_t((page.unWidth + 7) / 8) * page.unHeight);
    EXPECT_EQ(TIFFReadEncodedStrip(pTiff, 0, page.rows.data(), tmsize_t(page.rows.size())), tmsize_t(page.rows.size()));
    TIFFClose(pTiff);
    EXPECT_EQ(decode_tiff::messages, "");
    for (std::uint8_t &byPixels : page.rows)
        byPixels = std::uint8_t(~byPixels); // the file says that white is 0
    return page;
}
