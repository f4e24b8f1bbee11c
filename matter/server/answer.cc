/*
 * Ends a request, at once or, if it left unsaved changes, after a flush, so that a peer isn't told
 * of changes that aren't on the disk yet.
 */
#include "base/text.h"
#include "matter/server/handlers.h"

namespace tarnwel::server {

void endRequest(frame& around, conversation on, const std::shared_ptr<request>& by,
                std::optional<response> answer) {
    // Otherwise the exchange would end when the transport's handler returns.
    if (answer && by->Unsaved) static_cast<void>(on.Keep());
    // Copies `on` only after Keep, so that the copy has the kept exchange; the captures keep it
    // and the request alive until the flush.
    const auto end = [on, by, answer = std::move(answer)] {
        if (answer) {
            const auto sent = on.Send(answer->Opcode, answer->Payload);
            if (!sent) on.Log(Format("response: {}", sent.error()));
        }
        on.Close();
        by->Finish();
    };
    if (by->Unsaved) return around.afterFlush(end);
    end();
}

}  // namespace tarnwel::server
