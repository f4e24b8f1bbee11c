#include "internal/bridgerun/last_values.h"

#include <utility>

#include "base/text.h"
#include "platform/jsonfile/jsonfile.h"

namespace tarnwel::bridgerun {

namespace {

// The name has no ".json", so that snapshots leave it out: restored values would be old.
constexpr std::string_view fileName = "last-values";
// A power cut may come at any time, and then older values would be told. The card is spared while a
// value changes without pause.
constexpr Duration saveWithin = std::chrono::seconds(1);

// Measurements change all the time, and motion ends by itself. Neither is worth a write.
bool isKept(const hap::Characteristic& one) {
    namespace type = hap::characteristic;
    if ((one.Perms & hap::Notify) == 0 || one.Type == type::StatusFault) return false;
    if ((one.Perms & hap::Write) != 0) return one.Format <= hap::ValueFormat::Float;
    if (one.Type == type::MotionDetected || one.Type == type::OccupancyDetected) return false;
    return one.Format == hap::ValueFormat::Bool || one.Format == hap::ValueFormat::Uint8;
}

double numberOf(const hap::Value& value) {
    if (value.Truth()) return value.TruthOr() ? 1 : 0;
    return Normalize(hap::ValueFormat::Float, value).RealOr();
}

}  // namespace

lastValues::lastValues(const std::string& folder, Clock& clock, Logf givenLogf)
    : path(files::Join(folder, fileName)),
      logf(std::move(givenLogf)),
      saver(
          clock, "last values", [this] { return jsonfile::SaveChange(path, current(), saved); },
          logf) {
    auto loaded = jsonfile::Load<values>(path);
    if (!loaded) logf("bridge: {}", loaded.error());
    if (loaded) saved = last = *std::move(loaded);
}

lastValues::~lastValues() { self.TakeBack(); }

void lastValues::Follow(const std::string& bridge, const hap::AccessoryPtr& accessory) {
    for (const auto& service : accessory->Services) {
        for (const auto& one : service->Chars) {
            if (!isKept(*one)) continue;
            const auto name = Format("{}/{}/{}", bridge, accessory->AID, one->IID);
            const auto found = last.find(name);
            const auto value = found != last.end() ? one->coerce(found->second) : std::nullopt;
            if (value) one->Restore(*value);
            const MutexLock lock(mutex);
            followed.emplace(name, one);
        }
    }
    accessory->Watch(self.Get());
}

void lastValues::Changed() { saver.Save(saveWithin); }

lastValues::values lastValues::current() const {
    values now = last;  // a driver that has failed to start may start the next time
    const MutexLock lock(mutex);
    for (const auto& [name, one] : followed) {
        const auto value = one->Value();
        const bool isKnown = one->IsKnown() || (one->Perms & hap::Write) != 0;
        if (isKnown && !value.IsNothing()) now[name] = numberOf(value);
    }
    return now;
}

Result<std::vector<matterbridge::Source>> LastShown(const std::string& folder, Clock& clock,
                                                    const Logf& logf) {
    TRY(auto shown, matterbridge::LastShown(folder));
    lastValues values(folder, clock, logf);
    for (const auto& one : shown) values.Follow(one.Folder, one.Acc);
    return shown;
}

}  // namespace tarnwel::bridgerun
