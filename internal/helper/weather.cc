/*
 * Fetches forecasts in a loop and derives a temperature and two contacts from the last one. Run
 * sleeps on a signal with a timeout, fetch asks without the mutex and then stores the answer, and
 * Report updates the saved outlook and hands the endpoints' new values to the change. Changed
 * settings pass through apply, which drops what was known about another place, reports that and
 * wakes Run.
 */
#include "internal/helper/weather.h"

#include <cmath>
#include <limits>
#include <utility>

#include "base/backoff.h"
#include "base/text.h"
#include "internal/meteo/site.h"

namespace tarnwel::helper {
namespace {

using namespace std::chrono_literals;

enum Attribute : uint32_t { Latitude = 0x15, Longitude, RainHours, Frost, Updated };

constexpr int64_t usualRainHours = 3;
constexpr Duration usualPause = 30min;

}  // namespace

// The contacts start from the saved outlook, so a restart doesn't close them before the first
// forecast. True means closed, hence the negations.
weather::weather(core& shared)
    : recordKind(shared, {.Name = "Weather",
                          .Plural = "Weather",
                          .Count = &Counts::Weather,
                          .Endpoint = 900,
                          .Step = 3,
                          .Parts = {{"temperature", 0, "temperature"},
                                    {"rainSoon", 1, "contact", "open"},
                                    {"frostTonight", 2, "contact", "open"}},
                          .AnyInteger = true}),
      temperature(std::make_shared<cluster::TemperatureMeasurement>()),
      dry(std::make_shared<cluster::BooleanState>(!outlook().RainSoon)),
      frostless(std::make_shared<cluster::BooleanState>(!outlook().Frost)) {
    // The wall time is only for display; whether there is one to show depends on the monotonic
    // clock in fresh.
    const auto updated = [this](int) {
        const MutexLock lock(this->shared.mutex);
        const auto* from = fresh(this->shared.clock.Now());
        return from == nullptr ? 0 : UnixSeconds(from->At.Wall);
    };
    offer({
        place("latitude", Latitude, &Weather::Latitude, 90),
        place("longitude", Longitude, &Weather::Longitude, 180),
        member("rainHours", RainHours, &Weather::RainHours,
               {.Type = "uint", .Min = 1, .Max = 24, .Unit = "h"}),
        member("frost", Frost, &Weather::Frost,
               {.Type = "int", .Min = -1000, .Max = 1000, .Unit = "°C", .Scale = 100}),
        setting("updated", Updated,
                {.Type = "uint", .Max = std::numeric_limits<uint32_t>::max(), .Unit = "unix"},
                updated),
    });
}

// One of the settings for the home's location, up to `max` degrees.
setting weather::place(const char* role, uint32_t attribute, int64_t Weather::*which, int64_t max) {
    // Settings are integers in steps of 0.0001°: 48.1351° is 481351, and a latitude ends at
    // ±900000.
    constexpr int64_t scale = 10000;
    auto setting = member(role, attribute, which,
                          {.Type = "int",
                           .Min = -max * scale,
                           .Max = max * scale,
                           .Unit = "°",
                           .Scale = scale,
                           .Manage = true});
    // Writing either coordinate marks the place as chosen, even if the value is 0, which is a
    // valid latitude and so can't mean "not set".
    setting.Set = [this, which](int n, int64_t value) {
        return modify(n, [&](Weather& settings) {
            settings.*which = value;
            settings.Set = true;
        });
    };
    return setting;
}

Result<void> weather::Add(const AddEndpoint& add, const Moment&) {
    if (Count() == 0) return {};
    TRY(addFirst(add, 1, temperatureSensor, {temperature}));
    TRY(addPart(add, 1, 1, contactSensor, {dry}));
    return addPart(add, 1, 2, contactSensor, {frostless});
}

void weather::Show(Snapshot& to, const Moment&) {
    if (!to.State.Weather) return;
    to.State.Weather->Latitude = 0;
    to.State.Weather->Longitude = 0;
}

Weather weather::current(int) const {
    auto settings = shared.state.Weather.value_or(Weather());
    // 0 is below the setting's minimum of 1, so it can only mean that no hours were chosen.
    if (settings.RainHours == 0) settings.RainHours = usualRainHours;
    return settings;
}

Result<void> weather::apply(int accessory, const Weather& next, change& after) {
    const auto before = current(accessory);
    // `Set` counts too: writing latitude 0 to fresh settings changes no coordinate, yet it chooses
    // a place.
    const bool moved = next.Latitude != before.Latitude || next.Longitude != before.Longitude ||
                       next.Set != before.Set;
    if (moved) {
        last.reset();
        shared.state.Outlook.reset();
    }
    shared.state.Weather = next;
    after.Save();
    Report(shared.clock.Now(), after);
    announce(after, accessory, {Latitude, Longitude, RainHours, Frost, Updated});
    // Without this a new limit for frost would wait up to half an hour, since the stored outlook
    // was computed with the old one.
    changed.Set();
    return {};
}

void weather::Run(const Context& context, http::Client& client) {
    if (Count() == 0) return;
    Backoff retry({.First = 1min, .Max = usualPause});
    std::string failure;
    // The first pause is zero, so the first fetch comes at once. Failures then wait 1, 2, 4, 8, 16
    // and at last 30 minutes, unless the signal ends a pause early.
    for (Duration pause{}; changed.WaitFor(context, pause);) {
        const auto fetched = fetch(context, client);
        // Comes before the error is looked at, so a request cut short by the end isn't logged as a
        // failure.
        if (context.Ended()) return;
        if (fetched) {
            failure.clear();
            retry.Reset();
            pause = usualPause;
            continue;
        }
        pause = retry.Next();
        // exchange returns the earlier text while `failure` already holds the new one. So an error
        // that repeats is logged once, and again only after a success or another error.
        if (std::exchange(failure, fetched.error().Text()) != failure) shared.Log(failure);
    }
}

Result<void> weather::fetch(const Context& context, http::Client& client) {
    const auto settings = copyOf(1);
    // No place is no failure: Run takes the usual pause, and a write of a coordinate wakes it.
    if (!settings.Set) return {};
    TRY(const auto got,
        fetchForecast(context, client, meteo::Site(), settings, shared.config.Location));
    // Dropping the answer still counts as success. The change has set the signal meanwhile, so Run
    // asks again without the pause.
    change edit(shared);
    if (current(1) != settings) return {};  // the settings have changed since the request
    last = got;
    Report(got.At, edit);
    return {};
}

const forecast* weather::fresh(const Moment& now) const {
    return last && now.Mono - last->At.Mono <= 2h ? &*last : nullptr;
}

std::optional<Reading> weather::Temperature(const Moment& now) const {
    const auto* from = fresh(now);
    if (from == nullptr) return std::nullopt;
    return Reading{from->Celsius, from->At.Mono};
}

Outlook weather::outlook() const { return shared.state.Outlook.value_or(Outlook()); }

void weather::Report(const Moment& now, change& after) {
    if (Count() == 0) return;
    const auto* from = fresh(now);
    lastOutlook.Update(from != nullptr, now.Mono);
    // While the saved outlook stands, a missing forecast doesn't overwrite it. Later, an expired
    // forecast gives the default outlook, which closes both contacts.
    if (!lastOutlook.Stands()) {
        const auto next = from != nullptr ? Outlook{from->RainSoon, from->Frost} : Outlook();
        // Report runs every ten seconds, so it saves only a real change.
        if (next != outlook()) {
            shared.state.Outlook = next;
            after.Save();
        }
    }
    after.Show(
        [this, now]() REQUIRES(shared.mutex) {
            // Looks the forecast up again instead of capturing `from`, which points into `last`
            // and may be gone by then.
            const auto* known = fresh(now);
            return known != nullptr ? std::optional(known->Celsius) : std::nullopt;
        },
        [this](std::optional<double> celsius) {
            // NaN makes the attribute read as null.
            temperature->SetCelsius(celsius.value_or(std::nan("")));
        });
    after.Show([this]() REQUIRES(shared.mutex) { return outlook(); },
               [this](const Outlook& shown) {
                   dry->Set(!shown.RainSoon);
                   frostless->Set(!shown.Frost);
               });
}

}  // namespace tarnwel::helper
