// The orientation engine of a further maker, "nsOrientation.dll". The start of the library does not choose it.
#pragma once

#include "analysis/orientation/Orientation.h"
#include "platform/OutsideEngine.h"

namespace orientation
{
class NsOrientationEngine
{
  public:
    bool Load(); // from the subfolder "ns_Ori" or the library's own folder, and started
    void Unload();

    // It knows right angles only. Where it refuses, the result is SS_ORIENTATIONFAILED.
    DetectedAngle AONsOriOrientation(const ConstPage &page, const OrientationRequest &request) const;
    static RotatedPage AONsOriNoRotate() { return {SUCCESS}; } // it turns no pages

  private:
    platform::OutsideEngine m_library;
    void (*m_pfnTerminate)() = nullptr;
    int (*m_pfnSetLanguage)(int nLanguage) = nullptr;
    int (*m_pfnGetOrientation)(const std::uint8_t *pBits, std::uint16_t unWidth, std::uint16_t unHeight,
                               std::uint16_t unBytesPerLine, std::uint16_t unDpi, int *pnAnswer,
                               int *pnAngleType) = nullptr;
};
} // namespace orientation
