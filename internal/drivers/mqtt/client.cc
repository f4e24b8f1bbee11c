#include "internal/drivers/mqtt/client.h"

#include <algorithm>
#include <array>

#include "base/text.h"
#include "base/turns.h"
#include "internal/driver/kit/reconnect.h"
#include "platform/net/host_port.h"

namespace tarnwel::mqtt {
namespace {

using namespace std::chrono_literals;

constexpr auto dialTimeout = 10s;
constexpr auto connAckTimeout = 10s;
constexpr auto writeTimeout = 10s;
constexpr Backoff::Rule pauseRule = {.First = 2s, .Max = 60s};

constexpr ErrorKind errNotConnected{"mqtt: not connected to the broker"};

}  // namespace

// Packets over a stream, until the context ends. One thread reads; any may write.
class Client::connection {
public:
    connection(Context context, std::unique_ptr<Stream> stream)
        : context(std::move(context)), stream(std::move(stream)) {}

    MonoTime Now() const { return context.Time().Now().Mono; }

    Result<void> Write(ByteView packet) {
        const Scope limited(context, writeTimeout);
        TRY(const auto mine, writing.Take(limited));
        auto written = stream->Write(limited, packet);
        if (!written) stream->Close();  // half a packet may be sent; the reader ends the session
        return written;
    }

    // Fails with ErrTimeout if no whole packet has arrived by then. A partial packet is kept.
    Result<Packet> Read(MonoTime deadline) {
        std::array<uint8_t, 4096> buffer;
        for (;;) {
            TRY(auto packet, framer.Next());
            if (packet) return *std::move(packet);
            TRY(const auto count, stream->Read(Scope(context, deadline - Now()), buffer));
            framer.Feed(ByteView(buffer).first(count));
        }
    }

    // The next packet of a session. It sends a ping every `keepAlive`; a broker that is silent for
    // one and a half times as long counts as gone.
    Result<Packet> Await(Duration keepAlive) {
        const auto deadline = Now() + keepAlive * 3 / 2;
        if (!nextPing) nextPing = Now() + keepAlive;
        for (;;) {
            if (Now() >= *nextPing) {
                nextPing = Now() + keepAlive;
                TRY(Write(PingPacket()));
            }
            auto packet = Read(std::min(*nextPing, deadline));
            const bool pingIsDue = !packet && Is(packet.error(), ErrTimeout) && !context.Ended() &&
                                   Now() >= *nextPing && Now() < deadline;
            if (!pingIsDue) return packet;
        }
    }

private:
    const Context context;
    const std::unique_ptr<Stream> stream;
    Turns writing;  // packets must not interleave

    // Only the reader uses these.
    Framer framer;
    std::optional<MonoTime> nextPing;
};

void Client::Run(const Context& context, const OnState& onState) {
    const auto failed = [&](const Error& why) { onState(why); };
    driver::Reconnect(context, pauseRule, failed, [&](Backoff& pauses) {
        TRY(const auto accepted, connect(context));
        return session(accepted, [&] {
            pauses.Reset();
            onState({});
        });
    });
}

Result<void> Client::Publish(std::string_view topic, std::string_view payload, bool retain) {
    const auto to = established.Get()->lock();
    if (!to) return errNotConnected;
    return to->Write(PublishPacket(topic, payload, retain));
}

Result<std::shared_ptr<Client::connection>> Client::connect(const Context& context) const {
    if (std::max(options.Login.User.size(), options.Login.Password.size()) > MaxTextLength) {
        return Error("mqtt: the user name or password is too long");
    }
    const Scope dialing(context, dialTimeout);
    auto stream =
        options.Dial ? options.Dial(dialing) : net::ConnectHostPort(dialing, options.Addr);
    if (!stream) return Wrap("mqtt: can't reach the broker at " + options.Addr, stream.error());

    auto opened = std::make_shared<connection>(context, *std::move(stream));
    const auto deadline = opened->Now() + connAckTimeout;
    const auto sent = opened->Write(ConnectPacket(options.Login, options.KeepAlive));
    const auto answer = sent ? opened->Read(deadline) : sent.error();
    if (!answer) return Wrap("mqtt: connect", answer.error());
    TRY(CheckConnAck(*answer));
    return opened;
}

// Some brokers accept every client and then disconnect. So a broker works only after its first
// answer.
Error Client::session(const std::shared_ptr<connection>& to,
                      const std::function<void()>& answered) {
    const bool subscribes = !options.Topics.empty();
    nextID = nextID % UINT16_MAX + 1;  // 0 isn't allowed
    const auto sent =
        to->Write(subscribes ? SubscribePacket(nextID, options.Topics) : PingPacket());
    if (!sent) return Wrap("mqtt: subscribe", sent.error());
    established.Set(to);

    const auto firstAnswer = subscribes ? PacketType::SubAck : PacketType::PingResp;
    bool hasAnswered = false;
    for (;;) {
        const auto packet = to->Await(options.KeepAlive);
        if (!packet) return Wrap("mqtt: connection to the broker lost", packet.error());
        TRY(handle(*to, *packet));
        if (packet->Type() == firstAnswer && !std::exchange(hasAnswered, true)) answered();
    }
}

// An acknowledgement that can't be written needs no handling here, since the next read fails.
Result<void> Client::handle(connection& from, const Packet& packet) {
    switch (packet.Type()) {
        case PacketType::Publish: return handlePublish(from, packet);
        case PacketType::SubAck: return handleSubAck(packet);
        case PacketType::PubRel:
            if (packet.Body.size() < 2) return {};
            (void)from.Write(AckPacket(PacketType::PubComp, ReadBig<uint16_t>(packet.Body)));
            return {};
        default: return {};  // any packet shows that the broker is alive
    }
}

// We subscribe with QoS 0, but some brokers send with the publisher's.
Result<void> Client::handlePublish(connection& from, const Packet& packet) const {
    TRY(const auto message, ParsePublish(packet));
    if (message.QoS == 1) (void)from.Write(AckPacket(PacketType::PubAck, message.ID));
    if (message.QoS == 2) (void)from.Write(AckPacket(PacketType::PubRec, message.ID));
    options.OnMessage(message.Topic, message.Payload);
    return {};
}

Result<void> Client::handleSubAck(const Packet& packet) {
    TRY(auto refused, RefusedFilters(packet, options.Topics));
    for (const auto& filter : refused) {
        if (std::ranges::count(subscribeRefused, filter) == 0) options.OnRefused(filter);
    }
    subscribeRefused = std::move(refused);
    return {};
}

}  // namespace tarnwel::mqtt
