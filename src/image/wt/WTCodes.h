// What every operation of the WT toolkit answers, and how the toolkit writes into the log.
//
// The WT toolkit is this folder: arrays, memory pools, connected objects, shears and Fourier transforms, which the
// removal of form lines and the orientation engine use. The outlines (WTOutline.h, WTShapes.h) and the forms for plain
// memory (WTBuffers.h) are complete and tested, but no module uses them.
#pragma once

#include "base/Log.h"

constexpr int WT_SUCCESS = 0;
constexpr int WT_NOLINE = -1;          // no line fits: too few points, or all of them the same
constexpr int WT_LOWMEMORY = -2;       // an allocation failed
constexpr int WT_NOTSUPPORT = -3;      // a node list that was never initialised, an image of another bit depth
constexpr int WT_PARAERROR = -4;       // a bad argument: a null pointer, a negative count
constexpr int WT_NOTFOUND = -5;        // nothing to work on, or nothing found
constexpr int WT_ZEROREFERENCE = -6;   // what everything else is measured by is 0
constexpr int WT_BADVALUE = -11;       // an allocation mode other than 1 and 2, a value out of range, parallel lines
constexpr int WT_BUFFERTOOSMALL = -13; // the caller's buffer
constexpr int WT_SWITCHEDOFF = -20;    // a debug output that its caller has not asked for
constexpr int WT_BADSEED = -24;        // the seed pixel carries the mark already, or lacks the flags looked for

// A line of the toolkit and of the modules on it: the place in a line of its own, then the text, which begins with
// a blank and ends its line itself:
//     QM_LOG(WT_LINE, " WTGrayToBW_V2 ==> In\n");
constexpr LogForm WT_LINE = {LOG_PLAIN, nullptr, LogHead::PLACE_ABOVE};
