/*
 * Picks the picture or video octets out of each reply and deciphers them where needed. A length in
 * the extension decides for its own reply; otherwise the first data that passes the check settles
 * it for later calls.
 */
#include "internal/drivers/reolink/protocol/binary_data.h"

#include <algorithm>

#include "base/text.h"
#include "internal/drivers/reolink/protocol/document.h"

namespace tarnwel::reolink::protocol {

ByteView binaryData::data(const Message& message) {
    const bool split = !message.Payload.empty();
    if (!split && Trim(message.Deciphered).starts_with("<?xml")) return {};  // only a document
    const ByteView content = split ? message.Payload : message.Raw;
    if (content.empty()) return content;

    if (split) {
        const auto length = wideNumber(xmlText(LowerCase(message.Body()), "encryptlen"));
        if (length && *length >= 0) {
            // An encryptlen of 1024 with 4000 octets deciphers 1024 and appends 2976 as they came;
            // a larger one is cut to the payload.
            const auto count = static_cast<size_t>(std::min<uint64_t>(*length, content.size()));
            deciphered = session.Decipher(content.first(count), message.Channel());
            Append(deciphered, content.subspan(count));
            return deciphered;
        }
    }
    if (found == state::Undecided && looksPlain(content)) found = state::Plain;
    if (found == state::Plain) return content;
    deciphered = session.Decipher(content, message.Channel());
    if (found == state::Undecided && looksPlain(deciphered)) found = state::Enciphered;
    return enciphered() ? deciphered : content;
}

}  // namespace tarnwel::reolink::protocol
