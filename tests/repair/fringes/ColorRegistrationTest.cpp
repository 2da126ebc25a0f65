/*
 * Compares DoColorRegistration with a slow reference that applies the fringe rules to one pixel
 * after another. RegisteredPlainly walks the page row by row, asks IsFringe about each of the
 * three channels as the leading one, and turns a fringe gray in its result at once. Some rules
 * read the result above and to the left, where these changes already show, and others the source,
 * so the order of the walk is part of the rules.
 */
#include "repair/ColorRegistration.h"
#include "support/Pages.h"
#include "support/RandomBytes.h"

#include <algorithm>
#include <gtest/gtest.h>

namespace
{
// The rules as they are defined, a pixel at a time.
using Px = const std::uint8_t *;

bool Below(Px p, int n)
{
    return p[0] < n && p[1] < n && p[2] < n;
}

bool Above(Px p, int n)
{
    return p[0] > n && p[1] > n && p[2] > n;
}

bool IsFringe(Px p, Px o, int nStride, int k)
{
    // The leading channel is k; f is the larger of the other two and s the smaller. For {90, 120,
    // 70} and k = 1, i is 0 and j is 2, so f = 0 and s = 2.
    const int i = k == 0 ? 1 : 0, j = k == 2 ? 1 : 2, f = p[i] >= p[j] ? i : j, s = i + j - f;
    const Px u = p - nStride, d = p + nStride, l = p - 3, r = p + 3, ou = o - nStride;
    const auto strong = [=](Px x) { return x[k] > x[i] + 25 && x[k] > x[j] + 25; };
    const auto lags = [=](Px x, int n) { return x[i] > x[k] + n || x[j] > x[k] + n; };
    const auto dark = [](Px x) { return Below(x, 64); };
    const auto anyDark = [=](std::initializer_list<Px> list) { return std::ranges::any_of(list, dark); };
    const auto ordered = [=](Px x, int n) { return x[k] >= x[f] && x[k] >= x[s] && x[s] <= x[f] + n; };
    const auto differs = [=](Px x, int c, int n) { return std::abs(x[c] - p[c]) > n; };
    const auto far = [=](Px x) { return differs(x, k, 25) || differs(x, i, 26) || differs(x, j, 26); };
    // The differences are signed: only red over green, red over blue and green over blue are
    // limited.
    const auto neutral = [=](Px x, Px shade) {
        return (!ordered(x, 0) || dark(shade)) && x[0] - x[1] <= 25 && x[0] - x[2] <= 25 && x[1] - x[2] <= 25;
    };
    // A tie passes, so a gray pixel is examined for all three channels.
    if (p[k] < p[i] || p[k] < p[j])
        return false;
    const bool bNearDarker = std::min({u[k - 3], u[k], u[k + 3], l[k], r[k], d[k - 3], d[k], d[k + 3]}) < 148;
    // With the leading channel strong above or below, this rule decides alone; those further down
    // are not tried.
    if (strong(u) || strong(d))
        return bNearDarker && ((Below(l, 48) && (Below(r, 48) || Above(r, 164) || lags(r, 10))) ||
                               (Below(r, 48) && (Above(l, 164) || lags(l, 10))) || (Above(l, 164) && Above(r, 164)) ||
                               ((Below(o - 3, 32) || Below(r, 32)) && Below(p, 128)));
    if (((lags(u, 25) || lags(d, 25)) && (Above(ou, 147) || dark(ou)) &&
         anyDark({d, ou - 3, ou + 3, l, r, d - 3, d + 3})) ||
        ((Above(l, 147) || dark(l) || lags(l, 48)) && anyDark({r, ou - 3, ou, ou + 3, d - 3, d, d + 3})) ||
        ((lags(u, 25) || dark(u)) && (lags(d, 25) || dark(d))) || ((lags(l, 48) || lags(r, 48)) && (far(l) || far(r))))
        return true;
    return bNearDarker && (neutral(u, ou) || neutral(d, d) || neutral(l, l) || neutral(r, r) ||
                           (!ordered(u, 10) && differs(u, k, 20) && !ordered(d, 10) && differs(d, k, 20)));
}

DrawnPage RegisteredPlainly(const DrawnPage &page)
{
    DrawnPage result = page;
    // Counts on rows without padding.
    const int nStride = 3 * page.Width();
    // The weights add up to 8: {100, 60, 40} becomes 540 >> 3 = 67.
    const auto makeGray = [](std::uint8_t *p) { std::fill_n(p, 3, (2 * p[0] + 5 * p[1] + p[2]) >> 3); };
    // Starts two pixels in, since the look back from o reaches two rows up and two pixels to the
    // left.
    for (int y = 2; y < page.Height() - 2; ++y)
        for (int x = 2; x < page.Width() - 2; ++x) {
            const Px p = page.View().Row(y) + 3 * x;
            std::uint8_t *o = result.View().Row(y) + 3 * x, *t = o - nStride - 3;
            if (!IsFringe(p, o, nStride, 0) && !IsFringe(p, o, nStride, 1) && !IsFringe(p, o, nStride, 2))
                continue;
            makeGray(o);
            // The pixel at o is gray by now. Its upper left neighbour t may have been passed over
            // in colour; it follows if at least three of these seven pixels are gray and darker
            // than 147.
            int nDarkGray = 0;
            for (const Px n : {t - nStride, t - nStride + 3, t - nStride + 6, t - 3, t + 3, o - 6, o - 3})
                nDarkGray += n[0] == n[1] && n[0] == n[2] && n[0] < 147;
            if (t[0] != t[1] && t[0] != t[2] && nDarkGray >= 3)
                makeGray(t);
        }
    return result;
}

DrawnPage Registered(const DrawnPage &page)
{
    Result result;
    EXPECT_EQ(DoColorRegistration(page.View(), {300, 300}, &result.pDes), SUCCESS);
    return DrawnPage(PackedView(result.pDes, page.Width(), page.Height(), page.View().format));
}

TEST(ColorRegistration, DecidesAsPixelByPixel)
{
    // Levels on both sides of the limits, so that every rule has its turn.
    const std::vector<std::uint8_t> PALETTES[] = {{0, 10, 11, 25, 26, 27, 31, 32, 47, 48, 49, 63, 64, 127, 128},
                                                  {20, 63, 64, 100, 120, 121, 146, 147, 148, 164, 165, 190, 213, 255},
                                                  {137, 147, 148, 148, 158, 159, 168, 169, 173, 174, 175, 197},
                                                  {148, 148, 148, 160, 160, 160, 173, 173, 173, 173, 173, 174},
                                                  {5, 30, 31, 40, 70, 200}};
    for (const auto &palette : PALETTES)
        for (const auto &[nWidth, nHeight] : {std::pair(181, 150), {20, 9}, {5, 5}, {4, 9}, {1, 1}}) {
            // A page of 5 x 5 has a single pixel to examine, and those 4 or 1 wide have none.
            DrawnPage page(nWidth, nHeight, Format::RGB);
            page.pixels = RandomBytes(page.pixels.size(), nWidth, palette);
            const DrawnPage expected = RegisteredPlainly(page);
            for (const Format format : {Format::RGB, Format::RGBX, Format::XRGB})
                EXPECT_TRUE(Registered(page.As(format)).As(Format::RGB).pixels == expected.pixels)
                    << &palette - PALETTES << " " << nWidth << " " << int(format);
        }
}
} // namespace
