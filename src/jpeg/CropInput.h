// The pages that wait for the JPEG crop while their strips come in, each under an id. Raw strips are kept raw, and JPEG
// strips are joined without being decoded. The caller holds platform::LOCK_JPEG_CROP and is guarded; after a failure or
// a fault it releases the id.
#pragma once

#include "jpeg/StreamCrop.h"

constexpr int JPEG_CROP_IDS = 32; // from 1 on; 0 is none

// A node of a page: raw rows, or one complete stream whose restart intervals are the strips.
struct JpegCropImage {
    std::uint8_t *pMemory = nullptr; // freed with the record
    int nMemorySize = 0, nImageSize = 0;
    int nHeight = 0;
    bool nIsClosed = false; // the next strip begins another node

    int nRestartCount = 0; // JPEG strips
    int nFirstStripHeight = 0, nFirstStripMCUs = 0;
    int nHeaderSize = 0, nSOFHeightPos = 0, nIntervalPos = 0;

    JpegBytes Bytes() const { return {pMemory, std::size_t(nImageSize)}; }
};

// The picture is what the nodes hold so far: gray or RGB where they are JPEG.
struct JpegCropRecord : JpegPicture {
    bool nIsJpegInput = false;
    bool nDoDirectJpegOut = false; // the nodes may be handed out as they are
    int nImageWidthStep = 0;
    std::int64_t llUsualSize = 0; // of the raw pages that were here before, with some to spare
    LastingList<JpegCropImage> nodes;
    // How the page is handed out, settled with its first strip.
    enum Way { NOT_BEGUN, NODE_BY_NODE, BY_STREAM_CROP } way = NOT_BEGUN;
    int nRowsOut = 0;      // node by node
    StreamCropState crop;  // by stream crop
    bool bDamaged = false; // the rows come from a stream that decoded with errors

    LastingPage tail; // raw rows that wait to be compressed
    int nTailHeight = 0;
    Resolution tailResolution;
    LastingList<JpegCropImage> rawNodes; // only while they are being compressed

    ConstPage RowsOf(const JpegCropImage &node) const
    {
        return {node.pMemory, nWidth, node.nHeight, nImageWidthStep, format};
    }
};

// Releases the id that the byte holds, and gives the lowest free one.
Outcome jpgQMAssignedImageId(std::uint8_t &byId);
// The id must be 1 to JPEG_CROP_IDS. It counts as handed out from here on.
JpegCropRecord &jpgQMRecord(std::uint8_t byId);
void jpgQMClear(JpegCropRecord &record); // drops the page and keeps the id
void jpgQMReset(std::uint8_t &byId);     // also frees the id and writes 0; ignores an id above JPEG_CROP_IDS
// Pages begin with the memory that those before them took. When that is too much, this lets them begin anew.
void jpgQMForgetUsualSizes();

struct CropInputOptions {
    bool lIsRearSide = false;    // for the log
    bool lIsCompactMode = false; // raw strips are compressed as they come, and not only from 32 inches on
    bool lIsJpegOut = false;     // they are compressed with the quality of the result
    std::uint8_t byJpegQuality = 0;
};

// The next strip, which is as wide as those before it and gray or colour like them. A stream cannot follow rows that
// are kept raw, and takes the resolution given only where it tells none.
Outcome jpgQMSetInput(JpegCropRecord &record, const ConstPage &rows, Resolution resolution,
                      const CropInputOptions &options);
Outcome jpgQMSetInput(JpegCropRecord &record, JpegBytes stream, Resolution resolution, const CropInputOptions &options);

// Afterwards all rows are in the nodes.
Outcome jpgQMFinishInput(JpegCropRecord &record, const CropInputOptions &options);
