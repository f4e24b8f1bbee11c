/*
 * Runs a HomeKit bridge and its controllers in one process and prints what the bridge's side
 * costs. After pair-setup's arithmetic, which needs no server, one Home serves the measurements of
 * idle connections, of the accessory list and of SetValue in turn. Since both ends share the
 * process, costOfServing subtracts the controllers' threads from the time of the whole process.
 * Plain encrypted sending goes through the same function, so its figure can be divided into the
 * bridge's.
 */
#include <atomic>
#include <cstdio>
#include <ctime>
#include <deque>
#include <memory>

#include "base/text.h"
#include "base/thread.h"
#include "base/threads.h"
#include "bench/measure.h"
#include "homekit/hap/makers.h"
#include "homekit/hap/server.h"
#include "homekit/secure/secure.h"
#include "homekit/srp/srp.h"
#include "platform/crypto/bignum.h"
#include "platform/net/tcp.h"
#include "platform/process/child.h"
#include "tests/homekit/controller.h"
#include "tests/homekit/srp_client.h"
#include "tests/kit/folder.h"

// The processor time of a HomeKit bridge with 150 accessories and many controllers. Everything
// stays on loopback.
namespace tarnwel {
namespace {

using homekit::Controller;

// Also the number of connections in costOfSending, so that both figures stand for the same load.
constexpr int controllers = 10;
constexpr const char* code = "031-45-154";

// A bridge with the maximum number of accessories, on loopback.
class Home {
public:
    Home() {
        server->Code = code;
        server->Name = "Bench";
        std::vector<hap::AccessoryPtr> all;
        for (uint64_t aid = 1; aid <= 150; aid++) {
            const auto lamp = std::make_shared<hap::Accessory>();
            const auto service = std::make_shared<hap::Service>();
            service->Type = hap::service::Lightbulb;
            service->Chars = {hap::On(), hap::Brightness(), hap::Hue(), hap::Saturation()};
            lamp->AID = aid;
            lamp->Services = {hap::NewInfo({Format("Lamp {}", aid), "", "", "", "", {}}), service};
            lamp->Number();
            all.push_back(lamp);
        }
        // The brightness of lamp 1: service 0 is the information, service 1 the bulb, and Chars[1]
        // comes after On. silentReader subscribes with the numbers aid 1 and iid 10, so a new
        // order of services or characteristics must be matched there.
        level = all[0]->Services[1]->Chars[1];
        auto listener = net::TcpListener::Listen({net::Address::Loopback4(), 0});
        if (!server->SetAccessories(all) || !listener) std::abort();
        // Port 0 let the system choose, so the real port is known only now. It must be read before
        // the listener is moved away.
        at = (*listener)->Local();
        listening = std::move(*listener);
        serving =
            Thread("serve", [this] { static_cast<void>(server->Serve(std::move(listening))); });
    }
    // Serve runs on a thread that uses the members, so the server is closed before any of them is
    // destroyed.
    ~Home() { server->Close(); }

    // Connects a controller and authenticates it.
    void Join(Controller& phone) {
        // The pairing goes straight into the store, so joining costs no pair-setup.
        if (!store->Pairing(phone.ID) && !store->AddPairing({phone.ID, phone.PublicKey(), true}))
            std::abort();
        phone.Connect(std::move(*net::ConnectTcp(phone.Life(), at)));
        if (phone.PairVerify() != "ok") std::abort();
    }

