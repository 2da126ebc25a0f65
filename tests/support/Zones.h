// Travel documents with machine-readable zones, drawn with a pen. The networks have never seen these shapes.
#pragma once

#include "support/Pages.h"

#include <map>
#include <string>

// The lines of a zone, and by code the texts that a reader should give; of a name its parts.
struct ZoneText {
    std::uint32_t unForm;
    std::vector<std::string> lines;
    std::map<std::uint32_t, std::vector<std::string>> fields;
};

char CheckDigitOf(const std::string &text);
ZoneText AnyZoneText(std::uint32_t unForm, unsigned unSeed);

struct DocumentScan {
    int nDpi = 300;
    double dAngle = 0; // degrees clockwise, any
    double dPen = 1;   // width of the strokes, 1 for the standard's
    Format format = Format::GRAY;
};

// With a photo and a guilloche, on a light backing that just holds it.
DrawnPage DrawDocument(const ZoneText &text, const DocumentScan &how = {});

// A result record that frees itself.
struct ZoneResult : MRDResultRecord {
    ZoneResult() : MRDResultRecord{} {}
    ZoneResult(const ZoneResult &) = delete;
    ~ZoneResult() { MachineReadableDetectionFreeMemory(this); }

    Outcome Read(const DrawnPage &page);
    std::vector<std::string> Texts(int nList) const;
    // The first reading of each field and of each part of the name, as in ZoneText.
    std::map<std::uint32_t, std::vector<std::string>> FirstReadings() const;
};
