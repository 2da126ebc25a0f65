// A gray and a black-and-white page from one scan. They wait here until they are fetched.
#pragma once

#include "base/Outcome.h"
#include "image/Page.h"

// For these three the caller holds LOCK_MULTI_STREAM.

// Of a gray or RGB page that the record describes. What was waiting is dropped. The status counts the pages made; after
// a failure those made before it are still there.
Outcome MultiStreamProcess(const ConstPage &src, NIDATA &ni);

int MultiStreamCount();

// The first page of a kind in OutImage.OutMode, or of any if that is 0. The status counts the pages that still wait.
Outcome HandOutStream(std::uint8_t **pDes, NIDATA &ni);

void ReleaseStreams(); // at the end of the library
