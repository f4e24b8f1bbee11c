/*
 * Keeps one registered WebSocket to a TV and exchanges SSAP messages over it. Request takes the
 * turn, connects if no socket is open, and then sends one message and waits for the answer with
 * its id. Connecting tries TLS first and the plain port second, and registers before any request
 * is sent. The socket, the access and the declined flag are shared by the calls and used under the
 * turn. The functions for power, sound and the foreground app are built on Request alone.
 */
#include "internal/drivers/lgwebos/client.h"

#include <algorithm>
#include <cerrno>
#include <utility>

#include "base/text.h"
#include "base/utf8.h"
#include "platform/http/url.h"
#include "platform/net/host_port.h"
#include "platform/net/tcp.h"
#include "platform/system/error.h"
#include "platform/tls/connection.h"
#include "platform/websocket/client.h"

namespace tarnwel::lgwebos {
namespace {

using namespace std::chrono_literals;
using json::Value;

constexpr std::string_view securePort = "3001";
constexpr std::string_view plainPort = "3000";
constexpr std::string_view registrationID = "register_0";
constexpr std::string_view foregroundAppUri =
    "ssap://com.webos.applicationManager/getForegroundAppInfo";
constexpr std::string_view pointerSocketUri =
    "ssap://com.webos.service.networkinput/getPointerInputSocket";

constexpr Duration dialTimeout = 5s;  // for both ports together
constexpr Duration handshakeTimeout = 5s;
constexpr Duration promptTimeout = 60s;
constexpr Duration replyTimeout = 10s;
constexpr Duration appTimeout = 3s;  // leaves time to turn the TV off
// A call that has waited this long for its turn gives up, so that calls don't pile up at a stalled
// TV.
constexpr Duration turnTimeout = 15s;

// The text is split into words for the manifest, so each piece but the last must end in a space,
// or two permissions would merge into one.
constexpr std::string_view permissions =
    "LAUNCH LAUNCH_WEBAPP APP_TO_APP CLOSE TEST_OPEN TEST_PROTECTED TEST_SECURE CONTROL_AUDIO "
    "CONTROL_DISPLAY CONTROL_INPUT_JOYSTICK CONTROL_INPUT_MEDIA_RECORDING "
    "CONTROL_INPUT_MEDIA_PLAYBACK CONTROL_INPUT_TEXT CONTROL_INPUT_TV "
    "CONTROL_MOUSE_AND_KEYBOARD CONTROL_POWER READ_APP_STATUS READ_COUNTRY_INFO "
    "READ_CURRENT_CHANNEL READ_INPUT_DEVICE_LIST READ_INSTALLED_APPS READ_LGE_SDX "
    "READ_LGE_TV_INPUT_EVENTS READ_NETWORK_STATE READ_NOTIFICATIONS READ_POWER_STATE "
    "READ_RUNNING_APPS READ_TV_CHANNEL_LIST READ_TV_CURRENT_TIME READ_UPDATE_INFO SEARCH "
    "UPDATE_FROM_REMOTE_APP WRITE_NOTIFICATION_ALERT WRITE_NOTIFICATION_TOAST WRITE_SETTINGS";

constexpr ErrorKind errNoPointerSocket{"lgwebos: no pointer socket"};

// Parses a "ws://" or "wss://" address.
std::optional<http::Url> placeOf(std::string_view address) {
    const auto scheme = LowerCase(address.substr(0, address.find(':')));
    if (scheme != "ws" && scheme != "wss") return std::nullopt;
    return http::ParseUrl(Format("http{}", address.substr(2)));
}

// The dialing context limits only the TCP connect. The TLS and WebSocket handshakes share a fresh
// limit of 5 seconds, taken from context.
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

// Skips notifications, late answers and everything that isn't JSON.
Result<Value> awaitMessage(const Context& context, ws::Conn& socket, std::string_view id) {
    while (!context.Ended()) {
        TRY(const auto received, socket.Read(context));
        if (received.Opcode != ws::Opcode::Text) continue;
        auto message = json::Parse(received.Payload);
        if (message && (*message)["id"].Text() == id) return message;
    }
    return context.Cause();
}

// The permissions that we ask for. The manifest is unsigned: TVs need no signature, and those with
// the firmware of 2026 refuse the one that all clients used to share.
Value manifest() {
    auto rights = Value::List();
    for (const auto permission : Words(permissions)) rights.Add(permission);
    return Value::Object({{"manifestVersion", 1}, {"appVersion", "1.1"}, {"permissions", rights}});
}

// A refusal has two shapes: a message of type "error", or a normal reply whose payload has a false
// returnValue. Both become ErrRefused, which tells Request that the connection still works.
Result<Value> payloadOf(const Value& reply, std::string_view uri) {
    const auto refusal = [&](const Value& why) {
        return Detailed(ErrRefused, Format("{}: {}", uri, OneLine(why.Text())));
    };
    if (reply["type"].Text() == "error") return refusal(reply["error"]);
    const auto& payload = reply["payload"];
    if (payload["returnValue"] == Value(false)) return refusal(payload["errorText"]);
    return payload;
}

// A missing volume counts as 0, but one that isn't a whole number, such as 12.5, gives ErrNoSound.
// Whole numbers are clamped, so 120 becomes 100.
Result<Sound> soundOf(const json::Value& volume, const json::Value& muted) {
    if ((!volume.IsNull() && !volume.Whole()) ||
        (!muted.IsNull() && muted.Is() != json::Kind::Truth)) {
        return ErrNoSound;
    }
    return Sound{std::clamp<int64_t>(volume.Whole().value_or(0), 0, 100), muted.Truth()};
}

}  // namespace

// The pin reads known before it is moved into access. This holds only while pin is declared before
// access in the class, since members are initialized in that order.
Client::Client(driver::SavedAccess<Access> known)
    : pin(known->Fingerprint, ErrCertificateChanged), access(std::move(known)) {}

// Needs no saved key, unlike Request, and doesn't try again. The socket stays open until Close or
// a later failure.
Result<Access> Client::Pair(const Context& context) {
    TRY(const auto mine, turns.Take(context));
    TRY(connect(context, context));
    return *access;
}

Result<Value> Client::Request(const Context& context, std::string_view uri, const Value& payload) {
    // Covers the wait for the turn and the dialing together: a call that has waited 13 seconds has
    // 2 left to dial, not 5. Registration and the reply are limited separately.
    const Scope patience(context, turnTimeout);
    TRY(const auto mine, turns.Take(patience));
    const auto ask = [&]() -> Result<Value> {
        // Looked up only between connections, since an open socket has been registered with the
        // access in use.
        if (!socket) takeNewerAccess();
        // Checked before dialing, because registering without a key would make the TV ask its
        // owner.
        if (access->Token.empty()) return ErrNotPaired;
        TRY(connect(context, patience));
        auto reply = exchange(context, uri, payload);
        // A refusal is a proper answer. After any other failure the state of the connection is
        // unknown, so the next call starts on a new one.
        if (!reply && !Is(reply.error(), ErrRefused)) hangUp();
        return reply;
    };
    const bool kept = socket != nullptr;
    auto reply = ask();
    // Only a socket that was open before this call and was dropped by it counts. That also means
    // that reply holds an error, so the order of these terms matters. A timeout isn't repeated:
    // the TV may have acted on the request, and a second volumeUp would raise the volume twice.
    const bool wasDead = kept && !socket && !Is(reply.error(), ErrTimeout);
    if (wasDead && !context.Ended()) reply = ask();
    return reply;
}

// Asks for the address of a pointer socket, then sends one message over a connection that lives
// for this press. The turn ends with Request, so the second connection holds up no other call.
Result<void> Client::Button(const Context& context, std::string_view name) {
    // The message consists of "key:value" lines, and a newline or colon in the name could change
    // its fields.
    if (name.empty() || name.find_first_of("\n:") != std::string_view::npos) {
        return Error("lgwebos: bad button " + Quote(name));
    }
    TRY(const auto reply, Request(context, pointerSocketUri));
    const auto& address = reply["socketPath"].Text();
    if (!placeOf(address)) return errNoPointerSocket;

    // A copy, since this connection's certificate must never become the pin.
    tls::Pin checking(pin.Fingerprint(), ErrCertificateChanged);
    TRY(const auto pointer, open(context, Scope(context, dialTimeout), address, checking));
    auto pressed = pointer->WriteText(Scope(context, handshakeTimeout),
                                      Format("type:button\nname:{}\n\n", name));
    pointer->Close();
    return pressed;
}

void Client::Close(const Context& context) {
    // The wait is detached because the caller's context may have ended already, as it has when
    // Device::Run stops.
    const auto mine = turns.Take(context.Detached());
    hangUp();
}

// Newer access may come with another certificate, so the pin is replaced too, and the owner's
// earlier refusal no longer counts.
void Client::takeNewerAccess() {
    if (!access.Renew()) return;
    pin.Replace(access->Fingerprint);
    isDeclined = false;
}

// Does nothing while a socket is open. Otherwise patience limits the dialing, and context the
// handshakes and the prompt. What the TV tells is saved only after it has registered us.
Result<void> Client::connect(const Context& context, const Context& patience) {
    if (socket) return {};
    if (isDeclined) return ErrNotAccepted;
    // One limit for both ports: if the first takes 4 seconds to fail, the second has 1 left.
    const Scope dialing(patience, dialTimeout);
    const auto openPort = [&](std::string_view scheme, std::string_view port) {
        const auto address = Format("{}://{}/", scheme, net::JoinHostPort(access->IP, port));
        return open(context, dialing, address, pin);
    };

    auto opened = openPort("wss", securePort);
    const bool secure = opened.has_value();
    if (!secure) {
        // The secure port's error is the one reported even if the plain port fails too.
        // ErrUnreachable is added to it, and the cause stays available to the checks below.
        const Error failure(Format("lgwebos: {}: {}", access->IP, opened.error()), opened.error(),
                            Error(ErrUnreachable));
        // Returned at once, so that the plain port's outcome can't replace this more exact reason.
        if (Is(failure, ErrCertificateChanged)) return failure;
        // With a pin, the other port only tells why this one fails. A TV that is off can't tell.
        const auto* const cause = As<system::Failure>(failure);
        const bool isOff = cause != nullptr && cause->Number == EHOSTUNREACH;
        if (isOff && !pin.Fingerprint().empty()) return failure;
        opened = openPort("ws", plainPort);
        if (!opened) return failure;
        // A host that can't show the pinned certificate must not get our key.
        if (!pin.Fingerprint().empty()) return ErrNotEncrypted;
    }
    socket = *std::move(opened);

    const auto issued = registerHere(context);
    if (!issued) {
        // A socket that isn't registered must not stay, since connect takes any open socket as
        // ready for requests.
        hangUp();
        return issued.error();
    }
    // An empty key leaves the saved one in place. With "a" saved, an answer of "a" or "" lets the
    // MAC be learnt, while "b" replaces the key and leaves the MAC alone.
    const bool isNewKey = !issued->empty() && *issued != access->Token;
    // One that doesn't know the saved key may be another TV at this address.
    if (!isNewKey || access->Token.empty()) driver::tv::LearnMAC(access);
    if (isNewKey) access.Learn([&](Access& known) { known.Token = *issued; });
    // Comes after registration, so that a host that fails to register isn't pinned.
    if (secure && pin.Learn()) {
        access.Learn([&](Access& known) { known.Fingerprint = pin.Fingerprint(); });
    }
    return {};
}

// Returns the key from the TV, which may be empty.
Result<std::string> Client::registerHere(const Context& context) {
    auto payload = Value::Object(
        {{"forcePairing", false}, {"pairingType", "PROMPT"}, {"manifest", manifest()}});
    if (!access->Token.empty()) payload.Set("client-key", access->Token);
    const auto message =
        Value::Object({{"id", registrationID}, {"type", "register"}, {"payload", payload}});

    // When this limit passes, the wait ends with ErrNotAccepted, so an ignored prompt is treated
    // like a declined one.
    const Scope prompt(context, promptTimeout, ErrNotAccepted);
    TRY(socket->WriteText(prompt, json::Encode(message)));
    // Any answer but the last means that the TV asks its owner.
    for (bool isPrompting = false;; isPrompting = true) {
        const auto answer = awaitMessage(prompt, *socket, registrationID);
        if (!answer) {
            // A TV that was silent from the start has shown no sign of a prompt. The error is then
            // the same, but later calls may ask again.
            isDeclined = isPrompting && Is(answer.error(), ErrNotAccepted);
            return answer.error();
        }
        const auto& type = (*answer)["type"].Text();
        if (type == "registered") return (*answer)["payload"]["client-key"].Text();
        if (type == "error") {
            isDeclined = isPrompting;
            // An error as the first answer came from the TV without its owner, so it doesn't stop
            // later calls.
            return Detailed(isPrompting ? ErrNotAccepted : ErrPairingRefused,
                            OneLine((*answer)["error"].Text()));
        }
    }
}

Result<Value> Client::exchange(const Context& context, std::string_view uri, const Value& payload) {
    // The count goes on across connections, so a late answer to req_7 can't pass for the answer to
    // req_8.
    const auto id = Format("req_{}", ++requests);
    auto message = Value::Object({{"id", id}, {"type", "request"}, {"uri", uri}});
    if (!payload.IsNull()) message.Set("payload", payload);

    const Scope limited(context, replyTimeout);
    TRY(socket->WriteText(limited, json::Encode(message)));
    TRY(const auto reply, awaitMessage(limited, *socket, id));
    return payloadOf(reply, uri);
}

void Client::hangUp() {
    // The member is emptied before Close runs, and hanging up twice does no harm.
    if (socket) std::exchange(socket, nullptr)->Close();
}

Result<bool> IsOn(const Context& context, Client& client) {
    const auto reply =
        client.Request(context, "ssap://com.webos.service.tvpower/power/getPowerState");
    if (!reply && Is(reply.error(), ErrRefused)) {
        // TVs of 2016 and 2017. Those that are off have an app without a name in the foreground.
        const auto app = client.Request(Scope(context, appTimeout), foregroundAppUri);
        // The TV has just answered the first request, so it counts as on if this one fails or its
        // reply has no appId. Only an empty appId means off.
        return !app || (*app)["appId"] != Value("");
    }
    if (!reply) return reply.error();
    const auto& state = (*reply)["state"].Text();
    constexpr std::string_view whileOn[] = {"", "Active", "Screen Saver", "Screen Off"};
    // A reply without a state counts as on, and a state that isn't listed as off.
    return std::ranges::find(whileOn, state) != std::end(whileOn);
}

// In standby the request acts like the power key, and would turn the TV on.
Result<bool> TurnOff(const Context& context, Client& client) {
    TRY(const bool on, IsOn(context, client));
    // Nothing is sent if the TV is off or its state can't be read.
    if (on) TRY(client.Request(context, "ssap://system/turnOff"));
    return on;
}

Result<Sound> ReadSound(const Context& context, Client& client) {
    TRY(const auto reply, client.Request(context, "ssap://audio/getVolume"));
    // Reads two forms of reply: volume and muted at the top, or volume and muteStatus inside
    // volumeStatus.
    const auto& status = reply["volumeStatus"];
    const auto& told = status.IsNull() ? reply : status;
    if (told.Is() != json::Kind::Object) return ErrNoSound;
    return soundOf(told["volume"], told[status.IsNull() ? "muted" : "muteStatus"]);
}

Result<std::string> ForegroundApp(const Context& context, Client& client) {
    TRY(const auto reply, client.Request(context, foregroundAppUri));
    return reply["appId"].Text();
}

}  // namespace tarnwel::lgwebos
