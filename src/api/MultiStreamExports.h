// The pages that wait to be fetched, for exports that make them or fetch them themselves.
#pragma once

#include "api/ExportFrame.h"

// GetMultipleImage, for a body that runs in any frame: it takes LOCK_MULTI_STREAM itself, round a guard of its own.
// Pages of MultiStream come before the documents of a flatbed. pAngle may be null.
Outcome INT_GetMultipleImage(const ExportFrame &frame, std::uint8_t **pDes, NIDATA &ni, float *pAngle);

// A document of a flatbed takes the place of *pDes, and its size goes into the record. The number is that of its dump.
void HandOutDocument(const ExportFrame &frame, PageBuffer document, int nNumber, std::uint8_t **pDes, NIDATA &ni);
