#include <cstdlib>

#include "platform/net/address.h"

namespace net = tarnwel::net;

// A valid address can be written, and reads back as the same.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const auto text = tarnwel::AsText({data, size});
    if (const auto address = net::Address::Parse(text)) {
        if (net::Address::Parse(address->Text()).value_or(net::Address()) != *address) abort();
    }
    if (const auto endpoint = net::Endpoint::Parse(text)) {
        if (net::Endpoint::Parse(endpoint->Text()).value_or(net::Endpoint()) != *endpoint) abort();
    }
    return 0;
}
