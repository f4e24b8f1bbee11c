#include "internal/bridgerun/last_values.h"

#include <utility>

#include "base/text.h"
#include "platform/jsonfile/jsonfile.h"

namespace tarnwel::bridgerun {

namespace {

// The name has no ".json", so that snapshots leave it out: restored values would be old.
constexpr std::string_view fileName = "last-values";
// A power cut may come at any time, and then older values would be told. But measurements change
// all the time, and the card is spared.
constexpr Duration saveStateWithin = std::chrono::seconds(1);
constexpr Duration saveMeasurementWithin = std::chrono::minutes(10);

bool isKept(const hap::Characteristic& one) {
    return (one.Perms & hap::Notify) != 0 && one.Format <= hap::ValueFormat::Float &&
           !one.IsFixed();
}

bool isState(const hap::Characteristic& one) {
    return (one.Perms & hap::Write) != 0 || one.Format == hap::ValueFormat::Bool ||
           one.Format == hap::ValueFormat::Uint8;
}

// Earlier versions named a child bridge by its whole path, and the state folder may have moved.
std::string withoutPath(const std::string& name) {
    constexpr std::string_view children = "/bridges/";
    const size_t at = name.rfind(children);
    return at == name.npos ? name : name.substr(at + children.size());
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
          logf),
      states(saver, saveStateWithin),
      measurements(saver, saveMeasurementWithin) {
    auto loaded = jsonfile::Load<values>(path);
    if (!loaded) logf("bridge: {}", loaded.error());
    if (loaded) saved = *std::move(loaded);
    for (const auto& [name, value] : saved) last[withoutPath(name)] = value;
}

void lastValues::Follow(const std::string& folder, const hap::Accessory& accessory,
                        hap::TypeCode only) {
    for (const auto& service : accessory.Services) {
        if (!only.empty() && service->Type != only) continue;
        for (const auto& one : service->Chars) {
            if (!isKept(*one)) continue;
            const auto name = Format("{}/{}/{}", files::NameOf(folder), accessory.AID, one->IID);
            const auto found = last.find(name);
            const auto value = found != last.end() ? one->coerce(found->second) : std::nullopt;
            if (value) one->Restore(*value);
            const MutexLock lock(mutex);
            followed.emplace(name, one);
            auto& changes = isState(*one) ? states : measurements;
            one->Watch(changes.self.Get());
            // A camera runs already, and may not speak again for hours.
            if (one->ComesLate && one->IsKnown() && one->Own() != value) changes.Changed();
        }
    }
}

lastValues::values lastValues::current() const {
    values now = last;  // a driver that has failed to start may start the next time
    const MutexLock lock(mutex);
    for (const auto& [name, one] : followed) {
        const auto value = one->Own();
        if (one->IsKnown() && !value.IsNothing()) now[name] = numberOf(value);
    }
    return now;
}

Result<std::vector<matterbridge::Source>> LastShown(const std::string& folder, Clock& clock,
                                                    const Logf& logf) {
    TRY(auto shown, matterbridge::LastShown(folder));
    lastValues values(folder, clock, logf);
    for (const auto& one : shown) values.Follow(one.Folder, *one.Acc);
    return shown;
}

}  // namespace tarnwel::bridgerun
