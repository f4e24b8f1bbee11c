/*
 * Turns the results of one scan into a sorted list of devices. Classify makes its passes in a
 * fixed order, because a later finding can join just what is listed by then. fromMDNS turns a
 * service into an entry or drops it, with a helper for each of the HomeKit and Matter kinds.
 * deviceList holds the entries and finds them again by IPv4 address or by MAC. Neighbours come
 * last, so that a known account or a maker's prefix can correct an entry that the services began.
 */
#include <algorithm>
#include <charconv>
#include <deque>
#include <map>

#include "base/text.h"
#include "internal/discover/scan.h"

// One device is heard in several ways, and its IPv4 address ties them together. HomeKit and Matter
// services decide most about what a person can do, so each of them makes an entry of its own. Other
// services, SSDP answers and neighbours then join the entry with their address, or make a new one.

namespace tarnwel::discover {
namespace {

constexpr std::pair<int64_t, std::string_view> categories[] = {
    {1, "other"},         {2, "bridge"},           {3, "fan"},
    {4, "garage door"},   {5, "lightbulb"},        {6, "door lock"},
    {7, "outlet"},        {8, "switch"},           {9, "thermostat"},
    {10, "sensor"},       {11, "security system"}, {12, "door"},
    {13, "window"},       {14, "window covering"}, {15, "programmable switch"},
    {17, "camera"},       {18, "video doorbell"},  {19, "air purifier"},
    {20, "heater"},       {21, "air conditioner"}, {22, "humidifier"},
    {23, "dehumidifier"}, {28, "sprinkler"},       {29, "faucet"},
    {30, "shower"},       {31, "television"},      {32, "remote"},
};
constexpr int64_t notPairedFlag = 1;  // of a HomeKit accessory's "sf"

// The facts of a service besides its name, and their keys in its TXT record.
struct serviceFacts {
    std::string_view word;
    std::string_view brand;
    std::string_view nameKey;
    std::string_view modelKey;
};
// An empty key means that the TXT record isn't asked for that fact. A service that isn't listed
// here still makes an entry, with its label as the name.
constexpr serviceFacts services[] = {
    {.word = "hap", .modelKey = "md"},
    {.word = "matterc", .nameKey = "DN"},
    {.word = "hue", .brand = "Philips Hue"},
    {.word = "shelly", .brand = "Shelly"},
    {.word = "airplay", .modelKey = "model"},
    {.word = "esphomelib", .brand = "ESPHome"},
    {.word = "googlecast", .brand = "Google Cast", .nameKey = "fn", .modelKey = "md"},
};

bool isAmong(const std::vector<std::string>& ids, std::string_view id) {
    return std::ranges::any_of(ids, [&](const auto& one) { return SameIgnoringCase(one, id); });
}

// A missing value and one that isn't a number both count as 0, so a broken "sf" reads as no flags
// set.
int64_t numberOrZero(const std::optional<std::string>& text) {
    return text ? ParseNumber(*text).value_or(0) : 0;
}

// Whole is asked before Accounts, so a driver found in both gives Bridged.
Status statusOfDriver(const std::string& driver, const Ours& ours) {
    if (driver.empty()) return Status::Unsupported;
    if (ours.Whole.contains(driver)) return Status::Bridged;
    return ours.Accounts.contains(driver) ? Status::CanBridge : Status::NeedsAccount;
}

std::optional<Entry> asHomeKit(Entry entry, const mdns::Instance& instance, const Ours& ours) {
    const auto id = instance.Get("id").value_or("");
    const auto flags = instance.Get("sf");
    // A record with neither "id" nor "sf" is dropped. An "sf" without a value is still present:
    // "sf=" on the label "Plug" gives an entry with the key "hap:Plug".
    if (id.empty() && !flags) return {};
    entry.Key = "hap:" + (id.empty() ? instance.Label() : UpperCase(id));
    const auto category = numberOrZero(instance.Get("ci"));
    // "ci=7" gives "hap outlet". A number that isn't in the table, such as 16, or a missing "ci"
    // leaves the kind at "hap".
    for (const auto& [number, name] : categories) {
        if (number == category) entry.Kind = Format("hap {}", name);
    }
    // This comes before the flags are read: the program's own bridge is Bridged even while its
    // "sf" says that it waits to be paired.
    if (isAmong(ours.HAPIDs, id)) {
        entry.Status = Status::Bridged;
        entry.Brand = "Tarnwel";
    } else {
        // Just the lowest bit counts: 5 & 1 is 1, so "sf=5" waits, while 4 & 1 is 0, so "sf=4" is
        // in a home.
        const bool waits = (numberOrZero(flags) & notPairedFlag) != 0;
        entry.Status = waits ? Status::PairDirectly : Status::InHome;
    }
    return entry;
}

// A Matter node is called "FABRIC-NODE", both in hexadecimal.
bool isOnOurFabric(std::string_view name, const Ours& ours) {
    const auto dash = name.find('-');
    if (dash == std::string_view::npos) return false;
    uint64_t fabric = 0;
    const auto [end, failure] = std::from_chars(name.data(), name.data() + dash, fabric, 16);
    // The number must fill the whole part before the dash. "abcx-02" stops at the x and fails, as
    // do an empty part and one too large for 64 bits. Comparing numbers makes leading zeros and
    // letter case irrelevant: "0000000000000abc" matches 0xabc.
    return failure == std::errc() && end == name.data() + dash &&
           std::ranges::find(ours.Fabrics, fabric) != ours.Fabrics.end();
}

std::optional<Entry> asMatterNode(Entry entry, const Ours& ours) {
    // The nodes named in ours give no entry. The name is still the service's label here, as the
    // table of services has no name key for "matter".
    if (isAmong(ours.MatterNodes, entry.Name)) return {};
    entry.Key = "matter:" + UpperCase(entry.Name);
    entry.Status = isOnOurFabric(entry.Name, ours) ? Status::InHome : Status::OtherHome;
    return entry;
}

std::optional<Entry> asCommissionable(Entry entry, const mdns::Instance& instance,
                                      const Ours& ours) {
    const bool isHere = std::ranges::any_of(instance.Addrs, [&](const net::Address& address) {
        return std::ranges::find(ours.Addresses, address) != ours.Addresses.end();
    });
    // Both must match to drop the entry. Another device may use the same discriminator, and
    // another program at this address may wait for pairing too.
    if (isHere && instance.Get("D") == ours.Discriminator) return {};
    // The key comes from the label, since entry.Name may already hold the "DN" text: "f00d" with
    // "DN=Lamp" is named Lamp but keeps the key "matterc:F00D".
    entry.Key = "matterc:" + UpperCase(instance.Label());
    entry.Status = Status::PairDirectly;
    if (const auto product = instance.Get("VP")) entry.Model = "VP " + *product;
    return entry;
}

// Builds a general entry first, then lets the HomeKit and Matter helpers replace its key and
// status, or drop it. An empty result means that the service isn't to be listed. The type must
// have at least one label, or at(0) throws.
std::optional<Entry> fromMDNS(const mdns::Instance& instance, const Ours& ours,
                              const Hints& hints) {
    auto word = LowerCase(instance.Type.Labels.at(0));
    if (word.starts_with('_')) word.erase(0, 1);
    Entry entry{.Key = word + ":" + LowerCaseUtf8(instance.Label()),
                .Kind = word,
                .Name = instance.Label(),
                .Sources = {"mdns:" + word}};
    if (const auto* facts = std::ranges::find(services, word, &serviceFacts::word);
        facts != std::end(services)) {
        entry.Brand = facts->brand;
        if (!facts->nameKey.empty()) entry.Name = instance.Get(facts->nameKey).value_or(entry.Name);
        if (!facts->modelKey.empty()) entry.Model = instance.Get(facts->modelKey).value_or("");
    }
    // These three return before the hints are asked, so a hint for one of these words has no
    // effect.
    if (word == "hap") return asHomeKit(std::move(entry), instance, ours);
    if (word == "matter") return asMatterNode(std::move(entry), ours);
    if (word == "matterc") return asCommissionable(std::move(entry), instance, ours);
    if (const auto* brand = hints.OfService(word)) {
        // The brand from the table above wins over the hint's, but driver and status come from the
        // hint in either case.
        if (entry.Brand.empty()) entry.Brand = brand->Name;
        entry.Driver = brand->Driver;
        entry.Status = statusOfDriver(brand->Driver, ours);
    }
    return entry;
}

bool speaksToHomes(const Entry& entry) {
    // The second prefix has no colon, so that it covers "matterc:" as well as "matter:".
    return entry.Key.starts_with("hap:") || entry.Key.starts_with("matter");
}

void addSource(Entry& entry, const std::string& source) {
    if (std::ranges::find(entry.Sources, source) == entry.Sources.end()) {
        entry.Sources.push_back(source);
    }
}

// What the account says wins. An empty name, model or kind leaves the old text, while brand and
// driver are replaced even by empty ones.
void markKnown(Entry& entry, const Known& known) {
    if (!known.Name.empty()) entry.Name = known.Name;
    if (!known.Model.empty()) entry.Model = known.Model;
    if (!known.Kind.empty()) entry.Kind = known.Kind;
    entry.Brand = known.Brand;
    entry.Driver = known.Driver;
    addSource(entry, "account");
    entry.Status = Status::Bridged;
}

void markBrand(Entry& entry, const Hints::Brand& brand, const Ours& ours) {
    if (entry.Brand.empty()) entry.Brand = brand.Name;
    if (!brand.Driver.empty()) entry.Driver = brand.Driver;
    const auto status = statusOfDriver(brand.Driver, ours);
    // A maker's prefix is weak evidence, so it replaces a status just when that is Unsupported, or
    // when the driver bridges all it serves. A valve that waits for pairing stays PairDirectly
    // although its driver needs an account.
    if (status == Status::Bridged || entry.Status == Status::Unsupported) entry.Status = status;
}

// The indexes point into the list's own entries, so entries are added but not erased, and the list
// must not be copied: the copy's indexes would point into the original.
class deviceList {
public:
    void Create(Entry entry, const std::vector<net::Address>& addresses) {
        auto& made = entries.emplace_back(std::move(entry));
        for (const auto& address : addresses) {
            // Other addresses aren't indexed, so two services that share just an IPv6 address stay
            // two entries.
            if (!address.Is4()) continue;
            if (made.Addr.empty()) made.Addr = address.Text();
            // The first entry to claim an address keeps it. A second HomeKit or Matter service
            // there gets its own entry, but later findings join the first.
            byAddress.try_emplace(address, &made);
        }
        if (made.Addr.empty() && !addresses.empty()) made.Addr = addresses.front().Text();
    }

