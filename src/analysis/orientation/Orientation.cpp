#include "analysis/orientation/Orientation.h"

#include "analysis/orientation/AngleSearch.h"
#include "analysis/orientation/OdtextEngine.h"
#include "base/Guard.h"
#include "base/Log.h"
#include "platform/Locks.h"

#include <atomic>

#define LOG_VALUE(szFormat, value) WriteDebugLog(LOG_PLAIN, "", "", "[AO_D] \t" szFormat "\n", value)

namespace
{
enum class Engine { NONE, OWN, ODTEXT };

struct {
    std::atomic<Engine> chosen{Engine::NONE};
    OdtextEngine odtext; // under LOCK_ORIENTATION
} engines;

void LogRequest(const ConstPage &page, const OrientationRequest &request)
{
    LOG_VALUE("pSrc = 0x%p", static_cast<const void *>(page.pPixels));
    LOG_VALUE("bitsPerPixel = %d", page.Bits());
    LOG_VALUE("iWidth = %d", page.nWidth);
    LOG_VALUE("iHeight = %d", page.nHeight);
    LOG_VALUE("bytes = %d", page.nBytesPerLine);
    LOG_VALUE("XRes = %d", request.nXRes);
    LOG_VALUE("AOAngleType = %d", int(request.type));
    LOG_VALUE("AOMode = %d", request.nMode);
    LOG_VALUE("AreaLeft = %d", request.area.nLeft);
    LOG_VALUE("AreaTop = %d", request.area.nTop);
    LOG_VALUE("AreaRight = %d", request.area.nRight);
    LOG_VALUE("AreaBottom = %d", request.area.nBottom);
}

std::int32_t CodeOfDegrees(int nDegrees, AngleType type)
{
    if (type == AngleType::WHOLE_DEGREES)
        return nDegrees > 0 ? nDegrees * ANGLE_CODES_PER_DEGREE : NO_ANGLE;
    return nDegrees >= 0 ? (nDegrees + 45) / 90 % 4 * 90 * ANGLE_CODES_PER_DEGREE : NO_ANGLE;
}

DetectedAngle AOGetOrientation(const ConstPage &page, const OrientationRequest &request)
{
    LogRequest(page, request);
    const std::optional<int> degrees = AOPProcess(page, request);
    LOG_VALUE("Return Value = %d", degrees ? 0 : ERR_LOWMEMORY);
    LOG_VALUE("Angle Type = %d", int(request.type));
    LOG_VALUE("AODegree = %f", double(degrees.value_or(0)));
    if (!degrees)
        return {ENGINE_WITHOUT_MEMORY};
    return {SUCCESS, CodeOfDegrees(*degrees, request.type)};
}

// Under a guard of its own, so that the lock opens again when the engine crashes.
DetectedAngle AskOdtext(const ConstPage &page, AngleType type)
{
    const platform::Hold lock(platform::LOCK_ORIENTATION);
    if (engines.chosen != Engine::ODTEXT) // the library has been ended meanwhile
        return {NO_ORIENTATION_ENGINE};
    DetectedAngle angle;
    if (!Guarded([&] { angle = engines.odtext.AOOdtextOrientation(page, type); }))
        return angle;
    ReportException("AO: DetectAngle", "AO: DetectAngle");
    return {FAULTED};
}
} // namespace

OrientationRequest OrientationRequestOf(const NIDATA &ni, AngleType type)
{
    const NIBANDS area = ni.OutImage.AOArea;
    return {ni.InImage.XRes, type, ni.OutImage.AOMode, {area.Left, area.Top, area.Right, area.Bottom}};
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
    return engine == Engine::ODTEXT ? AskOdtext(page, request.type) : AOGetOrientation(page, request);
}

DetectedAngle AODetectAngleOnly(const ConstPage &page, const OrientationRequest &request)
{
    LOG_VALUE("ColorMode = %d", int(page.format));
    return AOGetOrientation(page, {request.nXRes, AngleType::RIGHT_ANGLES, request.nMode, request.area});
}

void StartOrientation()
{
    const platform::Hold lock(platform::LOCK_ORIENTATION);
    const bool bOdtext = engines.odtext.Load();
    engines.chosen = bOdtext ? Engine::ODTEXT : Engine::OWN;
    QM_LOG_AS(LOG_API, "InitializeLibEx2", "Set to use %s AO.\n", bOdtext ? "ODTEXT" : "Ordavel");
}

void EndOrientation()
{
    const platform::Hold lock(platform::LOCK_ORIENTATION);
    engines.chosen = Engine::NONE;
    engines.odtext.Unload();
}
