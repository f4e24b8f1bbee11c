#include "internal/drivers/harmony/client.h"

#include "base/text.h"
#include "internal/driver/kit/setting.h"
#include "platform/http/client.h"
#include "platform/net/host_port.h"
#include "platform/websocket/client.h"

namespace tarnwel::harmony {
namespace {

using namespace std::chrono_literals;

constexpr std::string_view port = "8088";
constexpr auto connectTimeout = 10s;
constexpr auto callTimeout = 30s;
constexpr auto pingPeriod = 50s;
constexpr size_t maxProvisionSize = 1 << 20;

// A hub answers only its maker's web application.
constexpr driver::Setting origin{"TARNWEL_HARMONY_ORIGIN", "http://sl.dhg.myharmony.com"};

}  // namespace

Session::Session(std::unique_ptr<ws::Conn> conn, Hub hub, Clock& clock, OnActivity onActivity)
    : conn(std::move(conn)),
      hub(std::move(hub)),
      onActivity(std::move(onActivity)),
      reader("harmony read", [this, &clock] {
          auto why = read(Context::Root(clock));
          const MutexLock lock(mutex);
          failure = std::move(why);
          changed.NotifyAll();
      }) {}

Result<std::vector<Activity>> Session::Activities(const Context& context) {
    TRY(const auto data, call(context, GetConfig()));
    return ParseConfig(data);
}

Result<std::string> Session::Current(const Context& context) {
    TRY(const auto data, call(context, GetCurrentActivity()));
    return ParseCurrentActivity(data);
}

Result<void> Session::Start(const Context& context, const std::string& activity) {
    TRY(call(context, RunActivity(activity)));
    return {};
}

Error Session::KeepUp(const Context& context) {
    while (true) {
        const Scope pause(context, pingPeriod);
        MutexLock lock(mutex);
        if (changed.Wait(pause, mutex, [&]() REQUIRES(mutex) { return failure.has_value(); })) {
            return *failure;
        }
        lock.Unlock();
        TRY(conn->Ping(Scope(context, callTimeout)));
    }
}

void Session::Close() {
    if (!reader.Joinable()) return;
    conn->Close();
    reader.Join();
}

Result<json::Value> Session::call(const Context& context, const Request& request) {
    const Scope limited(context, callTimeout);
    MutexLock lock(mutex);
    if (failure) return ws::ErrClosed;
    const auto id = std::to_string(++lastID);
    // Before the request, since the answer may be quick.
    const auto place = pending.try_emplace(id).first;
    lock.Unlock();

    const auto written = conn->WriteText(limited, request.Encode(hub, id));

    lock.Lock();
    if (written) {
        changed.Wait(limited, mutex, [&]() REQUIRES(mutex) { return place->second || failure; });
    }
    auto answer = std::move(pending.extract(place).mapped());
    TRY(written);
    if (answer) return *std::move(answer);
    return failure ? Error(ws::ErrClosed) : limited.Cause();
}

Error Session::read(const Context& context) {
    while (true) {
        TRY(const auto received, conn->Read(context));
        auto message = ParseMessage(received.Payload);
        if (auto* answer = std::get_if<Answer>(&message)) deliver(std::move(*answer));
        const auto* change = std::get_if<ActivityChanged>(&message);
        if (change != nullptr && onActivity) onActivity(change->ID);
    }
}

// A hub may answer a request several times. Only the first answer counts.
void Session::deliver(Answer answer) {
    const MutexLock lock(mutex);
    const auto place = pending.find(answer.ID);
    if (place == pending.end() || place->second) return;
    place->second = std::move(answer.Data);
    changed.NotifyAll();
}

Network::Network()
    : Dial([](const Context& context, const std::string& url, const http::HeaderList& headers) {
          return ws::Dial(context, url, headers);
      }) {}

Client::Client(driver::World world, const std::string& host)
    : world(std::move(world)), authority(net::JoinHostPort(host, port)) {}

Result<Hub> Client::Provision(const Context& context) const {
    const http::ClientRequest request{
        .Method = "POST",
        .Url = Format("http://{}/", authority),
        .Headers = {{"Origin", origin.Get()},
                    {"Content-Type", "application/json"},
                    {"Accept", "utf-8"}},
        .Body = std::string(ProvisionRequest),
        .MaxBodySize = maxProvisionSize,
    };
    TRY(const auto response, world.NewClient({.Limit = connectTimeout})->Do(context, request));
    if (response.Status != 200) return Error("harmony: provisioning: " + response.StatusText());
    return ParseProvision(response.Body);
}

Result<std::unique_ptr<Session>> Client::Connect(const Context& context, const Hub& hub,
                                                 OnActivity onActivity) const {
    const auto url = Format("ws://{}/?domain={}&hubId={}", authority, http::EscapeQuery(hub.Domain),
                            http::EscapeQuery(hub.RemoteID));
    const Scope limited(context, connectTimeout);
    TRY(auto conn, world.Shared.Of<Network>()->Dial(limited, url, {{"Origin", origin.Get()}}));
    return std::make_unique<Session>(std::move(conn), hub, context.Time(), std::move(onActivity));
}

}  // namespace tarnwel::harmony
