// What both codecs share: which of them works, the messages and the quality byte.
#pragma once

#include "jpeg/Jpeg.h"

#include <optional>

namespace jpeg
{
// Beside the MSG_ codes.
constexpr int JPGMsg_Inconsistent = -6; // an id without a picture, or headers that cannot belong to one
constexpr int JPGMsg_Busy = -8;
constexpr int JPGMsg_DamagedData = -301; // decoding went on
constexpr int JPGMsg_DamagedStream = -302;

Outcome jpgTranslateMessage(int nMessage);

// Whether libjpeg-turbo is tried first. Once disabled it stays so for the rest of the process.
bool jpgDoRunLibJPEG(bool bDisable = false);

// Blocks of luminance across and down for each block of chrominance.
struct Sampling {
    int nAcross = 1, nDown = 1;
};

// The two halves of a JPEGQuality byte.
std::optional<Sampling> SamplingOf(std::uint8_t byQuality);
constexpr int QualityOf(std::uint8_t byQuality) // 20 to 98
{
    return 20 + (byQuality & 0x0F) * 78 / 15;
}

constexpr int DivideUp(int nValue, int nDivisor)
{
    return (nValue + nDivisor - 1) / nDivisor;
}
} // namespace jpeg
