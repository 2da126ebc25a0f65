/*
 * Checks the networks against formulas written out in the tests, then the reader of the network
 * database, the sampling of a character box and the counting of votes. Networks are built layer by
 * layer, get their weights from one flat array and are run by Outputs. Database records are put
 * together as raw bytes by Convolution, Pooling, Full and Network, so that a single header field
 * can be made wrong while the rest stays sound.
 */
#include "mrz/network/MRDClassifier.h"
#include "support/Pages.h"

#include <cmath>
#include <gtest/gtest.h>
#include <random>

using namespace mrz;

namespace
{
using Values = std::vector<double>;

Values AnyValues(int nCount)
{
    // The count is the seed, so equal counts give equal values. They are multiples of 1/32 from -1
    // to 1, and their products and sums fit a double without rounding, which lets the tests
    // compare for equality.
    std::mt19937 random(nCount);
    Values values(nCount);
    std::ranges::generate(values, [&] { return int(random() % 65) / 32.0 - 1; }); // their sums are exact in any order
    return values;
}

Values Outputs(const MRDNetwork &network, const Values &input)
{
    // Room for two of the largest layers. The outputs are copied before this buffer goes away.
    Values work(2 * network.LargestOutput());
    const auto outputs = MRDNetRun(network, input.data(), work.data());
    return {outputs.begin(), outputs.end()};
}

Values Activated(Values values, std::uint32_t unActivation)
{
    MRDActivate(values.data(), int(values.size()), unActivation);
    return values;
}

std::string Bytes(std::initializer_list<int> numbers)
{
    // Copies the numbers as they lie in memory, four bytes each in the byte order of the machine.
    return {reinterpret_cast<const char *>(numbers.begin()), 4 * numbers.size()};
}

std::string Convolution(Shape input, int nChannels, int nKernel)
{
    // The header carries nChannels as given, but the weights are limited to 8 channels, so that
    // INT32_MAX or -1 can be claimed without building such a string. Two channels with a kernel of
    // 3 on one input channel take 8 * 2 * (3 + 1) = 64 bytes.
    return Bytes({0x5000, input.nRows, input.nColumns, input.nChannels, 0, 0, 0, 0, 0, nChannels, nKernel, 1, 0}) +
           std::string(8 * std::clamp(nChannels, 0, 8) * (nKernel * input.nChannels + 1), 0);
}

std::string Pooling(int nWindow)
{
    return Bytes({0x2000, 0, 0, 0, 0, 0, 0, 0, 0, 1, nWindow, nWindow});
}

std::string Full(int nInputs, int nOutputs)
{
    // Each output has one weight of 8 bytes per input and one bias.
    return Bytes({0x4000, 0, 0, 0, nInputs, 0, 0, 0, nOutputs, 4}) + std::string(8 * nOutputs * (nInputs + 1), 0);
}

std::string Network(const std::vector<std::string> &layers, int nClasses)
{
    std::string record = "cnn" + Bytes({1, int(layers.size())});
    for (const std::string &layer : layers)
        record += layer;
    // Four bytes per class close the record, so nClasses must match the alphabet even where the
    // layers are wrong on purpose.
    return record + std::string(4 * nClasses, 0);
}
} // namespace

