// A marked form, and the file that describes it. Lengths are hundredths of an inch.
#pragma once

#include "support/Pages.h"

#include <string>

inline constexpr OMRPoint FORM_SIZE = {400, 500};
// The corner marks, and timing marks along the left and the top.
inline constexpr OMRPoint FORM_MARKS[] = {{40, 40}, {360, 40}, {40, 460}, {360, 460}, {40, 200}, {40, 300}, {200, 40}};
inline constexpr OMRPoint FORM_BOX[] = {{104, 124}, {296, 376}}; // cells 40 to 160 between the corner marks
inline constexpr OMRPoint FORM_DOT = {200, 250};                 // too small for a mark

// The bits leave out corner marks. The shade of the paper varies, as that of a scan does.
inline DrawnPage DrawnForm(int nDpi, Format format = Format::GRAY, int nMissingCorners = 0, OMRPoint size = FORM_SIZE)
{
    const auto x = [=](int n) { return n * nDpi * size.x / FORM_SIZE.x / 100; };
    const auto y = [=](int n) { return n * nDpi * size.y / FORM_SIZE.y / 100; };
    DrawnPage page(x(FORM_SIZE.x), y(FORM_SIZE.y), format, 255, nDpi);
    constexpr int SHADES[] = {251, 252, 253, 253, 253, 254, 255};
    for (int n = 0; n < 50; ++n)
        page.Fill(0, y(10 * n), page.Width(), y(10) + 1, SHADES[n % 7]);
    const int nMark = nDpi / 10, nLine = nDpi / 100;
    const auto around = [&](OMRPoint from, OMRPoint to, int nReach, Colour colour) {
        page.Fill(x(from.x) - nReach, y(from.y) - nReach, x(to.x) - x(from.x) + 2 * nReach + 1,
                  y(to.y) - y(from.y) + 2 * nReach + 1, colour);
    };
    for (int n = 0; const OMRPoint mark : FORM_MARKS)
        if (!(nMissingCorners >> n++ & 1))
            around(mark, mark, nMark, {10, 20, 30});
    around(FORM_BOX[0], FORM_BOX[1], nLine, {60, 20, 20});
    around(FORM_BOX[0], FORM_BOX[1], -nLine, 253);
    around({130, 400}, {200, 420}, 0, 245); // a shaded field, for a valley between it and the paper in the histogram
    page.Fill(x(70), y(90), x(270), 2 * nLine, 30); // long enough to straighten the form by
    around(FORM_DOT, FORM_DOT, nLine, 0);
    return page;
}

// Good as a template and as a range file.
struct FormFile {
    int nDpi = 100;
    OMRPoint size = FORM_SIZE;
    int nMode = OMRCORNERS_ALL;
    std::vector<OMRPoint> points = {std::begin(FORM_MARKS), std::end(FORM_MARKS)};
    int nBoxFrom = 40, nBoxTo = 160;

    std::string Text() const
    {
        const auto value = [](const char *szKey, std::int64_t llValue) {
            return '"' + std::string(szKey) + "\":\"" + std::to_string(llValue) + '"';
        };
        const auto x = [&](std::int64_t n) { return n * nDpi * size.x / FORM_SIZE.x / 100; };
        const auto y = [&](std::int64_t n) { return n * nDpi * size.y / FORM_SIZE.y / 100; };
        std::string text = "{\n\"pick point\":[\n{\"x0\":\"0\",\n" + value("number", 0) + "}\n],\n\"full size\":[\n" +
                           value("width", x(FORM_SIZE.x)) + ",\n" + value("height", y(FORM_SIZE.y)) + ",\n" +
                           value("resolution", nDpi) + "\n],\n\"mark\":[{\"range\":[\n";
        for (std::size_t n = 1; n < points.size(); ++n)
            text += "{\"pos\":\"0\"},\n";
        text += "{\"pos\":\"0\"}\n]}],\n\"sort\":[\n";
        for (const OMRPoint &point : points)
            text += '{' + value("x", x(point.x)) + ',' + value("y", y(point.y)) +
                    (&point == &points.back() ? "}\n" : "},\n");
        return text + "],\n\"template size\":\"1\",\n" + value("template mode", nMode) + ",\n\"template\":[\n{" +
               value("startX", nBoxFrom) + ',' + value("startY", nBoxFrom) + ',' + value("endX", nBoxTo) + ',' +
               value("endY", nBoxTo) + "}\n]\n}\n";
    }
};

// Gives its lists back at the end.
struct MeasuredForm : OMRDetectResult {
    explicit MeasuredForm(int nMode = OMRMODE_LAYOUT) : OMRDetectResult{} { byDetectMode = std::uint8_t(nMode); }
    MeasuredForm(const MeasuredForm &) = delete;
    ~MeasuredForm()
    {
        for (void *pList : std::initializer_list<void *>{pRegionInfo, pTemplateInfo, pMarkInfo, pLabelInfo, pPointInfo})
            FreeMemory(pList);
    }
};
