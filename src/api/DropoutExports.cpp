// The exports that drop colours from a page, or keep only one, and the choice of the method that a request asks for.
#include "api/DropoutExports.h"

#include "api/DropoutWorkingCopy.h"
#include "api/ExportFrame.h"
#include "bilevel/g4/G4Tiff.h"
#include "color/dropout/Dropout.h"
#include "image/DebugImage.h"

#include <algorithm>

namespace
{
// ---- What all four do ----

const char *ExitText(Outcome outcome, const NIDATA &ni)
{
    const DropoutRequest request = DropoutRequestOf(ni);
    switch (outcome.lResult) {
    case ERR_ILLEGALINPUTBUFFER:
        return "Fail-ERR_ILLEGALINPUTBUFFER";
    case ERR_BADVALUE:
        return "Fail-ERR_BADVALUE";
    case ERR_LOWMEMORY:
        return "Fail-ERR_LOWMEMORY";
    case ERR_NOTSUPPORT:
        // RouteToColor refuses the automatic filter, and the log names that reason. The request is
        // read from the record as the body left it.
        return request.format == Format::RGB && request.byColorFilter == COLORFILTER_AUTO
                   ? "Fail-ERR_NOTSUPPORT mode=4 or 5 not support color output!"
                   : "Fail-ERR_NOTSUPPORT";
    default:
        return outcome.Failed() ? "Fail" : "Success";
    }
}

// The body takes the record.
template <class Body> std::int32_t RunDropout(const Export &call, Body body)
{
    // Both log lines belong to the guarded body. If Enter fails neither appears, and if the body
    // faults only the first does; the frame logs the end of the call in either case.
    return ExportFrame::Run(call, [&](ExportFrame &frame) {
        QM_LOG_FROM(LOG_API, call.place, "in: \n");
        const Outcome outcome = body(frame.ni);
        QM_LOG_FROM(LOG_API, call.place, "out(%s) \n", ExitText(outcome, frame.ni));
        return outcome;
    });
}

enum class Depths { ONLY_24, ALSO_32 };

// The first test that fails decides the result, so a null pDes is reported only when the rest of
// the request is good. RowsAsGiven relies on the depth test here.
Outcome CheckRequest(const std::uint8_t *pSrc, std::uint8_t **pDes, const NIDATA &ni, Depths depths)
{
    const NIINIMAGE &in = ni.InImage;
    if (!pSrc)
        return NO_BUFFER;
    // Compared as a number: each mode from COLORIMAGE up passes, and BitsPerPixel then decides
    // about the depth.
    if (in.ScanMode < COLORIMAGE)
        return BAD_WITHOUT_COLOR;
    if (in.BitsPerPixel != 24 && (in.BitsPerPixel != 32 || depths == Depths::ONLY_24))
        return BAD_BITS;
    // The widest row is 8 * 65535 = 524280 pixels. One pixel more needs 65536 bytes, which a
    // 16-bit field would store as 0.
    if (FormatOfMode(ni.OutImage.OutMode) == Format::BW && in.Pixel > 8 * UINT16_MAX) // more than BW.BytesPerLine holds
        return BAD_DATA;
    return pDes ? SUCCESS : NO_BUFFER;
}

// The source, with no more pixels in a row than InImage.BytesPerLine has room for.
ConstPage RowsAsGiven(const std::uint8_t *pSrc, NIDATA ni)
{
    // CheckRequest must have passed, or a depth below 8 would divide by zero. At 24 bits, 3000
    // bytes have room for 1000 pixels, so a Pixel of 1010 becomes 1000. When BytesPerLine is 0 or
    // less than one pixel, the room is 0 and Pixel stays as given. The unary plus hands std::min a
    // value instead of a reference to the field.
    if (const std::uint32_t unRoom = ni.InImage.BytesPerLine / (ni.InImage.BitsPerPixel / 8))
        ni.InImage.Pixel = std::min(+ni.InImage.Pixel, unRoom);
    return SourcePage(pSrc, ni);
}

// Compares the whole of OutMode: with a flag set beside the mode it is neither.
bool IsGrayOrBW(const NIDATA &ni)
{
    return ni.OutImage.OutMode == BWIMAGE || ni.OutImage.OutMode == GRAYIMAGE;
}

void DumpResult(const char *szName, const std::uint8_t *pResult, const NIDATA &ni)
{
    // Size and format are taken from OutImage, so the dropout must have written its result size
    // into ni before this call.
    const NIOUTIMAGE &out = ni.OutImage;
    SaveDebugImage(0, PackedView(pResult, int(out.ImageWidth), int(out.ImageHeight), FormatOfMode(out.OutMode)),
                   ResolutionOf(ni), szName);
}

Outcome Deliver(Outcome outcome, std::uint8_t **pDes, NIDATA &ni, const char *szDump)
{
    if (outcome.Failed())
        return outcome;
    // The dump comes before the Group 4 step because it reads *pDes as plain rows of pixels, which
    // the memory may no longer hold afterwards.
    DumpResult(szDump, *pDes, ni);
    // Only lResult is replaced, so the status is still the one that the dropout gave.
    if (ni.OutImage.OutMode == BWIMAGE && AsksForG4(ni))
        outcome.lResult = SaveResultAsG4(ni, pDes);
    return outcome;
}

// ---- The routes of AdvColorDrop2 and AdvColorDrop3 ----

enum class Route { NONE, SINGLE, CUSTOM, FAST, QUALITY };

// Indexed by the value of Route, so the names must stay in the order of the enumerators.
constexpr const char *ROUTE_NAMES[] = {"", "DoAdvColorDrop", "AutoColorDropout-Custom Mode",
                                       "AutoColorDropout-Fast Mode", "AutoColorDropout-Quality Mode"};

// A custom filter needs just some bit of AdvDrop, not ADVDROP_ON. No filter at all gives SINGLE
// even when AdvDrop is 0. The other filters need ADVDROP_ON: alone it gives SINGLE, with a speed
// flag one of the automatic methods.
Route RouteToGrayOrBW(std::uint8_t byAdvDrop, std::uint8_t byFilter)
{
    if (byFilter == COLORFILTER_CUSTOM)
        return byAdvDrop ? Route::CUSTOM : Route::NONE;
    if (byFilter == COLORFILTER_NONE || byAdvDrop == ADVDROP_ON)
        return Route::SINGLE;
    if (!(byAdvDrop & ADVDROP_ON))
        return Route::NONE;
    // With both speed flags set, fast wins. A bit beside ADVDROP_ON that is neither of the two
    // gives NONE.
    return byAdvDrop & ADVDROP_FAST ? Route::FAST : byAdvDrop & ADVDROP_QUALITY ? Route::QUALITY : Route::NONE;
}

// Differs from the gray table in more than the filters it refuses: no filter leads to SINGLE here,
// and both speed flags together are refused for a filter outside the three channels.
Route RouteToColor(std::uint8_t byAdvDrop, std::uint8_t byFilter)
{
    if (byFilter == COLORFILTER_CUSTOM)
        return byAdvDrop ? Route::CUSTOM : Route::NONE;
    if (!(byAdvDrop & ADVDROP_ON) || byFilter == COLORFILTER_AUTO)
        return Route::NONE;
    const bool bFast = byAdvDrop & ADVDROP_FAST, bQuality = byAdvDrop & ADVDROP_QUALITY;
    // For a channel, ADVDROP_ON without a speed flag means the fast method, while either speed
    // flag turns the request into a custom colour. The range test takes in whatever lies between
    // the red and blue constants, so they must keep enclosing the channels and nothing else.
    if (byFilter >= COLORFILTER_RED && byFilter <= COLORFILTER_BLUE)
        return bFast || bQuality ? Route::CUSTOM : Route::FAST;
    return bFast && bQuality ? Route::NONE : Route::FAST; // the fast method then refuses the filter, with status 0
}

Route RouteOf(const char *szExport, const NIDATA &ni)
{
    const NIOUTIMAGE &out = ni.OutImage;
    const DropoutRequest request = DropoutRequestOf(ni);
    QM_LOG_AS(LOG_API, szExport,
              ": IsFastMode = 0, mode = %d , BW.AdvDrop= %d , Gray.AdvDrop= %d ,OutImage.OutMode= %d, "
              "OutImage.BW.DropThreshold= %d, OutImage.Gray.DropThreshold= %d, \n pNi->InImage.BackgroundColor = %d, "
              "pNi->OutImage.AutoCrop = %d \n",
              request.byColorFilter, out.BW.AdvDrop, out.Gray.AdvDrop, out.OutMode, out.BW.DropThreshold,
              out.Gray.DropThreshold, ni.InImage.BackgroundColor, out.AutoCrop);
    if (request.format == Format::NONE)
        return Route::NONE;
    // RGB output alone takes the colour table; each other format that got past the test above
    // shares the one for gray and black and white.
    return (request.format == Format::RGB ? RouteToColor : RouteToGrayOrBW)(request.byAdvDrop, request.byColorFilter);
}

void LogBeforeScaling(const LogPlace &entry, const NIDATA &ni, bool bFine)
{
    const NIINIMAGE &in = ni.InImage;
    QM_LOG_FROM(LOG_PLAIN, entry,
                "In(Before):\n ScanMode=%d, BitsPerPixel=%d, BytesPerLine=%d, ImageWidth=%d, ImageHeight=%d, XRes=%d, "
                "YRes=%d, pNi->OutImage.BW.BytesPerLine=%d\n",
                in.ScanMode, in.BitsPerPixel, in.BytesPerLine, in.Pixel, in.Line, in.XRes, in.YRes,
                ni.OutImage.BW.BytesPerLine);
    LogDropoutSettings(entry, "(Before)", ni);
    QM_LOG_FROM(LOG_API, entry, ": IsMorethan300dpi=%d \n", bFine);
}

// What is settled before pixels are touched. colors is a reference, so the structure must outlive
// the trip, and what is stored in it later is still seen. AdvColorDrop2 depends on that: it fills
// in its colour after building the trip.
struct Trip {
    const char *szExport;
    Route route;
    CustomColorStructure &colors; // of Route::CUSTOM
};

Outcome CallDropout(const Trip &trip, const std::uint8_t *pSrc, std::uint8_t **pDes, NIDATA &ni)
{
    const bool bAutomatic = trip.route == Route::FAST || trip.route == Route::QUALITY;
    // The automatic methods get the page at its full recorded width. The others get rows cut to
    // what BytesPerLine has room for.
    const ConstPage given = bAutomatic ? SourcePage(pSrc, ni) : RowsAsGiven(pSrc, ni);
    // A 32-bit page with content goes through PackedWithoutPad first; other pages are passed on as
    // they are, without a copy. src holds that copy, so it has to live until the dropout returns.
    const PackedPage src =
        given.Bits() == 32 && !given.IsEmpty() ? PackedWithoutPad(given) : PackedPage{given, nullptr};
    if (!src)
        return NO_MEMORY;
    if (bAutomatic)
        return AutoColorDropout(src, pDes, trip.route == Route::FAST ? DropoutSpeed::FAST : DropoutSpeed::QUALITY, ni);
    return trip.route == Route::CUSTOM ? DoAdvColorDrop_CustomMode(src, pDes, trip.colors, ni)
                                       : DoAdvColorDrop(src, pDes, ni);
}

// Keep the parameters the same as those of TakeRouteAt300Dpi: AdvColorDrop2 picks one of the two
// with a conditional expression and calls it.
Outcome TakeRoute(const Trip &trip, const std::uint8_t *pSrc, std::uint8_t **pDes, NIDATA &ni)
{
    QM_LOG_AT(LOG_API, "%s-%s in: \n", trip.szExport, ROUTE_NAMES[int(trip.route)]);
    const Outcome outcome = CallDropout(trip, pSrc, pDes, ni);
    QM_LOG_AT(LOG_API, "%s-%s out: \n", trip.szExport, ROUTE_NAMES[int(trip.route)]);
    return outcome;
}

Outcome TakeRouteAt300Dpi(const Trip &trip, const std::uint8_t *pSrc, std::uint8_t **pDes, NIDATA &ni)
{
    const ConstPage src = SourcePage(pSrc, ni);
    DropoutWorkingCopy copy;
    if (const Outcome made = copy.Make(src, ni); made.Failed())
        return made;
    // The dropout gets the copy's own record and, as its destination, the room that Make set
    // aside. What it writes into the record therefore stays in copy.ni, and the caller's pDes is
    // not touched before ScaleBack.
    const Outcome dropped = TakeRoute(trip, copy.page.pPixels, &copy.result.pPixels, copy.ni);
    if (dropped.Failed())
        return dropped;
    const Outcome scaled = copy.ScaleBack(src, pDes, ni);
    // When both steps succeed, the dropout's outcome is returned and not that of the scaling, so
    // its status is kept.
    return scaled.Failed() ? scaled : dropped;
}

// Only the first colour of a list is dropped. White ends the list.
CustomColor FirstColorOf(const std::uint8_t *pList, int nThreshold)
{
    // The three values ANDed give 255 only if each is 255. (255, 255, 254) gives 254 and counts as
    // a colour. For white the colour returned is zeroed.
    if ((pList[0] & pList[1] & pList[2]) == 255)
        return {};
    QM_LOG_AT(LOG_API, " Input Color=(%d, %d, %d)\n", pList[0], pList[1], pList[2]);
    // The threshold counts backwards: 0 gives 100, 4 gives 80, and from 20 on the result is 0.
    // Without the lower bound a threshold of 30 would give -50, which turns into 206 in a byte.
    return {pList[0], pList[1], pList[2], std::uint8_t(std::max(100 - 5 * nThreshold, 0)), 255, {}};
}

// For AdvColorKeep, the filter of a channel means the hues round that channel's pure colour. So the request is
// rewritten as a custom colour: pure red, green or blue with a tolerance of 20.
template <class Request> void AskForKeep(Request &request)
{
    // The filter is read before the field is overwritten with COLORFILTER_CUSTOM, since the three
    // values below still depend on it. Green, for example, gives (0, 255, 0).
    const int nFilter = request.ColorFilter;
    request.AdvDrop = ADVDROP_ON;
    // For another filter only AdvDrop is changed; its colour and tolerance stay the caller's.
    if (nFilter < COLORFILTER_RED || nFilter > COLORFILTER_BLUE)
        return;
    request.ColorFilter = COLORFILTER_CUSTOM;
    request.RDropValue = nFilter == COLORFILTER_RED ? 255 : 0;
    request.GDropValue = nFilter == COLORFILTER_GREEN ? 255 : 0;
    request.BDropValue = nFilter == COLORFILTER_BLUE ? 255 : 0;
    request.DropTolerance = 20;
}
} // namespace

