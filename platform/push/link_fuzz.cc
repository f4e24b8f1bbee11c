#include "platform/push/link.h"
#include "tests/kit/clock.h"
#include "tests/kit/stream.h"

namespace tarnwel {

// The input is what the service sends after its answer to the login.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    static const auto keys = push::Keys::Of({.PrivateKey = {7}}).value();
    kit::FakeClock clock;
    const auto context = Context::Root(clock);
    Bytes sent{41, 3, 0};
    Append(sent, {data, size});
    auto stream = kit::MemoryStream::Of(sent);
    stream->SetPieces(7);

    push::Link link(std::move(stream));
    if (!link.LogIn(context, {}, {})) return 0;
    while (const auto notification = link.Next(context)) (void)keys.Decipher(*notification);
    return 0;
}

}  // namespace tarnwel
