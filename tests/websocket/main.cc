// A WebSocket client for trials: websocket-echo ADDRESS. It sends every message back, closes after
// the text "bye", and prints how the connection ended.

#include <cstdio>

#include "platform/process/self.h"
#include "platform/websocket/client.h"

namespace tarnwel {
namespace {

Result<void> echo(const Context& context, std::string_view address) {
    TRY(const auto conn, ws::Dial(context, address));
    for (;;) {
        TRY(const auto message, conn->Read(context));
        if (message.Opcode == ws::Opcode::Binary) {
            TRY(conn->WriteBinary(context, AsBytes(message.Payload)));
        } else if (message.Payload == "bye") {
            conn->Close();
        } else {
            TRY(conn->WriteText(context, message.Payload));
        }
    }
}

}  // namespace
}  // namespace tarnwel

int main(int count, char** arguments) {
    if (count != 2) return 2;
    tarnwel::process::IgnoreBrokenPipes();
    tarnwel::SystemClock clock;
    std::puts(tarnwel::echo(tarnwel::Context::Root(clock), arguments[1]).error().Text().c_str());
}
