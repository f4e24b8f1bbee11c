/*
 * Collects from multicast DNS messages which service instances exist and how to reach them. Add
 * sorts records into two maps, instances and hosts, whose parts expire separately; Instances joins
 * them by host name into a list of what is valid now. Questions asks for what is missing or about
 * to expire, queries splits that into batches, and FreshAnswers lists the pointers that needn't be
 * sent again. `resolved` follows a single service and keeps no expiry times.
 */
#include "platform/mdns/browsed.h"

#include <algorithm>
#include <set>
#include <utility>

#include "base/text.h"

namespace tarnwel::mdns {

namespace {

// Details with no more than this left are asked for again before they expire.
constexpr auto soon = std::chrono::seconds(4);
// More than any home has.
constexpr size_t maxKnown = 1000;    // instances, and hosts
constexpr size_t maxAddresses = 32;  // of a host
constexpr size_t maxTexts = 100;     // of an instance
constexpr size_t maxTypesAsked = 24;
constexpr size_t maxDetailsAsked = 2;

// Names that differ only in case have the same key. A dot within a label isn't taken for a
// separator.
std::string keyOf(const Name& name) {
    std::string key;
    for (const auto& label : name.Labels) {
        // The labels "My.Lamp" and "local" give "my.lamp", a zero octet and "local", which differs
        // from the key of three labels.
        if (!key.empty()) key += '\0';
        key += label;
    }
    return LowerCase(key);
}

std::vector<std::string> readTexts(ByteView data) {
    std::vector<std::string> texts;
    // Each text follows an octet with its length. A length of 3 needs 4 octets in all, hence the
    // strict comparison; a text that is cut off ends the loop, and those before it are kept.
    while (!data.empty() && data[0] < data.size() && texts.size() < maxTexts) {
        const auto text = data.subspan(1, data[0]);
        if (!text.empty()) texts.emplace_back(AsText(text));
        data = data.subspan(1 + text.size());
    }
    return texts;
}

// Lower ranks are tried first: other IPv6, then IPv4, then link-local IPv6. Endpoints also takes
// rank 2 as the sign that a zone is needed.
int rank(const net::Address& address) {
    if (address.Is4()) return 1;
    return address.IsLinkLocal() ? 2 : 0;
}

// The entry of a key. Adds it if there is room.
template <class Map>
auto* entryFor(Map& map, const typename Map::key_type& key, size_t max) {
    // A full map still gives the entries it has; only a new key gets null. A new entry is
    // default-made, and the caller must fill it.
    return map.contains(key) || map.size() < max ? &map[key] : nullptr;
}

}  // namespace

void browsed::Add(ByteView message, MonoTime now) {
    auto response = Response::Parse(message);
    if (!response) return;
    auto& records = response->Answers;
    std::ranges::move(response->Additional, std::back_inserter(records));
    const auto expiry = [&](const Record& record) {
        return now + std::chrono::seconds(record.TTL);
    };
    // Pointers go first, because addDetails drops records of unknown instances and a message may
    // list them in another order.
    for (const auto& record : records) {
        if (record.Type == TypePTR) addPointer(record, expiry(record));
    }
    for (const auto& record : records) {
        if (record.Type == TypeA || record.Type == TypeAAAA) addAddress(record, expiry(record));
        if (record.Type == TypeSRV || record.Type == TypeTXT) addDetails(record, expiry(record));
    }
}

void browsed::addPointer(const Record& record, MonoTime expires) {
    const auto same = [&](const Name& type) { return type.Equal(record.Name); };
    const auto target = record.Target();
    // Counts only if it answers a wanted type and its target is a name below that type.
    if (std::ranges::none_of(types, same) || !target || !target->IsBelow(record.Name)) return;
    const auto key = keyOf(*target);
    // A TTL of zero withdraws the instance, and its details go with it.
    if (record.TTL == 0) {
        instances.erase(key);
        return;
    }
    // Must be asked before entryFor, which adds the key. For a known instance only the times
    // change, so its details survive.
    const bool known = instances.contains(key);
    auto* entry = entryFor(instances, key, maxKnown);
    if (entry == nullptr) return;
    if (!known) {
        entry->instance.Name = *target;
        entry->instance.Type = record.Name;
    }
    entry->lifetime = std::chrono::seconds(record.TTL);
    entry->expires = expires;
}

void browsed::addDetails(const Record& record, MonoTime expires) {
    const auto at = instances.find(keyOf(record.Name));
    if (at == instances.end()) return;
    // Names are bound by position, so they must follow the order of the fields in the entry's
    // type.
    auto& [instance, lifetime, pointerExpires, serverExpires, textsExpire] = at->second;
    if (record.Type == TypeTXT) {
        instance.TXT = record.TTL == 0 ? std::vector<std::string>() : readTexts(record.Data);
        textsExpire = record.TTL == 0 ? MonoTime() : expires;
    } else if (record.TTL == 0) {
        instance.Host = {};
        instance.Port = 0;
        serverExpires = {};
    } else if (auto host = record.Target()) {
        // A server record whose target can't be read gets to neither branch and leaves the old
        // host, port and expiry.
        instance.Host = std::move(*host);
        instance.Port = record.ServerPort();
        serverExpires = expires;
    }
}

void browsed::addAddress(const Record& record, MonoTime expires) {
    const auto address = record.HostAddress();
    // Addresses are kept even if no instance names the host yet, since its server record may come
    // later.
    auto* known = address.IsNone() ? nullptr : entryFor(hosts, keyOf(record.Name), maxKnown);
    if (known == nullptr) return;
    if (record.TTL == 0) {
        known->erase(address);
    } else if (auto* entry = entryFor(*known, address, maxAddresses)) {
        *entry = expires;
    }
}

std::vector<Instance> browsed::Instances(MonoTime now) {
    // An expired pointer removes the instance itself. Expired texts or servers are only blanked in
    // the copy that is returned.
    std::erase_if(instances, [&](const auto& entry) { return entry.second.expires <= now; });
    std::vector<Instance> present;
    for (const auto& [key, known] : instances) {
        auto& instance = present.emplace_back(known.instance);
        if (known.textsExpire <= now) instance.TXT.clear();
        if (known.serverExpires <= now) {
            instance.Host = {};
            instance.Port = 0;
        }
        const auto host = hosts.find(keyOf(instance.Host));
        if (instance.Host.Labels.empty() || host == hosts.end()) continue;
        for (const auto& [address, expires] : host->second) {
            if (expires > now) instance.Addrs.push_back(address);
        }
    }
    return present;
}

bool browsed::hasAddress(const Name& host, MonoTime at) const {
    const auto known = hosts.find(keyOf(host));
    return known != hosts.end() && std::ranges::any_of(known->second, [&](const auto& address) {
               return address.second > at;
           });
}

std::vector<Question> browsed::Questions(MonoTime now) {
    std::vector<Question> questions;
    for (const auto& type : types) questions.push_back({type, TypePTR});
    const auto later = now + soon;
    std::set<std::string> hostsAsked;
    // Instances also erases what has expired, so `at` finds an entry for each one it returns.
    for (const auto& instance : Instances(now)) {
        const auto& known = instances.at(keyOf(instance.Name));
        const bool noHost = instance.Host.Labels.empty();
        // With 3 seconds left the server is still shown, but already asked for again.
        if (noHost || known.serverExpires <= later) questions.push_back({instance.Name, TypeSRV});
        if (instance.TXT.empty() || known.textsExpire <= later) {
            questions.push_back({instance.Name, TypeTXT});
        }
        if (noHost || hasAddress(instance.Host, later)) continue;
        // Several instances can share a host, whose addresses need asking only once.
        if (!hostsAsked.insert(keyOf(instance.Host)).second) continue;
        questions.push_back({instance.Host, TypeA});
        questions.push_back({instance.Host, TypeAAAA});
    }
    return questions;
}

std::vector<Record> browsed::FreshAnswers(MonoTime now) const {
    std::vector<Record> answers;
    for (const auto& [key, known] : instances) {
        const auto left = known.expires - now;
        // With a lifetime of 120 seconds, a pointer with 70 left is listed and one with 60 is not,
        // so that it gets renewed.
        if (left <= known.lifetime / 2) continue;
        // Rounded down, so that the TTL never promises more than is left.
        const auto seconds = std::chrono::floor<std::chrono::seconds>(left).count();
        auto& answer = answers.emplace_back(
            Record{known.instance.Type, TypePTR, ClassIN, static_cast<uint32_t>(seconds), {}});
        known.instance.Name.AppendTo(answer.Data);
    }
    return answers;
}

std::vector<std::vector<Question>> queries(const std::vector<Question>& questions) {
    std::vector<std::vector<Question>> batches;
    const auto add = [&](bool types, size_t max) {
        // Starting as full opens a batch at the first match, and none if nothing matches. It also
        // keeps the second pass out of the first one's last batch.
        bool full = true;
        for (const auto& question : questions) {
            if ((question.Type == TypePTR) != types) continue;
            if (full) batches.emplace_back();
            batches.back().push_back(question);
            full = batches.back().size() == max;
        }
    };
    // Three types and five details give batches of 3, 2, 2 and 1.
    add(true, maxTypesAsked);
    add(false, maxDetailsAsked);
    return batches;
}

void resolved::Add(ByteView message, const Name& service) {
    auto response = Response::Parse(message);
    if (!response) return;
    auto& records = response->Answers;
    std::ranges::move(response->Additional, std::back_inserter(records));
    // Server records come first, because the addresses below are matched against the host they
    // set.
    for (const auto& record : records) {
        if (record.Type != TypeSRV || !record.Name.Equal(service)) continue;
        auto target = record.Target();
        if (!target) continue;
        Port = record.ServerPort();
        // The same host again keeps its collected addresses; a new one starts without any.
        if (target->Equal(Host)) continue;
        Host = std::move(*target);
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
    // A port of zero means that no usable server record has come yet.
    if (Port == 0) return all;
    auto sorted = Addrs;
    // Sorts a copy, and stably, so addresses of equal rank stay in the order they arrived.
    std::ranges::stable_sort(sorted, {}, rank);
    for (const auto& address : sorted) {
        const bool needsZone = rank(address) == 2;
        // A link-local address is ambiguous without its zone, so it is left out if none is given.
        if (needsZone && zone == 0) continue;
        all.push_back({needsZone ? address.WithZone(zone) : address, Port});
    }
    return all;
}

}  // namespace tarnwel::mdns
