// How a capture program uses the library: it cuts the sheet out of a scan and sets it straight, saves it as a picture
// and in black and white as a Group 4 TIFF, and shows it beside itself with a clean background.
#include "Pictures.h"
#include "Quillmarch.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <stdexcept>
#include <string>

namespace
{
NIDATA Describe(const Picture &page, int nDpi)
{
    NIDATA ni = {};
    ni.InImage.ScanType = SIMPLEX;
    ni.InImage.ScanMode = page.nChannels == 1 ? GRAYIMAGE : COLORIMAGE;
    ni.InImage.Channels = std::uint8_t(page.nChannels);
    ni.InImage.BitsPerPixel = std::uint8_t(page.nChannels * 8);
    ni.InImage.Pixel = std::uint32_t(page.nWidth);
    ni.InImage.Line = std::uint32_t(page.nHeight);
    ni.InImage.BytesPerLine = std::uint32_t(page.RowBytes());
    ni.InImage.XRes = ni.InImage.YRes = std::uint16_t(nDpi);
    ni.InImage.CurPages = 1;
    ni.OutImage.OutMode = ni.InImage.ScanMode;
    // White for whatever the library fills in.
    ni.OutImage.BW.BackgroundColor = ni.OutImage.Gray.BackgroundColor = 255;
    ni.OutImage.Color.BackgroundColorR = ni.OutImage.Color.BackgroundColorG = ni.OutImage.Color.BackgroundColorB = 255;
    return ni;
}

// Most exports are called alike.
template <class Export, class Fourth>
void Call(const char *szName, Export pfnExport, const Picture &page, std::uint8_t **pDes, NIDATA &ni, Fourth fourth)
{
    std::int32_t lStatus = 0;
    if (const std::int32_t lResult = pfnExport(page.pixels.data(), pDes, &ni, fourth, &lStatus))
        throw std::runtime_error(szName + (" gave " + std::to_string(lResult)) + ", status " + std::to_string(lStatus));
}

// A result of the library is the caller's, who gives it back with FreeMemory.
Bytes TakeOver(std::uint8_t *pResult, std::size_t nSize)
{
    Bytes bytes(pResult, pResult + nSize);
    FreeMemory(pResult);
    return bytes;
}

Picture TakeOver(std::uint8_t *pResult, const NIDATA &ni)
{
    Picture page{int(ni.OutImage.ImageWidth), int(ni.OutImage.ImageHeight), ni.InImage.Channels, {}};
    page.pixels = TakeOver(pResult, std::size_t(page.RowBytes()) * page.nHeight);
    return page;
}

int LevelAt(const Picture &picture, std::size_t nPixel)
{
    const std::uint8_t *pPixel = &picture.pixels[nPixel * picture.nChannels];
    return picture.nChannels == 1 ? pPixel[0] : (3 * pPixel[0] + 6 * pPixel[1] + pPixel[2]) / 10;
}

struct Rim {
    int nLevel; // the usual one
    bool bEven; // as a backing is, and a page's own margin mostly is not
};

// A driver knows its scanner's backing. A file from anywhere has to be looked at, along its four edges.
Rim RimOf(const Picture &scan)
{
    constexpr int NEAR = 10;
    std::vector<int> levels;
    const std::size_t nWidth = scan.nWidth, nPixels = nWidth * scan.nHeight;
    for (std::size_t x = 0; x < nWidth; ++x)
        levels.insert(levels.end(), {LevelAt(scan, x), LevelAt(scan, nPixels - 1 - x)});
    for (std::size_t n = 0; n < nPixels; n += nWidth)
        levels.insert(levels.end(), {LevelAt(scan, n), LevelAt(scan, n + nWidth - 1)});
    const auto middle = levels.begin() + std::ptrdiff_t(levels.size() / 2);
    std::nth_element(levels.begin(), middle, levels.end());
    const int nLevel = *middle;
    const auto nNear = std::ranges::count_if(levels, [&](int n) { return std::abs(n - nLevel) <= NEAR; });
    return {nLevel, nNear > std::ptrdiff_t(levels.size()) * 6 / 10};
}

struct Deskewed {
    Picture page;
    float fSkew; // of the print as it lay, in degrees
};

Deskewed DeskewByPrint(const Picture &scan, int nDpi)
{
    NIDATA ni = Describe(scan, nDpi);
    ni.OutImage.Rotate = ROTATE_DESKEW; // without AutoCrop it goes by the print, and cuts nothing
    std::uint8_t *pResult = nullptr;
    DocInfo print = {};
    Call("DeskewCrop", DeskewCrop, scan, &pResult, ni, &print);
    return {TakeOver(pResult, ni), print.SkewAngle};
}

// For a page that fills its scan, so that its edges do not show. The first lines of print decide, and may be a slanted
// headline or a drawing. So the last ones have to agree: those decide when the page stands upside down, which leaves
// its skew the same.
Picture StraightenFullPage(const Picture &scan, int nDpi)
{
    constexpr float LEAST = 0.4F, MOST = 5, NEAR = 0.5F; // degrees
    const auto [page, fSkew] = DeskewByPrint(scan, nDpi);
    bool bAgree = false;
    for (const int nFoot : {0, scan.nHeight / 8}) { // also without the foot: a page number alone shows no skew
        Picture upsideDown = scan;
        upsideDown.nHeight -= nFoot;
        upsideDown.pixels.resize(std::size_t(upsideDown.RowBytes()) * upsideDown.nHeight);
        std::ranges::reverse(upsideDown.pixels); // red and blue change places as well, but only the angle is used
        bAgree |= std::abs(fSkew - DeskewByPrint(upsideDown, nDpi).fSkew) <= NEAR;
    }
    if (std::abs(fSkew) < LEAST || std::abs(fSkew) > MOST || !bAgree) {
        std::puts("a page that fills its scan, and stays as it is");
        return scan;
    }
    std::printf("a page that fills its scan, with print skewed by %.2f degrees\n", fSkew);
    return page;
}

Picture Straighten(const Picture &scan, int nDpi)
{
    constexpr int BLACK_UP_TO = 60, LIGHT_FROM = 150, LEAST_STEP = 10; // levels
    const Rim rim = RimOf(scan);
    if (rim.nLevel > BLACK_UP_TO && !rim.bEven)
        return StraightenFullPage(scan, nDpi);
    NIDATA ni = Describe(scan, nDpi);
    ni.InImage.BackgroundColor = std::uint8_t(rim.nLevel);
    if (rim.nLevel <= BLACK_UP_TO) { // so described, a page that fills its scan is hardly cut
        ni.InImage.BackgroundColor = 20;
        ni.InImage.BackgroundType = BACKING_USERDEFINED;
    }
    ni.OutImage.AutoCrop = AUTOCROP_CROP;
    ni.OutImage.Rotate = ROTATE_DESKEW;
    ni.OutImage.EdgeCleanup = EDGE_AUTOMODE; // paints over what is left of the backing, up to a millimetre deep
    const auto unMillimetre = std::uint16_t(nDpi / 25);
    ni.OutImage.Edge = {unMillimetre, unMillimetre, unMillimetre, unMillimetre};
    // A hairline of backing could still stay at an edge, and would be a black line in black and white.
    const auto nInwards = std::int16_t(-nDpi / 25);
    ni.OutImage.AdjCrop = {nInwards, nInwards, nInwards, nInwards};
    std::uint8_t *pResult = nullptr;
    DocInfo sheet = {};
    Call("DeskewCrop", DeskewCrop, scan, &pResult, ni, &sheet);
    const Picture page = TakeOver(pResult, ni);

    // A light rim may be the backing, but also the margin of a page that was cropped before. Then the crop went to the
    // print. A sheet shows an even rim of its own, in another level than its backing.
    if (const Rim own = RimOf(page);
        rim.nLevel >= LIGHT_FROM && (!own.bEven || std::abs(own.nLevel - rim.nLevel) < LEAST_STEP))
        return StraightenFullPage(scan, nDpi);
    std::printf("a sheet of %.0f x %.0f mm, skewed by %.2f degrees\n", page.nWidth * 25.4 / nDpi,
                page.nHeight * 25.4 / nDpi, sheet.SkewAngle);
    return page;
}

Picture TurnUpright(const Picture &page, int nDpi)
{
    NIDATA ni = Describe(page, nDpi);
    std::uint8_t *pResult = nullptr;
    Call("AutoOrientation", AutoOrientation, page, &pResult, ni, nullptr);
    return TakeOver(pResult, ni);
}

Picture CleanBackground(const Picture &page, int nDpi)
{
    NIDATA ni = Describe(page, nDpi);
    ni.OutImage.BackgroundSmooth = BGPFILLMAIN | BGPDOCTYPETEXT;
    ni.OutImage.Mask = 3;
    std::uint8_t *pResult = nullptr;
    Call("BackgroundProcess", BackgroundProcess, page, &pResult, ni, nullptr);
    return TakeOver(pResult, ni);
}

Bytes AsGroup4Tiff(const Picture &page, int nDpi)
{
    NIDATA ni = Describe(page, nDpi);
    NIBWOUTPUT &bw = ni.OutImage.BW;
    ni.OutImage.OutMode = BWIMAGE;
    bw.Mode = BWMODE_DYNAMIC;
    bw.BytesPerLine = std::uint16_t((page.nWidth + 7) / 8);
    bw.Compression = BWCOMPRESSION_G4TIFF;
    Bytes rows(std::size_t(bw.BytesPerLine) * page.nHeight); // ours; the file comes in a block of the library
    std::uint8_t *pResult = rows.data();
    Call("lThreshold", lThreshold, page, &pResult, ni, nullptr);
    return TakeOver(pResult, std::size_t(bw.G4SizeHighByte << 16 | bw.G4SizeMedianByte << 8 | bw.G4SizeLowByte));
}
} // namespace

int main(int argc, char **argv)
{
    const int nDpi = argc > 3 ? std::atoi(argv[3]) : 200;
    if (argc < 3 || nDpi < 50 || nDpi > 4800) {
        std::fprintf(stderr, "usage: %s SCAN FOLDER [DPI, 50 to 4800]\n", argv[0]);
        return 2;
    }
    std::filesystem::path file = std::filesystem::path(argv[1]).filename();
    if (file.extension() == ".gz")
        file = file.stem();
    const std::string name = std::filesystem::path(argv[2]) / file.stem();
    int nExit = 0;
    InitializeLib(nullptr);
    try {
        const Picture page = TurnUpright(Straighten(ReadPicture(argv[1]), nDpi), nDpi);
        WriteFile(name + "-straight.png", AsPng(page));
        WriteFile(name + ".tif", AsGroup4Tiff(page, nDpi));
        WriteFile(name + "-cleaned.png", AsPng(SideBySide(page, CleanBackground(page, nDpi))));
    } catch (const std::exception &error) {
        std::fprintf(stderr, "%s\n", error.what());
        nExit = 1;
    }
    TerminateLib();
    return nExit;
}
