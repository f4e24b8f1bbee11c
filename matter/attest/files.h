#pragma once

#include "base/bytes.h"

namespace tarnwel::attest {

// The files of the folder that the build names; see CMakeLists.txt.
struct files {
    ByteView DAC;
    ByteView PAI;
    ByteView CD;
    ByteView Key;  // PEM
};
extern const files builtIn;

}  // namespace tarnwel::attest
