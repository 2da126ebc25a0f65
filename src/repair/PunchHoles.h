// Finding the holes that a punch has left along the edges of a page, and filling them from the paper around them.
// Nothing outlives a call. Results are 0, ERR_LOWMEMORY, or ERR_BADVALUE for a page that is neither gray nor colour or
// has less than 50 dpi.
#pragma once

#include "image/Page.h"
#include "image/Rgb.h"

struct PunchedPage {
    ConstPage page;
    int nResolution;
    Rgb backing; // what shows through a hole
};

// The list gets four new blocks. A failure leaves it as it was, or cleared.
int PHRMainHoleDetection(const PunchedPage &punched, PHRHoleList *pHoleList);

// The result is packed. The level is 0 to 100: the lower, the more is taken for a hole.
int PHRMain(const PunchedPage &punched, int nSensitiveLevel, std::uint8_t **pDes);

// A success frees the blocks of the list. ERR_ENGINE for a list that lacks a block or has an impossible count.
int PHRMainHoleRepair(const PunchedPage &punched, PHRHoleList *pHoleList, std::uint8_t **pDes);
