/*
 * Encrypts and decrypts with AES modes and ChaCha20-Poly1305 through OpenSSL's EVP interface. For
 * the authenticated ciphers, prepare makes a context with its key and lengths, and then sealOnto
 * or open runs one message through it, each calling begin first to set the nonce and header. The
 * one-shot functions make a context for each call, while CcmKey and ChaChaSealer keep theirs and
 * set only a new nonce for each message. The modes without a tag go through transform instead. A
 * key of the wrong length shows up as a null cipher, which prepare and transform turn into
 * ErrKeyLength.
 */
#include "platform/crypto/cipher.h"

#include "platform/crypto/openssl.h"

namespace tarnwel::crypto {
namespace {

using cipherContext = owned<EVP_CIPHER_CTX, EVP_CIPHER_CTX_free>;

// At 2^30 a length still fits in an int, so the casts in update and begin can't overflow.
constexpr size_t maxTextSize = 1U << 30;  // the library counts in int
constexpr size_t usualTag = 16;

// The values index modeNames, so both lists must keep the same order.
enum class mode : uint8_t { Ccm, Gcm, Ctr, Cbc, Cfb };
constexpr const char* modeNames[] = {"CCM", "GCM", "CTR", "CBC", "CFB"};

// Fetches the three ciphers of a mode once. Null for a key of another length.
template <mode Mode>
const EVP_CIPHER* aes(ByteView key) {
    const auto fetch = [](const char* bits) {
        const auto name = std::string("AES-") + bits + "-" + modeNames[static_cast<size_t>(Mode)];
        return must(EVP_CIPHER_fetch(nullptr, name.c_str(), nullptr));
    };
    // Each Mode has its own static array, filled on the first call and never freed, so the
    // pointers stay valid for the whole run.
    static const EVP_CIPHER* const ciphers[] = {fetch("128"), fetch("192"), fetch("256")};
    const bool fits = key.size() == 16 || key.size() == 24 || key.size() == 32;
    // Maps 16, 24 and 32 octets to the indexes 0, 1 and 2: 24 / 8 - 2 is 1.
    return fits ? ciphers[key.size() / 8 - 2] : nullptr;
}

const EVP_CIPHER* chaCha(ByteView key) {
    static EVP_CIPHER* const cipher = must(EVP_CIPHER_fetch(nullptr, "ChaCha20-Poly1305", nullptr));
    return key.size() == 32 ? cipher : nullptr;
}

// An empty view may have a null pointer, which the library would take for another request.
const uint8_t* start(ByteView octets) {
    // Static, so that its address is still valid after the return.
    static const uint8_t none = 0;
    return octets.empty() ? &none : octets.data();
}

// A null `into` makes the library take `from` as header, not as text. The written length is
// dropped, since with these ciphers and whole blocks the output is as long as the input.
bool update(EVP_CIPHER_CTX* context, uint8_t* into, ByteView from) {
    int length = 0;
    return EVP_CipherUpdate(context, into, &length, start(from), static_cast<int>(from.size())) ==
           1;
}

// With null `octets`, EVP_CTRL_AEAD_SET_TAG sets only the tag's length; with a pointer it sets the
// tag to expect.
bool control(EVP_CIPHER_CTX* context, int what, size_t length, void* octets = nullptr) {
    return EVP_CIPHER_CTX_ctrl(context, what, static_cast<int>(length), octets) == 1;
}

// A context with its key, for one direction: some machines' CCM code fixes the direction with the
// key.
Result<cipherContext> prepare(const EVP_CIPHER* cipher, ByteView key, size_t nonce, size_t tag,
                              bool sealing) {
    if (cipher == nullptr) return ErrKeyLength;
    cipherContext context(must(EVP_CIPHER_CTX_new()));
    // Sets the cipher and direction without a key, because the lengths below must be known before
    // the key goes in.
    must(EVP_CipherInit_ex2(context.get(), cipher, nullptr, nullptr, sealing, nullptr) == 1);
    const bool isCcm = EVP_CIPHER_get_mode(cipher) == EVP_CIPH_CCM_MODE;
    // The library itself judges the lengths here. Only CCM needs the tag's length in advance,
    // since the length is part of what it authenticates.
    if (!control(context.get(), EVP_CTRL_AEAD_SET_IVLEN, nonce) ||
        (isCcm && !control(context.get(), EVP_CTRL_AEAD_SET_TAG, tag))) {
        forgetFailures();
        return ErrKeyLength;
    }
    must(EVP_CipherInit_ex2(context.get(), nullptr, key.data(), nullptr, sealing, nullptr) == 1);
    return context;
}

// Starts a message on a context that already has its key. The order is fixed: nonce, then the
// text's length for CCM, then the header, then the text, which the caller supplies.
bool begin(EVP_CIPHER_CTX* context, ByteView nonce, size_t text, ByteView header) {
    // The null key keeps the one in the context, and -1 keeps its direction. Only a pointer is
    // passed, so the nonce must have the length given to prepare.
    if (EVP_CipherInit_ex2(context, nullptr, nullptr, nonce.data(), -1, nullptr) != 1) return false;
    if (EVP_CIPHER_CTX_get_mode(context) == EVP_CIPH_CCM_MODE) {
        int length = 0;  // CCM must know the text's length before it sees any octet
        if (EVP_CipherUpdate(context, nullptr, &length, nullptr, static_cast<int>(text)) != 1) {
            return false;
        }
    }
    return header.empty() || update(context, nullptr, header);
}

Result<void> sealOnto(EVP_CIPHER_CTX* context, ByteView nonce, ByteView plain, ByteView header,
                      size_t tag, Bytes& onto) {
    // Checked before the resize, so that a text refused here leaves `onto` unchanged.
    if (plain.size() > maxTextSize || header.size() > maxTextSize) return ErrTextLength;
    const size_t before = onto.size();
    // With 10 octets in `onto`, a text of 5 and a tag of 16, the size becomes 31: the text goes to
    // offset 10 and the tag to 15.
    onto.resize(before + plain.size() + tag);
    // Taken after the resize, which may move the buffer.
    uint8_t* const sealed = onto.data() + before;
    int length = 0;
    // This can fail on the caller's input: CCM with a nonce of 13 octets has no room for a text of
    // 65536.
    if (!begin(context, nonce, plain.size(), header) || !update(context, sealed, plain)) {
        forgetFailures();
        return ErrTextLength;
    }
    // Writes no text for these ciphers, but completes the tag, which can be read only afterwards.
    must(EVP_CipherFinal_ex(context, sealed + plain.size(), &length) == 1);
    must(control(context, EVP_CTRL_AEAD_GET_TAG, tag, sealed + plain.size()));
    return {};
}

Result<Bytes> seal(EVP_CIPHER_CTX* context, ByteView nonce, ByteView plain, ByteView header,
                   size_t tag) {
    Bytes sealed;
    TRY(sealOnto(context, nonce, plain, header, tag, sealed));
    return sealed;
}

Result<Bytes> open(EVP_CIPHER_CTX* context, ByteView nonce, ByteView sealed, ByteView header,
                   size_t tag) {
    // The first test also keeps the subtraction below from wrapping around.
    if (sealed.size() < tag || sealed.size() > maxTextSize || header.size() > maxTextSize) {
        return ErrNotAuthentic;
    }
    const ByteView text = sealed.first(sealed.size() - tag);
    // Copied because the library's control call takes a pointer to non-const data.
    Bytes expected = Copy(sealed.last(tag));
    Bytes plain(text.size() + 1);  // one more, so that data() is never null
    int length = 0;
    // The expected tag goes in before the text, since CCM compares it while it decrypts; the other
    // ciphers compare it in the final call. Whichever step fails, the caller gets the same error
    // and none of the decrypted octets.
    if (!control(context, EVP_CTRL_AEAD_SET_TAG, tag, expected.data()) ||
        !begin(context, nonce, text.size(), header) || !update(context, plain.data(), text) ||
        EVP_CipherFinal_ex(context, plain.data() + text.size(), &length) != 1) {
        forgetFailures();
        return ErrNotAuthentic;
    }
    // Drops the spare octet, leaving exactly the text.
    plain.pop_back();
    return plain;
}

Result<Bytes> sealOnce(const EVP_CIPHER* cipher, ByteView key, ByteView nonce, ByteView plain,
                       ByteView header, size_t tag) {
    TRY(const auto context, prepare(cipher, key, nonce.size(), tag, true));
    return seal(context.get(), nonce, plain, header, tag);
}

Result<Bytes> openOnce(const EVP_CIPHER* cipher, ByteView key, ByteView nonce, ByteView sealed,
                       ByteView header, size_t tag) {
    TRY(const auto context, prepare(cipher, key, nonce.size(), tag, false));
    return open(context.get(), nonce, sealed, header, tag);
}

enum class direction : uint8_t { Decrypt, Encrypt };

// Runs a whole text through a mode without a tag.
Result<Bytes> transform(const EVP_CIPHER* cipher, direction way, ByteView key, ByteView iv,
                        ByteView text) {
    if (cipher == nullptr || iv.size() != AesBlockSize) return ErrKeyLength;
    if (text.size() > maxTextSize) return ErrTextLength;
    // This is 16 for CBC but 1 for CTR and CFB, so the check below refuses 17 octets in CBC and
    // accepts every length in the other two.
    const auto block = static_cast<size_t>(EVP_CIPHER_get_block_size(cipher));
    if (text.size() % block != 0) return ErrPartialBlock;
    const cipherContext context(must(EVP_CIPHER_CTX_new()));
    must(EVP_CipherInit_ex2(context.get(), cipher, key.data(), iv.data(), way == direction::Encrypt,
                            nullptr) == 1);
    // With padding on, CBC would add a block when encrypting and hold back the last one when
    // decrypting. Without it, update delivers everything and no final call is needed.
    must(EVP_CIPHER_CTX_set_padding(context.get(), 0) == 1);
    Bytes output(text.size());
    // An empty text skips the call, because output.data() may then be null.
    must(text.empty() || update(context.get(), output.data(), text));
    return output;
}

}  // namespace

Result<Bytes> SealCcm(ByteView key, ByteView nonce, ByteView plain, ByteView header, size_t tag) {
    return sealOnce(aes<mode::Ccm>(key), key, nonce, plain, header, tag);
}

Result<Bytes> OpenCcm(ByteView key, ByteView nonce, ByteView sealed, ByteView header, size_t tag) {
    return openOnce(aes<mode::Ccm>(key), key, nonce, sealed, header, tag);
}

Result<Bytes> SealGcm(ByteView key, ByteView nonce, ByteView plain, ByteView header) {
    return sealOnce(aes<mode::Gcm>(key), key, nonce, plain, header, usualTag);
}

Result<Bytes> OpenGcm(ByteView key, ByteView nonce, ByteView sealed, ByteView header) {
    return openOnce(aes<mode::Gcm>(key), key, nonce, sealed, header, usualTag);
}

Result<Bytes> SealChaCha(ByteView key, ByteView nonce, ByteView plain, ByteView header) {
    return sealOnce(chaCha(key), key, nonce, plain, header, usualTag);
}

Result<Bytes> OpenChaCha(ByteView key, ByteView nonce, ByteView sealed, ByteView header) {
    return openOnce(chaCha(key), key, nonce, sealed, header, usualTag);
}

Result<Bytes> AesCtr(ByteView key, ByteView iv, ByteView text) {
    // Counter mode XORs the text with a key stream, so encrypting a second time restores it.
    return transform(aes<mode::Ctr>(key), direction::Encrypt, key, iv, text);
}

Result<Bytes> EncryptCbc(ByteView key, ByteView iv, ByteView plain) {
    return transform(aes<mode::Cbc>(key), direction::Encrypt, key, iv, plain);
}

Result<Bytes> DecryptCbc(ByteView key, ByteView iv, ByteView encrypted) {
    return transform(aes<mode::Cbc>(key), direction::Decrypt, key, iv, encrypted);
}

Result<Bytes> EncryptCfb(ByteView key, ByteView iv, ByteView plain) {
    return transform(aes<mode::Cfb>(key), direction::Encrypt, key, iv, plain);
}

Result<Bytes> DecryptCfb(ByteView key, ByteView iv, ByteView encrypted) {
    return transform(aes<mode::Cfb>(key), direction::Decrypt, key, iv, encrypted);
}

// Holds one context for each direction, because prepare fixes the direction together with the key.
// The lengths are kept because every later message must match them.
struct CcmKey::state {
    size_t Nonce;
    size_t Tag;
    cipherContext Sealing;
    cipherContext Opening;
};

CcmKey::CcmKey(std::unique_ptr<state> state) : ready(std::move(state)) {}
// The moves and the destructor are defined here, where `state` is a complete type, as unique_ptr
// needs in order to delete it. A moved-from CcmKey has a null `ready` and can't seal or open.
CcmKey::CcmKey(CcmKey&&) noexcept = default;
CcmKey& CcmKey::operator=(CcmKey&&) noexcept = default;
CcmKey::~CcmKey() = default;

Result<CcmKey> CcmKey::New(ByteView key, size_t nonceLength, size_t tagLength) {
    TRY(auto sealing, prepare(aes<mode::Ccm>(key), key, nonceLength, tagLength, true));
    TRY(auto opening, prepare(aes<mode::Ccm>(key), key, nonceLength, tagLength, false));
    return CcmKey(std::make_unique<state>(
        state{nonceLength, tagLength, std::move(sealing), std::move(opening)}));
}

Result<Bytes> CcmKey::Seal(ByteView nonce, ByteView plain, ByteView header) {
    // The library sees only a pointer and reads as many octets as New was told, so a shorter nonce
    // would be read past its end.
    if (nonce.size() != ready->Nonce) return ErrKeyLength;
    return seal(ready->Sealing.get(), nonce, plain, header, ready->Tag);
}

Result<Bytes> CcmKey::Open(ByteView nonce, ByteView sealed, ByteView header) {
    if (nonce.size() != ready->Nonce) return ErrKeyLength;
    return open(ready->Opening.get(), nonce, sealed, header, ready->Tag);
}

struct ChaChaSealer::state {
    cipherContext Sealing;
};

// The array types fix the key at 32 octets and the nonce at 12, so prepare has no wrong length to
// report and its result is dereferenced without a check.
ChaChaSealer::ChaChaSealer(const std::array<uint8_t, 32>& key)
    : ready(std::make_unique<state>(state{*prepare(chaCha(key), key, 12, usualTag, true)})) {}

ChaChaSealer::~ChaChaSealer() = default;

Result<void> ChaChaSealer::Seal(const std::array<uint8_t, 12>& nonce, ByteView plain,
                                ByteView header, Bytes& onto) {
    return sealOnto(ready->Sealing.get(), nonce, plain, header, usualTag, onto);
}

}  // namespace tarnwel::crypto
