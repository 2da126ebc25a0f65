// The pages that a record NIDATA describes. The record has no alignment: its fields are copied, never pointed at.
#pragma once

#include "image/Page.h"
#include "Quillmarch.h"

// The low 7 bits of InImage.ScanMode, whatever they are.
constexpr int ScanModeOf(const NIDATA &ni)
{
    return ni.InImage.ScanMode & 0x7F;
}

constexpr Resolution ResolutionOf(const NIDATA &ni)
{
    return {ni.InImage.XRes, ni.InImage.YRes};
}

// For where InImage.x and y do not count.
constexpr NIDATA WithoutOffset(NIDATA ni)
{
    ni.InImage.x = ni.InImage.y = 0;
    return ni;
}

// By InImage.BitsPerPixel; the scan mode only tells the two layouts of four bytes apart. NONE for other depths.
Format FormatOfSource(const NIDATA &ni);

// The caller's page: Pixel x Line pixels from pSrc on, or from InImage.x and y on. Lines are BytesPerLine apart, or as
// far as their pixels need. One byte of every memory page is read, so a short buffer faults here, before the work.
// Sizes beyond 32 bits throw std::bad_alloc, which ends an export as out of memory.
ConstPage SourcePage(const std::uint8_t *pSrc, const NIDATA &ni);
ConstPage SourceRegion(const std::uint8_t *pSrc, const NIDATA &ni);

// All lines from pSrc on up to the region's end, just as the record has them and untouched: for a dump.
ConstPage LinesAsGiven(const std::uint8_t *pSrc, const NIDATA &ni);

// From the start of the source buffer. A record full of nonsense gives a size that no buffer has, never a small one.
std::uint64_t BytesUpToRegionEnd(const NIDATA &ni);

// Makes InImage describe the page, for a step that takes a record and works on what another has made.
void DescribeSource(NIDATA &ni, const ConstPage &page);

// Into OutImage.ImageWidth and ImageHeight.
void WriteResultSize(NIDATA &ni, int nWidth, int nHeight);
