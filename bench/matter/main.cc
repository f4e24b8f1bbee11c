#include <cstdio>
#include <memory>

#include "base/text.h"
#include "bench/measure.h"
#include "matter/message/cipher.h"
#include "matter/sigma/sigma.h"
#include "tests/kit/fabric/administrator.h"

// What Matter's cryptography costs, beside the bare operations that it consists of.
namespace tarnwel {
namespace {

void print(const char* what, double cost, double bare) {
    std::printf("%-24s %8.2f us, %.2f times the bare operations\n", what, cost, cost / bare);
}

void messages() {
    const Bytes payload(200);
    const message::Key key{};
    message::Cipher cipher(key);
    const message::Header header{.SessionID = 1, .MessageCounter = 1};
    const message::ProtocolHeader protocol{.ExchangeID = 1};
    const Bytes sealed = *cipher.Seal(header, 0, protocol, payload);

    auto bare = *crypto::CcmKey::New(key, 13, 16);
    const Bytes nonce(13), bareSealed = *bare.Seal(nonce, payload, {});
    print(
        "seal 200 octets",
        bench::CostOf(20000, [&] { static_cast<void>(cipher.Seal(header, 0, protocol, payload)); }),
        bench::CostOf(20000, [&] { static_cast<void>(bare.Seal(nonce, payload, {})); }));
    print("open 200 octets",
          bench::CostOf(20000, [&] { static_cast<void>(cipher.Open(sealed, 0)); }),
          bench::CostOf(20000, [&] { static_cast<void>(bare.Open(nonce, bareSealed, {})); }));
}

std::shared_ptr<const sigma::Fabric> join(const kit::Administrator& administrator, uint64_t node) {
    const auto key = crypto::P256Key::Generate();
    return std::make_shared<const sigma::Fabric>(
        *sigma::NewFabric(administrator.Root(), administrator.Intermediate(),
                          administrator.Admit(node, key.Public()), key, Bytes(16)));
}

// Both sides of it: each makes a key, agrees, signs, and verifies the peer's signature and chain.
void handshake() {
    const kit::Administrator administrator(1);
    const auto device = join(administrator, 1), controller = join(administrator, 2);
    auto& random = crypto::SystemRandom();
    const double whole = bench::CostOf(50, [&] {
        sigma::Initiator initiator({.Fabric = controller, .PeerNodeID = 1, .SessionID = 1}, random);
        sigma::Responder responder({.Fabrics = {device}, .SessionID = 2}, random);
        pase::Reply message = *initiator.Start();
        while (!initiator.Session()) {
            message = responder.Handle(message.Opcode, message.Payload).Reply;
            message = initiator.Handle(message.Opcode, message.Payload).Reply;
        }
    });

    const auto key = crypto::P256Key::Generate();
    const auto signature = key.Sign({});
    const double make = bench::CostOf(50, [] { crypto::P256Key::Generate(); });
    const double agree =
        bench::CostOf(50, [&] { static_cast<void>(key.SharedSecret(key.Public())); });
    const double sign = bench::CostOf(50, [&] { key.Sign({}); });
    const double verify =
        bench::CostOf(50, [&] { crypto::VerifyP256(key.Public(), {}, signature); });
    print("CASE, each side", whole / 2, make + agree + sign + 3 * verify);
}

}  // namespace
}  // namespace tarnwel

int main() {
    tarnwel::messages();
    tarnwel::handshake();
}
