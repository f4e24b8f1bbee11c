/*
 * Reads and writes multicast DNS messages. ParseQuery and Response::Parse check the head and then
 * let a reader go through the entries in wire order, as each begins where the one before ends.
 * Names in PTR and SRV data are written out in full while reading, so that a Record stands on its
 * own without the message. Names are written without pointers, so Size knows a record's length in
 * advance; Packets relies on that to split a response.
 */
#include "matter/mdns/message.h"

#include <algorithm>
#include <utility>

#include "base/text.h"

namespace tarnwel::mdns {

namespace {

// Six numbers of two octets: ID, flags and the four counts, which are at 4, 6, 8 and 10.
constexpr size_t headSize = 12;
constexpr size_t maxName = 255;
constexpr size_t maxQuestions = 100;  // for each we search everything that we advertise
constexpr size_t targetInSRV = 6;     // after priority, weight and port
constexpr uint16_t isResponse = 0x8000;
constexpr uint16_t operation = 0x7800;  // the operation code; 0 is a standard query
constexpr uint16_t isAuthoritative = 0x0400;

uint16_t read16(ByteView message, size_t at) { return ReadBig<uint16_t>(message.subspan(at)); }

struct nameRead {
    mdns::Name name;
    size_t end;  // the place after the name
};

// A name may end with a pointer to an earlier name. Each pointer must lead to a place before
// everything read so far, so that names can't form a loop.
Result<nameRead> readName(ByteView message, size_t at) {
    // An end of 0 means that it isn't known yet; no name can end there.
    nameRead read{{}, 0};
    size_t lowest = at;
    size_t size = 1;
    for (;;) {
        if (at >= message.size()) return errMalformed;
        const uint8_t octet = message[at];
        if (octet >= 0xc0) {
            if (at + 1 >= message.size()) return errMalformed;
            // Only the first pointer sets the end, as the caller goes on behind it and not behind
            // the place it leads to. With a pointer at 40 the name ends at 42.
            if (read.end == 0) read.end = at + 2;
            at = read16(message, at) & 0x3fff;
            if (at >= lowest) return errMalformed;
            lowest = at;
            continue;
        }
        // The two top bits must be equal: 00 is a label of up to 63 octets, 11 a pointer.
        if (octet >= 0x40) return errMalformed;
        const size_t next = at + 1 + octet;
        if (octet == 0) {
            if (read.end == 0) read.end = next;
            return read;
        }
        // Also bounds names put together through many pointers. For _tcp.local it comes to 1 + 5 +
        // 6 = 12.
        size += 1 + octet;
        if (next > message.size() || size > maxName) return errMalformed;
        read.name.Labels.emplace_back(AsText(message.subspan(at + 1, octet)));
        at = next;
    }
}

struct questionRead {
    Question question;
    int inClass = 0;
};

// Reads a message from beginning to end.
class reader {
public:
    // Needs a message of at least headSize octets, which both parsers check first: take subtracts
    // the place from the size, and that must not go below zero.
    explicit reader(ByteView message) : message(message), at(headSize) {}

    Result<questionRead> question() {
        questionRead read;
        TRY(read.question.Name, name());
        TRY(const auto fixed, take(4));
        read.question.Type = read16(fixed, 0);
        // The top bit is the wish for a unicast answer, not part of the class.
        read.question.Unicast = (read16(fixed, 2) & TopBit) != 0;
        read.inClass = read16(fixed, 2) & ~TopBit;
        return read;
    }

    Result<Record> record() {
        Record record;
        TRY(record.Name, name());
        TRY(const auto fixed, take(10));
        record.Type = read16(fixed, 0);
        record.Class = read16(fixed, 2);
        record.TTL = ReadBig<uint32_t>(fixed.subspan(4));
        // Pointers count from the beginning of the message, so a name in the data must be read by
        // its place there, not from the data alone.
        const size_t begin = at;
        TRY(const auto data, take(read16(fixed, 8)));
        record.Data = wholeData(record.Type, data, begin);
        return record;
    }

private:
    Result<mdns::Name> name() {
        TRY(auto read, readName(message, at));
        at = read.end;
        return std::move(read.name);
    }

