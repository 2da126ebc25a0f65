// The orientation engine of another maker, "odtext.dll" in the library's folder. One thread at a time.
#pragma once

#include "analysis/orientation/Orientation.h"
#include "platform/OutsideEngine.h"

namespace orientation
{
class OdtextEngine
{
  public:
    bool Load(); // false also where one of its four functions is missing
    void Unload();

    // In whole degrees, as the engine says them.
    DetectedAngle AOOdtextOrientation(const ConstPage &page, AngleType type) const;

    // The page set upright by the engine. ERR_ENGINE where it has failed.
    RotatedPage AOOdtextRotate(const ConstPage &page, AngleType type) const;

  private:
    using AngleFunction = int(const std::uint8_t *pPixels, int nBitsPerPixel, int nWidth, int nHeight);
    using RotateFunction = std::uint8_t *(const std::uint8_t *pPixels, int nBitsPerPixel, int nWidth, int nHeight,
                                          int *pnNewWidth, int *pnNewHeight);

    platform::OutsideEngine m_library;
    AngleFunction *m_pfnAngle = nullptr, *m_pfnAngle360 = nullptr;
    RotateFunction *m_pfnRotate = nullptr, *m_pfnRotate360 = nullptr;
};
} // namespace orientation
