// How libjpeg-turbo is called: its errors become an Outcome, and its memory comes from an arena. Its objects need no
// jpeg_destroy: they end with that arena.
#pragma once

#include "base/Outcome.h"
#include "image/Page.h"
#include "jpeg/Arena.h"

#include <cstdio> // each of these needs the one before

#include <jpeglib.h>

#include <jerror.h>

namespace jpeg
{
Outcome RunLibJpeg(j_common_ptr pObject, Arena &memory, void (*pfnSteps)(const void *), const void *pContext);

// Every call that takes the object, its creation too, stands in such steps. An error leaves them by a jump, so they
// hold nothing that has a destructor. NO_MEMORY, or ENGINE_FAILED for any other error.
template <class Object, class Steps> Outcome WithLibJpeg(Object &object, Arena &memory, Steps steps)
{
    return RunLibJpeg(
        reinterpret_cast<j_common_ptr>(&object), memory,
        [](const void *pSteps) { (*static_cast<const Steps *>(pSteps))(); }, &steps);
}

J_COLOR_SPACE ColorSpaceOf(Format format);

constexpr int LINES_A_CALL = 16;
} // namespace jpeg
