/*
 * Signs in to a camera, sends it numbered and enciphered requests, and finds the replies among the
 * messages that arrive. Login comes first, on the default cipher, and sets the session's cipher
 * once the camera has accepted the password. Requests to the host then wait for a message with the
 * same command and id, other exchanges for the command alone, and replyOf makes text of what they
 * find. The cipher and the counter behind the ids are shared by all requests.
 */
#include "internal/drivers/reolink/protocol/conn.h"

#include "base/text.h"
#include "internal/drivers/reolink/protocol/document.h"

namespace tarnwel::reolink::protocol {
namespace {

using namespace std::chrono_literals;

constexpr size_t keySize = 16;
constexpr Duration logoutTimeout = 1s;
constexpr int maxOtherMessages = 64;  // allowed before the reply to a request to the host

Error noAnswer(uint32_t command) {
    return {Format("{} command {}", ErrNoAnswer.Text, command), ErrNoAnswer};
}

bool hasBody(std::string_view document) { return document.find("<body") != std::string::npos; }

}  // namespace

Result<void> Conn::Login(const Context& context, std::string_view password) {
    // A repeated login must begin like the first, since its own messages aren't under the
    // session's key, and a failure must leave the session signed out.
    cipher = {};
    loggedIn = false;
    TRY(const auto offer, exchange(context, Channel::Host, command::Login, Class::Legacy, ""));
    const auto nonce = xmlText(offer.Body(), "nonce");
    if (nonce.empty()) return Detailed(ErrNoLogin, Format("no nonce ({})", offer.Status));

    const auto document =
        body(record("LoginUser", field("userName", Md5Modern(std::string(Admin) + nonce)) +
                                     field("password", Md5Modern(std::string(password) + nonce)) +
                                     field("userVer", 1)) +
             record("LoginNet", field("type", "LAN") + field("udpPort", 0)));
    TRY(const auto reply, HostCommand(context, command::Login, document));
    // A 200 without a document is a refusal as well.
    const bool refused = reply.Status == status::Refused || reply.Status == status::Unauthorized ||
                         (reply.Status == status::Ok && reply.Document.empty());
    // Newer cameras say "v3" and take the password all the same.
    if (refused && xmlText(offer.Body(), "sigVer") == "v3") {
        return Error(std::string(ErrAccountOnly.Text), ErrAccountOnly, ErrPassword);
    }
    if (refused) return ErrPassword;
    if (reply.Status != status::Ok) return Detailed(ErrNoLogin, Format("{}", reply.Status));
    // The key is the first 16 characters of the digest's text, taken as octets and not decoded
    // from hex.
    const auto key = Md5Modern(Format("{}-{}", nonce, password));
    cipher = {.Kind = offer.Chosen, .Key = Copy(AsBytes(key).first(keySize))};
    loggedIn = true;
    return {};
}

void Conn::Logout(const Context& context) {
    if (!loggedIn) return;
    // Detached lets the request out after the caller's context has ended; the wait below keeps
    // that context and so ends at once.
    const auto id =
        sendToHost(Scope(context.Detached(), logoutTimeout), Channel::Host, command::Logout,
                   Class::Modern, body(record("LoginUser", field("userVer", 1))));
    // The result doesn't matter: the caller hangs up next.
    if (id) (void)awaitHostReply(Scope(context, logoutTimeout), command::Logout, *id);
}

Result<Reply> Conn::HostCommand(const Context& context, uint32_t command, std::string_view document,
                                Channel channel) {
    TRY(const auto message, exchange(context, channel, command, Class::Modern, document));
    return replyOf(message);
}

Result<std::string> Conn::Command(const Context& context, uint32_t command,
                                  std::string_view document) {
    TRY(auto reply, HostCommand(context, command, document));
    switch (reply.Status) {
        case status::Ok:
        case status::Complete:
        case status::Accepted: return std::move(reply.Document);
        case status::Unauthorized: return ErrPassword;
        default: return Errorf("reolink: command {}: camera said {}", command, reply.Status);
    }
}

Result<Reply> Conn::ChannelCommand(const Context& context, uint32_t command,
                                   std::string_view document) {
    TRY(Send(context, Channel::Video, command, ChannelExtension, document));
    return awaitReply(context, command);
}

Result<Reply> Conn::Ask(const Context& context, Channel channel, uint32_t command,
                        std::string_view document) {
    // The abilities need an extension of their own, so the channel and document given here play no
    // part.
    if (command == command::Abilities) return abilities(context);
    return channel == Channel::Host ? HostCommand(context, command, document)
                                    : ChannelCommand(context, command, document);
}

Result<Reply> Conn::abilities(const Context& context) {
    const auto extension =
        std::string(declaration) +
        record("Extension", field("userName", Admin) + field("token", "image, video"));
    TRY(writeEnciphered(context, command::Abilities, nextHostID(Channel::Host), extension, ""));
    return awaitReply(context, command::Abilities);
}

Result<uint32_t> Conn::Send(const Context& context, Channel channel, uint32_t command,
                            std::string_view extension, std::string_view document) {
    counter = (counter + 1) & 0xFFFF;
    // With a counter of 3, channel 0 gives 0x00030000 and channel 0xFA gives 0x000300FA.
    const uint32_t id = counter << 16 | static_cast<uint8_t>(channel);
    TRY(writeEnciphered(context, command, id, extension, document));
    return id;
}

Result<Message> Conn::Receive(const Context& context, Duration timeout) {
    return messages.Read(Scope(context, timeout), cipher);
}

uint32_t Conn::nextHostID(Channel channel) {
    counter = (counter + 1) & 0xFFFFFF;
    // Here the counter has 24 bits, so 3 on channel 0xFA gives 0x000003FA.
    return counter << 8 | static_cast<uint8_t>(channel);
}

Result<Message> Conn::exchange(const Context& context, Channel channel, uint32_t command,
                               Class kind, std::string_view document) {
    // One limit covers both the write and the wait, so unrelated messages can't extend it.
    const Scope limited(context, Timeout);
    TRY(const auto id, sendToHost(limited, channel, command, kind, document));
    return awaitHostReply(limited, command, id);
}

Result<uint32_t> Conn::sendToHost(const Context& context, Channel channel, uint32_t command,
                                  Class kind, std::string_view document) {
    const auto id = nextHostID(channel);
    const auto enciphered = cipher.Encipher(AsBytes(document), static_cast<uint8_t>(channel));
    TRY(messages.Write(context, EncodeMessage(command, id, kind, {}, enciphered)));
    return id;
}

Result<Message> Conn::awaitHostReply(const Context& context, uint32_t command, uint32_t id) {
    // Reads 64 messages at most, the reply included, so a camera that keeps sending others can
    // fail the request before the time is up.
    for (int i = 0; i < maxOtherMessages; i++) {
        TRY(auto message, messages.Read(context, cipher));
        // The late reply to an earlier request may have the same command, but its id differs.
        if (message.Command == command && message.ID == id) return message;
    }
    return noAnswer(command);
}

Result<void> Conn::writeEnciphered(const Context& context, uint32_t command, uint32_t id,
                                   std::string_view extension, std::string_view document) {
    // Login's own requests go through sendToHost and so don't meet this check.
    if (!loggedIn) return Error("reolink: not signed in");
    const auto enciphered = [&](std::string_view part) {
        // The cast keeps the id's lowest octet, which is the channel in both forms.
        return cipher.Encipher(AsBytes(part), static_cast<uint8_t>(id));
    };
    return messages.Write(
        Scope(context, Timeout),
        EncodeMessage(command, id, Class::Modern, enciphered(extension), enciphered(document)));
}

// Accepts the first reply to the command, whatever its id.
Result<Reply> Conn::awaitReply(const Context& context, uint32_t command) {
    // By default each message may take 10 seconds and the whole wait 30. A silent camera thus
    // fails after 10 with a timeout, and one that keeps sending other messages after 30 with this
    // error.
    const Scope limited(context, 3 * Timeout, noAnswer(command));
    for (;;) {
        TRY(const auto message, Receive(limited, Timeout));
        if (message.Command == command) return replyOf(message);
    }
}

// The document is the first part or, after an extension, the second one. The second may use the
// session's cipher, the older one or none.
Reply Conn::replyOf(const Message& message) const {
    const auto reply = [&](std::string_view text, bool sealed) {
        return Reply{.Document = std::string(text), .Status = message.Status, .Sealed = sealed};
    };
    // Without a payload the first part is the document, even if it is empty and only the status
    // matters.
    if (message.Payload.empty() || hasBody(message.Body())) {
        return reply(message.Body(), message.Sealed);
    }
    // The ciphers are tried in turn, and a body element in the result shows which one was right.
    const auto plain = cipher.Decipher(message.Payload, message.Channel());
    if (hasBody(AsText(plain))) return reply(AsText(plain), cipher.Kind == CipherKind::Aes);
    const auto older = Xor(message.Payload, message.Channel());
    // If no trial gives a body element, the payload is returned as it came, which also covers a
    // plain document.
    return reply(AsText(hasBody(AsText(older)) ? ByteView(older) : message.Payload), false);
}

}  // namespace tarnwel::reolink::protocol
