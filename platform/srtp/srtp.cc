#include "platform/srtp/srtp.h"

#include <srtp2/srtp.h>

#include "base/text.h"

namespace tarnwel::srtp {
namespace {

constexpr size_t sendWindow = 16384;
constexpr size_t receiveWindow = 2048;  // a resent packet may come after the burst of a key frame

// The library reads this many octets before it checks a length.
constexpr size_t minPacket = 12;
constexpr size_t minControlPacket = 8;
constexpr size_t maxPacket = 65535;
constexpr size_t sequenceOffset = 2;
constexpr size_t ssrcOffset = 8;

using transform = srtp_err_status_t (*)(srtp_t, void*, int*);

void choose(Suite suite, srtp_crypto_policy_t& policy) {
    switch (suite) {
        case Suite::Aes128Sha1_80: return srtp_crypto_policy_set_rtp_default(&policy);
        case Suite::Aes256Sha1_80: return srtp_crypto_policy_set_aes_cm_256_hmac_sha1_80(&policy);
        case Suite::Aes128Gcm: return srtp_crypto_policy_set_aes_gcm_128_16_auth(&policy);
    }
}

Result<session> open(const Keys& keys, srtp_ssrc_type_t direction) {
    if (keys.MasterKey.size() != KeySize(keys.Suite) ||
        keys.MasterSalt.size() != SaltSize(keys.Suite)) {
        return Errorf("srtp: a key of {} and a salt of {} octets don't fit the suite",
                      keys.MasterKey.size(), keys.MasterSalt.size());
    }
    if (!Start()) return Error("srtp: the library doesn't start");

    Bytes secret = Copy(keys.MasterKey);
    Append(secret, keys.MasterSalt);
    // The library reads a long salt's length even if the salt is short.
    secret.resize(SRTP_MAX_KEY_LEN);
    srtp_policy_t policy{};
    choose(keys.Suite, policy.rtp);
    choose(keys.Suite, policy.rtcp);
    policy.ssrc.type = direction;
    policy.key = secret.data();
    policy.allow_repeat_tx = direction == ssrc_any_outbound ? 1 : 0;
    policy.window_size = direction == ssrc_any_outbound ? sendWindow : receiveWindow;

    srtp_t made = nullptr;
    if (const auto status = srtp_create(&made, &policy); status != srtp_err_status_ok) {
        return Errorf("srtp: no session (status {})", static_cast<int>(status));
    }
    return session(made);
}

Result<void> protect(transform how, const session& own, Bytes& packet, size_t minSize) {
    if (packet.size() < minSize || packet.size() > maxPacket) return ErrRefused;
    auto length = static_cast<int>(packet.size());
    packet.resize(packet.size() + SRTP_MAX_TRAILER_LEN + sizeof(uint32_t));  // RTCP's index
    if (how(own.get(), packet.data(), &length) != srtp_err_status_ok) return ErrRefused;
    packet.resize(static_cast<size_t>(length));
    return {};
}

Result<ByteView> unprotect(transform how, const session& own, std::span<uint8_t> datagram) {
    if (datagram.size() < minPacket || datagram.size() > maxPacket) return ErrRefused;
    auto length = static_cast<int>(datagram.size());
    if (how(own.get(), datagram.data(), &length) != srtp_err_status_ok) return ErrRefused;
    return ByteView(datagram.first(static_cast<size_t>(length)));
}

}  // namespace

bool Start() {
    static const bool started = srtp_init() == srtp_err_status_ok;
    return started;
}

size_t KeySize(Suite suite) { return suite == Suite::Aes256Sha1_80 ? 32 : 16; }
size_t SaltSize(Suite suite) { return suite == Suite::Aes128Gcm ? 12 : 14; }

void endSession::operator()(srtp_ctx_t_* session) const { srtp_dealloc(session); }

Result<Sender> Sender::New(const Keys& keys) {
    TRY(auto own, open(keys, ssrc_any_outbound));
    return Sender(std::move(own));
}

Result<void> Sender::Protect(Bytes& packet) {
    TRY(protect(srtp_protect, own, packet, minPacket));
    const ByteView sealed = packet;
    auto& stream = streams[ReadBig<uint32_t>(sealed.subspan(ssrcOffset))];
    const bool admitted = stream.admit(ReadBig<uint16_t>(sealed.subspan(sequenceOffset)),
                                       ReadBig<uint32_t>(sealed.last(sizeof(uint32_t))));
    if (!admitted) return Error("srtp: another packet had this number", ErrRefused);
    return {};
}

Result<void> Sender::ProtectRTCP(Bytes& packet) {
    return protect(srtp_protect_rtcp, own, packet, minControlPacket);
}

bool Sender::history::admit(uint16_t sequence, uint32_t tag) {
    if (latest.empty()) {
        latest.resize(sendWindow);
        newest = uint32_t{1} << 17 | sequence;  // leaves room above 0 for older packets
    }
    const auto step = static_cast<int16_t>(sequence - newest);
    const uint32_t index = newest + static_cast<uint32_t>(step);
    if (step > 0) newest = index;
    auto& earlier = latest[index % sendWindow];
    if (earlier.index == index) return earlier.tag == tag;
    earlier = {index, tag};
    return true;
}

Result<Receiver> Receiver::New(const Keys& keys) {
    TRY(auto own, open(keys, ssrc_any_inbound));
    return Receiver(std::move(own));
}

Result<ByteView> Receiver::Unprotect(std::span<uint8_t> datagram) {
    return unprotect(srtp_unprotect, own, datagram);
}

Result<ByteView> Receiver::UnprotectRTCP(std::span<uint8_t> datagram) {
    return unprotect(srtp_unprotect_rtcp, own, datagram);
}

}  // namespace tarnwel::srtp
