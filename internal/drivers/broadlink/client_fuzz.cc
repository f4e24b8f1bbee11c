#include "internal/drivers/broadlink/client.h"
#include "tests/kit/clock.h"

using namespace tarnwel;

// The input serves as the answer to every request, and as a decrypted payload.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* octets, size_t size) {
    const ByteView input(octets, size);
    (void)broadlink::ParseHello(input);

    kit::FakeClock clock;
    const auto answer = [&](const Context&, ByteView) { return Result<Bytes>(Copy(input)); };
    for (const uint16_t type : {uint16_t{0x2737}, uint16_t{0x520b}}) {
        (void)broadlink::RemoteData(type, input);
        broadlink::Client client(answer, broadlink::DefaultCipher().value(), type, "");
        (void)client.Sensors(Context::Root(clock));
    }
    return 0;
}
