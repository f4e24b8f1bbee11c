/*
 * Runs one connection by driving a `session` from several threads. A call from outside changes the
 * session through `change`, which then wakes the loop if there is something to do. Datagrams go
 * from `listen` through `receive` into the session and on to the packet handlers; other news is
 * found by `report`, which compares the session with what it told last. Frames of a relay's
 * connection pass through two queues, since the helper thread reads them and the loop writes them.
 * Shutdown runs from `life` to `serving` to `finished`, in that order.
 */
#include "media/webrtc/peer.h"

#include <algorithm>

#include "base/mutex.h"
#include "base/worker.h"
#include "media/webrtc/servers.h"
#include "media/webrtc/session.h"
#include "platform/net/interfaces.h"
#include "platform/net/udp.h"

// One mutex guards the session, and any thread that has something for it calls it. Its UDP packets
// are sent at once. Only for the rest of a burst may that wait, 200 ms at most. The loop does
// everything else that may wait: it calls the handlers and writes to a relay's connection.
//
// The loop works in turns. It does the work that is due, then reads the socket until the turn's
// context ends. That happens at the session's next deadline, or sooner when another thread has left
// work for the loop (`settle`).

namespace tarnwel::webrtc {
namespace {

using namespace std::chrono_literals;

constexpr size_t maxDatagramSize = 2048;
constexpr int socketBuffer = 1 << 20;     // a key frame is sent in one burst
constexpr Duration burstTimeout = 200ms;  // to wait for room if the frame is larger still
constexpr size_t maxHosts = 16;
// Octets in each direction; beyond it packets are lost.
constexpr size_t maxRelayBacklog = 512 << 10;
constexpr Duration relayWriteTimeout = 5s;
constexpr Duration closeTimeout = 20ms;

Result<std::vector<net::Address>> addressesOf(const Config& config) {
    // Configured addresses are used as given, neither sorted nor cut to `maxHosts`.
    if (!config.Addresses.empty()) return config.Addresses;
    TRY(const auto interfaces, net::Interfaces());
    std::vector<net::Address> addresses;
    for (const auto& interface : interfaces) {
        if (!interface.Up || interface.Loopback) continue;
        for (const auto& [address, bits] : interface.Addresses) {
            if (!address.IsLinkLocal() && (address.Is4() || !config.OnlyIPv4)) {
                addresses.push_back(address);
            }
        }
    }
    // False sorts before true, so IPv4 comes first and each family keeps its order. The cut below
    // therefore drops IPv6 first: of 12 IPv4 and 6 IPv6 addresses, 12 and 4 remain.
    std::ranges::stable_sort(addresses, {}, &net::Address::Is6);
    addresses.resize(std::min(addresses.size(), maxHosts));
    return addresses;
}

class peer final : public Peer {
public:
    peer(Clock& clock, Config given, std::vector<server> servers,
         std::unique_ptr<net::UdpSocket> opened, const std::vector<net::Endpoint>& hosts)
        : clock(clock),
          config(std::move(given)),
          socket(std::move(opened)),
          life(Context::Root(clock)),
          serving(Context::Root(clock)),
          core(clock, crypto::SystemRandom(), config, hosts,
               [this](ice::Link link, const net::Endpoint& to, ByteView octets)
                   NO_THREAD_SAFETY_ANALYSIS { transmit(link, to, octets); }),
          own(core.Identity()) {
        // The threads started below may run before the constructor ends; they wait at this lock.
        const MutexLock lock(mutex);
        // A server over UDP with a literal address needs no lookup and is added at once. The
        // others are left to the helper, which isn't started if there are none.
        std::erase_if(servers, [&](const server& one) REQUIRES(mutex) {
            const auto address = net::Address::Parse(one.host);
            if (!address || one.over != server::carrier::udp) return false;
            addServer(one, ice::Link::Socket, {*address, one.port});
            return true;
        });
        // Set before the helper starts, and under the lock, so that gathering can't look complete
        // while servers are still to be added.
        reaching = !servers.empty();
        if (reaching) {
            helper.emplace(serving, "webrtc servers",
                           [this, list = std::move(servers)](const Context& context) {
                               reach(context, list);
                           });
        }
        loop = Thread("webrtc", [this] { run(); });
    }

    ~peer() override { Close(); }

    uint32_t SSRC(Kind kind) const override { return own.SSRC(kind); }

    Result<std::string> Offer() override {
        return describe([](session& it) { return it.Offer(false); });
    }

    Result<std::string> OfferRestart() override {
        return describe([](session& it) { return it.Offer(true); });
    }

    Result<std::string> Answer(std::string_view offer) override {
        return describe([&](session& it) { return it.Answer(offer); });
    }

    Result<void> Accept(std::string_view answer) override {
        return change([&](session& it) { return it.Accept(answer); });
    }

