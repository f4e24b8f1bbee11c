/*
 * Sends and receives the server's messages on one exchange. Until the exchange is kept, Send
 * answers through the first message and Close has nothing to do; afterwards both use the kept
 * exchange. Receive, and AwaitStatus through it, work only on a kept one.
 */
#include "matter/server/conversation.h"

namespace tarnwel::server {

bool isOpcode(const transport::Message& message, im::Opcode opcode) {
    return message.ProtocolID == interactionModel && message.Opcode == static_cast<uint8_t>(opcode);
}

conversation::conversation(const frame& around, const transport::Message& first)
    : around(&around), first{.Session = first.Session, .Origin = first.Origin} {}

Result<conversation> conversation::Open(const frame& around,
                                        const std::shared_ptr<transport::Session>& with) {
    // This conversation has no first message to reply to, so it is handed out only if the new
    // exchange could be kept.
    conversation opened(around, {.Session = with});
    TRY(opened.kept, with->NewExchange());
    return opened;
}

void conversation::Log(const std::string& line) const { around->log(*Session(), line); }

Result<void> conversation::Keep() {
    // A second call does nothing, so endRequest may call this for a conversation that is already
    // kept.
    if (!kept) {
        TRY(kept, first.Exchange());
    }
    return {};
}

Result<void> conversation::Send(im::Opcode opcode, const Result<Bytes>& payload) const {
    // Taking a Result lets callers pass what Marshal returned. If that failed, nothing is sent and
    // its error becomes Send's.
    if (!payload) return payload.error();
    const auto code = static_cast<uint8_t>(opcode);
    return kept ? kept->Send(interactionModel, code, *payload) : first.Reply(code, *payload);
}

Result<void> conversation::SendStatus(im::Status status) const {
    return Send(im::Opcode::StatusResponse, im::StatusResponse{status}.Marshal());
}

void conversation::Refuse(im::Status status) const {
    static_cast<void>(SendStatus(status));
    Close();
}

Result<transport::Message> conversation::Receive(const Context& context, Duration longer) const {
    // The time counts from this call, so each awaited message gets the full limit again.
    const Scope limited(context, around->config.ResponseTimeout + longer);
    return kept->Receive(limited);
}

Result<void> conversation::AwaitStatus(const Context& context) const {
    TRY(const auto message, Receive(context));
    // Only a wrong opcode is answered and closes the exchange here. After the other failures that
    // is left to the caller.
    if (!isOpcode(message, im::Opcode::StatusResponse)) {
        Refuse(im::Status::InvalidAction);
        return Error("server: expected a status response");
    }
    TRY(const auto answer, im::StatusResponse::Unmarshal(message.Payload));
    if (answer.Status != im::Status::Success) {
        return Error("server: peer answered with a failure status");
    }
    return {};
}

void conversation::Close() const {
    if (kept) kept->Close();
}

}  // namespace tarnwel::server
