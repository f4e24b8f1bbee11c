#pragma once

#include <map>
#include <string>
#include <vector>

#include "platform/mdns/service.h"

namespace tarnwel::mdns {

// Everything that the responder advertises.
struct advertised {
    std::string host;                                      // the label of its name
    std::map<std::string, std::vector<Service>> services;  // by their owners
    std::vector<net::Address> addresses;                   // the host's
};

struct reply {
    std::vector<Bytes> packets;  // empty: no answer
    bool unicast = false;        // send it only to the asking host
};

// All records of the advertised services, and the messages made of them. It never changes.
class zone {
public:
    zone() = default;
    // Fails when the host's name or a service can't be advertised.
    static Result<zone> make(const advertised& what);

    reply answer(ByteView query, const net::Endpoint& from) const;
    // Announces every service with the host's addresses, each in packets of its own. Or says
    // goodbye for all.
    std::vector<Bytes> announcement(bool goodbye) const;
    // Goodbyes for everything that `next` no longer has.
    std::vector<Bytes> goodbyes(const zone& next) const;

private:
    using records = std::vector<Record>;
    using chosen = std::vector<const Record*>;

    template <class Each>
    void forEach(Each each) const;
    bool has(const Record& record) const;
    void choose(const Name& name, uint16_t type, chosen& into, const chosen& except) const;
    chosen additionalTo(const Record& answer, const chosen& answers) const;
    reply answerPlainClient(const Query& query, const chosen& answers) const;

    std::vector<records> services;  // each service with all its records
    records host;                   // its addresses
};

}  // namespace tarnwel::mdns
