/*
 * Talks to one player over UPnP: a GET for its description, SOAP calls for its actions, and a
 * short subscription where a call is refused. Requests pass through fetch, which adds the address
 * and the size limit and turns a 403 into ErrUPnPOff. Actions go through call, which flattens the
 * reply into names and texts. A UPnP error keeps its code, and Groups and Pause look at that code
 * to choose another way.
 */
#include "internal/drivers/sonos/client.h"

#include <algorithm>

#include "base/text.h"
#include "base/utf8.h"
#include "base/wait.h"
#include "platform/http/server.h"
#include "platform/http/url.h"
#include "platform/net/host_port.h"
#include "platform/net/neighbors.h"
#include "platform/net/udp.h"
#include "platform/xml/xml.h"

namespace tarnwel::sonos {
namespace {

constexpr std::string_view idPrefix = "RINCON_";

Result<xml::Element> parse(std::string_view what, std::string_view document) {
    // An empty document gets ErrEnd instead of whatever the parser would say about it.
    auto root = Trim(document).empty() ? Result<xml::Element>(ErrEnd) : xml::Parse(document);
    if (!root) return Wrap(Format("sonos: {}", what), root.error());
    return root;
}

// Keeps the text of elements without children, by name and regardless of depth. If a name occurs
// twice, the later one wins: b with 1 and then b with 2 leaves 2.
void collect(const xml::Element& element, Leaves& leaves) {
    if (element.Children.empty()) leaves[element.Name] = element.Text;
    for (const auto& child : element.Children) collect(child, leaves);
}

std::string envelope(std::string_view service, std::string_view action,
                     const Arguments& arguments) {
    std::string inside;
    for (const auto& [name, value] : arguments) {
        inside += Format("<{}>{}</{}>", name, xml::Escape(value), name);
    }
    return Format(R"(<?xml version="1.0" encoding="utf-8"?>)"
                  R"(<s:Envelope xmlns:s="http://schemas.xmlsoap.org/soap/envelope/" )"
                  R"(s:encodingStyle="http://schemas.xmlsoap.org/soap/encoding/">)"
                  R"(<s:Body><u:{} xmlns:u="{}">{}</u:{}></s:Body></s:Envelope>)",
                  action, service, inside, action);
}

// An empty body is a success without values. Reading a name that isn't there then gives an empty
// text.
Result<Leaves> parseAnswer(std::string_view body) {
    Leaves leaves;
    if (Trim(body).empty()) return leaves;
    TRY(const auto root, parse("bad reply", body));
    collect(root, leaves);
    return leaves;
}

Member memberOf(const xml::Element& element) {
    // The location is the URL of the member's description, and its host part is the address. If it
    // can't be parsed, the host stays empty and fetch refuses to ask that member.
    const auto location = http::ParseUrl(element.Attribute("Location"));
    return {
        .ID = element.Attribute("UUID"),
        .Host = location ? location->Host : "",
        .Room = OneLine(element.Attribute("ZoneName")),
        .Hidden = element.Attribute("Invisible") == "1" || element.Attribute("IsZoneBridge") == "1",
    };
}

constexpr std::string_view port = "1400";
constexpr size_t maxAnswerSize = 1 << 20;
constexpr int64_t actionFailed = 501;
constexpr int64_t transitionNotAvailable = 701;

// The last part of a path is also the name of the service's type: call makes
// "urn:schemas-upnp-org:service:AVTransport:1" from this one, and posts to the path plus
// "/Control".
constexpr std::string_view transport = "/MediaRenderer/AVTransport";
constexpr std::string_view rendering = "/MediaRenderer/RenderingControl";
constexpr std::string_view topology = "/ZoneGroupTopology";

// A player has one instance of each service, and one channel for the whole room.
constexpr std::pair instance{"InstanceID", "0"};
constexpr std::pair channel{"Channel", "Master"};

bool hasCode(const Error& error, int64_t code) {
    const auto* fault = As<UPnPError>(error);
    return fault != nullptr && fault->Code == code;
}

// Limits the level before it is narrowed to an int, so 300 becomes 100 and -5 becomes 0.
int percent(int64_t level) { return static_cast<int>(std::clamp<int64_t>(level, 0, 100)); }

}  // namespace

std::optional<int64_t> FaultCode(std::string_view body) {
    std::string text;
    if (auto leaves = parseAnswer(body)) {
        text = (*leaves)["errorCode"];
    } else if (constexpr std::string_view tag = "errorCode>"; body.find(tag) != body.npos) {
        body.remove_prefix(body.find(tag) + tag.size());
        if (const auto end = body.find("</"); end != body.npos) text = body.substr(0, end);
    }
    return ParseNumber(text);
}

Result<Description> ParseDescription(std::string_view document) {
    constexpr std::string_view scheme = "uuid:";
    TRY(const auto root, parse("device description", document));
    Description said{.ID = root.TextOf("device/UDN"),
                     .Room = OneLine(root.TextOf("device/roomName")),
                     .Model = OneLine(root.TextOf("device/displayName")),
                     .Firmware = root.TextOf("device/softwareVersion")};
    // The topology gives ids without the scheme, and the two are compared, so it has to go. What
    // remains must have the Sonos prefix, since other UPnP devices describe themselves in the same
    // way.
    if (said.ID.starts_with(scheme)) said.ID.erase(0, scheme.size());
    if (!said.ID.starts_with(idPrefix)) return Error("sonos: not a Sonos player");
    if (said.Model.empty()) said.Model = OneLine(root.TextOf("device/modelName"));
    return said;
}

// Takes the 12 characters after the prefix: "RINCON_0123456789AB01400" passes on "0123456789AB".
// An id without the prefix gives an empty text.
std::string MACOf(std::string_view playerID) {
    constexpr size_t digits = 12;
    return playerID.starts_with(idPrefix) ? net::MAC(playerID.substr(idPrefix.size(), digits)) : "";
}

Result<std::vector<Group>> ParseGroups(std::string_view document) {
    TRY(const auto root, parse("zone groups", document));
    auto elements = root.All("ZoneGroups/ZoneGroup");
    if (elements.empty()) elements = root.All("ZoneGroup");  // older firmware

    std::vector<Group> groups;
    for (const auto* element : elements) {
        auto& group = groups.emplace_back();
        group.Coordinator = element->Attribute("Coordinator");
        for (const auto* member : element->All("ZoneGroupMember")) {
            group.Members.push_back(memberOf(*member));
        }
    }
    return groups;
}

std::unique_ptr<http::Client> NewWebClient(const driver::World& world) {
    return world.NewClient({.Limit = RequestTimeout});
}

Result<Description> Client::Describe(const Context& context) const {
    TRY(const auto response, fetch(context, "/xml/device_description.xml"));
    if (response.Status != 200) return Error("sonos: device description: " + response.StatusText());
    return ParseDescription(response.Body);
}

Result<std::vector<Group>> Client::Groups(const Context& context) const {
    auto state = call(context, topology, "GetZoneGroupState", {});
    // Players refuse this in a very large household, but still send it as an event.
    if (!state && hasCode(state.error(), actionFailed)) state = firstEvent(context);
    if (!state) return state.error();
    // The value is itself an XML document, escaped inside the reply, so it is parsed a second
    // time. An event has it under the same name.
    return ParseGroups((*state)["ZoneGroupState"]);
}

Result<Leaves> Client::firstEvent(const Context& context) const {
    constexpr std::string_view path = "/ZoneGroupTopology/Event";
    TRY(const auto addresses, net::LookUp(context, host));
    // The player has to reach the callback, so it gets the address that this machine uses towards
    // it. Port 0 lets the system choose a free one, which must be read before the listener is
    // moved into the server.
    TRY(const auto own, net::OwnAddressTo(addresses[0]));
    TRY(auto listener, net::TcpListener::Listen({own, 0}));
    const auto callback = net::Endpoint{own.WithZone(0), listener->Local().Port}.Text();

    // Declared before the server, whose handler uses it, so it is destroyed after it. The server
    // must listen before the subscription is sent, because the event may arrive before the reply
    // with the subscription's id; the queue holds it until then.
    Queue<http::Request> events(8);
    http::Server server(context, [&](const Context&, http::Request event) {
        if (const auto read = event.ReadBody(maxAnswerSize); !read) {
            return http::BodyRefused(read.error());
        }
        events.Offer(std::move(event));
        return http::Response();
    });
    server.Listen(std::move(listener));

    TRY(const auto subscribed, fetch(context, path,
                                     {.Method = "SUBSCRIBE",
                                      .Headers = {{"CALLBACK", Format("<http://{}/>", callback)},
                                                  {"NT", "upnp:event"},
                                                  {"TIMEOUT", "Second-60"}}}));
    if (subscribed.Status != 200) return Error("sonos: subscribing: " + subscribed.StatusText());
    const auto id = subscribed.Headers.Get("SID");
    // One time limit for the whole wait, however many events with another id are skipped.
    const Scope limited(context, RequestTimeout);
    auto event = events.Pop(limited);
    while (event && event->Headers.Get("SID") != id) event = events.Pop(limited);
    // A failure does no harm: the subscription ends after a minute.
    (void)fetch(context, path, {.Method = "UNSUBSCRIBE", .Headers = {{"SID", id}}});
    if (!event) return Wrap("sonos: no event", event.error());
    return parseAnswer(event->Body);
}

Result<bool> Client::Playing(const Context& context) const {
    TRY(auto answer, call(context, transport, "GetTransportInfo", {instance}));
    const auto& state = answer["CurrentTransportState"];
    // A player that is still loading counts as playing. Television sound doesn't, so a second
    // request is needed to tell, but not for a player that is stopped or paused.
    if (state != "PLAYING" && state != "TRANSITIONING") return false;
    TRY(const bool isTelevision, hasTelevision(context));
    return !isTelevision;
}

Result<bool> Client::hasTelevision(const Context& context) const {
    TRY(auto answer, call(context, transport, "GetPositionInfo", {instance}));
    return answer["TrackURI"].starts_with("x-sonos-htastream:");
}

Result<void> Client::Play(const Context& context) const {
    TRY(call(context, transport, "Play", {instance, {"Speed", "1"}}));
    return {};
}

// Television sound can't be paused, so that is a success without a request to pause. Otherwise a
// refusal with 701 leads to Stop, for sources that can be stopped but not paused. If Stop gets 701
// too, the player's state decides: not playing is a success, and if the state can't be read,
// Stop's error is returned.
Result<void> Client::Pause(const Context& context) const {
    TRY(const bool isTelevision, hasTelevision(context));
    if (isTelevision) return {};
    const auto isRefused = [](const auto& done) {
        return !done && hasCode(done.error(), transitionNotAvailable);
    };
    auto done = call(context, transport, "Pause", {instance});
    if (isRefused(done)) done = call(context, transport, "Stop", {instance});
    // A speaker with nothing to play refuses both.
    if (done || (isRefused(done) && !Playing(context).value_or(true))) return {};
    return done.error();
}

Result<int> Client::Volume(const Context& context) const {
    TRY(auto answer, call(context, rendering, "GetVolume", {instance, channel}));
    const auto& text = answer["CurrentVolume"];
    const auto level = ParseNumber(text);
    // An answer without a number is an error, so that a missing volume doesn't pass for 0.
    if (!level) return Error("sonos: volume " + Quote(text));
    return percent(*level);
}

Result<void> Client::SetVolume(const Context& context, int64_t level) const {
    TRY(call(context, rendering, "SetVolume",
             {instance, channel, {"DesiredVolume", std::to_string(percent(level))}}));
    return {};
}

Result<bool> Client::Muted(const Context& context) const {
    TRY(auto answer, call(context, rendering, "GetMute", {instance, channel}));
    // Whatever isn't "1", a missing value included, counts as not muted.
    return answer["CurrentMute"] == "1";
}

Result<void> Client::SetMute(const Context& context, bool mute) const {
    TRY(call(context, rendering, "SetMute",
             {instance, channel, {"DesiredMute", mute ? "1" : "0"}}));
    return {};
}

Result<Leaves> Client::call(const Context& context, std::string_view service,
                            std::string_view action, const Arguments& arguments) const {
    const auto type =
        Format("urn:schemas-upnp-org:service:{}:1", service.substr(service.rfind('/') + 1));
    http::ClientRequest request{
        .Method = "POST",
        .Headers = {{"Content-Type", R"(text/xml; charset="utf-8")"},
                    {"SOAPACTION", Format(R"("{}#{}")", type, action)}},
        .Body = envelope(type, action, arguments),
    };
    TRY(const auto response, fetch(context, Format("{}/Control", service), std::move(request)));
    if (response.Status == 200) return parseAnswer(response.Body);
    // The body of a failed call may name a UPnP error. The code is attached to the error as a
    // UPnPError, which is where hasCode finds it; without a code the HTTP status has to do.
    if (const auto code = FaultCode(response.Body)) {
        return Error(Format("sonos: upnp error {}", *code), std::make_shared<UPnPError>(*code));
    }
    return Errorf("sonos: {}: {}", action, response.StatusText());
}

Result<http::Response> Client::fetch(const Context& context, std::string_view path,
                                     http::ClientRequest request) const {
    // A member whose location couldn't be parsed has no host, and a URL without one would make no
    // sense.
    if (host.empty()) return Error("sonos: the player's address is unknown");
    request.Url = Format("http://{}{}", net::JoinHostPort(host, port), path);
    request.MaxBodySize = maxAnswerSize;
    TRY(auto response, web.Do(context, request));
    // Checked here, before the callers look at the status, so that a player with UPnP turned off
    // gives the same error for a description, an action or a subscription. Link depends on it to
    // tell this case from a player that doesn't answer.
    if (response.Status == 403) return ErrUPnPOff;
    return response;
}

}  // namespace tarnwel::sonos
