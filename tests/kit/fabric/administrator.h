#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "matter/cert/cert.h"
#include "platform/crypto/p256.h"

namespace tarnwel::kit {

// Founds a Matter fabric in tests and issues certificates to nodes, as a controller does. The
// certificates are valid at any time unless a test changes that.
class Administrator {
public:
    explicit Administrator(uint64_t fabric, bool withIntermediate = false);

    Bytes Root() const;  // in Matter's encoding
    std::optional<Bytes> Intermediate() const;
    Bytes Admit(uint64_t node, const crypto::PointOctets& key,
                const std::vector<uint32_t>& tags = {}) const;

    uint32_t NotBefore = 1;  // for the next certificates

private:
    struct authority {
        crypto::P256Key Key;
        cert::Cert Cert;
    };
    const authority& issuer() const { return intermediate ? *intermediate : root; }

    const uint64_t fabric;
    authority root;
    std::optional<authority> intermediate;
};

}  // namespace tarnwel::kit
