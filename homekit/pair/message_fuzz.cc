/*
 * Feeds arbitrary octets to pair setup, pair verify and the requests of a stored administrator,
 * and aborts when an answer is malformed or a pairing or session comes about without proof. Each
 * run builds its own store and objects, so nothing carries over between inputs.
 */
#include <cstdlib>

#include "homekit/pair/pairing.h"
#include "tests/homekit/memory_store.h"
#include "tests/kit/random.h"

using namespace tarnwel;

namespace {

constexpr const char* phone = "phone";

// Even a refusal must decode and carry a state; Byte is negative when there is none.
void check(const Bytes& answer) {
    const auto items = tlv8::Decode(answer);
    if (!items || items->Byte(pair::State) < 0) std::abort();
}

// A valid sealed third message with these octets inside.
Bytes sealed(const Bytes& second, const crypto::Key25519& secret, ByteView inside) {
    const auto items = *tlv8::Decode(second);
    const auto shared = *crypto::X25519(secret, *items.Get(pair::PublicKey));
    const auto key = secure::Key(shared, "Pair-Verify-Encrypt-Salt", "Pair-Verify-Encrypt-Info");
    return tlv8::Encode(
        {tlv8::Byte(pair::State, 3), {pair::Encrypted, secure::Seal(key, "PV-Msg03", inside)}});
}

}  // namespace

// Messages from strangers and controllers that want to pair. The first octet chooses how they
// arrive.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* octets, size_t size) {
    if (size == 0) return 0;
    const ByteView message(octets + 1, size - 1);
    // The fixed seed makes a run depend on the input alone, so a failing input fails again.
    kit::SeededRandom random(1);
    homekit::MemoryStore store;
    // The phone is an administrator, so the last branch gets past the check of rights.
    store.All = {{phone, crypto::Ed25519Public(store.PrivateKey()), true}};
    pair::Setup setup(store, "031-45-154", random);
    pair::Verify verify(store, random);
    switch (octets[0] % 4) {
        case 0: {
            const auto step = setup.Handle(message);
            check(step.Answer);
            // An unfinished step means the first message was accepted, so the same octets now meet
            // a setup in state 2.
            if (!step.Finished) check(setup.Handle(message).Answer);
            if (setup.Paired()) std::abort();
            break;
        }
        case 1: check(verify.Handle(message).Answer); break;
        case 2: {
            const crypto::Key25519 secret{9};
            // A proper first message is needed so that the input, once sealed with the agreed key,
            // gets past decryption.
            const auto second = verify.Handle(tlv8::Encode(
                {tlv8::Byte(pair::State, 1), {pair::PublicKey, crypto::X25519Public(secret)}}));
            const auto last = verify.Handle(sealed(second.Answer, secret, message));
            check(last.Answer);
            if (last.Keys) std::abort();  // nobody guesses a signature
            break;
        }
        default:
            check(pair::Pairings(store, store.Pairing(phone), message, [](const auto&) {}).Answer);
    }
    // An empty name is not a valid id, so no branch may have stored one.
    if (store.Pairing("")) std::abort();
    return 0;
}
