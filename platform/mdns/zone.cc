/*
 * Turns the services and addresses of one host into DNS-SD records, then makes answers,
 * announcements and goodbyes from them. make() checks the input and has one builder produce the
 * records of all services. Lookups go through forEach() and choose(), which collect pointers into
 * the zone's own vectors, so a chosen list must not outlive the zone. Records are copied before
 * their TTL or class is changed for a message, and a Packer then makes packets of them.
 */
#include "platform/mdns/zone.h"

#include <algorithm>
#include <utility>

namespace tarnwel::mdns {

namespace {

// The top bit tells receivers to drop older records of the same name and type. Only records that
// belong to this host alone may have it, so the shared PTR records go without.
constexpr uint16_t flush = ClassIN | TopBit;
constexpr uint32_t namesLive = 120;  // seconds, for records that depend on the host's name
constexpr uint32_t textsLive = 4500;
// A plain client hears no later announcements or goodbyes, so it must not keep a record for long.
constexpr uint32_t maxLegacyTTL = 10;

const Name enumeration{"_services", "_dns-sd", "_udp", "local"};

Bytes nameData(const Name& name) {
    Bytes data;
    name.AppendTo(data);
    return data;
}

Bytes serverData(uint16_t port, const Name& host) {
    Bytes data(4);  // no priority, no weight
    AppendBig(data, port);
    host.AppendTo(data);
    return data;
}

Bytes textData(const std::vector<std::string>& entries) {
    Bytes data;
    for (const auto& entry : entries) {
        // The cast loses nothing, because validate() has refused longer entries. "sf=0" becomes
        // the octet 4 and its four characters.
        data.push_back(static_cast<uint8_t>(entry.size()));
        Append(data, AsBytes(entry));
    }
    if (data.empty()) data.push_back(0);  // one empty text
    return data;
}

// Makes the records of services on one host.
class builder {
public:
    explicit builder(Name host) : host(std::move(host)) {}

