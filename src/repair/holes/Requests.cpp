// The three requests, over one search and one filling. The search runs at 200 dpi (WorkMaps.cpp, Candidates.cpp,
// Detection.cpp), so its boxes are good to a pixel of that size; they are widened to take in the shadow of the rim.
#include "image/Destination.h"
#include "image/PixelFormats.h"
#include "repair/holes/Steps.h"
#include "repair/Pixels.h"
#include "repair/PunchHoles.h"

using namespace holes;
using repair::LINES;
using repair::NoMemory;

namespace
{
// The level 50 lies above the 40 up to which PHRInfo::IsSensitive() lets smaller and rougher
// shapes count, so a plain detection goes without them. The repair request only logs it, as it
// does not search.
constexpr int DETECTION_LEVEL = 50;
constexpr int LEAST_RESOLUTION = 50; // below it the working copy would be many times the page

constexpr LogWording DETECTION = {
    .szIn = "Punch Hole Detection start.\n", .szOut = "Punch Hole Detection End.\n", .head = LogHead::PLACE};
constexpr LogWording REMOVAL = {
    .szIn = "Punch Hole Removel start.\n", .szOut = "Punch Hole Removal End.\n", .head = LogHead::PLACE};

// Called before anything is checked, so the values of a refused request are in the log too. The
// level is logged as the caller gave it, before PHRMain limits it to 0 to 100.
void LogRequest(const PunchedPage &punched, int nSensitiveLevel)
{
    const std::pair<const char *, int> values[] = {
        {"ImageWidth", punched.page.nWidth},  {"ImageHeight", punched.page.nHeight},
        {"Resolution", punched.nResolution},  {"SrcColorMode", int(punched.page.format)},
        {"BGColorR", punched.backing.byRed},  {"BGColorG", punched.backing.byGreen},
        {"BGColorB", punched.backing.byBlue}, {"SensitiveLevel", nSensitiveLevel}};
    for (const auto &[szName, nValue] : values)
        QM_LOG(LINES, "%s = %d\n", szName, nValue);
}

// Both the search and the repair of given boxes pass through here before they touch a pixel. Only
// the first fault is logged; 50 dpi is still accepted, 49 is not.
bool IsUsable(const PunchedPage &punched)
{
    if (!repair::IsGrayOrColor(punched.page.format))
        QM_LOG(LINES, "Error! Bad value of source image color mode.\n");
    else if (punched.nResolution < LEAST_RESOLUTION)
        QM_LOG(LINES, "Error! Bad value of resolution.\n");
    else
        return true;
    return false;
}

void LogCounts(const HoleLists &lists)
{
    const std::pair<const char *, int> counts[] = {{"SquareHole", lists.squares.Count()},
                                                   {"CircleHole", lists.circles.Count()},
                                                   {"EllipseHole", lists.ellipses.Count()},
                                                   {"DoublePunchHole", lists.doubles.Count()},
                                                   {"IrregularHole", lists.irregular.Count()}};
    for (const auto &[szKind, nCount] : counts)
        if (nCount > 0)
            QM_LOG(LINES, "Detected %d %s.\n", nCount, szKind);
}

// Turns places at 200 dpi into places in the source, then widens them. At 300 dpi on a light
// backing the margin is 300 * 0.0472 = 14 pixels, on a dark one 5; at 100 dpi a dark one would
// give 1, so the least of 3 applies. Boxes may reach over the edge of the page afterwards; the
// filling cuts its windows to the page.
void ScaleToSource(HoleLists &lists, int nResolution, bool bDarkBacking)
{
    // In inches: 0.5 mm, and 1.2 mm on a light backing, where the shadow shows.
    const int nMargin = std::max(int(nResolution * (bDarkBacking ? 0.01968503937007874 : 0.047244094488188976)), 3);
    // A factor in 1/1024: 300 dpi gives 1536. Columns 100 to 149 become 150 to 223, and with a
    // margin of 14 they end as 136 to 237.
    const std::int64_t llScale = (nResolution << 10) / WORK_DPI;
    const auto scale = [=](Box &box) {
        for (int *pn : {&box.left, &box.top, &box.right, &box.bottom})
            *pn = int(llScale * *pn >> 10);
        // Grown only after scaling, because the margin is already in pixels of the source.
        box = box.Grown(nMargin);
    };
    for (HoleList *pList : {&lists.squares, &lists.circles, &lists.ellipses})
        for (PHRHoleBox &hole : *pList)
            scale(hole.box);
    for (PHRDoubleHoleBox &hole : lists.doubles) {
        scale(hole.first);
        scale(hole.second);
    }
    for (PHRHoleBox &hole : lists.irregular)
        scale(hole.box);
}

// Makes the lists, with boxes in pixels of the source.
int FindHoles(const PunchedPage &punched, int nSensitiveLevel, Buffer<HoleLists> &lists)
{
    if (!IsUsable(punched))
        return ERR_BADVALUE;
    const Rgb backing = punched.backing;
    // The three values fill backing, BGGray and SensitiveLevel in the order of their declaration.
    // The maps stay empty until PrepareWorkMaps has run, so it must come before the search for
    // candidates.
    PHRInfo info{backing, WeighGray(backing.byRed, backing.byGreen, backing.byBlue), nSensitiveLevel};
    QM_LOG(LINES, "Preprocess start.\n");
    if (const int nResult = PrepareWorkMaps(punched.page, punched.nResolution, info))
        return nResult;
    QM_LOG(LINES, "Preprocess end\n");
    SCContourContext contours;
    if (const int nResult = FindCandidates(info, contours))
        return nResult;

    QM_LOG(LINES, "Create buffer start.\n");
    // Zeroed memory means a count of 0 in each list. On a failure before this line the caller's
    // buffer has not been filled, hence lists[0] may be used only after a result of 0.
    lists = MakeBuffer<HoleLists>(1, ZERO_FILLED);
    if (!lists)
        return NoMemory(LOG_HERE);
    QM_LOG(LINES, "Create buffer end.\n");

    QM_LOG(LINES, "Hole detection start.\n");
    if (const int nResult = PHRHoleDetect(info, contours, lists[0])) {
        QM_LOG(LINES, "Error! Hole detection memory no enough.\n");
        return nResult;
    }
    LogCounts(lists[0]);
    QM_LOG(LINES, "Hole detection end.\n");
    // Comes last: until here the boxes must match the work maps, which are at 200 dpi.
    ScaleToSource(lists[0], punched.nResolution, info.IsDark());
    return 0;
}

// The destination is left to be handed over.
int FillHoles(const ConstPage &src, const HoleLists &lists, Destination &destination)
{
    if (const Outcome made = destination.Make(src.nWidth, src.nHeight, src.format); made.Failed())
        return made == NO_MEMORY ? NoMemory(LOG_HERE) : made.lResult;
    // PHRHoleRepair changes the page it is given and reads the surroundings of a hole from that
    // same page, so the whole picture has to be there first.
    CopyPixels(src, destination.page);
    return PHRHoleRepair(destination.page, lists);
}

// The edges go over unchanged: for the caller too, right and bottom are the last column and row of
// a box, not one past them.
PHRBox ForCaller(const Box &box)
{
    return {box.left, box.top, box.right, box.bottom};
}

Box FromCaller(const PHRBox &box)
{
    return {box.left, box.top, box.right, box.bottom};
}

// The block has room for PHR_MAX_HOLES boxes however few are found, so an empty list still gives a
// block and not a null pointer, which IsComplete would refuse later. Entries past the count are
// not filled in. A null result means that memory ran out.
Buffer<PHRBox> BlockOf(const HoleList &holes)
{
    Buffer<PHRBox> block = MakeBuffer<PHRBox>(PHR_MAX_HOLES);
    for (int i = 0; block && i < holes.Count(); ++i)
        block[i] = ForCaller(holes[i].box);
    return block;
}

// Irregular holes are not handed out, so a detection followed by PHRMainHoleRepair leaves them
// unfilled, while PHRMain fills them.
int HandOut(const HoleLists &lists, PHRHoleList *pHoleList)
{
    *pHoleList = {};
    Buffer<PHRBox> squares = BlockOf(lists.squares), circles = BlockOf(lists.circles),
                   ellipses = BlockOf(lists.ellipses);
    Buffer<PHRBoxPair> doubles = MakeBuffer<PHRBoxPair>(PHR_MAX_HOLES);
    if (!squares || !circles || !ellipses || !doubles)
        return NoMemory(LOG_HERE);
    // The blocks are released to the caller only once all four exist. If one is lacking, the
    // record stays empty and the buffers keep what they own.
    for (int i = 0; i < lists.doubles.Count(); ++i)
        doubles[i] = {ForCaller(lists.doubles[i].first), ForCaller(lists.doubles[i].second)};
    *pHoleList = {squares.release(),     circles.release(),     ellipses.release(),     doubles.release(),
                  lists.squares.Count(), lists.circles.Count(), lists.ellipses.Count(), lists.doubles.Count()};
    return 0;
}

// All four pointers are required, even where the count is 0. Counts of 0 throughout are accepted
// and lead to a plain copy of the page. The upper limit is the size of the blocks that HandOut
// makes, and also the room in the lists.
bool IsComplete(const PHRHoleList &given)
{
    const auto [nLeast, nMost] =
        std::minmax({+given.nSquareNum, +given.nCircleNum, +given.nEllipseNum, +given.nDoubleNum});
    if (!given.pSquareBox || !given.pCircleBox || !given.pEllipseBox || !given.pDoubleBox)
        QM_LOG(LINES, "Error! Box Buffer is NULL.\n");
    else if (nLeast < 0 || nMost > PHR_MAX_HOLES)
        QM_LOG(LINES, "Error! Bad number of boxes.\n");
    else
        return true;
    return false;
}

// Relies on IsComplete having checked pointers and counts. The boxes are already in pixels of the
// source and widened, so they do not go through ScaleToSource again. The score of 0 is a mere
// filler, as the filling does not look at scores.
void TakeIn(const PHRHoleList &given, HoleLists &lists)
{
    const auto take = [](const PHRBox *pBoxes, int nCount, HoleList &holes) {
        for (int i = 0; i < nCount; ++i)
            holes.Add({FromCaller(pBoxes[i]), 0});
    };
    take(given.pSquareBox, given.nSquareNum, lists.squares);
    take(given.pCircleBox, given.nCircleNum, lists.circles);
    take(given.pEllipseBox, given.nEllipseNum, lists.ellipses);
    for (int i = 0; i < given.nDoubleNum; ++i)
        lists.doubles.Add({FromCaller(given.pDoubleBox[i].first), FromCaller(given.pDoubleBox[i].second), 0});
}

// The pointers are cleared first: a record that cannot be written keeps its blocks.
void FreeBlocks(const PHRHoleList &given, PHRHoleList *pHoleList)
{
    *pHoleList = {nullptr,          nullptr,          nullptr,           nullptr,
                  given.nSquareNum, given.nCircleNum, given.nEllipseNum, given.nDoubleNum};
    // The pointers are still known here because given is the caller's copy of the record, not the
    // record just cleared.
    FreeMemory(given.pSquareBox);
    FreeMemory(given.pCircleBox);
    FreeMemory(given.pEllipseBox);
    FreeMemory(given.pDoubleBox);
}
} // namespace

