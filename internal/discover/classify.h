#pragma once

#include <vector>

#include "internal/discover/entry.h"
#include "internal/discover/hints.h"
#include "internal/discover/ours.h"
#include "internal/discover/scan.h"

namespace tarnwel::discover {

// One entry for each device that the scan has heard of, by status and then by name.
std::vector<Entry> Classify(const Scan& scan, const Ours& ours, const Hints& hints);

}  // namespace tarnwel::discover
