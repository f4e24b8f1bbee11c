/*
 * Feeds arbitrary bytes to the Unmarshal of each request and of StatusResponse, and checks that
 * the items of an accepted write or invoke request can be encoded again.
 */
#include "matter/im/message.h"

using namespace tarnwel;  // NOLINT

// Parses the input as every kind of message that a controller may send.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const ByteView payload(data, size);
    (void)im::StatusResponse::Unmarshal(payload);
    (void)im::ReadRequest::Unmarshal(payload);
    (void)im::SubscribeRequest::Unmarshal(payload);
    (void)im::TimedRequest::Unmarshal(payload);
    if (const auto request = im::WriteRequest::Unmarshal(payload)) {
        for (const auto& item : request->WriteRequests) {
            // The trap makes the fuzzer report the input as a crash.
            if (!im::Encode(item)) __builtin_trap();
        }
    }
    if (const auto request = im::InvokeRequest::Unmarshal(payload)) {
        for (const auto& command : request->InvokeRequests) {
            if (!im::Encode(command)) __builtin_trap();
        }
    }
    return 0;
}
