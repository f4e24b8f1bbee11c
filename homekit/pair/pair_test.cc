/*
 * Drives pair setup, pair verify and the administrator's requests with wrong messages, next to a
 * few right ones that show the rest of the row is sound. The tests play the controller: they
 * derive the same keys as the accessory, sign and seal items themselves, and change one thing per
 * row. Answers are compared as short texts made of the state, the error and whether the exchange
 * is over. Each table row gets a store of its own, while the PairVerify fixture runs several
 * exchanges through one object.
 */
#include <gtest/gtest.h>

#include "homekit/pair/pairing.h"
#include "tests/homekit/memory_store.h"
#include "tests/homekit/srp_client.h"
#include "tests/kit/octets.h"

// Failures of pairing. The accessory server's tests cover the successes.
namespace tarnwel::pair {
namespace {

using homekit::MemoryStore;
using homekit::SrpClient;
using kit::FromHex;
using tlv8::Byte;
using tlv8::Encode;

// Fixed seeds give the same signatures in each run. Only phoneKey is ever stored or claimed;
// otherSeed serves to sign for a key it doesn't belong to.
const crypto::Key25519 phoneSeed{1};
const crypto::Key25519 otherSeed{2};
const crypto::Key25519 phoneKey = crypto::Ed25519Public(phoneSeed);

// The order of the parts matters, since a signature holds only if the accessory joins the same
// octets.
Bytes joined(std::initializer_list<ByteView> parts) {
    Bytes all;
    for (const auto part : parts) Append(all, part);
    return all;
}

// "4 error 2, over" or "2"
std::string text(const auto& step) {
    const auto items = *tlv8::Decode(step.Answer);
    std::string all = Format("{}", items.Byte(State));
    if (items.Get(Failure)) all += Format(" error {}", items.Byte(Failure));
    return step.Finished ? all + ", over" : all;
}

TEST(PairSetup, MessagesOutOfPlace) {
    // Each item is a type, a length and the content: 00 01 00 is method 0, and 06 01 01 is state
    // 1.
    const char* first = "000100 060101";
    // The number wanted is the received state plus one. A missing state counts as 1 and gives 2,
    // and ff wraps round to 0. A message that can't be decoded has no state to go by, so "cut
    // later" gets 4 from the setup, which has already answered with 2.
    const struct {
        const char* name;
        std::vector<const char*> messages;
        const char* want;
    } cases[] = {
        {"method 1", {"000101 060101"}, "2"},
        {"method 2", {"000102 060101"}, "2 error 1, over"},
        {"method of two octets", {"00020000 060101"}, "2 error 1, over"},
        {"no state", {"000100"}, "2 error 1, over"},
        {"last state", {"0601ff"}, "0 error 1, over"},
        {"third first", {"060103"}, "4 error 1, over"},
        {"first twice", {first, first}, "2 error 1, over"},
        {"no proof before the keys", {first, "060105"}, "6 error 1, over"},
        {"cut", {"0601"}, "2 error 1, over"},
        {"cut later", {first, "0601"}, "4 error 1, over"},
        {"public key of zero", {first, "060103 030100"}, "4 error 2, over"},
    };
    for (const auto& c : cases) {
        MemoryStore store;
        pair::Setup setup(store, "031-45-154");
        std::string last;
        for (const char* message : c.messages) last = text(setup.Handle(FromHex(message)));
        EXPECT_EQ(last, c.want) << c.name;
        // Only a wrong proof counts as a failed attempt. The public key of zero is refused before
        // the proof is looked at.
        EXPECT_FALSE(setup.Failed()) << c.name;
    }
}

TEST(PairSetup, TheControllerMustOwnItsKey) {
    // The signature below covers all 33 octets and is valid, so this row is refused for the length
    // of the key alone.
    Bytes longer = Copy(phoneKey);
    longer.push_back(0);
    const struct {
        const char* name;
        std::string id;
        Bytes key;
        crypto::Key25519 signer;
        const char* label;
        const char* want;
    } cases[] = {
        {"all is right", "phone", Copy(phoneKey), phoneSeed, "PS-Msg05", "6, over"},
        {"no name", "", Copy(phoneKey), phoneSeed, "PS-Msg05", "6 error 2, over"},
        {"33 octets", "phone", longer, phoneSeed, "PS-Msg05", "6 error 2, over"},
        {"another's key", "phone", Copy(phoneKey), otherSeed, "PS-Msg05", "6 error 2, over"},
        {"sealed otherwise", "phone", Copy(phoneKey), phoneSeed, "PS-Msg06", "6 error 2, over"},
    };
    for (const auto& c : cases) {
        MemoryStore store;
        pair::Setup setup(store, "031-45-154");
        const auto second = *tlv8::Decode(setup.Handle(FromHex("000100 060101")).Answer);
        const Bytes secret(32, 3);
        const SrpClient srp("Pair-Setup", "031-45-154", secret, *second.Get(Salt),
                            *second.Get(PublicKey));
        // The bare "4" shows that the proof was accepted and setup goes on, so a refusal after
        // this can only concern the fifth message.
        ASSERT_EQ(
            text(setup.Handle(Encode(
                {Byte(State, 3), {PublicKey, SrpClient::PublicKey(secret)}, {Proof, srp.Proof}}))),
            "4");

        // Builds the salt and info names from one stem, so "Pair-Setup-Encrypt" gives the key that
        // the accessory derives from the same SRP secret.
        const auto key = [&](const std::string& use) {
            return secure::Key(srp.SessionKey, use + "-Salt", use + "-Info");
        };
        const auto signature = crypto::SignEd25519(
            c.signer, joined({key("Pair-Setup-Controller-Sign"), AsBytes(c.id), c.key}));
        const Bytes inner =
            Encode({{Identifier, AsBytes(c.id)}, {PublicKey, c.key}, {Signature, signature}});
        const Bytes sealed = secure::Seal(key("Pair-Setup-Encrypt"), c.label, inner);
        EXPECT_EQ(text(setup.Handle(Encode({Byte(State, 5), {Encrypted, sealed}}))), c.want)
            << c.name;
        // The address matches only for the first row, the one valid case, which must store one
        // pairing. The others must leave the store empty.
        EXPECT_EQ(store.All.size(), &c == cases ? 1U : 0U) << c.name;
    }
}

// Plays a controller in pair verify. A test calls start and hands the key it returns to finish,
// which lets it also pass an outdated key or change the store in between.
class PairVerify : public testing::Test {
protected:
    // The phone isn't an administrator, as verifying asks only for a stored key.
    PairVerify() { store.All = {{"phone", phoneKey, false}}; }

