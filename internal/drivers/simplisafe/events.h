#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "base/log.h"
#include "internal/drivers/simplisafe/client.h"

// An event that the cloud pushes over a WebSocket. One socket serves all systems of a user.
namespace tarnwel::simplisafe {

struct Event {
    int CID = 0;               // what happened, as a Contact ID code
    int64_t SID = 0;           // the system; 0 if not given
    std::string SensorSerial;  // of a camera only the last digits of its UUID
    std::string Camera;        // its UUID, if a camera saw or heard it
};

// All are called on the listening thread and must not block.
struct Listener {
    std::function<void(const Event&)> OnEvent;
    std::function<void()> OnSubscribed;  // events before this were missed
    std::function<bool()> IsAway;        // optional: whether the cloud doesn't answer polls either
};

// Passes one message to the listener. Ignores messages of other kinds.
void Dispatch(std::string_view message, const Listener& listener);

// Keeps a connection to `address` until the context ends.
void Listen(const Context& context, Client& client, const std::string& address,
            const Listener& listener, const Logf& logf);

}  // namespace tarnwel::simplisafe
