// The two streams, the checks of a request, and what the engine's messages mean to the caller.
#include "carrier/formpaper/Engine.h"

namespace formpaper
{
namespace
{
// Turns a caller's request into one engine call. Feed has Check look at the request, picks the
// side's stream, prepares the room for a page, converts inches to rows with InfoOf and translates
// the engine's message into an outcome. The two streams live as long as the process and are
// changed by every call that reaches the engine, so calls for one side have to follow one another.
// cfpReset drops one side's stream and leaves the other alone.
constexpr float SHORTEST_PAPER = 1, SHORTEST_PAPER_WITH_HOLES = 2.5; // inches
constexpr int FEWEST_HOLES = 5, MOST_HOLES = 49;

// MSG_NOTHINGFOUND can come with a page, so a caller has to look at the page even when the outcome
// is not a success.
constexpr MessageOutcome OUTCOMES[] = {
    {MSG_NOTHINGFOUND, NOTHING_FOUND},
    {MSG_BADPARAMETER, BAD_DATA},
    {MSG_NOTSUPPORT, UNSUPPORTED_FUNCTION},
    {MSG_LOWMEMORY, NO_MEMORY},
};

// Never destroyed: threads may still be at work while the process ends.
constinit union Streams {
    CFPImage sides[2] = {};
    ~Streams() {}
} streams;

constexpr LogForm ENTRY_ERROR = {LOG_API, "cfpContFormPaper"};

// A count outside 5 to 49 turns the search for holes off and does not fail the request.
int HolesOf(const CFPRequest &request)
{
    return request.lHolesNum >= FEWEST_HOLES && request.lHolesNum <= MOST_HOLES ? request.lHolesNum : 0;
}

// A height of 0 passes, as a call that only collects pages has no rows to bring, but width and
// line length must fit even then. The longer minimum applies only to a usable hole count: 1.5-inch
// paper is refused with 5 holes and accepted with 4. A length that is NaN fails both comparisons
// and is bad data.
Outcome Check(const CFPRequest &request)
{
    const ConstPage &strip = request.strip;
    if (strip.Bits() < 8)
        return UNSUPPORTED_FUNCTION;
    if (strip.nWidth < 1 || strip.nHeight < 0 || strip.nBytesPerLine < BytesOfPixels(strip.nWidth, strip.format))
        return BAD_DATA;
    const float fShortest = HolesOf(request) ? SHORTEST_PAPER_WITH_HOLES : SHORTEST_PAPER;
    return request.fPaperLength >= fShortest && request.fPaperLength <= LONGEST_PAPER ? SUCCESS : BAD_DATA;
}

CFPInfo InfoOf(const CFPRequest &request, int nYResolution)
{
    const auto rowsOf = [=](float fInches) { return Rounded(float(nYResolution) * fInches); };
    // Overlaps are held to one inch: 1.5 inches at 300 dpi give 300 rows, and a negative value
    // gives 0.
    const auto overlapOf = [&](float fInches) {
        if (fInches >= LARGEST_OVERLAP)
            QM_LOG(ENGINE_WARNING, "Warning!! Reset the parameter.\n");
        return fInches > 0 ? rowsOf(std::min(fInches, float(LARGEST_OVERLAP))) : 0; // NaN gives none
    };
    if (request.lHolesNum > 0 && !HolesOf(request))
        QM_LOG(ENTRY_ERROR, "lHolesNum=%d, disable holes detection!\n", request.lHolesNum);
    return {.nIsFinished = request.bFinished,
            .nPaperLength = rowsOf(request.fPaperLength),
            .nHolesNum = HolesOf(request),
            .nOverlappedT = overlapOf(request.fOverlappedT),
            .nOverlappedB = overlapOf(request.fOverlappedB),
            .backing = {request.lBackgroundLum, request.lBackgroundLumDiff},
            .nDoCrop = request.bCrop,
            .nCutMode = request.cutMode};
}

void LogRequest(const CFPRequest &request)
{
    const ConstPage &strip = request.strip;
    QM_LOG_VALUES(
        LOG_STEP, "cfpContFormPaper", "In", {"lSide", request.bRearSide}, {"lDoFinished", request.bFinished},
        {"lDoCrop", request.bCrop}, {"lCutMode", int(request.cutMode)}, {"lBitsPerPixel", strip.Bits()},
        {"lChannelSeq", LayoutOf(strip.format).nSequence}, {"lDstChannelSeq", LayoutOf(request.pageFormat).nSequence},
        {"lWidth", strip.nWidth}, {"lHeight", strip.nHeight}, {"lBytesPerLine", strip.nBytesPerLine},
        {"lXResolution", request.resolution.nX}, {"lYResolution", request.resolution.nY},
        LOGGED_FIELD(request, fPaperLength), {"lDoDetectHoles", request.lHolesNum > 0},
        LOGGED_FIELD(request, lHolesNum), LOGGED_FIELD(request, fOverlappedT), LOGGED_FIELD(request, fOverlappedB));
    QM_LOG_AS(LOG_STEP, "cfpContFormPaper", "In: lDoSetBackground=1, lBackgroundLum=%d, lBackgroundLumDiff=%d\n",
              request.lBackgroundLum, request.lBackgroundLumDiff);
}

CFPAnswer Feed(const CFPRequest &request, std::uint8_t **pDes)
{
    // A request refused here, or by Prepare below, leaves the stream as it was, whereas a failure
    // in the engine resets the side.
    if (const Outcome checked = Check(request); checked.Failed()) {
        QM_LOG(ENTRY_ERROR, "Error!! Wrong parameters.\n");
        return {checked};
    }
    ConstPage strip = request.strip;
    // Without pixels the strip counts as empty, whatever height it names.
    if (!strip)
        strip.nHeight = 0;
    ReadEveryPage(strip.pPixels, strip.Extent());
    CFPImage &image = streams.sides[request.bRearSide];
    // A running stream keeps the resolution and width of its first strip, so paper length,
    // overlaps and room are worked out from those and agree with the rows already held.
    const int nYResolution = (image.rows ? image.resolution : request.resolution).nY;
    PageRoom room(pDes, request.pageFormat, image.rows ? image.rows.Width() : strip.nWidth, nYResolution);
    if (!room.Prepare())
        return {NO_MEMORY};
    const EngineAnswer answer =
        QMCFPContFormPaper(image, request.bRearSide, InfoOf(request, nYResolution), strip, request.resolution, room);
    // SS_NOPAGEFINISHED says that the stream is not used up; a page may come with it.
    const Outcome success = answer.nIsOutputFinished ? SUCCESS : Outcome{0, SS_NOPAGEFINISHED};
    return {OutcomeOf(answer.nMessage, OUTCOMES, success), room.page};
}
} // namespace
} // namespace formpaper

CFPAnswer cfpContFormPaper(const CFPRequest &request, std::uint8_t **pDes)
{
    QM_LOG(LOG_STEP, "In\n");
    formpaper::LogRequest(request);
    const CFPAnswer answer = formpaper::Feed(request, pDes);
    if (answer.page)
        QM_LOG_VALUES(LOG_STEP, __func__, "Out", {"plDoGetDstImage[0]", 1}, {"plDstWidth[0]", answer.page.nWidth},
                      {"plDstHeight[0]", answer.page.nHeight}, {"plDstBytesPerLine[0]", answer.page.nBytesPerLine});
    else
        QM_LOG(LOG_STEP, "Out: *pDst=%p\n", *pDes);
    LogEntryOutcome(answer.outcome, LOG_HERE);
    return answer;
}

void cfpReset(bool bRearSide)
{
    LogScope scope(LOG_COM, LOG_HERE, MESSAGES);
    QM_LOG(LOG_COM, "In: lSide=%d\n", bRearSide);
    formpaper::QMCFPReset(formpaper::streams.sides[bRearSide], bRearSide);
    scope.Out(0);
}
