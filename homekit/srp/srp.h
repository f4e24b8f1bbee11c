#pragma once

#include <string>
#include <string_view>

#include "base/bytes.h"
#include "base/result.h"

namespace tarnwel::srp {

// The accessory's side of SRP-6a: RFC 5054's group of 3072 bits, generator 5, SHA-512.

inline constexpr ErrorKind ErrKeyTooLong{"srp: key too long"};
inline constexpr ErrorKind ErrBadPublicKey{"srp: bad public key"};
inline constexpr ErrorKind ErrWrongProof{"srp: wrong proof"};

// The accessory stores this in place of the password; 384 octets.
Bytes Verifier(ByteView salt, std::string_view user, std::string_view password);

// One exchange with one client, on one thread.
class Server {
public:
    // `privateKey` is random, 32 octets.
    static Result<Server> New(std::string user, Bytes salt, Bytes verifier, Bytes privateKey);
    Server(Server&&) = default;
    Server& operator=(Server&&) = default;
    ~Server();

    const Bytes& Salt() const { return salt; }
    const Bytes& PublicKey() const { return publicKey; }  // 384 octets

    // Takes the client's public key; a later one replaces it.
    Result<void> SetClientKey(ByteView key);
    // Checks the client's proof that it knows the password, and returns ours.
    Result<Bytes> Verify(ByteView proof) const;
    const Bytes& SessionKey() const { return sessionKey; }  // 64 octets, after SetClientKey

private:
    Server() = default;

    std::string user;
    Bytes salt;
    Bytes verifier;
    Bytes privateKey;
    Bytes publicKey;
    Bytes clientKey;  // as received: the proofs use it without padding
    Bytes sessionKey;
    Bytes clientProof;  // the expected proof; empty before SetClientKey
};

}  // namespace tarnwel::srp
