#include "internal/drivers/mqtt/topic.h"

#include <optional>

#include "base/text.h"
#include "internal/drivers/mqtt/packet.h"

namespace tarnwel::mqtt {
namespace {

constexpr size_t maxShownLength = 100;

// Removes and returns the first level. After the last one `rest` is nullopt, not an empty level.
std::string_view takeLevel(std::optional<std::string_view>& rest) {
    const auto text = rest.value_or("");
    const auto slash = text.find('/');
    rest = slash == text.npos ? std::nullopt : std::optional(text.substr(slash + 1));
    return text.substr(0, slash);
}

// Says what is wrong with the filter, or "".
std::string_view flawOf(std::string_view filter) {
    if (filter.size() > MaxTextLength) return "is longer than 65535 bytes";
    if (!IsUtf8(filter)) return "isn't UTF-8";
    if (HasControl(filter)) return "has a control character";
    for (std::optional rest = filter; rest;) {
        const auto level = takeLevel(rest);
        if (level.size() > 1 && HasWildcard(level)) return "has a + or # that isn't a whole level";
        if (level == "#" && rest) return "goes on after its #";
    }
    return "";
}

}  // namespace

bool Match(std::string_view filter, std::string_view topic) {
    std::optional wanted = filter;
    std::optional found = topic;
    while (wanted) {
        const auto level = takeLevel(wanted);
        if (level == "#") return true;
        if (!found) return false;
        if (takeLevel(found) != level && level != "+") return false;
    }
    return !found;
}

bool HasWildcard(std::string_view topic) { return topic.find_first_of("+#") != topic.npos; }

Result<void> CheckTopic(std::string_view filter) {
    const auto flaw = flawOf(filter);
    if (flaw.empty()) return {};
    return Errorf("mqtt: the topic {} {}", QuoteStart(filter, maxShownLength), flaw);
}

}  // namespace tarnwel::mqtt
