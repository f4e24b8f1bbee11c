#include "internal/drivers/reolink/protocol/binary_data.h"

#include <algorithm>

#include "base/text.h"
#include "internal/drivers/reolink/protocol/document.h"

namespace tarnwel::reolink::protocol {

ByteView binaryData::data(const Message& message) {
    const bool split = !message.Payload.empty();
    if (!split && Trim(message.Deciphered).starts_with("<?xml")) return {};  // only a document
    const ByteView content = split ? message.Payload : message.Raw;
    if (content.empty() || key.empty()) return content;

    if (split) {
        const auto length = wideNumber(xmlText(LowerCase(message.Body()), "encryptlen"));
        if (length && *length >= 0) {
            const auto count = static_cast<size_t>(std::min<uint64_t>(*length, content.size()));
            deciphered = Decrypt(key, content.first(count));
            Append(deciphered, content.subspan(count));
            return deciphered;
        }
    }
    if (cipher == state::Undecided && looksPlain(content)) cipher = state::Plain;
    if (cipher == state::Plain) return content;
    deciphered = Decrypt(key, content);
    if (cipher == state::Undecided && looksPlain(deciphered)) cipher = state::Aes;
    return aes() ? deciphered : content;
}

}  // namespace tarnwel::reolink::protocol
