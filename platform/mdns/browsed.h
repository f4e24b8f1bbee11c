#pragma once

#include <map>
#include <string>
#include <vector>

#include "base/clock.h"
#include "platform/mdns/browser.h"

namespace tarnwel::mdns {

// The results of a browser. Each is kept until it expires.
class browsed {
public:
    explicit browsed(std::vector<Name> types) : types(std::move(types)) {}

    void Add(ByteView message, MonoTime now);  // ignores anything but responses
    std::vector<Instance> Instances(MonoTime now);
    // The questions to ask next: for the types, and for details that are missing or expire soon.
    std::vector<Question> Questions(MonoTime now);
    // The services found, as answers to the questions for their types. Those that have lived
    // through half of their time must be told again.
    std::vector<Record> FreshAnswers(MonoTime now) const;

private:
    struct found {
        Instance instance;    // without the addresses
        Duration lifetime{};  // of the pointer to it
        MonoTime expires;
        MonoTime serverExpires;
        MonoTime textsExpire;
    };
    using addresses = std::map<net::Address, MonoTime>;  // with their expiry

    void addPointer(const Record& record, MonoTime expires);
    void addDetails(const Record& record, MonoTime expires);
    void addAddress(const Record& record, MonoTime expires);
    bool hasAddress(const Name& host, MonoTime at) const;

    const std::vector<Name> types;
    std::map<std::string, found> instances;  // by the keys of their names
    std::map<std::string, addresses> hosts;
};

// Splits questions so that each query's answers fit one message: many questions for types, but few
// where the answers are long.
std::vector<std::vector<Question>> queries(const std::vector<Question>& questions);

// The known location of one service.
struct resolved {
    Name Host;
    uint16_t Port = 0;
    std::vector<net::Address> Addrs;

    void Add(ByteView message, const Name& service);  // ignores anything but responses
    // In the order in which to try them: global IPv6 addresses, then IPv4, then link-local ones in
    // this zone.
    std::vector<net::Endpoint> Endpoints(uint32_t zone) const;
};

}  // namespace tarnwel::mdns
