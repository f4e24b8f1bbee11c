#pragma once

#include <vector>

#include "internal/driver/driver.h"
#include "internal/driver/kit/saved.h"

namespace tarnwel::driver {

// The records of a driver's list, for its row in the table. `forget` empties what needs no restart:
// what a running driver saves itself, or takes over once somebody has added the device again, such
// as its password. It keeps what the running driver finds the record by.
template <class T, class Function = void (*)(T&)>
std::vector<SavedEntry> Entries(
    const SavedList<T>& saved, const accounts::Lists& lists, SavedEntry (*describe)(const T&),
    Function forget = [](T&) {}) {
    return saved.Rows(lists, [&](T record) {
        auto entry = describe(record);
        forget(record);
        entry.Record = json::Encode(record);
        return entry;
    });
}

}  // namespace tarnwel::driver
