#include "platform/mdns/browser.h"

#include "base/text.h"
#include "platform/mdns/asker.h"
#include "platform/mdns/browsed.h"

namespace tarnwel::mdns {

std::string Instance::Label() const { return Name.Labels.empty() ? "" : Name.Labels.front(); }

std::optional<std::string> Instance::Get(std::string_view key) const {
    for (const std::string_view entry : TXT) {
        const auto equals = std::min(entry.find('='), entry.size());
        if (!SameIgnoringCase(entry.substr(0, equals), key)) continue;
        return std::string(entry.substr(std::min(equals + 1, entry.size())));
    }
    return std::nullopt;
}

Result<std::vector<Instance>> Browser::Browse(const Context& context, Duration limit,
                                              const std::vector<mdns::Name>& types) const {
    if (types.empty()) return Error("mdns: nothing to browse");
    asker everybody(context, Interface, 256);
    if (everybody.isDeaf()) return Error("mdns: no socket to browse from");

    const auto now = [&] { return context.Time().Now().Mono; };
    const Scope limited(context, limit);
    browsed known(types);
    for (uint16_t cycle = 1; !limited.Ended(); cycle++) {
        for (const auto& batch : queries(known.Questions(now()))) {
            everybody.ask(BrowseQuery(cycle, batch, known.FreshAnswers(now())));
        }
        const Scope pause(limited, std::chrono::seconds(cycle == 1 ? 1 : 3));
        while (const auto answer = everybody.answers.Pop(pause)) known.Add(*answer, now());
    }
    return known.Instances(now());
}

}  // namespace tarnwel::mdns