Outcome INT_AdvColorDrop(const std::uint8_t *pSrc, std::uint8_t **pDes, NIDATA &ni)
{
    if (const Outcome checked = CheckRequest(pSrc, pDes, ni, Depths::ONLY_24); checked.Failed())
        return checked;
    const Outcome dropped = DoAdvColorDrop(RowsAsGiven(pSrc, ni), pDes, ni);
    // Output in colour, or in a mode with a flag beside it, goes back as it is: no dump and no
    // Group 4.
    return IsGrayOrBW(ni) ? Deliver(dropped, pDes, ni, "AdvColorDrop_out.tif") : dropped;
}

int32_t AdvColorDrop(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *, int32_t *pStatus)
{
    return RunDropout({LOG_HERE, pSrc, pNi, pStatus, {.szSourceDump = "AdvColorDrop_in.tif"}},
                      [&](NIDATA &ni) { return INT_AdvColorDrop(pSrc, pDes, ni); });
}

int32_t AdvColorDrop2(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, const uint8_t *pColorList, int32_t *pStatus)
{
    const Export call{LOG_HERE, pSrc, pNi, pStatus, {.szSourceDump = "AdvColorDrop2_in.tif"}};
    return RunDropout(call, [&](NIDATA &ni) {
        if (const Outcome checked = CheckRequest(pSrc, pDes, ni, Depths::ALSO_32); checked.Failed())
            return checked;
        const bool bFine = DropoutWorkingCopy::IsNeeded(ni);
        // Logged before WriteFinalSize, which changes the BW.BytesPerLine shown here.
        LogBeforeScaling(call.place, ni, bFine);
        // On the way over 300 dpi the dropout writes its sizes into the copy's record, so the
        // caller's record gets the final ones here. This happens before the route is known, so a
        // refused request has them too.
        if (bFine)
            DropoutWorkingCopy::WriteFinalSize(ni);
        // Stays zeroed when a channel filter takes the custom route without a list. colors points
        // to it from the start, so the trip sees what FirstColorOf stores later.
        CustomColor color = {};
        CustomColorStructure colors{&color, 1};
        const Trip trip{call.place.szFunction, RouteOf(call.place.szFunction, ni), colors};
        if (trip.route == Route::NONE)
            return UNSUPPORTED_FUNCTION;
        if (trip.route == Route::CUSTOM) { // by the list or, in colour, by the channel of the filter
            const DropoutRequest request = DropoutRequestOf(ni);
            // The list may be missing if the filter names a channel, but a custom filter has no
            // other source for its colour.
            if (!pColorList && request.byColorFilter == COLORFILTER_CUSTOM)
                return NO_RECORD;
            if (pColorList)
                color = FirstColorOf(pColorList, request.byDropThreshold);
            QM_LOG_FROM(LOG_API, call.place, "In: DropNum = %d\n", colors.DropNum);
        }
        return Deliver((bFine ? TakeRouteAt300Dpi : TakeRoute)(trip, pSrc, pDes, ni), pDes, ni,
                       "AdvColorDrop2_out.tif");
    });
}

