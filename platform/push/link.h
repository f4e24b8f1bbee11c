#pragma once

#include <deque>
#include <memory>
#include <optional>
#include <string>

#include "base/stream.h"
#include "platform/protobuf/protobuf.h"
#include "platform/push/keys.h"

namespace tarnwel::push {

inline constexpr std::string_view BrowserVersion = "63.0.3234.0";  // the version that we claim

// One connection to the service. Each side sends its version, and then messages: a tag of one
// octet, a length, and a protocol buffer. For one thread; unusable after a failure.
class Link {
public:
    explicit Link(std::unique_ptr<Stream> stream) : stream(std::move(stream)) {}

    // The service then delivers again all notifications that were not acknowledged and are not in
    // `received`.
    Result<void> LogIn(const Context& context, const Credentials& credentials,
                       const std::deque<std::string>& received);
    // While it waits, it answers pings, sends one after a minute of silence, and fails after
    // another minute.
    Result<Notification> Next(const Context& context);
    Result<void> Acknowledge(const Context& context, const std::string& id);

private:
    enum class tag : uint8_t;
    struct frame {
        tag kind;
        Bytes body;
    };

    Result<frame> readOrPing(const Context& context);
    Result<frame> read(const Context& context);  // loses nothing when the context ends
    Result<std::optional<frame>> takeFrame();
    Result<void> readMore(const Context& context);
    Result<void> write(const Context& context, tag kind, const protobuf::Writer& body,
                       Bytes before = {});
    Result<void> heartbeat(const Context& context, tag kind);

    const std::unique_ptr<Stream> stream;
    Bytes held;
    uint64_t frames = 0;  // read so far
};

}  // namespace tarnwel::push
