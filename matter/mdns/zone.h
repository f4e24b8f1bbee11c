#pragma once

#include <vector>

#include "matter/mdns/service.h"

namespace tarnwel::mdns {

// What is to be known on the network.
struct advertised {
    mdns::Node node;
    bool commissionable = true;
    std::vector<Operational> fabrics;
    std::vector<Service> services;
    std::vector<net::Address> addresses;  // of the host
};

struct reply {
    std::vector<Bytes> packets;  // none when there is nothing to say
    bool unicast = false;        // to the one who asked, not to everybody
};

// All records of what is advertised, and what is said with them. It never changes.
class zone {
public:
    zone() = default;
    // Fails when the node or a service can't be advertised.
    static Result<zone> make(const advertised& what);

    reply answer(ByteView query, const net::Endpoint& from) const;
    // Every service with the host's addresses, in packets of its own; or their goodbyes.
    std::vector<Bytes> announcement(bool goodbye) const;
    // Goodbyes for what `next` no longer has.
    std::vector<Bytes> goodbyes(const zone& next) const;

private:
    using records = std::vector<Record>;
    using chosen = std::vector<const Record*>;

    template <class Each>
    void forEach(Each each) const;
    bool has(const Record& record) const;
    void choose(const Name& name, uint16_t type, chosen& into, const chosen& except) const;
    chosen additionalTo(const chosen& answers) const;

    std::vector<records> services;  // each with all that belongs to it
    records host;                   // its addresses
};

}  // namespace tarnwel::mdns
