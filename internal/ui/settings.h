#pragma once

#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/log.h"
#include "internal/ui/values.h"

// The options that the web page changes. What it saves counts from the next start on, for those
// that the command line doesn't give. Options are named as there: "bridge-port".
namespace tarnwel::ui {

inline constexpr std::string_view SettingsFile = "config.json";  // in the state directory

// What was saved of the settings, the content of "config.json".
struct Settings {
    ui::Values Values;
    std::set<std::string, std::less<>> Saved;  // the options whose values are in the file

    // What in the file was mistyped or unknown, and so counts as not saved.
    std::vector<std::string> Faults;
    std::set<std::string, std::less<>> Lost;  // the options whose values were mistyped

    struct Applied {
        ui::Values Values;
        Problems LeftOut;  // saved values that don't fit, which stay as they were
    };
    // The running values with what is saved in their place, but for the given options. The start
    // and the page use it alike, so that they never disagree on what a restart changes.
    Applied Apply(const ui::Values& running, const std::set<std::string>& given) const;
    // These settings with the values of those options saved in them.
    Settings with(const ui::Values& values, const std::vector<std::string>& options) const;
};

// No settings when there is no file.
Result<Settings> LoadSettings(const std::string& path);
// Replaces the file. While the program runs, change it through the two below, which lose nothing
// that another thread saves meanwhile.
Result<void> SaveSettings(const std::string& path, const Settings& settings);

// Saves the values of these options beside what is saved already, and the counts that the file has
// lost. A file with faults is kept as "config.json.bad", and they are returned.
Result<std::vector<std::string>> SaveValues(const std::string& stateFolder, const Values& values,
                                            const std::vector<std::string>& options,
                                            const Logf& logf);

// Saves the count of one kind of accessories ("timers"), unless as many are saved already.
Result<void> SaveCount(const std::string& stateFolder, std::string_view option, int count);

}  // namespace tarnwel::ui
