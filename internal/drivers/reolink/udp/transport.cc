/*
 * Finds a camera by repeated UDP calls and turns its answer into a Stream. DialUDP and FindUDP
 * differ in the hosts they call and the answers they accept; both go through dial, which opens the
 * socket, calls until an accepted answer comes, and hands the socket to a connection. From then on
 * a receiver thread feeds datagrams to the Link, and a timer sends what its ticks return. They
 * share the Link and the first failure with readers and writers under one mutex. That first
 * failure is final: it wakes readers, closes the socket and so ends the thread.
 */
#include "internal/drivers/reolink/udp/transport.h"

#include <algorithm>
#include <array>
#include <limits>
#include <optional>
#include <utility>

#include "base/mutex.h"
#include "base/text.h"
#include "base/thread.h"
#include "internal/drivers/reolink/udp/link.h"
#include "platform/crypto/random.h"
#include "platform/net/udp.h"
#include "platform/xml/xml.h"

namespace tarnwel::reolink::udp {
namespace {

using namespace std::chrono_literals;

constexpr uint16_t cameraPorts[] = {2018, 2015};
constexpr auto callPeriod = 500ms;
constexpr size_t maxDatagramSize = 2048;
constexpr int receiveBufferSize = 1 << 20;  // a key frame arrives in one burst

// A Link on a socket. Its ticks run on the clock's thread, because sending never blocks.
class connection final : public Stream {
public:
    connection(Clock& clock, std::unique_ptr<net::UdpSocket> socket, const net::Endpoint& peer,
               int32_t self, int32_t other)
        : clock(clock),
          socket(std::move(socket)),
          peer(peer),
          link(self, other, clock.Now().Mono),
          ticker(clock, [this] { tick(); }),
          receiver("reolink udp", [this] { receive(); }) {
        // Arms the first tick; after that, tick rearms itself.
        ticker.Set(Link::TickPeriod);
    }
    ~connection() override { Close(); }

    Result<size_t> Read(const Context& context, std::span<uint8_t> into) override {
        const MutexLock lock(mutex);
        // Unread data goes before the failure, so what came before a goodbye isn't lost. If there
        // is neither, the wait ended because the context did.
        changed.Wait(context, mutex, [&]() REQUIRES(mutex) { return link.Readable() || failure; });
        if (link.Readable()) return link.Read(into);
        return failure ? *failure : context.Cause();
    }

    Result<void> Write(const Context&, ByteView octets) override {
        MutexLock lock(mutex);
        if (failure) return *failure;
        const auto datagrams = link.Write(octets);
        // fail takes the mutex itself, and sending needs no state under it.
        lock.Unlock();
        if (!datagrams) return fail(datagrams.error());
        for (const auto& datagram : *datagrams) TRY(socket->Send(datagram, peer));
        return {};
    }

    void Close() override {
        MutexLock lock(mutex);
        // A second Close, or one after a failure, does nothing. So the goodbye goes out once at
        // most, and readers keep getting the first error.
        if (failure) return;
        failure = ErrClosed;
        const auto goodbye = link.Goodbye();
        changed.NotifyAll();
        lock.Unlock();
        // Ignored: if the goodbye is lost, the camera notices that our heartbeats stop.
        (void)socket->Send(goodbye, peer);
        socket->Close();
    }

    std::string Peer() const override { return peer.Text(); }
    std::string Local() const override { return socket->Local().Text(); }

private:
    void receive() {
        // Sets no time limit: an error from the socket or the Link stops the loop. After Close
        // that error is dropped, since fail keeps ErrClosed.
        const auto forever = Context::Root(clock);
        std::array<uint8_t, maxDatagramSize> buffer;
        Result<void> going;
        while (going) going = receiveOne(forever, buffer);
        fail(going.error());
    }

    Result<void> receiveOne(const Context& context, std::span<uint8_t> buffer) {
        TRY(const auto datagram, socket->Receive(context, buffer));
        // Other senders, by host and port, are skipped without ending the loop.
        if (datagram.From != peer) return {};
        const auto now = clock.Now().Mono;
        const MutexLock lock(mutex);
        // An error returns from here, which releases the mutex before receive calls fail.
        TRY(link.Receive(buffer.first(datagram.Length), now));
        if (link.Readable()) changed.NotifyAll();
        return {};
    }