TEST(MRDNetwork, AConvolutionSumsWhatLiesInsideItsInput)
{
    constexpr Shape INPUT = {5, 7, 3};
    const Values input = AnyValues(INPUT.Count());
    for (const auto &[nUnits, nRows, nColumns] : {std::array{8, 3, 3}, {13, 4, 2}, {1, 5, 7}, {19, 1, 1}}) {
        MRDNetwork network;
        // A kernel side of 0, or one larger than the input, must act like the full side of the
        // input. The case {1, 5, 7} passes 0 and 9 for 5 and 7.
        ASSERT_EQ(MRDAddConvLayer(network, INPUT, nUnits, nRows == 5 ? 0 : nRows, nColumns == 7 ? 9 : nColumns, 0), 0);
        const int nTerms = nRows * nColumns * 3;
        const Values weights = AnyValues(nUnits * (nTerms + 1));
        MRDSetWeights(network, weights.data());
        Values expected;
        // Outputs run over the units first, then the columns, then the rows.
        for (int n = 0; n < 5 * 7 * nUnits; ++n) {
            // The biases stand behind the weights of all units.
            expected.push_back(weights[nUnits * nTerms + n % nUnits]);
            for (int k = 0; k < nTerms; ++k) {
                // An even kernel reaches further down and to the right: 4 rows cover y - 1 to y +
                // 2, and 2 columns cover x and x + 1.
                const int y = n / nUnits / 7 - (nRows - 1 - nRows / 2) + k / 3 / nColumns;
                const int x = n / nUnits % 7 - (nColumns - 1 - nColumns / 2) + k / 3 % nColumns;
                // Terms outside the input are left out, as if it were surrounded by zeros.
                if (y >= 0 && y < 5 && x >= 0 && x < 7)
                    expected.back() += input[(y * 7 + x) * 3 + k % 3] * weights[n % nUnits * nTerms + k];
            }
        }
        EXPECT_EQ(Outputs(network, input), expected) << nUnits;
    }
}

TEST(MRDNetwork, PoolsAndActivates)
{
    // The windows hold -1, -2, -3, -4 and 5, 6, 7, 8. The fifth column fills no window, so its 99
    // must not show. An unknown kind gives zeros.
    for (const auto &[unKind, expected] :
         {std::pair{MRD_POOL_MAX, Values{-1, 8}}, {MRD_POOL_AVERAGE, {-2.5, 6.5}}, {4, {0, 0}}}) {
        MRDNetwork network;
        // Pooling takes its shape from the layer before it and cannot come first.
        EXPECT_EQ(MRDAddPoolLayer(network, unKind, 2, 2), ERR_ENGINE);
        ASSERT_EQ(MRDAddConvLayer(network, {2, 5, 1}, 1, 1, 1, 0), 0);
        // Weight 1 and bias 0 pass the input on unchanged to the pooling.
        MRDSetWeights(network, Values{1, 0}.data());
        ASSERT_EQ(MRDAddPoolLayer(network, unKind, 2, 2), 0);
        EXPECT_EQ(Outputs(network, {-1, -2, 5, 6, 99, -3, -4, 7, 8, 99}), expected);
    }
    // With both bits set the sigmoid acts, as RELU alone would leave 1000.
    EXPECT_EQ(Activated({0, 1000}, MRD_ACT_SIGMOID | MRD_ACT_RELU), (Values{0.5, 1}));
    // NAN becomes 0 like a negative value.
    EXPECT_EQ(Activated({-1, 2, NAN}, MRD_ACT_RELU), (Values{0, 2, 0}));
    EXPECT_EQ(Activated({0, 0}, MRD_ACT_SOFTMAX), (Values{0.5, 0.5}));
    // Both exponentials vanish, and the sum of 0 must not turn the shares into NAN.
    EXPECT_EQ(Activated({-1000, -1000}, MRD_ACT_SOFTMAX), (Values{0, 0}));
    // The first of equal maxima wins, and NAN is passed over.
    EXPECT_EQ(MRDNetArgMax(Values{0.1, 0.7, NAN, 0.7}).nIndex, 1);
}

