#include "platform/mdns/responder.h"

#include <algorithm>
#include <atomic>
#include <functional>
#include <map>
#include <set>
#include <utility>

#include "base/current.h"
#include "base/log.h"
#include "base/mutex.h"
#include "base/text.h"
#include "base/thread.h"
#include "platform/mdns/group.h"
#include "platform/mdns/zone.h"

namespace tarnwel::mdns {

namespace {

constexpr ErrorKind errDeaf{"mdns: could not listen on IPv4 or IPv6"};
// As often as RFC 6762 allows (8.3), each time after twice the pause. So a phone that hears nothing
// for a while, or a link that has just come up, misses only some of them.
constexpr int maxAnnouncements = 8;
constexpr auto firstPause = std::chrono::seconds(1);
constexpr auto openAgainAfter = std::chrono::seconds(30);

// A socket that receives messages to everybody as well as those to this host.
Result<std::unique_ptr<net::UdpSocket>> listenOn(Family family, uint32_t interfaceIndex) {
    TRY(auto socket, openFor(family, interfaceIndex, Port));
    TRY(socket->Join(groupOn(family, interfaceIndex).Host, interfaceIndex));
    return socket;
}

// One family's socket on the interface, and the thread that answers there.
struct served {
    served(std::unique_ptr<net::UdpSocket> socket, const net::Endpoint& group, uint32_t interface)
        : socket(std::move(socket)), group(group), interface(interface) {}
    ~served() { socket->Close(); }

    void announce(const std::vector<Bytes>& packets) {
        const MutexLock lock(order);
        // A packet that can't be sent now isn't repeated: others can still ask.
        for (const auto& packet : packets) (void)socket->Send(packet, group);
    }
    Result<void> answer(const Current<zone>& known, ByteView query, const net::Datagram& asked) {
        const MutexLock lock(order);
        const auto reply = known.Get()->answer(query, asked.From);
        const auto& to = reply.unicast ? asked.From : group;
        Result<void> done;
        for (const auto& packet : reply.packets) {
            const auto sent = socket->Send(packet, to, reply.unicast ? asked.To : net::Address());
            if (!sent) done = Wrap("reply to " + to.Text(), sent.error());
        }
        return done;
    }

    // Ensures that no answer made before a goodbye is sent after it. Such an answer would bring the
    // service back.
    Mutex order;
    const std::unique_ptr<net::UdpSocket> socket;
    const net::Endpoint group;
    const uint32_t interface;  // its index, which changes when the interface comes back
    std::atomic<bool> failed = false;
    Thread reader;
};

}  // namespace

// One mutex guards all changes and is held while they are sent, so that the network hears of them
// in order; sending never waits. Readers don't take it: they use the latest zone.
struct Responder::parts {
    parts(Clock& clock, ResponderConfig given);
    ~parts() { close(); }

    Result<void> change(const std::function<void(advertised&)>& edit) REQUIRES(mutex);
    void announce() REQUIRES(mutex);
    void announceOnce() REQUIRES(mutex);
    void follow();
    void followInterface(std::vector<std::string>& complaints) REQUIRES(mutex);
    Result<void> open(Family family, uint32_t interfaceIndex) REQUIRES(mutex);
    bool isFromOurNetwork(const net::Datagram& datagram, const served& on) const;
    void answer(served& on);
    void close();

    const ResponderConfig config;
    const Context forever;
    Current<zone> known;
    Current<std::vector<net::Prefix>> networks;  // the interface's prefixes

    Mutex mutex;
    bool closed GUARDED_BY(mutex) = false;
    bool linked GUARDED_BY(mutex) = false;  // the interface
    int announcements GUARDED_BY(mutex) = 0;
    advertised what GUARDED_BY(mutex);
    std::map<Family, std::unique_ptr<served>> sockets GUARDED_BY(mutex);
    std::set<std::string> complained GUARDED_BY(mutex);  // errors already logged

