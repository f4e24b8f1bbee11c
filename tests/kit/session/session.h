#pragma once

#include <memory>

#include "base/wait.h"
#include "matter/transport/session.h"

namespace tarnwel::kit {

// An exchange in memory, with the test as the peer.
class PeerExchange {
public:
    // The peer sends a message.
    void Send(uint8_t opcode, Bytes payload, uint16_t protocolID = 1);
    // The next message to the peer. Gives ErrEnd when no more will come.
    Result<transport::Message> Receive(const Context& context);
    // The peer no longer acknowledges messages, or has disconnected.
    void Fail(const Error& why);

private:
    friend class PeerSession;
    struct line;
    class end;
    explicit PeerExchange(std::shared_ptr<line> line) : between(std::move(line)) {}
    std::shared_ptr<line> between;
};

// A Matter session in memory, with the test as the peer:
//
//     const auto session = std::make_shared<kit::PeerSession>(
//         transport::SessionInfo{.CASE = true, .FirstFabricIndex = 1, .PeerNodeID = 7}, clock);
//     auto asked = session->Ask([&](const auto& message) { server.Handle(message); }, 2, request);
//     const auto answer = asked.Receive(context);
//     auto report = session->Opened(context);  // an exchange that the program opened
class PeerSession final : public transport::Session {
public:
    PeerSession(transport::SessionInfo info, Clock& clock);

    // The peer opens an exchange. Returns after the handler.
    PeerExchange Ask(const std::function<void(const transport::Message&)>& handler, uint8_t opcode,
                     Bytes payload, uint16_t protocolID = 1);
    Result<PeerExchange> Opened(const Context& context);

    Result<std::shared_ptr<transport::Exchange>> NewExchange() override;
    void Close() override;

private:
    std::shared_ptr<PeerExchange::line> connect();

    Queue<PeerExchange> opened{100};
    Mutex mutex;
    std::vector<std::weak_ptr<PeerExchange::line>> lines GUARDED_BY(mutex);
};

}  // namespace tarnwel::kit
