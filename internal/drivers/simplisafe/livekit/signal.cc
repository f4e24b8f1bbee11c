/*
 * Translates between LiveKit's protocol buffers and plain structs, and builds the address of the
 * signalling socket. It keeps no state and does no I/O: the caller sends the encoded requests and
 * hands in each received message. Reading goes from the outer message to the inner ones, and a
 * fault at any depth fails the whole message.
 */
#include "internal/drivers/simplisafe/livekit/signal.h"

#include <algorithm>

#include "base/text.h"
#include "platform/http/form.h"
#include "platform/json/value.h"
#include "platform/protobuf/protobuf.h"

namespace tarnwel::simplisafe::livekit {
namespace {

using protobuf::Message;
using protobuf::Writer;

// Field numbers, by message.
namespace request {
constexpr int answer = 2, trickle = 3, leave = 8, ping = 16;
}
namespace response {
constexpr int join = 1, offer = 3, trickle = 4, leave = 8;
}
namespace join {
constexpr int iceServers = 5, pingInterval = 11;
}
namespace server {
constexpr int urls = 1, username = 2, credential = 3;
}
namespace description {
constexpr int type = 1, sdp = 2;
}
namespace trickle {
constexpr int candidate = 1, target = 2;
}
namespace ping {
constexpr int timestamp = 1;
}

// A participant has two connections; this one receives.
constexpr uint64_t subscriber = 1;

constexpr uint64_t maxPingSeconds = 86'400;  // so that no sum overflows

Result<Join> parseJoin(ByteView octets) {
    TRY(const auto fields, Message::Parse(octets));
    // The limit is applied while the number is still unsigned, so even 2^64 - 1 becomes 86,400 s
    // and not a negative interval. A missing field counts as 0, which means no pings.
    const auto seconds = std::min(fields.Varint(join::pingInterval), maxPingSeconds);
    Join joined{.PingInterval = std::chrono::seconds(seconds)};
    for (const auto listed : fields.Repeated(join::iceServers)) {
        TRY(const auto one, Message::Parse(listed));
        webrtc::Server named{.Username = one.Text(server::username),
                             .Password = one.Text(server::credential)};
        for (const auto url : one.Repeated(server::urls)) named.URLs.emplace_back(AsText(url));
        joined.Servers.push_back(std::move(named));
    }
    return joined;
}

Result<Response> parseResponse(ByteView octets) {
    TRY(const auto fields, Message::Parse(octets));
    // Presence is enough here and for the join below, since both may be empty messages.
    Response parsed{.Leave = fields.Has(response::leave)};
    if (fields.Has(response::join)) {
        TRY(parsed.Join, parseJoin(fields.Octets(response::join)));
    }
    // A message without an offer gives an empty text here, not an error.
    TRY(const auto offer, fields.Inner(response::offer));
    parsed.Offer = offer.Text(description::sdp);
    TRY(const auto trickled, fields.Inner(response::trickle));
    // A candidate without a target reads as 0, which is the other connection, and is dropped like
    // all that aren't for ours.
    if (trickled.Varint(trickle::target) == subscriber) {
        parsed.Candidate = trickled.Text(trickle::candidate);
    }
    return parsed;
}

// Puts a message into one field of the outer request. An empty one still leaves its tag and
// length: for leave, field 8, these are the octets 42 00.
Bytes wrapped(int field, const Writer& inner) { return Writer().Inner(field, inner).Encoded(); }

}  // namespace

Result<std::string> JoinURL(std::string_view room, const std::string& token) {
    const size_t schemeEnd = room.find("://");
    // A line break in the address could otherwise end up in the HTTP request that opens the
    // socket.
    if (schemeEnd == std::string_view::npos || HasControl(room)) {
        return Error("simplisafe: livekit url: not an address");
    }
    auto scheme = LowerCase(room.substr(0, schemeEnd));
    if (scheme == "http") scheme = "ws";
    if (scheme == "https") scheme = "wss";

    auto place = room.substr(schemeEnd + 3);
    // The query goes first, because slashes may stand before it: "room:7880/x//?old=1" becomes
    // "room:7880/x//" and then "room:7880/x".
    place = place.substr(0, place.find_first_of("?#"));
    while (place.ends_with('/')) place.remove_suffix(1);
    if (place.empty()) return Error("simplisafe: livekit url: no host");

    // The values are escaped on the way, so a token "a+b" arrives as "a%2Bb".
    return http::WithQuery(Format("{}://{}/rtc", scheme, place), {{"access_token", token},
                                                                  {"auto_subscribe", "1"},
                                                                  {"protocol", "15"},
                                                                  {"sdk", "js"},
                                                                  {"version", "2.22.3"}});
}

Result<Response> ParseResponse(ByteView message) {
    auto parsed = parseResponse(message);
    // Replaces the parser's own error, so callers see one text for every malformed message.
    if (!parsed) return Error("simplisafe: bad livekit message");
    return parsed;
}

Bytes AnswerRequest(std::string_view sdp) {
    return wrapped(request::answer,
                   Writer().Text(description::type, "answer").Text(description::sdp, sdp));
}

Bytes TrickleRequest(const webrtc::Candidate& candidate) {
    // The candidate travels as JSON text inside the protocol buffer, in the form browsers use.
    const auto init = json::Encode(json::Value::Object({
        {"candidate", candidate.Text},
        {"sdpMid", candidate.Mid},
        {"sdpMLineIndex", candidate.SectionIndex},
        {"usernameFragment", candidate.UsernameFragment},
    }));
    return wrapped(request::trickle,
                   Writer().Text(trickle::candidate, init).Varint(trickle::target, subscriber));
}

Bytes PingRequest(WallTime now) {
    // Whole milliseconds since 1970: 1,700,000,000 s are sent as 1,700,000,000,000.
    const auto milliseconds = now.time_since_epoch() / std::chrono::milliseconds(1);
    return wrapped(request::ping,
                   Writer().Varint(ping::timestamp, static_cast<uint64_t>(milliseconds)));
}

Bytes LeaveRequest() { return wrapped(request::leave, Writer()); }

}  // namespace tarnwel::simplisafe::livekit
