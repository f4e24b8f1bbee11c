/*
 * Feeds the fuzzer's octets to a Conn as its incoming stream and aborts if even one octet of plain
 * text comes out.
 */
#include <cstdlib>

#include "homekit/secure/secure.h"
#include "tests/kit/clock.h"
#include "tests/kit/stream.h"

using namespace tarnwel;

// Without the key, no frame may be accepted.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    kit::FakeClock clock;
    const secure::SessionKey key;
    secure::Conn session(kit::MemoryStream::Of({data, size}), key, key);
    uint8_t octet[1];
    if (session.Read(Context::Root(clock), octet)) abort();
    return 0;
}
