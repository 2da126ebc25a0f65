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
    PerBorder<bool> bSearched;     // there the point lies on the sheet's own edge, not on the document's
    SamplePoint left, right;       // the ends of the sheet's top edge
    double dAngle;
};

// The ends of the sheet where a document lies right against the pattern or the seam.
struct EndsReached {
    bool bTop = false, bBottom = false;
};

// None where too little is known. What differs from the film by less than nThreshold may still be film.
EndsReached FindEndsReached(const CDCStateBank &bank, const SheetEdges &sheet, const Film &film, int nThreshold);

// Clears the pattern and the sheet's own edges from the map, and between them the region marks of the film.
void cdcsCSRemoveEdge(const ConstPage &luminance, const Page &edges, const SheetEdges &sheet, const Film &film,
                      int nThreshold);
} // namespace carrier
