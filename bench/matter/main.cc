#include <algorithm>
#include <cstdio>
#include <ctime>
#include <memory>

#include "base/text.h"
#include "bench/measure.h"
#include "matter/message/cipher.h"
#include "matter/sigma/sigma.h"
#include "platform/process/child.h"
#include "tests/kit/fabric/administrator.h"

// The cost of Matter's cryptography, compared with `openssl speed` for the same basic operations.
// All costs are microseconds of processor time.
//
//     cmake --build build/release --target matter-bench && build/release/matter-bench
namespace tarnwel {
namespace {

constexpr int rounds = 3;  // the fastest counts, since other programs use the machine too
constexpr size_t payloadLength = 200;

void print(std::string_view what, double cost, double bare) {
    const auto line =
        Format("{:<40} {:7.2f} us, {:.2f} times the bare {:.2f} us", what, cost, cost / bare, bare);
    std::puts(line.c_str());
}

// One number from the result of `openssl speed`, whose line reads "+F4:3:256:49840.6:18528.9".
Result<double> speedOf(std::string_view options, size_t column) {
    SystemClock clock;
    std::vector<std::string> arguments{"speed", "-mr", "-seconds", "1"};
    for (const auto option : Words(options)) arguments.emplace_back(option);
    double best = 0;
    for (int round = 0; round < rounds; round++) {
        TRY(const auto run, process::Run(Context::Root(clock), "openssl", arguments));
        const auto columns = Split(Split(Trim(run.Output), '\n').back(), ':');
        const auto speed = column < columns.size() ? ParseReal(columns[column]) : std::nullopt;
        if (!speed) return Error("openssl speed says " + Quote(run.Output));
        best = std::max(best, *speed);
    }
    return best;
}

// Opening a message is the same work as sealing it. The command's own figure for opening is higher,
// and would make ours look better.
Result<void> messages() {
    TRY(const double octets, speedOf(Format("-evp aes-128-ccm -bytes {}", payloadLength), 3));
    const double bare = 1e6 * payloadLength / octets;

    message::Cipher cipher(message::Key{});
    const message::Header header{.SessionID = 1, .MessageCounter = 1};
    const message::ProtocolHeader protocol{.ExchangeID = 1};
    const Bytes payload(payloadLength);
    TRY(const Bytes sealed, cipher.Seal(header, 0, protocol, payload));
    TRY(cipher.Open(sealed, 0));
    print("seal 200 octets",
          bench::CostOf(200000, [&] { (void)cipher.Seal(header, 0, protocol, payload); }), bare);
    print("open 200 octets", bench::CostOf(200000, [&] { (void)cipher.Open(sealed, 0); }), bare);
    return {};
}

std::shared_ptr<const sigma::Fabric> join(const kit::Administrator& administrator, uint64_t node) {
    const auto key = crypto::P256Key::Generate();
    return std::make_shared<const sigma::Fabric>(
        *sigma::NewFabric(administrator.Root(), administrator.Intermediate(),
                          administrator.Admit(node, key.Public()), key, Bytes(16)));
}

// The responder's share of a whole handshake, in ticks of the processor's clock.
Result<std::clock_t> respond(const sigma::Initiator::Config& controller,
                             const sigma::Responder::Config& device) {
    sigma::Initiator initiator(controller, crypto::SystemRandom());
    sigma::Responder responder(device, crypto::SystemRandom());
    TRY(pase::Reply message, initiator.Start());
    std::clock_t used = 0;
    while (responder.Session() == nullptr) {
        const std::clock_t start = std::clock();
        const auto answer = responder.Handle(message.Opcode, message.Payload);
        used += std::clock() - start;
        if (answer.Failure) return *answer.Failure;
        message = initiator.Handle(answer.Reply.Opcode, answer.Reply.Payload).Reply;
    }
    return used;
}

Result<double> responderCost(bool withIntermediate) {
    const kit::Administrator administrator(1, withIntermediate);
    const sigma::Initiator::Config controller{
        .Fabric = join(administrator, 2), .PeerNodeID = 1, .SessionID = 1};
    const sigma::Responder::Config device{.Fabrics = {join(administrator, 1)}, .SessionID = 2};
    constexpr int times = 1000;
    double min = 1e12;
    for (int round = 0; round < rounds; round++) {
        double all = 0;
        for (int i = 0; i < times; i++) {
            TRY(const auto used, respond(controller, device));
            all += static_cast<double>(used);
        }
        min = std::min(min, all / times);
    }
    return min * 1e6 / CLOCKS_PER_SEC;
}

// A responder makes a key, which costs as much as a signature, derives a secret, and signs. It
// verifies the peer's signature and that of each certificate in its chain, including the root's.
Result<void> handshakes() {
    TRY(const double signatures, speedOf("ecdsap256", 3));
    TRY(const double verifications, speedOf("ecdsap256", 4));
    TRY(const double agreements, speedOf("ecdhp256", 3));
    const auto bare = [&](int certificates) {
        return 1e6 * (2 / signatures + 1 / agreements + (1 + certificates) / verifications);
    };
    TRY(const double direct, responderCost(false));
    print("CASE as responder", direct, bare(2));
    TRY(const double indirect, responderCost(true));
    print("CASE as responder, with an intermediate", indirect, bare(3));
    return {};
}

Result<void> all() {
    TRY(messages());
    return handshakes();
}

}  // namespace
}  // namespace tarnwel

int main() {
    const auto done = tarnwel::all();
    if (!done) std::fprintf(stderr, "%s\n", done.error().Text().c_str());
    return done ? 0 : 1;
}
