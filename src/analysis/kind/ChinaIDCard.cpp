// A card is known by where it has print. The page is reduced to some 500 pixels, its print is thickened into bars, and
// fixed fields must be mostly covered by them or mostly clear. No text is read, so any page with print in the same
// places passes, and a card that is skewed, lies on its side or is not cropped misses the fields.
#include "analysis/kind/ChinaIDCard.h"

#include "base/Log.h"
#include "image/DebugImage.h"
#include "image/maps/ByteMaps.h"
#include "image/PixelFormats.h"
#include "image/scale/Resample.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <span>
#include <utility>

namespace
{
constexpr std::uint8_t MARKED = 255;

enum Cover { ABOVE, BELOW };

struct Field {
    int x0, x1, y0, y1; // in the reduced page, all included
    Cover cover;
    double dShare;
};

constexpr Field FRONT_FIELDS[] = {
    {40, 165, 42, 66, ABOVE, 0.5},    // name
    {40, 222, 79, 105, ABOVE, 0.4},   // sex and ethnic group
    {40, 264, 118, 143, ABOVE, 0.5},  // date of birth
    {40, 306, 159, 186, ABOVE, 0.5},  // address
    {40, 156, 259, 283, ABOVE, 0.7},  // caption of the number
    {177, 446, 261, 285, ABOVE, 0.7}, // number
    {320, 472, 44, 238, ABOVE, 0.3},  // portrait
    {246, 319, 18, 103, BELOW, 0.3},  // left of the portrait
    {47, 283, 223, 244, BELOW, 0.3},  // above the number
};

constexpr Field REAR_FIELDS[] = {
    {39, 103, 39, 106, ABOVE, 0.8},   // emblem
    {162, 431, 28, 61, ABOVE, 0.7},   // name of the state
    {151, 188, 87, 127, ABOVE, 0.8},  // title, first character
    {216, 250, 87, 127, ABOVE, 0.8},  // second
    {282, 313, 87, 127, ABOVE, 0.7},  // third
    {348, 377, 87, 127, ABOVE, 0.8},  // fourth
    {413, 447, 87, 127, ABOVE, 0.8},  // fifth
    {123, 189, 231, 247, ABOVE, 0.7}, // caption of the authority
    {210, 328, 231, 248, ABOVE, 0.8}, // authority
    {123, 191, 272, 290, ABOVE, 0.7}, // caption of the validity
    {210, 408, 272, 290, ABOVE, 0.8}, // validity
    {24, 106, 152, 294, BELOW, 0.3},  // below the emblem
    {129, 285, 153, 203, BELOW, 0.4}, // below the title
    {423, 478, 147, 292, BELOW, 0.3}, // at the right
};

constexpr int MIN_WIDTH = 479, MIN_HEIGHT = 295; // that hold all fields

struct CardSide {
    std::span<const Field> fields;
    const char *szName;
    const char *szMapDump;
    int nMapStep; // levels from one field to the next in that dump
};

constexpr CardSide FRONT = {FRONT_FIELDS, "Front", "DetectChinaIDCard_ucp50dpiGrayImg_ROI_ChinaIDCard_frontside.tif",
                            25};
constexpr CardSide REAR = {REAR_FIELDS, "Rear", "DetectChinaIDCard_ucp50dpiGrayImg_ROI_ChinaIDCard_rearside.tif", 16};

std::int32_t OutOfMemory(const char *szImage)
{
    QM_LOG(LOG_BARE_TEXT, "\n<=Out %s <DetectChinaIDCard>(Low memory!-Allocate(%s) fail!)\n[%s:%d]  \n",
           "DetectChinaIDCardMain", szImage, __FILE_NAME__, __LINE__);
    return ERR_LOWMEMORY;
}

double ReductionOf(const ConstPage &page)
{
    const int nLonger = std::max(page.nWidth, page.nHeight);
    const double dFactor = nLonger <= 500 ? 1 : nLonger * 0.002;
    return dFactor > 20 ? 10 : dFactor;
}

std::int32_t Reduce(const ConstPage &page, const Page &gray, Resolution resolution)
{
    if (!page.IsColor())
        return QMScaling(page, gray, SCALE_LINEAR);
    const PageBuffer color = MakePage(gray.nWidth, gray.nHeight, Format::RGB);
    if (!color)
        return OutOfMemory("ucp50dpiColorImg");
    if (const std::int32_t lResult = QMScaling(page, color, SCALE_LINEAR)) {
        QM_LOG_AS(LOG_PLAIN, "DetectChinaIDCardMain", "out(QMScaling fail! Error:%d): \n", lResult);
        return lResult;
    }
    SaveDebugImage(0, color, resolution, "DetectChinaIDCard_50dpi_Scaling_Raw_2.tif");
    return Color2Gray(color, gray, 0);
}

// The threshold for print: 30 levels below the mean, and further down where the card's background pattern still has
// many pixels at that level.
int PrintThreshold(const ConstPage &gray)
{
    std::array<int, 256> histogram = {};
    std::int64_t llSum = 0;
    for (int y = 0; y < gray.nHeight; ++y)
        for (const std::uint8_t byLevel : std::span(gray.Row(y), gray.nWidth)) {
            ++histogram[byLevel];
            llSum += byLevel;
        }
    const int nStart = int(llSum / (std::int64_t(gray.nWidth) * gray.nHeight)) - 30;
    if (nStart < 0 || histogram[nStart] <= 80)
        return nStart;
    const auto firstWithFewer = [&](int nPixels, int nOtherwise) {
        for (int nLevel = nStart; nLevel >= 1; --nLevel)
            if (histogram[nLevel] < nPixels)
                return nLevel;
        return nOtherwise;
    };
    const int nThreshold = firstWithFewer(80, nStart);
    return nThreshold < 90 ? firstWithFewer(120, nThreshold) : nThreshold;
}

void MarkPrint(const ConstPage &gray, const Page &marks)
{
    const int xSplit = gray.nWidth / 2 + 1, ySplit = gray.nHeight / 2 + 1;
    for (const auto &[y, nHeight] : {std::pair(0, ySplit), std::pair(ySplit, gray.nHeight - ySplit)})
        for (const auto &[x, nWidth] : {std::pair(0, xSplit), std::pair(xSplit, gray.nWidth - xSplit)}) {
            const ConstPage quadrant = gray.Region(x, y, nWidth, nHeight);
            ThresholdToByteMap(quadrant, marks.Region(x, y, nWidth, nHeight), PrintThreshold(quadrant), true);
        }
}

void RemoveLoneMarks(const Page &marks)
{
    for (int y = 1; y < marks.nHeight - 1; ++y) {
        const std::uint8_t *pAbove = marks.Row(y - 1), *pBelow = marks.Row(y + 1);
        std::uint8_t *pRow = marks.Row(y);
        for (int x = 1; x < marks.nWidth - 1; ++x)
            pRow[x] &= pRow[x - 1] | pRow[x + 1] | pAbove[x] | pBelow[x];
    }
}

// An even number of steps, so that the result is in the marks again.
void Thicken(Page marks, Page spare, Resolution resolution)
{
    for (int nStep = 1; nStep <= 4; ++nStep) {
        ByteMapNeighbourFilter2(marks, spare, 0);
        std::swap(marks, spare);
        char szDump[64];
        std::snprintf(szDump, sizeof szDump, "DetectChinaIDCard_Dilation_aftersobel_%d.tif", nStep);
        SaveDebugImage(0, marks, resolution, szDump);
    }
}

Page PlaceOf(const Field &field, const Page &page, bool bTurned)
{
    return page.Region(bTurned ? page.nWidth - 1 - field.x1 : field.x0,
                       bTurned ? page.nHeight - 1 - field.y1 : field.y0, field.x1 - field.x0 + 1,
                       field.y1 - field.y0 + 1);
}

double MarkedShare(const ConstPage &marks)
{
    std::ptrdiff_t nMarked = 0;
    for (int y = 0; y < marks.nHeight; ++y)
        nMarked += std::count(marks.Row(y), marks.Row(y) + marks.nWidth, MARKED);
    return double(nMarked) / (marks.nWidth * marks.nHeight);
}

bool Fits(const CardSide &side, const Page &marks, bool bTurned)
{
    return std::ranges::all_of(side.fields, [&](const Field &field) {
        const double dShare = MarkedShare(PlaceOf(field, marks, bTurned));
        return field.cover == ABOVE ? dShare > field.dShare : dShare < field.dShare;
    });
}

void LogShares(const CardSide &side, const Page &marks, bool bTurned)
{
    for (int i = 0; i < std::ssize(side.fields); ++i)
        QM_LOG(LOG_BARE_TEXT, "ID_%s_Avg[%d] = %f\n", side.szName, i + 1,
               MarkedShare(PlaceOf(side.fields[i], marks, bTurned)));
}

void DumpFields(const CardSide &side, const ConstPage &marks, bool bTurned, Resolution resolution)
{
    if (!(DebugLevel & DEBUG_IMAGES))
        return;
    const PageBuffer map = MakePage(marks.nWidth, marks.nHeight, Format::GRAY, ZERO_FILLED);
    if (!map)
        return;
    for (int i = 0; i < std::ssize(side.fields); ++i) {
        const Page place = PlaceOf(side.fields[i], map, bTurned);
        for (int y = 0; y < place.nHeight; ++y)
            std::fill_n(place.Row(y), place.nWidth, (i + 1) * side.nMapStep);
    }
    SaveDebugImage(0, map, resolution, side.szMapDump);
}

struct SideMatch {
    bool bFound = false;
    bool bTurned = false; // how it was tried last
};

SideMatch Match(const CardSide &side, const Page &marks, Resolution resolution)
{
    const bool bUpright = Fits(side, marks, false);
    DumpFields(side, marks, !bUpright, resolution);
    return {bUpright || Fits(side, marks, true), !bUpright};
}

bool IsCard(const Page &marks, Resolution resolution)
{
    const SideMatch front = Match(FRONT, marks, resolution);
    const SideMatch rear = front.bFound ? SideMatch() : Match(REAR, marks, resolution);
    if (!rear.bFound)
        LogShares(FRONT, marks, front.bTurned);
    if (!front.bFound)
        LogShares(REAR, marks, rear.bTurned);
    QM_LOG(LOG_BARE_TEXT, "IsChinaIDCardFrontSide = %d\n", front.bFound);
    QM_LOG(LOG_BARE_TEXT, "IsChinaIDCardRearSide = %d\n", rear.bFound);
    return front.bFound || rear.bFound;
}

std::int32_t Answer(bool bCard)
{
    QM_LOG(LOG_BARE_TEXT, "It's %sChina ID Card!\n", bCard ? "" : "not ");
    return bCard;
}
} // namespace