    // A device that is already listed gains only the source and, if it has none, the brand.
    void Merge(Entry entry, const std::vector<net::Address>& addresses) {
        for (const auto& address : addresses) {
            if (auto* existing = find(byAddress, address)) {
                // The entry passed in must name a source, as front() is undefined on an empty
                // list. Its name, model and status are lost when it joins another.
                addSource(*existing, entry.Sources.front());
                if (existing->Brand.empty()) existing->Brand = entry.Brand;
                return;
            }
        }
        Create(std::move(entry), addresses);
    }

    void AddNeighbor(const net::Neighbor& neighbor, const Ours& ours, const Hints& hints) {
        const auto* brand = hints.OfMAC(neighbor.MAC);
        const auto known = ours.Devices.find(neighbor.MAC);
        auto* entry = find(byAddress, neighbor.IP);
        // The MAC ties a device's further addresses to its entry, such as an IPv6 address that
        // byAddress can't hold.
        if (entry == nullptr) entry = find(byMAC, neighbor.MAC);
        if (entry == nullptr) {
            // An unknown neighbour that no other pass has listed is left out, or the list would
            // fill with devices that nobody can name.
            if (brand == nullptr && known == ours.Devices.end()) return;
            Create({.Key = "mac:" + neighbor.MAC, .Kind = "arp"}, {neighbor.IP});
            entry = &entries.back();
        }
        byMAC[neighbor.MAC] = entry;
        entry->MAC = neighbor.MAC;
        addSource(*entry, "arp");
        if (known != ours.Devices.end()) {
            markKnown(*entry, known->second);
        } else if (brand != nullptr) {
            markBrand(*entry, *brand, ours);
        }
    }

