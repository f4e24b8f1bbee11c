/*
 * Keeps a camera's Home settings in a file, as maps from instance id to a number or a text. The
 * constructor gathers the writable characteristics of the listed kinds, notes their present
 * values, writes the loaded ones over them and only then starts to watch. From there each change
 * goes through Changed to the saver, which compares current() with the content last saved. Forget
 * writes the noted values back through the same path as a restore.
 */
#include "internal/driver/kit/home_choices.h"

#include <algorithm>

#include "base/text.h"
#include "platform/jsonfile/jsonfile.h"

namespace tarnwel::driver {

static void Describe(json::Fields& fields, choices& all) {
    fields("numbers", all.numbers);
    fields("texts", all.texts);
}

namespace {

constexpr const char* fileName = "choices.json";

// Settings that only Home changes. Other writable characteristics move the camera or start a view.
constexpr hap::TypeCode kinds[] = {
    hap::characteristic::Active,
    hap::characteristic::HomeKitCameraActive,
    hap::characteristic::EventSnapshotsActive,
    hap::characteristic::PeriodicSnapshotsActive,
    hap::characteristic::RecordingAudioActive,
    hap::characteristic::SelectedRecording,
    hap::characteristic::StreamingEnabled,
    hap::characteristic::OperatingModeIndicator,
    hap::characteristic::MotionEnabled,
    hap::characteristic::CameraZones,
    hap::characteristic::Mute,
};

bool isChoice(const hap::Characteristic& one) {
    return (one.Perms & hap::Write) != 0 && std::ranges::count(kinds, one.Type) > 0;
}

}  // namespace

Result<std::unique_ptr<HomeChoices>> HomeChoices::Open(const std::string& folder,
                                                       const std::vector<hap::ServicePtr>& services,
                                                       Clock& clock, Logf logf) {
    auto path = files::Join(folder, fileName);
    TRY(const auto from, jsonfile::Load<choices>(path));
    return std::unique_ptr<HomeChoices>(
        new HomeChoices(std::move(path), services, from, clock, std::move(logf)));
}

HomeChoices::HomeChoices(std::string givenPath, const std::vector<hap::ServicePtr>& services,
                         const choices& from, Clock& clock, Logf givenLogf)
    : path(std::move(givenPath)),
      logf(std::move(givenLogf)),
      saver(
          clock, "camera choices", [this] { return jsonfile::SaveChange(path, current(), saved); },
          logf) {
    for (const auto& service : services) {
        // The value is noted before restore() runs, so that `initial` is the one from before any
        // choice, which Forget needs.
        for (const auto& one : service->Chars) {
            if (isChoice(*one)) kept[Format("{}", one->IID)] = {one, one->Value()};
        }
    }
    restore(from);
    saved = current();
    // Watching starts last, so the writes of restore() don't come back as changes to save.
    for (const auto& [id, one] : kept) one.of->Watch(self.Get());
}

// Must come before the members go, since a late Changed would use `saver`.
HomeChoices::~HomeChoices() { self.TakeBack(); }

void HomeChoices::Forget() const {
    for (const auto& [id, one] : kept) write(*one.of, one.initial);
}

void HomeChoices::restore(const choices& from) const {
    const auto writeTo = [&](const std::string& id, const hap::Value& value) {
        const auto found = kept.find(id);
        // An id in the file that no kept characteristic has is passed over.
        if (found != kept.end()) write(*found->second.of, value);
    };
    for (const auto& [id, number] : from.numbers) writeTo(id, number);
    for (const auto& [id, text] : from.texts) writeTo(id, text);
}

void HomeChoices::write(hap::Characteristic& to, const hap::Value& value) const {
    // The saved form may differ from the characteristic's own, such as 1 for true, so the value is
    // normalized before it is compared. An equal one causes no write.
    if (to.Value() == hap::Normalize(to.Format, value)) return;
    const hap::Accessory alone;
    const auto written = hap::WriteAsController(alone, to, value);
    if (!written) logf("camera: restoring Home's setting {}: {}", to.IID, written.error());
}

choices HomeChoices::current() const {
    choices now;
    for (const auto& [id, one] : kept) {
        const auto value = one.of->Value();
        if (value.Text() != nullptr) {
            // An empty text is left out, so a later restore leaves that characteristic as it was
            // built.
            if (!value.Text()->empty()) now.texts[id] = *value.Text();
        } else if (!value.IsNothing()) {
            // A switch that is on is saved as 1.
            now.numbers[id] = value.Truth() != nullptr ? value.TruthOr() : value.WholeOr();
        }
    }
    return now;
}

}  // namespace tarnwel::driver
