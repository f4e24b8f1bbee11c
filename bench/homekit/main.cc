#include <atomic>
#include <cstdio>
#include <ctime>
#include <memory>

#include "base/text.h"
#include "base/thread.h"
#include "base/threads.h"
#include "bench/measure.h"
#include "homekit/hap/makers.h"
#include "homekit/hap/server.h"
#include "homekit/srp/srp.h"
#include "platform/crypto/bignum.h"
#include "platform/crypto/cipher.h"
#include "platform/net/tcp.h"
#include "tests/homekit/controller.h"
#include "tests/homekit/srp_client.h"
#include "tests/kit/folder.h"

// What a HomeKit bridge costs with its 150 accessories and many controllers.
namespace tarnwel {
namespace {

using homekit::Controller;

constexpr int controllers = 10;
constexpr const char* code = "031-45-154";

// A bridge with as many accessories as one can have, on loopback.
class Home {
public:
    Home() {
        server->Code = code;
        server->Name = "Bench";
        std::vector<hap::AccessoryPtr> all;
        for (uint64_t aid = 1; aid <= 150; aid++) {
            const auto lamp = std::make_shared<hap::Accessory>();
            const auto service = std::make_shared<hap::Service>();
            service->Type = "43";
            service->Chars = {hap::On(), hap::Brightness(), hap::Hue(), hap::Saturation()};
            lamp->AID = aid;
            lamp->Services = {hap::NewInfo({Format("Lamp {}", aid), "", "", "", "", {}}), service};
            lamp->Number();
            all.push_back(lamp);
        }
        level = all[0]->Services[1]->Chars[1];
        auto listener = net::TcpListener::Listen({net::Address::Loopback4(), 0});
        if (!server->SetAccessories(all) || !listener) std::abort();
        at = (*listener)->Local();
        serving = Thread("serve", [this, listener = std::shared_ptr(std::move(*listener))] {
            for (;;) {
                auto link = listener->Accept(life);
                if (!link) return;
                server->ServeConn(std::move(*link));
            }
        });
    }
    ~Home() { life.Cancel(); }

    void Dial(Controller& phone) { phone.Connect(std::move(*net::ConnectTcp(life, at))); }

    // A controller that is paired and has shown who it is.
    std::unique_ptr<Controller> Join(int number) {
        auto phone = std::make_unique<Controller>(Format("phone {}", number));
        static_cast<void>(store->AddPairing({phone->ID, phone->PublicKey(), true}));
        Dial(*phone);
        if (phone->PairVerify() != "ok") std::abort();
        return phone;
    }

    hap::CharacteristicPtr level;

private:
    SystemClock clock;
    Scope life{Context::Root(clock)};
    const kit::TemporaryFolder folder;
    const std::shared_ptr<hap::Store> store = *hap::OpenFileStore(folder / "hap.json", clock);
    const std::unique_ptr<hap::Server> server = std::make_unique<hap::Server>(store, clock);
    net::Endpoint at;
    Thread serving;
};

double threadMicroseconds() {
    timespec now{};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
    return static_cast<double>(now.tv_sec) * 1e6 + static_cast<double>(now.tv_nsec) / 1e3;
}

// Everything for ten controllers at once, without their own side, beside sealing the same octets.
void accessories(Home& home) {
    std::vector<std::unique_ptr<Controller>> phones;
    for (int i = 0; i < controllers; i++) phones.push_back(home.Join(i));
    size_t octets = 0;
    std::atomic<int64_t> theirs = 0;
    int rounds = 0;
    const double whole = bench::CostOf(5, [&] {
        rounds++;
        Threads all;
        for (const auto& phone : phones) {
            all.Start("phone", [&] {
                octets = phone->Ask("GET", "/accessories").size();
                theirs += static_cast<int64_t>(threadMicroseconds());
            });
        }
    });
    const double own = whole - static_cast<double>(theirs) / rounds;
    const Bytes key(32), nonce(12), frame(1024);
    const double bare =
        bench::CostOf(1000, [&] { static_cast<void>(crypto::SealChaCha(key, nonce, frame, {})); });
    const double same = bare * controllers * static_cast<double>(octets) / 1024;
    std::printf("150 accessories (%zu octets) for %d controllers: %.0f us, %.1f times ChaCha20\n",
                octets, controllers, own, own / same);
}

// The accessory's side of pair-setup, beside the four powers that it consists of.
void pairSetup() {
    const Bytes salt(16, 1), a(32, 2), b(32, 3);
    const Bytes client = homekit::SrpClient::PublicKey(a);
    const double whole = bench::CostOf(10, [&] {
        auto server =
            *srp::Server::New("Pair-Setup", salt, srp::Verifier(salt, "Pair-Setup", code), b);
        static_cast<void>(server.SetClientKey(client));
    });
    const auto& n = homekit::SrpClient::Prime();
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

// A driver's SetValue while one controller has stopped reading.
void silentReader(Home& home) {
    int value = 0;
    const auto set = [&] { home.level->SetValue(++value % 100); };
    const double alone = bench::CostOf(2000, set);
    const auto phone = home.Join(0);
    phone->Ask("PUT", "/characteristics", R"({"characteristics":[{"aid":1,"iid":10,"ev":true}]})");
    for (int i = 0; i < 200'000; i++) set();  // until nothing more fits anywhere
    std::printf("SetValue: %.2f us without a listener, %.2f us with one that stopped reading\n",
                alone, bench::CostOf(2000, set));
}

void idleConnections(Home& home) {
    constexpr int count = 100;
    std::vector<std::unique_ptr<Controller>> phones;
    for (int i = 0; i < count; i++) phones.push_back(home.Join(0));
    for (const auto& phone : phones) phone->Disconnect();
    const size_t before = bench::OwnMemory();
    for (const auto& phone : phones) {
        home.Dial(*phone);
        phone->PairVerify();
    }
    std::printf("an idle connection: %zu KB\n", (bench::OwnMemory() - before) / count / 1024);
}

}  // namespace
}  // namespace tarnwel

int main() {
    tarnwel::SetThreadStacks(256 << 10);
    tarnwel::pairSetup();
    tarnwel::Home home;
    tarnwel::idleConnections(home);
    tarnwel::accessories(home);
    tarnwel::silentReader(home);
}
