/*
 * Encrypts the single messages of pairing and the frames of a session, both with
 * ChaCha20-Poly1305. Single messages take their nonce from a label, frames from a count per
 * direction. Reading opens one frame at a time into `pending` and serves callers from there;
 * writing gathers parts into full frames and sends these in batches under one lock.
 */
#include "homekit/secure/secure.h"

#include <algorithm>
#include <utility>

#include "platform/crypto/hash.h"
#include "platform/crypto/secret.h"

namespace tarnwel::secure {

namespace {

constexpr size_t maxFrameSize = 1024;
constexpr size_t tagLength = 16;
constexpr size_t maxSealedFrame = 2 + maxFrameSize + tagLength;

// Nonce writes the number back in the same octet order, so the result is four zero octets and then
// the label's text.
std::array<uint8_t, 12> labelNonce(std::string_view label) {
    return Nonce(ReadLittle<uint64_t>(AsBytes(label)));
}

}  // namespace

std::array<uint8_t, 12> Nonce(uint64_t frame) {
    std::array<uint8_t, 12> result{};
    for (size_t i = 0; i < 8; i++) result[4 + i] = static_cast<uint8_t>(frame >> (8 * i));
    return result;
}

Secret::~Secret() { crypto::Wipe(*this); }

SessionKey Key(ByteView secret, std::string_view salt, std::string_view info) {
    SessionKey key;
    auto octets = crypto::HkdfSha512(secret, AsBytes(salt), AsBytes(info), key.size());
    const crypto::Wiper wiper(octets);
    std::copy(octets.begin(), octets.end(), key.begin());
    return key;
}

// Use a label once per key: a second message would repeat the nonce.
Bytes Seal(const SessionKey& key, std::string_view label, ByteView plain) {
    return *crypto::SealChaCha(key, labelNonce(label), plain, {});
}

Result<Bytes> Open(const SessionKey& key, std::string_view label, ByteView sealed) {
    return crypto::OpenChaCha(key, labelNonce(label), sealed, {});
}

Conn::Conn(std::shared_ptr<Stream> link, const SessionKey& readKey, const SessionKey& writeKey)
    : link(std::move(link)), readKey(readKey), sealer(writeKey) {}

Result<size_t> Conn::Read(const Context& context, std::span<uint8_t> into) {
    while (taken == pending.size()) TRY(readFrame(context));
    const size_t count = std::min(into.size(), pending.size() - taken);
    std::copy_n(pending.begin() + static_cast<ptrdiff_t>(taken), count, into.begin());
    taken += count;
    return count;
}

Result<void> Conn::readFrame(const Context& context) {
    std::array<uint8_t, 2> header;
    TRY(ReadFull(context, *link, header));
    const auto length = ReadLittle<uint16_t>(header);
    // The length isn't authenticated yet, so it is checked before anything is allocated for it.
    if (length > maxFrameSize) return ErrBadFrame;
    Bytes sealed(length + tagLength);
    // Once a header has been read, the end of the stream falls inside a frame and is no regular
    // end.
    if (auto read = ReadFull(context, *link, sealed); !read) {
        return Is(read.error(), ErrEnd) ? Error(ErrCutShort) : std::move(read).error();
    }
    // The header is authenticated too, and a lost, repeated or swapped frame fails because its
    // count differs.
    auto plain = crypto::OpenChaCha(readKey, Nonce(framesRead), sealed, header);
    if (!plain) return ErrBadFrame;
    framesRead++;
    pending = std::move(*plain);
    taken = 0;
    return {};
}

Result<void> Conn::Write(const Context& context, ByteView octets) {
    // The first call returns the octets and leaves an empty view, which ends the message at the
    // second.
    return WriteParts(context, [&] { return std::exchange(octets, {}); });
}

Result<void> Conn::WriteParts(const Context& context, const std::function<ByteView()>& next) {
    constexpr size_t atOnce = 12 * maxSealedFrame;
    const MutexLock lock(writing);
    Bytes plain;
    Bytes frames;
    frames.reserve(atOnce);
    for (ByteView part = next(); !part.empty();) {
        const auto fits = part.first(std::min(part.size(), maxFrameSize - plain.size()));
        Append(plain, fits);
        part = fits.size() < part.size() ? part.subspan(fits.size()) : next();
        // A frame closes when it is full or the input ends: 2500 octets give 1024, 1024 and 452.
        // The next part is fetched above, so the end is already known here.
        if (plain.size() < maxFrameSize && !part.empty()) continue;
        TRY(addFrame(plain, frames));
        plain.clear();
        if (frames.size() < atOnce && !part.empty()) continue;
        TRY(link->Write(context, frames));
        frames.clear();
    }
    return {};
}

Result<void> Conn::addFrame(ByteView plain, Bytes& frames) {
    const std::array header = {static_cast<uint8_t>(plain.size()),
                               static_cast<uint8_t>(plain.size() >> 8)};
    Append(frames, header);
    // The count rises even if sealing or sending fails, so no nonce is used twice.
    return sealer.Seal(Nonce(framesWritten++), plain, header, frames);
}

}  // namespace tarnwel::secure
