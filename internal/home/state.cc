/*
 * Keeps the home as last reported, with a history of numbers for its controls and the times at
 * which accessories came or went. Put replaces the home and carries over the history of what is
 * still in it; Apply edits that home in place and needs an earlier Put by the same sender. View
 * and Latest read the result. One mutex guards all of it: the public methods take it, while span,
 * forget, follow, addNumber and apply don't and expect it to be held.
 */
#include "internal/home/state.h"

#include <unordered_map>

namespace tarnwel::home {
namespace {

using index = std::unordered_map<std::string_view, Accessory*>;

// The index points into the home's own strings and accessories, so it is valid only until that
// home is replaced or its list changes.
index byID(Snapshot& home) {
    index accessories;
    for (auto& accessory : home.Accessories) accessories.emplace(accessory.ID, &accessory);
    return accessories;
}

// The time at which a change counts as made. The app's clock is trusted for the last hour.
WallTime timeOf(const Change& change, WallTime now) {
    const auto at = change.At.value_or(now);
    // With now at minute 100, minute 50 is kept, but minute 40, exactly an hour old, becomes now.
    // Comparing with now minus an hour avoids a difference that may not fit a duration when `at`
    // is centuries back.
    return at <= now && at > now - std::chrono::hours(1) ? at : now;
}

// Copies the table's entry for these ids, if there is one.
template <class Table>
auto take(Table& table, const std::string& accessory, const std::string& control) {
    const auto controls = table.find(accessory);
    if (controls != table.end()) {
        // The entry leaves the table here, so a second call with the same ids gets an empty one.
        // Put can afford that because it replaces the whole table afterwards.
        if (auto taken = controls->second.extract(control)) return std::move(taken.mapped());
    }
    return typename Table::mapped_type::mapped_type{};
}

}  // namespace

void State::SetWindow(Duration wanted) {
    const MutexLock lock(mutex);
    window = wanted;
}

Duration State::Window() const {
    const MutexLock lock(mutex);
    return span();
}

// A window of zero or less means the default of a day.
Duration State::span() const { return window > Duration{} ? window : std::chrono::hours(24); }

void State::forget() {
    snap.reset();
    shown.reset();
    sender.clear();
    from.clear();
    received = {};
    updated = {};
    tracks.clear();
    reach.clear();
}

void State::Forget(std::string_view wanted) {
    const MutexLock lock(mutex);
    if (wanted.empty() || wanted == sender) forget();
}

void State::Put(Snapshot home, const std::string& newSender, const std::string& senderName,
                const Moment& at) {
    const WallTime now = at.Wall;
    const MutexLock lock(mutex);
    if (newSender != sender) forget();
    const auto before = snap ? byID(*snap) : index();
    ByControl<Track> newTracks;
    ByAccessory<WallTime> newReach;
    for (const auto& accessory : home.Accessories) {
        const auto known = before.find(accessory.ID);
        const auto* old = known == before.end() ? nullptr : known->second;
        if (const auto since = reach.find(accessory.ID); since != reach.end()) {
            newReach.insert(*since);
        }
        // Comes after the old time was carried over, so a new change overwrites it. An accessory
        // seen for the first time gets no time, and going from not told to true counts as a
        // change.
        if (old != nullptr && old->Reachable != accessory.Reachable) newReach[accessory.ID] = now;
        for (const auto& control : accessory.Controls) {
            auto track = follow(take(tracks, accessory.ID, control.ID), control,
                                old == nullptr ? nullptr : old->Find(control.ID), now);
            if (track.Changed || !track.History.Points().empty()) {
                newTracks[accessory.ID][control.ID] = std::move(track);
            }
        }
    }
    // From here on `before` points into a home that is gone and must not be used.
    snap = std::move(home);
    shown.reset();
    sender = newSender;
    from = senderName;
    received = now;
    updated = at;
    tracks = std::move(newTracks);
    reach = std::move(newReach);
}

Track State::follow(Track track, const Control& control, const Control* before, WallTime now) {
    const bool hasHistory = !track.History.Points().empty();
    const bool isNew = addNumber(track, control.Value, now, now);
    // With an earlier value, any difference counts, texts included. Without one, as after a
    // restore, only a number that differs from the last saved point does: 2 then 3 is a change, a
    // first number without history is not. That is why hasHistory is read before the number is
    // added.
    if (before != nullptr ? before->Value != control.Value : isNew && hasHistory) {
        track.Changed = now;
    }
    return track;
}

bool State::addNumber(Track& track, const Value& value, WallTime at, WallTime now) {
    const auto number = value.Number();
    const auto points = track.History.Points();
    if (!number || (!points.empty() && points.back().V == *number)) return false;
    track.History = track.History.With({at, *number}, now, span());
    return true;
}

Result<int> State::Apply(const Changes& changes, std::string_view from, const Moment& at) {
    const MutexLock lock(mutex);
    if (!snap || from != sender) return Error("send the whole home first (PUT /v1/home)");
    const auto accessories = byID(*snap);
    int made = 0;
    for (const auto& change : changes.List) {
        const auto found = accessories.find(change.Accessory);
        // A change for an unknown accessory is skipped and doesn't stop the others.
        if (found != accessories.end()) made += apply(change, *found->second, at.Wall);
    }
    if (made > 0) shown.reset();
    updated = at;
    return made;
}

int State::apply(const Change& change, Accessory& accessory, WallTime now) {
    const auto at = timeOf(change, now);
    int made = 0;
    if (change.Reachable) {
        // The old value must be compared before the next line overwrites it; the control's value
        // below follows the same order.
        if (accessory.Reachable != change.Reachable) reach[accessory.ID] = at;
        accessory.Reachable = change.Reachable;
        made++;
    }
    auto* control = change.Value ? accessory.Find(change.Control) : nullptr;
    if (control == nullptr) return made;
    auto& track = tracks[accessory.ID][control->ID];
    if (control->Value != *change.Value) track.Changed = at;
    control->Value = *change.Value;
    addNumber(track, control->Value, at, now);
    return made + 1;
}

std::optional<State::Reading> State::Latest(std::string_view accessory,
                                            std::string_view control) const {
    const MutexLock lock(mutex);
    if (!snap) return {};
    for (const auto& candidate : snap->Accessories) {
        if (candidate.ID != accessory) continue;
        const bool reachable = candidate.Reachable.value_or(true);
        // This name is answered before the controls are searched, so a control with the id
        // "reachable" can't be read here. The time given is that of the last report, not of the
        // last change.
        if (control == "reachable") return Reading{reachable ? 1.0 : 0.0, updated.Mono};
        const auto* found = reachable ? candidate.Find(control) : nullptr;
        const auto number = found != nullptr ? found->Value.Number() : std::nullopt;
        return number ? std::optional(Reading{*number, updated.Mono}) : std::nullopt;
    }
    return {};
}

View State::View(WallTime now) const {
    const MutexLock lock(mutex);
    // Apply edits `snap` in place, so views get a copy instead. It is made at the first view after
    // a change and shared until the next Put, Apply or Forget drops it.
    if (snap && !shown) shown = std::make_shared<Snapshot>(*snap);
    home::View view{shown, from, sender, received, updated.Wall, tracks, reach};
    for (auto& [accessory, controls] : view.Tracks) {
        // Trims only the view's own copy; the stored history stays as it is.
        for (auto& [control, track] : controls) track.History = track.History.Trimmed(now, span());
    }
    return view;
}

const Track& View::TrackOf(const Accessory& accessory, const Control& control) const {
    // Static, so that the reference returned for a missing track stays valid; any other result
    // lives only as long as the view.
    static const Track none;
    const auto controls = Tracks.find(accessory.ID);
    if (controls == Tracks.end()) return none;
    const auto track = controls->second.find(control.ID);
    return track == controls->second.end() ? none : track->second;
}

}  // namespace tarnwel::home
