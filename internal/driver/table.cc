#include "internal/driver/table.h"

#include <algorithm>

#include "base/text.h"
#include "platform/files/files.h"
#include "platform/http/client.h"

namespace tarnwel::driver {
namespace {

const Driver* named(const std::vector<Driver>& rows, std::string_view name) {
    const auto found = std::ranges::find(rows, name, &Driver::Name);
    return found == rows.end() ? nullptr : &*found;
}

void addHints(discover::Hints& hints, const Driver& row, std::string_view driver) {
    for (const auto prefix : row.MACs) hints.AddBrand(prefix, row.Brand, driver);
    for (const auto type : row.Services) hints.AddService(type, row.Brand, driver);
}

}  // namespace

size_t Place(const Order& order, std::string_view name) {
    return static_cast<size_t>(std::ranges::find(order, name) - order.begin());
}

const Driver* Table::Find(std::string_view name) const { return named(Drivers, name); }

const Driver* Table::FindAbsent(std::string_view name) const { return named(Absent, name); }

std::vector<const Driver*> Table::In(const Order& order) const {
    std::vector<const Driver*> rows;
    rows.reserve(Drivers.size());
    for (const auto& row : Drivers) rows.push_back(&row);
    std::ranges::stable_sort(rows, {}, [&](const Driver* row) {
        return std::pair(Place(order, row->Name), LowerCase(row->Brand));
    });
    return rows;
}

std::vector<std::string> Table::Names() const {
    std::vector<std::string> names;
    for (const auto& row : Drivers) {
        if (!row.CamerasOnly) names.emplace_back(row.Name);
    }
    for (const auto& row : Absent) names.emplace_back(row.Name);
    std::ranges::sort(names, {}, [&](const std::string& name) {
        return std::pair(Place(Orders.Names, name), std::string_view(name));
    });
    return names;
}

discover::Hints Table::Hints() const {
    discover::Hints hints;
    for (const auto& row : Drivers) addHints(hints, row, row.Name);
    for (const auto& row : Absent) addHints(hints, row, "");
    for (const auto& [prefix, brand] : OtherBrands) hints.AddBrand(prefix, brand, "");
    return hints;
}

void Table::FillOurs(const accounts::Lists& accounts, discover::Ours& ours) const {
    for (const auto* row : In({})) {
        if (accounts.Holds(row->Name)) ours.Accounts.emplace(row->Name);
        if (row->Linked != nullptr) row->Linked(accounts, ours);
    }
}

World Table::Open(const std::string& stateDir, Clock& clock, Logf logf, std::string dirArg) const {
    const auto folder = files::Join(stateDir, "bridge");
    return {
        .Dir = folder,
        .DirArg = std::move(dirArg),
        .File = accounts::File(folder, clock, {Orders.Keys.begin(), Orders.Keys.end()}),
        .NewClient = [](const http::ClientOptions& options) { return http::NewClient(options); },
        .Logf = std::move(logf),
    };
}

}  // namespace tarnwel::driver
