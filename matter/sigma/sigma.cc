/*
 * Runs both sides of the handshake as state machines in which `awaited` tells what may come next.
 * With certificates the messages are Sigma1, Sigma2, Sigma3 and a status report, and `keys` takes
 * in the three Sigma messages in that order on both sides, since their octets form a shared
 * transcript. With the record of an earlier session Sigma2Resume follows Sigma1, the session keys
 * come from that record, and the initiator sends the closing report. Both sides collect their
 * results in `agreed`, which callers see only once `done` is set.
 */
#include "matter/sigma/sigma.h"

#include <algorithm>

#include "matter/sigma/key_agreement.h"
#include "platform/crypto/secret.h"

namespace tarnwel::sigma {
namespace {

using pase::StatusReport;

// The error for a peer's report that came instead of the next message.
Error reported(ByteView payload) {
    const auto report = StatusReport::Unmarshal(payload);
    if (!report) return ErrMalformed;
    // Both callers come here only when no success was due, so a success is an error too and cannot
    // end the handshake early.
    if (report->Success()) return ErrUnexpected;
    return Detailed(report->ProtocolCode == pase::NoSharedRoot ? ErrNoFabric : ErrFailed,
                    report->Text());
}

// Takes over what the earlier session proved. `next` is the ID for the next time.
void resumeFrom(const Resumption& record, const nonce& initiatorRandom, const ResumptionID& next,
                Session& session) {
    session.PeerNodeID = record.PeerNodeID;
    session.PeerCATs = record.PeerCATs;
    // The initiator's fresh random octets go into the keys, so they are not simply those of the
    // earlier session.
    session.Keys = resumedKeys(record, initiatorRandom);
    session.Resumed = true;
    session.Resumption = record;
    // Must follow the copy above, which would overwrite it. The rest of the record, its secret
    // included, carries over unchanged.
    session.Resumption.ID = next;
}

}  // namespace

Responder::Responder(Config config, crypto::Random& random)
    : Handshake(ErrUnexpected, Sigma1Opcode), given(std::move(config)), random(random) {}
// Defined here because the header only declares keyAgreement, and unique_ptr needs the full type
// to delete it.
Responder::~Responder() = default;

Result<pase::Reply> Responder::step(uint8_t opcode, ByteView payload) {
    if (opcode == StatusReport::Opcode) {
        const auto report = StatusReport::Unmarshal(payload);
        // Holds only after Sigma2Resume was sent. On the certificate path the responder sends the
        // final success itself.
        if (opcode == awaited && report && report->Success()) return finish();
        return reported(payload);
    }
    if (opcode != awaited) return ErrUnexpected;
    return opcode == Sigma1Opcode ? onSigma1(payload) : onSigma3(payload);
}

uint16_t Responder::codeOf(const Error& failure) const {
    return Is(failure, ErrNoFabric) ? pase::NoSharedRoot : pase::InvalidParameter;
}

Result<pase::Reply> Responder::onSigma1(ByteView payload) {
    TRY(const auto request, sigma1::Unmarshal(payload));
    agreed.LocalSessionID = given.SessionID;
    agreed.PeerSessionID = request.InitiatorSessionID;
    agreed.PeerParams = request.Params;
    // Resumption comes first. If it is not possible, the same Sigma1 still serves for the
    // certificate path, so `remembered` gives nothing instead of an error.
    if (const auto record = remembered(request)) return resume(request, *record);
    agreed.Fabric = addressed(request);
    if (agreed.Fabric == nullptr) return ErrNoFabric;
    return introduce(request, payload);
}

std::shared_ptr<const Fabric> Responder::addressed(const sigma1& request) const {
    for (const auto& fabric : given.Fabrics) {
        // A destination cannot be read back into a fabric, so it is computed for each of our
        // fabrics with the initiator's random octets and compared.
        const auto own = DestinationID(fabric->IPK, request.InitiatorRandom, fabric->Root.PublicKey,
                                       fabric->FabricID, fabric->NodeID);
        if (crypto::SameSecret(own, request.Destination)) return fabric;
    }
    return nullptr;
}

// Gives the record that the initiator wants to resume with, if we also have it and it is still
// valid. Sets the fabric.
std::optional<Resumption> Responder::remembered(const sigma1& request) {
    if (!request.Resume || !given.Resume) return {};
    const auto record = given.Resume(*request.Resume);
    if (!record) return {};
    // A record whose fabric is no longer in the list must not open a session.
    const auto fabric =
        std::ranges::find_if(given.Fabrics, [&](const auto& f) { return record->BelongsTo(*f); });
    if (fabric == given.Fabrics.end()) return {};
    // The ID alone proves nothing. The MAC shows that the initiator also holds the secret of this
    // record, and `agreed.Fabric` is set only after that.
    const mac right = OfInitiator.Make(*record, request.InitiatorRandom, *request.Resume);
    if (!crypto::SameSecret(right, *request.ResumeMac)) return {};
    agreed.Fabric = *fabric;
    return record;
}

Result<pase::Reply> Responder::resume(const sigma1& request, const Resumption& record) {
    sigma2Resume message{.ResponderSessionID = given.SessionID, .Params = given.Params};
    // The new ID is drawn before the MAC is made, because the MAC covers it.
    random.Fill(message.ID);
    message.Mac = OfResponder.Make(record, request.InitiatorRandom, message.ID);
    TRY(auto answer, message.Marshal());
    resumeFrom(record, request.InitiatorRandom, message.ID, agreed);
    awaited = StatusReport::Opcode;
    return pase::Reply{Sigma2ResumeOpcode, std::move(answer)};
}

// Answers with our own identity.
Result<pase::Reply> Responder::introduce(const sigma1& request, ByteView payload) {
    keys = std::make_unique<keyAgreement>(random);
    TRY(keys->Agree(request.InitiatorKey));
    // Sigma1 goes in before sealing and Sigma2 after it, as Sigma2 contains the sealed part.
    // Initiator::onSigma2 keeps the same order, or the two transcripts would differ.
    keys->AddToTranscript(payload);
    sigma2 message{
        .ResponderSessionID = given.SessionID,
        .ResponderKey = keys->OwnKey(),
        .Params = given.Params,
    };
    random.Fill(message.ResponderRandom);
    // Travels inside the sealed part and is kept until onSigma3, where it becomes the ID of the
    // new record.
    random.Fill(next);
    TRY(message.Sealed, keys->SealIdentity(*agreed.Fabric, FromResponder, next,
                                           {message.ResponderRandom, message.ResponderKey}));
    TRY(auto answer, message.Marshal());
    keys->AddToTranscript(answer);
    awaited = Sigma3Opcode;
    return pase::Reply{Sigma2Opcode, std::move(answer)};
}

Result<pase::Reply> Responder::onSigma3(ByteView payload) {
    TRY(const auto message, sigma3::Unmarshal(payload));
    // No node ID is demanded, since the responder cannot know who calls. It takes the ID from the
    // certificate below.
    TRY(const auto peer,
        keys->OpenIdentity(*agreed.Fabric, FromInitiator, message.Sealed, given.Now, std::nullopt));
    keys->AddToTranscript(payload);
    agreed.PeerNodeID = peer.NOC.NodeID().value_or(0);
    agreed.PeerCATs = peer.NOC.Subject.CATs();
    keys->Complete(agreed, next);
    return finish(pase::SuccessReply());
}

Initiator::Initiator(Config config, crypto::Random& random)
    : Handshake(ErrUnexpected),
      given(std::move(config)),
      random(random),
      keys(std::make_unique<keyAgreement>(random)) {}
Initiator::~Initiator() = default;

Result<pase::Reply> Initiator::Start() {
    // Start sets the fabric near its end, so a second call after a successful one is refused.
    if (agreed.Fabric) return ErrUnexpected;
    const Fabric& fabric = *given.Fabric;
    const bool canResume = given.Resume && given.Resume->BelongsTo(fabric) &&
                           given.Resume->PeerNodeID == given.PeerNodeID;
    // A record for another fabric or peer is dropped for good. Sigma1 then does not offer it, and
    // `step` refuses a Sigma2Resume.
    if (!canResume) given.Resume.reset();
    random.Fill(asked);
    sigma1 request{
        .InitiatorRandom = asked,
        .InitiatorSessionID = given.SessionID,
        .Destination = DestinationID(fabric.IPK, asked, fabric.Root.PublicKey, fabric.FabricID,
                                     given.PeerNodeID),
        .InitiatorKey = keys->OwnKey(),
        .Params = given.Params,
    };
    if (given.Resume) {
        request.Resume = given.Resume->ID;
        request.ResumeMac = OfInitiator.Make(*given.Resume, asked, given.Resume->ID);
    }
    TRY(auto payload, request.Marshal());
    keys->AddToTranscript(payload);
    agreed.LocalSessionID = given.SessionID;
    agreed.Initiator = true;
    agreed.Fabric = given.Fabric;
    agreed.PeerNodeID = given.PeerNodeID;
    awaited = Sigma2Opcode;
    return pase::Reply{Sigma1Opcode, std::move(payload)};
}

Result<pase::Reply> Initiator::step(uint8_t opcode, ByteView payload) {
    if (opcode == StatusReport::Opcode) return onReport(payload);
    if (awaited != Sigma2Opcode) return ErrUnexpected;
    if (opcode == Sigma2Opcode) return onSigma2(payload);
    if (opcode == Sigma2ResumeOpcode && given.Resume) return onSigma2Resume(payload);
    return ErrUnexpected;
}

Result<pase::Reply> Initiator::onReport(ByteView payload) {
    if (awaited != StatusReport::Opcode) return reported(payload);
    TRY(const auto report, StatusReport::Unmarshal(payload));
    if (!report.Success()) return Detailed(ErrFailed, report.Text());
    return finish();
}

Result<pase::Reply> Initiator::onSigma2(ByteView payload) {
    TRY(const auto message, sigma2::Unmarshal(payload));
    // The shared secret must exist before the sealed identity can be opened.
    TRY(keys->Agree(message.ResponderKey));
    TRY(const auto peer,
        keys->OpenIdentity(*given.Fabric, FromResponder, message.Sealed, given.Now,
                           given.PeerNodeID, {message.ResponderRandom, message.ResponderKey}));
    keys->AddToTranscript(payload);
    agreed.PeerSessionID = message.ResponderSessionID;
    agreed.PeerParams = message.Params;
    agreed.PeerCATs = peer.NOC.Subject.CATs();
    sigma3 proof;
    TRY(proof.Sealed, keys->SealIdentity(*given.Fabric, FromInitiator, std::nullopt));
    TRY(auto answer, proof.Marshal());
    keys->AddToTranscript(answer);
    // OpenIdentity refuses a responder that names no resumption ID, so the value is there. Sigma3
    // must already be in the transcript, as it is when the responder calls Complete.
    keys->Complete(agreed, *peer.Resume);
    awaited = StatusReport::Opcode;
    return pase::Reply{Sigma3Opcode, std::move(answer)};
}

Result<pase::Reply> Initiator::onSigma2Resume(ByteView payload) {
    TRY(const auto message, sigma2Resume::Unmarshal(payload));
    const Resumption& record = *given.Resume;
    // Checked before anything from the message enters `agreed`. The MAC is bound to the random
    // octets of our own Sigma1, so an answer to another Sigma1 does not match.
    if (!crypto::SameSecret(message.Mac, OfResponder.Make(record, asked, message.ID))) {
        return Detailed(ErrFailed, "Sigma2Resume MIC");
    }
    agreed.PeerSessionID = message.ResponderSessionID;
    agreed.PeerParams = message.Params;
    resumeFrom(record, asked, message.ID, agreed);
    return finish(pase::SuccessReply());
}

}  // namespace tarnwel::sigma
