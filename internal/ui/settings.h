#pragma once

#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/log.h"
#include "internal/helper/counts.h"
#include "platform/json/record.h"

// The options that the web page changes. What it saves counts from the next start on, for those
// that the command line doesn't give. Options are named as there: "bridge-port".
namespace tarnwel::ui {

inline constexpr std::string_view SettingsFile = "config.json";  // in the state directory

inline constexpr size_t MaxName = 32;  // octets
inline constexpr int MaxPort = 65535;
inline constexpr int MaxCameraPicture = 60;
inline constexpr int UsualHistoryHours = 48;
inline constexpr int MaxHistoryHours = 168;

// What is wrong with settings, for people, by option.
using Problems = std::map<std::string, std::string>;

// The settings in force.
struct Values : helper::Counts {
    std::string Name;
    std::string TimeZone;  // "": the system's
    std::string Ntfy;      // the topic's address; "": none
    std::string NtfyToken;
    bool Bridge = false;
    int BridgePort = 0;
    bool Discover = false;
    int CameraPicture = 0;  // minutes
    bool CheckUpdates = false;
    int HistoryHours = 0;

    bool operator==(const Values&) const = default;

    Problems Check() const;
    Duration History() const;  // HistoryHours within its limits; the usual ones for none
};

// What was saved of them, the content of "config.json".
struct Settings {
    std::optional<std::string> Name;
    std::optional<std::string> TimeZone;
    std::optional<int> Timers;
    std::optional<int> Alerts;
    std::optional<int> Dates;
    std::optional<int> Numbers;
    std::optional<int> Modes;
    std::optional<int> Counters;
    std::optional<int> Started;
    std::optional<int> Hooks;
    std::optional<int> Weather;
    std::optional<int> Compares;
    std::optional<int> Sensors;
    std::optional<std::string> Ntfy;
    std::optional<std::string> NtfyToken;
    std::optional<bool> Bridge;
    std::optional<int> BridgePort;
    std::optional<bool> Discover;
    std::optional<int> CameraPicture;
    std::optional<bool> CheckUpdates;
    std::optional<int> HistoryHours;

    // What in the file was mistyped or unknown, and so counts as not saved.
    std::vector<std::string> Faults;
    std::set<std::string, std::less<>> Lost;  // the options whose values were mistyped

    struct Applied {
        ui::Values Values;
        Problems LeftOut;  // saved values that don't fit, which stay as they were
    };
    // The running values with what is saved in their place, but for the given options. The start
    // and the page use it alike, so that they never disagree on what a restart changes.
    Applied Apply(const Values& running, const std::set<std::string>& given) const;
    // These settings with the values of those options saved in them.
    Settings with(const Values& values, const std::vector<std::string>& options) const;
};
void Describe(json::Fields& fields, Settings& settings);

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

// The kinds of accessories that there are only on demand, as the page offers them.
struct MoreKind {
    const char* Flag;  // the option
    const char* Label;
    const char* Hint;
    int helper::Counts::*Of;

    int Max() const { return helper::countOption::Of(Of).Max; }
};
extern const MoreKind moreKinds[8];

}  // namespace tarnwel::ui
