/*
 * Codes a black-and-white page as Group 4 and hands the result back in place of the caller's page.
 * SaveBWToG4Tiff checks the request, encodes, reports the size, releases the old block and only
 * then allocates the new one, which it fills with the bare stream or, through WriteTiff and
 * SaveG4Tiff, with header and stream. The page's rows may lie in the released block, so whatever
 * reads them has to come before the release. With DEBUG_IMAGES set in DebugLevel, page, stream and
 * TIFF file are also saved on the way.
 */
#include "bilevel/G4Tiff.h"

#include "base/Buffer.h"
#include "base/DebugImage.h"
#include "base/Log.h"
#include "base/Tiff.h"
#include "bilevel/G4Encoder.h"
#include "platform/Paths.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string>

namespace
{
constexpr char INDENT[] = "      "; // in front of the log lines; those that go on align with their text
constexpr std::uint32_t LOG_ENTRY = 3, LOG_VALUES = 6, LOG_CODING = 9;

struct Resolution {
    std::uint32_t unX, unY;
};

void LogPage(const BWPage &page, Resolution resolution)
{
    // Byte 128 is read only when the page has more than 128 bytes; otherwise 0 is logged. This
    // runs before the page is checked, so it must cope with an empty one.
    const bool bLong = std::uint64_t(page.unBytesPerLine) * page.unHeight > 128;
    WriteDebugLog(LOG_ENTRY, "", INDENT, "->[%s:%d] %s in\n", __FILE_NAME__, __LINE__, "SaveBWToG4Tiff");
    WriteDebugLog(LOG_VALUES, "", INDENT,
                  "[%s:%d] SrcBWRawData[128]=%d\n%26sw=%ld\n%26sh=%ld\n%22s    Xresolution=%d\n%26smode=%d,"
                  "BytesPerLine=%d\n",
                  __FILE_NAME__, __LINE__, bLong ? page.pRows[128] : 0, "", long(page.unWidth), "", long(page.unHeight),
                  "", int(resolution.unX), "", 1, int(page.unBytesPerLine));
}

// A byte for every pixel of the page, by1 or by0 as its bit says. pBits may be the page's rows or others.
void SaveBitsAsGray(const BWPage &page, const std::uint8_t *pBits, std::uint64_t unBitsPerRow, std::uint8_t by1,
                    std::uint8_t by0, Resolution resolution, const char *szName)
{
    const Buffer<std::uint8_t> gray = MakeRows<std::uint8_t>(page.unHeight, page.unWidth);
    // Without memory this image is skipped, and the encoding goes on.
    if (!gray)
        return;
    std::uint8_t *pGray = gray.get();
    // Bits are numbered through from the first row, so a row may start inside a byte, as it can
    // for the stream: with 10 bits per row, row 1 starts at n = 10, which is byte 1 and bit 7 - 2
    // = 5.
    for (std::uint32_t y = 0; y < page.unHeight; ++y)
        for (std::uint64_t n = y * unBitsPerRow; n < y * unBitsPerRow + page.unWidth; ++n)
            *pGray++ = GetBitValue(pBits[n / 8], 7 - n % 8) ? by1 : by0;
    SaveDebugImage(0, gray.get(), std::int32_t(page.unWidth), std::int32_t(page.unHeight), std::int32_t(page.unWidth),
                   GRAYIMAGE, resolution.unX, resolution.unY, szName);
}

void SavePageImages(const BWPage &page, Resolution resolution)
{
    const std::uint64_t unBitsPerRow = std::uint64_t(page.unBytesPerLine) * 8;
    SaveBitsAsGray(page, page.pRows, unBitsPerRow, 255, 0, resolution, "BP_BinaryImg.tif");
    SaveBitsAsGray(page, page.pRows, unBitsPerRow, 0, 1, resolution, "BP_BinaryImg2.tif");
}

// The code bits laid out as if they were the pixels of the page.
void SaveStreamImages(const BWPage &page, const G4Stream &stream, Resolution resolution)
{
    // The images read up to PackedSize() bytes however short the stream is, and those behind it
    // are undefined until they are zeroed. The stream itself is not changed.
    if (stream.Size() < page.PackedSize())
        std::memset(stream.bytes.get() + stream.Size(), 0, page.PackedSize() - stream.Size());
    SaveBitsAsGray(page, stream.bytes.get(), page.unWidth, 1, 0, resolution, "BP_pGrayG4.tif");
    SaveDebugImage(0, stream.bytes.get(), std::int32_t(page.unWidth), std::int32_t(page.unHeight),
                   std::int32_t((std::uint64_t(page.unWidth) + 7) / 8), BWIMAGE, resolution.unX, resolution.unY,
                   "BP_pBWG4.tif");
}

void ReportSize(NIBWOUTPUT &bw, std::uint64_t unSize)
{
    // What three bytes cannot hold is reported as their largest value, "this or more": the low bytes of the size alone
    // would have the caller cut the page short.
    const auto unReported = std::uint32_t(std::min<std::uint64_t>(unSize, 0xFFFFFF));
    // A size of 0x012345 gives 0x01, 0x23 and 0x45; 0x1000000 or more gives 0xFF three times.
    bw.G4SizeHighByte = std::uint8_t(unReported >> 16);
    bw.G4SizeMedianByte = std::uint8_t(unReported >> 8);
    bw.G4SizeLowByte = std::uint8_t(unReported);
}

// The size with the header is logged for a raw stream too, where unSize is that of the stream
// alone.
void LogResult(const NIBWOUTPUT &bw, const G4Stream &stream, std::uint64_t unSize)
{
    WriteDebugLog(LOG_VALUES, "", INDENT,
                  "[%s:%d] G4Size=%d\n\tpNi->OutImage.BW.G4SizeHighByte=%d\n\tpNi->OutImage.BW.G4SizeMedianByte=%d\n"
                  "\tpNi->OutImage.BW.G4SizeLowByte=%d\n\tG4SizeWitheHeader=%d\n",
                  __FILE_NAME__, __LINE__, int(unSize), bw.G4SizeHighByte, bw.G4SizeMedianByte, bw.G4SizeLowByte,
                  int(stream.Size() + sizeof(TiffHeader)));
    // No place in a row is under work any more.
    WriteDebugLog(LOG_CODING, "", INDENT, "[%s:%d] a1=%d,a2=%d,b1=%d,b2=%d,g4Code=%d\n", __FILE_NAME__, __LINE__, -1,
                  -1, -1, -1, int(stream.unBits));
}

void WriteTiff(const BWPage &page, const G4Stream &stream, Resolution resolution, std::uint8_t *pOutput)
{
    // Without debugging the path passed on is null, and SaveG4Tiff fills pOutput alone.
    const bool bSaveFile = DebugLevel & DEBUG_IMAGES;
    const std::string path = bSaveFile ? platform::JoinPath(DebugPath(), "Image_G4test.tif") : "";
    SaveG4Tiff(stream.bytes.get(), std::int32_t(page.unWidth), std::int32_t(page.unHeight),
               std::int32_t(page.unBytesPerLine), 1, 1, resolution.unX, resolution.unY,
               bSaveFile ? path.c_str() : nullptr, pOutput, stream.Size());
}
} // namespace

