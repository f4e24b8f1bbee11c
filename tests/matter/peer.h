#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/wait.h"
#include "matter/dm/node.h"
#include "matter/im/message.h"
#include "matter/transport/exchange.h"
#include "matter/transport/session.h"

namespace tarnwel::matter {

// One end of an exchange in memory: what one sends, the other receives.
class MemoryExchange final : public transport::Exchange {
public:
    using Ends = std::pair<std::shared_ptr<MemoryExchange>, std::shared_ptr<MemoryExchange>>;
    static Ends Pair(const std::shared_ptr<transport::Session>& session);

    std::shared_ptr<transport::Session> Session() const override { return session; }
    Result<void> Send(uint16_t protocolID, uint8_t opcode, ByteView payload) override;
    Result<transport::Message> Receive(const Context& context) override;
    void Close() override;

private:
    using lane = Queue<transport::Message>;
    MemoryExchange(std::shared_ptr<transport::Session> session, std::shared_ptr<lane> in,
                   std::shared_ptr<lane> out);

    const std::shared_ptr<transport::Session> session;
    const std::shared_ptr<lane> in;
    const std::shared_ptr<lane> out;
};

// A session in memory. The far ends of the exchanges that the device opens wait in Opened.
class MemorySession final : public transport::Session {
public:
    MemorySession(transport::SessionInfo info, Clock& clock)
        : transport::Session(std::move(info), clock) {}

    Result<std::shared_ptr<transport::Exchange>> NewExchange() override;
    void Close() override { life.Cancel(transport::ErrNodeClosed); }

    Queue<std::shared_ptr<MemoryExchange>> Opened{100};
};

// A controller on such a session, in front of a device's message handler. It waits at most ten
// seconds, whatever clock the device has.
class Peer {
public:
    using Handler = std::function<void(const transport::Message& message)>;
    using Exchange = std::shared_ptr<MemoryExchange>;

    Peer(Handler handler, std::shared_ptr<MemorySession> session);

    // Begins an exchange with this message.
    Exchange Say(im::Opcode opcode, const Bytes& payload, uint16_t protocolID = 1,
                 uint16_t vendorID = 0);
    // The next message on it: "5 {1: [...], 4: true, 255: 12}"; "nothing" when none comes.
    std::string Hear(const Exchange& on);
    // Says it and hears the answer.
    std::string Ask(im::Opcode opcode, const Bytes& payload) { return Hear(Say(opcode, payload)); }
    // The next exchange that the device opens; none when it doesn't.
    Exchange Called();
    // Says that a report has arrived.
    static void Confirm(const Exchange& on, im::Status status = im::Status::Success);

    const std::shared_ptr<MemorySession> Session;

private:
    const Handler handler;
    SystemClock clock;
};

// A controller's messages.

im::AttributePath Attribute(std::optional<uint16_t> endpoint, std::optional<uint32_t> cluster = {},
                            std::optional<uint32_t> attribute = {});
im::EventPath Event(std::optional<uint16_t> endpoint, std::optional<uint32_t> cluster = {},
                    std::optional<uint32_t> event = {}, std::optional<bool> urgent = {});

struct Asked {
    std::vector<im::AttributePath> Attributes;
    std::vector<im::EventPath> Events;
    uint64_t FirstEvent = 0;
    std::vector<std::pair<dm::Path, uint32_t>> Versions;  // the path's attribute doesn't count
    bool FabricFiltered = false;
};

Bytes ReadRequest(const Asked& what);
Bytes SubscribeRequest(const Asked& what, uint16_t min, uint16_t max, bool keep = false);
Bytes WriteRequest(const std::vector<im::AttributeData>& writes, bool timed = false,
                   bool more = false);
Bytes InvokeRequest(const std::vector<im::CommandData>& commands, bool timed = false,
                    bool suppress = false);
im::CommandData Command(std::optional<uint16_t> endpoint, uint32_t cluster, uint32_t command,
                        std::optional<uint16_t> ref = {});

}  // namespace tarnwel::matter
