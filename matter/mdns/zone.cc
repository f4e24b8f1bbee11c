/*
 * Builds the DNS records of everything advertised once, and then only selects from them. `make`
 * validates its input and keeps one group of records for each service, with the host's addresses
 * apart. A query is parsed, matched against the records by `choose`, completed by `additionalTo`
 * and cut into packets, with a separate form for plain DNS clients. Selections are pointers into
 * the zone's own vectors, so they hold only while it lives unchanged; replies and announcements
 * copy the records before altering lifetimes or classes.
 */
#include "matter/mdns/zone.h"

#include <algorithm>
#include <utility>

namespace tarnwel::mdns {

namespace {

// Tells neighbours to replace what they hold for this name and type. It suits SRV, TXT and address
// records, which belong to one host; pointers keep the plain class, since many hosts share a
// type's name and would erase each other's.
constexpr uint16_t flush = ClassIN | TopBit;
constexpr uint32_t namesLive = 120;  // seconds, for records that depend on the host's name
constexpr uint32_t textsLive = 4500;
constexpr uint32_t maxLegacyTTL = 10;
constexpr uint16_t matterPort = 5540;

const Name enumeration{"_services", "_dns-sd", "_udp", "local"};

Bytes nameData(const Name& name) {
    Bytes data;
    name.AppendTo(data);
    return data;
}

Bytes serverData(uint16_t port, const Name& host) {
    // Round brackets matter: this is four zero octets, not one octet of value 4. Port 5540 makes
    // the data 00 00 00 00 15 A4, followed by the host's name.
    Bytes data(4);  // no priority, no weight
    AppendBig(data, port);
    host.AppendTo(data);
    return data;
}

Bytes textData(const std::vector<std::string>& entries) {
    Bytes data;
    for (const auto& entry : entries) {
        // Each entry follows its length, so "sf=0" becomes 04 and four characters. The length has
        // one octet, so an entry may have at most 255.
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

    std::vector<Record> service(const Name& type, const Name& instance,
                                const std::vector<Name>& subtypes, uint16_t port,
                                const std::vector<std::string>& texts) {
        std::vector<Record> records;
        const auto point = [&](const Name& from, const Name& to) {
            records.push_back({from, TypePTR, ClassIN, namesLive, nameData(to)});
        };
        // A type is listed once, however many instances it has: with two fabrics, only the first
        // group gets the pointer to the operational type.
        if (std::ranges::none_of(offered, [&](const Name& other) { return other.Equal(type); })) {
            offered.push_back(type);
            point(enumeration, type);
        }
        point(type, instance);
        for (const auto& subtype : subtypes) {
            point(enumeration, subtype);
            point(subtype, instance);
        }
        records.push_back({instance, TypeSRV, flush, namesLive, serverData(port, host)});
        records.push_back({instance, TypeTXT, flush, textsLive, textData(texts)});
        return records;
    }

private:
    const Name host;
    std::vector<Name> offered;  // types
};

// Compares records, except for their lifetimes.
bool same(const Record& one, const Record& other) {
    // The class is left out too. Names match whatever their case, but data must agree octet for
    // octet.
    return one.Type == other.Type && one.Data == other.Data && one.Name.Equal(other.Name);
}

// Answers a plain DNS client, which doesn't know multicast DNS (RFC 6762, 6.7).
reply forPlainClient(const Query& query, Response response) {
    // A plain client matches a reply to its query by these two. Multicast replies leave the number
    // 0 and carry no questions.
    response.ID = query.ID;
    response.Questions = query.Questions;
    for (auto* records : {&response.Answers, &response.Additional}) {
        for (auto& record : *records) {
            record.TTL = std::min(record.TTL, maxLegacyTTL);
            // Turns 0x8001 into 1, the only form of the class that a plain client knows.
            record.Class &= ~TopBit;
        }
    }
    auto packets = response.Packets();
    // A plain client expects a single datagram, so whatever went into further packets is dropped.
    packets.resize(1);
    // Compressed questions come back in full length. A forged sender address could turn that into a
    // flood.
    if (packets.front().size() > maxPacketSize) return {};
    return {std::move(packets), true};
}

void append(std::vector<Record>& to, const std::vector<const Record*>& records) {
    for (const auto* record : records) to.push_back(*record);
}

}  // namespace

Result<zone> zone::make(const advertised& what) {
    const auto& node = what.node;
    // Everything is checked before the first record is built, so a failure yields no half-made
    // zone.
    TRY(node.validate());
    for (const auto& service : what.services) TRY(service.validate());

    zone made;
    // One builder serves all services, because it remembers which types have been listed.
    builder build(node.HostName());
    const uint16_t port = node.Port == 0 ? matterPort : node.Port;
    if (what.commissionable) {
        made.services.push_back(build.service(CommissionableType, node.InstanceName(),
                                              node.Subtypes(), port, node.TXT()));
    }
    for (const auto& fabric : what.fabrics) {
        made.services.push_back(build.service(OperationalType, fabric.InstanceName(),
                                              {fabric.Subtype()}, port, node.mrpTXT()));
    }
    for (const auto& service : what.services) {
        made.services.push_back(
            build.service(service.Type, service.InstanceName(), {}, service.Port, service.TXT));
    }
    for (const auto& address : what.addresses) {
        made.host.push_back(Address(node.HostName(), address));
        made.host.back().Class = flush;
    }
    return made;
}

template <class Each>
void zone::forEach(Each each) const {
    // This order, services first and addresses last, is also the order of the records in answers
    // and goodbyes.
    for (const auto& service : services) std::ranges::for_each(service, each);
    std::ranges::for_each(host, each);
}

bool zone::has(const Record& record) const {
    bool found = false;
    forEach([&](const Record& own) { found |= same(own, record); });
    return found;
}

void zone::choose(const Name& name, uint16_t type, chosen& into, const chosen& except) const {
    forEach([&](const Record& own) {
        if ((own.Type != type && type != TypeAny) || !own.Name.Equal(name)) return;
        const auto isOwn = [&](const Record* other) { return same(own, *other); };
        // Two questions may match the same record, and an additional record may already be an
        // answer; either way it is sent once.
        if (std::ranges::none_of(into, isOwn) && std::ranges::none_of(except, isOwn)) {
            into.push_back(&own);
        }
    });
}

// Further records that the asking host will need next.
zone::chosen zone::additionalTo(const chosen& answers) const {
    chosen additional;
    const auto addHost = [&](const Record& server) {
        const auto target = server.Target();
        if (!target) return;
        choose(*target, TypeA, additional, answers);
        choose(*target, TypeAAAA, additional, answers);
    };
    for (const auto* answer : answers) {
        if (answer->Type == TypeSRV) addHost(*answer);
        if (answer->Type != TypePTR) continue;
        const auto target = answer->Target();
        if (!target) continue;
        choose(*target, TypeSRV, additional, answers);
        choose(*target, TypeTXT, additional, answers);
    }
    // A copy, because addHost appends to `additional`, which would invalidate a loop over it. For
    // a question about _hap._tcp.local the loop above found Lamp's SRV and TXT records; this one
    // follows the SRV record to the host's addresses.
    const chosen servers = additional;
    for (const auto* record : servers) {
        if (record->Type == TypeSRV) addHost(*record);
    }
    return additional;
}

reply zone::answer(ByteView query, const net::Endpoint& from) const {
    const auto asked = ParseQuery(query);
    if (!asked) return {};
    const auto& questions = asked->Questions;
    chosen answers;
    for (const auto& question : questions) choose(question.Name, question.Type, answers, {});
    // Silence is right when nothing matches, as another host may have the answer.
    if (answers.empty()) return {};

    Response response;
    append(response.Answers, answers);
    append(response.Additional, additionalTo(answers));
    if (from.Port != Port) return forPlainClient(*asked, std::move(response));
    // A single question that wants a multicast answer sends the whole reply to everybody.
    return {response.Packets(), std::ranges::all_of(questions, &Question::Unicast)};
}

std::vector<Bytes> zone::announcement(bool goodbye) const {
    std::vector<Bytes> packets;
    const auto announce = [&](std::vector<Record> records) {
        // Each service travels with the addresses, so a neighbour that hears only this message can
        // already connect.
        records.insert(records.end(), host.begin(), host.end());
        if (records.empty()) return;
        if (goodbye) {
            for (auto& record : records) record.TTL = 0;
        }
        std::ranges::move(Response{0, {}, std::move(records), {}}.Packets(),
                          std::back_inserter(packets));
    };
    for (const auto& service : services) announce(service);
    // Without services the addresses are still announced, alone; without those too, nothing is
    // sent.
    if (services.empty()) announce({});
    return packets;
}

std::vector<Bytes> zone::goodbyes(const zone& next) const {
    Response gone;
    forEach([&](const Record& record) {
        // Changed data counts as gone: if a service moves from port 80 to 81, its old SRV record
        // gets a goodbye while its unchanged TXT record doesn't.
        if (next.has(record)) return;
        gone.Answers.push_back(record);
        gone.Answers.back().TTL = 0;
    });
    return gone.Answers.empty() ? std::vector<Bytes>() : gone.Packets();
}

}  // namespace tarnwel::mdns
