/*
 * Answers a passcode handshake as a state machine: parameter request, Pake1 and Pake3 must arrive
 * in this order, one message for each call of Handle. Handle deals with ended handshakes and
 * status reports itself, and leaves the rest to Step, which picks a method by state and opcode.
 * Each of these methods moves `At` on only after everything that can fail has succeeded. An error
 * moves it to Failed, and nothing leads out of that or of Done.
 */
#include "base/text.h"
#include "matter/pase/context.h"
#include "matter/pase/message.h"

namespace tarnwel::pase {

struct Responder::state {
    enum class step : uint8_t { AwaitsRequest, AwaitsPake1, AwaitsPake3, Done, Failed };

    state(Config config, crypto::Random& random) : Given(std::move(config)), Random(random) {}

    Result<Reply> Step(uint8_t opcode, ByteView payload);

    const Config Given;
    crypto::Random& Random;
    step At = step::AwaitsRequest;
    // Set once Pake2 is ready: its MAC lets the peer test one guess of the passcode, so the
    // attempt counts even if Pake3 never comes.
    bool Guessed = false;
    // Empty until a request is accepted. onPake1 and onPake3 use it unchecked, because `At`
    // reaches their steps only after it is set.
    std::optional<spake2p::Session> Exchange;
    pase::Session Agreed;

private:
    Result<Reply> onRequest(ByteView payload);
    Result<Reply> onPake1(ByteView payload);
    Result<Reply> onPake3(ByteView payload);
};

Responder::Responder(Config config, crypto::Random& random)
    : now(std::make_unique<state>(std::move(config), random)) {}
Responder::Responder(Responder&&) noexcept = default;
Responder::~Responder() = default;

const pase::Session* Responder::Session() const {
    // Agreed is filled from the first request on, so it is withheld until the peer's MAC has been
    // confirmed. The pointer leads into the state on the heap and stays valid when the Responder
    // is moved.
    return now->At == state::step::Done ? &now->Agreed : nullptr;
}

bool Responder::Guessed() const { return now->Guessed; }

Outcome Responder::Handle(uint8_t opcode, ByteView payload) {
    using enum state::step;
    if (now->At == Done || now->At == Failed) return {{}, ErrUnexpected};
    if (opcode == StatusReport::Opcode) {
        // A status report ends the handshake whatever it says, since success is for this side to
        // declare. The reply stays empty: a report isn't answered with another.
        now->At = Failed;
        const auto report = StatusReport::Unmarshal(payload);
        return {{}, report ? notEstablished(*report) : report.error()};
    }
    auto reply = now->Step(opcode, payload);
    if (reply) return {*std::move(reply), {}};
    // A failed step leaves `At` where it was. Without this line the peer could send Pake3 again
    // after a wrong MAC and try another one on the same exchange.
    now->At = Failed;
    return failed(reply.error());
}

Result<Reply> Responder::state::Step(uint8_t opcode, ByteView payload) {
    if (At == step::AwaitsRequest && opcode == PBKDFParamRequestOpcode) return onRequest(payload);
    if (At == step::AwaitsPake1 && opcode == Pake1Opcode) return onPake1(payload);
    if (At == step::AwaitsPake3 && opcode == Pake3Opcode) return onPake3(payload);
    return wrongOpcode(opcode);
}

Result<Reply> Responder::state::onRequest(ByteView payload) {
    if (Given.SessionID == 0) {
        return Error("pase: Responder needs Verifier, SessionID and Rand");
    }
    if (Given.Salt.size() < spake2p::MinSalt || Given.Salt.size() > spake2p::MaxSalt ||
        Given.Iterations < spake2p::MinIterations || Given.Iterations > spake2p::MaxIterations) {
        return Error("pase: Responder salt or iteration count out of range");
    }
    TRY(const auto request, pbkdfParamRequest::Unmarshal(payload));
    if (request.PasscodeID != 0) {
        return Errorf("pase: passcode ID {}, want 0", request.PasscodeID);
    }
    pbkdfParamResponse response{
        .InitiatorRandom = request.InitiatorRandom,
        .ResponderSessionID = Given.SessionID,
        .Params = Given.Params,
    };
    Random.Fill(response.ResponderRandom);
    if (!request.HasPBKDFParameters) response.Pbkdf = {Given.Iterations, Given.Salt};
    TRY(auto answer, response.Marshal());
    // The context is made from the request's bytes as received and the response's bytes as sent,
    // so the answer must be marshalled first and not changed afterwards. If the two sides saw
    // different bytes, their MACs don't match.
    TRY(auto exchange, spake2p::Session::NewVerifier(contextOf(payload, answer), Given.Verifier));
    Exchange.emplace(std::move(exchange));
    Agreed.LocalSessionID = Given.SessionID;
    Agreed.PeerSessionID = request.InitiatorSessionID;
    Agreed.PeerParams = request.Params;
    At = step::AwaitsPake1;
    return Reply{PBKDFParamResponseOpcode, std::move(answer)};
}

Result<Reply> Responder::state::onPake1(ByteView payload) {
    TRY(const auto message, pake1::Unmarshal(payload));
    // In SPAKE2+ the MAC depends on both shares, so this side's share is made before the peer's is
    // worked in.
    TRY(const auto share, Exchange->Share(Random));
    TRY(const auto mac, Exchange->Finish(message.ProverShare));
    TRY(auto answer, (pake2{share, mac}.Marshal()));
    At = step::AwaitsPake3;
    Guessed = true;
    return Reply{Pake2Opcode, std::move(answer)};
}

Result<Reply> Responder::state::onPake3(ByteView payload) {
    TRY(const auto message, pake3::Unmarshal(payload));
    if (auto right = Exchange->Confirm(message.ProverMac); !right) {
        return notEstablished(right.error());
    }
    TRY(Agreed.Keys, sessionKeys(*Exchange));
    At = step::Done;
    return SuccessReply();
}

}  // namespace tarnwel::pase