    Result<void> AddCandidate(std::string_view text) override {
        return change([&](session& it) { return it.AddCandidate(text); });
    }

    std::vector<Candidate> AwaitCandidates(const Context& context) override {
        const MutexLock lock(mutex);
        // `report` wakes this when gathering begins or ends, and `run` when the loop has finished.
        changed.Wait(context, mutex, [&]() REQUIRES(mutex) { return gathered() || core.Ended(); });
        return candidatesFrom(0);
    }

    std::string LocalDescription() override {
        const MutexLock lock(mutex);
        return core.LocalDescription(gathered());
    }

    Result<void> Send(Kind kind, const rtp::Packet& packet) override {
        return change([&](session& it) -> Result<void> {
            if (it.Streams() == nullptr) return ErrNotConnected;
            return it.Streams()->Send(kind, packet);
        });
    }

    void RequestKeyFrame() override {
        const MutexLock lock(mutex);
        if (auto* media = core.Streams()) media->RequestKeyFrame();
        settle();
    }

    std::optional<Error> Failure() override {
        const MutexLock lock(mutex);
        return core.Failure();
    }

    // Cancelling `life` first ends the loop's turn and stops further handler calls, even while
    // another thread holds the mutex. On the loop's own thread, inside a handler, it must return
    // at once: `finished` is set only after that handler returns, so waiting would never end. A
    // repeated call finds `finished` set and doesn't wait.
    void Close() override {
        life.Cancel();
        const MutexLock lock(mutex);
        core.Close();
        if (std::this_thread::get_id() == loopID) return;
        changed.Wait(mutex, [&]() REQUIRES(mutex) { return finished; });
    }

private:
    template <class Change>
    Result<void> change(Change apply) EXCLUDES(mutex) {
        const MutexLock lock(mutex);
        auto outcome = apply(core);
        settle();
        return outcome;
    }

    template <class Change>
    Result<std::string> describe(Change apply) EXCLUDES(mutex) {
        // The lock is released between the two steps, so the text may already contain candidates
        // found in between.
        TRY(change(apply));
        return LocalDescription();
    }

    // Without `reaching`, the session could seem done while a server's name is still being looked
    // up.
    bool gathered() REQUIRES(mutex) { return !reaching && !core.Paths().Gathering(); }

    std::vector<Candidate> candidatesFrom(size_t first) REQUIRES(mutex) {
        std::vector<Candidate> list;
        for (size_t i = first; i < core.CandidateCount(); i++) list.push_back(core.CandidateAt(i));
        return list;
    }

    void transmit(ice::Link link, const net::Endpoint& to, ByteView octets) REQUIRES(mutex) {
        if (link == ice::Link::Socket) {
            (void)socket->Send(octets, to);  // a pair with an unreachable address just fails
        } else if (toRelay.size() < maxRelayBacklog) {
            // Writing to the connection can block, so under the mutex the octets are only queued,
            // for `writeRelay`. The size is checked before appending, so the queue can exceed the
            // limit by one frame.
            Append(toRelay, octets);
        }
    }

    // The news that the handlers have got, or will get.
    struct news {
        State state = State::New;
        // Also the index of the next candidate to report: if the count goes from 2 to 5, `report`
        // passes on candidates 2, 3 and 4.
        size_t candidates = 0;
        uint32_t keyFrameRequests = 0;
        bool gathered = false;

        bool operator==(const news&) const = default;
    };

    news latest() REQUIRES(mutex) {
        // Without streams the count last told is repeated, so that their absence doesn't look like
        // a new request.
        const auto* media = core.Streams();
        return {core.Status(), core.CandidateCount(),
                media != nullptr ? media->KeyFramesRequested() : told.keyFrameRequests, gathered()};
    }

    // Call it after every change: it ends the loop's turn in time for any new work.
    void settle() REQUIRES(mutex) {
        // The loop isn't reading, so there is no turn to end. `listen` calls this again once it
        // has set `turn`, and so finds whatever changed in the meantime.
        if (turn == nullptr) return;
        if (latest() != told || !toRelay.empty() || !fromRelay.empty()) {
            // Clearing `turn` makes later calls return early; one cancellation is enough.
            std::exchange(turn, nullptr)->Cancel();
        } else if (const auto due = core.Due(); due < turnEnds) {
            // Deadlines only move forward in time: if the turn ends in 500 ms and work is now due
            // in 20 ms, the limit becomes 20 ms. When work moves to a later time, the turn just
            // ends early and the next one gets the new deadline.
            turnEnds = due;
            turn->SetLimit(due - clock.Now().Mono);
        }
    }

