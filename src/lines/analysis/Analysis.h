// The analyses that an object of the page can go through. FLRAnalyseObjects scans the page and chooses among them.
#pragma once

#include "lines/analysis/Strays.h"
#include "lines/band/LineWork.h"
#include "lines/barcode/Barcodes.h"

namespace lines
{
// Gives every black pixel of the map its label, and lists the short lines. Only lack of memory ends it early.
void FLRAnalyseObjects(const FLRPage &page, FLRBlockList &shortLines);

// A connected part of what the lines have left of an object. It is measured and marked together with the strays in its
// box, so `runs` holds both.
struct FLRPiece : FLRObject {
    List<WTRun> ownRuns;         // none once they have become a line
    List<WTPoint> touchingMarks; // pixels of marked lines in its box that lie beside one of its runs
    List<int> aMarkProfiles[2];
};

constexpr int PIECE_LEVELS = 2; // what is left of a piece is taken apart once more

// All that the analysis of one page works on. Its memory serves one object after the other.
struct FLRAnalysis {
    FLRAnalysis(const FLRPage &onPage, FLRBlockList &lines) : page(onPage), params(onPage.params), shortLines(lines) {}

    const FLRPage &page;
    const FLRParams &params;
    FLRBlockList &shortLines;

    FLRObject object;
    FLRLineWork work;
    FLRWorkArrays arrays;
    List<int> secondShear; // the shifts that make the strokes of a row straight

    FLRPiece aPieces[PIECE_LEVELS];
    FLRStrays strays;
    int iAnalysisCount = 0; // steps that pieces have taken on this page
};

// What is to become of the pixels that an analysis has left.
enum class Rest { IS_INK, MAY_HOLD_LINES };

// ---- One line ----

// Finds the object's directions, unless it has them.
void FLRFindDirections(const FLRPage &page, FLRObject &object);

// A thin object is a line as a whole, in a thicker one a single band is marked.
void FLRAnalyseCandidateLine(FLRAnalysis &analysis, Axis axis);

// False when the measured object is no single line. Otherwise what it leaves is ink.
bool FLRAnalyseSingleLine(FLRAnalysis &analysis);

// ---- Several lines in one object ----

// At the measured direction: as a row of fields, else as a grid.
Rest FLRAnalyseProjections(FLRAnalysis &analysis);

// Tries the object's other directions, until one has marked pixels.
Rest FLRAnalyseWholeObject(FLRAnalysis &analysis);

// A piece of 4 to 10 mm across as two or three lines with strokes between them.
void FLRAnalyseBoxRow(FLRAnalysis &analysis, FLRObject &piece, Axis axis);

// ---- What is left ----

void FLRAnalysePartialObject(FLRAnalysis &analysis);
} // namespace lines
