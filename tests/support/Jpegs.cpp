/*
 * Draws a JPEG test picture, sends pages and streams through outside programs by way of files and
 * the shell, and measures how far two pictures differ. Pages reach cjpeg as binary PNM text and
 * pixels; what djpeg writes goes through the same stb_image reader that also takes JPEG directly.
 * A failure travels as an empty string, then as an empty page, and ends in MeanDifference as 255.
 */
#include "support/Jpegs.h"

#include "support/Files.h"

#include <cstdlib>
#include <stb/stb_image.h>

namespace
{
// Empty when the program fails or warns.
std::string Filter(const std::string &command, const std::string &input)
{
    const TestFolder folder;
    WriteFile(folder.File("in"), input);
    // The quotes keep a folder name with spaces together in the shell.
    const std::string line = command + " <'" + folder.File("in") + "' >'" + folder.File("out") + "'";
    return std::system(line.c_str()) == 0 ? ReadFile(folder.File("out")) : "";
}

DrawnPage ReadByStb(const std::string &file)
{
    int nWidth = 0, nHeight = 0, nChannels = 0;
    // The last 0 keeps the channels of the file, so that a gray picture stays gray.
    stbi_uc *pPixels = stbi_load_from_memory(BytesOf(file).data(), int(file.size()), &nWidth, &nHeight, &nChannels, 0);
    if (!pPixels)
        return {};
    // The page copies the pixels, so the buffer can be freed before it is returned.
    const DrawnPage page(PackedView(pPixels, nWidth, nHeight, nChannels == 1 ? Format::GRAY : Format::RGB));
    stbi_image_free(pPixels);
    return page;
}
} // namespace

DrawnPage JpegSample(int nWidth, int nHeight, Format format)
{
    // Converted last, so that all formats show the same picture; AddNoise would do nothing in
    // black and white.
    return DrawnPage(nWidth, nHeight, Format::RGB, {235, 225, 200}, 200)
        .Fill(nWidth / 2, nHeight / 3, nWidth, nHeight / 2, {90, 140, 210})
        .Print(4, 4, nWidth / 2, nHeight - 8)
        .AddNoise(3)
        .As(format);
}

std::string Cjpeg(const DrawnPage &page, const std::string &options)
{
    const bool bColor = page.View().IsColor();
    // PNM rows have no gaps, which As provides.
    const DrawnPage packed = page.As(bColor ? Format::RGB : Format::GRAY);
    const std::string size = std::to_string(page.Width()) + " " + std::to_string(page.Height());
    return Filter("cjpeg " + options, (bColor ? "P6 " : "P5 ") + size + " 255\n" + StringOf(packed.pixels));
}

DrawnPage Djpeg(const std::string &stream, const std::string &options)
{
    return ReadByStb(Filter("djpeg " + options, stream));
}

DrawnPage StbJpeg(const std::string &stream)
{
    return ReadByStb(stream);
}

std::string JpegSegment(int nMarker, const std::string &data)
{
    // The length counts its own two bytes: 10 bytes of data give 00 0C. Data may have up to 65533
    // bytes.
    const std::size_t nLength = data.size() + 2;
    return std::string{'\xFF', char(nMarker), char(nLength >> 8), char(nLength)} + data;
}

std::string WithSegment(const std::string &stream, int nMarker, const std::string &data)
{
    return std::string(stream).insert(2, JpegSegment(nMarker, data));
}

std::size_t PlaceOfMarker(const std::string &stream, int nMarker)
{
    return stream.find({'\xFF', char(nMarker)});
}

double MeanDifference(const DrawnPage &first, const DrawnPage &second)
{
    if (!first || first.Width() != second.Width() || first.Height() != second.Height())
        return 255;
    double dSum = 0;
    for (int y = 0; y < first.Height(); ++y)
        for (int x = 0; x < first.Width(); ++x) {
            const Colour a = first.At(x, y), b = second.At(x, y);
            dSum += std::abs(a.byRed - b.byRed) + std::abs(a.byGreen - b.byGreen) + std::abs(a.byBlue - b.byBlue);
        }
    // Over channels and pixels: one channel off by 30 in a page of 10 pixels gives 30 / 3 / 10 =
    // 1.
    return dSum / 3 / first.Width() / first.Height();
}
