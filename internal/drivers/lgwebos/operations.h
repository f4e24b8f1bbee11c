#pragma once

#include <string>
#include <string_view>

#include "internal/driver/kit/wake.h"
#include "internal/drivers/lgwebos/client.h"

// Requests to a TV.
namespace tarnwel::lgwebos {

// Requests whose replies carry no data.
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

Result<bool> IsOn(const Context& context, Client& client);  // false in any kind of standby
Result<Sound> ReadSound(const Context& context, Client& client);
Result<std::string> ForegroundApp(const Context& context, Client& client);  // its id

// Success means only that a packet was sent.
Result<void> Wake(std::string_view host, std::string_view mac,
                  const driver::Broadcaster& send = driver::Broadcast);

}  // namespace tarnwel::lgwebos
