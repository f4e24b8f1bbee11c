#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "base/log.h"
#include "internal/drivers/simplisafe/client.h"

// What the cloud pushes over a WebSocket, for all systems of a user.
namespace tarnwel::simplisafe {

struct Event {
    int CID = 0;               // what happened, as a Contact ID code
    int64_t SID = 0;           // the system; 0 where it isn't said
    std::string SensorSerial;  // or a camera's UUID
};

// Both are called on the listening thread, and must not wait.
struct Listener {
    std::function<void(const Event&)> OnEvent;
    std::function<void()> OnSubscribed;  // what happened before this was missed
};

// Tells the listener of one message, unless it means nothing here.
void Dispatch(std::string_view message, const Listener& listener);

// Keeps a connection to `address` until the context ends.
void Listen(const Context& context, Client& client, const std::string& address,
            const Listener& listener, const Logf& logf);

}  // namespace tarnwel::simplisafe
