// The output of a page that came in strips. Where it lies in one node, or is short enough to be decoded into one
// raster, it is cropped like a whole page and comes out in one call. Otherwise, and when that crop fails, it comes
// strip by strip: node by node as it is, or through the stream crop.
#include "api/jpeg/Driver.h"

namespace jpegcrop
{
namespace
{
// bStrips is true here, which gives the messages of the shared functions their wording for strips.
constexpr DriverLog STRIPS = {{LOG_API, "jpgQMJpegCropStrip"}, true};

// JPEGACCESS stays as it is: it tells what the caller hands in.
void DescribeHeld(NIDATA &ni, const JpegCropRecord &record)
{
    // Read before DescribeSource, which describes the page anew, and set again after it.
    const int nAccess = ni.InImage.ScanMode & JPEGACCESS;
    DescribeSource(ni, {nullptr, record.nWidth, record.nHeight, record.nImageWidthStep, record.format});
    ni.InImage.ScanMode |= std::uint8_t(nAccess);
    ni.InImage.XRes = std::uint16_t(record.resolution.nX);
    ni.InImage.YRes = std::uint16_t(record.resolution.nY);
}

// ---- As a whole page

Outcome DecodeNodes(const JpegCropRecord &record, const Page &raster)
{
    bool bDamaged = false;
    // y is the top row of the node in the raster: nodes of 1000, 1000 and 500 rows are decoded to
    // rows 0, 1000 and 2000.
    for (int y = 0; const JpegCropImage &node : record.nodes) {
        const Outcome decoded = DecodeInto(node.Bytes(), raster.Region(0, y, raster.nWidth, node.nHeight));
        // One node that fails gives up the whole raster; a damaged one does not.
        if (decoded.Failed()) {
            QM_LOG(STRIPS, "Jpeg failed! Don't support single cropping and deskewing.\n");
            return decoded;
        }
        bDamaged |= decoded == JPEG_DAMAGED;
        y += node.nHeight;
    }
    return WithDamage(SUCCESS, bDamaged);
}

// It overwrites InImage, so call.ni must be a copy of the caller's record.
Outcome CropNodes(const OutputCall &call, const JpegCropRecord &record)
{
    DescribeHeld(call.ni, record);
    // The raster made below holds raw rows, so JPEGACCESS is dropped here and set again only for a
    // single node that is a stream.
    call.ni.InImage.ScanMode = std::uint8_t(record.format);
    if (record.nodes.Count() == 1) {
        call.ni.InImage.ScanMode |= record.nIsJpegInput ? JPEGACCESS : 0;
        const JpegCropImage &node = record.nodes[0];
        return jpgQMJpegCrop(call, node.pMemory, std::uint32_t(node.nImageSize), record.nDoDirectJpegOut);
    }
    const PageBuffer raster = MakePage(record.nWidth, record.nHeight, record.format);
    const Outcome decoded = raster ? DecodeNodes(record, raster) : NO_MEMORY;
    // The crop sees only decoded pixels, so damage found in the streams has to be added to its
    // outcome. The 0 and the false fit raw rows, which have no stream length and no stream to pass
    // on.
    return decoded.Failed() ? decoded
                            : WithDamage(jpgQMJpegCrop(call, raster.pPixels, 0, false), decoded == JPEG_DAMAGED);
}

bool IsCroppedWhole(const NIDATA &ni, const JpegCropRecord &record)
{
    constexpr int MOST_JOINED_ROWS = 32768;
    // Once a strip has gone out the page stays with strips; a whole crop now would deliver its
    // rows again.
    if (record.way != JpegCropRecord::NOT_BEGUN)
        return false;
    if (record.nodes.Count() == 1)
        return !IsLongSheet(ni, record.nHeight, record.resolution.nY);
    // Several nodes are joined only if they are JPEG, a crop is wanted and the page has at most
    // 32768 rows. One of 32769 rows goes out in strips.
    return WantsCrop(ni) && record.nIsJpegInput && record.nHeight <= MOST_JOINED_ROWS;
}

// The cropped sheet takes the place of the page, and only the fixed size is left to be done.
Outcome HoldCropped(NIDATA &ni, JpegCropRecord &record, const ConstPage &cropped)
{
    // A copy, since jpgQMClear below empties the record it comes from.
    const Resolution resolution = record.resolution;
    NIOUTIMAGE &out = ni.OutImage;
    out.AutoCrop = AUTOCROP_FIXED_SIZE;
    // The first crop has dealt with these; left set, they would be asked of the strips again.
    out.Rotate = out.Merge2Side = out.BadPixelRemoval = out.EdgeCleanup = 0;
    const OutputKind kind = OutputKindOf(ni, cropped.Bits());
    const CropInputOptions options = {IsRearSide(ni), false, kind.bJpeg, kind.byQuality};
    jpgQMClear(record);
    if (!jpgQMSetInput(record, cropped, resolution, options).Failed() && !jpgQMFinishInput(record, options).Failed())
        return SUCCESS;
    QM_LOG(STRIPS, "Error!!\n");
    return MODULE_FAILED;
}

// Returns no outcome when the page is still to be handed out strip by strip.
std::optional<Outcome> CropWhole(const OutputCall &call, JpegCropRecord &record)
{
    // The crop works on a copy of the record, so that after a failure the strips start from what
    // the caller asked.
    NIDATA &ni = call.ni, copy = ni;
    const bool bSingle = record.nodes.Count() == 1, bFrontIsWaiting = FrontIsWaiting(ni);
    // If the fixed size itself makes a long sheet, the crop runs without it and without
    // compression into a work buffer. HoldCropped then puts the result into the record, and the
    // strips do the fixed size.
    const bool bLongResult = HasFixedSize(ni) && IsLongSheet(ni, ni.OutImage.ImageHeight, record.resolution.nY);
    if (bLongResult) {
        copy.OutImage.AutoCrop &= std::uint8_t(~AUTOCROP_FIXED_SIZE);
        copy.OutImage.Gray.Compression = copy.OutImage.Color.Compression = 0;
    }
    std::uint8_t *pWork = nullptr;
    DocInfo found = {};
    const Outcome outcome = CropNodes({call.frame, copy, bLongResult ? &pWork : call.pDes, call.pulDesJFIFSize, &found,
                                       call.lIsContScan, call.following, call.bEngineHasPage},
                                      record);
    const Buffer<std::uint8_t> work(pWork);
    if (outcome.Failed()) {
        QM_LOG(STRIPS, bSingle ? "Don't support long page cropping on single strip.\n"
                               : "Don't support single cropping and deskewing.\n");
        if (bFrontIsWaiting)
            return outcome;
        // Of the failures that get this far, only that of a single node from a flatbed is final.
        if (!bSingle || ni.InImage.ScanType != FLATBED)
            return std::nullopt;
        QM_LOG(STRIPS, "Flatbed mode. Don't support multi-strip cropping. Return errors!\n");
        return outcome;
    }
    const int nWidth = int(copy.OutImage.ImageWidth), nHeight = int(copy.OutImage.ImageHeight);
    if (bLongResult && !IsWithheld(outcome)) {
        const Outcome held =
            HoldCropped(ni, record, PackedView(pWork, nWidth, nHeight, FormatOfMode(copy.OutImage.OutMode)));
        // Set after HoldCropped, which clears the record. SendNextStrip then reports the damage
        // with each strip.
        record.bDamaged = outcome == JPEG_DAMAGED;
        return held.Failed() ? std::optional(held) : std::nullopt;
    }
    if (call.pDocInfo)
        call.pDocInfo->SkewAngle = found.SkewAngle;
    DescribeHeld(ni, record);
    // The crop settled the OutMode in the copy only, so the caller's record gets it here.
    ni.OutImage.OutMode = copy.OutImage.OutMode;
    if (!bLongResult)
        WriteResultSize(ni, nWidth, nHeight);
    return outcome;
}

// ---- Strip by strip

StreamCropAnswer SendNextNode(const OutputCall &call, JpegCropRecord &record, const OutputKind &kind)
{
    for (int nTop = 0; const JpegCropImage &node : record.nodes) {
        // The exchange yields the top of the node and moves nTop to its end. With nodes of 1000,
        // 1000 and 500 rows and nRowsOut 1000, the second matches, nRowsOut becomes 2000 and, as
        // 2000 < 2500, the status is SS_NOPAGEFINISHED.
        if (std::exchange(nTop, nTop + node.nHeight) != record.nRowsOut)
            continue;
        const Outcome sent = kind.bJpeg ? PassOnStream(call, node.Bytes(), node.nHeight)
                                        : SendRows(call, record.RowsOf(node), kind.format);
        if (sent.Failed())
            return {LogLowMemory(STRIPS, sent, std::uint64_t(node.nImageSize))};
        record.nRowsOut = nTop;
        const Outcome outcome = {0, nTop < record.nHeight ? SS_NOPAGEFINISHED : 0};
        return {outcome, record.nWidth, record.nHeight, node.nHeight, {}, std::uint32_t(node.nImageSize)};
    }
    // Reached when all rows are out, as no node starts at nRowsOut then.
    return {BAD_DATA};
}

StreamCropAnswer CutNextStrip(const OutputCall &call, JpegCropRecord &record, const OutputKind &kind)
{
    // The list is built anew for each call; what lasts between calls is record.crop.
    List<JpegPiece> pieces;
    for (const JpegCropImage &node : record.nodes)
        if (!pieces.Add({node.Bytes(), node.nHeight}))
            return {NO_MEMORY};
    return JPGVeDoziCropStrip({record, record.nIsJpegInput, record.nImageWidthStep, pieces},
                              StreamCropRequestOf(call.ni, kind), record.crop, call.pDes);
}

Outcome SendNextStrip(const OutputCall &call, JpegCropRecord &record, std::int32_t &lRows)
{
    DescribeHeld(call.ni, record);
    OutputKind kind;
    if (const Outcome chosen = ChooseOutput(STRIPS, call, record.format, kind); chosen.Failed())
        return chosen;
    const bool bAsItIs = !(call.ni.OutImage.AutoCrop & (AUTOCROP_CROP | AUTOCROP_FIXED_SIZE)) &&
                         (record.nIsJpegInput ? kind.bJpeg && record.nDoDirectJpegOut : !kind.bJpeg);
    const JpegCropRecord::Way way = bAsItIs ? JpegCropRecord::NODE_BY_NODE : JpegCropRecord::BY_STREAM_CROP;
    // The two ways keep their progress apart, in nRowsOut and in crop, so a page cannot change
    // from one to the other midway, as it would if the options changed between calls.
    if (record.way != JpegCropRecord::NOT_BEGUN && record.way != way)
        return BAD_DATA;
    const StreamCropAnswer cut = bAsItIs ? SendNextNode(call, record, kind) : CutNextStrip(call, record, kind);
    // A first strip that fails leaves the way open.
    if (!cut.outcome.Failed())
        record.way = way;
    const Outcome outcome = FinishCut(STRIPS, call, kind, cut, "nDoLongPageOnMultiStrip");
    lRows = cut.nStripHeight;
    return WithDamage(outcome, record.bDamaged);
}

Outcome SendOutput(const OutputCall &call, JpegCropRecord &record, std::int32_t &lRows)
{
    if (record.nodes.IsEmpty())
        return BAD_DATA;
    if (IsCroppedWhole(call.ni, record))
        if (const std::optional<Outcome> outcome = CropWhole(call, record)) {
            // A withheld result has delivered no rows.
            lRows = IsWithheld(*outcome) ? 0 : std::int32_t(call.ni.OutImage.ImageHeight);
            return *outcome;
        }
    return SendNextStrip(call, record, lRows);
}
} // namespace

Outcome jpgQMJpegCropStrip(const OutputCall &call, JpegCropRecord &record, std::int32_t *plDesStripHeight)
{
    LogRequest(STRIPS, call.ni);
    if (!plDesStripHeight) {
        QM_LOG(STRIPS, "Error!!Illegal input buffer: nImageStripNum=%d, pDes=%p\n", record.nodes.Count(), call.pDes);
        return NO_BUFFER;
    }
    std::int32_t lRows = 0;
    // The rows are counted in a local, so the caller's value stays after a failure. The log line
    // below reads that value either way, which is why a null pointer has been refused before.
    const Outcome outcome = SendOutput(call, record, lRows);
    if (!outcome.Failed())
        *plDesStripHeight = lRows;
    QM_LOG(LOG_ENGINE, "Out: *plDesStripHeight=%d\n", *plDesStripHeight);
    return LogEnd(STRIPS, call, outcome);
}
} // namespace jpegcrop