    void tick() {
        const auto now = clock.Now().Mono;
        MutexLock lock(mutex);
        // Returning without Set ends the ticks.
        if (failure) return;
        const auto datagrams = link.Tick(now);
        lock.Unlock();
        if (!datagrams) {
            fail(datagrams.error());
            return;
        }
        // If sending keeps failing, the camera falls silent, and that ends the connection.
        for (const auto& datagram : *datagrams) (void)socket->Send(datagram, peer);
        ticker.Set(Link::TickPeriod);
    }

    // Stores the first failure and returns it.
    Error fail(const Error& why) {
        MutexLock lock(mutex);
        if (failure) return *failure;
        failure = why;
        changed.NotifyAll();
        lock.Unlock();
        // Whoever set the failure closes the socket, so this happens once; it also ends the
        // receiver's wait.
        socket->Close();
        return why;
    }

    Clock& clock;
    const std::unique_ptr<net::UdpSocket> socket;
    const net::Endpoint peer;

    Mutex mutex;
    Condition changed;
    Link link GUARDED_BY(mutex);
    std::optional<Error> failure GUARDED_BY(mutex);

    // These two come last, so that they start after and end before the members their callbacks
    // use.
    Timer ticker;
    Thread receiver;
};

// A camera's answer to a call.
struct answer {
    int32_t response = 0;  // negative if it refuses
    // The id we called with, sent back to us. The next one is the camera's own.
    int32_t caller = 0;
    int32_t camera = 0;
    net::Endpoint from;
};

std::optional<answer> parseAnswer(ByteView datagram) {
    const auto packet = Decode(datagram);
    const auto* negotiation = packet ? std::get_if<Negotiation>(&*packet) : nullptr;
    if (negotiation == nullptr) return std::nullopt;
    const auto root = xml::Parse(negotiation->Body);
    const auto* reply = root && root->Name == "P2P" ? root->Find("D2C_C_R") : nullptr;
    if (reply == nullptr) return std::nullopt;

    bool sound = true;
    // An empty field counts as 0, but one that isn't a number spoils the whole answer.
    const auto number = [&](std::string_view name) {
        const auto text = reply->TextOf(name);
        const auto value = text.empty() ? 0 : ParseNumber<int32_t>(Trim(text));
        sound &= value.has_value();
        return value.value_or(0);
    };
    const answer said{.response = number("rsp"), .caller = number("cid"), .camera = number("did")};
    return sound ? std::optional(said) : std::nullopt;
}

// Fails only if no send succeeded.
Result<void> sendToAll(net::UdpSocket& socket, ByteView call,
                       const std::vector<net::Address>& hosts) {
    std::optional<Error> first;
    bool sent = false;
    for (const auto& host : hosts) {
        for (const auto port : cameraPorts) {
            const auto result = socket.Send(call, {host, port});
            sent |= result.has_value();
            // The first of several errors is kept. A host whose port 2018 fails and whose port
            // 2015 works is enough for success.
            if (!result && !first) first = result.error();
        }
    }
    if (sent || !first) return {};
    return Wrap("reolink: can't reach the camera", *first);
}

using answerTest = std::function<bool(const answer&)>;

Result<answer> awaitAnswer(const Context& context, net::UdpSocket& socket, int32_t self,
                           const answerTest& accepts) {
    std::array<uint8_t, maxDatagramSize> buffer;
    for (;;) {
        TRY(const auto datagram, socket.Receive(context, buffer));
        auto said = parseAnswer(std::span(buffer).first(datagram.Length));
        // Skips other datagrams and answers to other callers. The sender is filled in before
        // accepts runs, which judges by it.
        if (!said || said->caller != self) continue;
        said->from = datagram.From;
        if (accepts(*said)) return *said;
    }
}

Result<answer> callUntilAnswered(const Context& context, net::UdpSocket& socket,
                                 const std::vector<net::Address>& hosts, const answerTest& accepts,
                                 std::string_view uid) {
    // From 1 to 2147483647. It's never 0, which parseAnswer gives for an empty id, so such an
    // answer can't match.
    const auto self =
        static_cast<int32_t>(1 + crypto::SystemRandom().Below(std::numeric_limits<int32_t>::max()));
    // Built once, so each repeat is the same datagram, and a late answer to an earlier one still
    // counts.
    const auto call = EncodeNegotiation(
        Format("<P2P>\n<C2D_C>\n<uid>{}</uid>\n<cli>\n<port>{}</port>\n</cli>\n<cid>{}</cid>\n"
               "<mtu>{}</mtu>\n<debug>false</debug>\n<p>MAC</p>\n</C2D_C>\n</P2P>\n",
               uid, socket.Local().Port, self, Mtu));
    while (!context.Ended()) {
        TRY(sendToAll(socket, call, hosts));
        const Scope attempt(context, callPeriod);
        auto said = awaitAnswer(attempt, socket, self, accepts);
        // Only the end of this attempt leads to another call; other errors are returned. If the
        // whole context has ended, the loop stops and its cause is reported.
        if (said || !attempt.Ended()) return said;
    }
    return Wrap(
        "reolink: no answer from the camera over UDP (is the UID right, and is the camera awake?)",
        context.Cause());
}

Result<Found> dial(const Context& context, const std::vector<net::Address>& hosts,
                   const answerTest& accepts, std::string_view uid) {
    // Comes first, because the UID goes into the XML unescaped.
    TRY(CheckUID(uid));
    TRY(auto socket, net::UdpSocket::Open({.Bind = {net::Address::Any4()},
                                           .Broadcast = true,
                                           .ReceiveBuffer = receiveBufferSize}));
    TRY(const auto said, callUntilAnswered(context, *socket, hosts, accepts, uid));
    if (said.response < 0) {
        return Errorf("reolink: the camera turned the connection down ({})", said.response);
    }
    Found found{.Address = said.from.Host};
    // Starting the receiver thread can throw; this turns it into an error.
    const auto crash = CrashOf([&] {
        found.Stream = std::make_unique<connection>(context.Time(), std::move(socket), said.from,
                                                    said.caller, said.camera);
    });
    if (crash) return Error("reolink: can't listen to the camera: " + *crash);  // no thread left
    return found;
}

std::optional<net::Address> broadcast(const net::Prefix& network) {
    if (!network.Base.Is4() || network.Bits < 8 || network.Bits > 30) return std::nullopt;
    Bytes octets;
    AppendBig(octets, ReadBig<uint32_t>(network.Base.Octets()) | ~uint32_t{0} >> network.Bits);
    return net::Address::FromOctets(octets);
}

}  // namespace

Result<void> CheckUID(std::string_view uid) {
    if (uid.size() < 8 || uid.size() > 32) {
        return Error("reolink: the UID is the 16 or so letters and digits on the camera's label");
    }
    if (LowerCase(uid).find_first_not_of("0123456789abcdefghijklmnopqrstuvwxyz") !=
        std::string::npos) {
        return Error("reolink: the UID has only letters and digits");
    }
    return {};
}

Result<std::unique_ptr<Stream>> DialUDP(const Context& context, const net::Address& address,
                                        std::string_view uid) {
    // Compares the host alone, since a camera may answer from another port than the one called. A
    // refusal is accepted too, so that dial reports it at once.
    const auto isCamera = [&](const answer& said) { return said.from.Host == address; };
    TRY(auto found, dial(context, {address}, isCamera, uid));
    return std::move(found.Stream);
}

Result<Found> FindUDP(const Context& context, const std::vector<net::Prefix>& networks,
                      std::string_view uid, const std::vector<net::Address>& strangers) {
    std::vector<net::Address> hosts;
    for (const auto& network : networks) {
        if (const auto all = broadcast(network)) hosts.push_back(*all);
    }
    if (hosts.empty()) return Error("reolink: no home network to look for the camera on");
    // Skipping refusals lets the search go on when some other device answers first.
    const auto mayBeCamera = [&](const answer& said) {
        const auto& host = said.from.Host;
        return said.response >= 0 && std::ranges::count(strangers, host) == 0 &&
               std::ranges::any_of(networks, [&](const auto& own) { return own.Contains(host); });
    };
    return dial(context, hosts, mayBeCamera, uid);
}

}  // namespace tarnwel::reolink::udp
