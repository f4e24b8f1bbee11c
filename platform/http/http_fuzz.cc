/*
 * Feeds arbitrary octets to the readers of requests and responses. Requests are read twice, whole
 * and in pieces, and the program aborts if the two texts differ or a body exceeds its limit.
 */
#include <cstdlib>

#include "platform/http/wire.h"
#include "tests/kit/clock.h"
#include "tests/kit/stream.h"

namespace http = tarnwel::http;

// The first octet chooses in which pieces the rest arrives; the result must not depend on it.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    tarnwel::kit::FakeClock clock;
    const auto context = tarnwel::Context::Root(clock);
    const tarnwel::ByteView octets(data + 1, size - 1);
    http::Limits limits;
    limits.Head = 4096;
    limits.Body = 256;
    limits.CutBody = true;

    std::string texts[2];
    for (const bool inPieces : {false, true}) {
        const auto stream = tarnwel::kit::MemoryStream::Of(octets);
        // The argument stays within 1 to 32: a first octet of 31 gives 32, and 32 gives 1 again.
        if (inPieces) stream->SetPieces(data[0] % 32 + 1U);
        // Shared by all requests of one pass, since a read may also bring octets of the next one.
        http::ReadBuffer buffer;
        while (const auto request = http::ReadRequest(context, *stream, buffer, limits)) {
            if (request->Body.size() > limits.Body) abort();
            texts[inPieces] += http::MessageText(*request);
        }
    }
    if (texts[0] != texts[1]) abort();

    const auto stream = tarnwel::kit::MemoryStream::Of(octets);
    http::ReadBuffer buffer;
    while (http::ReadResponse(context, *stream, buffer, limits)) {
    }
    return 0;
}