    std::vector<Entry> Sorted() const {
        std::vector<Entry> sorted(entries.begin(), entries.end());
        std::ranges::stable_sort(sorted, {}, [](const Entry& entry) {
            // Statuses compare in the order in which the enum declares them. Equal names keep the
            // order in which they were found.
            return std::pair(entry.Status, LowerCaseUtf8(entry.Name));
        });
        return sorted;
    }

private:
    template <class Key>
    static Entry* find(const std::map<Key, Entry*>& index, const Key& key) {
        const auto found = index.find(key);
        return found == index.end() ? nullptr : found->second;
    }

    std::deque<Entry> entries;  // a deque keeps the addresses that the two indexes point to
    std::map<net::Address, Entry*> byAddress;
    std::map<std::string, Entry*> byMAC;
};

}  // namespace

std::vector<Entry> Classify(const Scan& scan, const Ours& ours, const Hints& hints) {
    deviceList devices;
    // Two passes over the same services, because they come in no fixed order: a HomeKit entry must
    // be in the index before another service from its address looks for it.
    for (const auto& instance : scan.MDNS) {
        auto entry = fromMDNS(instance, ours, hints);
        if (entry && speaksToHomes(*entry)) devices.Create(*std::move(entry), instance.Addrs);
    }
    for (const auto& instance : scan.MDNS) {
        auto entry = fromMDNS(instance, ours, hints);
        if (entry && !speaksToHomes(*entry)) devices.Merge(*std::move(entry), instance.Addrs);
    }
    for (const auto& answer : scan.SSDP) {
        devices.Merge({.Key = "ip:" + answer.From.Text(),
                       .Kind = "ssdp",
                       .Name = answer.Server.empty() ? answer.ST : answer.Server,
                       .Sources = {"ssdp"}},
                      {answer.From});
    }
    // IPv4 first, so that an entry made by a neighbour shows that address.
    auto neighbors = scan.Neighbors;
    std::stable_partition(neighbors.begin(), neighbors.end(),
                          [](const auto& one) { return one.IP.Is4(); });
    for (const auto& neighbor : neighbors) devices.AddNeighbor(neighbor, ours, hints);
    return devices.Sorted();
}

}  // namespace tarnwel::discover
