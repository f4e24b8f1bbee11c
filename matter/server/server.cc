#include "matter/server/server.h"

#include <utility>

#include "base/text.h"
#include "matter/server/conversation.h"
#include "matter/server/request.h"
#include "matter/server/subscription.h"

namespace tarnwel::server {

dm::Subject subjectOf(const transport::Session& session) {
    dm::Subject subject;
    subject.FabricIndex = session.FabricIndex();
    if (session.Group) {
        subject.AuthMode = dm::AuthMode::Group;
        subject.NodeID = session.GroupID;
    } else if (session.CASE) {
        subject.AuthMode = dm::AuthMode::CASE;
        subject.NodeID = session.PeerNodeID;
        subject.CATs = session.PeerCATs;
    }
    return subject;
}

Server::Server(Config wanted, Clock& clock)
    : config(std::move(wanted)), clock(clock), life(Context::Root(clock)) {
    for (const auto& one : config.Saved) pending[one.ID] = one;
    stopWatching = config.Node->Watch([watching = self.Get()](const dm::Change& change) {
        if (const auto server = watching.lock()) server->changed(change);
    });
}

Server::~Server() { Close(); }

void Server::Close() {
    stopWatching();
    self.TakeBack();
    life.Cancel();
    threads.Join();
}

void Server::log(const std::string& line) const {
    if (config.Logf) config.Logf(line);
}

void Server::Handle(const transport::Message& message) {
    if (message.ProtocolID != interactionModel || message.VendorID != 0 || life.Ended()) return;
    if (message.Session->Group) {
        handleGroup(message);
        return;
    }
    switch (static_cast<im::Opcode>(message.Opcode)) {
        case im::Opcode::ReadRequest: handleRead(message); return;
        case im::Opcode::SubscribeRequest: handleSubscribe(message); return;
        case im::Opcode::WriteRequest: handleWrite(message, nullptr, false); return;
        case im::Opcode::TimedRequest: handleTimed(message); return;
        case im::Opcode::InvokeRequest:
            handleInvoke(
                [&](im::Opcode opcode, const Bytes& payload) {
                    return message.Reply(static_cast<uint8_t>(opcode), payload);
                },
                message, false);
            return;
        default: break;
    }
    log(Format("server: {}: unexpected IM opcode {:#x}", message.Session->String(),
               message.Opcode));
    reply(message, im::Status::InvalidAction);
}

void Server::reply(const transport::Message& message, im::Status status) const {
    const auto payload = im::StatusResponse{status}.Marshal();
    // A peer that is gone has no use for it.
    if (payload) {
        static_cast<void>(
            message.Reply(static_cast<uint8_t>(im::Opcode::StatusResponse), *payload));
    }
}

Result<void> sendOn(transport::Exchange& on, im::Opcode opcode, const Bytes& payload) {
    return on.Send(interactionModel, static_cast<uint8_t>(opcode), payload);
}

Result<void> sendStatus(transport::Exchange& on, im::Status status) {
    TRY(const auto payload, im::StatusResponse{status}.Marshal());
    return sendOn(on, im::Opcode::StatusResponse, payload);
}

bool isOpcode(const transport::Message& message, im::Opcode opcode) {
    return message.ProtocolID == interactionModel && message.Opcode == static_cast<uint8_t>(opcode);
}

Result<transport::Message> Server::receive(const Context& context, const exchange& on,
                                           Duration time) const {
    const Scope limited(context, time);
    return on->Receive(limited);
}

Result<void> Server::awaitStatus(const Context& context, const exchange& on) const {
    TRY(const auto message, receive(context, on, config.ResponseTimeout));
    if (!isOpcode(message, im::Opcode::StatusResponse)) {
        static_cast<void>(
            sendStatus(*on, im::Status::InvalidAction));  // the conversation ends anyway
        return Error("server: expected a status response");
    }
    TRY(const auto answer, im::StatusResponse::Unmarshal(message.Payload));
    if (answer.Status != im::Status::Success) {
        return Error("server: peer answered with a failure status");
    }
    return {};
}

bool Server::allowed(const dm::Subject& subject, uint16_t endpoint, uint32_t cluster,
                     dm::Privilege needed) const {
    if (needed == dm::Privilege::None) return false;
    if (subject.AuthMode == dm::AuthMode::PASE) return true;
    return config.Access && config.Access->Allowed(subject, endpoint, cluster, needed);
}

}  // namespace tarnwel::server
