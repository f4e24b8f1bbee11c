/*
 * Receives one account's push messages and hands their rings and motions to a callback. While
 * Run's thread receives, one worker subscribes the devices and another renews the session every 12
 * hours. Once there are credentials with a token, a third worker registers that token with Ring,
 * and again whenever a new session sets the shared signal. A message passes through ParsePush and
 * then the filter before the callback sees it.
 */
#include "internal/drivers/ring/push.h"

#include <utility>

#include "base/text.h"
#include "base/utf8.h"
#include "base/worker.h"
#include "internal/drivers/ring/cloud/api.h"
#include "platform/push/receiver.h"

namespace tarnwel::ring {
namespace {

using namespace std::chrono_literals;
using json::Value;

constexpr auto quietAfterConnection = 2s;
constexpr auto repeatsWithin = 130s;  // twice the time that a motion is shown
constexpr size_t maxSeen = 1000;
constexpr Backoff::Rule registerPauses{.First = 10s, .Max = 10min};
constexpr Backoff::Rule subscribePauses{.First = 30s, .Max = 1h};
constexpr auto registerTimeout = 30s;
constexpr auto upkeepTimeout = 60s;
constexpr auto sessionPeriod = 12h;

// Parses a member of a message: it is usually a text that contains JSON.
Value unwrapped(const Value& member) {
    // Text that doesn't parse is returned as it is, and a member that is already an object passes
    // through unchanged.
    return member.Is() == json::Kind::Text ? json::Parse(member.Text()).value_or(member) : member;
}

std::string textOrDigits(const Value& value) {
    return value.Is() == json::Kind::Number ? value.Digits() : value.Text();
}

// A message of any other category yields none, and ParsePush then drops it. A call from an
// intercom counts as a ding.
std::optional<PushEvent::Kind> kindOf(std::string_view category) {
    if (category == "com.ring.pn.live-event.motion") return PushEvent::Kind::Motion;
    if (category == "com.ring.pn.live-event.ding" ||
        category == "com.ring.pn.live-event.intercom") {
        return PushEvent::Kind::Ding;
    }
    return std::nullopt;
}

push::Options receiverOptions(std::optional<push::Credentials> saved) {
    return {.App = {setting::PushKey.Get(), setting::PushProject.Get(), setting::PushApp.Get()},
            .Hosts = {.CheckIn = setting::PushCheckIn.Get(),
                      .Installations = setting::PushInstallations.Get(),
                      .Registrations = setting::PushRegistrations.Get(),
                      .Send = setting::PushSend.Get(),
                      .Link = setting::PushLink.Get()},
            .Saved = std::move(saved)};
}

}  // namespace

std::optional<PushEvent> ParsePush(std::string_view text) {
    const auto outer = json::Parse(text).value_or(Value());
    // The message may be the whole text or sit one level down in "data", which is recognized by
    // the android_config inside it. The result refers into outer, which must therefore outlive it.
    const auto& message = outer["data"].Find("android_config") != nullptr ? outer["data"] : outer;
    const auto kind = kindOf(unwrapped(message["android_config"])["category"].Text());
    const auto data = unwrapped(message["data"]);
    const auto& event = data["event"];
    const auto& ding = event["ding"];

    const auto camera = ParseNumber(textOrDigits(data["device"]["id"]));
    if (!kind || ding.Is() != json::Kind::Object || !camera) return std::nullopt;
    auto id = textOrDigits(ding["id"]);
    // Without either value the ID stays empty, and the filter can't recognize a repeat of the
    // event.
    if (id.empty()) id = textOrDigits(event["eventito"]["timestamp"]);
    return PushEvent{.Camera = *camera,
                     .What = *kind,
                     .ID = std::move(id),
                     .Snapshot = unwrapped(message["img"])["snapshot_uuid"].Text()};
}

bool PushFilter::Passes(const PushEvent& event, MonoTime now) {
    // An event 1.5 seconds after the connection is dropped, one after 2 seconds is not. Dropped
    // events aren't remembered.
    if (now - connected < quietAfterConnection) return false;
    std::erase_if(seen, [&](const auto& entry) { return now - entry.second > repeatsWithin; });
    // Limits the memory used. The price is that a repeat of a forgotten event can pass once more.
    if (seen.size() == maxSeen) seen.clear();
    // The second member is true only for a new key, and a repeat also renews the time. An event at
    // 0 s that repeats at 100 s and 200 s is dropped both times, as the last repeat is measured
    // from 100 s.
    return event.ID.empty() ||
           seen.insert_or_assign({event.What, event.Camera, event.ID}, now).second;
}

Push::Push(driver::World world, const Account& account, Client& client, std::set<int64_t> devices,
           std::function<void(const PushEvent&)> on)
    : world(std::move(world)),
      email(account.Email),
      client(client),
      devices(std::move(devices)),
      on(std::move(on)),
      credentials(account.FCM) {
    // The callback holds the signal itself and not this object, so it needs nothing else of Push
    // when it runs.
    client.OnSession([forgotten = forgotten] { forgotten->Set(); });
}

// The client outlives this object, so its callback is taken away here.
Push::~Push() { client.OnSession({}); }

void Push::Run(const Context& context) {
    // Saved credentials are enough to start, even if no key is set.
    if (credentials || !setting::PushKey.Get().empty()) {
        const Worker subscriber(context, "ring subscriptions",
                                [this](const Context& own) { subscribe(own); });
        const Worker upkeep(context, "ring session",
                            [this](const Context& own) { renewSessions(own); });
        // Only a missing key leads on to the message below; any other end returns without it.
        if (!Is(receive(context), push::ErrNoKey)) return;
    }
    log(Format("rings and motion by push are off; set {} to turn them on",
               setting::PushKey.Variable));
}

Error Push::receive(const Context& context) {
    const auto now = [&] { return context.Time().Now().Mono; };
    auto failures = failuresOf(context, "");
    bool announced = false;
    std::optional<Worker> registrar;
    const auto registerToken = [&] {
        // The old worker goes first, so that it doesn't keep registering a token that has been
        // replaced.
        registrar.reset();
        if (!credentials || credentials->Token.empty()) return;
        // The worker gets its own copy of the token, because save may replace the credentials
        // while it runs.
        registrar.emplace(
            context, "ring push token",
            [this, token = credentials->Token](const Context& own) { keepRegistered(own, token); });
    };
    // Saved credentials are registered at once, without waiting for the Registered handler.
    registerToken();
    const push::Handlers handlers{
        .Registered =
            [&](const push::Credentials& fresh) {
                // Must come before registerToken, which reads the credentials that save sets.
                save(fresh);
                registerToken();
            },
        .Refused = [&] { log("FCM refused the saved credentials; registering again"); },
        .Connected =
            [&] {
                // Each new connection starts the quiet time again, whereas the log line below is
                // written only for the first.
                filter.Connected(now());
                failures.Well();
                if (!std::exchange(announced, true)) log("connected");
            },
        .Message =
            [&](ByteView data) {
                const auto event = ParsePush(AsText(data));
                if (event && filter.Passes(*event, now())) on(*event);
            },
        .Failed = [&](const Error& why) { failures.Failed(why); },
    };
    // Requests are rare, so no connection is kept open.
    return push::Receive(context, *world.NewClient({.KeepIdle = 0s}), client.Outage,
                         receiverOptions(credentials), handlers);
}

void Push::save(const push::Credentials& fresh) {
    // Set before the account is stored, so the new credentials are in use even if storing them
    // fails.
    credentials = fresh;
    const auto saved = UpdateAccount(world, email, [&](Account& account) -> Result<void> {
        account.FCM = fresh;
        return {};
    });
    if (!saved) log(Format("saving the registration: {}", saved.error()));
}

// Registering the token may itself create a new session. So even a success is followed by a pause.
void Push::keepRegistered(const Context& context, const std::string& token) {
    Backoff pauses(registerPauses);
    auto failures = failuresOf(context, ": registering the token");
    while (!context.Ended()) {
        const auto began = context.Time().Now().Mono;
        const auto done = RegisterPush(Scope(context, registerTimeout), client, token);
        // Checked before the result, so a request cut short by the end of the context isn't
        // reported as a failure.
        if (context.Ended()) return;
        if (done) {
            pauses.Reset();
            failures.Well();
            // The pause comes before the wait. If registering sets the signal itself, the next
            // request still comes at least 10 seconds later.
            if (!Sleep(context, registerPauses.First) || !forgotten->Wait(context)) return;
        } else {
            failures.Failed(done.error());
            (void)client.Outage.Pause(context, pauses, began);
        }
    }
}

// Retries until all devices are subscribed, because a camera without a subscription reports no
// rings.
void Push::subscribe(const Context& context) {
    Backoff pauses(subscribePauses);
    auto failures = failuresOf(context, ": subscribing");
    MonoTime began;
    do {
        began = context.Time().Now().Mono;
        const auto done = subscribeOnce(context);
        if (done || context.Ended()) return;
        failures.Failed(done.error());
    } while (client.Outage.Pause(context, pauses, began));
}

// Fails with the last device's error if any subscription fails.
Result<void> Push::subscribeOnce(const Context& context) {
    // One limit of 60 seconds covers the listing and all subscriptions together.
    const Scope limited(context, upkeepTimeout);
    TRY(const auto listed, RingDevices(limited, client));
    Result<void> all;
    const auto ask = [&](const Camera& device, bool motions) {
        if (!devices.contains(device.ID)) return;
        // The two flags say what is still missing. A camera subscribed to rings but not to motions
        // gives false and true.
        const auto done = Subscribe(limited, client, device.ID, !device.Subscribed, motions);
        if (!done) all = Wrap(OneLine(device.Description), done.error());
    };
    for (const auto& camera : listed.Cameras()) ask(camera, !camera.SubscribedMotions);
    for (const auto& intercom : listed.Intercoms()) ask(intercom, false);
    return all;
}

void Push::renewSessions(const Context& context) {
    // Sleeps first, so the first renewal comes 12 hours after the start. A failed one is logged
    // and waits for the next period.
    while (Sleep(context, sessionPeriod)) {
        const auto done = client.Session(Scope(context, upkeepTimeout));
        if (!done && !context.Ended()) log(Format("session: {}", done.error()));
    }
}

}  // namespace tarnwel::ring
