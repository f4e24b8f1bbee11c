/*
 * Turns one transport event into one log line. trace writes the direction, peer, numbers and
 * flags, and describe adds what the message is, depending on its protocol. Payloads are decoded
 * only for the interaction model, and their shape is shown only after hasLocation has found no
 * path to the home's location.
 */
#include "cmd/tarnwel-server/trace.h"

#include "base/text.h"
#include "matter/im/message.h"
#include "matter/server/shape.h"

namespace tarnwel {

namespace {

constexpr uint16_t secureChannel = 0;
constexpr uint16_t interactionModel = 1;
constexpr uint8_t standaloneAck = 0x10;

// The cluster of the helper's settings, and two of its attributes, which hold the home's location.
constexpr uint64_t helperSettings = 0xFFF1FC00;
constexpr uint64_t latitude = 21;
constexpr uint64_t longitude = 22;

std::string opcodeName(uint8_t opcode) {
    // An opcode without a case leaves the switch and is printed as a number: 0x0B gives "IM 0xb".
    switch (static_cast<im::Opcode>(opcode)) {
        case im::Opcode::StatusResponse: return "StatusResponse";
        case im::Opcode::ReadRequest: return "ReadRequest";
        case im::Opcode::SubscribeRequest: return "SubscribeRequest";
        case im::Opcode::SubscribeResponse: return "SubscribeResponse";
        case im::Opcode::ReportData: return "ReportData";
        case im::Opcode::WriteRequest: return "WriteRequest";
        case im::Opcode::WriteResponse: return "WriteResponse";
        case im::Opcode::InvokeRequest: return "InvokeRequest";
        case im::Opcode::InvokeResponse: return "InvokeResponse";
        case im::Opcode::TimedRequest: return "TimedRequest";
    }
    return Format("IM {:#x}", opcode);
}

// Whether any path in the message leads to the location, in any form.
bool hasLocation(const tlv::Node& node) {
    // The cluster and the attribute count only as direct children of the same node, but in either
    // order and under whatever tags. So an unrelated list with both numbers is hidden too.
    bool settings = false;
    bool place = false;
    for (const tlv::Node& kid : node.Kids()) {
        if (hasLocation(kid)) return true;
        if (kid->Type != tlv::Type::Uint) continue;
        settings |= kid->Uint == helperSettings;
        place |= kid->Uint == latitude || kid->Uint == longitude;
    }
    return settings && place;
}

std::string describe(const transport::TraceEvent& event) {
    if (event.ProtocolID == secureChannel) {
        // Other messages on this channel show only their opcode, nothing of the payload.
        return event.Opcode == standaloneAck ? "ack" : Format("SecureChannel {:#x}", event.Opcode);
    }
    if (event.ProtocolID != interactionModel) {
        return Format("protocol {:#x} opcode {:#x} ({} bytes)", event.ProtocolID, event.Opcode,
                      event.Payload.size());
    }
    const auto name = opcodeName(event.Opcode);
    if (event.Payload.empty()) return name;
    const auto message = tlv::Decode(event.Payload);
    if (!message) return Format("{} ({} bytes: {})", name, event.Payload.size(), message.error());
    // This must come before Shape, which prints integers with their values. One match hides the
    // whole message, including its other paths.
    if (hasLocation(*message)) return name + " (the home's location, not shown)";
    return name + " " + server::Shape(*message);
}

}  // namespace

void trace(const Logf& logf, const transport::TraceEvent& event) {
    // Each flag brings its own leading space, so an event without flags leaves no gap after the
    // counter.
    std::string flags;
    if (event.Retransmitted) flags += " resend";
    if (event.Duplicate) flags += " dup";
    if (event.NeedsAck) flags += " R";
    if (event.Ack) flags += Format(" ack={}", *event.Ack);
    logf("trace {} {} s={} x={}{} c={}{} {}", event.Sent ? "->" : "<-", event.Peer.Text(),
         event.SessionID, event.ExchangeID, event.Initiator ? "i" : "", event.Counter, flags,
         describe(event));
}

}  // namespace tarnwel
