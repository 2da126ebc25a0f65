/*
 * Turns a page into a Group 4 stream and hands it over in a new block, alone or behind a TIFF
 * header, in exchange for the block the caller held. The old block may be the page itself, so
 * coding goes to a separate buffer, and the exchange comes only after the last step that can fail.
 * The record then receives the size. With DEBUG_IMAGES set, pictures of the page and of the code
 * bits are saved on the way, while the page's pixels still exist.
 */
#include "bilevel/g4/G4Tiff.h"

#include "base/Log.h"
#include "bilevel/g4/G4Encoder.h"
#include "image/DebugImage.h"
#include "image/Destination.h"
#include "image/Record.h"
#include "image/Tiff.h"
#include "platform/Paths.h"

#include <algorithm>
#include <cstring>
#include <string>

namespace
{
constexpr char INDENT[] = "      "; // in front of the log lines; those that go on align with their text
constexpr LogForm ENTRY_LINE = {3, "SaveBWToG4Tiff", LogHead::FUNCTION, "      ->"};
constexpr LogForm VALUES_LINE = {6, nullptr, LogHead::PLACE, INDENT},
                  CODING_LINE = {9, nullptr, LogHead::PLACE, INDENT};

void LogPage(const ConstPage &page, Resolution resolution)
{
    // Index 128 needs at least 129 bytes. This runs before the page is checked, so a short or
    // empty one must be logged without reading it.
    const bool bLong = page.Extent() > 128;
    QM_LOG(ENTRY_LINE, "in\n");
    QM_LOG(VALUES_LINE,
           "SrcBWRawData[128]=%d\n%26sw=%ld\n%26sh=%ld\n%22s    Xresolution=%d\n%26smode=%d,"
           "BytesPerLine=%d\n",
           bLong ? page.pPixels[128] : 0, "", long(page.nWidth), "", long(page.nHeight), "", resolution.nX, "", 1,
           page.nBytesPerLine);
}

// A byte for every pixel of the page, by1 or by0 as its bit says. pBits may be the page's rows or others.
void SaveBitsAsGray(const ConstPage &page, const std::uint8_t *pBits, std::uint64_t unBitsPerRow, std::uint8_t by1,
                    std::uint8_t by0, Resolution resolution, const char *szName)
{
    const PageBuffer gray = MakePage(page.nWidth, page.nHeight);
    // Without memory only the debug picture is left out; the coding goes on.
    if (!gray)
        return;
    for (int y = 0; y < page.nHeight; ++y)
        for (int x = 0; x < page.nWidth; ++x) {
            // Counted in 64 bits, highest bit of a byte first. With lines of 4 bytes, pixel 3 of
            // row 1 is n = 32 + 3 = 35: byte 4, bit 4.
            const std::uint64_t n = y * unBitsPerRow + x;
            gray.Row(y)[x] = GetBitValue(pBits[n / 8], 7 - n % 8) ? by1 : by0;
        }
    SaveDebugImage(0, gray, resolution, szName);
}

void SavePageImages(const ConstPage &page, Resolution resolution)
{
    // Whole lines with their padding, unlike the stream, whose bits are read on from row to row
    // without a gap.
    const std::uint64_t unBitsPerRow = std::uint64_t(page.nBytesPerLine) * 8;
    SaveBitsAsGray(page, page.pPixels, unBitsPerRow, 255, 0, resolution, "BP_BinaryImg.tif");
    SaveBitsAsGray(page, page.pPixels, unBitsPerRow, 0, 1, resolution, "BP_BinaryImg2.tif");
}

// The code bits laid out as if they were the pixels of the page.
void SaveStreamImages(const ConstPage &page, const G4Stream &stream, Resolution resolution)
{
    const Page bits = PackedView(stream.bytes.get(), page.nWidth, page.nHeight, Format::BW);
    // The bytes behind the stream are undefined, so they are cleared before they are shown as
    // pixels. Of a stream longer than the packed page, only the beginning is shown.
    if (stream.Size() < bits.Extent())
        std::memset(bits.pPixels + stream.Size(), 0, bits.Extent() - stream.Size());
    SaveBitsAsGray(page, bits.pPixels, std::uint64_t(page.nWidth), 1, 0, resolution, "BP_pGrayG4.tif");
    SaveDebugImage(0, bits, resolution, "BP_pBWG4.tif");
}

void ReportSize(NIBWOUTPUT &bw, std::uint64_t unSize)
{
    // What three bytes cannot hold is reported as their largest value, "this or more": the low bytes of the size alone
    // would have the caller cut the page short.
    const auto unReported = std::uint32_t(std::min<std::uint64_t>(unSize, 0xFFFFFF));
    // A size of 70000 is 0x011170 and gives the bytes 1, 17 and 112.
    bw.G4SizeHighByte = std::uint8_t(unReported >> 16);
    bw.G4SizeMedianByte = std::uint8_t(unReported >> 8);
    bw.G4SizeLowByte = std::uint8_t(unReported);
}

void LogResult(const NIBWOUTPUT &bw, const G4Stream &stream, std::uint64_t unSize)
{
    // The last value counts the header even for a raw stream, so there it exceeds G4Size by the
    // header's length.
    QM_LOG(VALUES_LINE,
           "G4Size=%d\n\tpNi->OutImage.BW.G4SizeHighByte=%d\n\tpNi->OutImage.BW.G4SizeMedianByte=%d\n"
           "\tpNi->OutImage.BW.G4SizeLowByte=%d\n\tG4SizeWitheHeader=%d\n",
           int(unSize), bw.G4SizeHighByte, bw.G4SizeMedianByte, bw.G4SizeLowByte,
           int(stream.Size() + sizeof(TiffHeader)));
    // a1 to b2 are the changing elements of T.6. Once the page is coded they are always logged as -1.
    QM_LOG(CODING_LINE, "a1=%d,a2=%d,b1=%d,b2=%d,g4Code=%d\n", -1, -1, -1, -1, int(stream.unBits));
}

void WriteTiff(const ConstPage &page, const G4Stream &stream, Resolution resolution, std::uint8_t *pOutput)
{
    const bool bSaveFile = DebugLevel & DEBUG_IMAGES;
    // The string has to outlive the call below, which gets a pointer into it.
    const std::string path = bSaveFile ? DebugFile("Image_G4test.tif") : "";
    SaveG4Tiff(stream.bytes.get(), stream.Size(), page, resolution, bSaveFile ? path.c_str() : nullptr, pOutput);
}
} // namespace

