/*
 * Runs a node on three threads. A reader passes datagrams to the event loop, the loop does the
 * work on sessions, handshakes and alarms, and a delivery thread runs the callbacks that the loop
 * queues, so that a slow one doesn't hold it up. The state for the loop has no lock, and methods
 * that change it do so by `post` or `call`. `Serve` lends its own thread to the loop until `close`
 * stops it, then shuts the rest down in a fixed order.
 */
#include "matter/transport/node.h"

#include <array>
#include <utility>

#include "base/thread.h"
#include "matter/transport/core.h"
#include "matter/transport/credentials.h"

namespace tarnwel::transport {

namespace {

constexpr size_t maxOctets = 2048;  // the largest datagram

}  // namespace

// The order of the members matters. `shared` takes `loop` and `stats`, `credentials` takes
// `shared`, and `core` takes both. `timer` comes last, so it is destroyed before everything that
// its callback uses.
struct Node::parts {
    parts(Clock& clock, net::UdpSocket& conn, const Config& config);

    void read();
    void wakeInTime();
    void saveResumptions();
    void close(std::optional<Error> why);

    Result<std::shared_ptr<Session>> open(const Context& context, const net::Endpoint& to,
                                          const handshakes::maker& make);

    const std::shared_ptr<eventLoop> loop = std::make_shared<eventLoop>();
    // The size is practically unlimited, so work isn't turned away because a callback is slow.
    Queue<std::function<void()>> deliveries{SIZE_MAX};
    const Context whole;  // for the node's own threads: Close stops them in other ways
    counters stats;

    // Only for the event loop.
    sharedState shared;
    transport::credentials credentials;
    transport::core core;
    const std::function<void(const std::vector<sigma::Resumption>&)> onResumptions;
    std::optional<MonoTime> waking;  // when `timer` goes off next

    Mutex mutex;
    bool serving GUARDED_BY(mutex) = false;
    bool closed GUARDED_BY(mutex) = false;
    std::optional<Error> failure GUARDED_BY(mutex);  // unless Close was called

