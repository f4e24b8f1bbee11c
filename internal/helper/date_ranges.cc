#include "internal/helper/date_ranges.h"

#include <utility>

#include "base/text.h"

namespace tarnwel::helper {

namespace {

enum Attribute : uint32_t { From = 2, Until = 3 };

}  // namespace

bool isDay(int64_t day) {
    constexpr int lengths[] = {31, 29, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
    const auto month = day / 100;
    return month >= 1 && month <= 12 && day % 100 >= 1 && day % 100 <= lengths[month - 1];
}

bool contains(const Dates& range, int64_t day) {
    if (!isDay(range.From) || !isDay(range.Until)) return false;
    const bool fromOn = day >= range.From;
    const bool upTo = day <= range.Until;
    return range.From <= range.Until ? fromOn && upTo : fromOn || upTo;
}

dateRanges::dateRanges(core& shared)
    : kind(shared, {.Name = "Dates",
                    .Plural = "Date ranges",
                    .Count = &Counts::Dates,
                    .Endpoint = 301,
                    .Step = 1,
                    .Parts = {{"inRange", 0, "contact", "closed"}}}) {
    offer(settingsTable({
        {.Role = "from",
         .Attribute = From,
         .Type = "day",
         .Get = [this](int n) { return read(n).From; },
         .Set = [this](int n, int64_t day) { return setEnd(n, &Dates::From, day); }},
        {.Role = "until",
         .Attribute = Until,
         .Type = "day",
         .Get = [this](int n) { return read(n).Until; },
         .Set = [this](int n, int64_t day) { return setEnd(n, &Dates::Until, day); }},
    }));
    for (int n = 1; n <= Count(); n++) {
        contacts.push_back(std::make_shared<cluster::BooleanState>(false));
    }
}

Result<void> dateRanges::Add(const AddEndpoint& add, const Moment& start) {
    for (int n = 1; n <= Count(); n++) {
        TRY(addFirst(add, n, contactSensor, {of(contacts, n)}));
    }
    change now(shared);
    Tick(start, now);
    return {};
}

Dates dateRanges::read(int n) {
    const MutexLock lock(shared.mutex);
    return recordOf(shared.state.Dates, n);
}

Result<void> dateRanges::Set(int n, const Dates& days) {
    if (!has(n)) return Error(Format("no date range {}", n));
    if (!isDay(days.From) || !isDay(days.Until)) {
        return Error(Format("{} to {} aren't days as MMDD", days.From, days.Until));
    }
    change now(shared);
    shared.state.Dates[n] = days;
    now.Save();
    judge(n, dayOf(shared.clock.Now()), now);
    announce(now, n, {From, Until});
    return {};
}

// For controllers, who write one end at a time. 0 clears it.
Result<void> dateRanges::setEnd(int n, int64_t Dates::*end, int64_t day) {
    if (day != 0 && !isDay(day)) return im::Status::ConstraintError;
    change now(shared);
    shared.state.Dates[n].*end = day;
    now.Save();
    judge(n, dayOf(shared.clock.Now()), now);
    announce(now, n, {end == &Dates::From ? From : Until});
    return {};
}

int64_t dateRanges::dayOf(const Moment& now) const {
    const auto today = shared.config.Location.At(now.Wall);
    return today.Month * 100 + today.Day;
}

void dateRanges::judge(int n, int64_t today, change& after) {
    const bool is = contains(recordOf(shared.state.Dates, n), today);
    const auto [known, isFirst] = inRange.try_emplace(n, is);
    if (std::exchange(known->second, is) == is && !isFirst) return;
    after.Show([this, n]() REQUIRES(shared.mutex) { return inRange[n]; },
               [contact = of(contacts, n)](bool closed) { contact->Set(closed); });
}

void dateRanges::Tick(const Moment& now, change& after) {
    const auto today = dayOf(now);
    for (int n = 1; n <= Count(); n++) judge(n, today, after);
}

// Any second may bring another day: somebody may set the clock.
bool dateRanges::NeedsTicks() const {
    for (const auto& [n, range] : shared.state.Dates) {
        if (has(n) && isDay(range.From) && isDay(range.Until)) return true;
    }
    return false;
}

void dateRanges::Show(Snapshot& to, const Moment&) { to.InRange = inRange; }

}  // namespace tarnwel::helper
