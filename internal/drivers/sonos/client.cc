#include "internal/drivers/sonos/client.h"

#include <algorithm>

#include "base/text.h"
#include "platform/net/host_port.h"

namespace tarnwel::sonos {
namespace {

constexpr std::string_view port = "1400";
constexpr size_t maxAnswerSize = 1 << 20;
constexpr int64_t transitionNotAvailable = 701;

// A player has one instance of each service, and one channel for the whole room.
constexpr std::pair instance{"InstanceID", "0"};
constexpr std::pair channel{"Channel", "Master"};

int percent(int64_t level) { return static_cast<int>(std::clamp<int64_t>(level, 0, 100)); }

}  // namespace

const Client::service Client::transport{"/MediaRenderer/AVTransport/Control",
                                        "urn:schemas-upnp-org:service:AVTransport:1"};
const Client::service Client::rendering{"/MediaRenderer/RenderingControl/Control",
                                        "urn:schemas-upnp-org:service:RenderingControl:1"};
const Client::service Client::topology{"/ZoneGroupTopology/Control",
                                       "urn:schemas-upnp-org:service:ZoneGroupTopology:1"};

std::unique_ptr<http::Client> NewWebClient(const driver::World& world) {
    return world.NewClient({.Limit = RequestTimeout});
}

Result<Description> Client::Describe(const Context& context) const {
    TRY(const auto response, fetch(context, "/xml/device_description.xml"));
    if (response.Status != 200) return Error("sonos: device description: " + response.StatusText());
    return ParseDescription(response.Body);
}

Result<std::vector<Group>> Client::Groups(const Context& context) const {
    TRY(auto answer, call(context, topology, "GetZoneGroupState", {}));
    return ParseGroups(answer["ZoneGroupState"]);
}

Result<bool> Client::Playing(const Context& context) const {
    TRY(auto answer, call(context, transport, "GetTransportInfo", {instance}));
    const auto& state = answer["CurrentTransportState"];
    return state == "PLAYING" || state == "TRANSITIONING";
}

Result<void> Client::Play(const Context& context) const {
    TRY(call(context, transport, "Play", {instance, {"Speed", "1"}}));
    return {};
}

Result<void> Client::Pause(const Context& context) const {
    const auto paused = call(context, transport, "Pause", {instance});
    if (paused) return {};
    const auto* fault = As<UPnPError>(paused.error());
    if (fault == nullptr || fault->Code != transitionNotAvailable) return paused.error();
    TRY(call(context, transport, "Stop", {instance}));
    return {};
}

Result<int> Client::Volume(const Context& context) const {
    TRY(auto answer, call(context, rendering, "GetVolume", {instance, channel}));
    const auto& text = answer["CurrentVolume"];
    const auto level = ParseNumber(text);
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
    return answer["CurrentMute"] == "1";
}

Result<void> Client::SetMute(const Context& context, bool mute) const {
    TRY(call(context, rendering, "SetMute",
             {instance, channel, {"DesiredMute", mute ? "1" : "0"}}));
    return {};
}

Result<Leaves> Client::call(const Context& context, const service& at, std::string_view action,
                            const Arguments& arguments) const {
    http::ClientRequest request{
        .Method = "POST",
        .Headers = {{"Content-Type", R"(text/xml; charset="utf-8")"},
                    {"SOAPACTION", Format(R"("{}#{}")", at.type, action)}},
        .Body = Envelope(at.type, action, arguments),
    };
    TRY(const auto response, fetch(context, at.path, std::move(request)));
    if (response.Status == 200) return ParseAnswer(response.Body);
    if (const auto code = FaultCode(response.Body)) {
        return Error(Format("sonos: upnp error {}", *code), std::make_shared<UPnPError>(*code));
    }
    return Errorf("sonos: {}: {}", action, response.StatusText());
}

Result<http::Response> Client::fetch(const Context& context, std::string_view path,
                                     http::ClientRequest request) const {
    if (host.empty()) return Error("sonos: the player's address is unknown");
    request.Url = Format("http://{}{}", net::JoinHostPort(host, port), path);
    request.MaxBodySize = maxAnswerSize;
    return web.Do(context, request);
}

}  // namespace tarnwel::sonos
