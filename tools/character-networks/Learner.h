// One network while it learns:
//     16 x 16 x 1, convolution 3 x 3, pooling 2 x 2, convolution 3 x 3, pooling 2 x 2, a full layer, the classes.
#pragma once

#include "Dice.h"
#include "mrz/network/MRDClassifier.h"

#include <memory>
#include <string>
#include <vector>

struct Lesson {
    const mrz::Grid *pGrid;
    int nClass;
};

constexpr int BATCH = 64;
using Batch = std::array<Lesson, BATCH>;

// Weights and biases with what the optimiser remembers of them.
struct Parameters {
    int nUnits, nTerms;
    std::vector<float> values = {}; // each unit's weights, then the biases
    std::vector<float> slopes = {}, meanSlopes = {}, meanSquares = {};
};

class Learner
{
  public:
    Learner(int nClasses, Dice &dice);
    ~Learner();

    void Learn(const Batch &batch, double dRate);
    std::string Record() const; // as it stands in the file

  private:
    struct Pass;

    void Forward(std::span<const Lesson> lessons);
    void Judge(std::span<const Lesson> lessons);
    void Backward();

    int m_nClasses;
    Parameters m_first, m_second, m_hidden, m_last;
    std::unique_ptr<Pass> m_pPass;
    int m_nSteps = 0;
};
