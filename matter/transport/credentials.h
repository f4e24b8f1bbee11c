#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "matter/transport/environment.h"
#include "matter/transport/handshake.h"
#include "matter/transport/resumptions.h"

namespace tarnwel::transport {

// What this node proves itself with, to those that call it and to those it calls.
class credentials final : public answerer {
public:
    // What a commissioner must know; without a verifier the commissioning window is closed.
    struct window {
        std::optional<spake2p::Verifier> verifier;
        Bytes salt;
        uint32_t iterations = 0;
    };

    credentials(Clock& clock, crypto::Random& random, const Config& config);

    void set(window next) { open = std::move(next); }

    bool answers(uint8_t opcode) const override;
    std::unique_ptr<handshake> answer(uint8_t opcode, uint16_t sessionID) override;

    std::unique_ptr<handshake> callPASE(uint32_t passcode, uint16_t sessionID);
    std::unique_ptr<handshake> callCASE(std::shared_ptr<const sigma::Fabric> fabric,
                                        uint64_t peerNode, uint16_t sessionID);

    // Both say whether the records have changed. A node that answers for fabrics keeps only theirs.
    bool keep(const sigma::Resumption& record);
    bool dropStaleResumptions();
    const std::vector<sigma::Resumption>& allResumptions() const { return kept.all(); }

private:
    Clock& clock;
    crypto::Random& random;
    const pase::SessionParams params;
    const std::shared_ptr<const Current<sigma::FabricList>> fabrics;  // may be none
    window open;
    resumptions kept;
};

}  // namespace tarnwel::transport
