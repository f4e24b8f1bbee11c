/*
 * Runs the responder's side of the handshake as a state machine driven by Handle, one call for
 * each message received. The first message either resumes a remembered session or, if that is not
 * possible, starts the exchange of certificates. The first path then waits for a success report,
 * the second for Sigma3, and both end in Done, where Session begins to return the result. An error
 * before that ends the handshake for good, so a new one needs a new Responder.
 */
#include <algorithm>

#include "matter/sigma/key_agreement.h"
#include "matter/sigma/report.h"
#include "matter/sigma/resume.h"
#include "platform/crypto/secret.h"

namespace tarnwel::sigma {

struct Responder::state {
    enum class step : uint8_t { AwaitsSigma1, AwaitsSigma3, AwaitsReport, Done, Failed };

    state(Config config, crypto::Random& random) : Given(std::move(config)), Random(random) {}

    Result<pase::Reply> Step(uint8_t opcode, ByteView payload);

    const Config Given;
    crypto::Random& Random;
    step At = step::AwaitsSigma1;
    sigma::Session Agreed;

private:
    Result<pase::Reply> onSigma1(ByteView payload);
    std::shared_ptr<const Fabric> addressed(const sigma1& request) const;
    std::optional<Resumption> remembered(const sigma1& request);
    Result<pase::Reply> resume(const sigma1& request, const Resumption& record);
    Result<pase::Reply> introduce(const sigma1& request, ByteView payload);
    Result<pase::Reply> onSigma3(ByteView payload);

