#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/bytes.h"

namespace tarnwel::kit {

// Gives the output of ffmpeg with these options, which are separated by blanks and end with the
// output's format. "INPUT" stands for a file that holds `input`. If ffmpeg fails or complains, the
// test program ends.
Bytes FFmpeg(std::string_view options, ByteView input = {});

// Samples in the format "f32le".
std::vector<float> Samples(ByteView octets);

}  // namespace tarnwel::kit
