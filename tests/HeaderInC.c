/* The public header is also plain C. */
#include "Quillmarch.h"

_Static_assert(sizeof(NIDATA) == 269, "the record is packed");
_Static_assert(offsetof(NIDATA, OutImage.ImageWidth) == 185, "fields have no alignment");
_Static_assert(sizeof(DocPlace) == 24 && sizeof(MULTIBANDIMAGE) == 76, "callers lay these out in rows");

int32_t (*const pfnStart)(const char *) = InitializeLib;
