// Two files of libjpeg-turbo's static library are meant to be replaced by the program, and are replaced here. Its error
// handler prints and ends the process, and is not built to go into a shared object. Its memory functions call malloc,
// whose blocks would be lost after a fault. Since we define all their names, the linker takes neither.
#include "jpeg/turbo/Glue.h"

#include "base/Log.h"

#include <csetjmp>
#include <iterator>

namespace jpeg
{
namespace
{
// What an object's client_data points to while steps run.
struct RunningSteps {
    Arena &memory;
    std::jmp_buf wayOut;
};

RunningSteps &StepsOf(j_common_ptr pObject)
{
    return *static_cast<RunningSteps *>(pObject->client_data);
}

// The list of messages uses two names that no installed header defines.
constexpr char JCOPYRIGHT_SHORT[] = "", JVERSION[] = "";
#define JMESSAGE(code, text) text,
constexpr const char *MESSAGE_TEXTS[] = {
#include <jerror.h>
};

void FormatMessage(j_common_ptr pObject, char *szText)
{
    const jpeg_error_mgr &errors = *pObject->err;
    const bool bKnown = errors.msg_code > 0 && errors.msg_code < std::ssize(MESSAGE_TEXTS);
    const char *szFormat = MESSAGE_TEXTS[bKnown ? errors.msg_code : 0];
    const int *p = errors.msg_parm.i;
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wformat-nonliteral"
    if (std::strstr(szFormat, "%s"))
        std::snprintf(szText, JMSG_LENGTH_MAX, szFormat, errors.msg_parm.s);
    else
        std::snprintf(szText, JMSG_LENGTH_MAX, szFormat, p[0], p[1], p[2], p[3], p[4], p[5], p[6], p[7]);
#pragma GCC diagnostic pop
}

[[noreturn]] void jpgLibJPEGError_Exit(j_common_ptr pObject)
{
    if (IsLogging()) {
        char szText[JMSG_LENGTH_MAX];
        FormatMessage(pObject, szText);
        QM_LOG(LOG_API, "Warning/Error!!libjpeg Code=%d, Msg=%s\n", pObject->err->msg_code, szText);
    }
    std::longjmp(StepsOf(pObject).wayOut, 1);
}

// Warnings, which have a negative level, are counted. Nothing is printed.
void jpgLibJPEGEmitMessage(j_common_ptr pObject, int nLevel)
{
    pObject->err->num_warnings += nLevel < 0;
}
} // namespace

Outcome RunLibJpeg(j_common_ptr pObject, Arena &memory, void (*pfnSteps)(const void *), const void *pContext)
{
    RunningSteps steps{memory, {}};
    pObject->client_data = &steps;
    if (setjmp(steps.wayOut) != 0) {
        pObject->client_data = nullptr;
        return pObject->err->msg_code == JERR_OUT_OF_MEMORY ? NO_MEMORY : ENGINE_FAILED;
    }
    pfnSteps(pContext);
    pObject->client_data = nullptr;
    return SUCCESS;
}

J_COLOR_SPACE ColorSpaceOf(Format format)
{
    // clang-format off
    switch (format) {
    case Format::GRAY: return JCS_GRAYSCALE;
    case Format::RGBX: return JCS_EXT_RGBX;
    case Format::XRGB: return JCS_EXT_XRGB;
    case Format::BGR:  return JCS_EXT_BGR;
    case Format::BGRX: return JCS_EXT_BGRX;
    default:           return JCS_RGB;
    }
    // clang-format on
}
} // namespace jpeg

extern "C" {
jpeg_error_mgr *jpeg_std_error(jpeg_error_mgr *pErrors)
{
    *pErrors = {};
    pErrors->error_exit = jpeg::jpgLibJPEGError_Exit;
    pErrors->emit_message = jpeg::jpgLibJPEGEmitMessage;
    pErrors->output_message = [](j_common_ptr) {};
    pErrors->format_message = jpeg::FormatMessage;
    pErrors->reset_error_mgr = [](j_common_ptr pObject) { pObject->err->num_warnings = pObject->err->msg_code = 0; };
    return pErrors;
}

void *jpeg_get_small(j_common_ptr pObject, std::size_t nSize)
{
    return jpeg::StepsOf(pObject).memory.TakeBytes(nSize);
}

void *jpeg_get_large(j_common_ptr pObject, std::size_t nSize)
{
    return jpeg_get_small(pObject, nSize);
}

// The arena frees its blocks together.
void jpeg_free_small(j_common_ptr, void *, std::size_t) {}
void jpeg_free_large(j_common_ptr, void *, std::size_t) {}

// All that is wanted is promised, so that nothing is swapped to a file.
std::size_t jpeg_mem_available(j_common_ptr, std::size_t, std::size_t nWanted, std::size_t)
{
    return nWanted;
}

void jpeg_open_backing_store(j_common_ptr pObject, void *, long)
{
    ERREXIT(pObject, JERR_NO_BACKING_STORE);
}

long jpeg_mem_init(j_common_ptr)
{
    return 0;
}

void jpeg_mem_term(j_common_ptr) {}
}
