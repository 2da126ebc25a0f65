// The inside of the crop module, for a module that runs the same engine in its second bank: the carrier sheets. All of
// it is in namespace crop, and for the holder of platform::LOCK_CROP. Others include crop/Crop.h alone.
//
// Such a module shares the run of the bare sheets, with its settings and its count of pages:
//
//     return crop::AnalyseInRun(request, crop::cdcEngine().carrierSheetBank, [&](const crop::CDCRequest &asked) {
//         ... // QMCDCSetCSMode(true), QMCropDeskewCont_2D, its own steps, QMCDCSetCSMode(false)
//         return crop::CDCAnswer{outcome, found};
//     });
#pragma once

// The run, the settings, and the request of the engine that they make.
#include "crop/run/Run.h"

// The banks with their accessors and setters, the analysis, and the tuning by model.
#include "crop/engine/Analysis.h"
#include "crop/engine/Models.h"
#include "crop/engine/State.h"

// The steps of the analysis, to search again for a document within the sheet.
#include "crop/borders/Borders.h"
#include "crop/borders/DarkBorderCut.h"
#include "crop/borders/Finishing.h"
#include "crop/borders/RegionBorders.h"
#include "crop/borders/search/BorderSearch.h"
#include "crop/borders/search/Corners.h"
#include "crop/borders/Slant.h"
#include "crop/edges/Edges.h"

// The window, its rendering and padding, and the clean-up.
#include "crop/cleanup/Cleanup.h"
#include "crop/Grain.h"
#include "crop/output/Box.h"
#include "crop/output/ReadImage.h"
#include "crop/output/Render.h"
