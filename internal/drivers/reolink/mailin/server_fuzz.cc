/*
 * Runs each input through two dialogues with ServeConn, on a memory stream and a fake clock, and
 * aborts if a delivered mail breaks the rules for recipients.
 */
#include <cstdlib>

#include "internal/drivers/reolink/mailin/server.h"
#include "tests/kit/clock.h"
#include "tests/kit/stream.h"

namespace tarnwel::reolink::mailin {

// The input serves as a stranger's whole dialogue, and as the rest of a camera's mail.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    kit::FakeClock clock;
    const Config config{
        .Domain = "home",
        .Password = "pw",
        .Known = [](const std::string& mailbox) { return mailbox == "cam"; },
        .Deliver =
            [](const Mail& mail) {
                // The session must never deliver without a recipient, with more than its limit of
                // 16, or to a mailbox that Known refuses.
                if (mail.To.empty() || mail.To.size() > 16 || mail.To.back() != "cam") abort();
            },
        .MaxSize = 6000,
    };
    for (std::string text :
         {"", "AUTH PLAIN AGNhbUBob21lAHB3\nMAIL FROM:\nRCPT TO:cam@home\nDATA\nSubject: "}) {
        // The final dot line can complete a mail that the input left open.
        text.append(AsText({data, size})).append("\n.\n");
        ServeConn(Context::Root(clock), *kit::MemoryStream::Of(AsBytes(text)), config);
    }
    return 0;
}

}  // namespace tarnwel::reolink::mailin
