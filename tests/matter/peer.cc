/*
 * Encodes a controller's messages as TLV and carries them over a session in memory. The free
 * functions make payloads, which Peer sends with Say and Hub sends over the network. Say opens an
 * exchange, and Hear then waits on it for the answer; Called waits for exchanges that the device
 * opens, whose reports are answered with Confirm.
 */
#include "tests/matter/peer.h"

#include <cstdlib>

#include "base/text.h"
#include "tests/matter/cluster_probe.h"

namespace tarnwel::matter {

namespace {

// Wraps the members in a structure and ends it with the interaction model's revision under tag
// 0xFF, which Matter wants in each message. Members that can't be encoded end the process.
Bytes message(const std::function<void(tlv::Writer& to)>& members) {
    tlv::Writer to;
    to.StartStruct();
    members(to);
    to.Uint(0xFF, im::Revision);
    to.End();
    auto octets = to.Finish();
    if (!octets) std::abort();
    return *octets;
}

template <class Block>
void array(tlv::Writer& to, uint8_t tag, const std::vector<Block>& blocks) {
    to.StartArray(tag);
    for (const auto& block : blocks) block.Write(to, tlv::Anonymous);
    to.End();
}

// Reads and subscriptions share this layout but at different tags. With `first` 0 the paths of
// attributes, the paths of events and the event filter get 0, 1 and 2; with 3 they get 3, 4 and 5.
// An event filter is written only if FirstEvent is above 0.
void write(tlv::Writer& to, uint8_t first, const Asked& what) {
    array(to, first, what.Attributes);
    array(to, static_cast<uint8_t>(first + 1), what.Events);
    if (what.FirstEvent > 0) {
        to.StartArray(static_cast<uint8_t>(first + 2));
        to.StartStruct();
        to.Uint(1, what.FirstEvent);
        to.End();
        to.End();
    }
}

// Continues at 3 in a read and at 7 in a subscription, so tag 6 stays unused there. Each version
// goes with its cluster's path, and the node may leave out a cluster whose data still has that
// version.
void writeFilter(tlv::Writer& to, uint8_t first, const Asked& what) {
    to.Bool(first, what.FabricFiltered);
    to.StartArray(static_cast<uint8_t>(first + 1));
    for (const auto& [path, version] : what.Versions) {
        to.StartStruct();
        to.StartList(0);
        to.Uint(1, path.Endpoint);
        to.Uint(2, path.Cluster);
        to.End();
        to.Uint(1, version);
        to.End();
    }
    to.End();
}

}  // namespace

// In this list `clock` is the parameter, the device's clock, which the session gets. The waits in
// Hear and Called use the member of the same name, so a device clock that stands still doesn't
// block them.
Peer::Peer(Handler handler, transport::SessionInfo info, Clock& clock)
    : Session(std::make_shared<kit::PeerSession>(std::move(info), clock)),
      handler(std::move(handler)) {}

Peer::Exchange Peer::Say(im::Opcode opcode, const Bytes& payload) {
    return std::make_shared<kit::PeerExchange>(
        Session->Ask(handler, static_cast<uint8_t>(opcode), payload));
}

// The payload must be TLV, as it is decoded without a check.
std::string Peer::Hear(const Exchange& on) {
    const Scope patience(Context::Root(clock), kit::Patience);
    const auto message = on->Receive(patience);
    if (!message) return "nothing";
    return Format("{} {}", message->Opcode, Show(*tlv::Decode(message->Payload)));
}

Peer::Exchange Peer::Called(Duration time) {
    const Scope patience(Context::Root(clock), time);
    auto opened = Session->Opened(patience);
    return opened ? std::make_shared<kit::PeerExchange>(std::move(*opened)) : nullptr;
}

void Peer::Confirm(const Exchange& on, im::Status status) {
    on->Send(static_cast<uint8_t>(im::Opcode::StatusResponse),
             *im::StatusResponse{status}.Marshal());
}

im::AttributePath Attribute(std::optional<uint16_t> endpoint, std::optional<uint32_t> cluster,
                            std::optional<uint32_t> attribute) {
    im::AttributePath path;
    path.Endpoint = endpoint;
    path.Cluster = cluster;
    path.Attribute = attribute;
    return path;
}

im::EventPath Event(std::optional<uint16_t> endpoint, std::optional<uint32_t> cluster,
                    std::optional<uint32_t> event, std::optional<bool> urgent) {
    return {{}, endpoint, cluster, event, urgent};
}

Bytes ReadRequest(const Asked& what) {
    return message([&](tlv::Writer& to) {
        write(to, 0, what);
        writeFilter(to, 3, what);
    });
}

Bytes SubscribeRequest(const Asked& what, uint16_t min, uint16_t max, bool keep) {
    return message([&](tlv::Writer& to) {
        to.Bool(0, keep);
        to.Uint(1, min);
        to.Uint(2, max);
        write(to, 3, what);
        writeFilter(to, 7, what);
    });
}

// Tag 0 is false, so the node answers with a status for the writes. `more` announces that further
// parts of the same write follow.
Bytes WriteRequest(const std::vector<im::AttributeData>& writes, bool timed, bool more) {
    return message([&](tlv::Writer& to) {
        to.Bool(0, false);
        to.Bool(1, timed);
        array(to, 2, writes);
        to.Bool(3, more);
    });
}

Bytes InvokeRequest(const std::vector<im::CommandData>& commands, bool timed, bool suppress) {
    return message([&](tlv::Writer& to) {
        to.Bool(0, suppress);
        to.Bool(1, timed);
        array(to, 2, commands);
    });
}

Bytes TimedRequest(uint16_t milliseconds) {
    return message([&](tlv::Writer& to) { to.Uint(0, milliseconds); });
}

// The command's fields stay empty here; the caller fills them in before encoding, as Hub::invoke
// does.
im::CommandData Command(std::optional<uint16_t> endpoint, uint32_t cluster, uint32_t command,
                        std::optional<uint16_t> ref) {
    return {{endpoint, cluster, command}, {}, ref};
}

}  // namespace tarnwel::matter
