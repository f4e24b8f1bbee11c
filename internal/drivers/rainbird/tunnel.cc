/*
 * Carries commands to the controller as encrypted JSON-RPC in HTTP or HTTPS posts. Sip paces the
 * commands and tries again with newer saved access; exchange seals the request, lets post send it,
 * tries another scheme if need be and opens the answer. Once an answer proves that the other side
 * has the password, the scheme and the certificate's pin are saved for later calls. Throughout, a
 * command that would do something else the second time isn't sent again once it may have been
 * carried out.
 */
#include "internal/drivers/rainbird/tunnel.h"

#include <algorithm>
#include <cerrno>

#include "base/text.h"
#include "base/wait.h"
#include "internal/driver/kit/host.h"
#include "internal/driver/kit/wish.h"
#include "platform/crypto/cipher.h"
#include "platform/crypto/hash.h"
#include "platform/crypto/random.h"
#include "platform/json/record.h"
#include "platform/system/error.h"

namespace tarnwel::rainbird {
namespace {

using namespace std::chrono_literals;
using crypto::AesBlockSize;

constexpr size_t hashSize = 32;
// A body starts with the hash and the IV, 32 + 16 = 48 octets; the encrypted text follows.
constexpr size_t headSize = hashSize + AesBlockSize;
constexpr size_t maxAnswerSize = 65536;
constexpr auto pauseAfterChange = 1s;
constexpr auto timeToAnswer = 10s;  // at what may be its new address
constexpr int64_t rpcRefused = -32001;
constexpr int64_t rpcBusy = -32002;

// Sending one of these twice would do something else.
bool isUnrepeatable(uint8_t code) {
    return code == sip::RunZone || code == sip::StackZone || code == sip::Advance;
}

// Whether the controller may have carried out a command that mustn't be sent twice.
bool isUnanswered(uint8_t code, const Error& failure) {
    // ErrNotSent means that the command never left, so sending it again can't double it. A busy or
    // refusing controller has answered and isn't ErrUnreachable.
    return isUnrepeatable(code) && Is(failure, ErrUnreachable) && !Is(failure, http::ErrNotSent);
}

// After one of these, Sip holds the next command back for a second. A new command that changes
// something belongs here.
bool isChange(uint8_t code) {
    return isUnrepeatable(code) || code == sip::Stop || code == sip::SetTime ||
           code == sip::SetDate || code == sip::SetPage || code == sip::SetRainDelay;
}

struct rpcError {
    int64_t Code = 0;
};
void Describe(json::Fields& fields, rpcError& error) { fields("code", error.Code); }

struct rpcAnswer {
    json::Value Outcome;
    std::optional<rpcError> Failure;
};
void Describe(json::Fields& fields, rpcAnswer& answer) {
    fields("result", answer.Outcome);
    fields("error", answer.Failure);
}

struct sipResult {
    std::string Data;
};
void Describe(json::Fields& fields, sipResult& result) { fields("data", result.Data); }

std::string requestText(int64_t id, ByteView command) {
    // The length counts octets, not hex digits: the command 3F 00 is sent as "3F00" with length 2.
    // Doubled braces stand for single ones.
    return Format(
        R"({{"id":{},"jsonrpc":"2.0","method":"tunnelSip","params":{{"data":"{}","length":{}}}}})",
        id, HexUpper(command), command.size());
}

Error unreachable(const Error& cause) {
    const std::string_view what =
        Is(cause, ErrTimeout)
            ? "rainbird: no reply in time; the controller serves one client at a time, so close "
              "the Rain Bird app and turn off any other add-on that talks to it, or power-cycle "
              "the WiFi module"
            : ErrUnreachable.Text;
    // The error keeps its cause besides ErrUnreachable, because isUnanswered must still find
    // http::ErrNotSent in it.
    return {Format("{}: {}", what, cause), cause, ErrUnreachable};
}

// For a controller that has served HTTPS. That may have been another one with the same password.
Error withAdvice(const Error& failure, const std::string& address) {
    const auto* const cause = As<system::Failure>(failure);
    // Only a refused connection suggests that HTTPS is gone; timeouts and other failures pass
    // through unchanged.
    if (cause == nullptr || cause->Number != ECONNREFUSED) return failure;
    return {Format("rainbird: {} no longer takes HTTPS; if that lasts, add the controller again",
                   address),
            failure};
}

http::ClientOptions webOptions(tls::Trust trust) {
    http::ClientOptions options{.Limit = 20s,
                                .ConnectLimit = 10s,
                                .Trust = std::move(trust),
                                .Redirects = 0,
                                .KeepIdle = 30s};
    options.Trust.Legacy = true;
    return options;
}

}  // namespace

// Sip adds ErrUnanswered when an unrepeatable command may have been carried out, and that rules
// out a repeat even though the controller was unreachable.
bool MayRepeat(const Error& failure) {
    return Is(failure, ErrBusy) ||
           (Is(failure, ErrUnreachable) && !Is(failure, driver::ErrUnanswered));
}

Result<std::string> CheckAddress(std::string_view typed) {
    const auto address = Trim(typed);
    auto host = address;
    const auto colon = host.rfind(':');
    uint64_t port = 0;
    // A bare IPv6 address has colons of its own, so its last group mustn't be taken for a port.
    if (colon != host.npos && !driver::IsIP(host)) {
        if (const auto number = ParseNumber<uint64_t>(host.substr(colon + 1))) {
            port = *number;
            host = host.substr(0, colon);
        }
    }
    if (host.starts_with('[') && host.ends_with(']')) host = host.substr(1, host.size() - 2);
    // The port is parsed as 64 bits so that 70000 is seen as too large and doesn't wrap. Comparing
    // with the trimmed host refuses a space before the colon, as in "garden :80".
    if (host != Trim(host) || port > UINT16_MAX || !driver::CheckHost(host, "no address")) {
        return Error(Quote(address) + " isn't an IP address or a host name");
    }
    // The port and any brackets stay in the result; they were taken off only for the check.
    return std::string(address);
}

Result<Bytes> Seal(std::string_view password, std::string_view text, ByteView iv) {
    auto padded = Copy(AsBytes(text));
    // Rounds up to whole blocks of 16: 70 octets become 80, and 80 stay 80.
    padded.resize((padded.size() + AesBlockSize - 1) / AesBlockSize * AesBlockSize);
    TRY(const auto encrypted, crypto::EncryptCbc(crypto::Sha256(AsBytes(password)), iv, padded));
    // The hash is that of the text before padding, while the key is the hash of the password.
    auto body = Copy(crypto::Sha256(AsBytes(text)));
    Append(body, iv);
    Append(body, encrypted);
    return body;
}

Result<std::string> Open(std::string_view password, ByteView body) {
    // The head is 48 octets, itself a multiple of 16, so this also ensures that the encrypted part
    // is at least one whole block. The shortest body that passes has 64.
    if (body.size() <= headSize || body.size() % AesBlockSize != 0) return ErrNotEncrypted;
    TRY(const auto padded,
        crypto::DecryptCbc(crypto::Sha256(AsBytes(password)), body.subspan(hashSize, AesBlockSize),
                           body.subspan(headSize)));
    using namespace std::string_view_literals;
    const auto text = AsText(padded);
    // The sv suffix keeps the \0 in the set, where a plain C string would end. If there is nothing
    // but padding, find_last_not_of returns npos, npos + 1 is 0 and the text is empty.
    return std::string(text.substr(0, text.find_last_not_of("\x10\n\0 \t\r"sv) + 1));
}

Result<Bytes> ReadAnswer(std::string_view text) {
    const auto answer = json::Decode<rpcAnswer>(text);
    // Text decrypted with the wrong password isn't valid JSON, so this error keeps exchange from
    // learning anything from it.
    if (!answer) return ErrUndecipherable;
    if (const auto& failure = answer->Failure) {
        if (failure->Code == rpcBusy) return ErrBusy;
        if (failure->Code == rpcRefused) return ErrRefused;
        return Errorf("rainbird: controller error {}", failure->Code);
    }
    sipResult result;
    const auto read = json::Read(answer->Outcome, result);
    if (!read) return Wrap("rainbird: tunnelSip result", read.error());
    // Bad hex and empty data end in the same error, so a successful reply has at least one octet.
    auto reply = ParseHex(result.Data).value_or(Bytes());
    if (reply.empty()) return Error("rainbird: tunnelSip data " + QuoteStart(result.Data, 200));
    return reply;
}

Tunnel::Tunnel(const driver::World& world, driver::SavedAccess<Access> known)
    : world(world), access(std::move(known)), pin(access->Pin, ErrCertChanged) {}

// Behind a Wi-Fi repeater, other devices have the same hardware address. So an address counts only
// once the controller has answered there.
void Tunnel::Relocate(const Context& context, const std::string& serial) {
    // A newer saved address may already be the right one, so it is taken before the search.
    takeNewerAccess();
    auto table = net::ARP();
    for (;;) {
        auto to = *access;
        to.Address = IPForMAC(table, to.MAC, access->Address);
        // Ends the search when no candidate is left. IPForMAC prefers the current address, so as
        // long as that is in the table, nothing else is tried.
        if (to.Address.empty() || to.Address == access->Address) return;
        // The trial has a tunnel of its own, which leaves this one's connection and address as
        // they are if it fails.
        Tunnel there(world, to);
        if (Client(there, Scope(context, timeToAnswer)).ReadSerial() == serial) {
            return access.Learn([&](Access& saved) { saved.Address = to.Address; });
        }
        // Each failed round removes at least the address just tried, so the loop ends.
        std::erase_if(table, [&](const auto& tried) { return tried.IP.Text() == to.Address; });
    }
}

Result<Bytes> Tunnel::Sip(const Context& context, ByteView command) {
    const auto& clock = context.Time();
    const auto now = clock.Now().Mono;
    // Waits out the pause after the last change; if the context ends meanwhile, the command isn't
    // sent.
    if (quietUntil > now) TRY(Sleep(context, quietUntil - now));
    // The web client repeats a request when a kept-alive connection breaks, but never on a new
    // connection.
    if (isUnrepeatable(command[0])) web.reset();
    const auto isOpen = [&](const Result<Bytes>& reply) {
        return !reply && isUnanswered(command[0], reply.error());
    };
    auto reply = exchange(context, command);
    // Another try makes sense only with newer access. It is taken over even when the command
    // mustn't be repeated, so that the next one benefits.
    if (!reply && takeNewerAccess() && !isOpen(reply)) reply = exchange(context, command);
    // Set after a failure too, since the controller may have carried out the change.
    if (isChange(command[0])) quietUntil = clock.Now().Mono + pauseAfterChange;
    if (isOpen(reply)) return Error(reply.error().Text(), reply.error(), driver::ErrUnanswered);
    return reply;
}

Result<Bytes> Tunnel::exchange(const Context& context, ByteView command) {
    // A copy, so a scheme that is only being tried isn't saved unless learn is called.
    auto to = *access;
    TRY(const auto body, Seal(to.Password, requestText(++lastID, command),
                              crypto::SystemRandom().Octets(AesBlockSize)));
    // A pinned certificate rules out plain HTTP, whatever scheme was saved.
    const auto known = to.Pin.empty() ? to.Scheme : "https";  // or nothing yet
    to.Scheme = known.empty() ? "https" : known;
    auto answer = post(context, to, body);
    if (!answer && known != "https" && Is(answer.error(), ErrUnreachable) &&
        !isUnanswered(command[0], answer.error()) && !context.Ended()) {
        // With no scheme known, HTTPS was tried first and HTTP follows. With HTTP known, HTTPS
        // follows, in case the controller has moved to it. With HTTPS known there is no second
        // try.
        to.Scheme = known.empty() ? "http" : "https";
        const auto second = post(context, to, body);
        if (!second && known.empty()) {
            // When neither scheme is known to work, both failures may matter, so the text has
            // both; the second one is the cause.
            return Error(Format("{} (HTTPS before it: {})", second.error(), answer.error()),
                         second.error());
        }
        // Where nobody takes HTTPS either, the controller hasn't moved to it. It is away.
        if (second || !Is(second.error(), http::ErrNotSent)) answer = second;
    }
    if (!answer) return to.Pin.empty() ? answer.error() : withAdvice(answer.error(), to.Address);

    TRY(const auto text, Open(to.Password, AsBytes(*answer)));
    auto reply = ReadAnswer(text);
    // A valid encrypted answer proves that the other side has the password.
    if (reply || !Is(reply.error(), ErrUndecipherable)) learn(to.Scheme);
    return reply;
}

Result<std::string> Tunnel::post(const Context& context, const Access& to, ByteView body) {
    TRY(auto host, CheckAddress(to.Address));
    // An IPv6 address needs brackets in a URL. With a port it already has them and doesn't count
    // as an IP here.
    if (driver::IsIP(host) && host.find(':') != host.npos) host = Format("[{}]", host);
    // Built on first use and again after Sip has dropped it for an unrepeatable command; otherwise
    // its connection is reused.
    if (!web) web = world.NewClient(webOptions(pin.Trust()));
    const http::ClientRequest request{
        .Method = "POST",
        .Url = Format("{}://{}/stick", to.Scheme, host),
        .Headers = {{"Content-Type", "application/octet-stream"},
                    {"User-Agent", "RainBird/2.0 CFNetwork/811.5.4 Darwin/16.7.0"},
                    {"Accept-Language", "en"},
                    {"Accept", "*/*"}},
        .Body = std::string(AsText(body)),
        .MaxBodySize = maxAnswerSize,
    };
    auto answer = web->Do(context, request);
    // Returned as it is: wrapped as unreachable, it would count as a failure that MayRepeat lets
    // through.
    if (!answer && Is(answer.error(), ErrCertChanged)) return ErrCertChanged;
    if (!answer) return unreachable(answer.error());
    // 403 and 503 give the same errors as the JSON-RPC codes for refused and busy, so callers
    // needn't know which layer answered.
    switch (answer->Status) {
        case 200: return std::move(answer->Body);
        case 403: return ErrRefused;
        case 503: return ErrBusy;
        default: return Errorf("rainbird: HTTP {}", answer->Status);
    }
}

bool Tunnel::takeNewerAccess() {
    if (!access.Renew()) return false;
    // The pin must follow the saved access, or the new certificate would be held against the old
    // fingerprint.
    pin.Replace(access->Pin);
    return true;
}

void Tunnel::learn(const std::string& scheme) {
    // pin.Learn runs only for HTTPS. When it reports nothing new and the scheme is the saved one,
    // nothing is saved, which spares a save after each exchange.
    const bool pinned = scheme == "https" && pin.Learn();
    if (!pinned && access->Scheme == scheme) return;
    access.Learn([&](Access& to) {
        to.Scheme = scheme;
        to.Pin = pin.Fingerprint();
    });
}

std::string IPForMAC(const std::vector<net::Neighbor>& table, std::string_view mac,
                     const std::string& current) {
    std::string found;
    for (const auto& neighbor : table) {
        if (!neighbor.IP.Is4() || !SameIgnoringCase(neighbor.MAC, mac)) continue;
        // The first IPv4 match stands unless a later one is the current address. If A and B share
        // the hardware address, current B gives B, and current C gives A.
        if (found.empty() || neighbor.IP.Text() == current) found = neighbor.IP.Text();
    }
    return found;
}

}  // namespace tarnwel::rainbird
