/*
 * Hands a page to the nsOrientation library, which is loaded at run time, and translates its
 * answer into an angle code. Load has to succeed first, since the detection calls the library's
 * functions through the pointers found there without checking them. Each page is first turned into
 * a bit image of its own, so the caller's page stays unchanged.
 */
#include "analysis/orientation/NsOrientationEngine.h"

#include "image/PixelFormats.h"
#include "image/scale/Rotate.h"
#include "platform/Paths.h"

namespace orientation
{
namespace
{
constexpr int LANGUAGE = 256;
constexpr std::uint8_t THRESHOLD = 128;
constexpr std::int32_t CODES_OF_ANSWERS[] = {0, ANGLE_180, ANGLE_270, ANGLE_90};
constexpr Outcome REFUSED = {SS_ORIENTATIONFAILED, 0};

// Whole bytes with 1 for black. Of gray and colour the last pixels of a row, which fill no byte, are left out.
PageBuffer BlackBitsOf(const ConstPage &page)
{
    const bool bBits = page.format == Format::BW;
    // A gray page 1003 pixels wide gives 1000 columns of bits.
    PageBuffer bits = bBits ? CopyOfPage(page) : MakePage(page.nWidth / 8 * 8, page.nHeight, Format::BW);
    if (bits && !bBits) {
        const PackedPage source = PackedWithoutPad(page.Region(0, 0, bits.nWidth, bits.nHeight));
        if (!source)
            return {};
        source.IsColor() ? Color2BW(source, bits, THRESHOLD, 255, 0) : Gray2BW(source, bits, THRESHOLD, 255);
    }
    // Both routes meet here, and the complement makes black 1. Without a buffer the span is empty
    // and the loop does nothing.
    for (std::uint8_t &byPixels : std::span(bits.pPixels, bits ? bits.Extent() : 0))
        byPixels = std::uint8_t(~byPixels);
    return bits;
}
} // namespace

bool NsOrientationEngine::Load()
{
    int (*pfnInitialise)(const char *szFolder) = nullptr;
    const bool bStarted = (m_library.Load("ns_Ori/nsOrientation.dll") || m_library.Load("nsOrientation.dll")) &&
                          m_library.Find("nsInitDocumentOrientation", pfnInitialise) &&
                          m_library.Find("nsTermDocumentOrientation", m_pfnTerminate) &&
                          m_library.Find("nsSetDocumentLanguage", m_pfnSetLanguage) &&
                          m_library.Find("nsGetDocumentOrientation", m_pfnGetOrientation) &&
                          pfnInitialise(platform::LibraryFolder().c_str()) == 1;
    if (!bStarted) {
        // The pointer may have been found although the library never started, and Unload would
        // then call it.
        m_pfnTerminate = nullptr;
        Unload();
    }
    return bStarted;
}

void NsOrientationEngine::Unload()
{
    // Must come before the library is unloaded, as the function lies inside it.
    if (m_pfnTerminate)
        m_pfnTerminate();
    m_library.Unload();
    *this = {};
}

DetectedAngle NsOrientationEngine::AONsOriOrientation(const ConstPage &page, const OrientationRequest &request) const
{
    const PageBuffer bits = BlackBitsOf(page);
    if (!bits)
        return {ENGINE_WITHOUT_MEMORY};
    int nAnswer = -1, nAngleType = request.type == AngleType::WHOLE_DEGREES;
    if (m_pfnSetLanguage(LANGUAGE) == 0 ||
        m_pfnGetOrientation(bits.pPixels, std::uint16_t(8 * bits.nBytesPerLine), std::uint16_t(bits.nHeight),
                            std::uint16_t(bits.nBytesPerLine), std::uint16_t(request.nXRes), &nAnswer,
                            &nAngleType) == 0)
        return {REFUSED};
    // As unsigned, a negative answer becomes huge and fails the range test, so it gives 0 like
    // other unknown answers; 2 gives ANGLE_270.
    return {SUCCESS, unsigned(nAnswer) < std::size(CODES_OF_ANSWERS) ? CODES_OF_ANSWERS[nAnswer] : 0};
}
} // namespace orientation
