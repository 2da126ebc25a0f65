// Real pages. The scans of ../shared/scans are no part of the repository: a test of their truth skips when they are not
// there, and one that only needs some real page takes the sample page.
#pragma once

#include "support/Pages.h"

#include <string>

// Such as "receipt-600-bw", with its resolution and backing level in the record. False when it is not there.
DrawnPage ReadScan(const std::string &name);

// The same, or else the sample page in the format that the name ends in.
DrawnPage ScanOrSample(const std::string &name);

// The numbers behind the first key of that name in the scan's truth, such as "corners" or "skew_deg".
std::vector<double> TruthOfScan(const std::string &name, const std::string &key);
