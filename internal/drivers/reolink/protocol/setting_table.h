#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "internal/drivers/reolink/protocol/settings.h"

// Inside this package only: the settings that cameras can have, and where each is kept.
namespace tarnwel::reolink::protocol {

// One of the camera's documents, by its commands.
struct settingDoc {
    uint32_t get = 0;
    uint32_t set = 0;  // 0 for those that are only read
    Channel channel = Channel::Video;

    auto operator<=>(const settingDoc&) const = default;
};

inline constexpr settingDoc imageDoc{command::GetImage, command::SetImage};
inline constexpr settingDoc ledDoc{command::GetLights, command::SetLights};
inline constexpr settingDoc floodlightDoc{command::GetFloodlight, command::SetFloodlight};
inline constexpr settingDoc pirDoc{command::GetMotionSensor, command::SetMotionSensor};
inline constexpr settingDoc aiDoc{command::GetTracking, command::SetTracking};
inline constexpr settingDoc sirenDoc{command::GetSiren, command::SetSiren};
inline constexpr settingDoc audioDoc{command::GetAudio, command::SetAudio};
inline constexpr settingDoc compressionDoc{command::GetCompression, command::SetCompression};
inline constexpr settingDoc clockDoc{command::GetClock, command::SetClock, Channel::Host};
inline constexpr settingDoc streamsDoc{command::StreamChoices, 0, Channel::Host};
inline constexpr settingDoc supportDoc{command::Support, 0, Channel::Host};
inline constexpr settingDoc abilityDoc{command::Abilities, 0, Channel::Host};

// In the order in which they are read and written.
inline constexpr settingDoc allDocs[] = {imageDoc, ledDoc,     floodlightDoc, pirDoc,
                                         aiDoc,    sirenDoc,   audioDoc,      compressionDoc,
                                         clockDoc, streamsDoc, supportDoc,    abilityDoc};

// Those that a camera has.
using documents = std::map<settingDoc, std::string>;

struct localTime {
    WallTime wall;
    zone::Zone zone;
};

// How a value is found in its document, and how that looks with another.
struct accessor {
    std::function<std::optional<std::string>(std::string_view document)> read;
    std::function<Result<std::string>(std::string_view document, const std::string& value,
                                      const localTime& now)>
        write;
};

struct settingDef {
    Setting setting;  // without a value
    settingDoc doc;
    accessor value;
    // May be missing: fits choices, bounds or help to the camera; says that the camera lacks what
    // its document has.
    std::function<void(Setting&, const documents&)> adjust;
    bool (*lacks)(const documents&) = nullptr;
};

const std::vector<settingDef>& settingTable();
std::vector<Setting> settingsFrom(const documents& docs);

}  // namespace tarnwel::reolink::protocol
