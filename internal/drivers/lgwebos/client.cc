#include "internal/drivers/lgwebos/client.h"

#include <utility>

#include "base/text.h"
#include "base/utf8.h"
#include "internal/drivers/lgwebos/manifest.h"
#include "platform/http/url.h"
#include "platform/net/host_port.h"
#include "platform/net/tcp.h"
#include "platform/tls/connection.h"
#include "platform/websocket/client.h"

namespace tarnwel::lgwebos {
namespace {

using namespace std::chrono_literals;
using json::Value;

constexpr std::string_view securePort = "3001";
constexpr std::string_view plainPort = "3000";
constexpr std::string_view registrationID = "register_0";
constexpr std::string_view pointerSocketUri =
    "ssap://com.webos.service.networkinput/getPointerInputSocket";

constexpr Duration dialTimeout = 5s;  // for both ports together
constexpr Duration handshakeTimeout = 5s;
constexpr Duration promptTimeout = 60s;
constexpr Duration replyTimeout = 10s;
// Who has waited so long for his turn dials no more, so that calls don't pile up at a stalled TV.
constexpr Duration turnTimeout = 15s;

constexpr ErrorKind errNoPointerSocket{"lgwebos: no pointer socket"};

// Where a "ws://" or "wss://" address leads.
std::optional<http::Url> placeOf(std::string_view address) {
    const auto scheme = LowerCase(address.substr(0, address.find(':')));
    if (scheme != "ws" && scheme != "wss") return std::nullopt;
    return http::ParseUrl(Format("http{}", address.substr(2)));
}

Result<std::unique_ptr<ws::Conn>> open(const Context& context, const Context& dialing,
                                       const std::string& address, tls::Pin& pin) {
    const auto place = placeOf(address);
    if (!place) return Error(Quote(address) + " isn't an address");
    TRY(auto stream, net::ConnectTcp(dialing, place->Host, place->Port));
    const Scope limited(context, handshakeTimeout);
    if (place->Secure) {
        TRY(stream, tls::Connect(limited, std::move(stream), {.Trust = pin.Trust()}));
    }
    return ws::Client(limited, std::move(stream), address);
}

// Notifications, late answers and whatever is no JSON are passed over.
Result<Value> awaitMessage(const Context& context, ws::Conn& socket, std::string_view id) {
    while (!context.Ended()) {
        TRY(const auto received, socket.Read(context));
        if (received.Opcode != ws::Opcode::Text) continue;
        auto message = json::Parse(received.Payload);
        if (message && (*message)["id"].Text() == id) return message;
    }
    return context.Cause();
}

// Gives the key that the TV hands out, which may be none.
Result<std::string> registerOn(const Context& context, ws::Conn& socket, const std::string& key) {
    auto payload = Value::Object(
        {{"forcePairing", false}, {"pairingType", "PROMPT"}, {"manifest", Manifest()}});
    if (!key.empty()) payload.Set("client-key", key);
    const auto message =
        Value::Object({{"id", registrationID}, {"type", "register"}, {"payload", payload}});

    const Scope prompt(context, promptTimeout, ErrNotAccepted);
    TRY(socket.WriteText(prompt, json::Encode(message)));
    for (;;) {  // a "response" comes first while the prompt shows
        TRY(const auto answer, awaitMessage(prompt, socket, registrationID));
        const auto& type = answer["type"].Text();
        if (type == "error") return Detailed(ErrNotAccepted, OneLine(answer["error"].Text()));
        if (type == "registered") return answer["payload"]["client-key"].Text();
    }
}

Result<Value> payloadOf(const Value& reply, std::string_view uri) {
    const auto refusal = [&](const Value& why) {
        return Detailed(ErrRefused, Format("{}: {}", uri, OneLine(why.Text())));
    };
    if (reply["type"].Text() == "error") return refusal(reply["error"]);
    const auto& payload = reply["payload"];
    if (payload["returnValue"] == Value(false)) return refusal(payload["errorText"]);
    return payload;
}

}  // namespace

Client::Client(std::string host, const Credentials& saved,
               std::function<void(const Credentials&)> learned)
    : host(std::move(host)),
      learned(std::move(learned)),
      pin(saved.Fingerprint, ErrCertificateChanged),
      key(saved.Key) {}

Result<std::string> Client::Pair(const Context& context) {
    Credentials news;
    MutexLock lock(mutex);
    TRY(connect(context, context, news));
    auto issued = key;
    lock.Unlock();
    tell(news);
    return issued;
}

Result<Value> Client::Request(const Context& context, std::string_view uri, const Value& payload) {
    const Scope patience(context, turnTimeout);
    Credentials news;
    MutexLock lock(mutex);
    if (key.empty()) return ErrNotPaired;
    TRY(connect(context, patience, news));
    auto reply = exchange(context, uri, payload);
    if (!reply && !Is(reply.error(), ErrRefused)) hangUp();
    lock.Unlock();
    tell(news);
    return reply;
}

Result<void> Client::Button(const Context& context, std::string_view name) {
    if (name.empty() || name.find_first_of("\n:") != std::string_view::npos) {
        return Error("lgwebos: bad button " + Quote(name));
    }
    TRY(const auto reply, Request(context, pointerSocketUri));
    const auto& address = reply["socketPath"].Text();
    if (!placeOf(address)) return errNoPointerSocket;

    // A copy: what this connection shows must never become the pin.
    tls::Pin checking(pin.Fingerprint(), ErrCertificateChanged);
    TRY(const auto pointer, open(context, Scope(context, dialTimeout), address, checking));
    auto pressed = pointer->WriteText(Scope(context, handshakeTimeout),
                                      Format("type:button\nname:{}\n\n", name));
    pointer->Close();
    return pressed;
}

void Client::Close() {
    const MutexLock lock(mutex);
    hangUp();
}

Result<void> Client::connect(const Context& context, const Context& patience, Credentials& news) {
    if (socket) return {};
    const Scope dialing(patience, dialTimeout);
    const auto openPort = [&](std::string_view scheme, std::string_view port) {
        const auto address = Format("{}://{}/", scheme, net::JoinHostPort(host, port));
        return open(context, dialing, address, pin);
    };

    auto opened = openPort("wss", securePort);
    const bool secure = opened.has_value();
    if (!secure) {
        const auto failure = Wrap("lgwebos: " + host, opened.error());
        // With a pin, the plain port would hand our key to whoever can't show the certificate.
        if (pin.Fingerprint().empty()) opened = openPort("ws", plainPort);
        if (!opened) return failure;
    }
    socket = *std::move(opened);

    const auto issued = registerOn(context, *socket, key);
    if (!issued) {
        hangUp();
        return issued.error();
    }
    if (!issued->empty() && *issued != key) news.Key = key = *issued;
    if (secure && pin.Learn()) news.Fingerprint = pin.Fingerprint();
    return {};
}

Result<Value> Client::exchange(const Context& context, std::string_view uri, const Value& payload) {
    const auto id = Format("req_{}", ++requests);
    auto message = Value::Object({{"id", id}, {"type", "request"}, {"uri", uri}});
    if (!payload.IsNull()) message.Set("payload", payload);

    const Scope limited(context, replyTimeout);
    TRY(socket->WriteText(limited, json::Encode(message)));
    TRY(const auto reply, awaitMessage(limited, *socket, id));
    return payloadOf(reply, uri);
}

void Client::hangUp() {
    if (socket) std::exchange(socket, nullptr)->Close();
}

void Client::tell(const Credentials& news) const {
    if (learned && !(news.Key.empty() && news.Fingerprint.empty())) learned(news);
}

}  // namespace tarnwel::lgwebos
