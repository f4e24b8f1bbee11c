#pragma once

#include <string>

#include "matter/tlv/node.h"

namespace tarnwel::server {

// Describes a message for the log. Shows types, lengths and whole numbers, but no texts or octets:
// "{0:uint(0x1) 1:string[3]}".
std::string Shape(const tlv::Node& node);

}  // namespace tarnwel::server
