#pragma once

#include <map>
#include <string>
#include <vector>

#include "internal/drivers/reolink/protocol/conn.h"
#include "platform/zone/zone.h"

namespace tarnwel::reolink::protocol {

enum class SettingKind : uint8_t {
    Choice,  // one of its Choices
    Number,  // from Min to Max
    Check,   // "1" or "0"
    Action,  // always reads "0"; "1" performs it
};

struct Choice {
    std::string Value;
    std::string Label;
};

struct Setting {
    std::string Key;    // "daynight"
    std::string Group;  // its heading: "Picture"
    std::string Label;
    std::string Help;  // may be empty
    SettingKind Kind = SettingKind::Choice;
    int32_t Min = 0;
    int32_t Max = 0;
    std::vector<Choice> Choices;
    std::string Value;
};

// Returns this camera's settings, always in the same order.
Result<std::vector<Setting>> Settings(const Context& context, Conn& conn);

struct Changed {
    // The settings, read back after the change. Fails only if an exchange fails; earlier changes
    // stay.
    Result<std::vector<Setting>> Settings;
    // Texts for the user, one for each invalid value and each value that the camera didn't accept.
    std::vector<std::string> Problems;
};

// `changes` are values by key; keys that this camera lacks are ignored. The action "clock" sets the
// camera to the time of the context's clock in `zone`.
Changed SetSettings(const Context& context, Conn& conn,
                    const std::map<std::string, std::string>& changes, const zone::Zone& zone);

}  // namespace tarnwel::reolink::protocol
