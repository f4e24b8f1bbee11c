#pragma once

#include <string>
#include <string_view>

#include "internal/driver/kit/wake.h"
#include "internal/drivers/lgwebos/client.h"

// What can be asked of a TV.
namespace tarnwel::lgwebos {

// Requests whose replies tell nothing.
namespace uri {
inline constexpr std::string_view TurnOff = "ssap://system/turnOff";
inline constexpr std::string_view SwitchInput = "ssap://tv/switchInput";  // with "inputId"
inline constexpr std::string_view SetVolume = "ssap://audio/setVolume";   // with "volume"
inline constexpr std::string_view SetMute = "ssap://audio/setMute";       // with "mute"
inline constexpr std::string_view VolumeUp = "ssap://audio/volumeUp";
inline constexpr std::string_view VolumeDown = "ssap://audio/volumeDown";
}  // namespace uri

inline constexpr ErrorKind ErrNoSound{"lgwebos: the TV's volume can't be read"};

struct Sound {
    int64_t Volume = 0;  // from 0 to 100
    bool Muted = false;
};

Result<bool> IsOn(const Context& context, Client& client);  // not in any kind of standby
Result<Sound> ReadSound(const Context& context, Client& client);
Result<std::string> ForegroundApp(const Context& context, Client& client);  // its id

// Success says only that a packet has left.
Result<void> Wake(std::string_view host, std::string_view mac,
                  const driver::Broadcaster& send = driver::Broadcast);

}  // namespace tarnwel::lgwebos
