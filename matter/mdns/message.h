#pragma once

#include <cstdint>
#include <initializer_list>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/result.h"
#include "platform/net/address.h"

// DNS messages as far as multicast DNS needs them (RFC 1035, RFC 6762).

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
inline constexpr uint16_t TypeAny = 255;  // in questions
inline constexpr uint16_t ClassIN = 1;
inline constexpr uint16_t ClassAny = 255;
// In a record's class: forget what you knew. In a question's: answer to me alone.
inline constexpr uint16_t TopBit = 0x8000;

// The labels of a name, most specific first, without the empty one of the root. A label may hold
// any octets, also dots.
struct Name {
    std::vector<std::string> Labels;

    Name() = default;
    Name(std::initializer_list<std::string> labels) : Labels(labels) {}
    explicit Name(std::vector<std::string> labels) : Labels(std::move(labels)) {}

    std::string String() const;             // "_matterc._udp.local."
    bool Equal(const Name& other) const;    // whatever the case of ASCII letters
    bool IsBelow(const Name& other) const;  // exactly one label more
    size_t Size() const;                    // octets in a message
    void AppendTo(Bytes& to) const;         // never compressed
};

struct Record {
    mdns::Name Name;
    uint16_t Type = 0;
    uint16_t Class = ClassIN;
    uint32_t TTL = 0;  // seconds; 0 takes the record back
    Bytes Data;        // with whole names in it, also where the message had them compressed

    size_t Size() const;
    void AppendTo(Bytes& to) const;
    // What it says: the name that a PTR or SRV record leads to, the port of an SRV record that has
    // a target, the address of an A or AAAA record, if it is one.
    Result<mdns::Name> Target() const;
    uint16_t ServerPort() const;
    net::Address HostAddress() const;
};

struct Question {
    mdns::Name Name;
    uint16_t Type = 0;
    bool Unicast = false;  // the answer is wanted by the one who asks alone
};

// The address record of a host.
Record Address(const Name& host, const net::Address& address);

struct Query {
    uint16_t ID = 0;
    std::vector<Question> Questions;  // of the internet's class
    bool Valid = false;               // false for a response and for other operations
};

// Known answers that the message carries are not read, nor more than 100 questions.
Result<Query> ParseQuery(ByteView message);

struct Response {
    uint16_t ID = 0;
    std::vector<Question> Questions;
    std::vector<Record> Answers;
    std::vector<Record> Additional;

    static Result<Response> Parse(ByteView message);

    Bytes Marshal() const;
    // Cut so that each fits an Ethernet frame. The questions travel in the first; additional
    // records that don't fit the last are left out, all of one name and type together.
    std::vector<Bytes> Packets() const;
};

// One question after another, to everybody.
Bytes BrowseQuery(uint16_t id, const std::vector<Question>& questions);

}  // namespace tarnwel::mdns
