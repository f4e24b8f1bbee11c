/*
 * Feeds arbitrary octets to the responder and the message parsers, and traps if the responder's
 * count of guesses or its session contradicts what it answered.
 */
#include "matter/pase/message.h"
#include "matter/pase/pase.h"

using namespace tarnwel;  // NOLINT

// Handles the input like a stranger's messages: as the first one, and as Pake1 after a valid
// request.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    // Static, so that the verifier is computed once and not for each input.
    static const Bytes salt(spake2p::MinSalt);
    static const pase::Responder::Config device{
        .Verifier = *spake2p::NewVerifier(1, salt, spake2p::MinIterations),
        .Salt = salt,
        .Iterations = spake2p::MinIterations,
        .SessionID = 1};
    const ByteView payload(data, size);
    pase::Responder(device, crypto::SystemRandom()).Handle(pase::PBKDFParamRequestOpcode, payload);

    if (pase::pake1::Unmarshal(payload)) {
        pase::Responder responder(device, crypto::SystemRandom());
        // A request with only default values is valid: its passcode ID is 0, the one that the
        // responder accepts.
        responder.Handle(pase::PBKDFParamRequestOpcode, *pase::pbkdfParamRequest{}.Marshal());
        const bool answered = !responder.Handle(pase::Pake1Opcode, payload).Failure;
        // An answered Pake1 must count as a guess and a refused one must not. No session may exist
        // before Pake3.
        if (responder.Guessed() != answered || responder.Session() != nullptr) __builtin_trap();
    }
    static_cast<void>(pase::pbkdfParamResponse::Unmarshal(payload));
    static_cast<void>(pase::pake2::Unmarshal(payload));
    static_cast<void>(pase::pake3::Unmarshal(payload));
    return 0;
}
