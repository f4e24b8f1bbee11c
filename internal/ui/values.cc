/*
 * Describes the kinds of additional accessories for the page and checks settings before they are
 * used. Check goes through all options and gathers one message for each that is wrong, so an empty
 * result means that the settings are fine. History doesn't report anything but forces its value
 * into the limits.
 */
#include <algorithm>

#include "base/text.h"
#include "internal/ui/settings.h"
#include "platform/http/url.h"
#include "platform/zone/zone.h"

namespace tarnwel::ui {
namespace {

constexpr size_t maxToken = 512;

// Whether the address names a topic, which takes more than slashes in its path. The query is cut
// off first: "/your-topic?x=1" counts because of "/your-topic", while "/?x=1" leaves only "/" and
// doesn't.
bool isTopic(const std::string& address) {
    const auto url = http::ParseUrl(address);
    if (!url) return false;
    const auto path = url->Target.substr(0, url->Target.find('?'));
    return path.find_first_not_of('/') != std::string::npos;
}

}  // namespace

// Each entry ends with a pointer to its count in helper::Counts, so the kinds can be handled in a
// loop. The size is fixed: a ninth entry needs a larger one, and a missing entry would leave an
// empty one at the end.
const MoreKind moreKinds[8] = {
    {"modes", "House modes", "Each has up to 8 states, such as Home, Away and Night.",
     &helper::Counts::Modes},
    {"numbers", "Numbers",
     "A number you set, such as a target temperature; Home shows it as a light's brightness.",
     &helper::Counts::Numbers},
    {"counters", "Counters", "For “the 3rd time within 10 minutes”.", &helper::Counts::Counters},
    {"started", "Power back", "1 adds a button pressed a minute after the helper starts.",
     &helper::Counts::Started},
    {"hooks", "Web addresses", "Each is a button that anything on the home network can press.",
     &helper::Counts::Hooks},
    {"weather", "Weather",
     "1 adds the outside temperature, “rain soon” and “frost tonight”. The app sets where you "
     "live.",
     &helper::Counts::Weather},
    {"compares", "Comparisons", "For “warmer inside than outside”.", &helper::Counts::Compares},
    {"sensors", "Made-up sensors",
     "Such as the average of three rooms, or how long the heater has run today.",
     &helper::Counts::Sensors},
};

Problems Values::Check() const {
    Problems problems;
    // Values derives from helper::Counts, so the option's member pointer applies to it directly.
    for (const auto& option : helper::countOptions()) {
        if (option.Allows(this->*option.Count)) continue;
        problems[option.Name] = Format("0 to {}.", option.Max);
    }
    if (Name.empty() || Name.size() > MaxName) {
        problems["name"] = Format("The name is 1 to {} bytes.", MaxName);
    }
    if (!TimeZone.empty() && !zone::Zone::Load(TimeZone)) {
        problems["tz"] = "Not a time zone this computer knows, such as America/Los_Angeles.";
    }
    if (!Ntfy.empty() && !isTopic(Ntfy)) {
        problems["ntfy"] = "A topic URL such as https://ntfy.sh/your-topic.";
    }
    if (!NtfyToken.empty() && Ntfy.empty()) {
        problems["ntfy-token-file"] = "A token needs a topic URL.";
    }
    // Shares its key with the check above, so for a malformed token without a topic this message
    // replaces the other. A line break at the end is enough to fail; 512 bytes still pass.
    if (NtfyToken.size() > maxToken || NtfyToken.find_first_of("\r\n") != std::string::npos) {
        problems["ntfy-token-file"] = "Not a token.";
    }
    if (BridgePort < 0 || BridgePort > MaxPort) {
        problems["bridge-port"] =
            "0 to 65535; 0 picks a free port at each start, which Home doesn't like.";
    }
    if (CameraPicture < 0 || CameraPicture > MaxCameraPicture) {
        problems["camera-picture"] = Format("0 to {} minutes.", MaxCameraPicture);
    }
    // Zero passes, since it stands for no choice; History turns it into the usual hours.
    if (HistoryHours < 0 || HistoryHours > MaxHistoryHours) {
        problems["history-hours"] = Format("1 to {} hours (a week).", MaxHistoryHours);
    }
    return problems;
}

// Also copes with values that Check would refuse: 0 gives 48 hours, 24 stays 24, and 200 gives
// 168.
Duration Values::History() const {
    return std::chrono::hours(HistoryHours < 1 ? UsualHistoryHours
                                               : std::min(HistoryHours, MaxHistoryHours));
}

}  // namespace tarnwel::ui
