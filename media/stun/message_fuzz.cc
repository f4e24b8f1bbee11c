/*
 * Parses arbitrary octets, writes the method, class, ID and mapped address into a new signed
 * message, and aborts unless that reads back the same.
 */
#include <cstdlib>

#include "media/stun/message.h"

namespace tarnwel::stun {

// What was read can be written and reads back as the same.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const auto message = Message::Parse({data, size});
    if (!message) return 0;
    message->ErrorCode();
    message->Number<uint64_t>(Attribute::Controlling);
    // The input would need a valid HMAC for this key, so a match points to a broken check, not to
    // luck.
    if (message->SignedWith(AsBytes("key"))) abort();

    Writer writer(message->Method, message->Class, message->ID);
    const auto address = message->Address(Attribute::MappedAddress);
    if (address) writer.AddAddress(Attribute::MappedAddress, *address);
    const auto written = writer.Finish(AsBytes("key"));
    const auto again = Message::Parse(written);
    if (!again || again->Method != message->Method || again->Class != message->Class ||
        again->Address(Attribute::MappedAddress) != address || !again->SignedWith(AsBytes("key"))) {
        abort();
    }
    return 0;
}

}  // namespace tarnwel::stun