    // Stays empty on resumption, which needs no temporary key.
    std::optional<keyAgreement> keys;
    // Sent inside our sealed identity and needed again in onSigma3, where it becomes the ID of the
    // new record.
    ResumptionID next{};
};

Responder::Responder(Config config, crypto::Random& random)
    : now(std::make_unique<state>(std::move(config), random)) {}
Responder::Responder(Responder&&) noexcept = default;
Responder::~Responder() = default;

const sigma::Session* Responder::Session() const {
    // On resumption the keys are already in Agreed while the report is awaited, so this hides them
    // until the peer confirms.
    return now->At == state::step::Done ? &now->Agreed : nullptr;
}

pase::Outcome Responder::Handle(uint8_t opcode, ByteView payload) {
    using enum state::step;
    // Leaves the step alone, so a late message does not take away a finished session.
    if (now->At == Done || now->At == Failed) return {{}, ErrUnexpected};
    // A report gets no answer. Only a success report after Sigma2Resume completes the handshake;
    // in the earlier steps even success is an error.
    if (opcode == pase::StatusReport::Opcode) {
        const auto report = pase::StatusReport::Unmarshal(payload);
        const bool resumed = now->At == AwaitsReport && report && report->Success();
        now->At = resumed ? Done : Failed;
        return resumed ? pase::Outcome{} : pase::Outcome{{}, reported(payload)};
    }
    auto reply = now->Step(opcode, payload);
    if (reply) return {*std::move(reply), {}};
    now->At = Failed;
    return failed(reply.error());
}

Result<pase::Reply> Responder::state::Step(uint8_t opcode, ByteView payload) {
    if (At == step::AwaitsSigma1 && opcode == Sigma1Opcode) return onSigma1(payload);
    if (At == step::AwaitsSigma3 && opcode == Sigma3Opcode) return onSigma3(payload);
    return ErrUnexpected;
}

Result<pase::Reply> Responder::state::onSigma1(ByteView payload) {
    TRY(const auto request, sigma1::Unmarshal(payload));
    Agreed.LocalSessionID = Given.SessionID;
    Agreed.PeerSessionID = request.InitiatorSessionID;
    Agreed.PeerParams = request.Params;
    // A refused resumption is not an error: the handshake goes on with certificates and the
    // destination decides the fabric.
    if (const auto record = remembered(request)) return resume(request, *record);
    Agreed.Fabric = addressed(request);
    if (Agreed.Fabric == nullptr) return ErrNoFabric;
    return introduce(request, payload);
}

std::shared_ptr<const Fabric> Responder::state::addressed(const sigma1& request) const {
    for (const auto& fabric : Given.Fabrics) {
        const auto own = DestinationID(fabric->IPK, request.InitiatorRandom, fabric->Root.PublicKey,
                                       fabric->FabricID, fabric->NodeID);
        if (crypto::SameSecret(own, request.Destination)) return fabric;
    }
    return nullptr;
}

// Gives the record that the initiator wants to resume with, if we also have it and it is still
// valid. Sets the fabric.
std::optional<Resumption> Responder::state::remembered(const sigma1& request) {
    if (!request.Resume || !Given.Resume) return {};
    const auto record = Given.Resume(*request.Resume);
    if (!record) return {};
    const auto fabric =
        std::ranges::find_if(Given.Fabrics, [&](const auto& f) { return record->BelongsTo(*f); });
    if (fabric == Given.Fabrics.end()) return {};
    const mac right = OfInitiator.Make(*record, request.InitiatorRandom, *request.Resume);
    if (!crypto::SameSecret(right, *request.ResumeMac)) return {};
    Agreed.Fabric = *fabric;
    return record;
}

Result<pase::Reply> Responder::state::resume(const sigma1& request, const Resumption& record) {
    sigma2Resume message{.ResponderSessionID = Given.SessionID, .Params = Given.Params};
    Random.Fill(message.ID);
    message.Mac = OfResponder.Make(record, request.InitiatorRandom, message.ID);
    TRY(auto answer, message.Marshal());
    // Uses the old ID, which is still in `record`; only the copy for the session gets the new one
    // below. The secret stays the same.
    Agreed.Keys = resumedKeys(record, request.InitiatorRandom);
    Agreed.PeerNodeID = record.PeerNodeID;
    Agreed.PeerCATs = record.PeerCATs;
    Agreed.Resumed = true;
    Agreed.Resumption = record;
    Agreed.Resumption.ID = message.ID;
    At = step::AwaitsReport;
    return pase::Reply{Sigma2ResumeOpcode, std::move(answer)};
}

// Answers with our own identity.
Result<pase::Reply> Responder::state::introduce(const sigma1& request, ByteView payload) {
    keys.emplace(Random);
    TRY(keys->Agree(request.InitiatorKey));
    // These are the bytes as received, not a new encoding: fields that parsing ignores still count
    // in the initiator's hash.
    keys->AddToTranscript(payload);
    sigma2 message{
        .ResponderSessionID = Given.SessionID,
        .ResponderKey = keys->OwnKey(),
        .Params = Given.Params,
    };
    Random.Fill(message.ResponderRandom);
    Random.Fill(next);
    // The transcript holds only Sigma1 at this point. The random and the key of the answer go into
    // the salt as extra parts, so the random must be filled in before; the answer itself can be
    // added only once it is complete.
    TRY(message.Sealed, keys->SealIdentity(*Agreed.Fabric, FromResponder, next,
                                           {message.ResponderRandom, message.ResponderKey}));
    TRY(auto answer, message.Marshal());
    keys->AddToTranscript(answer);
    At = step::AwaitsSigma3;
    return pase::Reply{Sigma2Opcode, std::move(answer)};
}

Result<pase::Reply> Responder::state::onSigma3(ByteView payload) {
    TRY(const auto message, sigma3::Unmarshal(payload));
    // No particular node is wanted here, any node of the fabric may connect. The sealing key
    // depends on Sigma1 and Sigma2 alone, so Sigma3 is added afterwards, but before Complete,
    // whose session keys cover all three.
    TRY(const auto peer,
        keys->OpenIdentity(*Agreed.Fabric, FromInitiator, message.Sealed, Given.Now, std::nullopt));
    keys->AddToTranscript(payload);
    Agreed.PeerNodeID = peer.NOC.NodeID().value_or(0);
    Agreed.PeerCATs = peer.NOC.Subject.CATs();
    keys->Complete(Agreed, next);
    At = step::Done;
    return pase::SuccessReply();
}

}  // namespace tarnwel::sigma