    void run() {
        {
            const MutexLock lock(mutex);
            loopID = std::this_thread::get_id();
        }
        srtp::Start();  // while the descriptions travel; a failure shows after the handshake
        while (work()) listen();
        {
            // Derived from `serving`, because `life` is over by now and would stop the last write
            // to the relay. `life` is cancelled here too, as the session can end without a call to
            // `Close`.
            const Scope limited(serving, closeTimeout);
            life.Cancel();
            MutexLock lock(mutex);
            // Closing the session may queue a last message for the relay, so it comes before
            // `writeRelay`, and the socket is closed only afterwards.
            core.Close();
            lock.Unlock();
            writeRelay(limited);
        }
        // Ends the helper's lookups and reads, which run under this context.
        serving.Cancel();
        socket->Close();
        const MutexLock lock(mutex);
        loopID = {};  // the system may give this ID to another thread
        finished = true;
        changed.NotifyAll();
    }

    // Returns false when the connection is over.
    bool work() EXCLUDES(mutex) {
        MutexLock lock(mutex);
        core.Tick();
        // Takes the whole queue at once, so the helper can go on filling it while handlers run.
        // `receive` locks for itself, so the lock must be released first.
        auto frames = std::exchange(fromRelay, {});
        fromRelaySize = 0;
        lock.Unlock();
        for (auto& frame : frames) {
            receive(ice::Link::Stream, {}, frame);
            // After each frame, so that a change it causes is told before the next frame's packet.
            report();
        }
        // `report` comes first, so that the final state still reaches its handler when the session
        // ends by itself.
        if (!report() || life.Ended()) return false;
        writeRelay(life);
        return !life.Ended();
    }

    void listen() EXCLUDES(mutex) {
        // A child of `life`, so that `Close` also ends the turn.
        Scope current(life);
        MutexLock lock(mutex);
        turn = &current;
        turnEnds = MonoTime::max();
        // Changes made since `work` released the lock found no turn to end. Without this call they
        // would wait for the next event, and the turn would have no deadline.
        settle();
        lock.Unlock();
        alignas(uint32_t) std::array<uint8_t, maxDatagramSize> buffer;
        auto datagram = socket->Receive(current, buffer);
        for (; datagram; datagram = socket->Receive(current, buffer)) {
            receive(ice::Link::Socket, datagram->From, std::span(buffer).first(datagram->Length));
        }
        lock.Lock();
        // `current` is about to go out of scope; clearing the pointer under the lock keeps
        // `settle` from using it afterwards.
        turn = nullptr;
        // The end of the turn also stops `Receive` and is normal. Only an error while the turn was
        // still running means that the socket has failed.
        if (!current.Ended()) core.Fail(datagram.error());
    }

    template <class Handler, class... Values>
    void call(const Handler& handler, const Values&... values) EXCLUDES(mutex) {
        // Checked before each call, so when a handler calls `Close`, the ones due after it are
        // skipped.
        if (handler && !life.Ended()) handler(values...);
    }

    void receive(ice::Link link, const net::Endpoint& from, std::span<uint8_t> datagram)
        EXCLUDES(mutex) {
        MutexLock lock(mutex);
        const auto arrived = core.Receive(link, from, datagram);
        settle();
        // Handlers may call the peer, which takes this mutex again, so it must be free by then.
        lock.Unlock();
        if (!arrived) return;
        if (arrived->first) call(config.Handlers.OnTrack, arrived->track);
        call(config.Handlers.OnPacket, arrived->track, arrived->packet);
    }

    // Returns false when it has reported the last state.
    bool report() EXCLUDES(mutex) {
        MutexLock lock(mutex);
        const auto now = latest();
        // Stored before the handlers run, so a change made meanwhile differs from `told` and ends
        // the next turn. Only the two snapshots are compared: a state that came and went between
        // them isn't reported, and a count of key frame requests that rises from 3 to 5 causes one
        // call.
        const auto before = std::exchange(told, now);
        const auto found = candidatesFrom(before.candidates);
        const bool ended = core.Ended();
        lock.Unlock();
        if (now.gathered != before.gathered) changed.NotifyAll();
        for (const auto& one : found) call(config.Handlers.OnCandidate, one);
        if (now.state != before.state) call(config.Handlers.OnState, now.state);
        if (now.keyFrameRequests != before.keyFrameRequests)
            call(config.Handlers.OnKeyFrameRequest);
        return !ended;
    }

    void writeRelay(const Context& context) EXCLUDES(mutex) {
        MutexLock lock(mutex);
        // Empties the queue under the lock and writes without it, so that a slow relay doesn't
        // hold up other threads.
        const auto octets = std::exchange(toRelay, {});
        Stream* const to = relay.get();
        lock.Unlock();
        if (octets.empty()) return;
        // A failed write may have sent part of a frame, after which the reader could no longer
        // tell where frames begin. The connection is therefore given up.
        if (!to->Write(Scope(context, relayWriteTimeout), octets)) to->Close();
    }

