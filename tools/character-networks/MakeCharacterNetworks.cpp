// Trains the fifteen networks that read machine-readable zones, and writes their file:
//     make-character-networks FILE [THREADS]
// The five networks of a group differ only in their first weights and in the samples that they happen to get. The file
// is the same for any number of threads; another C library may round a sine otherwise, and give other networks that
// are as good.
#include "base/Threads.h"
#include "Learner.h"
#include "platform/Paths.h"
#include "platform/ThreadTeam.h"
#include "Samples.h"

#include <cmath>
#include <cstdio>
#include <numbers>

using namespace mrz;

namespace
{
constexpr int TRAINING_ZONES = 20000, TRIAL_ZONES = 1000;
constexpr double FIRST_RATE = 0.004;
constexpr const char *FONTS[] = {"/usr/share/fonts/opentype/ocr-b/OCRB.otf",
                                 "/usr/share/fonts/opentype/ocr-b/OCRBS.otf"};

constexpr struct {
    const char *szName;
    int nBatches;
    std::string_view strangers; // characters of the other kind that look like none of the group's, and count as none
} COURSES[GROUPS] = {
    {"letters and digits", 70000, ""},
    {"digits", 25000, "AEFHKMNPRUVWXY"},
    {"letters", 50000, "3479"},
};

// All classes come equally often, but for "no character" and the filler, which come twice.
Lesson AnyLesson(const Samples &samples, int nGroup, Dice &dice)
{
    const std::string_view alphabet = ALPHABETS[nGroup], strangers = COURSES[nGroup].strangers;
    const int nClass = std::clamp(dice.Below(alphabet.size() + 2) - 1, 0, int(alphabet.size()) - 1);
    const bool bStranger = nClass == 0 && !strangers.empty() && dice.Chance(0.3);
    const std::vector<Grid> &grids = samples.at(bStranger ? strangers[dice.Below(strangers.size())] : alphabet[nClass]);
    return {&grids[dice.Below(grids.size())], nClass};
}

std::string Train(const Samples &samples, int nGroup, Dice dice)
{
    Learner learner(int(ALPHABETS[nGroup].size()), dice);
    const int nBatches = COURSES[nGroup].nBatches;
    for (int i = 0; i < nBatches; ++i) {
        Batch batch;
        for (Lesson &lesson : batch)
            lesson = AnyLesson(samples, nGroup, dice);
        const double dWarmth = std::min((i + 1) / 500.0, 1.0);
        learner.Learn(batch, FIRST_RATE * dWarmth * (1 + std::cos(std::numbers::pi * i / nBatches)) / 2);
    }
    return learner.Record();
}

// Through the library's own loader and classifier.
bool ReportTrial(const std::string &file, const Samples &samples)
{
    MRDNetworkTable table;
    if (MRDParseDatabase(file, table) != 0)
        return false;
    const Classifier classifier(table);
    for (int nGroup = 0; classifier && nGroup < GROUPS; ++nGroup) {
        int nAll = 0, nRight = 0, nUnanimous = 0;
        for (const char chChar : ALPHABETS[nGroup].substr(1))
            for (const Grid &grid : samples.at(chChar)) {
                std::uint8_t abyFramed[GRID_SIDE + 1][GRID_SIDE + 1] = {}; // the last row and column are not read
                const Page framed = PackedView(abyFramed[0], GRID_SIDE + 1, GRID_SIDE + 1);
                CopyPixels(PackedView(grid.data(), GRID_SIDE, GRID_SIDE), framed.Region(0, 0, GRID_SIDE, GRID_SIDE));
                const Candidate best =
                    classifier.MRDRecognizeChar(framed, {0, 0, GRID_SIDE - 1, GRID_SIDE - 1}, Group(nGroup)).best;
                ++nAll;
                nRight += best.chChar == chChar;
                nUnanimous += best.chChar == chChar && best.nVotes == VOTERS;
            }
        std::printf("%s: of %d new samples the vote is right for %.2f %%, all five networks for %.2f %%\n",
                    COURSES[nGroup].szName, nAll, 100.0 * nRight / nAll, 100.0 * nUnanimous / nAll);
    }
    return bool(classifier);
}
} // namespace

int main(int nArguments, char **pszArguments)
{
    if (nArguments < 2) {
        std::fprintf(stderr, "usage: %s FILE [THREADS]\n", pszArguments[0]);
        return 2;
    }
    SetTeamSize(nArguments > 2 ? std::atoi(pszArguments[2]) : platform::ProcessorCount());
    std::vector<Typeface> typefaces;
    for (const char *szFont : FONTS)
        typefaces.push_back(ReadTypeface(szFont, ALPHABETS[MRD_MODE_ALNUM].substr(1)));
    const Samples samples = DrawSamples(typefaces, 0, TRAINING_ZONES);

    std::string records[GROUPS * VOTERS], file;
    ForRows(GROUPS * VOTERS, [&](int i) { records[i] = Train(samples, i / VOTERS, Dice(~std::uint32_t(i))); });
    for (const std::string &record : records)
        file += record;
    const bool bSound = ReportTrial(file, DrawSamples(typefaces, TRAINING_ZONES, TRIAL_ZONES));
    platform::EndThreadTeam();
    return bSound && platform::WriteFile(pszArguments[1], file) ? 0 : 1;
}