    Result<ByteView> take(size_t size) {
        // Compared this way round, a large size can't overflow the sum.
        if (size > message.size() - at) return errMalformed;
        at += size;
        return message.subspan(at - size, size);
    }

    // If its name can't be read, the data stays as it is: with a pointer, which Target refuses.
    Bytes wholeData(uint16_t type, ByteView data, size_t begin) const {
        const size_t before = type == TypeSRV ? targetInSRV : 0;
        if ((type == TypePTR || type == TypeSRV) && data.size() > before) {
            if (const auto target = readName(message, begin + before)) {
                // An SRV record whose target is a bare pointer has 8 octets of data; this makes it
                // 6 plus the full name.
                Bytes whole = Copy(data.first(before));
                target->name.AppendTo(whole);
                return whole;
            }
        }
        return Copy(data);
    }

    ByteView message;
    size_t at;
};

void appendHead(Bytes& to, uint16_t id, uint16_t flags, size_t questions, size_t answers,
                size_t additional) {
    AppendBig(to, id);
    AppendBig(to, flags);
    AppendBig(to, static_cast<uint16_t>(questions));
    AppendBig(to, static_cast<uint16_t>(answers));
    AppendBig(to, uint16_t{0});
    AppendBig(to, static_cast<uint16_t>(additional));
}

void appendQuestions(Bytes& to, const std::vector<Question>& questions) {
    for (const auto& question : questions) {
        question.Name.AppendTo(to);
        AppendBig(to, question.Type);
        AppendBig(to, ClassIN);
    }
}

}  // namespace

std::string Name::String() const {
    std::string text;
    for (const auto& label : Labels) text += label + ".";
    return text.empty() ? "." : text;
}

bool Name::Equal(const Name& other) const {
    return std::ranges::equal(Labels, other.Labels, SameIgnoringCase);
}

// Exactly one label more: a._tcp.local is below _tcp.local, x.a._tcp.local isn't. The sizes are
// compared first, so that Labels is long enough for std::equal.
bool Name::IsBelow(const Name& other) const {
    return Labels.size() == other.Labels.size() + 1 &&
           std::equal(other.Labels.begin(), other.Labels.end(), Labels.begin() + 1,
                      SameIgnoringCase);
}

// Must match what AppendTo writes, since Packets counts with it.
size_t Name::Size() const {
    size_t size = 1;
    for (const auto& label : Labels) size += 1 + label.size();
    return size;
}

void Name::AppendTo(Bytes& to) const {
    for (const auto& label : Labels) {
        // A label must have 1 to 63 octets: an empty one would end the name, and a longer one
        // would not read back as a label.
        to.push_back(static_cast<uint8_t>(label.size()));
        Append(to, AsBytes(label));
    }
    to.push_back(0);
}

size_t Record::Size() const { return Name.Size() + 10 + Data.size(); }

void Record::AppendTo(Bytes& to) const {
    Name.AppendTo(to);
    AppendBig(to, Type);
    AppendBig(to, Class);
    AppendBig(to, TTL);
    AppendBig(to, static_cast<uint16_t>(Data.size()));
    Append(to, Data);
}

Result<mdns::Name> Record::Target() const {
    const size_t before = Type == TypeSRV ? targetInSRV : 0;
    if (Data.size() <= before) return errMalformed;
    // Nothing lies before place 0, so any pointer left in the data is refused.
    TRY(auto read, readName(ByteView(Data).subspan(before), 0));
    return std::move(read.name);
}

// For SRV records only. It needs 6 octets of data, which a successful Target has shown to be
// there.
uint16_t Record::ServerPort() const { return read16(Data, 4); }

net::Address Record::HostAddress() const {
    const size_t size = Type == TypeA ? 4 : Type == TypeAAAA ? 16 : 0;
    return Data.size() == size ? net::Address::FromOctets(Data) : net::Address();
}

Record Address(const Name& host, const net::Address& address) {
    return {host, address.Is4() ? TypeA : TypeAAAA, ClassIN, 120, Copy(address.Octets())};
}

Result<Query> ParseQuery(ByteView message) {
    if (message.size() < headSize) return errMalformed;
    Query query;
    query.ID = read16(message, 0);
    // Not an error: the caller still gets the ID, but Valid isn't set.
    if ((read16(message, 2) & (isResponse | operation)) != 0) return query;
    query.Valid = true;
    reader from(message);
    for (size_t i = std::min<size_t>(read16(message, 4), maxQuestions); i > 0; i--) {
        TRY(auto read, from.question());
        // Skipped only after reading, so that the next question begins at the right place.
        if (read.inClass != ClassIN && read.inClass != ClassAny) continue;
        query.Questions.push_back(std::move(read.question));
    }
    return query;
}

Result<Response> Response::Parse(ByteView message) {
    if (message.size() < headSize || (read16(message, 2) & isResponse) == 0) return errMalformed;
    Response response;
    response.ID = read16(message, 0);
    reader from(message);
    // Each question takes at least 5 octets, so a count that is too high runs into the end of the
    // message and fails.
    for (size_t i = read16(message, 4); i > 0; i--) {
        TRY(auto read, from.question());
        response.Questions.push_back({std::move(read.question.Name), read.question.Type});
    }
    std::vector<Record> authority;  // not wanted
    // Each number is the place of the section's count in the head. The authority records must be
    // read too, as the additional ones begin behind them.
    const std::pair<size_t, std::vector<Record>&> sections[] = {
        {6, response.Answers}, {8, authority}, {10, response.Additional}};
    for (const auto& [count, records] : sections) {
        for (size_t i = read16(message, count); i > 0; i--) {
            TRY(auto record, from.record());
            records.push_back(std::move(record));
        }
    }
    return response;
}

Bytes Response::Marshal() const {
    Bytes message;
    message.reserve(maxPacketSize);
    appendHead(message, ID, isResponse | isAuthoritative, Questions.size(), Answers.size(),
               Additional.size());
    appendQuestions(message, Questions);
    for (const auto& record : Answers) record.AppendTo(message);
    for (const auto& record : Additional) record.AppendTo(message);
    return message;
}

std::vector<Bytes> Response::Packets() const {
    std::vector<Bytes> packets;
    Response packet{ID, Questions, {}, {}};
    size_t size = packet.Marshal().size();
    for (const auto& record : Answers) {
        // A record too big for any packet still goes out, in a packet without other answers.
        if (size + record.Size() > maxPacketSize && !packet.Answers.empty()) {
            packets.push_back(packet.Marshal());
            packet = {ID, {}, {}, {}};
            size = headSize;
        }
        packet.Answers.push_back(record);
        size += record.Size();
    }
    // Keep or drop all records of one name and type: a receiver of some would forget the others.
    for (auto first = Additional.begin(); first != Additional.end();) {
        // Only neighbours form a group, so records of one name and type must stand together in
        // Additional.
        const auto end = std::find_if(first, Additional.end(), [&](const Record& record) {
            return record.Type != first->Type || !record.Name.Equal(first->Name);
        });
        size_t more = 0;
        for (auto record = first; record != end; ++record) more += record->Size();
        // Only the last packet takes additional records. With 100 octets left, a group of two
        // 60-octet records is dropped whole, and one of 40 after it still goes in.
        if (size + more <= maxPacketSize) {
            packet.Additional.insert(packet.Additional.end(), first, end);
            size += more;
        }
        first = end;
    }
    packets.push_back(packet.Marshal());
    return packets;
}

// Flags of 0 make it a standard query. Its length isn't limited here.
Bytes BrowseQuery(uint16_t id, const std::vector<Question>& questions) {
    Bytes message;
    appendHead(message, id, 0, questions.size(), 0, 0);
    appendQuestions(message, questions);
    return message;
}

}  // namespace tarnwel::mdns