    void addServer(const server& one, ice::Link link, const net::Endpoint& at) REQUIRES(mutex) {
        if (core.Ended()) return;
        if (one.relays) {
            core.Paths().AddRelay(link, at, one.credentials);
        } else {
            core.Paths().AddStunServer(at);
        }
        settle();
    }

    // Runs on `helper`. It uses the first relay over TCP or TLS that it can reach.
    void reach(const Context& context, const std::vector<server>& servers) {
        for (const auto& one : servers) {
            if (one.over != server::carrier::udp) continue;
            // Lookups can take long and run without the lock. A name may have several addresses,
            // and each is added as a server.
            for (const auto& at : lookUpServer(context, one)) {
                const MutexLock lock(mutex);
                addServer(one, ice::Link::Socket, at);
            }
        }
        Stream* connected = nullptr;
        for (const auto& one : servers) {
            if (one.over == server::carrier::udp || connected != nullptr) continue;
            auto stream = connectServer(context, one);
            if (!stream) continue;
            const MutexLock lock(mutex);
            // Stored under the same lock as the call to `addServer` below, so the session can't
            // send over the stream link before there is a stream.
            relay = *std::move(stream);
            connected = relay.get();
            addServer(one, ice::Link::Stream, {});
        }
        {
            const MutexLock lock(mutex);
            // Must precede `readRelay`, which returns only when the connection ends; until then
            // `gathered` would stay false.
            reaching = false;
            settle();
        }
        if (connected != nullptr) readRelay(context, *connected);
    }

    // When the connection breaks, ICE notices the silence.
    void readRelay(const Context& context, Stream& from) {
        while (auto frame = readFrame(context, from)) {
            const MutexLock lock(mutex);
            // The frame is read and dropped rather than left in the connection, so the next one
            // can still be read in step. Reading goes on once the loop has emptied the queue.
            if (fromRelaySize >= maxRelayBacklog) continue;
            fromRelaySize += frame->size();
            fromRelay.push_back(*std::move(frame));
            settle();
        }
        from.Close();
    }

    Clock& clock;
    const Config config;
    const std::unique_ptr<net::UdpSocket> socket;
    Scope life;     // until Close
    Scope serving;  // a moment longer, so that the last message can leave through a relay

    Mutex mutex;
    Condition changed;
    session core GUARDED_BY(mutex);
    // A constant copy, so `SSRC` needs no lock. It is initialized from `core` and must be declared
    // after it.
    const identity own;
    news told GUARDED_BY(mutex);
    Scope* turn GUARDED_BY(mutex) = nullptr;  // set while the loop reads the socket
    MonoTime turnEnds GUARDED_BY(mutex);
    std::thread::id loopID GUARDED_BY(mutex);
    bool finished GUARDED_BY(mutex) = false;

    bool reaching GUARDED_BY(mutex) = false;  // the helper may still add servers
    // Set once at most, by `reach`, and not replaced later. That is why `writeRelay` and
    // `readRelay` can use the stream without holding the lock.
    std::unique_ptr<Stream> relay GUARDED_BY(mutex);
    Bytes toRelay GUARDED_BY(mutex);
    std::vector<Bytes> fromRelay GUARDED_BY(mutex);
    size_t fromRelaySize GUARDED_BY(mutex) = 0;

    // The threads are declared last, so they are destroyed before the members that they use.
    std::optional<Worker> helper;  // also ends when there is no thread for the loop
    Thread loop;
};

}  // namespace

Result<std::unique_ptr<Peer>> Peer::Open(Clock& clock, Config config) {
    // The steps that can fail come before the peer is built, so a failed `Open` leaves no thread
    // behind.
    TRY(auto servers, parseServers(config.Servers));
    TRY(const auto addresses, addressesOf(config));
    // One IPv6 socket also carries IPv4 through `BothFamilies`; with `OnlyIPv4` it is a plain IPv4
    // socket.
    const auto any = config.OnlyIPv4 ? net::Address::Any4() : net::Address::Any6();
    TRY(auto socket, net::UdpSocket::Open({.Bind = {any, 0},
                                           .BothFamilies = !config.OnlyIPv4,
                                           .SendBuffer = socketBuffer,
                                           .ReceiveBuffer = socketBuffer,
                                           .SendTimeout = burstTimeout}));
    std::vector<net::Endpoint> hosts;
    hosts.reserve(addresses.size());
    // The socket is bound to the wildcard address and a port that the system chose, so every host
    // address shares that port. It has to be read before the socket is moved away.
    for (const auto& address : addresses) hosts.push_back({address, socket->Local().Port});
    return std::make_unique<peer>(clock, std::move(config), std::move(servers), std::move(socket),
                                  hosts);
}

}  // namespace tarnwel::webrtc
