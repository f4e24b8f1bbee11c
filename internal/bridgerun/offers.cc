/*
 * Gathers what the drivers offer the web page. Cards, AccountList and ConfigFiles ask the drivers
 * one by one and pass the answers through `merged`, which sorts them by the table's order for that
 * kind of list. DeviceSettings collects the device pages once, then sends each call to a driver by
 * the start of the key. A null function in a driver's row means that it has nothing of that sort,
 * so it is tested before the call.
 */
#include "internal/bridgerun/offers.h"

#include <algorithm>
#include <map>
#include <memory>

#include "base/text.h"
#include "internal/bridge/children.h"
#include "internal/matterbridge/source.h"
#include "platform/files/files.h"

namespace tarnwel::bridgerun {
namespace {

// Merges the offers of several drivers into one list, by the drivers' places in the order.
template <class T>
class merged {
public:
    explicit merged(const driver::Order& order) : order(order) {}

    void Add(std::string_view owner, std::vector<T> more) {
        // The place is the sort key of the whole batch, so the items of one owner stay together
        // unless another owner has the same place.
        const size_t place = driver::Place(order, owner);
        for (auto& item : more) byPlace.emplace(place, std::move(item));
    }

    std::vector<T> List() const {
        std::vector<T> list;
        for (const auto& [place, item] : byPlace) list.push_back(item);
        return list;
    }

private:
    // Held by reference: the order must live as long as this object, as those inside the driver
    // table do.
    const driver::Order& order;
    std::multimap<size_t, T> byPlace;  // those of one place keep the order of Add
};

// What a driver's devices are called on the page.
std::string kindOf(const driver::Driver& row, const driver::World& world) {
    // The name of the first card wins, then the title of the first file, then the brand. Either
    // list may be empty, so front() needs the tests.
    const auto cards =
        row.Integration == nullptr ? std::vector<cards::Integration>() : row.Integration(world);
    if (!cards.empty()) return cards.front().Name;
    const auto files = row.Files == nullptr ? std::vector<cards::ConfigFile>() : row.Files();
    return files.empty() ? std::string(row.Brand) : files.front().Title;
}

bool hasDevices(const driver::Driver& row, const driver::World& world,
                const accounts::Lists& lists) {
    const auto isThere = [&](const cards::ConfigFile& file) {
        return files::Exists(files::Join(world.Dir, file.Name));
    };
    // A driver counts as present if the accounts file holds records of it or if one of its own
    // files exists in world.Dir.
    return lists.Holds(row.Name) ||
           (row.Files != nullptr && std::ranges::any_of(row.Files(), isThere));
}

// The drivers that "bridges.json" and "matter.json" name, as kinds of devices.
cards::Field kindsField(const driver::Table& table, const driver::World& world,
                        const std::string& note = "") {
    return {.Key = "drivers",
            .Label = "Show the devices of",
            .Help = "These are the kinds that you have." + note,
            .Kind = cards::Kind::Lines,
            .Choices = [&table, world] {
                // This runs when the page asks for the choices, so new devices appear without
                // building the form again. If the accounts can't be read, they count as empty, and
                // just the drivers with a file on disk are offered.
                const auto lists = world.File.Load().value_or(accounts::Lists());
                std::vector<cards::Option> kinds;
                for (const auto* row : table.In({})) {
                    if (row->CamerasOnly || !hasDevices(*row, world, lists)) continue;
                    kinds.push_back({std::string(row->Name), kindOf(*row, world)});
                }
                return kinds;
            }};
}

cards::ConfigFile childrenFile(const driver::Table& table, const driver::World& world) {
    // The keys "bridges", "name", "port" and "drivers" must be those that Describe uses for
    // Children and Child, or the form would write a file that doesn't fit the parser. A port left
    // out stays 0, which is any free one.
    const cards::List bridges{
        .Key = "bridges",
        .Title = "Child bridges",
        .Item = "bridge",
        .Help =
            "Each kind of device may be on one bridge at most; the rest stay on the main "
            "bridge.",
        .Fields = {{"name", "Name",
                    "Its name in Home and its folder: renaming it makes a new bridge."},
                   {"port", "TCP port", "Empty for any free port.", cards::Kind::Int},
                   kindsField(table, world)},
    };
    return {
        .Name = "bridges.json",
        .Title = "Child bridges",
        .About =
            "Bridges of their own for some drivers, each paired in Home on its own with the main "
            "bridge's code. Moving a driver here (or back) makes its accessories new to Home: add "
            "them again and fix their automations.",
        .Check = [names = table.Names()](std::string_view content) -> Result<void> {
            // LoadChildren uses this parser too, so the page refuses clashing names, ports and
            // drivers before the start meets them. The parsed bridges are dropped; just the error
            // matters.
            TRY(bridge::ParseChildren(content, names));
            return {};
        },
        .Form = cards::Form{.Lists = {bridges}},
    };
}

cards::ConfigFile mirrorFile(const driver::Table& table, const driver::World& world) {
    return {
        .Name = std::string(matterbridge::ConfigFile),
        .Title = "Matter bridge",
        .About =
            "Shows these drivers' contact, motion, leak and temperature sensors, switches, outlets "
            "and lights on the helper's Matter bridge too, for Google Home, Alexa or SmartThings. "
            "If Apple Home has both the HomeKit bridge and the helper, it shows them twice. "
            "Endpoint numbers are kept in matter-ids.json. Restart to apply.",
        .Check = [names = table.Names()](std::string_view content) -> Result<void> {
            // The check goes by all names in the table, while the form offers just the kinds that
            // are present. A file may thus name a driver that has no devices yet.
            TRY(matterbridge::Parse(content, names));
            return {};
        },
        .Form = cards::Form{.Fields = {kindsField(
                                table, world,
                                " Televisions, receivers and the Xbox show nothing there.")}},
    };
}

// The device pages of each driver that has some.
using devicePages = std::vector<std::pair<std::string_view, cards::DeviceSettings>>;

// Without functions when no driver has pages for the device.
cards::DeviceSettings pagesOf(const devicePages& all, std::string_view key) {
    for (const auto& [driver, pages] : all) {
        // The whole part before the first ":" must match: "fans:1" isn't for "fan", and
        // "lamp:fan:1" is for "lamp". Without a ":", find gives npos and the whole key is
        // compared.
        if (driver == key.substr(0, key.find(':'))) return pages;
    }
    return {};
}

}  // namespace

std::vector<cards::Integration> Cards(const driver::Table& drivers, const driver::World& world) {
    merged<cards::Integration> all(drivers.Orders.Cards);
    // "remove" is no driver but a name that the order of cards can use to place this card.
    // "bridge" does the same among the files.
    all.Add("remove", {RemovalCard(drivers, world)});
    for (const auto* row : drivers.In({})) {
        if (row->Integration != nullptr) all.Add(row->Name, row->Integration(world));
    }
    return all.List();
}

std::vector<cards::Account> AccountList(const driver::Table& drivers, const driver::World& world) {
    // Read once for all drivers, so that the rows show one state of the file.
    const auto lists = world.File.Load();
    if (!lists) return {{.Kind = "Error", .Name = lists.error().Text()}};
    merged<cards::Account> all(drivers.Orders.Accounts);
    for (const auto* row : drivers.In({})) {
        all.Add(row->Name, AccountsOf(*row, *lists));
    }
    return all.List();
}

std::vector<cards::ConfigFile> ConfigFiles(const driver::Table& drivers,
                                           const driver::World& world) {
    merged<cards::ConfigFile> all(drivers.Orders.Files);
    all.Add("bridge", {childrenFile(drivers, world), mirrorFile(drivers, world)});
    for (const auto* row : drivers.In({})) {
        if (row->Files != nullptr) all.Add(row->Name, row->Files());
    }
    // Absent drivers stand in a list of their own and need a second loop. Their files are still
    // offered.
    for (const auto& row : drivers.Absent) {
        if (row.Files != nullptr) all.Add(row.Name, row.Files());
    }
    return all.List();
}

std::string SettingsPage(const driver::Table& drivers, std::string_view maker,
                         std::string_view model) {
    // The first driver in the table that returns a file name wins, so the order of the table
    // decides if two know the same model.
    for (const auto& row : drivers.Drivers) {
        const auto file = row.FileOf != nullptr ? row.FileOf(maker, model) : "";
        if (!file.empty()) return Format("/files/{}", file);
    }
    return "";
}

cards::DeviceSettings DeviceSettings(const driver::Table& drivers, const driver::World& world) {
    // The three functions below share these pages, and the shared pointer keeps them alive after
    // the return. Each driver's Pages is called once, here, and not on each request.
    const auto all = std::make_shared<devicePages>();
    for (const auto* row : drivers.In(drivers.Orders.Cameras)) {
        if (row->Pages != nullptr) all->emplace_back(row->Name, row->Pages(world));
    }
    return {
        .List =
            [all] {
                std::vector<cards::DeviceRef> devices;
                for (const auto& [driver, pages] : *all) {
                    // A driver may fill in just some of the three functions. Calling an empty
                    // std::function would throw, so each is tested first.
                    if (pages.List) std::ranges::move(pages.List(), std::back_inserter(devices));
                }
                return devices;
            },
        .Page =
            [all](const std::string& key) {
                // The driver gets the key with its own name still in front. An unknown driver and
                // one without this function look the same to the caller: nothing here, an error in
                // Save.
                const auto page = pagesOf(*all, key).Page;
                return page ? page(key) : std::nullopt;
            },
        .Save =
            [all](const std::string& key, const json::Value& values) {
                const auto save = pagesOf(*all, key).Save;
                return save ? save(key, values) : Error("no device " + key);
            },
    };
}

}  // namespace tarnwel::bridgerun
