/*
 * Saves a description of the mirrored services as JSON and builds sources from it again.
 * recordOf() reduces a service to plain fields, and sourceOf() turns these into an accessory with
 * the same ids and limits but without values. The two must stay in step: what the first leaves
 * out, the second can't restore. Whether anything was mirrored before is answered from the
 * endpoint numbers instead.
 */
#include "internal/matterbridge/shown.h"

#include <optional>

#include "homekit/hap/makers.h"
#include "internal/matterbridge/endpoints.h"
#include "platform/jsonfile/jsonfile.h"

namespace tarnwel::matterbridge {

namespace {

constexpr std::string_view fileName = "matter-shown.json";

// The data that decides how a service is mirrored.
struct savedCharacteristic {
    std::string type;
    // The limits are kept because devices are built from them: a light takes its range of mireds
    // from the minimum and maximum of its colour temperature.
    std::optional<double> min;
    std::optional<double> max;
    std::vector<int64_t> valid;

    bool operator==(const savedCharacteristic&) const = default;
};

struct savedService {
    std::string driver;
    std::string bridge;
    bool sharesName = false;
    uint64_t aid = 0;
    uint64_t iid = 0;
    std::string type;
    std::string name;
    std::string vendor;
    std::string model;
    std::vector<savedCharacteristic> characteristics;

    // Compares every member, so a new one counts at once. It must also be added to Describe, or it
    // would be missing after loading, and saveShown() would see a difference each time it is set.
    bool operator==(const savedService&) const = default;
};

void Describe(json::Fields& fields, savedCharacteristic& one) {
    fields("type", one.type);
    fields("min", one.min, json::OmitEmpty);
    fields("max", one.max, json::OmitEmpty);
    fields("valid", one.valid, json::OmitEmpty);
}

void Describe(json::Fields& fields, savedService& one) {
    fields("driver", one.driver);
    fields("bridge", one.bridge);
    fields("sharesName", one.sharesName, json::OmitEmpty);
    fields("aid", one.aid);
    fields("iid", one.iid);
    fields("type", one.type);
    fields("name", one.name);
    fields("vendor", one.vendor, json::OmitEmpty);
    fields("model", one.model, json::OmitEmpty);
    fields("characteristics", one.characteristics);
}

savedService recordOf(const shownService& shown) {
    const auto& source = shown.source;
    savedService saved{.driver = source.Driver,
                       .bridge = source.Bridge,
                       .sharesName = source.SharesName,
                       .aid = source.Acc->AID,
                       .iid = shown.service.IID,
                       .type = shown.service.Type,
                       .name = shown.name,
                       .vendor = source.Vendor,
                       .model = shown.model};
    // The order counts in the comparison: the same characteristics in another order are saved
    // anew. Their current values are left out, so switching a lamp doesn't change its record.
    for (const auto& one : shown.service.Chars) {
        saved.characteristics.push_back({one->Type, one->Min, one->Max, one->ValidValues});
    }
    return saved;
}

Source sourceOf(const savedService& saved) {
    const auto service = std::make_shared<hap::Service>();
    service->Type = saved.type;
    service->IID = saved.iid;
    for (const auto& one : saved.characteristics) {
        // The characteristic never gets a value, so any format will do.
        const auto made = std::make_shared<hap::Characteristic>(one.type, hap::ValueFormat::Int,
                                                                hap::ReadNotify, hap::Value());
        made->Min = one.min;
        made->Max = one.max;
        made->ValidValues = one.valid;
        service->Chars.push_back(made);
    }
    const auto accessory = std::make_shared<hap::Accessory>();
    accessory->AID = saved.aid;
    // Name and model go into the information service, while the vendor travels in the Source.
    accessory->Services = {hap::NewInfo({.Name = saved.name, .Model = saved.model}), service};
    accessory->Await();
    accessory->Lost();
    // Filled by position, so this depends on the order in which Source takes its values.
    return {saved.driver, saved.bridge, accessory, saved.vendor, saved.sharesName};
}

}  // namespace

Result<void> saveShown(const std::string& folder, const std::vector<shownService>& shown) {
    const auto path = files::Join(folder, fileName);
    std::vector<savedService> records;
    for (const auto& one : shown) records.push_back(recordOf(one));
    const auto before = jsonfile::Load<std::vector<savedService>>(path);
    // If loading failed, for whatever reason, the records are written without a comparison.
    if (before && *before == records) return {};
    return jsonfile::Save(path, records);
}

Result<std::vector<Source>> LastShown(const std::string& folder) {
    const auto path = files::Join(folder, fileName);
    std::vector<savedService> records;
    TRY(const bool isKnown, jsonfile::LoadInto(path, records));
    // Keeps a missing file apart from an empty list: the first is ErrNotFound, the second a
    // success without sources. Other failures to load are returned by TRY above.
    if (!isKnown) return Wrap(path, system::ErrNotFound);
    std::vector<Source> sources;
    for (const auto& one : records) sources.push_back(sourceOf(one));
    return sources;
}

bool HasMirrored(const std::string& folder) {
    const auto numbers = endpointNumbers::load(folder);
    // Numbers that can't be loaded count as a yes, since there may have been devices. The list of
    // shown services wouldn't do here, as it holds just those of the last save.
    return !numbers || numbers->knowsAny();
}

}  // namespace tarnwel::matterbridge
