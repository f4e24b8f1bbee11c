/*
 * Runs the controller's side of the passcode handshake: it sends a request, then its share, then
 * its confirmation, and waits for the device's report. Initiator only holds a pointer to state,
 * whose At says which message may come next. Start must be called first, and then Handle for each
 * message received. Each step moves At forward when its reply is ready, and any failure in Handle
 * moves it to Failed for good.
 */
#include "matter/pase/context.h"
#include "matter/pase/message.h"

namespace tarnwel::pase {

struct Initiator::state {
    enum class step : uint8_t { New, AwaitsResponse, AwaitsPake2, AwaitsReport, Done, Failed };

    state(Config config, crypto::Random& random) : Given(config), Random(random) {}

    Result<Reply> Start();
    Result<Reply> Step(uint8_t opcode, ByteView payload);
    Result<void> OnReport(ByteView payload);

    const Config Given;
    // Only a reference, so the source must outlive the handshake.
    crypto::Random& Random;
    step At = step::New;
    nonce Asked{};  // the random octets of our request
    // Kept as sent, because its octets go into the hash together with the response.
    Bytes Request;
    std::optional<spake2p::Session> Exchange;
    pase::Session Agreed;

private:
    Result<Reply> onResponse(ByteView payload);
    Result<Reply> onPake2(ByteView payload);
};

Initiator::Initiator(Config config, crypto::Random& random)
    : now(std::make_unique<state>(config, random)) {}
// Moves only the pointer, so a session already given out stays where it is. The object moved from
// has no state and must not be used.
Initiator::Initiator(Initiator&&) noexcept = default;
Initiator::~Initiator() = default;

Result<Reply> Initiator::Start() { return now->Start(); }

const pase::Session* Initiator::Session() const {
    // The keys are there one step earlier, but the session counts only after the device has
    // reported success.
    return now->At == state::step::Done ? &now->Agreed : nullptr;
}

Outcome Initiator::Handle(uint8_t opcode, ByteView payload) {
    using enum state::step;
    if (now->At == New || now->At == Done || now->At == Failed) return {{}, ErrUnexpected};
    // A report ends the handshake in any state, so neither result gets a reply.
    if (opcode == StatusReport::Opcode) {
        const auto good = now->OnReport(payload);
        now->At = good ? Done : Failed;
        return good ? Outcome{} : Outcome{{}, good.error()};
    }
    auto reply = now->Step(opcode, payload);
    if (reply) return {*std::move(reply), {}};
    now->At = Failed;
    return failed(reply.error());
}

Result<Reply> Initiator::state::Start() {
    // Asked and Request belong to one run, so a second start is refused.
    if (At != step::New) return ErrUnexpected;
    if (Given.SessionID == 0) return Error("pase: Initiator needs SessionID and Rand");
    Random.Fill(Asked);
    const pbkdfParamRequest request{
        .InitiatorRandom = Asked,
        .InitiatorSessionID = Given.SessionID,
        .Params = Given.Params,
    };
    TRY(Request, request.Marshal());
    Agreed.LocalSessionID = Given.SessionID;
    Agreed.Initiator = true;
    At = step::AwaitsResponse;
    return Reply{PBKDFParamRequestOpcode, Request};
}

Result<Reply> Initiator::state::Step(uint8_t opcode, ByteView payload) {
    if (At == step::AwaitsResponse && opcode == PBKDFParamResponseOpcode) {
        return onResponse(payload);
    }
    if (At == step::AwaitsPake2 && opcode == Pake2Opcode) return onPake2(payload);
    return wrongOpcode(opcode);
}

// Handles the device's final report. A premature success is a failure too.
Result<void> Initiator::state::OnReport(ByteView payload) {
    TRY(const auto report, StatusReport::Unmarshal(payload));
    if (At != step::AwaitsReport || !report.Success()) return notEstablished(report);
    return {};
}

Result<Reply> Initiator::state::onResponse(ByteView payload) {
    TRY(const auto response, pbkdfParamResponse::Unmarshal(payload));
    // Shows that the response belongs to this request and not to another one.
    if (response.InitiatorRandom != Asked) {
        return Error("pase: response does not echo our random");
    }
    if (response.ResponderSessionID == 0) return Error("pase: device chose session ID 0");
    if (!response.Pbkdf) return Error("pase: response has no PBKDF parameters");
    // The device chooses salt and iterations; the secrets match its verifier only if they are
    // derived with the same ones.
    TRY(const auto secrets,
        spake2p::ComputeW0W1(Given.Passcode, response.Pbkdf->Salt, response.Pbkdf->Iterations));
    // Takes the response exactly as received, since encoding it again could change the hash.
    TRY(auto exchange, spake2p::Session::NewProver(contextOf(Request, payload), secrets));
    Exchange.emplace(std::move(exchange));
    TRY(const auto share, Exchange->Share(Random));
    TRY(auto answer, pake1{share}.Marshal());
    Agreed.PeerSessionID = response.ResponderSessionID;
    Agreed.PeerParams = response.Params;
    At = step::AwaitsPake2;
    return Reply{Pake1Opcode, std::move(answer)};
}

Result<Reply> Initiator::state::onPake2(ByteView payload) {
    TRY(const auto message, pake2::Unmarshal(payload));
    // Exchange is set here, because only onResponse leads to this state. Finish needs the device's
    // share and must come before Confirm.
    TRY(const auto mac, Exchange->Finish(message.VerifierShare));
    // Checked before our own confirmation goes out, so a device that doesn't know the passcode's
    // verifier never gets it. The keys may be taken only after this.
    if (auto right = Exchange->Confirm(message.VerifierMac); !right) {
        return notEstablished(right.error());
    }
    TRY(Agreed.Keys, sessionKeys(*Exchange));
    TRY(auto answer, pake3{mac}.Marshal());
    At = step::AwaitsReport;
    return Reply{Pake3Opcode, std::move(answer)};
}

}  // namespace tarnwel::pase
