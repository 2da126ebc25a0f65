// A straight line through the samples of one side. The samples are whole pixels at even steps, so along a straight
// edge the direction from one to the next repeats exactly; where one direction prevails only its samples are fitted,
// which leaves out a torn or folded stretch. Without a direction that repeats the line is taken for level.
#include "multicrop/fit/Fit.h"
#include "multicrop/Logs.h"

namespace multicrop
{
namespace
{
constexpr LogForm LINE = {LEVEL_LINE, nullptr, LogHead::PLACE, "\t\t\t\t\n   "};
constexpr LogWording LEAST_SQUARE =
    Tagged("\t\t\t\t\n   =>In MCDLeastSquare <MCDLS> \n   ", "\t\t\t\t\n   <=Out MCDLeastSquare <MCDLS> \n   ");

struct Chosen {
    std::array<Point, MAX_SIDE_SAMPLES> points = {}; // 0 beyond the count
    int nCount = 0;
    double dDirection = 0;

    Line Level() const { return {0, double(points[1].y)}; }
    Line Vertical() const { return {Line::VERTICAL, double(points[3].x)}; }
};

Chosen ChooseSamples(std::span<const Point> samples)
{
    constexpr double STRAIGHT_DOWN = 10000, NEAR = 0.01;
    constexpr int SOME = 5, MANY = 12;
    const int n = int(samples.size());
    std::array<double, MAX_SIDE_SAMPLES> directions = {}; // the last sample has 0
    for (int i = 0; i + 1 < n; ++i) {
        const int dx = samples[i + 1].x - samples[i].x;
        directions[i] = dx == 0 ? STRAIGHT_DOWN : std::atan(double(samples[i + 1].y - samples[i].y) / dx);
        QM_LOG(LINE, "\n   1\n   vec_x[%d]: %d \n   vec_y[%d]: %d \n   temp_m[%d]: %f \n   temp_m_2[%d]: %f \n", i,
               samples[i].x, i, samples[i].y, i, directions[i], i, directions[i]);
    }
    std::array sorted = directions;
    const Run usual = LongestRun({sorted.data(), samples.size()});
    for (int i = 0; i < n; ++i)
        QM_LOG(LINE, "\n   2\n   temp_m[%d]: %f \n", i, sorted[i]);
    QM_LOG(LINE, "\n   3\n   max_m: %f \n   max_c: %d \n", usual.dValue, usual.nLength);

    Chosen chosen = {.dDirection = usual.dValue};
    for (int i = 0; i < n; ++i) {
        const bool bNear = directions[i] > usual.dValue - NEAR && directions[i] < usual.dValue + NEAR;
        if (usual.nLength < SOME || (usual.nLength < MANY ? bNear : directions[i] == usual.dValue))
            chosen.points[chosen.nCount++] = samples[i];
    }
    QM_LOG(LINE, "\n   4\n   max_c: %d \n", chosen.nCount);
    return chosen;
}

Line LineThrough(const Chosen &chosen)
{
    constexpr double STEEPEST = 160, FLATTEST = 0.001;
    if (chosen.dDirection == 0)
        return chosen.Level();
    const std::int64_t c = chosen.nCount;
    std::int64_t llX = 0, llY = 0, llXX = 0, llXY = 0;
    for (int i = 0; i < c; ++i) {
        const auto [x, y] = chosen.points[i];
        QM_LOG(LINE, "\n   5\n   new_vec_x[%d]: %d \n   new_vec_y[%d]: %d \n", i, x, i, y);
        llX += x;
        llY += y;
        llXX += std::int64_t(x) * x;
        llXY += std::int64_t(x) * y;
    }
    const std::int64_t det = c * llXX - llX * llX;
    QM_LOG(LINE, "\n   6\n   det: %lld \n", static_cast<long long>(det));
    if (det == 0)
        return llX == c * chosen.points[3].x ? chosen.Vertical() : chosen.Level();
    const double m = double(c * llXY - llX * llY) / double(det);
    if (std::abs(m) >= STEEPEST)
        return chosen.Vertical();
    // The means are cut to whole pixels.
    return std::abs(m) < FLATTEST ? chosen.Level() : Line{m, double(llY / c) - double(llX / c) * m};
}

// Along the column for a flat line, along the row for a steep one.
double Distance(const Line &line, Point p)
{
    if (line.slope == Line::VERTICAL)
        return std::abs(p.x - line.intercept);
    if (std::abs(line.slope) < 1)
        return std::abs(p.x * line.slope + line.intercept - p.y);
    return std::abs((p.y - line.intercept) / line.slope - p.x);
}

void CorrectEnd(const Line &line, Point &end, Point sample)
{
    constexpr double ON_LINE = 1.7, FAR_OFF = 10;
    // By the reciprocal, which rounds otherwise than the division.
    const auto Off = [&](Point p) {
        return std::abs(line.slope) < 1 ? Distance(line, p) : std::abs((p.y - line.intercept) * (1 / line.slope) - p.x);
    };
    if (Off(end) > ON_LINE && Off(end) < FAR_OFF && Off(sample) < ON_LINE)
        end = sample;
}
} // namespace

Run LongestRun(std::span<double> values)
{
    std::ranges::sort(values);
    Run longest;
    int nLength = 1;
    for (std::size_t i = 1; i < values.size(); ++i) {
        nLength = values[i] == values[i - 1] ? nLength + 1 : 1;
        if (nLength > longest.nLength)
            longest = {values[i], nLength};
    }
    return longest;
}

FittedLine MCDLeastSquare(std::span<const Point> samples, Point &start, Point &end)
{
    constexpr int FEW_SAMPLES = 10;
    constexpr double DOUBT = 15, NEARLY_LEVEL = 0.0016;
    const std::uint32_t unStart = Ticks();
    LogScope scope(LEVEL_LINE, LOG_HERE, LEAST_SQUARE);
    const Chosen chosen = ChooseSamples(samples);
    FittedLine line = {LineThrough(chosen)};
    QM_LOG(LINE, "\n   7\n   m: %f \n   *b: %f \n", line.slope, line.intercept);
    for (int i = 0; i < chosen.nCount; ++i)
        line.error += Distance(line, chosen.points[i]);
    if (chosen.nCount < FEW_SAMPLES)
        line.error += DOUBT;
    QM_LOG(LINE, "\n   8\n   error: %f \n", line.error);

    if ((start != Point{} || end != Point{}) && std::abs(line.slope) > NEARLY_LEVEL && line.slope != Line::VERTICAL) {
        CorrectEnd(line, start, samples.front());
        CorrectEnd(line, end, samples.back());
    }
    LogOutAndTime(scope, unStart);
    return line;
}
} // namespace multicrop
