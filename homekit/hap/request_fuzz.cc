/*
 * Feeds arbitrary bytes to the HomeKit server as requests of a controller that has already paired.
 * Server and phone live in one process, joined by a pair of memory streams, and are kept from one
 * input to the next. An abort marks a failure: either the setup didn't work, or a request found
 * its connection closed.
 */
#include <cstdlib>

#include "homekit/hap/makers.h"
#include "homekit/hap/server.h"
#include "platform/http/message.h"
#include "tests/homekit/controller.h"
#include "tests/kit/clock.h"
#include "tests/kit/folder.h"
#include "tests/kit/stream.h"

using namespace tarnwel;

namespace {

// An accessory with a characteristic of each format (1.9 to 1.14), and a phone that has paired.
struct home {
    home() {
        const auto service = std::make_shared<hap::Service>();
        service->Type = "43";
        service->Chars = {hap::On(),     hap::Brightness(),        hap::Hue(),
                          hap::Active(), hap::ConfiguredName("a"), hap::SetupEndpoints()};
        const auto lamp = std::make_shared<hap::Accessory>();
        lamp->AID = 1;
        lamp->Services = {hap::NewInfo({"Lamp"}), service};
        lamp->Number();
        Server.Code = "031-45-154";
        if (!Server.SetAccessories({lamp})) abort();

        auto [ours, theirs] = kit::MemoryStream::Pair();
        Server.ServeConn(std::move(theirs));
        Phone.Connect(std::move(ours));
        if (Phone.PairSetup(Server.Code) != "ok" || Phone.PairVerify() != "ok") abort();
    }

    kit::TemporaryFolder Folder;
    kit::FakeClock Clock;
    // Declared after Folder and Clock, since it uses both and has to be destroyed before them.
    hap::Server Server{*hap::OpenFileStore(Folder / "hap.json", Clock), Clock};
    homekit::Controller Phone{"phone"};
};

}  // namespace

// Uses the input as the query and the body of a paired controller's requests. Each must get an
// answer.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    static auto own = std::make_unique<home>();
    // An earlier input may have ended the connection, so a freshly paired home replaces it.
    if (own->Phone.Life().Ended()) own = std::make_unique<home>();
    const auto ask = [](const char* method, const std::string& target, std::string_view body) {
        if (own->Phone.Ask(method, target, body) == "closed") abort();
    };
    const auto text = AsText({data, size});
    // Escaping keeps the input inside the id parameter, so it can't add parameters of its own.
    ask("GET", "/characteristics?meta=1&ev=1&id=" + http::EscapeQuery(text.substr(0, 200)), "");
    ask("PUT", "/characteristics", text);
    ask("POST", "/resource", text);
    return 0;
}
