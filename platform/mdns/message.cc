/*
 * Turns DNS messages into questions and records, and back. Parsing goes through a reader, which
 * walks once from the head to the end; marshalling goes through a writer, which shortens repeated
 * names. The reader writes out the names inside PTR and SRV data, so a record no longer depends on
 * the message it came from and can be compared or sent in another one. Packer spreads records over
 * as many responses as the size limit asks for.
 */
#include "platform/mdns/message.h"

#include <algorithm>
#include <functional>
#include <map>
#include <utility>

#include "base/text.h"

namespace tarnwel::mdns {

namespace {

constexpr size_t headSize = 12;
// Where the head has the number of entries in each section.
constexpr size_t questionCount = 4;
constexpr size_t answerCount = 6;
constexpr size_t authorityCount = 8;
constexpr size_t additionalCount = 10;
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
    // An end of 0 means not known yet. It is set once, at the first pointer or at the closing
    // zero, since reading goes on after the name's own octets and not where a pointer led.
    nameRead read{{}, 0};
    size_t lowest = at;
    // The closing zero counts towards maxName too.
    size_t size = 1;
    for (;;) {
        if (at >= message.size()) return errMalformed;
        const uint8_t octet = message[at];
        if (octet >= 0xc0) {
            if (at + 1 >= message.size()) return errMalformed;
            if (read.end == 0) read.end = at + 2;
            // The lower 14 bits are the place: c0 0c leads to 12, right after the head.
            at = read16(message, at) & 0x3fff;
            // A name at 40 may point to 12, but what follows there may only point below 12. So the
            // number of jumps is limited.
            if (at >= lowest) return errMalformed;
            lowest = at;
            continue;
        }
        // A label has at most 63 octets. Lengths from 0x40 to 0xbf are neither a label nor a
        // pointer.
        if (octet >= 0x40) return errMalformed;
        const size_t next = at + 1 + octet;
        if (octet == 0) {
            if (read.end == 0) read.end = next;
            return read;
        }
        size += 1 + octet;
        // This check must come before the label is taken, as it keeps subspan within the message.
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
    // The message must have a whole head, which both parsing functions check first. After that
    // `at` never passes the end, so the subtraction in `take` can't wrap.
    explicit reader(ByteView message) : message(message), at(headSize) {}

    Result<questionRead> question() {
        questionRead read;
        TRY(read.question.Name, name());
        TRY(const auto fixed, take(4));
        read.question.Type = read16(fixed, 0);
        // In a question the top bit of the class asks for a direct answer, so it is split off. A
        // record keeps its class as it came, with that bit.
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
        // Pointers in the data count from the start of the message, so its place there is needed,
        // not just its octets.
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
        if (size > message.size() - at) return errMalformed;
        at += size;
        return message.subspan(at - size, size);
    }

    // If its name can't be read, the data stays as it is: with a pointer, which Target refuses.
    Bytes wholeData(uint16_t type, ByteView data, size_t begin) const {
        const size_t before = type == TypeSRV ? targetInSRV : 0;
        // SRV data of six octets and the pointer c0 0c becomes these six octets and the full name
        // from place 12. Data too short to have a name is copied as it is.
        if ((type == TypePTR || type == TypeSRV) && data.size() > before) {
            if (const auto target = readName(message, begin + before)) {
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

// Writes a message from beginning to end. If an earlier name had the same last labels, a pointer to
// them takes their place.
class writer {
public:
    writer(uint16_t id, uint16_t flags) {
        message.reserve(maxPacketSize);
        AppendBig(message, id);
        AppendBig(message, flags);
        // ID and flags take 4 octets; the other 8 are the four counts, which start at 0.
        message.resize(headSize);
    }

    void question(const Question& question) {
        count(questionCount);
        name(question.Name);
        AppendBig(message, question.Type);
        AppendBig(message, question.Unicast ? uint16_t{ClassIN | TopBit} : ClassIN);
    }

    void record(const Record& record, size_t section) {
        count(section);
        name(record.Name);
        AppendBig(message, record.Type);
        AppendBig(message, record.Class);
        AppendBig(message, record.TTL);
        const size_t at = message.size();
        // Holds the place of the length, which is known only once the name has been written,
        // perhaps shortened.
        AppendBig(message, uint16_t{0});
        // Plain DNS clients may not expect a pointer in an SRV record.
        const auto target = record.Type == TypePTR ? record.Target() : errMalformed;
        if (target) {
            name(*target);
        } else {
            Append(message, record.Data);
        }
        // The 2 octets of the length field don't count.
        const size_t size = message.size() - at - 2;
        message[at] = static_cast<uint8_t>(size >> 8);
        message[at + 1] = static_cast<uint8_t>(size);
    }

    Bytes message;

private:
    void count(size_t section) {
        // Adds one to a big-endian number of two octets: 00 ff becomes 01 00, because the low
        // octet wraps to 0 and carries.
        if (++message[section + 1] == 0) message[section]++;
    }

    // Looks up the whole name first, then what is left after each label. If _hap._tcp.local. was
    // written at 12, its endings are known at 12, 17 and 22, and Lamp._hap._tcp.local. becomes 04,
    // "Lamp" and c0 0c. The lookup compares octets, so names that differ in case keep their own
    // spelling.
    void name(const mdns::Name& name) {
        Bytes whole;
        name.AppendTo(whole);
        auto rest = AsText(whole);
        // One octet left is the closing zero, for which a pointer would be longer.
        while (rest.size() > 1) {
            const auto known = endings.find(rest);
            if (known != endings.end()) {
                return AppendBig(message, static_cast<uint16_t>(0xc000 | known->second));
            }
            // A pointer has 14 bits for the place, so later places can't be used.
            if (message.size() < 0x4000) endings.emplace(rest, message.size());
            const size_t label = 1 + static_cast<uint8_t>(rest[0]);
            Append(message, AsBytes(rest.substr(0, label)));
            rest.remove_prefix(label);
        }
        message.push_back(0);
    }

    std::map<std::string, size_t, std::less<>> endings;  // the places of names, or of their ends
};

}  // namespace

std::string Name::String() const {
    std::string text;
    for (const auto& label : Labels) text += label + ".";
    return text.empty() ? "." : text;
}

bool Name::Equal(const Name& other) const {
    return std::ranges::equal(Labels, other.Labels, SameIgnoringCase);
}

// Below means exactly one label more: Lamp._hap._tcp.local. is below _hap._tcp.local., but
// two.Labels._hap._tcp.local. isn't. The sizes are compared first, which makes it certain that
// there is a first label to skip.
bool Name::IsBelow(const Name& other) const {
    return Labels.size() == other.Labels.size() + 1 &&
           std::equal(other.Labels.begin(), other.Labels.end(), Labels.begin() + 1,
                      SameIgnoringCase);
}

// The octets without any pointer: H.local. takes 2 + 6 + 1 = 9.
size_t Name::Size() const {
    size_t size = 1;
    for (const auto& label : Labels) size += 1 + label.size();
    return size;
}

void Name::AppendTo(Bytes& to) const {
    for (const auto& label : Labels) {
        to.push_back(static_cast<uint8_t>(label.size()));
        Append(to, AsBytes(label));
    }
    to.push_back(0);
}

// Type, class, TTL and length take 2 + 2 + 4 + 2 = 10 octets. Pointers can only make the written
// record smaller.
size_t Record::Size() const { return Name.Size() + 10 + Data.size(); }

// Class and TTL are left out, so a goodbye with TTL 0 is the same as the record that it withdraws.
bool Record::Same(const Record& other) const {
    return Type == other.Type && Data == other.Data && Name.Equal(other.Name);
}

Result<mdns::Name> Record::Target() const {
    const size_t before = Type == TypeSRV ? targetInSRV : 0;
    if (Data.size() <= before) return errMalformed;
    // Reading starts at place 0, and no pointer can lead before that, so readName refuses each
    // one. It would count from a message that isn't here.
    TRY(auto read, readName(ByteView(Data).subspan(before), 0));
    return std::move(read.name);
}

// Needs the data of an SRV record with at least 6 octets. A Target that could be read from it
// proves that.
uint16_t Record::ServerPort() const { return read16(Data, 4); }

net::Address Record::HostAddress() const {
    const size_t size = Type == TypeA ? 4 : Type == TypeAAAA ? 16 : 0;
    // An A record must have 4 octets and an AAAA record 16; with any other size they give a
    // default address.
    return Data.size() == size ? net::Address::FromOctets(Data) : net::Address();
}

Record Address(const Name& host, const net::Address& address) {
    return {host, address.Is4() ? TypeA : TypeAAAA, ClassIN, 120, Copy(address.Octets())};
}

Result<Query> ParseQuery(ByteView message) {
    if (message.size() < headSize) return errMalformed;
    Query query;
    query.ID = read16(message, 0);
    // A response or another operation is no error: the caller gets the ID, but Valid isn't set and
    // there are no questions.
    if ((read16(message, 2) & (isResponse | operation)) != 0) return query;
    query.Valid = true;
    reader from(message);
    for (size_t i = std::min<size_t>(read16(message, questionCount), maxQuestions); i > 0; i--) {
        TRY(auto read, from.question());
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
    for (size_t i = read16(message, questionCount); i > 0; i--) {
        TRY(auto read, from.question());
        response.Questions.push_back({std::move(read.question.Name), read.question.Type});
    }
    // These records must be read all the same, because the additional ones begin where they end.
    std::vector<Record> authority;  // not wanted
    const std::pair<size_t, std::vector<Record>&> sections[] = {
        {answerCount, response.Answers},
        {authorityCount, authority},
        {additionalCount, response.Additional}};
    for (const auto& [count, records] : sections) {
        for (size_t i = read16(message, count); i > 0; i--) {
            TRY(auto record, from.record());
            records.push_back(std::move(record));
        }
    }
    return response;
}

Bytes Response::Marshal() const {
    writer to(ID, isResponse | isAuthoritative);
    for (const auto& question : Questions) to.question(question);
    for (const auto& record : Answers) to.record(record, answerCount);
    for (const auto& record : Additional) to.record(record, additionalCount);
    return std::move(to.message);
}

// Adds the records on trial and measures the result. If it is too large, they are taken out again,
// the open message moves to `full`, and they get a new one. If even that can't hold them together,
// they are added one by one.
void Packer::Add(const std::vector<Record>& answers, const std::vector<Record>& additional) {
    const size_t answersBefore = open.Answers.size();
    const size_t additionalBefore = open.Additional.size();
    const auto addNew = [&](const std::vector<Record>& records, std::vector<Record>& to) {
        for (const auto& record : records) {
            const auto isSame = [&](const Record& other) { return record.Same(other); };
            // The additional records are compared after the answers went in, so one that is
            // already an answer isn't repeated.
            const bool known = std::ranges::any_of(open.Answers, isSame) ||
                               std::ranges::any_of(open.Additional, isSame);
            if (!known) to.push_back(record);
        }
    };
    addNew(answers, open.Answers);
    addNew(additional, open.Additional);
    if (open.Marshal().size() <= maxPacketSize) return;

    const bool wasEmpty = answersBefore + additionalBefore == 0;
    // A single record goes out even if it is larger than the limit.
    if (wasEmpty && answers.size() + additional.size() == 1) return;  // can't be split
    // New records are at the end, so the old sizes remove just these.
    open.Answers.resize(answersBefore);
    open.Additional.resize(additionalBefore);
    if (!wasEmpty) {
        full.push_back(open.Marshal());
        open = {open.ID, {}, {}, {}};
        // The open message is empty now, so this call doesn't come here again with the same
        // records.
        return Add(answers, additional);
    }
    for (const auto& record : answers) Add({record});
    for (const auto& record : additional) Add({}, {record});
}

std::vector<Bytes> Packer::Finish() {
    // Without open records there is no last message, and the result may be empty.
    if (!open.Answers.empty() || !open.Additional.empty()) full.push_back(open.Marshal());
    return std::move(full);
}

Bytes BrowseQuery(uint16_t id, const std::vector<Question>& questions,
                  const std::vector<Record>& known) {
    writer to(id, 0);
    for (const auto& question : questions) to.question(question);
    // Known answers are left out if their question isn't in this query or if they don't fit. A
    // smaller one may still fit after a large one was passed over. The questions themselves are
    // written whatever their size.
    for (const auto& record : known) {
        const bool answers = std::ranges::any_of(questions, [&](const Question& question) {
            return question.Type == record.Type && question.Name.Equal(record.Name);
        });
        // Size counts names in full, so a record that passes stays within the limit once written.
        const bool fits = to.message.size() + record.Size() <= maxPacketSize;
        if (answers && fits) to.record(record, answerCount);
    }
    return std::move(to.message);
}

}  // namespace tarnwel::mdns