std::int32_t DetectChinaIDCardMain(const ConstPage &page, int nDpi)
{
    const Resolution resolution{nDpi, nDpi};
    SaveDebugImage(0, page, resolution, "DetectChinaIDCardMain_in.tif");
    const double dScale = 1 / ReductionOf(page);
    const int nWidth = int(page.nWidth * dScale), nHeight = int(page.nHeight * dScale);
    if (nWidth < MIN_WIDTH || nHeight < MIN_HEIGHT)
        return Answer(false);

    const PageBuffer gray = MakePage(nWidth, nHeight), marks = MakePage(nWidth, nHeight);
    if (!gray || !marks)
        return OutOfMemory("ucp50dpiGrayImg");
    if (const std::int32_t lResult = Reduce(page, gray, resolution))
        return lResult;
    SaveDebugImage(0, gray, resolution, "DetectChinaIDCard_ucp50dpiGrayImg.tif");
    MarkPrint(gray, marks);
    SaveDebugImage(0, marks, resolution, "DetectChinaIDCard_ucp50dpiGrayImg_Filter_1.tif");
    RemoveLoneMarks(marks);
    SaveDebugImage(0, marks, resolution, "DetectChinaIDCard_ucp50dpiGrayImg_Filter.tif");
    Thicken(marks, gray, resolution);
    return Answer(IsCard(marks, resolution));
}
