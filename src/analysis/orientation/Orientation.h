// Which way the print on a page stands. The answer comes from the engine that was chosen at the start of the library:
// another maker's where that is installed, else the library's own.
#pragma once

#include "base/Outcome.h"
#include "image/Page.h"

#include <cstdint>

// Angle codes count 1/128 degree by which the print is turned clockwise: RotateImageRightAngle with the code of a right
// angle sets it upright.
constexpr int ANGLE_CODES_PER_DEGREE = 128;
constexpr std::int32_t NO_ANGLE = -1;

enum class AngleType {
    RIGHT_ANGLES,
    WHOLE_DEGREES, // the own engine then answers NO_ANGLE also for exactly 0 degrees
};

// In pixels, all four included.
struct OrientationArea {
    int nLeft = 0, nTop = 0, nRight = 0, nBottom = 0;
};

struct OrientationRequest {
    int nXRes = 0, nYRes = 0; // dots per inch; without the second, pixels are square
    AngleType type = AngleType::RIGHT_ANGLES;
    int nMode = AOMODE_QUICK; // a number that is no AOMODE_ counts as this one
    OrientationArea area = {};
    const char *szInCrashLog = "AO: DetectAngle"; // for a crash of an outside engine
};

// From InImage.XRes and YRes, OutImage.AOMode and OutImage.AOArea.
OrientationRequest OrientationRequestOf(const NIDATA &ni, AngleType type);

constexpr Outcome ENGINE_WITHOUT_MEMORY = {ERR_LOWMEMORY, 0};
constexpr Outcome NO_ORIENTATION_ENGINE = UNSUPPORTED_FUNCTION;
constexpr Outcome UNKNOWN_PIXELS = BAD_BITS;

struct DetectedAngle {
    Outcome outcome;               // FAULTED: an outside engine has crashed, which is in the logs already
    std::int32_t lCode = NO_ANGLE; // also after every failure

    bool Found() const { return lCode >= 0; }
};

// Any number of threads may ask at once. While the library is not started there is NO_ORIENTATION_ENGINE.
DetectedAngle DetectAngle(const ConstPage &page, const OrientationRequest &request);
bool HasOrientationEngine();

struct RotatedPage {
    Outcome outcome;     // as in DetectedAngle
    ConstPage page = {}; // in memory of the engine's
};

// The page set upright by the chosen engine. Only "odtext.dll" can do that: the others succeed without a page.
RotatedPage DetectAngleRotate(const ConstPage &page, AngleType type);

// By the own engine, whichever was chosen, and in right angles.
DetectedAngle AODetectAngleOnly(const ConstPage &page, const OrientationRequest &request);

void StartOrientation();
void EndOrientation();
