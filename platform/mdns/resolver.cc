/*
 * Finds where a service can be reached by asking everybody on one interface until an answer yields
 * a usable endpoint. Resolve keeps one `resolved` over all cycles: its host shapes the next
 * question, each answer is added to it, and the first nonempty list of endpoints ends the search.
 */
#include <algorithm>
#include <utility>

#include "platform/mdns/asker.h"
#include "platform/mdns/browser.h"
#include "platform/mdns/resolved.h"
#include "platform/net/interfaces.h"

namespace tarnwel::mdns {

namespace {

// IPv4 is tested first, so an IPv4 link-local address also gets 1. Rank 2 therefore means an IPv6
// address that needs a zone.
int rank(const net::Address& address) {
    if (address.Is4()) return 1;
    return address.IsLinkLocal() ? 2 : 0;
}

// Asks for the service's SRV record, and for the host's addresses in case they didn't come with it.
Bytes question(uint16_t id, const Name& service, const Name& host) {
    std::vector<Question> questions{{service, TypeSRV}};
    if (!host.Labels.empty()) {
        questions.push_back({host, TypeAAAA});
        questions.push_back({host, TypeA});
    }
    return BrowseQuery(id, questions);
}

}  // namespace

void resolved::Add(ByteView message, const Name& service) {
    auto response = Response::Parse(message);
    if (!response) return;
    auto& records = response->Answers;
    // Addresses often come as additional records, so both sections are searched alike.
    std::ranges::move(response->Additional, std::back_inserter(records));
    // The host must be settled before addresses are read, as they may precede the SRV record in
    // the message.
    for (const auto& record : records) {
        if (record.Type != TypeSRV || !record.Name.Equal(service)) continue;
        auto target = record.Target();
        if (!target) continue;
        Port = record.ServerPort();
        if (target->Equal(Host)) continue;
        Host = std::move(*target);
        // These addresses belong to the previous host.
        Addrs.clear();
    }
    if (Host.Labels.empty()) return;
    for (const auto& record : records) {
        const auto address = record.HostAddress();
        if (address.IsNone() || !record.Name.Equal(Host)) continue;
        if (std::ranges::count(Addrs, address) == 0) Addrs.push_back(address);
    }
}

std::vector<net::Endpoint> resolved::Endpoints(uint32_t zone) const {
    std::vector<net::Endpoint> all;
    if (Port == 0) return all;
    auto sorted = Addrs;
    // Stable, so addresses of equal rank stay in order of arrival.
    std::ranges::stable_sort(sorted, {}, rank);
    for (const auto& address : sorted) {
        const bool needsZone = rank(address) == 2;
        if (needsZone && zone == 0) continue;
        all.push_back({needsZone ? address.WithZone(zone) : address, Port});
    }
    return all;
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
            // Returns at once, without waiting for a better-ranked address in a later message.
            if (auto found = known.Endpoints(zone); !found.empty()) return found;
        }
    }
    return context.Cause();
}

}  // namespace tarnwel::mdns
