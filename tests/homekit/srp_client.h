#pragma once

#include <string_view>

#include "base/bytes.h"

namespace tarnwel::homekit {

// The controller's side of SRP-6a, for tests: a phone's calculations in pair-setup.
struct SrpClient {
    // `privateKey` is the client's secret exponent; `salt` and `serverKey` come from the server.
    SrpClient(std::string_view user, std::string_view password, const Bytes& privateKey,
              ByteView salt, ByteView serverKey);

    static Bytes PublicKey(const Bytes& privateKey);
    static const Bytes& Prime();

    Bytes Secret;       // S, the shared secret
    Bytes SessionKey;   // K
    Bytes Proof;        // M1
    Bytes ServerProof;  // M2, the expected answer
};

}  // namespace tarnwel::homekit
