/*
 * Feeds arbitrary bytes to the message parser and the address builder, and aborts if a join yields
 * a negative ping interval.
 */
#include <cstdlib>

#include "internal/drivers/simplisafe/livekit/signal.h"

using namespace tarnwel;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const auto response = simplisafe::livekit::ParseResponse({data, size});
    if (response && response->Join && response->Join->PingInterval < Duration::zero()) std::abort();
    (void)simplisafe::livekit::JoinURL(AsText({data, size}), "token");
    return 0;
}
