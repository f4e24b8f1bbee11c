/*
 * Browse and Resolve run the same kind of loop: send a query through an asker, feed the answers
 * that arrive during a pause to what is known so far, then ask again. Browse builds each query
 * from what its collection still lacks and goes on until its time is over. Resolve returns at the
 * first answer that leaves it with an endpoint. The cycle number is also the ID of the query.
 */
#include "platform/mdns/browser.h"

#include "base/text.h"
#include "platform/mdns/browsed.h"
#include "platform/mdns/group.h"
#include "platform/net/interfaces.h"

namespace tarnwel::mdns {

namespace {

// Asks for the service's SRV record, and for the host's addresses in case they didn't come with it.
Bytes question(uint16_t id, const Name& service, const Name& host) {
    std::vector<Question> questions{{service, TypeSRV}};
    // The host is unknown until an SRV record has named it, so the first cycle asks for the
    // service alone.
    if (!host.Labels.empty()) {
        questions.push_back({host, TypeAAAA});
        questions.push_back({host, TypeA});
    }
    return BrowseQuery(id, questions);
}

}  // namespace

std::string Instance::Label() const { return Name.Labels.empty() ? "" : Name.Labels.front(); }

std::optional<std::string> Instance::Get(std::string_view key) const {
    for (const std::string_view entry : TXT) {
        // An entry without '=' is all key: for "B" the position becomes 1, the entry's size, and
        // the second min keeps substr at 1, which gives an empty value.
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
        // The second cycle comes early, to ask for details of what the first answers named.
        const Scope pause(limited, std::chrono::seconds(cycle == 1 ? 1 : 3));
        while (const auto answer = everybody.answers.Pop(pause)) known.Add(*answer, now());
    }
    return known.Instances(now());
}

Result<std::vector<net::Endpoint>> Resolver::Resolve(const Context& context,
                                                     const Name& instance) const {
    if (Interface.empty()) return Error("mdns: Resolver needs an interface");
    asker everybody(context, Interface, 16);
    if (everybody.isDeaf()) return Error("mdns: no socket to resolve from");

    const auto zone = net::InterfaceIndex(Interface);
    resolved known;
    for (uint16_t cycle = 1; !context.Ended(); cycle++) {
        everybody.ask(question(cycle, instance, known.Host));
        const Scope pause(context, Interval);
        while (const auto answer = everybody.answers.Pop(pause)) {
            known.Add(*answer, instance);
            if (auto found = known.Endpoints(zone); !found.empty()) return found;
        }
    }
    return context.Cause();
}

}  // namespace tarnwel::mdns