    std::vector<Record> recordsOf(const Service& service) {
        const auto& type = service.Type;
        const auto instance = service.InstanceName();
        std::vector<Record> records;
        const auto point = [&](const Name& from, const Name& to) {
            records.push_back({from, TypePTR, ClassIN, namesLive, nameData(to)});
        };
        // Only the first service of a type lists it under the enumeration name. This works across
        // services because make() uses one builder for all. Names compare without regard to case,
        // so "_HAP" after "_hap" adds nothing.
        if (std::ranges::none_of(offered, [&](const Name& other) { return other.Equal(type); })) {
            offered.push_back(type);
            point(enumeration, type);
        }
        point(type, instance);
        for (const auto& subtype : service.SubtypeNames()) {
            point(enumeration, subtype);
            point(subtype, instance);
        }
        records.push_back({instance, TypeSRV, flush, namesLive, serverData(service.Port, host)});
        records.push_back({instance, TypeTXT, flush, textsLive, textData(service.TXT)});
        return records;
    }

private:
    const Name host;
    std::vector<Name> offered;  // types
};

std::vector<Record> copiesOf(const std::vector<const Record*>& records) {
    std::vector<Record> copies;
    for (const auto* record : records) copies.push_back(*record);
    return copies;
}

// The same for a client that doesn't know multicast DNS.
std::vector<Record> plainCopiesOf(const std::vector<const Record*>& records) {
    auto copies = copiesOf(records);
    for (auto& record : copies) {
        record.TTL = std::min(record.TTL, maxLegacyTTL);
        // To plain DNS the top bit is part of the class number, and the class would no longer be
        // IN.
        record.Class &= ~TopBit;
    }
    return copies;
}

}  // namespace

Result<zone> zone::make(const advertised& what) {
    const Name host{what.host, "local"};
    // fits() would refuse an empty label as well, but with the message about length.
    if (what.host.empty()) return Error("mdns: instance and host names are required");
    if (!fits(host)) return Error("mdns: instance or host name too long");

    zone made;
    builder build(host);
    for (const auto& [owner, services] : what.services) {
        for (const auto& service : services) {
            // One service that can't be advertised fails the whole zone.
            TRY(service.validate());
            made.services.push_back(build.recordsOf(service));
        }
    }
    for (const auto& address : what.addresses) {
        made.host.push_back(Address(host, address));
        made.host.back().Class = flush;
    }
    return made;
}

template <class Each>
void zone::forEach(Each each) const {
    for (const auto& service : services) std::ranges::for_each(service, each);
    std::ranges::for_each(host, each);
}

bool zone::has(const Record& record) const {
    bool found = false;
    forEach([&](const Record& own) { found |= own.Same(record); });
    return found;
}

// Adds the matching records in the zone's order. Those already in `into` or `except` are skipped
// by content, not by pointer, so overlapping questions can share one list and equal records appear
// once.
void zone::choose(const Name& name, uint16_t type, chosen& into, const chosen& except) const {
    forEach([&](const Record& own) {
        if ((own.Type != type && type != TypeAny) || !own.Name.Equal(name)) return;
        const auto isOwn = [&](const Record* other) { return own.Same(*other); };
        if (std::ranges::none_of(into, isOwn) && std::ranges::none_of(except, isOwn)) {
            into.push_back(&own);
        }
    });
}

// Further records that the asking host will need after this answer, unless they are answers too.
zone::chosen zone::additionalTo(const Record& answer, const chosen& answers) const {
    chosen additional;
    const auto add = [&](const Record& from, std::initializer_list<uint16_t> types) {
        const auto target = from.Target();
        if (!target) return;
        for (const auto type : types) choose(*target, type, additional, answers);
    };
    // A PTR to an instance brings its SRV and TXT records. One from the enumeration name points to
    // a type, under which there are none, so it adds nothing.
    if (answer.Type == TypePTR) add(answer, {TypeSRV, TypeTXT});
    // A copy, because add() appends to `additional` during the loop below. It holds the SRV
    // records just found and the answer itself, which may be an SRV record.
    chosen servers = additional;
    servers.push_back(&answer);
    for (const auto* server : servers) {
        if (server->Type == TypeSRV) add(*server, {TypeA, TypeAAAA});
    }
    return additional;
}

reply zone::answer(ByteView query, const net::Endpoint& from) const {
    const auto asked = ParseQuery(query);
    if (!asked) return {};
    const auto& questions = asked->Questions;
    chosen answers;
    for (const auto& question : questions) choose(question.Name, question.Type, answers, {});
    if (answers.empty()) return {};

    // Multicast DNS hosts send their queries from the port of the protocol, so another source port
    // marks a plain DNS client.
    if (from.Port != Port) return answerPlainClient(*asked, answers);
    Packer packer;
    for (const auto* answer : answers) {
        // Adding each answer along with its own additional records lets the packer keep them in
        // one packet.
        packer.Add({*answer}, copiesOf(additionalTo(*answer, answers)));
    }
    // A single question that allows a multicast answer makes the whole reply multicast. The list
    // isn't empty here, since there are answers.
    return {packer.Finish(), std::ranges::all_of(questions, &Question::Unicast)};
}

// A plain DNS client takes a single packet, with its questions in it (RFC 6762, 6.7).
reply zone::answerPlainClient(const Query& query, const chosen& answers) const {
    Packer packer(query.ID, query.Questions);
    // All answers go in before any additional record, so cutting down to the first packet gives up
    // the additional ones first.
    packer.Add(plainCopiesOf(answers));
    for (const auto* answer : answers) {
        packer.Add({}, plainCopiesOf(additionalTo(*answer, answers)));
    }
    auto packets = packer.Finish();
    packets.resize(1);
    // Its address may be forged, and the questions long.
    if (packets.front().size() > maxPacketSize) return {};
    return {std::move(packets), true};
}

std::vector<Bytes> zone::announcement(bool goodbye) const {
    std::vector<Bytes> packets;
    // Takes the records by value, because it appends the addresses and may clear the TTLs, while
    // the zone must stay as it is.
    const auto announce = [&](std::vector<Record> records) {
        records.insert(records.end(), host.begin(), host.end());
        if (records.empty()) return;
        if (goodbye) {
            for (auto& record : records) record.TTL = 0;
        }
        Packer packer;
        packer.Add(records);
        std::ranges::move(packer.Finish(), std::back_inserter(packets));
    };
    for (const auto& service : services) announce(service);
    if (services.empty()) announce({});
    return packets;
}

std::vector<Bytes> zone::goodbyes(const zone& next) const {
    records gone;
    forEach([&](const Record& record) {
        // A record with changed data counts as gone too: when "sf=1" becomes "sf=0", the old TXT
        // record gets a goodbye.
        if (next.has(record)) return;
        gone.push_back(record);
        gone.back().TTL = 0;
    });
    Packer packer;
    packer.Add(gone);
    return packer.Finish();
}

}  // namespace tarnwel::mdns