TEST(MRDDatabase, RefusesEveryFileThatIsNotSound)
{
    constexpr Shape GRID = {16, 16, 1};
    std::string others;
    // Sound networks for every place but the first, which the cases fill. Pooling over 16 leaves
    // one value, which keeps them small.
    for (int i = 1; i < GROUPS * VOTERS; ++i) {
        const int nClasses = int(ALPHABETS[i / VOTERS].size());
        others += Network({Convolution(GRID, 1, 1), Pooling(16), Full(1, nClasses)}, nClasses);
    }
    const struct {
        const char *szName;
        // Sizes must follow from layer to layer. Pooling(3) makes 5 x 5 of 16 x 16, dropping the
        // rest, and two channels then give the 50 inputs of the full layer.
        std::vector<std::string> layers;
        int nResult = ERR_ENGINE;
    } CASES[] = {
        {"one full layer", {Full(256, 38)}, 0},
        {"a layer of no known type",
         {Convolution(GRID, 2, 3), Bytes({0x8000, 0, 0, 0, 0, 0, 0, 0, 0}), Pooling(3), Full(50, 38)},
         0},
        {"no layer", {}},
        {"pooling first", {Pooling(2), Full(64, 38)}},
        {"another grid", {Convolution({8, 32, 1}, 1, 3), Full(256, 38)}},
        {"shapes that do not follow", {Convolution(GRID, 2, 3), Full(256, 38)}},
        {"no kernel", {Convolution(GRID, 1, 0), Full(256, 38)}},
        {"too large a kernel", {Convolution(GRID, 1, 17), Full(256, 38)}},
        {"too large a window", {Convolution(GRID, 1, 3), Pooling(17), Full(1, 38)}},
        {"more weights than bytes", {Convolution(GRID, INT32_MAX, 3), Full(256, 38)}},
        {"negative channels", {Convolution(GRID, -1, 3), Full(256, 38)}},
        {"another alphabet", {Full(256, 39)}},
    };
    MRDNetworkTable table;
    for (const auto &c : CASES)
        EXPECT_EQ(MRDParseDatabase(Network(c.layers, 38) + others, table), c.nResult) << c.szName;
    const std::string sound = Network({Full(256, 38)}, 38) + others;
    // Cuts one byte at a time at first and then in steps of about a twentieth, so that few rounds
    // reach nearly the whole length.
    for (std::size_t nCut = 1; nCut < sound.size(); nCut += 1 + nCut / 20)
        EXPECT_EQ(MRDParseDatabase(std::string(sound, 0, sound.size() - nCut), table), ERR_ENGINE) << nCut;
    EXPECT_EQ(MRDParseDatabase("cnm" + sound.substr(3), table), ERR_ENGINE);
}

TEST(MRDClassifier, SamplesABoxInItsProportions)
{
    // Each pixel holds the number of its column, so a sample tells where it was taken.
    DrawnPage columns(40, 25);
    for (int x = 0; x < 40; ++x)
        columns.Fill(x, 0, 1, 25, x);
    const auto rowOf = [&](const MRDCharBox &box, int nRow = 0) {
        const Grid grid = MRDCharToInput(columns.View(), box);
        return std::vector<int>(grid.begin() + 16 * nRow, grid.begin() + 16 * (nRow + 1));
    };
    const std::vector<int> white(16, 255);
    // The box is 8 wide and 22 high, and a square around it is sampled. The columns therefore run
    // from 0 to 19, past both sides of the box, and the sample left of the page is white.
    EXPECT_EQ(rowOf({5, 3, 12, 24}), (std::vector{255, 0, 2, 3, 4, 6, 7, 8, 9, 11, 12, 13, 15, 16, 17, 19}));
    // The last column and, below, the last row of the page come out white.
    EXPECT_EQ(rowOf({24, 9, 39, 24}), (std::vector{24, 25, 26, 27, 28, 29, 30, 31, 32, 33, 34, 35, 36, 37, 38, 255}));
    EXPECT_EQ(rowOf({24, 9, 39, 24}, 15), white);
    // A box with its sides swapped, or one of a single row, gives white.
    EXPECT_EQ(rowOf({12, 3, 5, 24}, 8), white);
    EXPECT_EQ(rowOf({0, 3, 39, 3}, 8), white);
}

TEST(MRDClassifier, SharesAreOfTheVotesThatWereCast)
{
    const Ballot ballot = CountVotes({'2', '6', '6', '?', '6'});
    // Candidates stand in the order of their first votes, while best goes by their number.
    EXPECT_TRUE(ballot.nCount == 2 && ballot.candidates[0].chChar == '2' && ballot.best.chChar == '6');
    // Three of the four votes cast, since '?' is not counted.
    EXPECT_EQ(ballot.best.dShare, 0.75);
    // At equal votes the earlier one wins.
    EXPECT_EQ(CountVotes({'?', '2', '?', '6', '?'}).best.chChar, '2');
}
