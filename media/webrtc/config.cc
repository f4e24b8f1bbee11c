/*
 * Gives media kinds and connection states as text; the state names must keep the enum's order,
 * which indexes them.
 */
#include "media/webrtc/config.h"

namespace tarnwel::webrtc {

std::string_view Text(Kind kind) { return kind == Kind::Audio ? "audio" : "video"; }

std::string_view Text(State state) {
    constexpr std::string_view names[] = {"new",          "connecting", "connected",
                                          "disconnected", "failed",     "closed"};
    return names[static_cast<size_t>(state)];
}

}  // namespace tarnwel::webrtc
