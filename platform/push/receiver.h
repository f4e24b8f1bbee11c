#pragma once

#include <functional>
#include <memory>
#include <optional>

#include "base/outage.h"
#include "platform/push/registration.h"

// Receives notifications from Firebase Cloud Messaging, as a browser does.
namespace tarnwel::push {

inline constexpr ErrorKind ErrNoKey{"push: no usable credentials, and no API key to get some"};

// Called one at a time, on the thread that runs Receive. Any may be missing.
struct Handlers {
    std::function<void(const Credentials&)> Registered;  // new credentials, to be saved
    std::function<void()> Refused;  // the saved credentials were refused; it registers again
    std::function<void()> Connected;
    std::function<void(ByteView data)> Message;    // decrypted; none comes twice
    std::function<void(const Error& why)> Failed;  // it tries again after a pause
};

struct Options {
    push::App App;
    push::Hosts Hosts;
    std::optional<Credentials> Saved;
    Backoff::Rule Pauses = {.First = std::chrono::seconds(5), .Max = std::chrono::minutes(5)};
    // Replaces TLS to Hosts.Link.
    std::function<Result<std::unique_ptr<Stream>>(const Context&)> Dial;
};

// Registers if necessary, connects, and reconnects whenever the link fails or doesn't answer a
// ping. The end of an outage ends its pauses. Returns with the context's cause, or with ErrNoKey.
Error Receive(const Context& context, http::Client& web, Outage& outage, const Options& options,
              const Handlers& handlers);

}  // namespace tarnwel::push
