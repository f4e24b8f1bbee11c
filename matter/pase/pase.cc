/*
 * Runs both sides of the passcode handshake as state machines. A received message reaches step,
 * which compares its opcode with `awaited` and picks the handler. The order is request, response,
 * Pake1, Pake2, Pake3 and a final status report; a handler that expects a further message sets
 * `awaited` only after the calls that can fail. The first two messages create `exchange`, which
 * the later handlers rely on, and `agreed` is filled along the way until the confirmed exchange
 * yields the keys.
 */
#include "matter/pase/pase.h"

#include "base/text.h"
#include "matter/pase/message.h"
#include "platform/crypto/secret.h"

namespace tarnwel::pase {
namespace {

// The hash of both sides' first messages, exactly as they were sent.
crypto::Sha256Sum contextOf(ByteView request, ByteView response) {
    // Both sides must hash the same octets in the same order, the request before the response.
    // Otherwise their key confirmation fails even with the right passcode.
    return crypto::Sha256({AsBytes("CHIP PAKE V1 Commissioning"), request, response});
}

// The exchange must be confirmed.
Result<message::SessionKeys> sessionKeys(const spake2p::Session& exchange) {
    TRY(auto key, exchange.Key());
    // Must be declared after `key`: locals are destroyed in reverse order, so its destructor runs
    // once the result is built and while `key` still exists.
    const crypto::Wiper wiper(key);
    return message::DeriveSessionKeys(key, {}, "SessionKeys");
}

Error notEstablished(const Error& why) {
    // Carries both `why` and ErrFailed, so that Is finds either: a wrong MAC matches
    // spake2p::ErrConfirmation and ErrFailed.
    return {Format("{}: {}", ErrFailed.Text, why), why, ErrFailed};
}

Error wrongOpcode(uint8_t opcode) {
    return {Format("{}: opcode {:#04x}", ErrUnexpected.Text, opcode), ErrUnexpected};
}

}  // namespace

Responder::Responder(Config config, crypto::Random& random)
    : Handshake(ErrUnexpected, PBKDFParamRequestOpcode), given(std::move(config)), random(random) {}

Result<Reply> Responder::step(uint8_t opcode, ByteView payload) {
    // A report ends the handshake whatever is awaited. Even one of success counts as a failure,
    // since it is the device that sends that report.
    if (opcode == StatusReport::Opcode) {
        TRY(const auto report, StatusReport::Unmarshal(payload));
        return notEstablished(Error(report.Text()));
    }
    if (opcode != awaited) return wrongOpcode(opcode);
    if (opcode == PBKDFParamRequestOpcode) return onRequest(payload);
    return opcode == Pake1Opcode ? onPake1(payload) : onPake3(payload);
}

Result<Reply> Responder::onRequest(ByteView payload) {
    if (given.SessionID == 0) {
        return Error("pase: Responder needs Verifier, SessionID and Rand");
    }
    // The configuration is checked before the payload, so a salt that is too short is reported
    // even when the request is empty.
    if (given.Salt.size() < spake2p::MinSalt || given.Salt.size() > spake2p::MaxSalt ||
        given.Iterations < spake2p::MinIterations || given.Iterations > spake2p::MaxIterations) {
        return Error("pase: Responder salt or iteration count out of range");
    }
    TRY(const auto asked, pbkdfParamRequest::Unmarshal(payload));
    if (asked.PasscodeID != 0) return Errorf("pase: passcode ID {}, want 0", asked.PasscodeID);
    pbkdfParamResponse response{
        .InitiatorRandom = asked.InitiatorRandom,
        .ResponderSessionID = given.SessionID,
        .Params = given.Params,
    };
    random.Fill(response.ResponderRandom);
    if (!asked.HasPBKDFParameters) response.Pbkdf = {given.Iterations, given.Salt};
    // The context covers the exact octets of the answer, so it is marshalled before the session is
    // made, and moved into the reply only after it was hashed.
    TRY(auto answer, response.Marshal());
    TRY(auto begun, spake2p::Session::NewVerifier(contextOf(payload, answer), given.Verifier));
    exchange.emplace(std::move(begun));
    agreed.LocalSessionID = given.SessionID;
    agreed.PeerSessionID = asked.InitiatorSessionID;
    agreed.PeerParams = asked.Params;
    awaited = Pake1Opcode;
    return Reply{PBKDFParamResponseOpcode, std::move(answer)};
}

Result<Reply> Responder::onPake1(ByteView payload) {
    TRY(const auto message, pake1::Unmarshal(payload));
    // `exchange` has a value here, because Pake1 is awaited only once onRequest has filled it.
    TRY(const auto share, exchange->Share(random));
    TRY(const auto mac, exchange->Finish(message.ProverShare));
    // The extra parentheses keep the preprocessor from splitting the macro's argument at the comma
    // between the braces.
    TRY(auto answer, (pake2{share, mac}.Marshal()));
    awaited = Pake3Opcode;
    // Pake2 carries our MAC, from which the other side can tell whether its passcode is right. So
    // the attempt counts from here on, even if no Pake3 follows; a Pake1 that fails above doesn't
    // count.
    guessed = true;
    return Reply{Pake2Opcode, std::move(answer)};
}

Result<Reply> Responder::onPake3(ByteView payload) {
    TRY(const auto message, pake3::Unmarshal(payload));
    if (auto right = exchange->Confirm(message.ProverMac); !right) {
        return notEstablished(right.error());
    }
    TRY(agreed.Keys, sessionKeys(*exchange));
    return finish(SuccessReply());
}

Initiator::Initiator(Config config, crypto::Random& random)
    : Handshake(ErrUnexpected), given(config), random(random) {}

Result<Reply> Initiator::Start() {
    // A stored request means that Start has succeeded before.
    if (!request.empty()) return ErrUnexpected;
    if (given.SessionID == 0) return Error("pase: Initiator needs SessionID and Rand");
    random.Fill(asked);
    // HasPBKDFParameters stays false, so the device has to send its salt and iteration count, and
    // onResponse insists on them.
    const pbkdfParamRequest first{
        .InitiatorRandom = asked,
        .InitiatorSessionID = given.SessionID,
        .Params = given.Params,
    };
    TRY(request, first.Marshal());
    agreed.LocalSessionID = given.SessionID;
    agreed.Initiator = true;
    awaited = PBKDFParamResponseOpcode;
    // Copied, not moved: onResponse still has to hash `request`.
    return Reply{PBKDFParamRequestOpcode, request};
}

Result<Reply> Initiator::step(uint8_t opcode, ByteView payload) {
    // Comes before the look at `awaited`, since the device may report a failure in place of the
    // message that is due.
    if (opcode == StatusReport::Opcode) return onReport(payload);
    if (opcode != awaited) return wrongOpcode(opcode);
    return opcode == PBKDFParamResponseOpcode ? onResponse(payload) : onPake2(payload);
}

// Handles the device's final report. A premature success is a failure too.
Result<Reply> Initiator::onReport(ByteView payload) {
    TRY(const auto report, StatusReport::Unmarshal(payload));
    if (awaited != StatusReport::Opcode || !report.Success()) {
        return notEstablished(Error(report.Text()));
    }
    return finish();
}

Result<Reply> Initiator::onResponse(ByteView payload) {
    TRY(const auto response, pbkdfParamResponse::Unmarshal(payload));
    // The echo ties the response to this request; an answer to another commissioner ends here,
    // before the costly derivation from the passcode.
    if (response.InitiatorRandom != asked) {
        return Error("pase: response does not echo our random");
    }
    if (response.ResponderSessionID == 0) return Error("pase: device chose session ID 0");
    if (!response.Pbkdf) return Error("pase: response has no PBKDF parameters");
    TRY(const auto secrets,
        spake2p::ComputeW0W1(given.Passcode, response.Pbkdf->Salt, response.Pbkdf->Iterations));
    TRY(auto begun, spake2p::Session::NewProver(contextOf(request, payload), secrets));
    exchange.emplace(std::move(begun));
    TRY(const auto share, exchange->Share(random));
    TRY(auto answer, pake1{share}.Marshal());
    agreed.PeerSessionID = response.ResponderSessionID;
    agreed.PeerParams = response.Params;
    awaited = Pake2Opcode;
    return Reply{Pake1Opcode, std::move(answer)};
}

Result<Reply> Initiator::onPake2(ByteView payload) {
    TRY(const auto message, pake2::Unmarshal(payload));
    // Our MAC is ready here but leaves only if the device's MAC is right, so a wrong passcode
    // never leads to a Pake3.
    TRY(const auto mac, exchange->Finish(message.VerifierShare));
    if (auto right = exchange->Confirm(message.VerifierMac); !right) {
        return notEstablished(right.error());
    }
    TRY(agreed.Keys, sessionKeys(*exchange));
    TRY(auto answer, pake3{mac}.Marshal());
    // The keys exist now, yet Session gives nothing until the device has reported success.
    awaited = StatusReport::Opcode;
    return Reply{Pake3Opcode, std::move(answer)};
}

}  // namespace tarnwel::pase
