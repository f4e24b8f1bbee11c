/*
 * Reads the list of drivers to show in Matter: `Load` fetches the file's text and `Parse` checks
 * it against the known names, so a caller gets a fully checked list, an error, or nothing.
 */
#include "internal/matterbridge/config.h"

#include <algorithm>
#include <set>
#include <utility>

#include "base/text.h"
#include "platform/files/files.h"
#include "platform/jsonfile/jsonfile.h"

namespace tarnwel::matterbridge {

void Describe(json::Fields& fields, Config& config) { fields("drivers", config.Drivers); }

Result<Config> Parse(std::string_view text, const std::vector<std::string>& known) {
    Config config;
    const auto read = jsonfile::DecodeInto(text, config, json::Strict);
    if (!read) return Wrap(ConfigFile, read.error());
    std::set<std::string> seen;
    for (const auto& driver : config.Drivers) {
        if (std::find(known.begin(), known.end(), driver) == known.end()) {
            return Errorf("{}: no driver {}", ConfigFile, Quote(driver));
        }
        // The insertion fails for a name already in the set, so "a", "b", "a" is refused at the
        // third entry.
        if (!seen.insert(driver).second) {
            return Errorf("{}: {} listed twice", ConfigFile, driver);
        }
    }
    return config;
}

Result<std::optional<Config>> Load(const std::string& folder,
                                   const std::vector<std::string>& known) {
    const auto text = files::Read(files::Join(folder, ConfigFile));
    // Only a missing file counts as no configuration. Other read errors are passed on, so that an
    // unreadable file isn't mistaken for an absent one.
    if (!text && Is(text.error(), system::ErrNotFound)) return std::optional<Config>();
    if (!text) return text.error();
    TRY(auto config, Parse(AsText(*text), known));
    return std::optional(std::move(config));
}

}  // namespace tarnwel::matterbridge