    hap::CharacteristicPtr level;

private:
    // The order of these members matters: store is built from folder and clock, and server from
    // store. Destruction runs the other way, so the thread goes first and the folder outlives the
    // store.
    SystemClock clock;
    const kit::TemporaryFolder folder;
    const std::shared_ptr<hap::Store> store = *hap::OpenFileStore(folder / "hap.json", clock);
    const std::unique_ptr<hap::Server> server = std::make_unique<hap::Server>(store, clock);
    net::Endpoint at;
    std::unique_ptr<net::TcpListener> listening;
    Thread serving;
};

// A deque builds each controller in place and doesn't move it when more are added.
std::deque<Controller> phones(int count) {
    std::deque<Controller> all;
    for (int i = 0; i < count; i++) all.emplace_back("phone");
    return all;
}

// For example, 2 s and 500,000 ns give 2,000,500.
double microseconds(clockid_t of) {
    timespec now{};
    clock_gettime(of, &now);
    return static_cast<double>(now.tv_sec) * 1e6 + static_cast<double>(now.tv_nsec) / 1e3;
}

// The lowest processor time of the accessory's side when every controller calls `ask` once,
// averaged over 20 calls.
double costOfServing(const std::function<void(int controller)>& ask) {
    constexpr int times = 20;
    double min = 1e12;
    for (int round = 0; round < 10; round++) {
        std::atomic<double> theirs = 0;
        const double start = microseconds(CLOCK_PROCESS_CPUTIME_ID);
        Threads all;
        for (int i = 0; i < controllers; i++) {
            all.Start("phone", [&, i] {
                for (int time = 0; time < times; time++) ask(i);
                // A thread's clock starts at zero with the thread, so its last reading is all that
                // this controller has used.
                theirs += microseconds(CLOCK_THREAD_CPUTIME_ID);
            });
        }
        all.Join();
        // If the process used 500,000 us and the controllers' threads 300,000 of them, the other
        // side took 200,000, or 10,000 for each time that all ten asked. The threads must have
        // been joined, since they add their time at their end.
        min = std::min(min, (microseconds(CLOCK_PROCESS_CPUTIME_ID) - start - theirs) / times);
    }
    return min;
}

// The time of `openssl speed` for these octets: one long text, without a nonce and tag for each
// frame.
double costOfCipher(size_t octets) {
    SystemClock clock;
    const auto run = process::Run(Context::Root(clock), "sh",
                                  {"-c",
                                   "openssl speed -mr -seconds 1 -bytes 1024 -evp "
                                   "chacha20-poly1305 2>&1 | sed -n 's/^+F:.*://p'"});
    if (!run) std::abort();
    // sed has removed everything up to the last colon, which leaves octets per second. At
    // 2,000,000,000 of them, 1,000,000 octets take 500 us.
    return static_cast<double>(octets) / ParseReal(Trim(run->Output)).value() * 1e6;
}

// The time for only sending octets that are ready: a session's frames over TCP.
double costOfSending(size_t octets) {
    SystemClock clock;
    const Context life = Context::Root(clock);
    const auto listener = *net::TcpListener::Listen({net::Address::Loopback4(), 0});
    const Bytes text(octets);
    // Declared before askers and so destroyed after them: while a connection is open, its sender
    // waits in Read and doesn't end.
    Threads senders;
    std::deque<secure::Conn> askers;  // closing them ends the senders
    for (int i = 0; i < controllers; i++) {
        // Connecting succeeds before Accept is called, because the system queues the connection.
        // With one opened at a time, Accept returns the other end of this one.
        askers.emplace_back(*net::ConnectTcp(life, listener->Local()), secure::SessionKey(),
                            secure::SessionKey());
        senders.Start("send", [&, link = std::shared_ptr(*listener->Accept(life))] {
            secure::Conn session(link, {}, {});
            uint8_t asked = 0;
            // One octet asks for the whole text. The first failed read or write ends the thread.
            while (session.Read(life, {&asked, 1}) && session.Write(life, text)) {
            }
        });
    }
    return costOfServing([&](int i) {
        Bytes answer(octets);
        if (!askers[i].Write(life, AsBytes("?")) || !ReadFull(life, askers[i], answer))
            std::abort();
    });
}

void accessories(Home& home) {
    auto all = phones(controllers);
    for (auto& phone : all) home.Join(phone);
    const size_t octets = all[0].Ask("GET", "/accessories").size();
    const double own = costOfServing([&](int i) {
        if (all[i].Ask("GET", "/accessories").size() != octets) std::abort();
    });
    std::printf("150 accessories (%zu octets) for %d controllers: %.0f us\n", octets, controllers,
                own);
    // The cost covers one answer to each controller, so the cipher gets the octets of all ten.
    // costOfSending wants the size of one answer, since it has ten connections of its own.
    std::printf("    %.1f times `openssl speed` of ChaCha20-Poly1305\n",
                own / costOfCipher(octets * controllers));
    std::printf("    %.1f times sending as many octets in encrypted frames\n",
                own / costOfSending(octets));
}

// The accessory's side of pair-setup, compared with its four modular powers.
void pairSetup() {
    const Bytes salt(16, 1), a(32, 2), b(32, 3);
    const Bytes client = homekit::SrpClient::PublicKey(a);
    const double whole = bench::CostOf(10, [&] {
        auto server =
            *srp::Server::New("Pair-Setup", salt, srp::Verifier(salt, "Pair-Setup", code), b);
        static_cast<void>(server.SetClientKey(client));
    });
    const auto& n = homekit::SrpClient::Prime();
    // Only the length of the exponents matters here, not their values: two powers have 64 octets,
    // like the hash in this SRP, and two have 32.
    const Bytes sum(64, 9);
    const double bare = bench::CostOf(10, [&] {
        static_cast<void>(crypto::ModPower(Bytes{5}, sum, n));
        static_cast<void>(crypto::ModPower(Bytes{5}, b, n));
        static_cast<void>(crypto::ModPower(client, sum, n));
        static_cast<void>(crypto::ModPower(client, b, n));
    });
    std::printf("pair-setup's arithmetic: %.0f us, %.2f times its four powers\n", whole,
                whole / bare);
}

// The time that SetValue takes on a driver's own thread.
void silentReader(Home& home) {
    constexpr int times = 1'000'000;  // many more than fit into queue and sockets
    const auto cost = [&] {
        const double start = microseconds(CLOCK_THREAD_CPUTIME_ID);
        // Neighbouring values differ, so each call is a real change.
        for (int i = 0; i < times; i++) home.level->SetValue(i % 100);
        return (microseconds(CLOCK_THREAD_CPUTIME_ID) - start) / times;
    };
    const double alone = cost();
    Controller phone("phone");
    home.Join(phone);
    phone.Ask("PUT", "/characteristics", R"({"characteristics":[{"aid":1,"iid":10,"ev":true}]})");
    double heard = 0;
    // Waiting for the event after each change keeps the queue from filling. The wait is outside
    // the timed part.
    for (int i = 0; i < 1000; i++) {
        const double start = microseconds(CLOCK_THREAD_CPUTIME_ID);
        home.level->SetValue(i % 100);
        heard += (microseconds(CLOCK_THREAD_CPUTIME_ID) - start) / 1000;
        phone.Event();
    }
    // Nobody reads events from here on. This run fills the queue and the sockets, and its result
    // is dropped; the one printed below starts with them full.
    cost();
    std::printf(
        "SetValue: %.2f us without a listener, %.2f us with one that reads, %.2f us with one that "
        "has stopped\n",
        alone, heard, cost());
}

// Includes the controllers' ends of the connections. Each has read all accessories. Measure this
// first: later it could reuse freed memory.
void idleConnections(Home& home) {
    auto all = phones(100);
    const auto comeHome = [&](Controller& phone) {
        home.Join(phone);
        phone.Ask("GET", "/accessories");
    };
    Controller first("phone");  // takes the memory that is needed only once
    comeHome(first);
    // The hundred controllers exist already, so only what connecting and reading add is counted.
    const size_t before = bench::OwnMemory();
    for (auto& phone : all) comeHome(phone);
    std::printf("an idle connection: %zu KB\n", (bench::OwnMemory() - before) / all.size() / 1024);
}

}  // namespace
}  // namespace tarnwel

int main() {
    // Set before the first thread starts: 262,144 octets for each stack.
    tarnwel::SetThreadStacks(256 << 10);
    tarnwel::pairSetup();
    tarnwel::Home home;
    tarnwel::idleConnections(home);
    tarnwel::accessories(home);
    tarnwel::silentReader(home);
}
