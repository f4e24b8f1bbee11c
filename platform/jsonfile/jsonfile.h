#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "platform/files/files.h"
#include "platform/json/record.h"

// Keeps records (see json/record.h) in files, one record each.
namespace tarnwel::jsonfile {

// The file could be read but doesn't hold the record. The error's text is "PATH: what is wrong".
inline constexpr ErrorKind ErrDamaged{"damaged file"};

struct Style {
    json::Layout Layout = json::Indented;
    bool FinalLineFeed = true;
    files::Rights Rights = files::Rights::Keep;
};

Result<json::Value> parseValue(std::string_view text, const json::Rules& rules);
Result<std::optional<json::Value>> loadValue(const std::string& path, const json::Rules& rules);
Result<void> saveValue(const std::string& path, const json::Value& value, const Style& style);
Error damaged(const std::string& path, const Error& why);

// Reads the file into a record that holds its defaults. Returns false, without an error, when there
// is no file.
template <class T>
Result<bool> LoadInto(const std::string& path, T& record,
                      const json::Rules& rules = json::Lenient) {
    TRY(const auto value, loadValue(path, rules));
    if (!value) return false;
    if (const auto read = json::Read(*value, record, rules); !read) {
        return damaged(path, read.error());
    }
    return true;
}

// The file's record, or T{} when there is no file.
template <class T>
Result<T> Load(const std::string& path, const json::Rules& rules = json::Lenient) {
    T record{};
    TRY(LoadInto(path, record, rules));
    return record;
}

// Decodes the content of a file. Unlike json::DecodeInto it refuses null, which would replace all
// that was saved by defaults.
template <class T>
Result<void> DecodeInto(std::string_view text, T& record,
                        const json::Rules& rules = json::Lenient) {
    TRY(const auto value, parseValue(text, rules));
    return json::Read(value, record, rules);
}

// Replaces the file in one step, as files::Write does. Its folder must exist.
template <class T>
Result<void> Save(const std::string& path, const T& record, const Style& style = {}) {
    return saveValue(path, json::Write(record), style);
}

// The same, but only if the record differs from `saved`, the file's content.
template <class T>
Result<void> SaveChange(const std::string& path, T record, T& saved) {
    if (record == saved) return {};
    TRY(Save(path, record));
    saved = std::move(record);
    return {};
}

}  // namespace tarnwel::jsonfile
