/*
 * Moves JSON values between files and memory for the templates of the header. Loading reads,
 * parses and refuses null; saving encodes and writes the whole text.
 */
#include "platform/jsonfile/jsonfile.h"

#include <utility>

namespace tarnwel::jsonfile {

Result<json::Value> parseValue(std::string_view text, const json::Rules& rules) {
    TRY(auto value, json::Parse(text, rules));
    if (value.IsNull()) return Error("null where a record belongs");
    return value;
}

Result<std::optional<json::Value>> loadValue(const std::string& path, const json::Rules& rules) {
    const auto text = files::Read(path);
    // Only a missing file gives an empty optional. Other read errors are passed on as they are,
    // and just unusable content becomes ErrDamaged.
    if (!text && Is(text.error(), system::ErrNotFound)) return std::optional<json::Value>();
    if (!text) return text.error();
    auto value = parseValue(AsText(*text), rules);
    if (!value) return damaged(path, value.error());
    return std::optional(*std::move(value));
}

Result<void> saveValue(const std::string& path, const json::Value& value, const Style& style) {
    std::string text = json::Encode(value, style.Layout);
    if (style.FinalLineFeed) text += '\n';
    return files::Write(path, AsBytes(text), style.Rights);
}

Error damaged(const std::string& path, const Error& why) {
    return {path + ": " + why.Text(), why, ErrDamaged};
}

}  // namespace tarnwel::jsonfile
