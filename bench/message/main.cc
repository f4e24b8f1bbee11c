#include <chrono>
#include <cstdio>

#include "matter/message/cipher.h"

using namespace tarnwel;  // NOLINT

namespace {

constexpr int rounds = 500'000;

template <class Work>
void measure(const char* what, const Work& work) {
    const auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < rounds; i++) work();
    const std::chrono::duration<double, std::nano> took = std::chrono::steady_clock::now() - start;
    std::printf("%s: %.0f ns\n", what, took.count() / rounds);
}

}  // namespace

// What it costs to protect a Matter message of 200 octets. To compare with the bare cipher:
//
//     openssl speed -seconds 1 -bytes 200 -aead -evp aes-128-ccm
int main() {
    message::Cipher cipher(message::Key{1, 2, 3});
    const message::Header header{.SessionID = 0x1234, .MessageCounter = 1};
    const message::ProtocolHeader protocol{.Opcode = 5, .ExchangeID = 7, .ProtocolID = 1};
    const Bytes payload(200);
    const auto sealed = cipher.Seal(header, 1, protocol, payload);
    measure("seal", [&] { (void)cipher.Seal(header, 1, protocol, payload); });
    measure("open", [&] { (void)cipher.Open(*sealed, 1); });
}
