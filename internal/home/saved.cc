/*
 * Turns the state's history into a plain record and back. Save writes the sender, the trimmed
 * points and the times of changes, but not the home itself. Restore checks the record item by
 * item: bad ids, times in the future and infinite values are left out and the rest is kept.
 * Afterwards the same sender must put its home before changes are accepted; a home from another
 * sender discards what was restored.
 */
#include <algorithm>
#include <cmath>

#include "internal/home/state.h"

// Saves the history over a restart.
namespace tarnwel::home {
namespace {

using std::chrono::milliseconds;

constexpr size_t maxSenderSize = 256;
constexpr size_t maxTracks = maxAccessories * maxControls;

bool isID(const std::string& text) { return !text.empty() && text.size() <= maxIDSize; }

// Rounds down, so a saved time never lies after the real one and isn't refused as future when it
// is restored at once.
double inMilliseconds(WallTime time) {
    return static_cast<double>(std::chrono::floor<milliseconds>(time.time_since_epoch()).count());
}

Series restored(const std::vector<std::array<double, 2>>& saved, WallTime now, Duration span) {
    std::vector<Point> points;
    const double latest = inMilliseconds(now);
    for (const auto& [at, value] : saved) {
        // The range is tested as a negation so that a time that isn't a number fails too. This
        // must come before the cast, which is undefined for a double beyond int64_t, such as
        // 1e300.
        if (!(at >= 0 && at <= latest) || !std::isfinite(value)) continue;
        points.push_back({WallTime(milliseconds(static_cast<int64_t>(at))), value});
    }
    // Points with equal times keep their saved order, so the last of them stays the current value.
    std::ranges::stable_sort(points, {}, &Point::At);
    return {std::move(points), now, span};
}

// Calls `each(accessory, control, item)` for every item with valid ids.
template <class T, class Each>
void forControls(const ByControl<T>& table, Each each) {
    for (const auto& [accessory, controls] : table) {
        if (!isID(accessory)) continue;
        for (const auto& [control, item] : controls) {
            if (isID(control)) each(accessory, control, item);
        }
    }
}

}  // namespace

void Describe(json::Fields& fields, Saved& saved) {
    fields("sender", saved.Sender);
    fields("points", saved.Points, json::OmitEmpty);
    fields("changed", saved.Changed, json::OmitEmpty);
    fields("reach", saved.Reach, json::OmitEmpty);
}

std::optional<Saved> State::Save(WallTime now) const {
    const MutexLock lock(mutex);
    if (sender.empty()) return {};
    Saved saved;
    saved.Sender = sender;
    saved.Reach = reach;
    for (const auto& [accessory, controls] : tracks) {
        for (const auto& [control, track] : controls) {
            // A control with a text value can have a time of change but no points, so this comes
            // before the check for points.
            if (track.Changed) saved.Changed[accessory][control] = *track.Changed;
            if (track.History.Points().empty()) continue;
            auto& points = saved.Points[accessory][control];
            const auto recent = track.History.Trimmed(now, span());
            for (const auto& point : recent.Points()) {
                points.push_back({inMilliseconds(point.At), point.V});
            }
        }
    }
    return saved;
}

void State::Restore(const Saved& saved, WallTime now) {
    const MutexLock lock(mutex);
    // Live data wins: once there is a sender or a home, the record is ignored.
    if (!sender.empty() || snap) return;
    if (saved.Sender.empty() || saved.Sender.size() > maxSenderSize) return;
    ByControl<Track> back;
    size_t taken = 0;
    const auto window = span();
    forControls(saved.Points,
                [&](const auto& accessory, const auto& control, const auto& savedPoints) {
                    if (taken >= maxTracks) return;
                    auto series = restored(savedPoints, now, window);
                    if (series.Points().empty()) return;
                    taken++;
                    back[accessory][control].History = std::move(series);
                });
    // The limit of 200,000 is counted anew, as a control may have points, a time of change or
    // both.
    taken = 0;
    forControls(saved.Changed, [&](const auto& accessory, const auto& control, WallTime at) {
        if (at > now || taken >= maxTracks) return;
        taken++;
        back[accessory][control].Changed = at;
    });
    for (const auto& [accessory, at] : saved.Reach) {
        if (isID(accessory) && at <= now && reach.size() < maxAccessories) reach[accessory] = at;
    }
    tracks = std::move(back);
    sender = saved.Sender;
}

}  // namespace tarnwel::home
