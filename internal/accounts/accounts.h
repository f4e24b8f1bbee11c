#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/clock.h"
#include "platform/json/record.h"

// "accounts.json" in the bridge folder: every saved account and device, in one list for each
// driver. The drivers define the records. Lists that no driver reads are kept unchanged.
namespace tarnwel::accounts {

// Change fails with one of these; any other error is the edit's. The error's text names its cause.
inline constexpr ErrorKind ErrUnreadable{"accounts.json can't be read"};
inline constexpr ErrorKind ErrUnsaved{"accounts.json can't be saved"};

// The content of the file.
class Lists {
public:
    // Empty when there is no such list.
    template <class T>
    Result<std::vector<T>> Get(std::string_view key) const {
        std::vector<T> list;
        const auto read = json::Read(raw(key), list, {.AnyCase = true});
        if (!read) return malformed(key, read.error());
        return list;
    }

    // An empty list leaves the file.
    template <class T>
    void Set(std::string_view key, const std::vector<T>& list) {
        setRaw(key, json::Write(list));
    }

    bool Holds(std::string_view key) const;         // false for null and for an empty list
    void Drop(std::string_view key, size_t index);  // removes one record, if it exists

private:
    friend class File;

    const json::Value& raw(std::string_view key) const;
    void setRaw(std::string_view key, json::Value list);
    static Error malformed(std::string_view key, const Error& why);

    std::map<std::string, json::Value, std::less<>> byKey;
};

// Cheap to copy; any thread may call it.
class File {
public:
    // The keys in `leading` are read in any letter case and written first, in this order; all
    // others follow in the order of their names. `clock` must outlive the file.
    File(std::string folder, Clock& clock, std::vector<std::string> leading = {});

    Result<Lists> Load() const;  // a missing file has no lists
    // Loads, edits and saves while no other thread or process does. A failure leaves the file
    // unchanged. `edit` must not wait for anything.
    Result<void> Change(const std::function<Result<void>(Lists&)>& edit) const;

private:
    struct shared;

    Result<Lists> parse(std::string_view text) const;
    std::string encode(Lists lists) const;

    std::shared_ptr<shared> file;
};

}  // namespace tarnwel::accounts
