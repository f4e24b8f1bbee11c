/*
 * Makes the handshake objects for both sides of PASE and CASE from one set of credentials, and
 * keeps the resumption records that shorten later CASE handshakes. For an incoming handshake,
 * `answers` tells whether the opcode can be served and `answer` then builds the responder.
 * Responders stay tied to this object: they see a window replaced by `set` and look up records
 * while they run, so it must outlive them. New records come in through `keep`, which checks them
 * against the current fabrics.
 */
#include "matter/transport/credentials.h"

#include <algorithm>
#include <utility>

#include "matter/cert/cert.h"
#include "matter/pase/pase.h"
#include "matter/sigma/sigma.h"

namespace tarnwel::transport {

namespace {

constexpr size_t maxResumptions = 64;

template <class Wanted>
std::optional<sigma::Resumption> first(const std::vector<sigma::Resumption>& of, Wanted wanted) {
    const auto place = std::ranges::find_if(of, wanted);
    if (place == of.end()) return {};
    // This is a copy, so it stays valid when the vector changes.
    return *place;
}

// Fails if a window with another passcode opens during the handshake: knowing the old passcode must
// not give access to the new window.
class windowResponder final : public pase::Responder {
public:
    // The window must be open here, as its verifier is read without a check. `open` refers to the
    // live window, while `code` is a copy of its L at the start.
    windowResponder(const credentials::window& open, uint16_t sessionID,
                    const pase::SessionParams& params, crypto::Random& random)
        : Responder({.Verifier = *open.verifier,
                     .Salt = open.salt,
                     .Iterations = open.iterations,
                     .SessionID = sessionID,
                     .Params = params},
                    random),
          open(open),
          code(open.verifier->L) {}

    pase::Outcome Handle(uint8_t opcode, ByteView payload) override {
        // A window that has merely closed does not stop the handshake here. L is derived from the
        // passcode, salt and iterations, so a window that differs in one of them does.
        if (open.verifier && open.verifier->L != code) {
            return {.Reply = pase::FailureReply(pase::InvalidParameter),
                    .Failure = Error("transport: the commissioning window has a new passcode")};
        }
        return Responder::Handle(opcode, payload);
    }

private:
    const credentials::window& open;
    const crypto::PointOctets code;
};

}  // namespace

std::optional<sigma::Resumption> resumptions::find(const sigma::ResumptionID& id) const {
    return first(records, [&](const auto& record) { return record.ID == id; });
}

std::optional<sigma::Resumption> resumptions::find(const sigma::Fabric& fabric,
                                                   uint64_t peerNode) const {
    return first(records, [&](const auto& record) {
        // Node IDs are unique only within a fabric, so the fabric must match too.
        return record.PeerNodeID == peerNode && record.BelongsTo(fabric);
    });
}

void resumptions::keep(const sigma::Resumption& record) {
    // Removing the peer's old record first keeps one for each peer, and puts the new one at the
    // end as the newest.
    std::erase_if(records, [&](const auto& other) {
        return other.FabricIndex == record.FabricIndex && other.PeerNodeID == record.PeerNodeID;
    });
    records.push_back(record);
    if (records.size() > maxResumptions) {
        // Erases a range because the saved list given at the start is not trimmed: 70 saved
        // records and one for a new peer make 71, and the oldest 7 go.
        records.erase(records.begin(), records.end() - maxResumptions);
    }
}

bool resumptions::keepOnly(const sigma::FabricList& fabrics) {
    const auto isStale = [&](const sigma::Resumption& record) {
        // With an empty fabric list this holds for every record, so all are dropped.
        return std::ranges::none_of(fabrics, [&](const auto& f) { return record.BelongsTo(*f); });
    };
    return std::erase_if(records, isStale) > 0;
}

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

// Call only after `answers` gave true for this opcode: the verifier or `fabrics` is used
// unchecked, and every opcode but the PASE one gets a CASE responder.
std::unique_ptr<pase::Handshake> credentials::answer(uint8_t opcode, uint16_t sessionID) {
    if (opcode == pase::PBKDFParamRequestOpcode) {
        return std::make_unique<windowResponder>(open, sessionID, params, random);
    }
    return std::make_unique<sigma::Responder>(
        sigma::Responder::Config{.Fabrics = *fabrics->Get(),
                                 .SessionID = sessionID,
                                 .Params = params,
                                 .Now = cert::Today(clock),
                                 .Resume = [this](const auto& id) { return kept.find(id); }},
        random);
}

std::unique_ptr<pase::Handshake> credentials::callPASE(uint32_t passcode, uint16_t sessionID) {
    return std::make_unique<pase::Initiator>(
        pase::Initiator::Config{.Passcode = passcode, .SessionID = sessionID, .Params = params},
        random);
}

std::unique_ptr<pase::Handshake> credentials::callCASE(std::shared_ptr<const sigma::Fabric> fabric,
                                                       uint64_t peerNode, uint16_t sessionID) {
    // Must be looked up before `fabric` is moved from below, which leaves it null.
    auto resume = kept.find(*fabric, peerNode);
    return std::make_unique<sigma::Initiator>(sigma::Initiator::Config{.Fabric = std::move(fabric),
                                                                       .PeerNodeID = peerNode,
                                                                       .SessionID = sessionID,
                                                                       .Params = params,
                                                                       .Now = cert::Today(clock),
                                                                       .Resume = std::move(resume)},
                                              random);
}

bool credentials::keep(const sigma::Resumption& record) {
    // The fabric may have been removed during the handshake.
    const auto isIts = [&](const auto& fabric) { return record.BelongsTo(*fabric); };
    // Without `fabrics` there is nothing to compare with, and the record is kept.
    if (fabrics && std::ranges::none_of(*fabrics->Get(), isIts)) return false;
    kept.keep(record);
    return true;
}

bool credentials::dropStaleResumptions() { return fabrics && kept.keepOnly(*fabrics->Get()); }

}  // namespace tarnwel::transport
