#include "internal/matterbridge/valve_times.h"

#include <algorithm>
#include <utility>

#include "base/text.h"
#include "platform/jsonfile/jsonfile.h"

namespace tarnwel::matterbridge {

namespace {

// The name has no ".json", so that snapshots leave it out: a restored file would close valves much
// later.
constexpr std::string_view fileName = "matter-valves";

struct record {
    uint32_t seconds = 0;
    WallTime until;
};

void Describe(json::Fields& fields, record& opening) {
    fields("seconds", opening.seconds);
    fields("until", opening.until);
}

}  // namespace

valveTimes::valveTimes(const std::string& folder, Clock& clock, const Logf& logf)
    : path(files::Join(folder, fileName)),
      clock(clock),
      saver(
          clock, "matter: valve times", [this] { return save(); }, logf) {
    load(logf);
}

// The clock may be wrong after a power cut. So a valve stays open for at most its full time again.
void valveTimes::load(const Logf& logf) {
    const auto saved = jsonfile::Load<std::map<std::string, record>>(path);
    if (!saved) return logf("matter: {}", saved.error());
    const Moment now = clock.Now();
    const MutexLock lock(mutex);
    for (const auto& [key, opening] : *saved) {
        const Duration whole = std::chrono::seconds(opening.seconds);
        openings[key] = {opening.seconds,
                         now.Mono + std::clamp(opening.until - now.Wall, Duration(), whole)};
    }
}

void valveTimes::set(const std::string& key, std::optional<uint32_t> seconds) {
    const MutexLock lock(mutex);
    if (seconds) {
        openings[key] = {*seconds, clock.Now().Mono + std::chrono::seconds(*seconds)};
    } else if (openings.erase(key) == 0) {
        return;
    }
    saver.Save();
}

std::optional<valveTimes::opening> valveTimes::get(const std::string& key) const {
    const MutexLock lock(mutex);
    const auto found = openings.find(key);
    return found != openings.end() ? std::optional(found->second) : std::nullopt;
}

Result<void> valveTimes::save() {
    std::map<std::string, record> records;
    {
        const Moment now = clock.Now();
        const MutexLock lock(mutex);
        for (const auto& [key, opening] : openings) {
            records[key] = {opening.seconds, now.Wall + (opening.end - now.Mono)};
        }
    }
    return jsonfile::Save(path, records);
}

}  // namespace tarnwel::matterbridge
