#pragma once

#include "platform/crypto/cipher.h"

// AES without authentication, for devices that demand it: a forged text decrypts like any other.
// `key` has 16, 24 or 32 octets, `iv` 16. Each call starts again from `iv`.
namespace tarnwel::crypto {

inline constexpr ErrorKind ErrPartialBlock{"crypto: text is not a whole number of blocks"};
inline constexpr size_t AesBlockSize = 16;

// Takes whole blocks. The caller pads, since protocols differ in it.
Result<Bytes> EncryptCbc(ByteView key, ByteView iv, ByteView plain);
Result<Bytes> DecryptCbc(ByteView key, ByteView iv, ByteView encrypted);

// CFB128, with feedback of a whole block, for texts of any length.
Result<Bytes> EncryptCfb(ByteView key, ByteView iv, ByteView plain);
Result<Bytes> DecryptCfb(ByteView key, ByteView iv, ByteView encrypted);

}  // namespace tarnwel::crypto
