#include "support/Scans.h"

#include "support/Files.h"

#include <cstdlib>
#include <cstring>
#include <sstream>
#include <stb/stb_image.h>
#include <zlib.h>

namespace
{
const std::string SCANS = PROJECT_FOLDER "/../shared/scans/";

std::string Unpacked(const std::string &path)
{
    std::string content;
    if (const gzFile file = gzopen(path.c_str(), "rb")) {
        char acPart[1 << 16];
        for (int nRead; (nRead = gzread(file, acPart, sizeof acPart)) > 0;)
            content.append(acPart, std::size_t(nRead));
        gzclose(file);
    }
    return content;
}

// A PBM, PGM or PPM file, packed with gzip.
DrawnPage ReadPicture(const std::string &path, int nDpi)
{
    const std::string content = Unpacked(path);
    std::istringstream head(content.substr(0, 64));
    std::string kind;
    int nWidth = 0, nHeight = 0;
    if (!(head >> kind >> nWidth >> nHeight))
        return {};
    DrawnPage page(nWidth, nHeight, kind == "P4" ? Format::BW : kind == "P5" ? Format::GRAY : Format::RGB, {}, nDpi);
    if (content.size() < page.pixels.size())
        return {};
    std::memcpy(page.data(), content.data() + content.size() - page.pixels.size(), page.pixels.size());
    if (kind == "P4") // there a set bit is black
        for (std::uint8_t &byPixels : page.pixels)
            byPixels = std::uint8_t(~byPixels);
    return page;
}

Format FormatOfName(const std::string &name)
{
    return name.ends_with("bw") ? Format::BW : name.ends_with("gray") ? Format::GRAY : Format::RGB;
}
} // namespace

std::vector<double> TruthOfScan(const std::string &name, const std::string &key)
{
    const std::string truth = ReadFile(SCANS + name + ".json");
    const std::size_t nKey = truth.find('"' + key + "\":");
    std::vector<double> numbers;
    if (nKey == std::string::npos)
        return numbers;
    const char *pNext = truth.c_str() + nKey + key.size() + 3;
    for (char *pEnd = nullptr;; pNext = pEnd) {
        pNext += std::strspn(pNext, " \n[],");
        const double dNumber = std::strtod(pNext, &pEnd);
        if (pEnd == pNext)
            return numbers;
        numbers.push_back(dNumber);
    }
}

DrawnPage ReadScan(const std::string &name)
{
    const std::vector<double> dpi = TruthOfScan(name, "dpi"), backing = TruthOfScan(name, "backing_level");
    if (dpi.empty() || backing.empty())
        return {};
    const Format format = FormatOfName(name);
    const char *szEnding = format == Format::BW ? ".pbm.gz" : format == Format::GRAY ? ".pgm.gz" : ".ppm.gz";
    DrawnPage scan = ReadPicture(SCANS + name + szEnding, int(dpi[0]));
    scan.ni.InImage.BackgroundColor = std::uint8_t(backing[0]);
    return scan;
}

DrawnPage ScanOrSample(const std::string &name)
{
    if (DrawnPage scan = ReadScan(name))
        return scan;
    int nWidth = 0, nHeight = 0, nChannels = 0;
    stbi_uc *pPixels = stbi_load(PROJECT_FOLDER "/example/sample-page.jpg", &nWidth, &nHeight, &nChannels, 3);
    DrawnPage sample = DrawnPage(PackedView(pPixels, nWidth, nHeight, Format::RGB), 200).As(FormatOfName(name));
    stbi_image_free(pPixels);
    sample.ni.OutImage.OutMode = sample.ni.InImage.ScanMode;
    return sample;
}
