// What the other exports that take or give JPEG share with the codec's.
#pragma once

#include "api/ExportFrame.h"
#include "jpeg/Jpeg.h"

// Makes InImage describe the decoded picture, and writes its size as that of the result.
void DescribeDecoded(NIDATA &ni, const DecodedJpeg &decoded);

// While debugging, into "<prefix>_<page>_<which>.jpg".
void DumpStream(const char *szPrefix, unsigned unPage, const char *szWhich, JpegBytes stream);

struct InputDump {
    LogForm log;          // names the export
    const char *szPrefix; // of the file
    bool bRearSide;
    unsigned unCount; // of the strip
};

// At debug level 15 with images, into "<prefix>_<side>(<count>)_pSrc.jpg". The source is a stream of that size where
// the record says JPEGACCESS, else a raw page, which is encoded for it. NO_BUFFER after a fault.
Outcome DumpInput(const ExportFrame &frame, const InputDump &dump, const std::uint8_t *pSrc, std::uint32_t ulJFIFSize);
