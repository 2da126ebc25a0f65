/*
 * Asks an outside library for the angle of a page's print, or for the page turned upright. Both
 * calls first pack the page, as the engine gets only pixels, depth, width and height, and then
 * pick one of two functions by the angle type. Load must succeed before either, since the function
 * pointers are null until then.
 */
#include "analysis/orientation/OdtextEngine.h"

namespace orientation
{
namespace
{
constexpr Outcome REFUSED = {ERR_ENGINE, SS_ORIENTATIONFAILED};

// The engine is told neither how far the rows are apart nor where the fourth byte of a pixel is.
PackedPage AsEngineTakesIt(const ConstPage &page)
{
    return page.format == Format::XRGB ? PackedWithoutPad(page) : Packed(page);
}
} // namespace

bool OdtextEngine::Load()
{
    return m_library.Load("odtext.dll") && m_library.Find("OrientationAngle", m_pfnAngle) &&
           m_library.Find("OrientationAngle360", m_pfnAngle360) && m_library.Find("RotateImage", m_pfnRotate) &&
           m_library.Find("RotateImage360", m_pfnRotate360);
}

void OdtextEngine::Unload()
{
    m_library.Unload();
    *this = {};
}

DetectedAngle OdtextEngine::AOOdtextOrientation(const ConstPage &page, AngleType type) const
{
    if (page.IsEmpty())
        return {};
    const PackedPage packed = AsEngineTakesIt(page);
    if (!packed)
        return {ENGINE_WITHOUT_MEMORY};
    const auto pfnAngle = type == AngleType::WHOLE_DEGREES ? m_pfnAngle360 : m_pfnAngle;
    const int nDegrees = pfnAngle(packed.pPixels, packed.Bits(), packed.nWidth, packed.nHeight);
    if (nDegrees < 0)
        return {REFUSED};
    // 90 degrees become 90 * 128 = 11520. The product is formed unsigned, so that a huge answer
    // wraps instead of overflowing a signed int.
    return {SUCCESS, std::int32_t(std::uint32_t(nDegrees) * ANGLE_CODES_PER_DEGREE)};
}

RotatedPage OdtextEngine::AOOdtextRotate(const ConstPage &page, AngleType type) const
{
    const PackedPage packed = AsEngineTakesIt(page);
    if (!packed)
        return {ENGINE_WITHOUT_MEMORY};
    const auto pfnRotate = type == AngleType::WHOLE_DEGREES ? m_pfnRotate360 : m_pfnRotate;
    int nWidth = 0, nHeight = 0;
    const std::uint8_t *pTurned =
        pfnRotate(packed.pPixels, packed.Bits(), packed.nWidth, packed.nHeight, &nWidth, &nHeight);
    if (!pTurned)
        return {REFUSED};
    // The format is taken from the packed pixels, which the engine was given, and not from the
    // page.
    return {SUCCESS, PackedView(pTurned, nWidth, nHeight, packed.format)};
}
} // namespace orientation
