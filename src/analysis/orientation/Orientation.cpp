/*
 * Chooses between an outside engine and the library's own, and passes questions about a page's
 * print to the chosen one. StartOrientation makes the choice and EndOrientation takes it back,
 * both under LOCK_ORIENTATION. Calls to the outside engine hold the same lock, so they run one at
 * a time and cannot meet an unloaded library, while the own engine is asked without it. For the
 * own engine, a page whose two resolutions differ much is first copied into square pixels.
 */
#include "analysis/orientation/Orientation.h"

#include "analysis/orientation/AngleSearch.h"
#include "analysis/orientation/OdtextEngine.h"
#include "base/Guard.h"
#include "base/Log.h"
#include "image/scale/Resize.h"
#include "image/scale/ScaleRGB.h"
#include "platform/Locks.h"

#include <algorithm>
#include <atomic>

using namespace orientation;

namespace
{
constexpr LogForm VALUE_LINE = {LOG_PLAIN, nullptr, LogHead::NONE, "[AO_D] \t"};

enum class Engine { NONE, OWN, ODTEXT };

struct {
    // Atomic, because it is also read without the lock. Whoever goes on to use odtext must look at
    // it again under the lock, as AskOdtext does.
    std::atomic<Engine> chosen{Engine::NONE};
    OdtextEngine odtext; // under LOCK_ORIENTATION
} engines;

void LogRequest(const ConstPage &page, const OrientationRequest &request)
{
    QM_LOG(VALUE_LINE, "pSrc = 0x%p\n", static_cast<const void *>(page.pPixels));
    QM_LOG(VALUE_LINE, "bitsPerPixel = %d\n", page.Bits());
    QM_LOG(VALUE_LINE, "iWidth = %d\n", page.nWidth);
    QM_LOG(VALUE_LINE, "iHeight = %d\n", page.nHeight);
    QM_LOG(VALUE_LINE, "bytes = %d\n", page.nBytesPerLine);
    QM_LOG(VALUE_LINE, "XRes = %d\n", request.nXRes);
    QM_LOG(VALUE_LINE, "AOAngleType = %d\n", int(request.type));
    QM_LOG(VALUE_LINE, "AOMode = %d\n", request.nMode);
    QM_LOG(VALUE_LINE, "AreaLeft = %d\n", request.area.nLeft);
    QM_LOG(VALUE_LINE, "AreaTop = %d\n", request.area.nTop);
    QM_LOG(VALUE_LINE, "AreaRight = %d\n", request.area.nRight);
    QM_LOG(VALUE_LINE, "AreaBottom = %d\n", request.area.nBottom);
}

std::int32_t CodeOfDegrees(int nDegrees, AngleType type)
{
    if (type == AngleType::WHOLE_DEGREES)
        return nDegrees > 0 ? nDegrees * ANGLE_CODES_PER_DEGREE : NO_ANGLE;
    // Rounds to the nearest right angle: 93 gives 138 / 90 = 1 and so 90 * 128 = 11520, where
    // whole degrees would give 93 * 128 = 11904. From 315 on the quotient is 4, which % 4 brings
    // back to 0. Negative degrees stand for no angle.
    return nDegrees >= 0 ? (nDegrees + 45) / 90 % 4 * 90 * ANGLE_CODES_PER_DEGREE : NO_ANGLE;
}

// Up to a ratio of 3 : 2 the letters are still known, and a copy would bring as many wrong angles as right ones.
bool HasLongPixels(const OrientationRequest &request)
{
    constexpr int COARSEST_COPIED = 50; // a copy of a page that claims fewer dpi could take gigabytes
    const auto [nCoarser, nFiner] = std::minmax({request.nXRes, request.nYRes});
    // 200 x 100 dpi is copied, as 400 > 300, but 300 x 200 is not, as 600 > 600 is false. A
    // resolution of 0 fails the first test, which also keeps ReadInSquarePixels from dividing by
    // zero.
    return nCoarser >= COARSEST_COPIED && 2 * nFiner > 3 * nCoarser;
}

// Letters are known by their shape, but fax pages and fast scans have half as many lines to the inch as columns. So the
// engine gets a copy in the finer resolution, up to the one that it reads at.
std::optional<int> ReadInSquarePixels(const ConstPage &page, OrientationRequest request)
{
    constexpr int READING_DPI = 300;
    const int nDpi = std::min(std::max(request.nXRes, request.nYRes), READING_DPI);
    // At 200 x 100 dpi nDpi is 200, so widths stay and heights double. At 600 x 300 it is 300, so
    // widths halve and heights stay. The product is formed in 64 bits, as it could overflow an int
    // before the division.
    const auto across = [=](std::int64_t n) { return int(n * nDpi / request.nXRes); };
    const auto down = [=](std::int64_t n) { return int(n * nDpi / request.nYRes); };
    const bool bBits = page.format == Format::BW;
    const PageBuffer square =
        MakePage(std::max(across(page.nWidth), 1), std::max(down(page.nHeight), 1), bBits ? Format::BW : Format::GRAY);
    if (!square)
        return std::nullopt;
    std::fill_n(square.pPixels, square.Extent(), 0xFF); // on which black bits are drawn
    if ((bBits ? comScaleRGB(page, square) : ResizeBilinearConvert(page, square)) != 0)
        return std::nullopt;
    const OrientationArea area = request.area;
    // The area has to be scaled with the pixels, or it would name another part of the copy. The
    // request came by value, so the caller's stays as it was.
    request.area = {across(area.nLeft), down(area.nTop), across(area.nRight), down(area.nBottom)};
    request.nXRes = request.nYRes = nDpi;
    return AOPProcess(square, request);
}

DetectedAngle AOGetOrientation(const ConstPage &page, const OrientationRequest &request)
{
    LogRequest(page, request);
    const bool bCopy = HasLongPixels(request) && !page.IsEmpty();
    const std::optional<int> degrees = bCopy ? ReadInSquarePixels(page, request) : AOPProcess(page, request);
    QM_LOG(VALUE_LINE, "Return Value = %d\n", degrees ? 0 : ERR_LOWMEMORY);
    QM_LOG(VALUE_LINE, "Angle Type = %d\n", int(request.type));
    QM_LOG(VALUE_LINE, "AODegree = %f\n", double(degrees.value_or(0)));
    // A missing value, from the copy or from the search, is reported as lack of memory. A search
    // that merely found no angle is a success with NO_ANGLE.
    if (!degrees)
        return {ENGINE_WITHOUT_MEMORY};
    return {SUCCESS, CodeOfDegrees(*degrees, request.type)};
}

RotatedPage AOOwnNoRotate()
{
    return {SUCCESS};
}

// Under a guard of its own, so that the lock opens again when the engine crashes.
template <class Ask> std::invoke_result_t<Ask> AskOdtext(const char *szInCrashLog, Ask ask)
{
    const platform::Hold lock(platform::LOCK_ORIENTATION);
    if (engines.chosen != Engine::ODTEXT) // the library has been ended meanwhile
        return {NO_ORIENTATION_ENGINE};
    std::invoke_result_t<Ask> answer;
    // Guarded says true after a crash. The answer may then be incomplete and is dropped for
    // FAULTED.
    if (!Guarded([&] { answer = ask(); }))
        return answer;
    ReportException("AO: DetectAngle", "AO: DetectAngle", szInCrashLog);
    return {FAULTED};
}
} // namespace

