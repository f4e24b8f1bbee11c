#include "matter/server/handlers.h"

namespace tarnwel::server {

namespace {

// Handles the one write or command that the timed request announced. It waits a little longer than
// the deadline, so that a late one gets an answer.
void followUp(frame& around, const Context& context, const conversation& on, MonoTime deadline) {
    const auto message = on.Receive(context, deadline - around.clock.Now().Mono);
    if (!message || message->ProtocolID != interactionModel) {
        on.Close();
    } else if (around.clock.Now().Mono > deadline) {
        on.Refuse(im::Status::Timeout);
    } else if (isOpcode(*message, im::Opcode::WriteRequest)) {
        handleWrite(around, on, message->Payload, true);
    } else if (isOpcode(*message, im::Opcode::InvokeRequest)) {
        handleInvoke(around, on, message->Payload, true);
    } else {
        on.Refuse(im::Status::InvalidAction);
    }
}

}  // namespace

void handleTimed(frame& around, conversation on, ByteView payload) {
    const auto wanted = im::TimedRequest::Unmarshal(payload);
    if (!wanted) return on.Refuse(im::Status::InvalidAction);
    if (!on.Keep()) return;
    const auto deadline = around.clock.Now().Mono + std::chrono::milliseconds(wanted->TimeoutMs);
    if (!on.SendStatus(im::Status::Success)) return;
    around.goOn(*on.Session(), "matter timed", [&around, on, deadline](const Context& context) {
        followUp(around, context, on, deadline);
    });
}

}  // namespace tarnwel::server
