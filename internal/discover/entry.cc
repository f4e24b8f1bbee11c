#include "internal/discover/entry.h"

#include <algorithm>
#include <array>

#include "base/text.h"

namespace tarnwel::discover {
namespace {

constexpr std::array<std::string_view, 7> statusTexts = {
    "pair-directly", "can-bridge", "needs-account", "bridged",
    "in-home",       "other-home", "unsupported"};

std::string withoutBars(std::string text) {
    std::ranges::replace(text, '|', '/');
    return text;
}

// The characters of a stranger's text, with none that a terminal would take as a command.
std::vector<std::string> characters(std::string_view text) {
    std::vector<std::string> all;
    for (const char octet : ToUtf8(text)) {
        if ((octet & 0xc0) != 0x80) all.emplace_back();
        all.back() += octet;
    }
    for (auto& one : all) {
        if (one < " " || one == "\x7f" || (one >= "\u0080" && one <= "\u009f")) one = "\uFFFD";
    }
    return all;
}

enum class tooLong : uint8_t { cut, kept };

std::string cell(std::string_view text, size_t width, tooLong rule) {
    auto shown = characters(text);
    if (shown.size() > width && rule == tooLong::cut) {
        shown.resize(width);
        shown.back() = "…";
    }
    shown.resize(std::max(shown.size(), width), " ");
    std::string joined;
    for (const auto& one : shown) joined += one;
    return joined;
}

std::string row(std::string_view status, const Entry& entry) {
    return Format("{} {} {} {} {} {}\n", cell(status, 14, tooLong::kept),
                  cell(entry.Name, 28, tooLong::cut), cell(entry.Brand, 18, tooLong::cut),
                  cell(entry.Kind, 22, tooLong::cut), cell(entry.Addr, 16, tooLong::kept),
                  cell(entry.Model, 0, tooLong::kept));
}

}  // namespace

std::string_view Text(Status status) { return statusTexts.at(static_cast<size_t>(status)); }

json::Value ToJson(const Status& status) { return std::string(Text(status)); }

Result<void> FromJson(const json::Value& from, Status& status) {
    std::string text;
    TRY(json::Read(from, text));
    const auto* found = std::ranges::find(statusTexts, text);
    if (found == statusTexts.end()) return Error("discover: no such status: " + Quote(text));
    status = static_cast<Status>(found - statusTexts.begin());
    return {};
}

std::string Entry::Short() const {
    return Format("{}|{}|{}|{}|{}", withoutBars(Kind), withoutBars(Brand), withoutBars(Model),
                  Text(Status), withoutBars(Key));
}

void Describe(json::Fields& fields, Entry& entry) {
    fields("key", entry.Key);
    fields("kind", entry.Kind);
    fields("name", entry.Name, json::OmitEmpty);
    fields("brand", entry.Brand, json::OmitEmpty);
    fields("model", entry.Model, json::OmitEmpty);
    fields("addr", entry.Addr, json::OmitEmpty);
    fields("mac", entry.MAC, json::OmitEmpty);
    fields("status", entry.Status);
    fields("sources", entry.Sources);
    fields("driver", entry.Driver, json::OmitEmpty);
}

void Describe(json::Fields& fields, Discovery& discovery) {
    fields("at", discovery.At, json::OmitEmpty);
    fields("running", discovery.Running);
    fields("devices", discovery.Devices);
}

std::string Table(const std::vector<Entry>& entries) {
    std::string table = row(
        "STATUS",
        {.Kind = "KIND", .Name = "NAME", .Brand = "BRAND", .Model = "MODEL", .Addr = "ADDRESS"});
    for (const auto& entry : entries) table += row(Text(entry.Status), entry);
    return table;
}

}  // namespace tarnwel::discover
