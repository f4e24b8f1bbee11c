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

// Where commands go.
class Publisher {
public:
    virtual ~Publisher() = default;
    virtual Result<void> Publish(std::string_view topic, std::string_view payload, bool retain) = 0;
};

using Dialer = std::function<Result<std::unique_ptr<Stream>>(const Context&)>;

// Hears that the broker has answered in a new session, or why that has ended or could not begin.
using OnState = std::function<void(const Result<void>&)>;

struct ClientOptions {
    std::string Addr;  // "host:port"
    mqtt::Login Login;
    std::vector<std::string> Topics;  // the filters to subscribe to
    Duration KeepAlive = std::chrono::seconds(30);
    Dialer Dial;  // missing: TCP to Addr

    // Both are called on the thread of Run, and neither may be missing.
    std::function<void(std::string_view topic, std::string_view payload)> OnMessage;
    // The broker won't send what this filter asks for. Not repeated while that stays so.
    std::function<void(const std::string& filter)> OnRefused;
};

// Keeps a session with one MQTT 3.1.1 broker: a clean one each time, over plain TCP, at QoS 0.
class Client final : public Publisher {
public:
    explicit Client(ClientOptions options) : options(std::move(options)) {}

    // Connects, again and again with growing pauses, until the context ends. One thread at a time.
    void Run(const Context& context, const OnState& onState);

    // Any thread may call it. Fails at once without a session; success means that it has been sent.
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

    // Of the thread of Run.
    uint16_t nextID = 0;
    std::vector<std::string> subscribeRefused;
};

}  // namespace tarnwel::mqtt
