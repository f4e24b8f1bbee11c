/*
 * Turns messages into numbered, encrypted frames on a hub's stream, and frames back into messages.
 * To send, write runs encode and Seal and puts the result on the link; read goes the other way
 * through readFrame, open and decode. A frame's number is its nonce, so both ends must count the
 * same frames or decryption fails. Writes share a lock, while the count of read frames has none
 * and belongs to one thread.
 */
#include "homekit/hds/conn.h"

#include "base/text.h"
#include "platform/crypto/cipher.h"

namespace tarnwel::hds {
namespace {

constexpr uint32_t encryptedFrame = 0x01;
constexpr int lengthBits = 24;
constexpr size_t tagSize = 16;
constexpr Duration writeTimeout = std::chrono::seconds(10);

}  // namespace

Result<Bytes> encode(Dictionary header, Dictionary body) {
    TRY(const Bytes head, Marshal(std::move(header)));
    if (head.size() > UINT8_MAX) return Error("hds: header too long");
    TRY(const Bytes rest, Marshal(std::move(body)));
    Bytes payload{static_cast<uint8_t>(head.size())};
    Append(payload, head);
    Append(payload, rest);
    return payload;
}

Result<Message> decode(ByteView payload) {
    // A first octet of 5 needs at least 6 octets in all: itself and the header.
    if (payload.empty() || payload[0] >= payload.size()) return Error("hds: payload cut short");
    const size_t headerSize = payload[0];
    const auto header = Unmarshal(payload.subspan(1, headerSize));
    if (!header) return Wrap("header", header.error());
    const auto body = Unmarshal(payload.subspan(1 + headerSize));
    if (!body) return Wrap("message", body.error());
    if (!header->As<Dictionary>() || !body->As<Dictionary>()) {
        return Error("hds: header or message isn't a dictionary");
    }

    static constexpr std::pair<std::string_view, MessageType> topicKeys[] = {
        {"event", MessageType::Event},
        {"request", MessageType::Request},
        {"response", MessageType::Response},
    };
    const Value& head = *header;
    for (const auto& [key, type] : topicKeys) {
        if (head[key].IsNull()) continue;
        return Message{.Protocol = std::string(head["protocol"].Text()),
                       .Topic = std::string(head[key].Text()),
                       .Type = type,
                       .ID = head["id"].Integer(),
                       .Status = type == MessageType::Response ? head["status"].Integer() : 0,
                       .Body = *body};
    }
    return Error("hds: header without a topic");
}

StreamKeys Keys(ByteView shared, ByteView controllerSalt, ByteView accessorySalt) {
    // The hub must join the salts in the same order, its own first, or the keys differ. The last
    // argument alone separates the two directions.
    Bytes salt = Copy(controllerSalt);
    Append(salt, accessorySalt);
    return {.Read = secure::Key(shared, AsText(salt), "HDS-Read-Encryption-Key"),
            .Write = secure::Key(shared, AsText(salt), "HDS-Write-Encryption-Key")};
}

Result<Bytes> frame::open(const secure::SessionKey& key, uint64_t counter) const {
    // The four header octets go in as additional data, so a changed type or length fails here just
    // as a wrong key or counter does.
    auto payload = crypto::OpenChaCha(key, secure::Nonce(counter), sealed, header);
    if (!payload) return Error("hds: a frame failed to decrypt");
    return payload;
}

Result<Bytes> Seal(const secure::SessionKey& key, uint64_t counter, ByteView payload) {
    if (payload.size() > MaxPayload) return Error("hds: message too long");
    Bytes octets;
    // The type takes the top octet and the length the other three: 300 octets give 01 00 01 2C.
    // MaxPayload needs 20 bits, so a length can't reach into the type.
    AppendBig(octets, encryptedFrame << lengthBits | static_cast<uint32_t>(payload.size()));
    TRY(const Bytes sealed, crypto::SealChaCha(key, secure::Nonce(counter), payload, octets));
    Append(octets, sealed);
    return octets;
}

Result<frame> readFrame(const Context& context, Stream& link) {
    frame read;
    TRY(ReadFull(context, link, read.header));
    const size_t length = ReadBig<uint32_t>(read.header) & ((1U << lengthBits) - 1);
    // Three octets can announce almost 16 MiB, so the limit comes before the buffer grows.
    if (length > MaxPayload) return Errorf("hds: a {}-byte frame", length);
    read.sealed.resize(length + tagSize);
    TRY(ReadFull(context, link, read.sealed));
    return read;
}

Conn::Conn(const Context& context, const Context& pairing, std::shared_ptr<Stream> link,
           std::string controller, const StreamKeys& keys)
    : Controller(std::move(controller)),
      life(context),
      link(std::move(link)),
      keys(keys),
      withPairing(pairing, [this] { Close(); }) {}

Result<void> Conn::SendEvent(std::string_view protocol, std::string_view topic, Dictionary body) {
    return write({{"protocol", protocol}, {"event", topic}}, std::move(body));
}

Result<void> Conn::SendResponse(std::string_view protocol, std::string_view topic, int64_t id,
                                int status, Dictionary body) {
    return write(
        {{"protocol", protocol}, {"response", topic}, {"id", Int64{id}}, {"status", Int64{status}}},
        std::move(body));
}

void Conn::Close() {
    // The scope ends before the link, so a call that fails because the link was closed finds life
    // ended. No lock is taken here, since write calls this while it holds one.
    life.Cancel(ErrClosed);
    link->Close();
}

Result<Message> Conn::read() {
    if (life.Ended()) return life.Cause();
    TRY(const frame next, readFrame(life, *link));
    TRY(const Bytes payload, next.open(keys.Write, framesRead));
    framesRead++;
    return decode(payload);
}

Result<void> Conn::write(Dictionary header, Dictionary body) {
    // Encoding comes before the lock and the count, so a message that can't be encoded uses up no
    // number and delays no other sender.
    TRY(const Bytes payload, encode(std::move(header), std::move(body)));
    const MutexLock lock(writing);
    if (life.Ended()) return life.Cause();
    TRY(const Bytes octets, Seal(keys.Read, framesWritten, payload));
    // Counted once sealed, whether or not the write succeeds, so no nonce serves two frames under
    // one key.
    framesWritten++;
    const Scope limited(life, writeTimeout);
    auto written = link->Write(limited, octets);
    if (!written) Close();  // under the lock: nothing may follow half a frame
    return written;
}

}  // namespace tarnwel::hds
