// What a test tells the stand-in for the chip reader, and learns from it. The library has it under the name "chip".
#pragma once

struct ChipStandIn {
    int nStartAnswer = 0;
    int nRefusals = 0; // before the chip opens
    bool bCrashes = false;

    int nStarts = 0, nEnds = 0, nLiveRecords = 0;
    char szAsked[1024] = ""; // number, birth and expiry of each attempt

    static constexpr int REFUSED = 77;
};