int32_t AdvColorDrop3(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, CustomColorStructure *pColors, int32_t *pStatus)
{
    const Export call{LOG_HERE, pSrc, pNi, pStatus, {.szSourceDump = "AdvColorDrop3_in.tif"}};
    return RunDropout(call, [&](NIDATA &ni) {
        if (const Outcome checked = CheckRequest(pSrc, pDes, ni, Depths::ALSO_32); checked.Failed())
            return checked;
        if (!pColors)
            return NO_RECORD;
        // Colour output is refused here without asking RouteOf, so of the two tables only the gray
        // one is used by this export.
        const Route route = IsGrayOrBW(ni) ? RouteOf(call.place.szFunction, ni) : Route::NONE;
        if (route == Route::NONE || (route == Route::CUSTOM && pColors->DropNum > MAX_CUSTOM_COLORS))
            return UNSUPPORTED_FUNCTION;
        // A null DropColor is accepted for an empty list. A list that is too long has already been
        // refused, whatever its pointer.
        if (route == Route::CUSTOM && pColors->DropNum > 0 && !pColors->DropColor)
            return NO_RECORD;
        // Runs at the resolution of the scan: this export makes no 300 dpi copy, and it hands on
        // the caller's own colour structure.
        return Deliver(TakeRoute({call.place.szFunction, route, *pColors}, pSrc, pDes, ni), pDes, ni,
                       "AdvColorDrop3_out.tif");
    });
}

int32_t AdvColorKeep(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *, int32_t *pStatus)
{
    const Export call{LOG_HERE, pSrc, pNi, pStatus, {.szSourceDump = "AdvColorKeep_in.tif"}};
    return RunDropout(call, [&](NIDATA &ni) {
        if (const Outcome checked = CheckRequest(pSrc, pDes, ni, Depths::ONLY_24); checked.Failed())
            return checked;
        // The rewriting is done in the frame's record, so the caller finds the custom colour in
        // its record after the call. Other output modes keep their request as it came.
        if (ni.OutImage.OutMode == BWIMAGE)
            AskForKeep(ni.OutImage.BW);
        else if (ni.OutImage.OutMode == GRAYIMAGE)
            AskForKeep(ni.OutImage.Gray);
        const Outcome kept = DoAdvColorKeep(RowsAsGiven(pSrc, ni), pDes, ni);
        // Deliver is not used here, so a request for Group 4 has no effect on this export.
        if (!kept.Failed() && IsGrayOrBW(ni))
            DumpResult("AdvColorKeep_out.tif", *pDes, ni);
        return kept;
    });
}
