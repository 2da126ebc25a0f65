// What the fan-fold exports keep beside the streams.
#pragma once

#include <optional>

struct FormPaperSettings {
    std::optional<int> cutMode; // in place of the record's
    struct Side {
        std::optional<int> backgroundLum; // likewise
        int nBackgroundLumDiff = 16;
    } sides[2];
};

// Read at the first call of the process, and kept through every reset. For the holder of platform::LOCK_FORM_PAPER.
std::optional<FormPaperSettings> &TheFormPaperSettings();

void ResetFormPaper(); // both sides; takes the lock itself