std::int32_t SaveBWToG4Tiff(const ConstPage &given, NIDATA &ni, std::uint8_t **ppPage)
{
    const ConstPage page = WithinLines(given);
    const Resolution resolution = ResolutionOf(ni);
    LogPage(page, resolution);
    if (!AsksForG4(ni))
        return ERR_NOTSUPPORT;
    if (page.IsEmpty())
        return ERR_BADVALUE;

    if (DebugLevel & DEBUG_IMAGES)
        SavePageImages(page, resolution);
    const G4Stream stream = EncodeG4(page);
    if (!stream.bytes)
        return ERR_LOWMEMORY;
    if (DebugLevel & DEBUG_IMAGES)
        SaveStreamImages(page, stream, resolution);

    NIBWOUTPUT &bw = ni.OutImage.BW;
    const bool bTiff = bw.Compression == BWCOMPRESSION_G4TIFF;
    const std::uint64_t unSize = std::uint64_t(stream.Size()) + (bTiff ? sizeof(TiffHeader) : 0);
    // Exactly the size of the result, whereas the stream's buffer has room for the worst case.
    // Failing here still leaves *ppPage and the record unchanged.
    Buffer<std::uint8_t> output = MakeBuffer<std::uint8_t>(unSize);
    if (!output)
        return ERR_LOWMEMORY;
    if (bTiff)
        WriteTiff(page, stream, resolution, output.get());
    else
        std::memcpy(output.get(), stream.bytes.get(), stream.Size());
    // From here on the pixels of the page may be gone, so the steps below use only the stream and
    // the record.
    ReplaceDestination(ppPage, std::move(output));
    ReportSize(bw, unSize);
    LogResult(bw, stream, unSize);
    return 0;
}

std::int32_t SaveResultAsG4(NIDATA &ni, std::uint8_t **pDes)
{
    const NIOUTIMAGE &out = ni.OutImage;
    // The same block is source and destination, which works because SaveBWToG4Tiff gives it back
    // only after coding.
    return SaveBWToG4Tiff({*pDes, int(out.ImageWidth), int(out.ImageHeight), out.BW.BytesPerLine, Format::BW}, ni,
                          pDes);
}

std::int32_t SaveG4Tiff(const std::uint8_t *pStream, std::uint32_t unSize, const ConstPage &page, Resolution resolution,
                        const char *szPath, std::uint8_t *pOutput)
{
    // A missing stream is refused before the page is looked at; any result but 0 ends the call
    // with pOutput untouched.
    if (const std::int32_t lResult = pStream ? CheckTiffPage(page) : ERR_BADVALUE)
        return lResult;
    // The page has 1 for white, but EncodeG4 codes inverted pixels, so a reader that decodes black
    // as 1 needs white declared as zero.
    const TiffHeader header = MakeTiffHeader(WithinLines(page), resolution, TIFF_GROUP4, TIFF_WHITE_IS_ZERO, unSize);
    std::memcpy(pOutput, &header, sizeof header);
    // pOutput must have room for the header and unSize bytes; nothing here checks it.
    std::memcpy(pOutput + sizeof header, pStream, unSize);
    // A file that cannot be written is only logged: pOutput is complete by then, and the result
    // stays 0.
    if (szPath && !platform::WriteFile(szPath, {reinterpret_cast<const char *>(pOutput), sizeof header + unSize}))
        QM_LOG_AT(LOG_PLAIN, "Save tiff file \"%s\" failed.\n", szPath);
    return 0;
}
