/*
 * Reads which drivers are mirrored to Matter, and remembers the mirrored services so that a later
 * start can show them without their drivers. Load reads the config file and leaves the checks to
 * Parse. saveShown turns each live service into a plain record, and LastShown reads the records
 * back and builds a stand-alone accessory from each. Both directions go through the same Describe
 * functions, so what has no key there is lost between runs.
 */
#include "internal/matterbridge/source.h"

#include <algorithm>

#include "base/text.h"
#include "homekit/hap/makers.h"
#include "internal/matterbridge/endpoints.h"
#include "platform/jsonfile/jsonfile.h"

namespace tarnwel::matterbridge {

// Config belongs to the outer namespace, so argument-dependent lookup would not find this function
// in the unnamed namespace below.
static void Describe(json::Fields& fields, Config& config) { fields("drivers", config.Drivers); }

namespace {

constexpr std::string_view shownFile = "matter-shown.json";

// The data that decides how a service is mirrored, and what its last value is found by.
struct savedCharacteristic {
    std::string type;
    uint64_t iid = 0;  // 0 and Int from earlier versions
    // Saved as the enum's number, so renumbering hap::ValueFormat would change the meaning of
    // files already written.
    uint8_t format = static_cast<uint8_t>(hap::ValueFormat::Int);
    // Empty means that no limit is stated, which is not a limit of 0. A thermostat without them
    // falls back to 10 to 38 °C.
    std::optional<double> min;
    std::optional<double> max;
    std::vector<int64_t> valid;
};

// One record is one service. Two mirrored services of one accessory take two records, and come
// back as two accessories with the same AID.
struct savedService {
    Source from;  // whose accessory isn't saved
    uint64_t aid = 0;
    uint64_t iid = 0;
    std::string type;
    std::string name;
    std::string model;
    std::vector<savedCharacteristic> characteristics;
};

void Describe(json::Fields& fields, savedCharacteristic& one) {
    fields("type", one.type);
    fields("iid", one.iid);
    fields("format", one.format);
    fields("min", one.min, json::OmitEmpty);
    fields("max", one.max, json::OmitEmpty);
    fields("valid", one.valid, json::OmitEmpty);
}

// The accessory pointer has no key. Its AID is saved in its place, and sourceOf builds a new
// accessory around it.
void Describe(json::Fields& fields, savedService& one) {
    fields("driver", one.from.Driver);
    fields("bridge", one.from.Bridge);
    fields("folder", one.from.Folder, json::OmitEmpty);
    fields("sharesName", one.from.SharesName, json::OmitEmpty);
    fields("aid", one.aid);
    fields("iid", one.iid);
    fields("type", one.type);
    fields("name", one.name);
    fields("vendor", one.from.Vendor, json::OmitEmpty);
    fields("model", one.model, json::OmitEmpty);
    fields("characteristics", one.characteristics);
}

// The source, its accessory and the service must not be null. Name and model are those given to
// Matter.
savedService recordOf(const shownService& shown) {
    savedService saved{.from = *shown.source,
                       .aid = shown.source->Acc->AID,
                       .iid = shown.service->IID,
                       .type = shown.service->Type,
                       .name = shown.name,
                       .model = shown.model};
    // Values are left out, so a new reading alone doesn't change the record and causes no write in
    // saveShown. The initializers follow the field order of savedCharacteristic.
    for (const auto& one : shown.service->Chars) {
        saved.characteristics.push_back({one->Type, one->IID, static_cast<uint8_t>(one->Format),
                                         one->Min, one->Max, one->ValidValues});
    }
    return saved;
}

Source sourceOf(const savedService& saved) {
    const auto service = std::make_shared<hap::Service>();
    service->Type = saved.type;
    service->IID = saved.iid;
    for (const auto& one : saved.characteristics) {
        // The record holds neither permissions nor a value, so each characteristic gets the same
        // permissions and an empty value.
        const auto made = std::make_shared<hap::Characteristic>(
            one.type, static_cast<hap::ValueFormat>(one.format), hap::ReadWriteNotify,
            hap::Value());
        made->IID = one.iid;
        made->ComesLate = true;
        made->Min = one.min;
        made->Max = one.max;
        made->ValidValues = one.valid;
        service->Chars.push_back(made);
    }
    const auto accessory = std::make_shared<hap::Accessory>();
    accessory->AID = saved.aid;
    accessory->Services = {hap::NewInfo({.Name = saved.name, .Model = saved.model}), service};
    // There is no driver behind this accessory, so it must not look reachable.
    accessory->Lost();
    Source source = saved.from;
    source.Acc = accessory;
    return source;
}

}  // namespace

// Order is kept, and an empty list passes. The first bad entry ends the check.
Result<Config> Parse(std::string_view text, const std::vector<std::string>& known) {
    Config config;
    const auto read = jsonfile::DecodeInto(text, config, json::Strict);
    if (!read) return Wrap(ConfigFile, read.error());
    for (const auto& driver : config.Drivers) {
        if (std::ranges::count(known, driver) == 0) {
            return Errorf("{}: no driver {}", ConfigFile, Quote(driver));
        }
        // For "a", "b", "a" this fails at the first "a", whose count is 2. An unknown name listed
        // twice is reported as unknown, since that check comes first.
        if (std::ranges::count(config.Drivers, driver) > 1) {
            return Errorf("{}: {} listed twice", ConfigFile, driver);
        }
    }
    return config;
}

Result<std::optional<Config>> Load(const std::string& folder,
                                   const std::vector<std::string>& known) {
    const auto text = files::Read(files::Join(folder, ConfigFile));
    // Only a missing file means "not configured". Other read errors are passed on, so that a file
    // that is there isn't taken for none.
    if (!text && Is(text.error(), system::ErrNotFound)) return std::optional<Config>();
    if (!text) return text.error();
    TRY(auto config, Parse(AsText(*text), known));
    return std::optional(std::move(config));
}

Result<void> saveShown(const std::string& folder, const std::vector<shownService>& shown) {
    const auto path = files::Join(folder, shownFile);
    std::vector<savedService> records;
    for (const auto& one : shown) records.push_back(recordOf(one));
    const auto now = json::Write(records);
    const auto before = jsonfile::Load<json::Value>(path);
    // Spares the disk when nothing changed. A file that can't be read counts as different and is
    // replaced.
    if (before && before->Items() == now.Items()) return {};
    return jsonfile::Save(path, now);
}

Result<std::vector<Source>> LastShown(const std::string& folder) {
    const auto path = files::Join(folder, shownFile);
    std::vector<savedService> records;
    TRY(const bool isKnown, jsonfile::LoadInto(path, records));
    // Kept apart from the read errors that TRY returns, so that a caller can tell "nothing saved"
    // from a damaged file.
    if (!isKnown) return Wrap(path, system::ErrNotFound);
    std::vector<Source> sources;
    for (const auto& one : records) sources.push_back(sourceOf(one));
    return sources;
}

// Asks the saved endpoint numbers, not the shown devices, which earlier versions did not save.
bool HasMirrored(const std::string& folder) {
    const auto numbers = endpointNumbers::load(folder);
    return !numbers || numbers->knowsAny();
}

}  // namespace tarnwel::matterbridge
