/*
 * Gives each range of days a contact that is closed while today is in the range. Days are numbers
 * of the form MMDD, so comparing two numbers compares two dates of a year. New days come from Set
 * or, one end at a time, from setEnd; both store them under a change, call renew and announce the
 * attributes. Ticks and renew end in judge, which alone decides InRange and moves the contact,
 * while Show just reports the stored answer.
 */
#include "internal/helper/date_ranges.h"

#include "base/clock.h"
#include "base/text.h"

namespace tarnwel::helper {

namespace {

enum Attribute : uint32_t { From = 2, Until = 3 };

// The month is checked first because it is the index into lengths. 431 fails since April has 30
// days, 1332 since there is no month 13, and 0 since its month is 0.
bool isDay(int64_t day) {  // 29 February is one
    constexpr int lengths[] = {31, 29, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
    const auto month = day / 100;
    return month >= 1 && month <= 12 && day % 100 >= 1 && day % 100 <= lengths[month - 1];
}

bool isSet(const Dates& range) { return isDay(range.From) && isDay(range.Until); }

}  // namespace

bool contains(const Dates& range, int64_t day) {
    if (!isSet(range)) return false;
    const bool fromOn = day >= range.From;
    const bool upTo = day <= range.Until;
    // From 1220 to 105, day 1224 passes the first test and 103 the second, while 106 passes
    // neither.
    return range.From <= range.Until ? fromOn && upTo : fromOn || upTo;
}

dateRanges::dateRanges(core& shared)
    : kind(shared, {.Name = "Dates",
                    .Plural = "Date ranges",
                    .Count = &Counts::Dates,
                    .Endpoint = 301,
                    .Step = 1,
                    .Parts = {{"inRange", 0, "contact", "closed"}}}),
      lastAnswers(static_cast<size_t>(Count()), lastAnswer(std::chrono::hours(24))) {
    offer({
        setting(
            "from", From, {.Type = "day"}, [this](int n) { return copyOf(&State::Dates, n).From; },
            [this](int n, int64_t day) { return setEnd(n, &Dates::From, day); }),
        setting(
            "until", Until, {.Type = "day"},
            [this](int n) { return copyOf(&State::Dates, n).Until; },
            [this](int n, int64_t day) { return setEnd(n, &Dates::Until, day); }),
    });
    // A contact starts with the saved InRange, so it shows the kept answer even when judge puts
    // off its decision.
    for (int n = 1; n <= Count(); n++) {
        contacts.push_back(
            std::make_shared<cluster::BooleanState>(copyOf(&State::Dates, n).InRange));
    }
}

Result<void> dateRanges::Add(const AddEndpoint& add, const Moment& start) {
    for (int n = 1; n <= Count(); n++) TRY(addFirst(add, n, contactSensor, {of(contacts, n)}));
    change edit(shared);
    Tick(start, edit);
    return {};
}

Result<void> dateRanges::Set(int n, const Dates& days) {
    if (!has(n)) return Errorf("no date range {}", n);
    // Unlike setEnd, this needs two real days: a 0 is refused here.
    if (!isDay(days.From) || !isDay(days.Until)) {
        return Errorf("{} to {} aren't days as MMDD", days.From, days.Until);
    }
    change edit(shared);
    auto& range = shared.state.Dates[n];
    range.From = days.From;
    range.Until = days.Until;
    renew(n, edit);
    announce(edit, n, {From, Until});
    return {};
}

// For controllers, which write one end at a time. 0 clears it.
Result<void> dateRanges::setEnd(int n, int64_t Dates::*end, int64_t day) {
    if (day != 0 && !isDay(day)) return im::Status::ConstraintError;
    change edit(shared);
    shared.state.Dates[n].*end = day;
    renew(n, edit);
    announce(edit, n, {end == &Dates::From ? From : Until});
    return {};
}

// Judges a range by its new days.
void dateRanges::renew(int n, change& after) {
    // Without Since the range can't count as behind, so judge doesn't hold new days back for a
    // clock that is late.
    shared.state.Dates[n].Since.reset();
    // Saves the new days even if judge returns early, as it does while the date is unknown.
    after.Save();
    judge(n, shared.clock.Now(), after);
}

void dateRanges::judge(int n, const Moment& now, change& after) {
    const auto range = recordOf(shared.state.Dates, n);
    // A range that isn't set goes on, since it is open on whatever day it is.
    if (isSet(range) && now.Wall < EarliestPresent) return;
    // An empty Since compares as less than any time, so a range that was not judged yet isn't
    // behind.
    const bool isBehind = range.Since > now.Wall;
    auto& last = of(lastAnswers, n);
    last.Update(!isBehind, now.Mono);
    if (last.Stands()) return;
    const auto today = shared.config.Location.At(now.Wall);
    const bool is = contains(range, today.Month * 100 + today.Day);
    // A Since in the future is replaced even if the answer stays the same. Otherwise the next
    // start would wait for the clock again.
    if (is == range.InRange && range.Since.has_value() == isSet(range) && !isBehind) return;
    auto& next = shared.state.Dates[n];
    next.InRange = is;
    next.Since = isSet(range) ? std::optional(now.Wall) : std::nullopt;
    after.Save();
    after.Show([this, n]() REQUIRES(shared.mutex) { return shared.state.Dates[n].InRange; },
               [contact = of(contacts, n)](bool closed) { contact->Set(closed); });
}

void dateRanges::Tick(const Moment& now, change& after) {
    for (int n = 1; n <= Count(); n++) judge(n, now, after);
}

// The day may change at any second, since somebody may set the clock.
bool dateRanges::NeedsTicks() const {
    for (const auto& [n, range] : shared.state.Dates) {
        // The state can have records of ranges beyond the count, and these need no ticks.
        if (has(n) && isSet(range)) return true;
    }
    return false;
}

void dateRanges::Show(Snapshot& to, const Moment&) {
    for (int n = 1; n <= Count(); n++) {
        to.InRange[n] = recordOf(shared.state.Dates, n).InRange;
    }
}

}  // namespace tarnwel::helper
