#pragma once

#include "matter/attest/attest.h"

// Inside this package only.

namespace tarnwel::attest {

// A folder of credentials.
struct files {
    ByteView DAC;
    ByteView PAI;
    ByteView CD;
    ByteView Key;  // PEM
};
extern const files builtIn;  // the one that the build names; see CMakeLists.txt

Result<Credentials> credentialsIn(const files& folder);

}  // namespace tarnwel::attest