    Timer timer;  // wakes the event loop for its alarms
};

Node::parts::parts(Clock& clock, net::UdpSocket& conn, const Config& config)
    : whole(Context::Root(clock)),
      shared{.clock = clock,
             .conn = conn,
             .random = config.Rand != nullptr ? *config.Rand : crypto::SystemRandom(),
             .params = config.Params,
             .logf = config.Logf ? config.Logf : [](const std::string&) {},
             .trace = config.Trace,
             .loop = loop,
             .deliver = [this](auto work) { deliveries.Offer(std::move(work)); },
             .stats = stats},
      credentials(clock, shared.random, config),
      core(shared, credentials, config.Handler,
           {.onSession = config.OnSession,
            .onResumption =
                [this](const sigma::Resumption& record) {
                    if (credentials.keep(record)) saveResumptions();
                }}),
      onResumptions(config.OnResumptions),
      timer(clock, [this] {
          // The timer fires outside the event loop, and the alarms belong to the loop, so it only
          // posts. `waking` is emptied first, so that `wakeInTime` sets the timer again for the
          // alarms that remain.
          loop->post([this] {
              waking.reset();
              shared.alarms.run();
          });
      }) {}

Node::Node(Clock& clock, net::UdpSocket& conn, const Config& config)
    : inside(std::make_unique<parts>(clock, conn, config)) {}

Node::~Node() { Close(); }

Result<void> Node::Serve() {
    auto& my = *inside;
    {
        const MutexLock lock(my.mutex);
        // From here on `close` leaves the socket to this method.
        my.serving = true;
    }
    const Thread delivery("matter-deliver", [&my] {
        while (const auto work = my.deliveries.Pop(my.whole)) {
            RunCaught(my.shared.logf, "transport", *work);
        }
    });
    const Thread reader("matter-read", [&my] { my.read(); });
    my.loop->run(my.shared.logf, [&my] {
        my.core.tidy();
        my.wakeInTime();
    });
    my.timer.Stop();
    // The socket must still be open for the peers to be told. The deliveries close last, so that
    // callbacks queued by this call are still accepted.
    my.core.end();
    my.shared.conn.Close();  // also ends the reader
    my.deliveries.Close();

    const MutexLock lock(my.mutex);
    if (my.failure) return *my.failure;
    return {};
}

void Node::Close() { inside->close({}); }

// The first reason is kept. Serve closes the socket after the peers were told that their sessions
// end.
void Node::parts::close(std::optional<Error> why) {
    bool unserved = false;
    {
        const MutexLock lock(mutex);
        // Closing the socket makes the reader fail and call this again. By then `closed` is set,
        // so that error doesn't become the result of `Serve`.
        if (!std::exchange(closed, true)) failure = std::move(why);
        unserved = !serving;
    }
    loop->close();
    // Without `Serve` nobody else would close the socket.
    if (unserved) shared.conn.Close();
}

void Node::parts::read() {
    std::array<uint8_t, maxOctets> buffer;
    while (true) {
        const auto datagram = shared.conn.Receive(whole, buffer);
        if (!datagram) return close(datagram.error());
        // Copied, because the loop may handle the datagram only after the buffer has taken the
        // next one.
        Bytes octets(buffer.begin(), buffer.begin() + static_cast<ptrdiff_t>(datagram->Length));
        const bool taken = loop->feed([this, octets = std::move(octets), from = datagram->From,
                                       to = datagram->To] { core.receive(octets, from, to); });
        if (!taken) return;
    }
}

// Only ever moves the timer forward: if it is set for 5 s, an alarm at 8 s changes nothing, and
// one at 3 s resets it. When an alarm was stopped meanwhile, the timer still goes off, and the
// next one is set after that.
void Node::parts::wakeInTime() {
    const auto next = shared.alarms.next();
    if (!next || (waking && *waking <= *next)) return;
    waking = next;
    timer.SetAt(*next);
}

void Node::parts::saveResumptions() {
    if (!onResumptions) return;
    // The records are collected now, on the loop, because the callback runs later on a thread that
    // may not touch `credentials`.
    shared.deliver([this, all = credentials.allResumptions()] { onResumptions(all); });
}

net::Endpoint Node::LocalAddr() const { return inside->shared.conn.Local(); }

std::vector<std::shared_ptr<Session>> Node::Sessions() { return *inside->core.sessions.list(); }

Result<std::shared_ptr<Session>> Node::PASE(const Context& context, const net::Endpoint& to,
                                            uint32_t passcode) {
    return inside->open(context, to, [&](uint16_t sessionID) {
        return inside->credentials.callPASE(passcode, sessionID);
    });
}

Result<std::shared_ptr<Session>> Node::CASE(const Context& context, const net::Endpoint& to,
                                            std::shared_ptr<const sigma::Fabric> fabric,
                                            uint64_t peerNodeID) {
    return inside->open(context, to, [&](uint16_t sessionID) {
        return inside->credentials.callCASE(fabric, peerNodeID, sessionID);
    });
}

Result<std::shared_ptr<Session>> Node::parts::open(const Context& context, const net::Endpoint& to,
                                                   const handshakes::maker& make) {
    // Carries the outcome from the loop to the waiting caller. Both share it, so it outlives a
    // caller that gives up early.
    const auto promise = std::make_shared<Queue<Result<std::shared_ptr<Session>>>>(1);
    Result<std::weak_ptr<exchangeState>> begun = ErrNodeClosed;
    TRY(loop->call([&] { begun = core.handshakes.open(to, make, promise); }));
    TRY(const auto on, std::move(begun));

    auto outcome = promise->Pop(context);
    // The outer result says whether the wait succeeded, the inner one whether the handshake did.
    if (outcome) return *std::move(outcome);
    // The caller has stopped waiting, but the handshake goes on until the loop ends it. Only the
    // loop may lock `on` and look at the exchange.
    loop->post([this, on, promise, why = outcome.error()] {
        const auto open = on.lock();
        if (open && open->negotiation) core.messenger.end(*open, why, unfinished::Acknowledged);
        // It may have succeeded at the last moment.
        const auto late = promise->TryPop();
        // Nobody would ever receive this session, so it is closed rather than left open.
        if (late && *late) (**late)->Close();
    });
    return outcome.error();
}

Result<void> Node::SetPASE(std::optional<spake2p::Verifier> verifier, Bytes salt,
                           uint32_t iterations) {
    const bool taken = inside->loop->post(
        [&my = *inside, next = credentials::window{std::move(verifier), std::move(salt),
                                                   iterations}] { my.credentials.set(next); });
    if (!taken) return ErrNodeClosed;
    return {};
}

void Node::DropStaleResumptions() {
    inside->loop->post([&my = *inside] {
        // Saves only when something was dropped.
        if (my.credentials.dropStaleResumptions()) my.saveResumptions();
    });
}

void Node::SetGroupKeys(const std::vector<GroupKey>& keys) {
    // Built on the caller's thread, so the loop only has to move it into place.
    const auto next = std::make_shared<groupKeys>(keys);
    inside->loop->post([&my = *inside, next] { my.core.groups.set(std::move(*next)); });
}

}  // namespace tarnwel::transport