std::int32_t SaveBWToG4Tiff(const std::uint8_t *pPage, const std::uint32_t *punWidth, const std::uint32_t *punHeight,
                            std::uint32_t unBytesPerLine, std::uint32_t unXRes, std::uint32_t unYRes, NIDATA *pNi,
                            std::uint8_t **ppPage)
{
    // As in the TIFF header, a row has no more pixels than its bytes hold.
    const auto unWidth = std::uint32_t(std::min<std::uint64_t>(*punWidth, std::uint64_t(unBytesPerLine) * 8));
    const BWPage page{pPage, unWidth, *punHeight, unBytesPerLine};
    const Resolution resolution{unXRes, unYRes};
    LogPage(page, resolution);

    NIBWOUTPUT &bw = pNi->OutImage.BW;
    const bool bTiff = bw.Compression == BWCOMPRESSION_G4TIFF;
    if (!bTiff && bw.Compression != BWCOMPRESSION_G4RAW)
        return ERR_NOTSUPPORT;
    // A line of 0 bytes has cut the width to 0 above, so it ends here too.
    if (page.unWidth == 0 || page.unHeight == 0)
        return ERR_BADVALUE;

    if (DebugLevel & DEBUG_IMAGES)
        SavePageImages(page, resolution);
    const G4Stream stream = EncodeG4(page);
    if (!stream.bytes)
        return ERR_LOWMEMORY;
    if (DebugLevel & DEBUG_IMAGES)
        SaveStreamImages(page, stream, resolution);

    const std::uint64_t unSize = std::uint64_t(stream.Size()) + (bTiff ? sizeof(TiffHeader) : 0);
    ReportSize(bw, unSize);
    // Releasing first keeps the old page and the result from taking up memory at the same time,
    // and the null keeps a dangling pointer from the caller if the allocation fails. From here on,
    // page serves for its sizes alone.
    ReleaseCallersPage(*ppPage);
    *ppPage = nullptr;
    Buffer<std::uint8_t> output = MakeBuffer<std::uint8_t>(unSize);
    if (!output)
        return ERR_LOWMEMORY;
    if (bTiff)
        WriteTiff(page, stream, resolution, output.get());
    else
        std::memcpy(output.get(), stream.bytes.get(), stream.Size());
    *ppPage = output.release();
    LogResult(bw, stream, unSize);
    return 0;
}

std::int32_t SaveG4Tiff(const std::uint8_t *pStream, std::int32_t nWidth, std::int32_t nHeight,
                        std::int32_t nBytesPerLine, std::int16_t nBits, std::uint16_t unSamples, std::uint32_t unXRes,
                        std::uint32_t unYRes, const char *szPath, std::uint8_t *pOutput, std::uint32_t unSize)
{
    if (!pStream || nWidth < 1 || nHeight < 1 || nBytesPerLine < 1)
        return ERR_BADVALUE;
    if ((unSamples != 1 && unSamples != 3) || (nBits != 1 && nBits != 8 && nBits != 24))
        return ERR_NOTSUPPORT;
    // White is 0 here although the page has 1 for white, because Group 4 decoding gives white runs
    // as 0.
    const TiffHeader header = MakeTiffHeader(TiffWidth(nWidth, nBytesPerLine, nBits), nHeight, nBits, unSamples, unXRes,
                                             unYRes, TIFF_GROUP4, TIFF_WHITE_IS_ZERO, unSize);
    // pOutput needs room for sizeof header + unSize bytes and must not overlap pStream.
    std::memcpy(pOutput, &header, sizeof header);
    std::memcpy(pOutput + sizeof header, pStream, unSize);
    if (!szPath)
        return 0;
    // The result in memory is complete by now, so a file that cannot be opened costs only a log
    // line.
    if (std::FILE *pFile = platform::OpenFile(szPath, "wb")) {
        std::fwrite(pOutput, 1, sizeof header + std::size_t(unSize), pFile);
        std::fclose(pFile);
    } else {
        QM_LOG_AT(LOG_PLAIN, "Save tiff file \"%s\" failed.\n", szPath);
    }
    return 0;
}
