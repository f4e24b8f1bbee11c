#pragma once

#include <cstdint>
#include <initializer_list>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/result.h"
#include "platform/net/address.h"

// Messages of multicast DNS (RFC 1035, RFC 6762).

namespace tarnwel::mdns {

inline constexpr ErrorKind errMalformed{"mdns: malformed message"};

inline constexpr uint16_t Port = 5353;
inline constexpr size_t maxMessageSize = 9000;  // that we read
inline constexpr size_t maxPacketSize = 1452;   // that we send: fits an Ethernet frame with IPv6

inline constexpr uint16_t TypeA = 1;
inline constexpr uint16_t TypePTR = 12;
inline constexpr uint16_t TypeTXT = 16;
inline constexpr uint16_t TypeAAAA = 28;
inline constexpr uint16_t TypeSRV = 33;
inline constexpr uint16_t TypeAny = 255;  // only for questions
inline constexpr uint16_t ClassIN = 1;
inline constexpr uint16_t ClassAny = 255;
// In a record's class: forget earlier records. In a question's class: answer the sender only.
inline constexpr uint16_t TopBit = 0x8000;

// The labels of a name, the most specific first, without the root's empty label. A label may hold
// any octets, even dots.
struct Name {
    std::vector<std::string> Labels;

    Name() = default;
    Name(std::initializer_list<std::string> labels) : Labels(labels) {}
    explicit Name(std::vector<std::string> labels) : Labels(std::move(labels)) {}

    std::string String() const;             // "_matterc._udp.local."
    bool Equal(const Name& other) const;    // ignores the case of ASCII letters
    bool IsBelow(const Name& other) const;  // by exactly one label
    size_t Size() const;                    // octets in a message at most
    void AppendTo(Bytes& to) const;         // never compressed
};

struct Record {
    mdns::Name Name;
    uint16_t Type = 0;
    uint16_t Class = ClassIN;
    uint32_t TTL = 0;  // seconds; 0 withdraws the record
    Bytes Data;        // names in it are complete, even if the message had them compressed

    size_t Size() const;                   // octets in a message at most
    bool Same(const Record& other) const;  // except for the lifetime and the class
    // Read the data: the target of a PTR or SRV record, the port of an SRV record with a target,
    // and the address of an A or AAAA record.
    Result<mdns::Name> Target() const;
    uint16_t ServerPort() const;
    net::Address HostAddress() const;
};

struct Question {
    mdns::Name Name;
    uint16_t Type = 0;
    bool Unicast = false;  // only the sender wants the answer
};

// The address record of a host.
Record Address(const Name& host, const net::Address& address);

struct Query {
    uint16_t ID = 0;
    std::vector<Question> Questions;  // of class IN
    bool Valid = false;               // false for responses and other operations
};

// Skips the known answers in the message, and questions after the first 100.
Result<Query> ParseQuery(ByteView message);

struct Response {
    uint16_t ID = 0;
    std::vector<Question> Questions;
    std::vector<Record> Answers;
    std::vector<Record> Additional;

    static Result<Response> Parse(ByteView message);

    Bytes Marshal() const;
};

// Puts records into responses that fit an Ethernet frame.
class Packer {
public:
    // The first response has these questions.
    explicit Packer(uint16_t id = 0, std::vector<Question> questions = {})
        : open{id, std::move(questions), {}, {}} {}

    // Puts the records into one response if they fit: some receivers understand an answer only
    // together with the records that belong to it.
    void Add(const std::vector<Record>& answers, const std::vector<Record>& additional = {});
    std::vector<Bytes> Finish();

private:
    Response open;
    std::vector<Bytes> full;
};

// Asks all questions in one message, to be sent to everybody. It lists the known answers as far as
// they fit, so that nobody repeats them.
Bytes BrowseQuery(uint16_t id, const std::vector<Question>& questions,
                  const std::vector<Record>& known = {});

}  // namespace tarnwel::mdns
