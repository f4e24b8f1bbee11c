#include "tests/homekit/controller.h"

#include "base/text.h"
#include "homekit/secure/secure.h"
#include "platform/crypto/hash.h"
#include "platform/crypto/random.h"
#include "tests/homekit/srp_client.h"

namespace tarnwel::homekit {

namespace {

Bytes joined(std::initializer_list<ByteView> parts) {
    Bytes all;
    for (const auto part : parts) Append(all, part);
    return all;
}

// Checks an answer that should be message `state`, and describes it.
std::string outcome(const tlv8::Items& items, uint8_t state) {
    if (items.empty()) return "closed";
    if (items.Byte(6) == state && !items.Get(7)) return "ok";
    return Format("{}: {}", items.Byte(6), items.Byte(7));
}

}  // namespace

Controller::Controller(std::string id)
    : ID(std::move(id)), life(Context::Root(clock), std::chrono::minutes(3)) {  // for a whole test
    const auto sum = crypto::Sha256(AsBytes(ID));
    seed.assign(sum.begin(), sum.end());
}

crypto::Key25519 Controller::PublicKey() const { return crypto::Ed25519Public(seed); }

void Controller::Connect(std::unique_ptr<Stream> to) { link = std::move(to); }

Result<Controller::answer> Controller::read() {
    std::string head;
    while (!head.ends_with("\r\n\r\n")) {
        uint8_t octet = 0;
        TRY(ReadFull(life, *link, {&octet, 1}));
        head += static_cast<char>(octet);
    }
    answer result;
    result.protocol = head.substr(0, head.find(' '));
    result.status = std::stoi(head.substr(head.find(' ') + 1));
    const size_t length = head.find("Content-Length: ");
    Bytes body(length == head.npos ? 0 : std::stoul(head.substr(length + 16)));
    if (!body.empty()) TRY(ReadFull(life, *link, body));
    result.body = AsText(body);
    return result;
}

Result<Controller::answer> Controller::askFor(std::string_view method, std::string_view target,
                                              std::string_view body) {
    const std::string request =
        Format("{} {} HTTP/1.1\r\nHost: lamp\r\nContent-Length: {}\r\n\r\n{}", method, target,
               body.size(), body);
    TRY(link->Write(life, AsBytes(request)));
    for (;;) {
        TRY(auto next, read());
        if (next.protocol == "HTTP/1.1") return next;
        events.push_back(next.body);
    }
}

std::string Controller::ending() const { return life.Ended() ? "silence" : "closed"; }

std::string Controller::Ask(std::string_view method, std::string_view target,
                            std::string_view body) {
    const auto result = askFor(method, target, body);
    if (!result) return ending();
    return Format("{}{}{}", result->status, result->body.empty() ? "" : " ", result->body);
}

std::string Controller::Event() {
    if (events.empty()) {
        const auto next = read();
        if (!next) return ending();
        events.push_back(next->protocol == "EVENT/1.0" ? next->body : "an answer");
    }
    const std::string first = events.front();
    events.erase(events.begin());
    return first;
}

tlv8::Items Controller::Exchange(std::string_view path, const Bytes& message) {
    const auto result = askFor("POST", path, AsText(message));
    if (!result) return {};
    return tlv8::Decode(AsBytes(result->body)).value_or(tlv8::Items());
}

std::string Controller::Admit(const Controller& other, bool admin) {
    return outcome(Exchange("/pairings", tlv8::Encode({tlv8::Byte(6, 1),
                                                       tlv8::Byte(0, 3),
                                                       {1, AsBytes(other.ID)},
                                                       {3, other.PublicKey()},
                                                       tlv8::Byte(11, admin ? 1 : 0)})),
                   2);
}

std::string Controller::Remove(std::string_view id) {
    return outcome(
        Exchange("/pairings", tlv8::Encode({tlv8::Byte(6, 1), tlv8::Byte(0, 4), {1, AsBytes(id)}})),
        2);
}

std::string Controller::PairSetup(std::string_view code) {
    const auto second = Exchange("/pair-setup", tlv8::Encode({tlv8::Byte(0, 0), tlv8::Byte(6, 1)}));
    if (auto step = outcome(second, 2); step != "ok") return step;
    const Bytes secret = crypto::SystemRandom().Octets(32);
    const SrpClient srp("Pair-Setup", code, secret, second.GetOrEmpty(2), second.GetOrEmpty(3));
    const auto fourth = Exchange(
        "/pair-setup",
        tlv8::Encode({tlv8::Byte(6, 3), {3, SrpClient::PublicKey(secret)}, {4, srp.Proof}}));
    if (auto step = outcome(fourth, 4); step != "ok") return step;
    if (!Equal(fourth.GetOrEmpty(4), srp.ServerProof)) return "wrong proof of the accessory";

    const auto key =
        secure::Key(srp.SessionKey, "Pair-Setup-Encrypt-Salt", "Pair-Setup-Encrypt-Info");
    const auto share = secure::Key(srp.SessionKey, "Pair-Setup-Controller-Sign-Salt",
                                   "Pair-Setup-Controller-Sign-Info");
    const auto signature = crypto::SignEd25519(seed, joined({share, AsBytes(ID), PublicKey()}));
    const Bytes own = tlv8::Encode({{1, AsBytes(ID)}, {3, PublicKey()}, {10, signature}});
    const auto sixth = Exchange(
        "/pair-setup", tlv8::Encode({tlv8::Byte(6, 5), {5, secure::Seal(key, "PS-Msg05", own)}}));
    if (auto step = outcome(sixth, 6); step != "ok") return step;
    const auto opened = secure::Open(key, "PS-Msg06", sixth.GetOrEmpty(5));
    if (!opened) return opened.error().Text();
    const auto theirs = *tlv8::Decode(*opened);
    const auto theirShare = secure::Key(srp.SessionKey, "Pair-Setup-Accessory-Sign-Salt",
                                        "Pair-Setup-Accessory-Sign-Info");
    return crypto::VerifyEd25519(theirs.GetOrEmpty(3),
                                 joined({theirShare, theirs.GetOrEmpty(1), theirs.GetOrEmpty(3)}),
                                 theirs.GetOrEmpty(10))
               ? "ok"
               : "wrong signature of the accessory";
}

std::string Controller::PairVerify() {
    crypto::Key25519 secret;
    crypto::SystemRandom().Fill(secret);
    const auto own = crypto::X25519Public(secret);
    const auto second = Exchange("/pair-verify", tlv8::Encode({tlv8::Byte(6, 1), {3, own}}));
    if (auto step = outcome(second, 2); step != "ok") return step;
    const auto theirs = second.GetOrEmpty(3);
    const auto shared = crypto::X25519(secret, theirs);
    if (!shared) return shared.error().Text();
    const auto key = secure::Key(*shared, "Pair-Verify-Encrypt-Salt", "Pair-Verify-Encrypt-Info");
    if (!secure::Open(key, "PV-Msg02", second.GetOrEmpty(5))) return "does not open";

    const auto signature = crypto::SignEd25519(seed, joined({own, AsBytes(ID), theirs}));
    const Bytes sealed =
        secure::Seal(key, "PV-Msg03", tlv8::Encode({{1, AsBytes(ID)}, {10, signature}}));
    const auto fourth = Exchange("/pair-verify", tlv8::Encode({tlv8::Byte(6, 3), {5, sealed}}));
    if (auto step = outcome(fourth, 4); step != "ok") return step;
    // The keys are named from our side: we read the accessory's messages.
    link = std::make_shared<secure::Conn>(
        link, secure::Key(*shared, "Control-Salt", "Control-Read-Encryption-Key"),
        secure::Key(*shared, "Control-Salt", "Control-Write-Encryption-Key"));
    return "ok";
}

}  // namespace tarnwel::homekit
