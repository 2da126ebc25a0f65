// The steps of the JPEG crop's output. They run guarded, under platform::LOCK_JPEG_CROP.
#pragma once

#include "api/ExportFrame.h"
#include "jpeg/CropInput.h"

namespace jpegcrop
{
// The first lines of the next page, as the caller's record described its source when the call began.
struct FollowingLines {
    bool bJpeg = false;
    JpegBytes stream = {};
    ConstPage rows = {}; // the caller's memory, not probed yet
};

// What one output call is given, and what it leaves beside its outcome.
struct OutputCall {
    const ExportFrame &frame;
    NIDATA &ni; // as in a CropCall: no step looks at that of the frame
    std::uint8_t **pDes;
    std::uint32_t *pulDesJFIFSize; // may be null, like the next
    DocInfo *pDocInfo;
    bool lIsContScan;
    FollowingLines following;
    bool &bEngineHasPage; // set when the page has gone through the crop engine
};

// ---- Output.cpp

// The two drivers word some of their log lines differently.
struct DriverLog : LogForm {
    bool bStrips;
};

struct OutputKind {
    Format format = Format::NONE; // of the rows, also those that are encoded
    bool bJpeg = false;
    std::uint8_t byQuality = 0;
};

constexpr bool WantsCrop(const NIDATA &ni)
{
    return (ni.OutImage.AutoCrop & (AUTOCROP_CROP | AUTOCROP_FIXED_SIZE | AUTOCROP_SEVERAL_DOCUMENTS)) ||
           ni.OutImage.Rotate != ROTATE_NONE;
}

constexpr bool HasFixedSize(const NIDATA &ni)
{
    return ni.OutImage.AutoCrop & AUTOCROP_FIXED_SIZE;
}

// Such a sheet is too long for the crop engine, and goes to the stream crop.
constexpr bool IsLongSheet(const NIDATA &ni, std::int64_t llRows, int nDpi)
{
    constexpr int LONG_INCHES = 42;
    return ni.InImage.ScanType != FLATBED && llRows >= std::int64_t(LONG_INCHES) * nDpi;
}

// The front of a merged sheet: its image comes with the rear.
constexpr bool IsWithheld(Outcome outcome)
{
    return outcome.lStatus == SS_BLANKPAGE;
}

// A damaged stream is reported only where the status is not needed for something else.
constexpr Outcome WithDamage(Outcome outcome, bool bDamaged)
{
    return bDamaged && (outcome == SUCCESS || outcome == NOTHING_FOUND) ? JPEG_DAMAGED : outcome;
}

bool IsRearSide(const NIDATA &ni);
OutputKind OutputKindOf(const NIDATA &ni, int nSourceBits);
CropInputOptions InputOptionsOf(const NIDATA &ni);
void RemoveJpegAccess(const LogForm &log, NIDATA &ni, const char *szFlag);
// Writes the kind into OutImage.OutMode. It fails for JPEG output without pulDesJFIFSize.
Outcome ChooseOutput(const DriverLog &log, const OutputCall &call, Format source, OutputKind &kind);

// These four hand a result over to *pDes, which may be where the raw source lies.
Outcome SendRows(const OutputCall &call, const ConstPage &rows, Format format);
Outcome SendStream(const OutputCall &call, JpegBytes stream, const ConstPage &source = {});
// The caller's own stream as it is, but that its frame names the true height.
Outcome PassOnStream(const OutputCall &call, JpegBytes stream, int nHeight);
Outcome SendEncoded(const OutputCall &call, const ConstPage &rows, const OutputKind &kind,
                    const ConstPage &source = {});

Outcome DecodeInto(JpegBytes stream, const Page &rows); // the first rows of the picture
StreamCropRequest StreamCropRequestOf(const NIDATA &ni, const OutputKind &kind);
// Reports a result that was cut without the crop engine, and cleans its edges if it is raw and whole.
Outcome FinishCut(const LogForm &log, const OutputCall &call, const OutputKind &kind, const StreamCropAnswer &cut,
                  const char *szLongFlag);
// Cleans the edges of the raw result at *pDes, whose size stands in the record.
Outcome CleanResult(const LogForm &log, const OutputCall &call, Format format, std::uint8_t byModes);

// ---- Engine.cpp

// Crops the raster into *pResult, and writes the result's size into the record.
Outcome CropRaster(const OutputCall &call, const ConstPage &raster, Format format, std::uint8_t **pResult);
// Whether this page is a rear whose front has been withheld for a merge. If its crop fails, the stream crop must not
// take over: the rear alone would pass for the sheet. Ask before the crop, since a failure drops the front.
bool FrontIsWaiting(const NIDATA &ni);
// For a page that bypasses the engine. The lines that the engine holds of it must not end up above the next page.
void DropCarriedLines(bool bRearSide);

// ---- PageDriver.cpp, StripDriver.cpp

// A whole page, a stream or raw rows as InImage says. With lDoDirectJpegOutput a stream may come back as it is.
Outcome jpgQMJpegCrop(const OutputCall &call, const std::uint8_t *pSrc, std::uint32_t ulSrcJFIFSize,
                      bool lDoDirectJpegOutput);
// The next output of a page that came in strips: SS_NOPAGEFINISHED while more follows.
Outcome jpgQMJpegCropStrip(const OutputCall &call, JpegCropRecord &record, std::int32_t *plDesStripHeight);

void LogRequest(const DriverLog &log, const NIDATA &ni);
Outcome LogLowMemory(const DriverLog &log, Outcome outcome, std::uint64_t unSize);
Outcome LogEnd(const LogForm &log, const OutputCall &call, Outcome outcome);
} // namespace jpegcrop
