/*
 * Keeps time limits by key, and saves them across restarts. In memory an end is a monotonic time,
 * which clock changes don't move; in the file it is a wall time, which still has a meaning after a
 * restart. The constructor converts one way and save the other. The mutex guards the map, and set
 * leaves the writing to the saver.
 */
#include "internal/matterbridge/time_limits.h"

#include <algorithm>
#include <utility>

#include "base/text.h"
#include "platform/jsonfile/jsonfile.h"

namespace tarnwel::matterbridge {
namespace {

// The name has no ".json", so that snapshots leave it out: a restored file would close valves much
// later. Only valves had a limit at first.
constexpr std::string_view fileName = "matter-valves";
// How far tryAgain moves an end that has passed.
constexpr Duration untilNextTry = std::chrono::minutes(1);

struct record {
    uint32_t seconds = 0;
    WallTime until;
    uint8_t level = 0;
};

void Describe(json::Fields& fields, record& limit) {
    fields("seconds", limit.seconds);
    fields("until", limit.until);
    fields("level", limit.level, json::OmitEmpty);
}

}  // namespace

// The saver calls save on this object. It is the last member, so what save uses is built before it
// and destroyed after it.
timeLimits::timeLimits(const std::string& folder, Clock& clock, const Logf& logf)
    : path(files::Join(folder, fileName)),
      clock(clock),
      saver(
          clock, "matter: time limits", [this] { return save(); }, logf) {
    using records = std::map<std::string, record>;
    const auto saved = jsonfile::Load<records>(path);
    if (!saved) logf("matter: {}", saved.error());
    const Moment now = clock.Now();
    const MutexLock lock(mutex);
    // The clock may be wrong after a power cut. So a valve stays open for its full time at most.
    for (const auto& [key, one] : saved.value_or(records())) {
        const Duration whole = std::chrono::seconds(one.seconds);
        // With 600 s saved and an end 240 s ahead, 240 s are left. If the clock went back a day,
        // it is 600 s; if the end has passed, none.
        const Duration left = std::clamp(one.until - now.Wall, Duration(), whole);
        limits[key] = {one.seconds, now.Mono + left, one.level};
    }
}

void timeLimits::set(const std::string& key, std::optional<uint32_t> seconds, uint8_t level) {
    const MutexLock lock(mutex);
    if (seconds) {
        limits[key] = {*seconds, clock.Now().Mono + std::chrono::seconds(*seconds), level};
    } else if (limits.erase(key) == 0) {
        // Nothing was removed, so there is nothing to save.
        return;
    }
    saver.Save();
}

void timeLimits::tryAgain(const std::string& key) {
    const MonoTime now = clock.Now().Mono;
    const MutexLock lock(mutex);
    const auto found = limits.find(key);
    // An end still ahead is not moved. The change isn't saved by itself: the file keeps the end
    // that has passed.
    if (found != limits.end() && found->second.end <= now) found->second.end = now + untilNextTry;
}

std::optional<timeLimits::limit> timeLimits::get(const std::string& key) const {
    const MutexLock lock(mutex);
    const auto found = limits.find(key);
    return found != limits.end() ? std::optional(found->second) : std::nullopt;
}

Result<void> timeLimits::save() {
    std::map<std::string, record> records;
    {
        // One Moment holds both clocks, so an end 90 s ahead becomes the wall time plus 90 s. The
        // lock ends before the file is written, so other calls don't wait for the disk.
        const Moment now = clock.Now();
        const MutexLock lock(mutex);
        for (const auto& [key, one] : limits) {
            records[key] = {one.seconds, now.Wall + (one.end - now.Mono), one.level};
        }
    }
    return jsonfile::Save(path, records);
}

}  // namespace tarnwel::matterbridge
