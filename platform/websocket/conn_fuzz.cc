#include <cstdlib>

#include "platform/websocket/conn.h"
#include "tests/kit/clock.h"
#include "tests/kit/stream.h"

namespace tarnwel {
namespace {

std::string readAll(ByteView octets, size_t pieces) {
    kit::FakeClock clock;
    auto stream = kit::MemoryStream::Of(octets);
    stream->SetPieces(pieces);
    ws::Conn conn(std::move(stream), {}, clock);
    std::string all;
    for (;;) {
        const auto message = conn.Read(Context::Root(clock));
        if (!message) return all + message.error().Text();
        all += message->Payload + "|";
    }
}

}  // namespace

// A server's octets must mean the same in pieces of any size.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (readAll({data, size}, 3) != readAll({data, size}, 4096)) abort();
    return 0;
}

}  // namespace tarnwel
