#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/wait.h"
#include "matter/dm/node.h"
#include "matter/im/message.h"
#include "tests/kit/eventually.h"
#include "tests/kit/session/session.h"

namespace tarnwel::matter {

// A controller on a session in memory, connected to a device's message handler. Answers are texts.
// It waits in real time, whatever clock the device has.
class Peer {
public:
    using Handler = std::function<void(const transport::Message& message)>;
    using Exchange = std::shared_ptr<kit::PeerExchange>;

    Peer(Handler handler, transport::SessionInfo info, Clock& clock);

    // Begins an exchange with this message.
    Exchange Say(im::Opcode opcode, const Bytes& payload);
    // Gives the next message on it: "5 {1: [...], 4: true, 255: 12}", or "nothing" if none comes.
    std::string Hear(const Exchange& on);
    // Sends a message and gives the answer.
    std::string Ask(im::Opcode opcode, const Bytes& payload) { return Hear(Say(opcode, payload)); }
    // Gives the next exchange that the device opens, or nothing if it doesn't within this time.
    Exchange Called(Duration time = kit::Patience);
    // Confirms a report.
    static void Confirm(const Exchange& on, im::Status status = im::Status::Success);

    const std::shared_ptr<kit::PeerSession> Session;

private:
    const Handler handler;
    SystemClock clock;
};

// Messages of a controller.

im::AttributePath Attribute(std::optional<uint16_t> endpoint, std::optional<uint32_t> cluster = {},
                            std::optional<uint32_t> attribute = {});
im::EventPath Event(std::optional<uint16_t> endpoint, std::optional<uint32_t> cluster = {},
                    std::optional<uint32_t> event = {}, std::optional<bool> urgent = {});

struct Asked {
    std::vector<im::AttributePath> Attributes;
    std::vector<im::EventPath> Events;
    uint64_t FirstEvent = 0;
    std::vector<std::pair<dm::Path, uint32_t>> Versions;  // the path's attribute is ignored
    bool FabricFiltered = false;
};

Bytes ReadRequest(const Asked& what);
Bytes SubscribeRequest(const Asked& what, uint16_t min, uint16_t max, bool keep = false);
Bytes WriteRequest(const std::vector<im::AttributeData>& writes, bool timed = false,
                   bool more = false);
Bytes InvokeRequest(const std::vector<im::CommandData>& commands, bool timed = false,
                    bool suppress = false);
Bytes TimedRequest(uint16_t milliseconds);
im::CommandData Command(std::optional<uint16_t> endpoint, uint32_t cluster, uint32_t command,
                        std::optional<uint16_t> ref = {});

}  // namespace tarnwel::matter
