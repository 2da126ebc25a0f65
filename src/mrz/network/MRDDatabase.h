// The fifteen character networks, and the file that holds them.
#pragma once

#include "mrz/network/MRDNetwork.h"

#include <string_view>

namespace mrz
{
constexpr char DATABASE_FILE[] = "MRDAllDatabase";

// Five networks vote on the characters of each alphabet. Their classes index it, and class 0 is "no character".
enum Group { MRD_MODE_ALNUM, MRD_MODE_DIGIT, MRD_MODE_ALPHA, GROUPS };
constexpr int VOTERS = 5;
constexpr char UNREAD = '?', FILLER = '<';
constexpr std::string_view ALPHABETS[GROUPS] = {
    "?0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ<",
    "?0123456789<",
    "?ABCDEFGHIJKLMNOPQRSTUVWXYZ<",
};

constexpr int GRID_SIDE = 16, GRID_SIZE = GRID_SIDE * GRID_SIDE; // what a network sees of a character

struct MRDNetworkTable {
    MRDNetwork networks[GROUPS][VOTERS];
};

// 0, ERR_ENGINE for what is no sound file, or ERR_LOWMEMORY. A failure leaves the table half filled.
int MRDParseDatabase(std::string_view file, MRDNetworkTable &table);
// From the current folder, where a host may have put its own, else from the library's.
int MRDLoadDatabase(MRDNetworkTable &table);

constexpr int NETWORKS_NOT_LOADED = -8;
// All or nothing: 0 or NETWORKS_NOT_LOADED.
int MRDInitAllDatabase(MRDNetworkTable &table);
} // namespace mrz
