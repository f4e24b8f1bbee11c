#pragma once

#include <algorithm>
#include <functional>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "base/plural.h"
#include "internal/driver/world.h"

namespace tarnwel::driver {

// A driver's list in the accounts file, of records that have a json::Describe:
//
//     inline constexpr driver::SavedList<Account> Accounts{"lamp"};
template <class T>
struct SavedList {
    using List = std::vector<T>;

    std::string_view Key;  // the driver's name

    Result<List> In(const accounts::Lists& lists) const { return lists.Get<T>(Key); }

    Result<List> Load(const World& world) const {
        TRY(const auto lists, world.File.Load());
        return In(lists);
    }

    // The result of `row` for each record; empty when the list is malformed.
    template <class Function>
    auto Rows(const accounts::Lists& lists, Function row) const {
        std::vector<std::invoke_result_t<Function, const T&>> rows;
        for (const auto& record : In(lists).value_or(List())) rows.push_back(row(record));
        return rows;
    }

    // See accounts::File::Change.
    Result<void> Update(const World& world, const std::function<Result<void>(List&)>& edit) const {
        return world.File.Change([&](accounts::Lists& lists) -> Result<void> {
            TRY(auto list, In(lists));
            TRY(edit(list));
            lists.Set(Key, list);
            return {};
        });
    }

    // Saves the record in place of the first one that is the `same`, or else at the end. `inherit`
    // may first copy values from the old one. Returns the saved record.
    Result<T> Put(const World& world, T record, const std::function<bool(const T& saved)>& same,
                  const std::function<void(T& record, const T& saved)>& inherit = {}) const {
        TRY(Update(world, [&](List& list) -> Result<void> {
            const auto saved = std::ranges::find_if(list, same);
            if (saved == list.end()) {
                list.push_back(record);
                return {};
            }
            if (inherit) inherit(record, *saved);
            *saved = record;
            return {};
        }));
        return record;
    }

    // A card's Status: "Already set up: 2 lamps. NOTE". Empty if nothing is saved or `describe`
    // returns "".
    std::function<std::string()> Status(const World& world,
                                        std::function<std::string(const List&)> describe,
                                        std::string_view note) const {
        return [self = *this, world, describe = std::move(describe), note = std::string(note)] {
            const auto list = self.Load(world);
            const auto what = list && !list->empty() ? describe(*list) : "";
            return what.empty() ? what : "Already set up: " + what + ". " + note;
        };
    }
};

// Status text for cards that sign in to accounts: "1 account linked, with 2 devices".
inline std::string LinkedText(size_t accounts, size_t devices) {
    const auto linked = Plural(accounts, "account", "accounts") + " linked";
    return devices == 0 ? linked : linked + ", with " + Plural(devices, "device", "devices");
}
inline constexpr std::string_view LinkedNote =
    "Signing in to the same account again only updates its settings and devices; a different "
    "account is added beside it.";

}  // namespace tarnwel::driver
