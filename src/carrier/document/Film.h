// The film of a carrier sheet where no document lies in it: its level, and the marks that it leaves in the edge map.
// Lengths are samples.
#pragma once

#include "carrier/document/Document.h"

namespace carrier
{
constexpr int LEAST_HEIGHT = 120, LEAST_WIDTH = 100; // of a document

struct Film {
    int nSheetLum = 0;
    bool nEnable = false; // what is near that level can be taken for film
};

// Just above the bottom border where that is the end of the sheet, else just below it. Nothing where the samples end
// before, and on a line-pair backing.
std::optional<Film> MeasureFilm(const CDCStateBank &bank, const Slant &slant, bool bAtEndOfSheet, bool nIsBlackSheet);

struct FilmBeside {
    bool bInside = true, bOutside = true; // also where nothing could be measured
};

// Whether the level a little to each side of the left or right border is less than nThreshold from the film's.
FilmBeside cdcsCheckCSBackground(const CDCInfo &info, CDCBorder side, const Film &film, int nThreshold);

struct SheetEdges {
    PerBorder<SamplePoint> points; // of the borders
    PerBorder<bool> bOnSheet;      // there the point lies on the sheet's own edge, not on the document's
    SamplePoint left, right;       // the ends of the sheet's top edge
    double dAngle;
};

// The levels that may be film. By default these are all.
struct FilmRange {
    int nDarkest = 0, nLightest = 255;
    bool bHidesPaper = false; // which is hardly lighter
    int nHalfway = 255;       // from film to paper: tape and reflections mostly stay below it

    bool IsClearOfPaper() const { return nLightest < 255 && !bHidesPaper; }
};

// What differs from film and backing by up to nThreshold may still be film. But where paper is clearly lighter than
// both, what is nearer to paper is none.
FilmRange MeasureFilmRange(const CDCStateBank &bank, const SheetEdges &sheet, const Film &film, int nThreshold);

// Whether a document lies on the line across the sheet that runs nBelow rows below the point.
bool ShowsDocument(const ConstPage &luminance, const SheetEdges &sheet, const FilmRange &film, SamplePoint point,
                   int nBelow);

// Clears the pattern and the sheet's own edges from the map, and between them the region marks of the film.
void cdcsCSRemoveEdge(const ConstPage &luminance, const Page &edges, const SheetEdges &sheet, const Film &film,
                      int nThreshold);

// Clears the marks of the streaks that dirt on the glass leaves, which would pass for sides of the document. A streak
// runs over the whole scan and so shows above the sheet, too, where the frame of a photo does not. Where there is no
// film on both sides of it, the marks may be the document's and stay.
void ClearStreaks(const ConstPage &luminance, const Page &edges, const SheetEdges &sheet, const FilmRange &film);
} // namespace carrier
