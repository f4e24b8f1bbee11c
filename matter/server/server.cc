#include "matter/server/server.h"

#include <utility>

#include "base/text.h"
#include "matter/server/handlers.h"
#include "matter/server/subscriptions.h"

namespace tarnwel::server {

namespace {

// Whether such a request can begin a conversation that waits for the peer.
bool mayLast(im::Opcode opcode) {
    return opcode == im::Opcode::ReadRequest || opcode == im::Opcode::WriteRequest ||
           opcode == im::Opcode::TimedRequest;
}

}  // namespace

Server::Server(Config config, Clock& clock)
    : around(std::make_unique<frame>(std::move(config), clock)),
      table(std::make_unique<subscriptions>(*around)) {}

Server::~Server() { Close(); }

void Server::Close() {
    table->StopWatching();
    around->life.Cancel();
    around->threads.Join();
    table->Clear();
    around->finishAnswers();
}

void Server::Handle(const transport::Message& message) {
    if (message.ProtocolID != interactionModel || message.VendorID != 0) return;
    if (around->life.Ended()) return;
    if (message.Session->Group) return handleGroup(*around, message);

    const conversation on(*around, message);
    const auto opcode = static_cast<im::Opcode>(message.Opcode);
    if (mayLast(opcode) && around->busy(*message.Session)) return on.Refuse(im::Status::Busy);
    switch (opcode) {
        case im::Opcode::ReadRequest: return handleRead(*around, on, message.Payload);
        case im::Opcode::SubscribeRequest: return table->HandleSubscribe(on, message.Payload);
        case im::Opcode::WriteRequest: return handleWrite(*around, on, message.Payload, false);
        case im::Opcode::InvokeRequest: return handleInvoke(*around, on, message.Payload, false);
        case im::Opcode::TimedRequest: return handleTimed(*around, on, message.Payload);
        default:
            on.Log(Format("unexpected IM opcode {:#x}", message.Opcode));
            return on.Refuse(im::Status::InvalidAction);
    }
}

size_t Server::Subscriptions() { return table->Count(); }

std::vector<Saved> Server::Pending() { return table->Pending(); }

void Server::Drop(uint32_t id) { table->Drop(id); }

Result<void> Server::Resume(const std::shared_ptr<transport::Session>& session,
                            const Saved& saved) {
    return table->Resume(session, saved);
}

}  // namespace tarnwel::server
