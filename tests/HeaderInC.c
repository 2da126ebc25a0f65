/* The public header is also plain C. */
#include "Quillmarch.h"

_Static_assert(sizeof(NIDATA) == 269, "the record is packed");
_Static_assert(offsetof(NIDATA, OutImage.ImageWidth) == 185, "fields have no alignment");

int32_t (*const pfnStart)(const char *) = InitializeLib;
