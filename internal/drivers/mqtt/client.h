#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/current.h"
#include "base/stream.h"
#include "internal/drivers/mqtt/packet.h"

namespace tarnwel::mqtt {

// Sends messages to a broker.
class Publisher {
public:
    virtual ~Publisher() = default;
    virtual Result<void> Publish(std::string_view topic, std::string_view payload, bool retain) = 0;
};

using Dialer = std::function<Result<std::unique_ptr<Stream>>(const Context&)>;

// Called when the broker has answered in a new session, and with the error when a session ends or
// can't begin.
using OnState = std::function<void(const Result<void>&)>;

struct ClientOptions {
    std::string Addr;  // "host:port"
    mqtt::Login Login;
    std::vector<std::string> Topics;  // the filters to subscribe to
    Duration KeepAlive = std::chrono::seconds(30);
    Dialer Dial;  // missing: TCP to Addr

    // Run's thread calls both, and neither may be missing.
    std::function<void(std::string_view topic, std::string_view payload)> OnMessage;
    // The broker has refused the subscription to this filter. Called once until it accepts it.
    std::function<void(const std::string& filter)> OnRefused;
};

// Keeps a session with one MQTT 3.1.1 broker: a clean session each time, over plain TCP, with QoS
// 0.
class Client final : public Publisher {
public:
    explicit Client(ClientOptions options) : options(std::move(options)) {}

    // Connects, and reconnects with growing pauses, until the context ends. One thread at a time.
    void Run(const Context& context, const OnState& onState);

    // Any thread may call it. Without a session it fails at once; success means that the message
    // was sent.
    Result<void> Publish(std::string_view topic, std::string_view payload, bool retain) override;

private:
    class connection;

    Result<std::shared_ptr<connection>> connect(const Context& context) const;
    Error session(const std::shared_ptr<connection>& to, const std::function<void()>& answered);
    Result<void> handle(connection& from, const Packet& packet);
    Result<void> handlePublish(connection& from, const Packet& packet) const;
    Result<void> handleSubAck(const Packet& packet);

    const ClientOptions options;
    Current<std::weak_ptr<connection>> established;  // expires with its session

    // Only Run's thread uses these.
    uint16_t nextID = 0;
    std::vector<std::string> subscribeRefused;
};

}  // namespace tarnwel::mqtt
