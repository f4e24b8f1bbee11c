#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "internal/driver/driver.h"
#include "internal/driver/kit/saved.h"

namespace tarnwel::driver {

// The record as JSON, without the members of these names at any depth.
std::string EncodeWithout(const std::vector<std::string_view>& names, json::Value record);

// The records of a driver's list, for its row in the table. `renewed` names members that need no
// restart: a running driver saves them itself or reads them from the file at once, such as tokens.
template <class T>
std::vector<SavedEntry> Entries(const SavedList<T>& saved, const accounts::Lists& lists,
                                SavedEntry (*describe)(const T&),
                                const std::vector<std::string_view>& renewed = {}) {
    return saved.Rows(lists, [&](const T& record) {
        auto entry = describe(record);
        entry.Record = EncodeWithout(renewed, json::Write(record));
        return entry;
    });
}

}  // namespace tarnwel::driver
