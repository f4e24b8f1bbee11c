#pragma once

#include <cstdint>
#include <vector>

#include "matter/im/block.h"
#include "platform/json/record.h"

namespace tarnwel::im {

void Describe(json::Fields& fields, AttributePath& path);
void Describe(json::Fields& fields, EventPath& path);

}  // namespace tarnwel::im

namespace tarnwel::server {

// A saved subscription. The subscriber expects it to go on after a restart.
struct Saved {
    uint32_t ID = 0;
    uint8_t FabricIndex = 0;
    uint64_t NodeID = 0;
    uint16_t MinInterval = 0;  // seconds
    uint16_t MaxInterval = 0;
    bool FabricFiltered = false;
    std::vector<im::AttributePath> Attributes;
    std::vector<im::EventPath> Events;
    // The first event that the subscriber hasn't confirmed. It isn't in the file: no event outlasts
    // the program.
    uint64_t NextEvent = 0;
};

void Describe(json::Fields& fields, Saved& saved);

}  // namespace tarnwel::server
