// Operations of the toolkit on plain memory, for callers that keep their own buffers.
#pragma once

#include "image/wt/WTObject.h"

#include <cstdint>

// How an operation gets a buffer.
constexpr int WT_NOBUFFER = 0;
constexpr int WT_GROWABLE = 1;  // a block of the pool, under the owner given to the operation, that is resized
constexpr int WT_FIXED = 2;     // memory of the caller's; 4 is the same
constexpr int WT_TEMPORARY = 8; // the operation's own, gone when it returns

struct WTBuffer {
    void *pPlace = nullptr;             // of a growable one the address of the caller's pointer, else the buffer itself
    std::int32_t *piCapacity = nullptr; // its size in bytes
    int nMode = WT_NOBUFFER;
};

// Keeps nKeep frequency bins in the middle of the spectrum of every 2^nOrder numbers, in place. A table has room for
// 2^nOrder doubles, the others for twice as many; all but the first may be left out.
int WTFourierBandFilterBuffers(int nPool, std::int32_t *pData, std::int32_t nCount, std::int32_t nOrder,
                               std::int32_t nKeep, const WTBuffer &time, const WTBuffer &spectrum,
                               const WTBuffer &cosines, const WTBuffer &sines, const WTBuffer &work,
                               std::uint64_t ullOwner);

// What is counted: pixels of a value, or all others.
constexpr int WT_COUNTEQUAL = 1;
constexpr int WT_COUNTOTHERS = 2;

// A profile along an angle and how far each line is shifted for it (image/wt/WTMeasure.h).
struct WTProfileBuffers {
    WTBuffer profile;
    std::int32_t *piProfileCount = nullptr;
    WTBuffer shifts;
    std::int32_t *piShiftCount = nullptr;
};

// Counts pixels in the box along the steep one (A) and the flat one (B) of the angle and its perpendicular. unWhich as
// for WTMeasureObjectAtAngle. With another test only the shifts are made, and the profiles can be left out.
int WTMeasureObjectAtAngleBuffers(int nPool, const std::uint8_t *pPixels, std::int32_t nBytesPerLine, const WTBox *pBox,
                                  std::int32_t nAngle, std::uint8_t byValue, std::int32_t nTest,
                                  const WTProfileBuffers &a, const WTProfileBuffers &b, std::uint32_t unWhich,
                                  std::uint64_t ullOwner);

// WTExtractObject on a byte map. The stacks are growable or temporary, both alike. WT_NOTFOUND when the pixel
// carries the mark already.
int WTExtractObjectBuffers(int nPool, const Page &map, std::int32_t x, std::int32_t y, std::uint8_t byMark,
                           WTObjectBox *pBox, void **ppStackA, std::int32_t *piCapacityA, void **ppStackB,
                           std::int32_t *piCapacityB, int nMode, std::uint64_t ullOwner);

// Copies a byte map, sheared so that lines at the angle become vertical or, for flat angles, horizontal.
int WTProjectObjectAtAngleBuffers(int nPool, const ConstPage &map, std::int32_t nAngle, const WTBuffer &out,
                                  std::int32_t *piOutWidth, std::int32_t *piOutHeight, const WTBuffer &shifts,
                                  std::uint8_t byFill, std::uint64_t ullOwner);

// The discrete Fourier transform of any length, in time that grows with its square. Forward gives the means, inverse
// the plain sums; forms and directions as in image/wt/WTFourier.h, whose signs are the other way round. A null *ppOut
// becomes a block of the pool.
int WTDirectFourierTransform(int nPool, const double *pIn, double **ppOut, std::int32_t nLength,
                             std::int32_t nDirection, std::int32_t nInputForm, std::uint64_t ullOwner);
