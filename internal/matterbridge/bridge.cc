#include "internal/matterbridge/bridge.h"

#include <algorithm>
#include <map>
#include <set>
#include <tuple>
#include <utility>

#include "base/text.h"
#include "base/utf8.h"
#include "internal/matterbridge/endpoints.h"
#include "internal/matterbridge/link.h"
#include "internal/matterbridge/shown.h"
#include "matter/cluster/identify.h"

namespace tarnwel::matterbridge {

namespace {

constexpr dm::DeviceType bridgedNode{0x0013, 3};
constexpr size_t maxName = 32;  // octets

// A service that can be mirrored.
struct candidate {
    const Source* source;
    const hap::Service* service;
    std::unique_ptr<matterbridge::device> device;

    auto order() const {
        return std::tie(source->Bridge, source->SharesName, source->Acc->AID, service->IID);
    }
    // The ids are unique only within each HomeKit bridge.
    std::string key() const {
        return Format("{}/{}/{}", source->Bridge, source->Acc->AID, service->IID);
    }
};

// The key of a device's saved number. If a child bridge has the main bridge's name, the usual key
// may be another device's, so its devices have separate keys. A device that an earlier version has
// numbered keeps the usual key, unless a device on the main bridge has `taken` it.
std::string savedKey(const candidate& found, const endpointNumbers& numbers,
                     const std::set<std::string>& taken) {
    auto key = found.key();
    if (!found.source->SharesName) return key;
    auto own = key + "/child";
    const bool isOld = numbers.knows(key) && !numbers.knows(own) && !taken.contains(key);
    return isOld ? key : own;
}

// In the order in which new devices get their numbers.
std::vector<candidate> candidates(const Config& config, const std::vector<Source>& sources,
                                  Clock& clock) {
    std::vector<candidate> found;
    for (const auto& source : sources) {
        const auto& chosen = config.Drivers;
        if (std::find(chosen.begin(), chosen.end(), source.Driver) == chosen.end()) continue;
        for (const auto& service : source.Acc->Services) {
            if (auto made = newDevice(*service, clock)) {
                found.push_back({&source, service.get(), std::move(made)});
            }
        }
    }
    std::sort(found.begin(), found.end(),
              [](const auto& a, const auto& b) { return a.order() < b.order(); });
    return found;
}

std::string textOf(const hap::Service* service, hap::TypeCode type) {
    const auto found = service != nullptr ? service->Char(type) : nullptr;
    return found ? found->Value().TextOr() : "";
}

std::string cut(std::string_view text, size_t max = maxName) {
    return std::string(CutUtf8(text, max));
}

// Keeps the beginning and the last word, so that "Garage door on the left" and "on the right"
// differ.
std::string cutMiddle(std::string_view text, size_t max = maxName) {
    const auto last = text.substr(std::min(text.rfind(' '), text.size()));
    if (text.size() <= max || last.empty() || last.size() >= max) return cut(text, max);
    return std::string(Trim(cut(text.substr(0, text.size() - last.size()), max - last.size())))
        .append(last);
}

// An accessory's parts have names like "Garage Light" and "Garage Motion". If one is too long, the
// accessory's name is shortened, so that the parts still differ.
template <class Shorten>
std::string labelOf(const candidate& found, Shorten shorten) {
    const auto about = found.source->Acc->Service(hap::service::AccessoryInformation);
    const auto accessory = textOf(about.get(), hap::characteristic::Name);
    const auto service = textOf(found.service, hap::characteristic::Name);
    if (service.empty()) return shorten(accessory, maxName);
    const bool isPart = service.starts_with(accessory + " ");
    const auto part = isPart ? service.substr(accessory.size()) : "";
    if (service.size() <= maxName || !isPart || part.size() >= maxName) {
        return shorten(service, maxName);
    }
    return std::string(Trim(shorten(accessory, maxName - part.size()))) + part;
}

// The names, in the same order.
std::vector<std::string> labelsOf(const std::vector<candidate>& all) {
    std::vector<std::string> labels;
    std::map<std::string, int> uses;
    for (const auto& found : all) uses[labels.emplace_back(labelOf(found, cut))]++;
    for (size_t i = 0; i < all.size(); i++) {
        if (uses[labels[i]] > 1) labels[i] = labelOf(all[i], cutMiddle);
    }
    return labels;
}

// The data that Matter gets.
shownService shownAs(const candidate& found, std::string label) {
    const auto about = found.source->Acc->Service(hap::service::AccessoryInformation);
    return {*found.source, *found.service, std::move(label),
            cut(textOf(about.get(), hap::characteristic::Model))};
}

// Every service that is mirrored has one.
hap::CharacteristicPtr mainOf(const hap::Service& service) {
    return *std::ranges::find_if(service.Chars,
                                 [](const auto& one) { return (one->Perms & hap::Notify) != 0; });
}

}  // namespace

struct Bridge::entry {
    std::string key;
    uint16_t endpoint = 0;
    dm::DeviceType type;
    bool joinsGroups = false;
    std::shared_ptr<cluster::BridgedDeviceBasicInformation> information;
    std::unique_ptr<matterbridge::link> link;
};

Bridge::Bridge(const std::string& folder, Clock& clock, const Logf& logf)
    : root(Context::Root(clock)), limits(folder, clock, logf) {}

Result<std::unique_ptr<Bridge>> Bridge::New(const std::string& folder, const Config& config,
                                            const std::vector<Source>& sources, Clock& clock,
                                            Logf logf) {
    if (!logf) logf = [](const std::string&) {};
    std::unique_ptr<Bridge> bridge(new Bridge(folder, clock, logf));
    TRY(auto numbers, endpointNumbers::load(folder));
    std::set<std::string> taken;
    std::vector<shownService> shown;
    auto mirrored = candidates(config, sources, clock);
    const auto labels = labelsOf(mirrored);
    auto label = labels.begin();
    for (auto& found : mirrored) {
        entry made{.key = savedKey(found, numbers, taken),
                   .type = found.device->type(),
                   .joinsGroups = found.device->joinsGroups()};
        taken.insert(made.key);
        TRY(const auto identity, numbers.assign(made.key, made.type.ID, logf));
        made.endpoint = identity.endpoint;
        found.device->keepLimitsIn(bridge->limits, made.key);
        const auto& as = shown.emplace_back(shownAs(found, *label++));
        made.information = std::make_shared<cluster::BridgedDeviceBasicInformation>(
            cut(found.source->Vendor), as.model, identity.uniqueID, as.name);
        made.link = std::make_unique<link>(
            link::parts{made.endpoint, found.source->Acc, mainOf(*found.service),
                        std::move(found.device), made.information},
            bridge->root, bridge->changed, logf);
        bridge->entries.push_back(std::move(made));
    }
    if (const auto saved = numbers.save(); !saved) {
        // Without the saved file, the next start may give their numbers to other devices.
        std::erase_if(bridge->entries, [&](const entry& one) { return numbers.isNew(one.key); });
        logf("matter: {}; new devices are left out until a start that can save them",
             saved.error());
    }
    if (const auto saved = saveShown(folder, shown); !saved) {
        logf("matter: {}", saved.error());
    }
    std::sort(bridge->entries.begin(), bridge->entries.end(),
              [](const entry& a, const entry& b) { return a.endpoint < b.endpoint; });
    return bridge;
}

Bridge::~Bridge() {
    // First for all devices, so that none accepts commands while another waits for a slow driver.
    for (const auto& one : entries) one.link->refuseCommands();
}

Result<void> Bridge::Add(const AddEndpoint& add, uint16_t parent, const NewGroups& groups) {
    copier.emplace(root, "mirror", [this](const Context& life) {
        while (changed.Wait(life)) copyChanges();
    });
    for (const auto& one : entries) {
        const auto identify = std::make_shared<cluster::Identify>(root.Time());
        dm::Endpoint endpoint{.ID = one.endpoint,
                              .DeviceTypes = {one.type, bridgedNode},
                              .Parent = parent,
                              .Clusters = {identify, one.information}};
        if (one.joinsGroups) {
            endpoint.Clusters.push_back(groups([identify] { return identify->Identifying() > 0; }));
        }
        for (auto& cluster : one.link->connect()) endpoint.Clusters.push_back(std::move(cluster));
        if (const auto added = add(std::move(endpoint)); !added) {
            return Wrap(Format("matter endpoint {} ({})", one.endpoint, one.key), added.error());
        }
        one.link->follow();
    }
    return {};
}

size_t Bridge::Len() const { return entries.size(); }

void Bridge::Sync() {
    for (const auto& one : entries) one.link->awaitWrites();
    copyChanges();
}

void Bridge::copyChanges() {
    for (const auto& one : entries) one.link->copyIfStale();
}

}  // namespace tarnwel::matterbridge
