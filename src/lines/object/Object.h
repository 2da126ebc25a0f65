// One connected object of the map, or a piece of one, with its profiles at the direction that it was last measured at.
// The object keeps its runs, and is measured and relabelled from them: a slanted line or a ring costs its ink and not
// its box.
#pragma once

#include "image/wt/WTGeometry.h"
#include "image/wt/WTObject.h"
#include "lines/Params.h"

#include <optional>

namespace lines
{
constexpr int MAX_ANGLES = 12; // three for each side

// The object's pixels counted onto one axis. Lines that run across this axis are its peaks.
struct FLRProjection {
    List<int> profile;
    List<int> shifts; // for each position of the box along the other axis, how far it moves on the way into its bin
    int iExtent = 0;  // the object's length along this axis, at its direction
    int iMax = 0;     // of the profile

    List<int> filtered; // by FLRFilterProfile
    std::optional<int> iFilteredMax;

    List<std::uint8_t> bitmap; // 1 for the bins of candidate lines
    FLRRangeList bands;        // its runs of 1s, by FLRCountSegments
    int iNumOfFullCandidateLines = 0;
    int iMaxGap = 0, iMinGap = 0;
};

// ROW: the object has been taken for a row of fields. WHOLE: its first direction does not fit, and it has not been
// taken for anything yet.
enum class AnalysisType { NONE, ROW, WHOLE };

struct FLRObject : WTObjectBox {
    WTPoint seed = {};
    std::uint8_t byLabel = OBJECT; // of the pixels that no analysis has decided on yet
    List<WTRun> runs;

    AnalysisType iAnalysisType = AnalysisType::NONE;
    int iMinSide = 0;
    std::int64_t iNumOfMarkedPixels = 0;

    int iAngle[MAX_ANGLES] = {}; // the directions that its outline suggests, the best first
    int iNumOfAngles = 0;

    int iMeasuredAngle = 0; // from 0 up to 180000
    FLRProjection aProjections[2];
    List<int> sameShiftUntil; // work memory of FLRMeasureObject

    // For lines of this direction.
    FLRProjection &Along(Axis axis) { return aProjections[axis]; }
    FLRProjection &Across(Axis axis) { return aProjections[Other(axis)]; }
    const FLRProjection &Along(Axis axis) const { return aProjections[axis]; }
    const FLRProjection &Across(Axis axis) const { return aProjections[Other(axis)]; }

    int Thickness() const { return std::min(aProjections[0].iExtent, aProjections[1].iExtent); }
    bool IsAllMarked() const { return iNumOfMarkedPixels >= iPixelNum; }
};

// The stacks of the fill, kept from object to object.
struct FLRWorkArrays {
    WTArray aStacks[2] = {POOL_ARRAY, POOL_ARRAY};
};

// For the next object. The memory stays.
void FLRObjectReset(FLRObject &object, WTPoint seed, std::uint8_t byLabel);

// Gives the label to all that is connected with the object's seed and has its value, and takes box and runs from that.
// The seed has another label so far.
void FLRExtractObject(const WTImage &map, FLRObject &object, std::uint8_t byLabel, FLRWorkArrays &work);

// All pixels of the object get the label, whatever they have.
void FLRRelabelObject(const WTImage &map, const FLRObject &object, std::uint8_t byLabel);

// Of all pixels that the object has in its box, those with a bit of the mask become kept ink.
void FLRMarkBoxPixels(const WTImage &map, const FLRObject &object, std::uint8_t byMask);

// Profiles, shifts and extents of the runs, which lie in the box, at a direction.
void FLRMeasureObject(FLRObject &object, int iAngle);

// The length of the profile's first stretch of ink, in which single empty bins count, at the direction.
int FLRLineThickness(std::span<const int> profile, int iAngle);

// Takes the mean and the slowest wave out of every 64 bins: what is left are the narrow peaks.
void FLRFilterBins(std::span<int> bins);

// Makes the filtered copy of the profile, once for each measurement, and gives its maximum.
int FLRFilterProfile(FLRProjection &projection);

// Two bits for each of top, bottom, left and right: the lower one when that edge of the box stays inside the page as
// far as the bins are shifted, else the higher one.
int FLRMarkBorderContact(const WTImage &map, const FLRObject &object);
} // namespace lines
