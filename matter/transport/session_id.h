#pragma once

#include <bitset>
#include <cstdint>
#include <optional>
#include <utility>

#include "platform/crypto/random.h"

namespace tarnwel::transport {

// The local IDs of sessions: 1 to 65535, each in use at most once.
class sessionIDs {
public:
    // Reserves one ID. Destroying it frees the ID.
    class taken {
    public:
        taken(taken&& other) noexcept : from(std::exchange(other.from, nullptr)), id(other.id) {}
        ~taken() {
            if (from != nullptr) from->used.reset(id);
        }
        taken& operator=(taken&&) = delete;

        uint16_t operator*() const { return id; }

    private:
        friend class sessionIDs;
        taken(sessionIDs* from, uint16_t id) : from(from), id(id) {}
        sessionIDs* from;
        uint16_t id;
    };

    // Empty when all are in use.
    std::optional<taken> take(crypto::Random& random) {
        if (used.count() >= used.size() - 1) return {};
        auto id = static_cast<uint16_t>(random.Number());
        while (id == 0 || used.test(id)) id++;
        used.set(id);
        return taken(this, id);
    }

private:
    std::bitset<0x10000> used;
};

}  // namespace tarnwel::transport
