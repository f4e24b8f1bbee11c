#include "internal/drivers/reolink/protocol/conn.h"

#include <algorithm>

#include "base/text.h"
#include "internal/drivers/reolink/protocol/document.h"

namespace tarnwel::reolink::protocol {
namespace {

using namespace std::chrono_literals;

constexpr size_t keySize = 16;
constexpr size_t minInputSize = 16 << 10;
constexpr Duration logoutTimeout = 1s;
constexpr int maxOtherMessages = 64;  // allowed before the reply to a request to the host

Error noAnswer(uint32_t command) {
    return {Format("{} command {}", ErrNoAnswer.Text, command), ErrNoAnswer};
}

bool hasBody(std::string_view document) { return document.find("<body") != std::string::npos; }

}  // namespace

Conn::Conn(std::unique_ptr<Stream> stream) : stream(std::move(stream)) {}

Conn::~Conn() { Close(); }

void Conn::Close() { stream->Close(); }

Result<void> Conn::Login(const Context& context, std::string_view user, std::string_view password) {
    cipher = {};
    signedIn = false;
    TRY(const auto offer, exchange(context, Channel::Host, command::Login, Class::Legacy, ""));
    if (xmlText(offer.Body(), "sigVer") == "v3") return ErrAccountOnly;
    const auto nonce = xmlText(offer.Body(), "nonce");
    if (nonce.empty()) return Error("reolink: the camera sent no login nonce");

    const auto document =
        body(record("LoginUser", field("userName", Md5Modern(std::string(user) + nonce)) +
                                     field("password", Md5Modern(std::string(password) + nonce)) +
                                     field("userVer", 1)) +
             record("LoginNet", field("type", "LAN") + field("udpPort", 0)));
    TRY(const auto reply, HostCommand(context, command::Login, document));
    if (reply.Status == status::Refused) return ErrPassword;
    if (reply.Status != status::Ok) {
        return Refusal(reply.Status, Errorf("reolink: login: camera said {}", reply.Status));
    }
    const auto key = Md5Modern(Format("{}-{}", nonce, password));
    cipher = {.Kind = offer.Chosen, .Key = Copy(AsBytes(key).first(keySize))};
    signedIn = true;
    return {};
}

void Conn::Logout(const Context& context) {
    if (!signedIn) return;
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

Result<Reply> Conn::Read(const Context& context, Channel channel, uint32_t command) {
    if (command == command::Abilities) return Abilities(context);
    return channel == Channel::Host ? HostCommand(context, command)
                                    : ChannelCommand(context, command);
}

Result<Reply> Conn::Abilities(const Context& context) {
    const auto extension =
        std::string(declaration) +
        record("Extension", field("userName", "admin") + field("token", "image, video"));
    TRY(writeEnciphered(context, command::Abilities, nextHostID(Channel::Host), extension, ""));
    return awaitReply(context, command::Abilities);
}

Result<uint32_t> Conn::Send(const Context& context, Channel channel, uint32_t command,
                            std::string_view extension, std::string_view document) {
    counter = (counter + 1) & 0xFFFF;
    const uint32_t id = counter << 16 | static_cast<uint8_t>(channel);
    TRY(writeEnciphered(context, command, id, extension, document));
    return id;
}

Result<Message> Conn::Receive(const Context& context, Duration timeout) {
    return next(Scope(context, timeout));
}

uint32_t Conn::nextHostID(Channel channel) {
    counter = (counter + 1) & 0xFFFFFF;
    return counter << 8 | static_cast<uint8_t>(channel);
}

Result<Message> Conn::exchange(const Context& context, Channel channel, uint32_t command,
                               Class kind, std::string_view document) {
    const Scope limited(context, Timeout);
    TRY(const auto id, sendToHost(limited, channel, command, kind, document));
    return awaitHostReply(limited, command, id);
}

Result<uint32_t> Conn::sendToHost(const Context& context, Channel channel, uint32_t command,
                                  Class kind, std::string_view document) {
    const auto id = nextHostID(channel);
    const auto enciphered = cipher.Encipher(AsBytes(document), static_cast<uint8_t>(channel));
    TRY(write(context, EncodeMessage(command, id, kind, {}, enciphered)));
    return id;
}

Result<Message> Conn::awaitHostReply(const Context& context, uint32_t command, uint32_t id) {
    for (int i = 0; i < maxOtherMessages; i++) {
        TRY(auto message, next(context));
        if (message.Command == command && message.ID == id) return message;
    }
    return noAnswer(command);
}

Result<void> Conn::writeEnciphered(const Context& context, uint32_t command, uint32_t id,
                                   std::string_view extension, std::string_view document) {
    if (!signedIn) return Error("reolink: not signed in");
    const auto enciphered = [&](std::string_view part) {
        return cipher.Encipher(AsBytes(part), static_cast<uint8_t>(id));
    };
    return write(
        Scope(context, Timeout),
        EncodeMessage(command, id, Class::Modern, enciphered(extension), enciphered(document)));
}

// Accepts the first reply to the command, whatever its id.
Result<Reply> Conn::awaitReply(const Context& context, uint32_t command) {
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
    if (message.Payload.empty() || hasBody(message.Body())) {
        return reply(message.Body(), message.Sealed);
    }
    const auto plain = cipher.Decipher(message.Payload, message.Channel());
    if (hasBody(AsText(plain))) return reply(AsText(plain), cipher.Kind == CipherKind::Aes);
    const auto older = Xor(message.Payload, message.Channel());
    return reply(AsText(hasBody(AsText(older)) ? ByteView(older) : message.Payload), false);
}

Result<void> Conn::write(const Context& context, ByteView message) {
    TRY(const auto mine, writing.Take(context));
    auto result = stream->Write(context, message);
    if (!result) Close();  // a part of the message may have been sent
    return result;
}

Result<Message> Conn::next(const Context& context) {
    if (context.Ended()) return context.Cause();
    Message message;
    for (;;) {
        TRY(const auto size,
            ParseMessage(ByteView(input).subspan(start, end - start), cipher, message));
        start += size;
        if (size != 0) break;
        TRY(fill(context));
    }
    if (message.Command == command::KeepAlive) {
        // If this fails, so will the next read.
        (void)write(context, EncodeMessage(command::KeepAlive, message.ID, Class::Modern, {}, {}));
    }
    return message;
}

// The buffer only grows for a message that doesn't fit, and messages have a maximum size.
Result<void> Conn::fill(const Context& context) {
    if (start != 0) {
        std::copy(input.data() + start, input.data() + end, input.data());
        end -= start;
        start = 0;
    }
    if (end == input.size()) input.resize(std::max(minInputSize, 2 * end));
    const auto count = stream->Read(context, std::span(input).subspan(end));
    if (!count) return Is(count.error(), ErrEnd) && end != 0 ? Error(ErrCutShort) : count.error();
    end += *count;
    return {};
}

}  // namespace tarnwel::reolink::protocol
