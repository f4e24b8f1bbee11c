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
#include "matter/cluster/identify.h"

namespace tarnwel::matterbridge {
namespace {

constexpr dm::DeviceType bridgedNode{0x0013, 3};
constexpr size_t maxName = 32;  // octets
constexpr Duration lookPeriod = std::chrono::milliseconds(100);

// A service that can be mirrored.
struct candidate : shownService {
    std::unique_ptr<matterbridge::device> device;

    auto order() const {
        return std::tie(source->Bridge, source->SharesName, source->Acc->AID, service->IID);
    }
};

// The key of a device's saved number. The ids are unique only within each HomeKit bridge. If a
// child bridge has the main bridge's name, the usual key may be another device's, so its devices
// have separate keys. A device that an earlier version has numbered keeps the usual key, unless a
// device on the main bridge has `taken` it.
std::string savedKey(const candidate& found, const endpointNumbers& numbers,
                     const std::set<std::string>& taken) {
    const auto& source = *found.source;
    auto key = Format("{}/{}/{}", source.Bridge, source.Acc->AID, found.service->IID);
    if (!source.SharesName) return key;
    auto own = key + "/child";
    const bool isOld = numbers.knows(key) && !numbers.knows(own) && !taken.contains(key);
    return isOld ? key : own;
}

std::string textOf(const hap::Service& service, hap::TypeCode type) {
    const auto found = service.Char(type);
    return found ? found->Value().TextOr() : "";
}

// The accessory's own information is its first service.
std::string aboutText(const Source& source, hap::TypeCode type) {
    return textOf(*source.Acc->Services.front(), type);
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
    const auto accessory = aboutText(*found.source, hap::characteristic::Name);
    const auto service = textOf(*found.service, hap::characteristic::Name);
    if (service.empty()) return shorten(accessory, maxName);
    const auto part = service.starts_with(accessory + " ") ? service.substr(accessory.size()) : "";
    if (service.size() <= maxName || part.empty() || part.size() >= maxName) {
        return shorten(service, maxName);
    }
    return std::string(Trim(shorten(accessory, maxName - part.size()))) + part;
}

// In the order in which new devices get their numbers.
std::vector<candidate> candidates(const Config& config, const std::vector<Source>& sources,
                                  Clock& clock) {
    std::vector<candidate> found;
    for (const auto& source : sources) {
        if (std::ranges::count(config.Drivers, source.Driver) == 0) continue;
        for (const auto& service : source.Acc->Services) {
            if (auto made = newDevice(*service, clock)) {
                const auto model = cut(aboutText(source, hap::characteristic::Model));
                found.push_back({{&source, service.get(), "", model}, std::move(made)});
            }
        }
    }
    std::ranges::sort(found, {}, &candidate::order);

    std::map<std::string, int> uses;
    for (auto& one : found) uses[one.name = labelOf(one, cut)]++;
    for (auto& one : found) {
        if (uses[one.name] > 1) one.name = labelOf(one, cutMiddle);
    }
    return found;
}

// Every service that is mirrored has one.
hap::CharacteristicPtr mainOf(const hap::Service& service) {
    return *std::ranges::find_if(service.Chars,
                                 [](const auto& one) { return (one->Perms & hap::Notify) != 0; });
}

}  // namespace

Bridge::Bridge(const std::string& folder, Clock& clock, const Logf& logf)
    : root(Context::Root(clock)), limits(folder, clock, logf) {}

Result<std::unique_ptr<Bridge>> Bridge::New(const std::string& folder, const Config& config,
                                            const std::vector<Source>& sources, Clock& clock,
                                            const Logf& logf) {
    std::unique_ptr<Bridge> bridge(new Bridge(folder, clock, logf));
    TRY(auto numbers, endpointNumbers::load(folder));
    std::set<std::string> taken;
    std::vector<shownService> shown;
    for (auto& found : candidates(config, sources, clock)) {
        const auto key = savedKey(found, numbers, taken);
        taken.insert(key);
        TRY(const auto identity, numbers.assign(key, found.device->type().ID, logf));
        found.device->limits = &bridge->limits;
        found.device->key = key;
        shown.push_back(found);
        const auto information = std::make_shared<cluster::BridgedDeviceBasicInformation>(
            cut(found.source->Vendor), found.model, identity.uniqueID, found.name);
        bridge->links.push_back(std::make_unique<link>(
            link::parts{identity.endpoint, found.source->Acc, mainOf(*found.service),
                        std::move(found.device), information},
            bridge->root, bridge->changed, logf));
    }
    if (const auto saved = numbers.save(); !saved) {
        // Without the saved file, the next start may give their numbers to other devices.
        std::erase_if(bridge->links,
                      [&](const auto& one) { return numbers.isNew(one->of.device->key); });
        logf("matter: {}; new devices are left out until a start that can save them",
             saved.error());
    }
    if (const auto saved = saveShown(folder, shown); !saved) logf("matter: {}", saved.error());
    std::ranges::sort(bridge->links, {}, [](const auto& one) { return one->of.endpoint; });
    return bridge;
}

Bridge::~Bridge() {
    // First for all devices, so that none accepts commands while another waits for a slow driver.
    for (const auto& one : links) one->refuseCommands();
}

Result<void> Bridge::Add(const AddEndpoint& add, uint16_t parent, const NewGroups& groups) {
    copier.emplace(root, "mirror", [this](const Context& life) {
        while (changed.Wait(life)) copyChanges();
    });
    for (const auto& one : links) {
        const auto identify = std::make_shared<cluster::Identify>(root.Time());
        dm::Endpoint endpoint{.ID = one->of.endpoint,
                              .DeviceTypes = {one->of.device->type(), bridgedNode},
                              .Parent = parent,
                              .Clusters = {identify, one->of.information}};
        if (one->of.device->joinsGroups()) {
            endpoint.Clusters.push_back(groups([identify] { return identify->Identifying() > 0; }));
        }
        for (auto& cluster : one->connect()) endpoint.Clusters.push_back(std::move(cluster));
        if (const auto added = add(std::move(endpoint)); !added) {
            return Wrap(Format("matter endpoint {} ({})", one->of.endpoint, one->of.device->key),
                        added.error());
        }
        one->follow();
    }
    return {};
}

void Bridge::AwaitDevices(const Context& context) {
    const auto isUnheard = [](const auto& one) {
        return one->of.accessory->Presence() == hap::Presence::Unheard;
    };
    while (std::ranges::any_of(links, isUnheard) && Sleep(context, lookPeriod)) {
    }
    copyChanges();
}

void Bridge::Flush() {
    for (const auto& one : links) {
        if (one->of.accessory->IsVirtual) one->awaitWrites();
    }
}

void Bridge::Sync() {
    for (const auto& one : links) one->awaitWrites();
    copyChanges();
}

void Bridge::copyChanges() {
    for (const auto& one : links) one->copyIfStale();
}

}  // namespace tarnwel::matterbridge
