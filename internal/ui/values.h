#pragma once

#include <map>
#include <string>
#include <variant>
#include <vector>

#include "base/clock.h"
#include "internal/helper/counts.h"
#include "platform/html/html.h"

// The settings that the command line and the web page share.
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
        html::Literal Attributes = "";  // of its input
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

    bool Fits(const Values& values) const;
    void Copy(const Values& from, Values& to) const;
};

const std::vector<Setting>& AllSettings();
Values DefaultValues();

}  // namespace tarnwel::ui
