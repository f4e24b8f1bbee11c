/*
 * Gives entries and their statuses the forms in which they leave the program: JSON, a short line,
 * and a table for a terminal. Status texts come from one array, used in both directions. Table
 * cells go through padded, fitted or printable, which replace control characters, because devices
 * choose these texts themselves.
 */
#include "internal/discover/entry.h"

#include <algorithm>
#include <array>

#include "base/text.h"
#include "base/utf8.h"

namespace tarnwel::discover {
namespace {

// The order must match the enum Status: Text uses the status as an index, and FromJson turns a
// position back into a status.
constexpr std::array<std::string_view, 7> statusTexts = {
    "pair-directly", "can-bridge", "needs-account", "bridged",
    "in-home",       "other-home", "unsupported"};

// Keeps the bar free as the separator in Short: the model "P|1" is shown as "P/1".
std::string withoutBars(std::string text) {
    std::ranges::replace(text, '|', '/');
    return text;
}

// Replaces everything that a terminal would take as a command.
std::string printable(std::string_view text) {
    std::string shown;
    while (!text.empty()) {
        const auto character = FirstCharacters(text, 1);
        // One character takes the place of one, so widths counted on the raw text hold for the
        // shown text too.
        shown += HasControl(character) || !IsUtf8(character) ? "\uFFFD" : character;
        text.remove_prefix(character.size());
    }
    return shown;
}

std::string padded(std::string_view text, size_t width) {
    // The min keeps the unsigned subtraction from wrapping round when the text is wider than the
    // column; such a text is shown whole.
    return printable(text) + std::string(width - std::min(width, CountCharacters(text)), ' ');
}

std::string fitted(std::string_view text, size_t width) {
    if (CountCharacters(text) <= width) return padded(text, width);
    // Cuts before replacing, and leaves one column for the ellipsis, so width must be at least 1.
    return printable(FirstCharacters(text, width - 1)) + "…";
}

std::string row(std::string_view status, const Entry& entry) {
    // The address is padded but not cut, so a long IPv6 address moves the model to the right
    // instead of losing digits.
    return Format("{} {} {} {} {} {}\n", padded(status, 14), fitted(entry.Name, 28),
                  fitted(entry.Brand, 18), fitted(entry.Kind, 22), padded(entry.Addr, 16),
                  printable(entry.Model));
}

}  // namespace

std::string_view Text(Status status) { return statusTexts.at(static_cast<size_t>(status)); }

json::Value ToJson(const Status& status) { return std::string(Text(status)); }

Result<void> FromJson(const json::Value& from, Status& status) {
    std::string text;
    TRY(json::Read(from, text));
    const auto* found = std::ranges::find(statusTexts, text);
    // An unknown text leaves status as it was.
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

// For writing only.
void Describe(json::Fields& fields, Discovery& discovery) {
    // A zero time means that no scan has ended yet, so the field is left out.
    if (discovery.At != WallTime()) fields("at", discovery.At);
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
