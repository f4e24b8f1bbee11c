/*
 * Lets a paired hub open a data stream. Its write to the setup characteristic brings a salt;
 * Prepare derives the keys, keeps them as pending and returns our salt and the port. The accept
 * thread gives each connection a thread of its own, where bind reads the first frame, finds the
 * pending session whose key opens it, and answers hello. Then serve passes messages to the Handle
 * callback until reading fails. Pending sessions, served connections and the current listener
 * share one mutex, and no connection is closed while it is held.
 */
#include "homekit/hds/server.h"

#include <functional>

#include "base/base64.h"
#include "base/fair_share.h"
#include "homekit/hap/makers.h"
#include "homekit/tlv8/tlv8.h"
#include "platform/crypto/random.h"

namespace tarnwel::hds {
namespace {

constexpr Duration setupLifetime = std::chrono::seconds(10);
constexpr Duration helloTimeout = std::chrono::seconds(10);
constexpr Duration maxSilence = std::chrono::minutes(1);
constexpr size_t saltSize = 32;
// Anybody can connect. Until its first frame has arrived, each connection costs a thread and the
// memory for a frame.
constexpr size_t maxUnbound = 16;
// A home has a few hubs.
constexpr size_t maxPending = 16;
constexpr size_t maxServed = 16;

constexpr uint8_t commandStart = 0;
constexpr uint8_t transportTcp = 0;
constexpr uint8_t statusSuccess = 0;

bool isHello(const Message& message) {
    return message.Protocol == "control" && message.Type == MessageType::Request &&
           message.Topic == "hello";
}

}  // namespace

// A listener. All connections that it accepted end with it.
struct Server::listening {
    listening(Clock& clock, std::unique_ptr<net::TcpListener> listener)
        : life(Context::Root(clock)), listener(std::move(listener)) {}

