// Drawn pages with their records, and what the library hands back for them.
#pragma once

#include "base/Outcome.h"
#include "image/Record.h"

#include <cstdint>
#include <ostream>
#include <vector>

struct Colour {
    std::uint8_t byRed, byGreen, byBlue;

    constexpr Colour(int nLevel = 255) : Colour(nLevel, nLevel, nLevel) {}
    constexpr Colour(int nRed, int nGreen, int nBlue) : byRed(nRed), byGreen(nGreen), byBlue(nBlue) {}
    int Level() const { return (3 * byRed + 6 * byGreen + byBlue) / 10; }
    bool operator==(const Colour &) const = default;
};

// A page and the record that describes it: sheet-fed, the first of a run, to come out in its own format.
struct DrawnPage {
    std::vector<std::uint8_t> pixels; // ends with the last pixel, so that the sanitizer sees who reads on
    NIDATA ni = {};

    DrawnPage() = default;
    DrawnPage(int nWidth, int nHeight, Format format = Format::GRAY, Colour paper = {}, int nDpi = 300);
    explicit DrawnPage(const ConstPage &page, int nDpi = 300); // a packed copy

    explicit operator bool() const { return !pixels.empty(); }
    std::uint8_t *data() { return pixels.data(); }
    const std::uint8_t *data() const { return pixels.data(); }
    int Width() const { return int(ni.InImage.Pixel); }
    int Height() const { return int(ni.InImage.Line); }
    Page View(); // the region, where the page is one
    ConstPage View() const;

    // In black and white a level above 127 is white. What lies outside the page is left out.
    Colour At(int x, int y) const;
    void Set(int x, int y, Colour colour);
    DrawnPage &Fill(int x, int y, int nWidth, int nHeight, Colour colour);
    // Lines of something like print, 10 points high, within the rectangle.
    DrawnPage &Print(int x, int y, int nWidth, int nHeight, Colour ink = 30);
    DrawnPage &AddNoise(int nLevels, unsigned unSeed = 1); // up to so many up or down

    // The same picture in other memory, with the same request in its record. Rubbish lies round it.
    DrawnPage As(Format format) const;
    DrawnPage Padded(int nBytes) const;
    DrawnPage AsRegion(int x, int y) const;
};

// A sheet as a scanner sees it: in the middle of a backing, turned clockwise by dAngle degrees.
struct SheetOnBacking {
    double dAngle = 0;
    Colour backing = 20;
    int nMargin = 60; // pixels of backing round the turned sheet
    int nNoise = 4;
};

DrawnPage ScanOf(const DrawnPage &sheet, const SheetOnBacking &how = {});

// Size, format and pixels, whatever lies between the rows.
bool SamePixels(const ConstPage &first, const ConstPage &second);

// What an export stores through pDes, given back at the end.
struct Result {
    std::uint8_t *pDes = nullptr;

    Result() = default;
    Result(const Result &) = delete;
    ~Result() { FreeMemory(pDes); }
    // Packed, in the size that the record reports.
    ConstPage View(const NIDATA &ni, Format format) const
    {
        return PackedView(pDes, int(ni.OutImage.ImageWidth), int(ni.OutImage.ImageHeight), format);
    }
};

// Result and status of an export with the usual five arguments.
template <class Function, class Fourth = std::nullptr_t>
Outcome Call(Function pfnExport, const std::uint8_t *pSrc, std::uint8_t **pDes, NIDATA *pNi, Fourth fourth = nullptr)
{
    Outcome outcome{0, 12345};
    outcome.lResult = pfnExport(pSrc, pDes, pNi, fourth, &outcome.lStatus);
    return outcome;
}

// From InitializeLib to TerminateLib.
struct StartedLibrary {
    StartedLibrary() { InitializeLib(nullptr); }
    StartedLibrary(const StartedLibrary &) = delete;
    ~StartedLibrary() { TerminateLib(); }
};

std::ostream &operator<<(std::ostream &out, const Outcome &outcome);
std::ostream &operator<<(std::ostream &out, const Colour &colour);