// After a success the four blocks belong to the caller, who can pass the record on to
// PHRMainHoleRepair to have them freed. If the search fails, the record is not touched.
int PHRMainHoleDetection(const PunchedPage &punched, PHRHoleList *pHoleList)
{
    const LogScope scope(LOG_API, LOG_HERE, DETECTION);
    LogRequest(punched, DETECTION_LEVEL);
    Buffer<HoleLists> lists;
    if (const int nResult = FindHoles(punched, DETECTION_LEVEL, lists))
        return nResult;
    QM_LOG(LINES, "Hole repair change start.\n");
    if (const int nResult = HandOut(lists[0], pHoleList))
        return nResult;
    QM_LOG(LINES, "Hole repair change end.\n");
    return 0;
}

// Search and filling in one go; the lists never leave this function, so no record has to be made
// or freed.
int PHRMain(const PunchedPage &punched, int nSensitiveLevel, std::uint8_t **pDes)
{
    const LogScope scope(LOG_API, LOG_HERE, REMOVAL);
    LogRequest(punched, nSensitiveLevel);
    Buffer<HoleLists> lists;
    if (const int nResult = FindHoles(punched, std::clamp(nSensitiveLevel, 0, 100), lists))
        return nResult;
    QM_LOG(LINES, "Hole repair start.\n");
    Destination destination(pDes, punched.page);
    if (const int nResult = FillHoles(punched.page, lists[0], destination))
        return nResult;
    // Handed over only when the filling has succeeded.
    destination.HandOver();
    QM_LOG(LINES, "Hole repair end.\n");
    return 0;
}

int PHRMainHoleRepair(const PunchedPage &punched, PHRHoleList *pHoleList, std::uint8_t **pDes)
{
    const LogScope scope(LOG_API, LOG_HERE, DETECTION);
    LogRequest(punched, DETECTION_LEVEL);
    // A copy, since FreeBlocks overwrites the record and needs the old pointers afterwards.
    const PHRHoleList given = *pHoleList;
    if (!IsComplete(given))
        return ERR_ENGINE;
    if (!IsUsable(punched))
        return ERR_BADVALUE;
    const Buffer<HoleLists> lists = MakeBuffer<HoleLists>(1, ZERO_FILLED);
    if (!lists)
        return NoMemory(LOG_HERE);
    TakeIn(given, lists[0]);
    Destination destination(pDes, punched.page);
    if (const int nResult = FillHoles(punched.page, lists[0], destination))
        return nResult;
    // Reached only after a successful fill: on each earlier return the caller keeps the blocks and
    // can try again. Afterwards the pointers are null, so a second call with the same record is
    // refused by IsComplete and nothing is freed twice.
    FreeBlocks(given, pHoleList);
    destination.HandOver();
    return 0;
}
