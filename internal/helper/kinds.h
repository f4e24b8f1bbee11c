#pragma once

#include <vector>

#include "internal/helper/kind.h"

namespace tarnwel::helper {

// All kinds of accessories. A kind that asks another one gets it in its constructor.
struct kinds {
    explicit kinds(core& /*shared*/) {}

    // In the order in which they come on the node, tick and stand in the manifest.
    const std::vector<kind*> All = {};
};

}  // namespace tarnwel::helper
