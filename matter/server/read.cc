/*
 * Answers a read request: it collects the whole report on the calling thread, sends a single
 * message at once and leaves a longer report to a thread of its own, because each message but the
 * last waits for the peer.
 */
#include <utility>

#include "base/text.h"
#include "matter/server/handlers.h"
#include "matter/server/query.h"

namespace tarnwel::server {

// All values are read before the first message leaves.
void handleRead(frame& around, conversation on, ByteView payload) {
    auto wanted = im::ReadRequest::Unmarshal(payload);
    if (wanted && isEmpty(*wanted)) wanted = Error("no paths");
    if (!wanted) {
        on.Log(Format("bad read request: {}", wanted.error()));
        return on.Refuse(im::Status::InvalidAction);
    }
    dropCovered(*wanted);
    const auto answer = std::make_shared<report>(around);
    collect(around, on.Session(), *wanted, *answer);
    // Send doesn't wait here: the only message of a read asks for no status.
    if (!answer->Chunked()) {
        const auto sent = std::move(*answer).Send(around.life, on);
        if (!sent) on.Log(Format("read: {}", sent.error()));
        return;
    }
    // The exchange must be kept before this handler returns, as the job goes on using it and
    // closes it itself.
    if (!on.Keep()) return;
    around.goOn(*on.Session(), "matter read", [on, answer](const Context& context) {
        const auto sent = std::move(*answer).Send(context, on);
        if (!sent) on.Log(Format("chunked read: {}", sent.error()));
        on.Close();
    });
}

}  // namespace tarnwel::server
