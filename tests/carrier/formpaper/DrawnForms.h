// Fan-fold paper as a scanner sees it, and a driver that feeds it to the library. Lengths are inches.
#pragma once

#include "support/Pages.h"

#include <algorithm>
#include <cmath>

struct FanFold {
    int nPages = 4;
    double dWidth = 4, dLength = 4;
    int nDpi = 100;
    Format format = Format::GRAY;
    Colour backing = 20, paper = {240, 235, 220};
    double dLead = 0.4, dMargin = 0.3; // of backing: before and after the paper, and beside it
    bool bHoles = true;                // two to the inch
    bool bPerforated = true;

    int Dots(double dInches) const { return int(std::lround(dInches * nDpi)); }

    // Each fill covers what was there before, so paper comes first, then print, perforation and
    // holes. With the defaults the scan has 460 by 1680 pixels: 400 of paper and twice 30 of
    // backing across, four pages of 400 and twice 40 down.
    DrawnPage Draw() const
    {
        const int nLeft = Dots(dMargin), nWidth = Dots(dWidth), nLength = Dots(dLength), nRadius = Dots(0.08);
        DrawnPage scan(nWidth + 2 * nLeft, nPages * nLength + 2 * Dots(dLead), format, backing, nDpi);
        scan.ni.InImage.BackgroundColor = std::uint8_t(backing.Level());
        for (int nPage = 0; nPage < nPages; ++nPage) {
            const int yTop = Dots(dLead) + nPage * nLength;
            scan.Fill(nLeft, yTop, nWidth, nLength, paper);
            scan.Print(nLeft + Dots(0.7), yTop + Dots(0.5), nWidth - Dots(1.4), nLength - Dots(1));
            for (int x = 0; bPerforated && nPage > 0 && x + Dots(0.05) < nWidth; x += Dots(0.08))
                scan.Fill(nLeft + x, yTop, Dots(0.05), Dots(0.01), 120);
            // With pages of 4 inches, the first and last hole are a quarter inch from the fold, so
            // the pitch goes on across pages: 375 is followed by 425. That makes 8 holes a side,
            // the default of lHolesNum.
            for (int y = yTop + Dots(0.25); bHoles && y < yTop + nLength; y += Dots(0.5))
                for (int nRow = -nRadius; nRow <= nRadius; ++nRow) {
                    // Half the width of the circle in this row: with radius 8 it is 8 in the
                    // middle row and 6 five rows away.
                    const int nHalf = int(std::sqrt(nRadius * nRadius - nRow * nRow));
                    for (const int x : {nLeft + Dots(0.25), nLeft + nWidth - Dots(0.25)})
                        scan.Fill(x - nHalf, y + nRow, 2 * nHalf, 1, backing.Level() - 10);
                }
        }
        return scan.AddNoise(3);
    }
};

struct FormDriver {
    float fPaperLength = 4;
    int lHolesNum = 8;
    float fOverlappedT = 0, fOverlappedB = 0;
    bool bKeepsPages = true;
    Result result = {};
    std::vector<DrawnPage> pages = {};

    Outcome Call(const std::uint8_t *pSrc, NIDATA ni, bool bFinished)
    {
        Outcome outcome;
        // Starts at -1 and not 0, so that a call which does not set it counts as a page and is
        // noticed.
        std::int32_t lGot = -1;
        outcome.lResult = ContFormPaper(pSrc, &result.pDes, &ni, &lGot, &outcome.lStatus, bFinished, fPaperLength,
                                        lHolesNum, fOverlappedT, fOverlappedB);
        if (lGot && bKeepsPages)
            pages.emplace_back(result.View(ni, FormatOfMode(ni.OutImage.OutMode)));
        return outcome;
    }

    Outcome Strip(const DrawnPage &scan, int y, int nRows, bool bFinished = false)
    {
        NIDATA ni = scan.ni;
        // The last strip is shorter: of 1680 rows in strips of 500 it has 180.
        ni.InImage.Line = std::uint32_t(std::min(nRows, scan.Height() - y));
        return Call(scan.data() + std::size_t(y) * ni.InImage.BytesPerLine, ni, bFinished);
    }

    // The outcome of the last call.
    Outcome Stream(const DrawnPage &scan, int nStripRows)
    {
        constexpr Outcome GOES_ON = {0, SS_NOPAGEFINISHED};
        Outcome outcome = GOES_ON;
        for (int y = 0; y < scan.Height() && outcome == GOES_ON; y += nStripRows)
            outcome = Strip(scan, y, nStripRows, y + nStripRows >= scan.Height());
        // Once the scan is used up, calls without pixels fetch the pages that are still to come.
        // The limit keeps a stream that never ends from hanging the test.
        for (int nCalls = 0; nCalls < 1000 && outcome == GOES_ON; ++nCalls)
            outcome = Call(nullptr, scan.ni, true);
        return outcome;
    }
};
