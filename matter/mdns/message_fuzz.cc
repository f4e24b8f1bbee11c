/*
 * Passes arbitrary octets as one received message to the code that answers, browses and resolves,
 * then to the parser alone. It aborts when a message written here, be it a reply or a parsed
 * response marshalled again, can't be parsed.
 */
#include <cstdlib>

#include "matter/mdns/browsed.h"
#include "matter/mdns/resolved.h"
#include "matter/mdns/zone.h"

using namespace tarnwel::mdns;

namespace {

const Name hap{"_hap", "_tcp", "local"};

const zone& home() {
    static const zone made = *zone::make({.node = {.Instance = "I", .Host = "H"},
                                          .commissionable = true,
                                          .fabrics = {{1, 2}},
                                          .services = {{"Lamp", hap, 80, {"sf=0"}}},
                                          .addresses = {tarnwel::net::Address::Loopback4()}});
    return made;
}

}  // namespace

// What any neighbour can send, and what is made of it. What we write can be read.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const tarnwel::ByteView message(data, size);
    // From port 5353 the zone answers as it does a multicast peer; 40000 leads it into the path
    // for plain clients, which echoes the questions.
    for (const uint16_t port : {Port, uint16_t{40000}}) {
        for (const auto& packet : home().answer(message, {{}, port}).packets) {
            if (!Response::Parse(packet)) abort();
        }
    }
    browsed known({hap});
    known.Add(message, {});
    queries(known.Questions({}));
    resolved().Add(message, hap);

    const auto response = Response::Parse(message);
    if (response && !Response::Parse(response->Marshal())) abort();
    return 0;
}
