// A long batch as a scanner's driver sends it through the library: small scans of many kinds in turn, each cropped,
// dropped if it is blank or a patch sheet, rid of its holes, set upright, and stored as JPEG or Group 4.
#pragma once

#include "support/Pages.h"

#include <vector>

// What has become of the documents.
struct BatchTally {
    int nBlank = 0, nPatchSheets = 0, nJpeg = 0, nGroup4 = 0, nFailed = 0;
};

// Needs a started library.
class Batch
{
  public:
    static constexpr int ROUND = 10; // scans, after which the kinds repeat

    Batch();
    void SendRound();

    BatchTally tally;

  private:
    void Send(const DrawnPage &scan);
    void Finish(std::uint8_t **pPage, NIDATA ni);

    std::vector<DrawnPage> m_scans;
    int m_nSent = 0;
};
