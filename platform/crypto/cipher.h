#pragma once

#include <array>
#include <memory>

#include "base/bytes.h"
#include "base/result.h"

namespace tarnwel::crypto {

inline constexpr ErrorKind ErrNotAuthentic{"crypto: message authentication failed"};
inline constexpr ErrorKind ErrKeyLength{"crypto: wrong length of a key, nonce or tag"};
inline constexpr ErrorKind ErrTextLength{"crypto: text too long for the cipher"};
inline constexpr ErrorKind ErrPartialBlock{"crypto: text is not a whole number of blocks"};

// Authenticated encryption. Sealed text ends with its tag. Open fails unless the tag is right.
// `key` has 16, 24 or 32 octets for AES and 32 for ChaCha20.
Result<Bytes> SealCcm(ByteView key, ByteView nonce, ByteView plain, ByteView header, size_t tag);
Result<Bytes> OpenCcm(ByteView key, ByteView nonce, ByteView sealed, ByteView header, size_t tag);
Result<Bytes> SealGcm(ByteView key, ByteView nonce, ByteView plain, ByteView header);
Result<Bytes> OpenGcm(ByteView key, ByteView nonce, ByteView sealed, ByteView header);
Result<Bytes> SealChaCha(ByteView key, ByteView nonce, ByteView plain, ByteView header);
Result<Bytes> OpenChaCha(ByteView key, ByteView nonce, ByteView sealed, ByteView header);

// AES without authentication: a forged text decrypts like any other. `key` has 16, 24 or 32 octets,
// `iv` 16. Each call starts again from `iv`.
inline constexpr size_t AesBlockSize = 16;
// Counter mode; the same call encrypts and decrypts.
Result<Bytes> AesCtr(ByteView key, ByteView iv, ByteView text);
// CBC, for devices that demand it, takes whole blocks. The caller pads, since protocols differ.
Result<Bytes> EncryptCbc(ByteView key, ByteView iv, ByteView plain);
Result<Bytes> DecryptCbc(ByteView key, ByteView iv, ByteView encrypted);
// CFB128, with feedback of a whole block, for texts of any length.
Result<Bytes> EncryptCfb(ByteView key, ByteView iv, ByteView plain);
Result<Bytes> DecryptCfb(ByteView key, ByteView iv, ByteView encrypted);

// One key kept ready for many messages with AES-CCM, such as a secure session's. Not thread-safe.
class CcmKey {
public:
    static Result<CcmKey> New(ByteView key, size_t nonceLength, size_t tagLength);
    CcmKey(CcmKey&&) noexcept;
    CcmKey& operator=(CcmKey&&) noexcept;
    ~CcmKey();

    Result<Bytes> Seal(ByteView nonce, ByteView plain, ByteView header);
    Result<Bytes> Open(ByteView nonce, ByteView sealed, ByteView header);

private:
    struct state;
    explicit CcmKey(std::unique_ptr<state> state);
    std::unique_ptr<state> ready;
};

// One key kept ready for sealing many small messages with ChaCha20-Poly1305. Not thread-safe.
class ChaChaSealer {
public:
    explicit ChaChaSealer(const std::array<uint8_t, 32>& key);
    ~ChaChaSealer();

    // Appends the sealed text to `onto`. `plain` and `header` must not point into `onto`.
    Result<void> Seal(const std::array<uint8_t, 12>& nonce, ByteView plain, ByteView header,
                      Bytes& onto);

private:
    struct state;
    const std::unique_ptr<state> ready;
};

}  // namespace tarnwel::crypto
