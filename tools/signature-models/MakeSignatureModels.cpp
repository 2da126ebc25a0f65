// Writes the table of signature models to standard output.
//
// Every common character of every model font is a candidate. It is tried on some hundred thousand worn specimens of all
// scripts, which all stand upright, and on blots. Its limits are those under which it does best when a wrong angle
// costs as much as many right ones gain; so what looks like something else turned round ends up with nothing. Of the
// candidates those are taken that recognise the most which others have not.
#include "analysis/orientation/signatures/ShapeTests.h"
#include "analysis/orientation/signatures/SignatureMatch.h"
#include "base/Threads.h"
#include "Scripts.h"
#include "Specimens.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <deque>
#include <set>

using namespace orientation;

namespace
{
// 11 points at 200 and at 300 dpi; heavily inked; narrow and wide, as tills print.
constexpr struct {
    Type type;
    Impression impression;
} MODEL_PRINTS[] = {
    {{30}, {1, 160}}, {{44}, {1, 160}}, {{32}, {3, 200}}, {{44, 0.75}, {1, 160}}, {{44, 1.35}, {1, 160}}};

constexpr int MOST_HOLES = 7;
constexpr int BLOT_BLOCKS = 700;

constexpr int COST_OF_WRONG = 120;
constexpr int RIGHT_DEGREES = 12, WRONG_DEGREES = 30; // between them an answer neither helps nor harms
constexpr int WIDEST_FEATURE_LIMIT = 1400;
constexpr std::size_t MOST_TRIALS = 1600;
constexpr int PROFILE_LIMITS[] = {3000, 1400, 600};
constexpr double RATIO_TOLERANCE = 1.25;
constexpr double DIFFERENCE_PER_DISTANCE = 2.5; // the sum of the features' differences is about so many times that

// Real pages hold shapes that are not among the specimens: notes, bits of drawings, small or foreign type. On such
// pages, turned to all four sides, a single one often passed for an East Asian character, mostly in the outer part of a
// model's limit. So these models give that part up. Latin letters and digits would lose more right answers than wrong
// ones.
constexpr double SHARE_OF_LIMIT = 0.85;

constexpr int NO_SCRIPT = -1, BLOT = -2;

struct Trial {
    Specimen specimen;
    int nScript;
    int nWorth; // to a model of its script
    SignatureFeatures features;
};

struct Candidate {
    AOSignatureModel model;
    int nScript;
    std::string origin;
    std::vector<int> recognised = {}; // trials of its own script
};

void AddTrials(std::vector<Trial> &trials, const std::vector<Specimen> &specimens, int nScript, int nWorth)
{
    for (const Specimen &specimen : specimens)
        trials.push_back({specimen, nScript, nWorth, DescribedContour(specimen.outline).features});
}

std::vector<Trial> DrawTrials(Press &press, const std::vector<Script> &scripts)
{
    std::vector<Trial> trials;
    for (int nScript = 0; const Script &script : scripts) {
        std::deque<Font> fonts(script.modelFonts.begin(), script.modelFonts.end());
        for (const std::string &file : script.otherFonts)
            fonts.emplace_back(file);
        for (int i = 0; i < script.nTrialBlocks; ++i) {
            const int nRound = i / int(fonts.size());
            const bool bCommon = nRound % 2 == 0, bInverted = nRound % 7 == 6;
            AddTrials(trials, press.Worn(fonts[i % fonts.size()], bCommon ? script.common : script.all, bInverted),
                      bInverted ? NO_SCRIPT : nScript, bCommon ? 3 : 1);
        }
        ++nScript;
    }
    for (int i = 0; i < BLOT_BLOCKS; ++i)
        AddTrials(trials, press.Blots(), BLOT, 0);
    return trials;
}

// The point straight above or below the centre that is farthest from it, if that is far enough to tell an angle.
std::optional<int> StartOf(const DescribedContour &described)
{
    const CentredContour contour = described.Contour();
    std::optional<int> start;
    double dFarthest = 0.4 * std::ranges::max(described.Distances());
    for (int i = 0; i < contour.Count(); ++i)
        if (const auto [dx, dy] = contour.Offset(i); std::abs(dx) <= 0.5 && std::abs(dy) > dFarthest) {
            dFarthest = std::abs(dy);
            start = i;
        }
    return start;
}

template <class Samples> bool FitsTable(const Samples &samples)
{
    return std::ranges::adjacent_find(samples, [](int a, int b) { return std::abs(a - b) > CURVE_STEEPEST; }) ==
           samples.end();
}

std::optional<AOSignatureModel> Measure(Specimen specimen)
{
    if (specimen.outline.empty() || specimen.nHoles > MOST_HOLES)
        return std::nullopt;
    const std::optional<int> start = StartOf(DescribedContour(specimen.outline));
    if (!start)
        return std::nullopt;
    std::ranges::rotate(specimen.outline, specimen.outline.begin() + *start);
    const DescribedContour described(specimen.outline);
    const CentredContour contour = described.Contour();
    const bool bStartsAbove = contour.Offset(0).y < 0;
    std::vector<double> winding(specimen.outline.size());
    AOContourWinding(contour, 0, bStartsAbove, winding);
    const auto [dWidth, dHeight] = ExtentWithPointBelow(contour, 0);
    const double dRatio = 10000 * dWidth / dHeight;
    const AOSignatureModel model{specimen.nHoles,
                                 bStartsAbove,
                                 0,
                                 0,
                                 0,
                                 int(dRatio / RATIO_TOLERANCE),
                                 int(dRatio * RATIO_TOLERANCE),
                                 described.features,
                                 described.signature,
                                 AOProfileToBytes(winding)};
    return FitsTable(model.signature) && FitsTable(model.profile) ? std::optional(model) : std::nullopt;
}

std::vector<Candidate> DrawCandidates(Press &press, const Script &script, int nScript)
{
    std::vector<Candidate> candidates;
    for (const std::string &file : script.modelFonts) {
        const Font font(file);
        for (const char32_t cCharacter : std::set(script.common.begin(), script.common.end()))
            for (const auto &[type, impression] : MODEL_PRINTS)
                if (const std::optional<AOSignatureModel> model =
                        Measure(press.Clean(font, cCharacter, type, impression))) {
                    char szCode[16];
                    std::snprintf(szCode, sizeof szCode, "U+%04X ", unsigned(cCharacter));
                    candidates.push_back({*model, nScript, szCode + font.Name()});
                }
    }
    return candidates;
}

struct NearTrial {
    int nDifference, nTrial;
    auto operator<=>(const NearTrial &) const = default;
};

std::vector<NearTrial> NearestTrials(const AOSignatureModel &model, const std::vector<Trial> &trials)
{
    std::vector<NearTrial> nearest;
    for (int i = 0; i < int(trials.size()); ++i)
        if (trials[i].specimen.nHoles == model.nHoles)
            if (const int n = FeatureDifference(model.features, trials[i].features); n < WIDEST_FEATURE_LIMIT)
                nearest.push_back({n, i});
    std::ranges::sort(nearest);
    nearest.resize(std::min(nearest.size(), MOST_TRIALS));
    return nearest;
}

void SetFeatureLimit(AOSignatureModel &model, int nLimit)
{
    model.nFeatureLimit = nLimit;
    model.nAcceptance = int(std::pow(nLimit / DIFFERENCE_PER_DISTANCE, 2));
}

// Widens the feature limit trial by trial, for each profile limit, and keeps the pair that has gained most.
void ChooseLimits(Candidate &candidate, const std::vector<Trial> &trials)
{
    struct {
        int nGain = 0;
        std::vector<int> recognised;
    } scores[std::size(PROFILE_LIMITS)];
    int nBestGain = 0;
    AOSignatureModel model = candidate.model;
    for (const auto [nDifference, nTrial] : NearestTrials(model, trials)) {
        const Trial &trial = trials[nTrial];
        const DescribedContour described(trial.specimen.outline);
        for (auto *pScore = scores; const int nProfileLimit : PROFILE_LIMITS) {
            auto &[nGain, recognised] = *pScore++;
            model.nProfileLimit = nProfileLimit;
            const std::optional<int> angle = AngleByModel(described, model, {});
            if (!angle)
                break;
            const int nOff = std::min(*angle, 360 - *angle);
            if (trial.nScript == BLOT || nOff > WRONG_DEGREES)
                nGain -= COST_OF_WRONG;
            if (trial.nScript != candidate.nScript || nOff > RIGHT_DEGREES)
                continue;
            recognised.push_back(nTrial);
            if (++nGain > nBestGain) {
                nBestGain = nGain;
                SetFeatureLimit(model, nDifference + 1);
                candidate.model = model;
                candidate.recognised = recognised;
            }
        }
    }
}

std::vector<Candidate> ChooseModels(const std::vector<Candidate> &candidates, std::vector<Trial> &trials, int nModels)
{
    const auto worth = [&](const Candidate &candidate) {
        int nWorth = 0;
        for (const int nTrial : candidate.recognised)
            nWorth += trials[nTrial].nWorth;
        return nWorth;
    };
    std::vector<Candidate> chosen;
    while (int(chosen.size()) < nModels) {
        const Candidate &best = *std::ranges::max_element(candidates, {}, worth);
        if (worth(best) == 0)
            break;
        chosen.push_back(best);
        for (const int nTrial : best.recognised)
            trials[nTrial].nWorth = 0;
    }
    for (Candidate &candidate : chosen)
        if (candidate.nScript != SET_LATIN && candidate.nScript != SET_DIGITS)
            SetFeatureLimit(candidate.model, int(candidate.model.nFeatureLimit * SHARE_OF_LIMIT));
    std::ranges::stable_sort(chosen, {}, [](const Candidate &candidate) { return candidate.model.nHoles; });
    return chosen;
}

template <class Samples> void WriteCurve(const char *szType, const Samples &samples)
{
    std::printf(" Curve<%s>(%d, R\"(", szType, samples[0]);
    for (std::size_t i = 1; i < samples.size(); ++i)
        std::putchar(CURVE_LEVEL + samples[i] - samples[i - 1]);
    std::printf(")\"),");
}

void WriteTable(const char *szTable, const std::vector<Candidate> &chosen)
{
    std::printf("\nconstexpr AOSignatureModel %s[] = {\n", szTable);
    for (const Candidate &candidate : chosen) {
        const AOSignatureModel &m = candidate.model;
        std::printf("{%d, %d, %d, %d, %d, %d, %d, {", m.nHoles, m.bStartsAbove, m.nAcceptance, m.nFeatureLimit,
                    m.nProfileLimit, m.nLowestRatio, m.nHighestRatio);
        for (const int nFeature : m.features)
            std::printf("%d,", nFeature);
        std::printf("},");
        WriteCurve("Signature", m.signature);
        WriteCurve("WindingProfile", m.profile);
        std::printf("}, // %s\n", candidate.origin.c_str());
    }
    std::printf("};\n");
}
} // namespace

int main()
{
    const std::vector<Script> scripts = Scripts();
    Press press;
    std::vector<Trial> trials = DrawTrials(press, scripts);
    std::printf("// Written by scripts/make-signature-models, from %zu trials. Not to be edited.\n", trials.size());
    for (int nSet = 0; nSet < MODEL_SETS; ++nSet) {
        std::vector<Candidate> candidates = DrawCandidates(press, scripts[nSet], nSet);
        ForRows(int(candidates.size()), [&](int i) { ChooseLimits(candidates[i], trials); });
        const std::vector<Candidate> chosen = ChooseModels(candidates, trials, scripts[nSet].nModels);
        WriteTable(scripts[nSet].szTable, chosen);

        const auto nOwn = std::ranges::count(trials, nSet, &Trial::nScript);
        const auto nKnown =
            std::ranges::count_if(trials, [=](const Trial &t) { return t.nScript == nSet && !t.nWorth; });
        std::fprintf(stderr, "%s: %zu of %zu candidates recognise %td of %td specimens\n", scripts[nSet].szTable,
                     chosen.size(), candidates.size(), nKnown, nOwn);
    }
}
