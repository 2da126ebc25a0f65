// What the library's lifetime needs of the JPEG crop.
#pragma once

void ResetJpegCrop(); // drops the pages that wait, and releases all ids
