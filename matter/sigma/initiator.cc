#include "matter/sigma/key_agreement.h"
#include "matter/sigma/report.h"
#include "matter/sigma/resume.h"
#include "platform/crypto/secret.h"

namespace tarnwel::sigma {

struct Initiator::state {
    enum class step : uint8_t { New, AwaitsSigma2, AwaitsReport, Done, Failed };

    state(Config config, crypto::Random& random)
        : Given(std::move(config)), Random(random), keys(random) {}

    Result<pase::Reply> Start();
    Result<pase::Reply> Step(uint8_t opcode, ByteView payload);
    Result<void> OnReport(ByteView payload) const;

    Config Given;
    crypto::Random& Random;
    step At = step::New;
    sigma::Session Agreed;

private:
    bool canResume() const;
    Result<pase::Reply> onSigma2(ByteView payload);
    Result<pase::Reply> onSigma2Resume(ByteView payload);

    keyAgreement keys;
    nonce asked{};  // the random octets of our Sigma1
};

Initiator::Initiator(Config config, crypto::Random& random)
    : now(std::make_unique<state>(std::move(config), random)) {}
Initiator::Initiator(Initiator&&) noexcept = default;
Initiator::~Initiator() = default;

Result<pase::Reply> Initiator::Start() { return now->Start(); }

const sigma::Session* Initiator::Session() const {
    return now->At == state::step::Done ? &now->Agreed : nullptr;
}

pase::Outcome Initiator::Handle(uint8_t opcode, ByteView payload) {
    using enum state::step;
    if (now->At == New || now->At == Done || now->At == Failed) return {{}, ErrUnexpected};
    if (opcode == pase::StatusReport::Opcode) {
        const auto good = now->OnReport(payload);
        now->At = good ? Done : Failed;
        return good ? pase::Outcome{} : pase::Outcome{{}, good.error()};
    }
    auto reply = now->Step(opcode, payload);
    if (reply) return {*std::move(reply), {}};
    now->At = Failed;
    return failed(reply.error());
}

bool Initiator::state::canResume() const {
    return Given.Resume && Given.Resume->BelongsTo(*Given.Fabric) &&
           Given.Resume->PeerNodeID == Given.PeerNodeID;
}

Result<pase::Reply> Initiator::state::Start() {
    if (At != step::New) return ErrUnexpected;
    if (!canResume()) Given.Resume.reset();
    Random.Fill(asked);
    const Fabric& fabric = *Given.Fabric;
    sigma1 request{
        .InitiatorRandom = asked,
        .InitiatorSessionID = Given.SessionID,
        .Destination = DestinationID(fabric.IPK, asked, fabric.Root.PublicKey, fabric.FabricID,
                                     Given.PeerNodeID),
        .InitiatorKey = keys.OwnKey(),
        .Params = Given.Params,
    };
    if (Given.Resume) {
        request.Resume = Given.Resume->ID;
        request.ResumeMac = OfInitiator.Make(*Given.Resume, asked, Given.Resume->ID);
    }
    TRY(auto payload, request.Marshal());
    keys.AddToTranscript(payload);
    Agreed.LocalSessionID = Given.SessionID;
    Agreed.Initiator = true;
    Agreed.Fabric = Given.Fabric;
    Agreed.PeerNodeID = Given.PeerNodeID;
    At = step::AwaitsSigma2;
    return pase::Reply{Sigma1Opcode, std::move(payload)};
}

Result<pase::Reply> Initiator::state::Step(uint8_t opcode, ByteView payload) {
    if (At == step::AwaitsSigma2 && opcode == Sigma2Opcode) return onSigma2(payload);
    if (At == step::AwaitsSigma2 && opcode == Sigma2ResumeOpcode && Given.Resume) {
        return onSigma2Resume(payload);
    }
    return ErrUnexpected;
}

Result<void> Initiator::state::OnReport(ByteView payload) const {
    if (At != step::AwaitsReport) return reported(payload);
    TRY(const auto report, pase::StatusReport::Unmarshal(payload));
    if (!report.Success()) return notEstablished(report.Text());
    return {};
}

Result<pase::Reply> Initiator::state::onSigma2(ByteView payload) {
    TRY(const auto message, sigma2::Unmarshal(payload));
    TRY(keys.Agree(message.ResponderKey));
    TRY(const auto peer,
        keys.OpenIdentity(*Given.Fabric, FromResponder, message.Sealed, Given.Now, Given.PeerNodeID,
                          {message.ResponderRandom, message.ResponderKey}));
    keys.AddToTranscript(payload);
    Agreed.PeerSessionID = message.ResponderSessionID;
    Agreed.PeerParams = message.Params;
    Agreed.PeerCATs = peer.NOC.Subject.CATs();
    sigma3 proof;
    TRY(proof.Sealed, keys.SealIdentity(*Given.Fabric, FromInitiator, std::nullopt));
    TRY(auto answer, proof.Marshal());
    keys.AddToTranscript(answer);
    keys.Complete(Agreed, *peer.Resume);
    At = step::AwaitsReport;
    return pase::Reply{Sigma3Opcode, std::move(answer)};
}

Result<pase::Reply> Initiator::state::onSigma2Resume(ByteView payload) {
    TRY(const auto message, sigma2Resume::Unmarshal(payload));
    const Resumption& record = *Given.Resume;
    if (!crypto::SameSecret(message.Mac, OfResponder.Make(record, asked, message.ID))) {
        return notEstablished("Sigma2Resume MIC");
    }
    Agreed.PeerSessionID = message.ResponderSessionID;
    Agreed.PeerParams = message.Params;
    Agreed.Keys = resumedKeys(record, asked);
    Agreed.PeerCATs = record.PeerCATs;
    Agreed.Resumed = true;
    Agreed.Resumption = record;
    Agreed.Resumption.ID = message.ID;
    At = step::Done;
    return pase::SuccessReply();
}

}  // namespace tarnwel::sigma
