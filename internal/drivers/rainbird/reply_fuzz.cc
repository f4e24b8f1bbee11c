/*
 * Feeds arbitrary octets to the code that reads a controller's replies, first directly and then
 * through a Client on a fake link. Results are dropped: only a crash or a sanitizer's report
 * counts.
 */
#include "internal/drivers/rainbird/tunnel.h"
#include "tests/kit/clock.h"

using namespace tarnwel;
using namespace tarnwel::rainbird;

namespace {

// Answers every command with the same octets, after the mark of an answer to it.
struct echo final : Link {
    explicit echo(ByteView octets) : Octets(octets) {}

    Result<Bytes> Sip(const Context&, ByteView command) override {
        // Sets the top bit of the command's first octet, so 0x03 is answered with 0x83.
        Bytes reply{static_cast<uint8_t>(command[0] | 0x80)};
        Append(reply, Octets);
        return reply;
    }
    std::string Address() const override { return ""; }

    // Only a view, so the fuzzer's buffer must outlive the link.
    const ByteView Octets;
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* octets, size_t size) {
    const ByteView reply{octets, size};
    (void)Open("secret", reply);
    (void)ReadAnswer(AsText(reply));

    kit::FakeClock clock;
    const auto context = Context::Root(clock);
    echo link(reply);
    const Client client(link, context);
    (void)client.ReadInfo();
    (void)client.ReadState({sip::CombinedState});
    (void)client.ReadState({sip::Queue});
    (void)client.ReadRainDelay();
    (void)client.Stop();
    return 0;
}