    Scope life;
    const std::unique_ptr<net::TcpListener> listener;
};

Bytes SupportedConfiguration() {
    constexpr uint8_t configurationItem = 1, transportItem = 1;
    // Each item is type, length and value, and the transport nests inside the configuration: 01 01
    // 00 becomes 01 03 01 01 00.
    const Bytes tcp = tlv8::Encode({tlv8::Byte(transportItem, transportTcp)});
    return tlv8::Encode({tlv8::Item(configurationItem, tcp)});
}

// The parameter has been moved from by the time logStranger is made, so the log function is read
// from the member, through this.
Server::Server(Clock& clock, ServerOptions options)
    : clock(clock), options(std::move(options)), logStranger(LimitLog(clock, this->options.Logf)) {}

Server::~Server() {
    Close();
    threads.Join();
}

hap::ServicePtr Server::Service() {
    const auto setup = hap::SetupDataStream();
    setup->OnWrite = std::bind_front(&Server::Setup, this);
    return hap::NewService(
        hap::service::DataStreamTransportManagement,
        {hap::SupportedDataStream(SupportedConfiguration()), setup, hap::Version("1.0")});
}

Result<hap::Value> Server::Setup(const hap::Value& written, const hap::Session& session) {
    enum : uint8_t { Command = 1, Transport = 2, Salt = 3 };
    enum : uint8_t { Status = 1, Parameters = 2 };  // of the answer, which has a salt too
    constexpr uint8_t portItem = 1;
    const auto octets = DecodeBase64(written.TextOr());
    if (!octets) return hap::Fail(hap::Status::InvalidValue);
    const auto request = tlv8::Decode(*octets);
    // The salt must have all 32 octets and the session a shared secret, since both go into the
    // keys.
    if (!request || request->Byte(Command) != commandStart ||
        request->Byte(Transport) != transportTcp || request->GetOrEmpty(Salt).size() != saltSize ||
        session.Shared.empty()) {
        return hap::Fail(hap::Status::InvalidValue);
    }
    TRY(const auto invitation, Prepare(session, request->GetOrEmpty(Salt)));
    Bytes port;
    // Low octet first: port 50000, 0xC350, starts with 50 C3.
    AppendLittle(port, invitation.Port);
    return hap::Value(tlv8::Encode({tlv8::Byte(Status, statusSuccess),
                                    {Parameters, tlv8::Encode({tlv8::Item(portItem, port)})},
                                    {Salt, invitation.Salt}}));
}

Result<Server::Invitation> Server::Prepare(const hap::Session& session, ByteView controllerSalt) {
    const Bytes salt = crypto::SystemRandom().Octets(saltSize);
    const StreamKeys keys = Keys(session.Shared, controllerSalt, salt);
    const MonoTime now = clock.Now().Mono;
    const MutexLock lock(mutex);
    // The first request starts the listener, which then stays for later ones until Close.
    if (!current) TRY(listen());
    pending.remove_if([&](const prepared& one) { return one.expires <= now; });
    // Expired sessions are gone by now, so a live one is dropped only if 16 are still waiting.
    // FindLargestHolder chooses it by controller.
    if (pending.size() == maxPending) {
        pending.erase(FindLargestHolder(pending, std::mem_fn(&prepared::controller)).Oldest);
    }
    pending.push_back({session.Controller, session.Paired(clock), keys, now + setupLifetime});
    return Invitation{salt, current->listener->Local().Port};
}

void Server::Close() {
    MutexLock lock(mutex);
    // The exchange lets one caller alone shut the listener down, and lets a later Prepare start a
    // new one. The rest runs unlocked, as connections that end need the mutex in serve.
    const auto closing = std::exchange(current, nullptr);
    lock.Unlock();
    if (!closing) return;
    closing->life.Cancel(ErrClosed);
    closing->listener->Close();
}

Result<void> Server::listen() {
    // Port 0 lets the system choose a free port, which Prepare reads back from the listener.
    TRY(auto listener,
        options.Listen ? options.Listen() : net::TcpListener::Listen({net::Address::Any6(), 0}));
    const auto on = std::make_shared<listening>(clock, std::move(listener));
    if (!threads.Start("hds accept", [this, on] { accept(*on); })) {
        return Error("hds: couldn't start a thread for the listener");
    }
    // Set only once the thread has started, so after a failure the next request tries again.
    current = on;
    return {};
}

void Server::accept(listening& on) {
    struct newcomer {
        std::string address;
        std::shared_ptr<Scope> waiting;  // for its first frame
    };
    std::list<newcomer> unbound;  // oldest first
    while (auto accepted = on.listener->Accept(on.life)) {
        // A scope ends when bind is done or after 10 s, so those that remain still wait for their
        // hello to be handled.
        std::erase_if(unbound, [](const auto& one) { return one.waiting->Ended(); });
        if (unbound.size() == maxUnbound) {
            const auto leaving = FindLargestHolder(unbound, std::mem_fn(&newcomer::address)).Oldest;
            // This makes the read in bind fail, and the connection's own thread then closes the
            // link.
            leaving->waiting->Cancel();
            unbound.erase(leaving);
        }
        const std::shared_ptr<Stream> link = *std::move(accepted);
        net::LimitSilence(*link, maxSilence);
        const auto waiting = std::make_shared<Scope>(on.life, helloTimeout);
        unbound.push_back({link->PeerHost(), waiting});
        // If no thread can be started, the connection is dropped, and the hub asks again.
        threads.Start("hds", [this, context = Context(on.life), waiting, link] {
            // The connection gets the listener's context for its lifetime, since waiting ends as
            // soon as bind returns.
            const ConnPtr conn = bind(context, *waiting, link);
            // Frees the place among the 16 newcomers before serve, which runs as long as the
            // connection.
            waiting->Cancel();
            waiting->ClearLimit();
            if (conn) serve(conn);
            link->Close();
        });
    }
}

// Reads the hello and answers it. Null when that fails.
ConnPtr Server::bind(const Context& context, const Context& waiting,
                     const std::shared_ptr<Stream>& link) {
    const auto first = readFrame(waiting, *link);
    if (!first || context.Ended()) return nullptr;
    const auto found = claim(*first);
    if (!found) {
        logStranger("hds: {}: a connection no session expects", link->Peer());
        return nullptr;
    }
    const auto hello = decode(found->payload);
    if (!hello || !isHello(*hello)) {
        options.Logf("hds: the first message wasn't hello");
        return nullptr;
    }
    const auto& session = found->session;
    // claim opened the hello as frame 0, so Conn reads on from 1. The answer below is the first
    // frame we send, with number 0.
    auto conn =
        std::make_shared<Conn>(context, session.pairing, link, session.controller, session.keys);
    if (!conn->SendResponse("control", "hello", hello->ID, statusSuccess, {})) return nullptr;
    return conn;
}

// Finds the pending session whose key opens the frame, and removes it from the list.
std::optional<Server::claimed> Server::claim(const frame& first) {
    const MonoTime now = clock.Now().Mono;
    const MutexLock lock(mutex);
    for (auto session = pending.begin(); session != pending.end(); ++session) {
        if (session->expires < now || session->pairing.Ended()) continue;
        // The frame doesn't name its session. A wrong key fails the tag, so trying each pending
        // key finds the right one.
        if (auto payload = first.open(session->keys.Write, 0)) {
            claimed found{std::move(*session), *std::move(payload)};
            // Removed so that no second connection gets these keys: it would count from 0 again
            // and repeat nonces.
            pending.erase(session);
            return found;
        }
    }
    return std::nullopt;
}

void Server::takePlace(const ConnPtr& conn) {
    ConnPtr leaving;
    {
        const MutexLock lock(mutex);
        if (served.size() == maxServed) {
            const auto oldest = FindLargestHolder(served, std::mem_fn(&Conn::Controller)).Oldest;
            leaving = *oldest;
            served.erase(oldest);
        }
        served.push_back(conn);
    }
    // Closed outside the lock. The displaced connection's thread then sees its read fail and
    // finishes in serve.
    if (leaving) leaving->Close();
}

void Server::serve(const ConnPtr& conn) {
    takePlace(conn);
    auto message = conn->read();
    for (; message; message = conn->read()) {
        // Conn sends no requests, so a response answers nothing. Handle runs on this thread, and
        // the next message is read only after it returns.
        if (message->Type != MessageType::Response && options.Handle)
            options.Handle(conn, *message);
    }
    const Error& why = message.error();
    if (!Is(why, ErrEnd) && !Is(why, ErrClosed)) options.Logf("hds: {}", why);
    if (options.Closed) options.Closed(conn);
    conn->Close();
    const MutexLock lock(mutex);
    // Does nothing if takePlace has already removed the connection to make room.
    served.remove(conn);
}

}  // namespace tarnwel::hds
