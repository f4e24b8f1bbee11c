#pragma once

#include <map>
#include <set>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/clock.h"
#include "base/log.h"
#include "internal/helper/counts.h"
#include "platform/html/html.h"

// The options that the web page changes. What it saves counts from the next start on, for those
// that the command line doesn't give. Options are named as there: "bridge-port".
namespace tarnwel::ui {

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

// A row of the table of settings: an option of the command line, a member of the saved file, and a
// field of the page's form.
struct Setting {
    struct Text {
        std::string Values::*Of;
        const char* Default;
        bool (*Allows)(const std::string& text);
        html::Literal Attributes = "";                    // of its input
        std::vector<std::string> (*Choices)() = nullptr;  // besides "", if there are any
    };
    struct Number {
        int Values::*Of;
        int Default;
        int Min;
        int Max;
    };
    struct Box {
        bool Values::*Of;
        bool Default;
    };

    const char* Option;  // "bridge-port"; also names the field
    const char* Key;     // in the file
    std::variant<Text, Number, Box> Value;
    // The option's help. The command line fills in {battery camera} and {first commands}, which
    // only the list of drivers knows. Without help it has an option of its own.
    std::string Help;
    std::string Problem;  // the page's message for a value that isn't allowed
    // The command line's message for it, where {tz} is the time zone. Without one it takes any.
    std::string Refusal;

    std::string Group;  // the title above the field and its neighbours
    std::string Label;  // without it, the form has no such field
    std::string Hint;
    bool NeedsUpdater = false;  // a program that can't update itself doesn't show it
    bool First = false;         // a new owner chooses it; the wizard folds the others away

    bool Fits(const Values& values) const;
    void Copy(const Values& from, Values& to) const;
};

const std::vector<Setting>& AllSettings();
Values DefaultValues();

// ---- The file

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
