/*
 * Feeds each line that parses to one Documents, so that messages meet earlier state, then traps
 * unless Find returns All's pointer for each ZID.
 */
#include "base/text.h"
#include "internal/drivers/ring/hub/document.h"

using namespace tarnwel;

// The messages of one socket, one per line.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* octets, size_t size) {
    ring::Documents documents;
    for (const auto message : Split(AsText(ByteView(octets, size)), '\n')) {
        if (const auto frame = json::Parse(message)) (void)documents.Handle(*frame);
    }
    for (const auto& device : documents.All()) {
        if (documents.Find(device->ZID) != device) __builtin_trap();
    }
    return 0;
}