    // Sends the first message, and returns the accessory's key of this exchange.
    Bytes start() {
        const auto step = verify.Handle(Encode({Byte(State, 1), {PublicKey, own}}));
        return Copy(tlv8::Decode(step.Answer)->GetOrEmpty(PublicKey));
    }

    std::string finish(const Bytes& theirs, const std::string& id, const crypto::Key25519& signer) {
        // This arrives at the accessory's key from the other side: our secret with its public key.
        const auto key = secure::Key(*crypto::X25519(secret, theirs), "Pair-Verify-Encrypt-Salt",
                                     "Pair-Verify-Encrypt-Info");
        // Our own key comes first and the accessory's last; Verify::finish joins them in this
        // order, and the other way round the signature would fail.
        const auto signature = crypto::SignEd25519(signer, joined({own, AsBytes(id), theirs}));
        const Bytes inner = Encode({{Identifier, AsBytes(id)}, {Signature, signature}});
        const auto step = verify.Handle(
            Encode({Byte(State, 3), {Encrypted, secure::Seal(key, "PV-Msg03", inner)}}));
        // The name is added only when there are session keys, so a refusal that still handed out
        // keys would show in the text.
        return text(step) + (step.Keys ? " with " + step.Keys->Controller.ID : "");
    }

    // Members are initialized in the order they are declared, so secret must stay above own, and
    // store above verify.
    const crypto::Key25519 secret{9};
    const crypto::Key25519 own = crypto::X25519Public(secret);
    MemoryStore store;
    Verify verify{store};
};

TEST_F(PairVerify, OnlyWithAStoredKey) {
    EXPECT_EQ(finish(start(), "phone", phoneSeed), "4, over with phone");
    EXPECT_EQ(finish(start(), "phone", otherSeed), "4 error 2, over");
    EXPECT_EQ(finish(start(), "tablet", phoneSeed), "4 error 2, over");

    // The second start replaces the keys of the first. The third message is then sealed with a key
    // that the accessory no longer has, and can't be opened.
    const Bytes earlier = start();
    EXPECT_NE(start(), earlier);
    EXPECT_EQ(finish(earlier, "phone", phoneSeed), "4 error 2, over") << "only the latest counts";

    // The pairing is looked up when the third message arrives, so a controller removed after the
    // first one is turned away.
    const Bytes theirs = start();
    store.All.clear();
    EXPECT_EQ(finish(theirs, "phone", phoneSeed), "4 error 2, over");
}

TEST_F(PairVerify, WrongFirstMessages) {
    const struct {
        const char* name;
        Bytes message;
        const char* want;
    } cases[] = {
        {"cut", FromHex("06"), "2 error 1, over"},
        {"third first", FromHex("060103"), "4 error 1, over"},
        {"short key", Encode({Byte(State, 1), {PublicKey, Bytes(31, 9)}}), "2 error 2, over"},
        {"secret of zero", Encode({Byte(State, 1), {PublicKey, Bytes(32)}}), "2 error 2, over"},
    };
    // A new Verify for each row keeps the state at its beginning, so "third first" really comes
    // first.
    for (const auto& c : cases) EXPECT_EQ(text(Verify(store).Handle(c.message)), c.want) << c.name;
}

TEST(Pairings, AnAdministratorsRequests) {
    // 03 20 announces a public key of 32 octets: 0a and then 31 zero octets, written as 62 digits.
    // This matches the key {0xA} in the store below.
    const std::string keyOfA = "0320 0a" + std::string(62, '0');
    const std::string keyOfB = "0320 0b" + std::string(62, '0');
    // In the requests 00 is the method, 01 the name and 0b the rights; ff 00 separates two
    // pairings in the list. Rights of 2 store c without a star. Removing a leaves only b, who is
    // no administrator, so b goes too and is named first. Removing the unknown c still reports c.
    const struct {
        const char* name;
        std::string request;
        std::string answer;
        const char* want;  // who is stored after that, administrators with a star; who was removed
    } cases[] = {
        {"list", "060101 000105",
         "060102 010161" + keyOfA + "0b0101 ff00 010162" + keyOfB + "0b0100", "[a* b] []"},
        {"add", "060101 000103 010163" + keyOfB + "0b0101", "060102", "[a* b c*] []"},
        {"add with rights 2", "060101 000103 010163" + keyOfB + "0b0102", "060102", "[a* b c] []"},
        {"promote", "060101 000103 010162" + keyOfB + "0b0101", "060102", "[a* b*] []"},
        {"another key", "060101 000103 010162" + keyOfA + "0b0101", "060102 070101", "[a* b] []"},
        {"no rights", "060101 000103 010163" + keyOfB, "060102 070101", "[a* b] []"},
        {"no name", "060101 000103" + keyOfB + "0b0101", "060102 070101", "[a* b] []"},
        {"remove a user", "060101 000104 010162", "060102", "[a*] [b]"},
        {"remove nobody", "060101 000104 010163", "060102", "[a* b] [c]"},
        {"remove the last administrator", "060101 000104 010161", "060102", "[] [b a]"},
        {"no such method", "060101 000106", "060102 070101", "[a* b] []"},
        {"wrong state", "060102 000105", "060102 070101", "[a* b] []"},
    };
    for (const auto& c : cases) {
        MemoryStore store;
        store.All = {{"a", {0xA}, true}, {"b", {0xB}, false}};
        std::vector<std::string> cutOff;
        const auto result =
            Pairings(store, store.Pairing("a"), FromHex(c.request), [&](const auto& ids) {
                cutOff = ids;
                // The callback must run while both pairings are still stored.
                EXPECT_EQ(store.All.size(), 2U) << c.name << ": before the disk is waited for";
            });
        // Requests that remove nobody leave both lists empty, so this also shows that the callback
        // wasn't given any names.
        EXPECT_EQ(cutOff, result.Removed) << c.name;
        EXPECT_EQ(Hex(result.Answer), Hex(FromHex(c.answer))) << c.name;
        std::vector<std::string> stored;
        for (const auto& one : store.All) stored.push_back(one.ID + (one.Admin ? "*" : ""));
        EXPECT_EQ(ListText(stored) + " " + ListText(result.Removed), c.want) << c.name;
    }
}

}  // namespace
}  // namespace tarnwel::pair
