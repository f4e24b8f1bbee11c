#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "matter/transport/environment.h"
#include "matter/transport/handshake.h"
#include "matter/transport/resumptions.h"

namespace tarnwel::transport {

// The credentials that this node uses in handshakes, as the called and as the calling side.
class credentials final : public answerer {
public:
    // The verifier of the setup passcode; without it the commissioning window is closed.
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

    // Both return whether the records have changed. If the node has fabrics, only their records are
    // kept.
    bool keep(const sigma::Resumption& record);
    bool dropStaleResumptions();
    const std::vector<sigma::Resumption>& allResumptions() const { return kept.all(); }

private:
    Clock& clock;
    crypto::Random& random;
    const pase::SessionParams params;
    const std::shared_ptr<const Current<sigma::FabricList>> fabrics;  // may be null
    window open;
    resumptions kept;
};

}  // namespace tarnwel::transport
