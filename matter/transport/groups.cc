/*
 * Decrypts messages to groups, filters out repeated ones and hands the rest to the handler on the
 * delivery thread. Receiving tries the keys that share the header's session ID, then checks the
 * message number against a counter for its fabric and node. New keys replace the old ones as a
 * whole, and senders whose fabric has no key left are forgotten with them. Nothing is sent back.
 */
#include "matter/transport/groups.h"

#include <algorithm>
#include <utility>

#include "base/text.h"
#include "matter/transport/sessions.h"

namespace tarnwel::transport {

namespace {
constexpr size_t maxSenders = 16;  // for each fabric
}

groupKeys::groupKeys(const std::vector<GroupKey>& keys) {
    for (const auto& key : keys) {
        // Such a key could not match a destination. Leaving it out also makes hasFabric false for
        // a fabric that has no other key.
        if (key.Groups.empty()) continue;
        bySession[message::GroupSessionID(key.Key)].push_back(
            {key.FabricIndex, message::Cipher(key.Key), key.Groups});
    }
}

std::vector<groupKeys::entry>* groupKeys::find(uint16_t sessionID) {
    const auto place = bySession.find(sessionID);
    return place == bySession.end() ? nullptr : &place->second;
}

bool groupKeys::hasFabric(uint8_t fabric) const {
    return std::ranges::any_of(bySession, [&](const auto& session) {
        return std::ranges::any_of(session.second,
                                   [&](const entry& key) { return key.fabric == fabric; });
    });
}

groups::groups(sharedState& shared, std::function<void(Message)> handler)
    : shared(shared), handler(std::move(handler)) {}

void groups::set(groupKeys next) {
    keys = std::move(next);
    // Comes after the assignment because hasFabric has to look at the new keys. A fabric that
    // stays keeps its counters, so a change of keys doesn't let its old messages in again.
    std::erase_if(senders, [&](const auto& from) { return !keys.hasFabric(from.first.fabric); });
}

void groups::receive(const message::Header& header, ByteView datagram, const net::Endpoint& from) {
    if (header.Control) {
        return shared.drop("group message in the control counter space (MCSP is not supported)");
    }
    const std::string session = Format("group session {:#06x}", header.SessionID);
    auto* const candidates = keys.find(header.SessionID);
    if (candidates == nullptr) return shared.drop(session + ": no key");

    std::optional<message::Opened> opened;
    uint8_t fabric = 0;
    // Different keys can share a session ID, so one that doesn't decrypt the datagram, or isn't
    // meant for its group, only leads to the next.
    for (auto& key : *candidates) {
        auto tried = key.cipher.OpenGroup(datagram);
        if (!tried || !tried->Header.DestGroup) continue;
        if (std::ranges::count(key.groups, *tried->Header.DestGroup) == 0) continue;
        opened = *std::move(tried);
        fabric = key.fabric;
        break;
    }
    if (!opened) return shared.drop(session + ": no key opens it for its group");
    if (opened->Protocol.NeedsAck) return shared.drop("group message asks for an acknowledgement");

    const uint64_t node = *opened->Header.Source;
    const uint32_t number = opened->Header.MessageCounter;
    // Looked up only after decryption, so that a datagram which no key opens can't take up a place
    // for a sender.
    auto* const counter = counterOf({fabric, node});
    if (counter == nullptr) {
        return shared.drop(Format("group message: too many senders on fabric {}", fabric));
    }
    if (const auto fresh = counter->VerifyOrTrustFirstGroup(number); !fresh) {
        if (Is(fresh.error(), message::ErrDuplicateCounter)) {
            // Counted apart from the dropped messages, and not logged.
            shared.stats.duplicates++;
            return;
        }
        return shared.drop(Format("group message from {:016X}: {}", node, fresh.error()));
    }
    counter->CommitGroup(number);

    // Stays ahead of the code below, which moves the payload away.
    if (shared.trace) {
        shared.trace({.Peer = from,
                      .SessionID = header.SessionID,
                      .ExchangeID = opened->Protocol.ExchangeID,
                      .Initiator = opened->Protocol.Initiator,
                      .ProtocolID = opened->Protocol.ProtocolID,
                      .Opcode = opened->Protocol.Opcode,
                      .Counter = number,
                      .Payload = opened->Payload,
                      .Group = true});
    }
    if (!handler) return;
    const auto sender =
        std::make_shared<groupSession>(SessionInfo{.PeerAddr = from,
                                                   .Group = true,
                                                   .FirstFabricIndex = fabric,
                                                   .PeerNodeID = node,
                                                   .GroupID = *opened->Header.DestGroup},
                                       shared.clock);
    Message message{.Session = sender,
                    .ProtocolID = opened->Protocol.ProtocolID,
                    .VendorID = opened->Protocol.VendorID,
                    .Opcode = opened->Protocol.Opcode,
                    .Payload = std::move(opened->Payload)};
    shared.deliver([this, message = std::move(message)]() mutable { handler(std::move(message)); });
}

message::PeerCounter* groups::counterOf(const sender& from) {
    const auto place = senders.find(from);
    if (place != senders.end()) return &place->second;
    const auto known = std::ranges::count_if(
        senders, [&](const auto& other) { return other.first.fabric == from.fabric; });
    // With 16 senders known on a fabric, the 17th is refused. It doesn't push out another, whose
    // old messages would then pass as first ones.
    if (static_cast<size_t>(known) >= maxSenders) return nullptr;
    return &senders[from];
}

net::Address GroupMulticastAddr(uint64_t fabricID, uint16_t groupID) {
    // Five fixed octets, eight of the fabric ID, a zero and two of the group ID make the sixteen
    // of an IPv6 address. A fabric ID that begins with 01 and ends with 08 gives fd01 in the third
    // block and 800 in the seventh.
    Bytes octets{0xFF, 0x35, 0x00, 0x40, 0xFD};
    AppendBig(octets, fabricID);
    octets.push_back(0);
    AppendBig(octets, groupID);
    return net::Address::FromOctets(octets);
}

}  // namespace tarnwel::transport
