#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <unordered_map>
#include <vector>

#include "matter/message/counter.h"
#include "matter/transport/shared.h"

namespace tarnwel::transport {

// The keys for decrypting messages to groups, by the session ID in a message's header. Several keys
// may have the same ID.
class groupKeys {
public:
    struct entry {
        uint8_t fabric;
        message::Cipher cipher;
        std::vector<uint16_t> groups;
    };

    explicit groupKeys(const std::vector<GroupKey>& keys);

    std::vector<entry>* find(uint16_t sessionID);
    bool hasFabric(uint8_t fabric) const;

private:
    std::unordered_map<uint16_t, std::vector<entry>> bySession;
};

// Receives messages to groups. They are neither acknowledged nor answered.
class groups {
public:
    groups(sharedState& shared, std::function<void(Message)> handler);

    void set(groupKeys keys);
    void receive(const message::Header& header, ByteView datagram, const net::Endpoint& from);

private:
    struct sender {
        uint8_t fabric;
        uint64_t node;
        auto operator<=>(const sender&) const = default;
    };

    message::PeerCounter* counterOf(const sender& from);

    sharedState& shared;
    const std::function<void(Message)> handler;
    groupKeys keys{{}};
    std::map<sender, message::PeerCounter> senders;
};

}  // namespace tarnwel::transport
