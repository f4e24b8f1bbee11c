/*
 * Feeds arbitrary bytes to the parsers of the players' XML, and lets a topology follow whatever
 * groups come out.
 */
#include "base/bytes.h"
#include "internal/drivers/sonos/client.h"
#include "internal/drivers/sonos/topology.h"

using namespace tarnwel;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* octets, size_t size) {
    const auto text = AsText({octets, size});
    (void)sonos::FaultCode(text);
    (void)sonos::ParseDescription(text);
    (void)sonos::MACOf(text);

    if (const auto groups = sonos::ParseGroups(text)) {
        // CoordinatorOf takes only saved players, so A has to be one.
        sonos::Topology topology({.Players = {{.ID = "A"}}});
        topology.Follow(*groups);
        (void)topology.CoordinatorOf("A");
    }
    return 0;
}
