#include "matter/transport/credentials.h"

#include <algorithm>
#include <utility>

#include "matter/cert/chain.h"

namespace tarnwel::transport {

namespace {

// A PASE handshake that fails if a window with another passcode opens during it: knowing the old
// passcode must not give access to the new window.
class atWindow final : public handshake {
public:
    atWindow(std::unique_ptr<handshake> machine, const credentials::window& open)
        : machine(std::move(machine)), open(open), code(open.verifier->L) {}

    const char* name() const override { return machine->name(); }
    Result<pase::Reply> start() override { return machine->start(); }
    pase::Outcome handle(uint8_t opcode, ByteView payload) override {
        if (open.verifier && open.verifier->L != code) {
            return {.Reply = pase::FailureReply(pase::InvalidParameter),
                    .Failure = Error("transport: the commissioning window has a new passcode")};
        }
        return machine->handle(opcode, payload);
    }
    std::optional<established> result() const override { return machine->result(); }
    bool guessed() const override { return machine->guessed(); }

private:
    const std::unique_ptr<handshake> machine;
    const credentials::window& open;
    const crypto::PointOctets code;
};

}  // namespace

credentials::credentials(Clock& clock, crypto::Random& random, const Config& config)
    : clock(clock),
      random(random),
      params(config.Params),
      fabrics(config.Fabrics),
      open{config.Verifier, config.Salt, config.Iterations},
      kept(config.Resumptions) {}

bool credentials::answers(uint8_t opcode) const {
    switch (opcode) {
        case pase::PBKDFParamRequestOpcode: return open.verifier.has_value();
        case sigma::Sigma1Opcode: return fabrics != nullptr;
        default: return false;
    }
}

std::unique_ptr<handshake> credentials::answer(uint8_t opcode, uint16_t sessionID) {
    if (opcode == pase::PBKDFParamRequestOpcode) {
        auto machine = run(pase::Responder({.Verifier = *open.verifier,
                                            .Salt = open.salt,
                                            .Iterations = open.iterations,
                                            .SessionID = sessionID,
                                            .Params = params},
                                           random));
        return std::make_unique<atWindow>(std::move(machine), open);
    }
    return run(sigma::Responder({.Fabrics = *fabrics->Get(),
                                 .SessionID = sessionID,
                                 .Params = params,
                                 .Now = cert::Today(clock),
                                 .Resume = [this](const auto& id) { return kept.find(id); }},
                                random));
}

std::unique_ptr<handshake> credentials::callPASE(uint32_t passcode, uint16_t sessionID) {
    return run(
        pase::Initiator({.Passcode = passcode, .SessionID = sessionID, .Params = params}, random));
}

std::unique_ptr<handshake> credentials::callCASE(std::shared_ptr<const sigma::Fabric> fabric,
                                                 uint64_t peerNode, uint16_t sessionID) {
    auto resume = kept.find(*fabric, peerNode);
    return run(sigma::Initiator({.Fabric = std::move(fabric),
                                 .PeerNodeID = peerNode,
                                 .SessionID = sessionID,
                                 .Params = params,
                                 .Now = cert::Today(clock),
                                 .Resume = std::move(resume)},
                                random));
}

bool credentials::keep(const sigma::Resumption& record) {
    // The fabric may have been removed during the handshake.
    const auto isIts = [&](const auto& fabric) { return record.BelongsTo(*fabric); };
    if (fabrics && std::ranges::none_of(*fabrics->Get(), isIts)) return false;
    kept.keep(record);
    return true;
}

bool credentials::dropStaleResumptions() { return fabrics && kept.keepOnly(*fabrics->Get()); }

}  // namespace tarnwel::transport
