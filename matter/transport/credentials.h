#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "matter/sigma/fabric.h"
#include "matter/transport/handshakes.h"
#include "matter/transport/shared.h"

namespace tarnwel::transport {

// The saved records of CASE sessions, with which the next session with the same peer opens faster:
// one for each peer on each fabric, at most the newest 64.
class resumptions {
public:
    explicit resumptions(std::vector<sigma::Resumption> saved) : records(std::move(saved)) {}

    std::optional<sigma::Resumption> find(const sigma::ResumptionID& id) const;
    std::optional<sigma::Resumption> find(const sigma::Fabric& fabric, uint64_t peerNode) const;

    void keep(const sigma::Resumption& record);
    // Drops the records of all other fabrics. Returns true if there were any.
    bool keepOnly(const sigma::FabricList& fabrics);

    const std::vector<sigma::Resumption>& all() const { return records; }

private:
    std::vector<sigma::Resumption> records;  // oldest first
};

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
    std::unique_ptr<pase::Handshake> answer(uint8_t opcode, uint16_t sessionID) override;

    std::unique_ptr<pase::Handshake> callPASE(uint32_t passcode, uint16_t sessionID);
    std::unique_ptr<pase::Handshake> callCASE(std::shared_ptr<const sigma::Fabric> fabric,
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
