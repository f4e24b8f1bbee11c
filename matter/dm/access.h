#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace tarnwel::dm {

enum class Privilege : uint8_t { None, View, ProxyView, Operate, Manage, Administer };

std::string String(Privilege privilege);

// Whether the privilege `held` includes `needed`. That isn't just "greater or equal": only
// Administer includes ProxyView.
bool Grants(Privilege held, Privilege needed);

enum class AuthMode : uint8_t { PASE = 1, CASE, Group };

// The one who makes a request.
struct Subject {
    dm::AuthMode AuthMode = dm::AuthMode::PASE;
    uint8_t FabricIndex = 0;     // 0: not on a fabric yet
    uint64_t NodeID = 0;         // in a group message the group's number; 0 with PASE
    std::vector<uint32_t> CATs;  // authenticated tags, with CASE
};

class AccessControl {
public:
    virtual ~AccessControl() = default;
    virtual bool Allowed(const Subject& subject, uint16_t endpoint, uint32_t cluster,
                         Privilege needed) const = 0;
};

}  // namespace tarnwel::dm
