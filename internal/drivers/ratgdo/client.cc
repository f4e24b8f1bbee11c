#include "internal/drivers/ratgdo/client.h"

#include <algorithm>

#include "base/text.h"
#include "base/utf8.h"
#include "internal/driver/kit/host.h"
#include "internal/driver/kit/identity.h"
#include "platform/crypto/random.h"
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

const http::Response& headOf(const http::Response& answer) { return answer; }
const http::Response& headOf(const http::StreamedResponse& answer) { return answer.Head; }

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

Client::Client(const driver::World& world, std::string host, ratgdo::Login login,
               std::function<Result<void>()> mayCommand)
    : host(std::move(host)),
      login(std::move(login)),
      web(world.NewClient(webOptions())),
      commands(world.NewClient(webOptions(std::move(mayCommand)))) {}

http::ClientRequest Client::request(std::string method, const std::string& path) const {
    http::ClientRequest made{.Method = std::move(method),
                             .Url = "http://" + driver::URLHost(host) + path,
                             .MaxBodySize = maxAnswerSize};
    const MutexLock lock(mutex);
    if (!challenge.empty()) {
        const auto nonce = Hex(crypto::SystemRandom().Octets(8));
        made.Headers.Set("Authorization",
                         Authorization(login, challenge, made.Method, path, nonce));
    }
    return made;
}

template <class Send>
auto Client::ask(const std::string& method, const std::string& path, const Send& send) const {
    auto answer = send(request(method, path));
    if (!answer || headOf(*answer).Status != 401 || login.Password.empty()) return answer;
    {
        const auto asked = headOf(*answer).Headers.Get("WWW-Authenticate");
        const MutexLock lock(mutex);
        challenge = asked.empty() ? "Basic" : asked;
    }
    return send(request(method, path));
}

Result<void> Client::Command(const Context& context, const Entity& entity,
                             std::string_view action) const {
    TRY(const auto answer,
        ask("POST", Format("{}/{}", entity.Path(), action),
            [&](const http::ClientRequest& command) { return commands->Do(context, command); }));
    if (answer.Status / 100 == 2) return {};
    return Errorf("ratgdo: {} {}: {}", OneLine(entity.ID), action, OneLine(answer.StatusText()));
}

Error Client::Events(const Context& context, const Handlers& handlers) const {
    const auto answer = ask("GET", "/events", [&](http::ClientRequest stream) {
        stream.Headers.Set("Accept", "text/event-stream");
        return web->Open(context, stream);
    });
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