OrientationRequest OrientationRequestOf(const NIDATA &ni, AngleType type)
{
    const NIBANDS area = ni.OutImage.AOArea;
    return {ni.InImage.XRes, ni.InImage.YRes, type, ni.OutImage.AOMode, {area.Left, area.Top, area.Right, area.Bottom}};
}

bool HasOrientationEngine()
{
    return engines.chosen != Engine::NONE;
}

DetectedAngle DetectAngle(const ConstPage &page, const OrientationRequest &request)
{
    const Engine engine = engines.chosen;
    if (engine == Engine::NONE)
        return {NO_ORIENTATION_ENGINE};
    if (page.format == Format::NONE)
        return {UNKNOWN_PIXELS};
    if (engine == Engine::OWN)
        return AOGetOrientation(page, request);
    return AskOdtext(request.szInCrashLog, [&] { return engines.odtext.AOOdtextOrientation(page, request.type); });
}

RotatedPage DetectAngleRotate(const ConstPage &page, AngleType type)
{
    if (engines.chosen == Engine::OWN)
        return AOOwnNoRotate();
    return AskOdtext(OrientationRequest().szInCrashLog, [&] { return engines.odtext.AOOdtextRotate(page, type); });
}

DetectedAngle AODetectAngleOnly(const ConstPage &page, const OrientationRequest &request)
{
    QM_LOG(VALUE_LINE, "ColorMode = %d\n", int(page.format));
    return AOGetOrientation(page, {request.nXRes, request.nYRes, AngleType::RIGHT_ANGLES, request.nMode, request.area});
}

void StartOrientation()
{
    const platform::Hold lock(platform::LOCK_ORIENTATION);
    const bool bOdtext = engines.odtext.Load();
    // Set only after loading, for a thread that reads ODTEXT must find the engine's functions in
    // place.
    engines.chosen = bOdtext ? Engine::ODTEXT : Engine::OWN;
    QM_LOG_AS(LOG_API, "InitializeLibEx2", "Set to use %s AO.\n", bOdtext ? "ODTEXT" : "Ordavel");
}

void EndOrientation()
{
    const platform::Hold lock(platform::LOCK_ORIENTATION);
    // Taken back before the library goes. A thread that still waits for the lock in AskOdtext then
    // finds the choice changed and does not call into it.
    engines.chosen = Engine::NONE;
    engines.odtext.Unload();
}