    // Last, so that their callbacks end before the other members are destroyed.
    Timer announceAgain;
    Timer followAgain;
    std::unique_ptr<net::InterfaceWatch> watch;
};

Responder::parts::parts(Clock& clock, ResponderConfig given)
    : config(std::move(given)),
      forever(Context::Root(clock)),
      announceAgain(clock,
                    [this] {
                        const MutexLock lock(mutex);
                        announceOnce();
                    }),
      followAgain(clock, [this] { follow(); }) {}

Result<void> Responder::parts::change(const std::function<void(advertised&)>& edit) {
    advertised changed = what;
    edit(changed);
    TRY(auto next, zone::make(changed));
    what = std::move(changed);
    const auto goodbyes = known.Get()->goodbyes(next);
    known.Set(std::move(next));
    for (const auto& [family, one] : sockets) one->announce(goodbyes);
    announce();
    return {};
}

void Responder::parts::announce() {
    announcements = 0;
    announceOnce();
}

void Responder::parts::announceOnce() {
    if (sockets.empty()) return;
    const auto packets = known.Get()->announcement(false);
    for (const auto& [family, one] : sockets) one->announce(packets);
    if (++announcements < maxAnnouncements) {
        announceAgain.Set(firstPause * (1 << (announcements - 1)));
    }
}

// Updates sockets and address records after a change of the interface.
void Responder::parts::follow() {
    std::vector<std::string> complaints;
    {
        const MutexLock lock(mutex);
        if (!closed) followInterface(complaints);
    }
    for (const auto& line : complaints) config.Logf(line);
}

void Responder::parts::followInterface(std::vector<std::string>& complaints) {
    const auto complain = [&](const std::string& why) REQUIRES(mutex) {
        const auto line = "mdns: " + why;
        if (complained.insert(line).second) complaints.push_back(line);
        followAgain.Set(openAgainAfter);
    };
    const auto all = net::Interfaces();
    if (!all) return complain(all.error().Text());  // out of resources: change nothing
    const auto found = std::ranges::find(*all, config.Interface, &net::Interface::Name);
    const auto now = found == all->end() ? net::Interface() : *found;
    std::erase_if(sockets, [&](const auto& one) {
        return one.second->failed || one.second->interface != now.Index;
    });
    networks.Set(now.Addresses);
    if (auto addresses = InterfaceAddrs(now); addresses != what.addresses) {
        // Can't fail: everything else was advertised before.
        (void)change([&](advertised& changed) { changed.addresses = std::move(addresses); });
    }
    if (found == all->end()) return complain("no network interface " + config.Interface);
    bool isNew = now.Linked && !linked;
    linked = now.Linked;
    for (const auto family : {Family::IPv4, Family::IPv6}) {
        if (sockets.contains(family)) continue;
        const auto done = open(family, now.Index);
        isNew |= done.has_value();
        if (!done) complain(done.error().Text());
    }
    if (isNew) announce();
    if (sockets.size() == 2) complained.clear();
}

Result<void> Responder::parts::open(Family family, uint32_t interfaceIndex) {
    const auto group = groupOn(family, interfaceIndex);
    TRY(auto socket, listenOn(family, interfaceIndex));
    auto one = std::make_unique<served>(std::move(socket), group, interfaceIndex);
    one->reader = Thread("mdns", [this, on = one.get()] { answer(*on); });
    sockets[family] = std::move(one);
    return {};
}

// A question sent to this host alone may come from anywhere. One sent to the IPv6 group arrives
// from every interface on which any program has joined that group.
bool Responder::parts::isFromOurNetwork(const net::Datagram& datagram, const served& on) const {
    if (datagram.To.IsMulticast()) return datagram.Interface == on.interface;
    return std::ranges::any_of(*networks.Get(), [&](const net::Prefix& network) {
        return network.Contains(datagram.From.Host);
    });
}

void Responder::parts::answer(served& on) {
    Bytes buffer(maxMessageSize);
    for (;;) {
        const auto datagram = on.socket->Receive(forever, buffer);
        if (!datagram) {
            if (Is(datagram.error(), ErrClosed)) return;
            config.Logf("mdns: {}", datagram.error());
            on.failed = true;
            followAgain.Set(openAgainAfter);
            return;
        }
        if (!isFromOurNetwork(*datagram, on)) continue;
        const auto query = ByteView(buffer).first(datagram->Length);
        const auto sent = on.answer(known, query, *datagram);
        if (!sent && config.Trace) config.Trace(Format("mdns: {}", sent.error()));
    }
}

void Responder::parts::close() {
    const MutexLock lock(mutex);
    if (std::exchange(closed, true)) return;
    const auto goodbyes = known.Get()->announcement(true);
    known.Set({});
    for (const auto& [family, one] : sockets) one->announce(goodbyes);
    sockets.clear();
}

Responder::Responder(std::unique_ptr<parts> inside) : inside(std::move(inside)) {}
Responder::~Responder() = default;

Result<std::unique_ptr<Responder>> Responder::New(Clock& clock, ResponderConfig config) {
    if (!config.Logf) config.Logf = [](const std::string&) {};
    if (config.Trace) config.Trace = LimitLog(clock, std::move(config.Trace));
    auto inside = std::make_unique<parts>(clock, std::move(config));
    {
        const MutexLock lock(inside->mutex);
        TRY(inside->change([&](advertised& first) { first.host = inside->config.Host; }));
    }
    return std::unique_ptr<Responder>(new Responder(std::move(inside)));
}

Result<void> Responder::Set(const std::string& owner, std::vector<Service> services) {
    const MutexLock lock(inside->mutex);
    return inside->change(
        [&](advertised& changed) { changed.services[owner] = std::move(services); });
}

Result<void> Responder::Start() {
    TRY(inside->watch, net::InterfaceWatch::Start(inside->forever, [this] { inside->follow(); }));
    inside->follow();
    const MutexLock lock(inside->mutex);
    if (inside->sockets.empty()) return errDeaf;
    return {};
}

Result<void> Responder::CheckPort(uint32_t interfaceIndex) {
    const bool hears =
        listenOn(Family::IPv4, interfaceIndex) || listenOn(Family::IPv6, interfaceIndex);
    return hears ? Result<void>() : errDeaf;
}

void Responder::Close() { inside->close(); }

std::vector<net::Address> Responder::Addresses() const {
    const MutexLock lock(inside->mutex);
    return inside->what.addresses;
}

}  // namespace tarnwel::mdns
