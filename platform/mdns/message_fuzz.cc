#include <cstdlib>

#include "platform/mdns/browsed.h"
#include "platform/mdns/zone.h"

using namespace tarnwel;
using namespace tarnwel::mdns;

namespace {

const Service lamp{"Lamp", {"_hap", "_tcp", "local"}, 80, {"sf=0"}, {"_L1"}};

const zone& home() {
    static const zone made = *zone::make(
        {.host = "H", .services = {{"lamps", {lamp}}}, .addresses = {net::Address::Loopback4()}});
    return made;
}

// Our answers must be readable and fit a frame.
void ask(ByteView message) {
    for (const uint16_t port : {Port, uint16_t{40000}}) {
        for (const auto& packet : home().answer(message, {{}, port}).packets) {
            if (packet.size() > maxPacketSize || !Response::Parse(packet)) std::abort();
        }
    }
}

// Passes the message to a browser and a resolver that already know the lamp.
void tell(ByteView message) {
    static const Bytes announced = home().announcement(false).back();
    browsed known({lamp.Type});
    resolved where;
    for (const ByteView heard : {ByteView(announced), message}) {
        known.Add(heard, {});
        where.Add(heard, lamp.InstanceName());
    }
    (void)where.Endpoints(1);
    for (const auto& batch : queries(known.Questions(MonoTime(std::chrono::minutes(1))))) {
        const auto asked = ParseQuery(BrowseQuery(1, batch));
        if (!asked || asked->Questions.size() != batch.size()) std::abort();
    }
}

}  // namespace

// Handles the input like a message from a neighbour.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const ByteView message(data, size);
    ask(message);
    tell(message);
    const auto response = Response::Parse(message);
    if (response && !Response::Parse(response->Marshal())) std::abort();
    return 0;
}
