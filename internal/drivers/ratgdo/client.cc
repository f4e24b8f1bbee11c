#include "internal/drivers/ratgdo/client.h"

#include <algorithm>

#include "base/base64.h"
#include "base/text.h"
#include "base/utf8.h"
#include "internal/driver/kit/host.h"
#include "internal/driver/kit/identity.h"
#include "platform/net/neighbors.h"

namespace tarnwel::ratgdo {
namespace {

using namespace std::chrono_literals;

constexpr auto requestTimeout = 8s;
constexpr size_t maxAnswerSize = 4096;
constexpr auto probeTimeout = 8s;
constexpr auto untilFirstEvent = 3s;
constexpr auto afterLastEvent = 1500ms;

// A board has few sockets, and a command on a kept connection that had died would be sent twice.
http::ClientOptions webOptions(std::function<Result<void>()> maySend = {}) {
    return {.Limit = requestTimeout, .KeepIdle = 0s, .MaySend = std::move(maySend)};
}

void learn(BoardInfo& info, const EntityState& report) {
    const auto what = report.Kind();
    if (what == kind::Light || what == kind::Lock || what == kind::Motion) {
        if (std::ranges::count(info.Features, what) == 0) info.Features.emplace_back(what);
        return;
    }
    const auto entity = ParseEntity(report.ID);
    if (entity.Domain != "text_sensor") return;
    const auto object = LowerCase(entity.Object);
    if (object.find("mac") != object.npos) {
        info.MAC = report.State;
    } else if (object.find("firmware") != object.npos) {
        info.Firmware = OneLine(report.State);
    }
}

}  // namespace

Client::Client(const driver::World& world, std::string host, std::string password,
               std::function<Result<void>()> mayCommand)
    : host(std::move(host)),
      password(std::move(password)),
      web(world.NewClient(webOptions())),
      commands(world.NewClient(webOptions(std::move(mayCommand)))) {}

http::ClientRequest Client::request(std::string method, const std::string& path) const {
    http::ClientRequest made{.Method = std::move(method),
                             .Url = "http://" + driver::URLHost(host) + path,
                             .MaxBodySize = maxAnswerSize};
    if (!password.empty()) {
        made.Headers.Set("Authorization", "Basic " + EncodeBase64(AsBytes(":" + password)));
    }
    return made;
}

Result<void> Client::Command(const Context& context, const Entity& entity,
                             std::string_view action) const {
    TRY(const auto answer,
        commands->Do(context, request("POST", Format("{}/{}", entity.Path(), action))));
    if (answer.Status / 100 == 2) return {};
    return Errorf("ratgdo: {} {}: {}", OneLine(entity.ID), action, OneLine(answer.StatusText()));
}

Error Client::Events(const Context& context, const Handlers& handlers) const {
    auto asked = request("GET", "/events");
    asked.Headers.Set("Accept", "text/event-stream");
    const auto answer = web->Open(context, asked);
    if (!answer) return answer.error();
    if (answer->Head.Status == 401) return ErrPassword;
    if (answer->Head.Status / 100 != 2) {
        return Error("ratgdo: /events: " + OneLine(answer->Head.StatusText()));
    }
    return ReadEvents(context, *answer->Body, handlers);
}

// The connection has refreshed the network's hardware address for this host. Behind some repeaters
// it isn't the board's own, so the board's report counts more; older firmware has none.
Result<void> Client::Confirm(const Context& context, const std::string& mac) const {
    const Scope limited(context, probeTimeout);
    Scope listening(limited, untilFirstEvent);
    BoardInfo info;
    std::string found;
    bool heard = false;
    const auto why = Events(listening, {.OnState = [&](const EntityState& report) {
                                heard = true;
                                if (found == mac) return;
                                learn(info, report);
                                const bool told = !info.MAC.empty();
                                found = told ? net::MAC(info.MAC) : driver::NeighborMAC(host);
                                listening.SetLimit(told || found == mac ? 0ms : afterLastEvent);
                            }});
    if (!heard) return why;
    return driver::CheckIdentity(mac, found);
}

Result<BoardInfo> Client::Probe(const Context& context) const {
    const Scope limited(context, probeTimeout);
    Scope listening(limited, untilFirstEvent);
    const auto heard = [&] { listening.SetLimit(afterLastEvent); };

    BoardInfo info;
    bool door = false;
    const auto why =
        Events(listening, {.OnHello = heard, .OnState = [&](const EntityState& report) {
                               heard();
                               door = door || report.Kind() == kind::Door;
                               learn(info, report);
                           }});
    if (!door) return why;
    return info;
}

}  // namespace tarnwel::ratgdo
