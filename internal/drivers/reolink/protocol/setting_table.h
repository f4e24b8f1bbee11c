#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "internal/drivers/reolink/protocol/settings.h"

// For this package only: all possible camera settings, and where each is stored.
namespace tarnwel::reolink::protocol {

// One of the camera's documents, identified by its commands.
struct settingDoc {
    uint32_t get = 0;
    uint32_t set = 0;  // 0 if read-only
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

// The documents that a camera has.
using documents = std::map<settingDoc, std::string>;

struct localTime {
    WallTime wall;
    zone::Zone zone;
};

// Reads a value from its document, and returns the document with a new value.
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
    // Both are optional. `adjust` adapts choices, limits or help to the camera. `lacks` is true if
    // the camera doesn't have the setting although its document does.
    std::function<void(Setting&, const documents&)> adjust;
    bool (*lacks)(const documents&) = nullptr;
};

const std::vector<settingDef>& settingTable();
std::vector<Setting> settingsFrom(const documents& docs);

}  // namespace tarnwel::reolink::protocol
