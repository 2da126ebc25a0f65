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
    ConstPage rows = {}; // not looked at yet
};

// What one output call is given, and what it leaves beside its outcome.
struct OutputCall {
    const ExportFrame &frame;
    NIDATA &ni; // need not be that of the frame
    std::uint8_t **pDes;
    std::uint32_t *pulDesJFIFSize; // may be null, like the next
    DocInfo *pDocInfo;
    bool lIsContScan;
    FollowingLines following;
    bool &bEngineHasPage; // set when the page has gone through the crop engine
};

// ---- Output.cpp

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

// Too long for the crop engine.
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

// Damage is reported where the status has nothing else to tell.
constexpr Outcome WithDamage(Outcome outcome, bool bDamaged)
{
    return bDamaged && (outcome == SUCCESS || outcome == NOTHING_FOUND) ? JPEG_DAMAGED : outcome;
}

bool IsRearSide(const NIDATA &ni);
OutputKind OutputKindOf(const NIDATA &ni, int nSourceBits);
CropInputOptions InputOptionsOf(const NIDATA &ni);
void RemoveJpegAccess(const LogForm &log, NIDATA &ni, const char *szFlag);
// Writes the kind into OutImage.OutMode. It fails where a stream's size has no place to go.
Outcome ChooseOutput(const LogForm &log, const OutputCall &call, Format source, OutputKind &kind);

// Each to *pDes, which may hold the raw source.
Outcome SendRows(const OutputCall &call, const ConstPage &rows, Format format);
Outcome SendStream(const OutputCall &call, JpegBytes stream, const ConstPage &source = {});
Outcome SendEncoded(const OutputCall &call, const ConstPage &rows, const OutputKind &kind,
                    const ConstPage &source = {});

Outcome DecodeInto(JpegBytes stream, const Page &rows); // the first rows of the picture
StreamCropRequest StreamCropRequestOf(const NIDATA &ni, const OutputKind &kind);
// Reports a result that was cut without the crop engine, and cleans its edges if it is raw and whole.
Outcome FinishCut(const LogForm &log, const OutputCall &call, const OutputKind &kind, const StreamCropAnswer &cut,
                  const char *szLongFlag);
// Of the raw result at *pDes, whose size stands in the record.
Outcome CleanResult(const LogForm &log, const OutputCall &call, Format format, std::uint8_t byModes);

// ---- Engine.cpp

// The raster through the crop engine to *pResult; its size goes into the record.
Outcome CropRaster(const OutputCall &call, const ConstPage &raster, Format format, std::uint8_t **pResult);
// For a page that the engine does not get: lines that it holds as that page's beginning must not start the next.
void DropCarriedLines(bool bRearSide);

// ---- PageDriver.cpp, StripDriver.cpp

// A whole page, a stream or raw rows as InImage says. With lDoDirectJpegOutput a stream may come back as it is.
Outcome jpgQMJpegCrop(const OutputCall &call, const std::uint8_t *pSrc, std::uint32_t ulSrcJFIFSize,
                      bool lDoDirectJpegOutput);
// The next output of a page that came in strips: SS_NOPAGEFINISHED while more follows.
Outcome jpgQMJpegCropStrip(const OutputCall &call, JpegCropRecord &record, std::int32_t *plDesStripHeight);

void LogRequest(const LogForm &log, const NIDATA &ni);
Outcome LogEnd(const LogForm &log, const OutputCall &call, Outcome outcome);
} // namespace jpegcrop
