// A stream collects its strips until it holds a page and three inches more, or has ended. The backing is measured on
// its first rows, and what lies above the paper's top edge is dropped; where no such edge shows, it waits for 23
// inches. Then the paper's sides and the end of the page are found, and the page leaves with its overlaps.
#include "carrier/formpaper/Engine.h"

namespace formpaper
{
namespace
{
// Each call adds one strip to a side's stream and gives out at most one page. Work checks the
// request, stores the strip and picks CutPage, the usual way, or HandOutAll, for a stream that
// ends before a page is out. CutPage returns early while rows are lacking; otherwise it runs the
// search steps, which share one PageSearch, and ends in HandOut. Rows count from the top of the
// page in hand, so cfpImageShift renumbers them after each page. CFPImage keeps what must last
// between calls.
constexpr int LOWEST_RESOLUTION = 50;
constexpr double SPARE_ROOM = 2 + LOOK_AHEAD; // inches

EngineAnswer Refuse(int nMessage)
{
    QM_LOG(ENGINE_WARNING, "Error!! %s.\n", nMessage == MSG_NOTSUPPORT ? "Not support mode" : "Wrong parameters");
    return {nMessage};
}

// The first strip fixes the resolution and asks for room for the paper length, both overlaps and 5
// inches more, or for its own height if larger. For 11-inch paper at 200 dpi without overlaps that
// is 2200 + 1000 = 3200 rows. An empty strip succeeds without adding rows.
bool TakeStrip(CFPImage &image, const CFPInfo &info, const ConstPage &strip, Resolution resolution)
{
    if (!image.rows)
        image.resolution = resolution;
    const int nSpare = info.nOverlappedT + info.nOverlappedB + Dots(SPARE_ROOM, image.resolution.nY);
    if (!image.rows &&
        !image.rows.Start(strip.nWidth, strip.format, std::max(info.nPaperLength + nSpare, strip.nHeight)))
        return false;
    return strip.IsEmpty() || image.rows.Append(strip, nSpare);
}

// Whether a stream that goes on has fewer rows than these.
bool WaitsFor(const PageSearch &search, int nRows, const char *szWhy)
{
    const int nHeight = search.image.rows.Height();
    // A finished stream gets no more rows, so waiting for them would never end.
    if (search.info.nIsFinished || nHeight >= nRows)
        return false;
    QM_LOG(ENGINE_STEP, "[Waiting] %s pImage->nHeight=%d\n", szWhy, nHeight);
    return true;
}

bool FindPage(PageSearch &search)
{
    // The sides come first because holes and cut are sought relative to them. The paper's end must
    // be known before FindCut, which asks whether more paper follows; it is sought only in a
    // finished stream, unless holes gave the window or an earlier call found it.
    if (!FindSides(search) || !FindWindow(search))
        return false;
    const bool bNeedsPaperEnd = search.info.nIsFinished && !search.nGetHole && !search.nDoGetCropEOP;
    return (!bNeedsPaperEnd || FindPaperEnd(search)) && FindCut(search);
}

EngineAnswer HandOut(CFPImage &image, const CFPInfo &info, Span columns, int nEOP, PageRoom &room)
{
    const StreamRows &stream = image.rows;
    const int nAbove = std::min(stream.HeightTop(), info.nOverlappedT);
    const auto lastRowOf = [&](int nPage) { return std::min(nPage + info.nOverlappedB, stream.Height()); };
    int nPage = std::min(nEOP, stream.Height());
    // A page too long for the room is shortened, and its remainder opens the next page. With room
    // for 4000 rows, 50 above and an overlap of 50 below, nMost is 3950 and the page ends at row
    // 3900.
    if (const int nMost = room.MostRows() - nAbove; lastRowOf(nPage) > nMost)
        nPage = nMost - info.nOverlappedB;
    const ConstPage rows = stream.Rows({-nAbove, lastRowOf(nPage)}).pixels;
    if (!room.Put(rows.Region(columns.nBegin, 0, columns.Length(), rows.nHeight)))
        return {MSG_LOWMEMORY};
    ++image.nCurrentPage;
    // The shift leaves the lower overlap out, so those rows come again at the start of the next
    // page. It must follow Put, which reads the rows from their old place.
    cfpImageShift(image, info, nPage);
    // Done means that no rows are left or the paper's end is reached; an unknown end counts as 1,
    // not reached.
    return {MSG_SUCCESS, info.nIsFinished && (stream.Height() < 1 || image.nCropEOP.value_or(1) < 1)};
}

EngineAnswer CutPage(CFPImage &image, const CFPInfo &info, PageRoom &room)
{
    PageSearch search{image, info};
    const int nEnough = info.nPaperLength + search.Down(LOOK_AHEAD);
    if (WaitsFor(search, search.Down(1), "Too short image height. pInfo->nIsFinished=0,"))
        return {};
    if (!image.backing && !image.nHaveCropTop) {
        // Only a finished stream can be this short here, since one that goes on has waited for an
        // inch of rows.
        if (image.rows.Height() <= search.NeighbourDown())
            return Refuse(MSG_BADPARAMETER);
        MeasureBacking(search);
    }
    if (WaitsFor(search, nEnough, "Too short input image. pInfo->nIsFinished=0,"))
        return {};
    if (!image.nHaveCropTop && !CutOffTop(search))
        return {MSG_LOWMEMORY};
    // CutOffTop may have removed rows, so the height is compared again. At 200 dpi an 11-inch page
    // needs 2200 + 600 = 2800 rows below a found top edge, and 4600 without one.
    if (!info.nIsFinished &&
        image.rows.Height() < (image.nHaveCropTop ? nEnough : search.Down(LONGEST_PAPER + LOOK_AHEAD))) {
        QM_LOG(ENGINE_STEP,
               "[Waiting] Cropping Top failed or too short input image. pInfo->nIsFinished=0, pImage->nHaveCropTop=%d, "
               "pImage->nHeight=%d\n",
               image.nHaveCropTop, image.rows.Height());
        return {};
    }
    if (!FindPage(search))
        return {MSG_LOWMEMORY};
    const int nEOP = EndOfPage(search);
    if (nEOP <= 0)
        return {};
    return HandOut(image, info, info.nDoCrop ? search.paper : Span{0, image.rows.Width()}, nEOP, room);
}

// If all rows fit the room, the finished answer becomes MSG_NOTHINGFOUND, with the page still in
// the room. If not, it stays a success, and as nCurrentPage is now 1, later calls fetch the rest
// through CutPage.
EngineAnswer HandOutAll(CFPImage &image, const CFPInfo &info, PageRoom &room)
{
    QM_LOG(ENGINE_STEP, "[Finished] Detect document failed! Return the original image.\n");
    const int nHeight = image.rows.Height();
    const EngineAnswer answer =
        nHeight > 0 ? HandOut(image, info, {0, image.rows.Width()}, nHeight, room) : EngineAnswer{MSG_SUCCESS, true};
    return answer.nIsOutputFinished ? EngineAnswer{MSG_NOTHINGFOUND, true} : answer;
}

EngineAnswer Work(CFPImage &image, const CFPInfo &info, const ConstPage &strip, Resolution resolution, PageRoom &room)
{
    if (resolution.nX < LOWEST_RESOLUTION || resolution.nY < LOWEST_RESOLUTION)
        return Refuse(MSG_NOTSUPPORT);
    const bool bOnlyCollects = info.nIsFinished && strip.IsEmpty();
    // With no stream, or with every row given out, a collecting call is answered as finished
    // before the strip is looked at.
    if (bOnlyCollects && (!image.rows || (image.nCurrentPage > 0 && image.rows.Height() == 0))) {
        QM_LOG(ENGINE_STEP, "[Finished] Procedure has finished already. pInfo->nIsFinished=1\n");
        return {MSG_SUCCESS, true};
    }
    if (image.rows ? strip.format != image.rows.PixelFormat() : strip.nWidth < Dots(1, resolution.nX))
        return Refuse(MSG_BADPARAMETER);
    if (!TakeStrip(image, info, strip, resolution))
        return {MSG_LOWMEMORY};
    return bOnlyCollects && image.nCurrentPage == 0 ? HandOutAll(image, info, room) : CutPage(image, info, room);
}

void LogRequest(int nSide, const CFPInfo &info, const ConstPage &strip, Resolution resolution)
{
    QM_LOG(ENGINE_DECISION, "In: nSide=%d, nIsFinished=%d\n", nSide, info.nIsFinished);
    QM_LOG(ENGINE_DECISION, "In: nPaperLength=%d, nDoDetectHoles=%d, nHolesNum=%d\n", info.nPaperLength,
           info.nHolesNum > 0, info.nHolesNum);
    QM_LOG(ENGINE_DECISION, "In: nOverlappedT=%d, nOverlappedB=%d\n", info.nOverlappedT, info.nOverlappedB);
    QM_LOG(ENGINE_DECISION, "In: nDoSetBackground=1, nBackgroundLum=%d, nBackgroundLumDiff=%d\n", info.backing.nLum,
           info.backing.nLumDiff);
    QM_LOG(ENGINE_DECISION, "In: nDoCrop=%d, nCutMode=%d\n", info.nDoCrop, int(info.nCutMode));
    QM_LOG(ENGINE_DECISION, "In: pSrc=%p\n", strip.pPixels);
    QM_LOG(ENGINE_DECISION, "In: nWidth=%d, nHeight=%d, nWidthStep=%d\n", strip.nWidth, strip.nHeight,
           strip.nBytesPerLine);
    QM_LOG(ENGINE_DECISION, "In: nResolutionX=%d, nResolutionY=%d\n", resolution.nX, resolution.nY);
}

void LogStream(const CFPImage &image)
{
    constexpr LogForm STATE = {LOG_VALUES, "QMCFPContFormPaper"};
    const Backing backing = image.backing.value_or(Backing());
    QM_LOG(STATE,
           "Out: pImage->nCurrentPage=%d, pImage->nHaveCropTop=%d, pImage->nDoGetCropEOP=%d, pImage->nCropEOP=%d\n",
           image.nCurrentPage, image.nHaveCropTop, image.nCropEOP.has_value(), image.nCropEOP.value_or(0));
    QM_LOG(STATE, "Out: pImage->nDoGetBackground=%d, pImage->nBackgroundLum=%d, pImage->nBackgroundLumDiff=%d\n",
           image.backing.has_value(), backing.nLum, backing.nLumDiff);
    QM_LOG(STATE, "Out: pImage->nWidth=%d, pImage->nHeightTop=%d, pImage->nHeight=%d, pImage->nHeightMax=%d\n",
           image.rows.Width(), image.rows.HeightTop(), image.rows.Height(), image.rows.Room());
}
} // namespace

// The known end of the paper moves with the rows. Where the page ran past it, it is held at 0:
// 2150 - 2200 becomes 0, which HandOut takes as finished. The profile is cleared because its
// entries belong to the old row numbers.
void cfpImageShift(CFPImage &image, const CFPInfo &info, int nRows)
{
    LogScope scope(LOG_INNER, LOG_HERE, MESSAGES);
    const int nShift = image.rows.Shift(nRows, info.nOverlappedT);
    if (image.nCropEOP)
        *image.nCropEOP -= nShift;
    if (image.nCropEOP && nShift > 0)
        image.nCropEOP = std::max(*image.nCropEOP, 0);
    image.seen.profile.Clear();
}

void QMCFPReset(CFPImage &image, int nSide)
{
    LogScope scope(LOG_ENGINE, LOG_HERE, MESSAGES);
    QM_LOG(LOG_COM, "In: nSide=%d\n", nSide);
    image = {};
}

EngineAnswer QMCFPContFormPaper(CFPImage &image, int nSide, const CFPInfo &info, const ConstPage &strip,
                                Resolution resolution, PageRoom &room)
{
    LogScope scope(LOG_ENGINE, LOG_HERE, MESSAGES);
    LogRequest(nSide, info, strip, resolution);
    const EngineAnswer answer = Work(image, info, strip, resolution, room);
    // A collecting call that brings no page would bring none when repeated, so the side is reset
    // although the answer does not say finished; the next such call finds no stream and gets that
    // answer from Work.
    const bool bFailed = answer.nMessage < MSG_SUCCESS,
               bNothingLeft = info.nIsFinished && strip.IsEmpty() && !room.page;
    if (bFailed || answer.nIsOutputFinished || bNothingLeft) {
        QM_LOG(LOG_ENGINE, "%s!! Reset the %d side.\n", bFailed ? "Error" : "Out: Finished", nSide);
        QMCFPReset(image, nSide);
    }
    LogStream(image);
    QM_LOG_VALUES(LOG_ENGINE, __func__, "Out", {"pnIsOutputFinished[0]", answer.nIsOutputFinished},
                  {"pnDoGetDesImage[0]", bool(room.page)}, {"pnDesWidth[0]", room.page.nWidth},
                  {"pnDesHeight[0]", room.page.nHeight}, {"pnDesWidthStep[0]", room.page.nBytesPerLine});
    scope.Out(answer.nMessage);
    return answer;
}
} // namespace formpaper
