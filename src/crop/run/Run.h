// Pages whose numbers count up make a run for each side. Here a page gets its place in the run, and the engine its
// settings for it, whichever entry then analyses the page.
#pragma once

#include "base/MemoryWatch.h"
#include "crop/engine/Entry.h"
#include "crop/run/Settings.h"

namespace crop
{
// ---- For an entry that keeps settings and a run of its own

// bFirst: the page begins its side's run.
CDCRequest EngineRequestOf(const CropRequest &request, const CropSettings &settings, bool bFirst);

// Pixels as the engine counts lengths, CDC_RESOLUTION_UNIT to the inch.
PerBorder<int> InEngineUnits(const EdgeBands<int> &bands, Resolution resolution);

// The corrections to the steps that are measured on the backing: larger where that is not uniform.
CDCBackingSteps BackingStepsOf(const CropRequest &request, const CropSettings &settings);

// Sets what the engine keeps for a whole run: when one begins, the settings of both sides.
void TuneEngine(const CropRequest &request, const CropSettings &settings, const CDCContSettings &asked);

// ---- The run of the exports

// Counts the page, reads the settings if it is the first of the process, and tunes the engine. A page in another bank
// than the one before it begins a run.
CDCRequest EnterRun(const CropRequest &request, const CDCStateBank &bank);
const CropSettings &SettingsOfRun(); // once a page has entered
CropAnswer NoteAnalysis(const CropRequest &request, const CDCAnswer &answer);

// The entry takes a CDCRequest, analyses the page in that bank and gives a CDCAnswer.
template <class Entry> CropAnswer AnalyseInRun(const CropRequest &request, const CDCStateBank &bank, Entry entry)
{
    const CDCRequest asked = EnterRun(request, bank);
    const MemoryWatch memory;
    const CDCAnswer answer = entry(asked);
    return memory.RanOut() ? CropAnswer{NO_MEMORY} : NoteAnalysis(request, answer);
}

// CarriedLinesAbove for a page that is to be analysed in that bank.
int CarriedLinesInBank(const ConstPage &page, const CropRequest &request, const CDCStateBank &bank);

// The next page reads the settings again, as the first of a process does. No reset does this.
void ForgetCropSettings();
} // namespace crop
