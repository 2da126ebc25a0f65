// The tones of a photograph. The histogram of a sample sorts the page into one of a dozen cases, by where its main peak
// and its highlight peak lie, by what stands above them, and by whether the page holds print; each case builds a tone
// table in its own way. The names of the cases are those of the log.
//
// The main peak is the commonest level, and the highlight peak the commonest above HighlightThreshold(). A table lifts
// the highlights to white, stretches the occupied levels, or does both (PhotoTables.cpp). It serves the whole page, and
// the cases have hard limits, so two scans of one picture can fall into different cases and differ in tone.
#include "base/DeviceGroup.h"
#include "enhance/gray/PhotoHistogram.h"
#include "enhance/gray/PhotoLog.h"
#include "enhance/gray/PhotoSample.h"
#include "enhance/GrayQuality.h"
#include "image/DebugImage.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstdio>
#include <numeric>

using namespace toning;

namespace
{
std::atomic<unsigned> unPhotosSeen{0}; // numbers the debug images

constexpr int WIDE_SPAN = 191; // levels

struct Photo : PhotoHistogram {
    ConstPage sample;
    PhotoSize size;
    int nFillRows;
    LevelCounts sampleCounts;
    ToneTable firstTable; // of cases that build two, one after the other

    int Span() const { return nLevelEnd - nLevelBeg + 1; }
    bool IsMuchWhite() const { return counts[255] > counts[nTop] >> 1; }
};

// ---- Steps of the cases ----

void Level(Photo &photo, ToneStretch stretch, std::uint32_t unKnownDark = 0)
{
    QM_LOG_AT(LOG_PHOTO_CASE, "option=%d\n", OptionOf(stretch, unKnownDark));
    auto_level(photo, photo.size, stretch, unKnownDark);
}

void Whiten(Photo &photo, int nLevel)
{
    highlight_up(photo, nLevel);
    FindMax(photo);
}

bool HasPrint(const Photo &photo)
{
    const bool bPrint = CheckWord(photo.sample, photo.nFillRows, photo.nTopHighlight);
    QM_LOG_AT(LOG_PHOTO_CASE, "Return of CheckWord=%d\n", bPrint);
    return bPrint;
}

// Puts the table aside, and begins a second from the sample as it was.
CountedPixels Remeasure(Photo &photo)
{
    photo.firstTable = photo.table;
    Initial(photo, photo.sampleCounts);
    return ScaleSum(photo.counts);
}

void LevelAgain(Photo &photo, double dDarkForFull)
{
    const CountedPixels pixels = Remeasure(photo);
    Level(photo, pixels.unDark > dDarkForFull * pixels.unAll ? ToneStretch::FULL : ToneStretch::FULL_IF_DUE);
}

// ---- A: a weak highlight peak beside the main one ----

const char *ToneWeakHighlight(Photo &photo)
{
    const bool bFaint = photo.counts[photo.nTopHighlight] < photo.counts[photo.nTop] >> 4;
    if ((photo.IsMuchWhite() || bFaint) && photo.nTopHighlight < 200) {
        if (photo.Span() >= 159)
            Level(photo, photo.Span() >= WIDE_SPAN ? ToneStretch::FULL : ToneStretch::FULL_IF_DUE);
        return "A1";
    }
    const HighlightMark mark = MarkOnIt(photo);
    if (mark.kind != mark.NONE)
        Whiten(photo, mark.nLevel);
    Level(photo, ToneStretch::FULL_IF_DUE);
    return mark.kind != mark.NONE ? "A21" : "A22";
}

// ---- C: a strong highlight peak beside the main one ----

const char *ToneStrongHighlight(Photo &photo)
{
    if ((photo.nTopHighlight - photo.nTop < 10 && photo.Span() < 128) || photo.IsMuchWhite()) {
        if (photo.Span() >= WIDE_SPAN)
            Level(photo, ToneStretch::FULL);
        return "C1";
    }
    const HighlightMark mark = MarkOnIt(photo);
    if (mark.kind == mark.LOW) {
        Whiten(photo, ValleyAbove(photo.counts, mark.nLevel));
        Level(photo, ToneStretch::FULL_IF_DUE);
        return "C2";
    }
    if (mark.kind == mark.TOP) {
        photo.nTop = (photo.nTop + 255 - photo.nTopHighlight) % 256;
        Whiten(photo, mark.nLevel);
        Level(photo, ToneStretch::SHADOWS_IF_DUE);
        LevelAgain(photo, 0.05);
        return "C3";
    }
    const bool bPaper = photo.Span() > 171 && photo.nTopHighlight > 200;
    if (bPaper)
        Whiten(photo, photo.nTopHighlight);
    Level(photo, ToneStretch::FULL_IF_DUE);
    return bPaper ? "C4" : "C5";
}

// ---- B: the main peak is the highlight peak ----

// Where the main hill has fallen to an eighth or rises again; nStep is 1 or -1.
int FootOfHill(const Photo &photo, int nStep)
{
    const LevelCounts &counts = photo.counts;
    for (int i = photo.nTop; i + 2 * nStep >= 0 && i + 2 * nStep <= 255; i += nStep)
        if (counts[i] < counts[photo.nTop] >> 3 || counts[i] < std::min(counts[i + nStep], counts[i + 2 * nStep]))
            return i;
    return nStep > 0 ? 254 : 1;
}

bool IsBroadHill(const Photo &photo)
{
    const int nLeft = FootOfHill(photo, -1), nRight = FootOfHill(photo, 1);
    QM_LOG_AT(LOG_PHOTO_CASE, "LeftofHill=%d RightofHill=%d\n", nLeft, nRight);
    return photo.Span() >= 128 && nRight - nLeft >= (photo.Span() - 1) >> 1;
}

// A second peak, brighter and nearly as high.
bool HasTwinPeak(const Photo &photo)
{
    const LevelCounts &counts = photo.counts;
    if (photo.nTopHighlight + 15 > 254)
        return false;
    const auto twin = std::max_element(counts.begin() + photo.nTopHighlight + 10, counts.begin() + 255);
    const auto [unLess, unMore] = std::minmax(*twin, counts[photo.nTopHighlight]);
    const int nTwin = int(twin - counts.begin());
    QM_LOG_AT(LOG_PHOTO_CASE, "diff=%u (%d)\n", unMore - unLess, nTwin);
    return 5 * (unMore - unLess) < counts[photo.nTop] && nTwin >= photo.nTopHighlight + 15;
}

const char *ToneMarkedPaper(Photo &photo, int nMark)
{
    Whiten(photo, 3 * photo.counts[255] > photo.counts[nMark] ? (nMark + 255) >> 1 : nMark);
    if (!HasPrint(photo))
        return "B221a";
    Level(photo, ToneStretch::SHADOWS_IF_DUE);
    const auto [unDark, unAll] = Remeasure(photo);
    Level(photo, unDark * 10 > unAll        ? ToneStretch::FULL
                 : unDark * 100 > 3 * unAll ? ToneStretch::SHADOWS_IF_DUE
                                            : ToneStretch::FULL_IF_DUE);
    return "B221b";
}

const char *ToneWhitePaper(Photo &photo)
{
    if (HasPrint(photo))
        Level(photo, photo.Span() <= 128 ? ToneStretch::SHADOWS_IF_DUE : ToneStretch::FULL_IF_DUE);
    else
        highlight_up(photo, photo.nTopHighlight);
    return "B222A";
}

// On a page with little print, what is dark along its border counts towards the dark end.
void DarkenPrint(Photo &photo)
{
    Level(photo, ToneStretch::SHADOWS_IF_DUE);
    const auto [unDark, unAll] = Remeasure(photo);
    const std::uint32_t unBorder = CountDarkBorder(photo.sample);
    const ToneStretch stretch = unDark > 0.1 * unAll    ? ToneStretch::FULL
                                : unDark > 0.03 * unAll ? ToneStretch::SHADOWS_IF_DUE
                                : unBorder > 0          ? ToneStretch::SHADOWS
                                                        : ToneStretch::FULL_IF_DUE;
    QM_LOG_AT(LOG_PHOTO_CASE, "option before ScaleSum=%u\n", unBorder);
    QM_LOG_AT(LOG_PHOTO_CASE, "option after ScaleSum=%d\n", OptionOf(stretch, unBorder));
    Level(photo, stretch, unBorder);
}

const char *TonePlainPaper(Photo &photo)
{
    if (photo.nTopHighlight <= (DeviceGroupFlag ? 170 : 200)) // dull paper is not made quite white
        photo.nTopHighlight += DeviceGroupFlag ? 30 : 25;
    Whiten(photo, photo.nTopHighlight);
    const bool bPrint = CheckWord(photo.sample, photo.nFillRows, photo.nTopHighlight);
    QM_LOG_AT(LOG_PHOTO_CASE, "Return of CheckWord=%d,top=%d,top_highlight=%d\n", bPrint, photo.nTop,
              photo.nTopHighlight);
    if (bPrint)
        DarkenPrint(photo);
    return "B222B2";
}

const char *ToneBrightPage(Photo &photo)
{
    if (IsBroadHill(photo)) {
        Level(photo, ToneStretch::FULL_IF_DUE);
        LevelAgain(photo, 0.03);
        return "B21";
    }
    if (const HighlightMark mark = MarkOnIt(photo); mark.kind != mark.NONE)
        return ToneMarkedPaper(photo, mark.nLevel);
    if (photo.counts[255] * 10 > photo.counts[photo.nTop])
        return ToneWhitePaper(photo);
    if (photo.Span() < WIDE_SPAN || !HasTwinPeak(photo))
        return TonePlainPaper(photo);
    Level(photo, ToneStretch::FULL_IF_DUE);
    return "B222B1";
}

// ---- The page ----

// In the top and bottom tenth of the sample, the levels 251 to 254 (glare) become 250.
void GatherGlare(const Page &sample)
{
    for (int i = 0; i < sample.nHeight / 10; ++i)
        for (std::uint8_t *pRow : {sample.Row(i), sample.Row(sample.nHeight - 1 - i)})
            std::replace_if(
                pRow, pRow + sample.nWidth, [](std::uint8_t by) { return by > 250 && by < 255; }, 250);
}

// 0 up to 1000 pixels, and one more each time the width grows by about 35 percent (the factor is 1 / 0.301).
int SizeOptionOf(int nPageWidth)
{
    return int(std::log(std::max(nPageWidth * 0.001, 1.0)) * 3.3222591362126246);
}

Photo Measure(const Page &sample, int nPageWidth)
{
    if (DebugLevel != 0 && CutCorner(sample).nFound == 0) // for the log alone
        CutCornerBlack(sample);
    GatherGlare(sample);

    Photo photo{};
    photo.sample = sample;
    photo.size = {std::uint32_t(sample.Extent()), SizeOptionOf(nPageWidth)};
    photo.nFillRows = CountFillRows(sample);
    const int nBand = CheckEdge(sample)[PHOTO_DOWN];
    std::fill(sample.Row(sample.nHeight - nBand), sample.Row(sample.nHeight), 255);
    photo.sampleCounts = CountPageLevels(sample);
    std::iota(photo.firstTable.begin(), photo.firstTable.end(), 0);
    Initial(photo, photo.sampleCounts);
    return photo;
}

ToneTable PhotoTable(const Page &sample, int nPageWidth)
{
    Photo photo = Measure(sample, nPageWidth);
    const bool bWeakHighlight = photo.counts[photo.nTopHighlight] < photo.counts[photo.nTop] >> 2;
    const char *szCase = photo.nTop == photo.nTopHighlight ? ToneBrightPage(photo)
                         : bWeakHighlight                  ? ToneWeakHighlight(photo)
                                                           : ToneStrongHighlight(photo);
    QM_LOG_AT(LOG_PHOTO_CASE, "Case %s\n", szCase);

    ToneTable both;
    std::ranges::transform(photo.firstTable, both.begin(), [&](std::uint8_t byLevel) { return photo.table[byLevel]; });
    return both;
}

void LogPage(const ConstPage &page)
{
    QM_LOG_AT(LOG_PHOTO_CALL, "IsBrontavel=%d \n", DeviceGroupFlag.load());
    QM_LOG_AT(LOG_PHOTO_SIZES, "nSize(=width*height)=%lld\n", 1LL * page.nWidth * page.nHeight);
    QM_LOG_AT(LOG_PHOTO_SIZES, "resolution_option=%d,times=%d\n", std::min(page.nWidth, page.nHeight) < 1000 ? -1 : 0,
              std::max(page.nWidth, page.nHeight) / 1000);
}

void Dump(const char *szStem, unsigned unNumber, const ConstPage &page)
{
    char szName[100];
    std::snprintf(szName, sizeof szName, "%s_%u.tif", szStem, unNumber);
    SaveDebugImage(0, page, {200, 200}, szName);
}
} // namespace

std::int32_t PhotoGray(const ConstPage &src, const Page &dst)
{
    if (src.IsEmpty())
        return 0;
    const unsigned unNumber = ++unPhotosSeen;
    QM_LOG((LogForm{LOG_PHOTO_CALL, nullptr, LogHead::NONE}), "Page: %u \n", unNumber);
    LogScope scope(LOG_PHOTO_CALL, LOG_HERE, PHOTO_CALL);
    LogPage(src);
    Dump("PGInput", unNumber, src);

    const PageBuffer sample = ReduceEnlarge(src);
    if (!sample) {
        QM_LOG_AT(LOG_PHOTO_SIZES, "uCopyInput fail.\n");
        if (dst.pPixels != src.pPixels)
            CopyPixels(src, dst);
        scope.OutAs("out(return value=1) \n");
        return ERR_LOWMEMORY;
    }
    Dump("PGReduceEnlarge", unNumber, sample);
    FinalColor(src, dst, PhotoTable(sample, src.nWidth));
    Dump("PGOutput", unNumber, dst);
    return 0;
}
