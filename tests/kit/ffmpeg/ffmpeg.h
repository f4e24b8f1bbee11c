#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/bytes.h"

namespace tarnwel::kit {

// What ffmpeg writes with these options, which blanks divide and which end in the output's format.
// "INPUT" among them is a file that holds `input`. If ffmpeg fails or complains, the test program
// ends.
Bytes FFmpeg(std::string_view options, ByteView input = {});

// Samples in the format "f32le".
std::vector<float> Samples(ByteView octets);

}  // namespace tarnwel::kit
