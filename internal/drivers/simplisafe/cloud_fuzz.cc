#include "internal/drivers/simplisafe/system.h"
#include "tests/kit/accessory/accessory.h"
#include "tests/kit/clock.h"
#include "tests/kit/http.h"

using namespace tarnwel;
using namespace tarnwel::simplisafe;

// The input serves as every reply of the cloud, as an event, and as pasted text.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const auto text = AsText({data, size});
    kit::FakeClock clock;
    const auto root = Context::Root(clock);
    const auto web = std::make_shared<kit::FakeClient>();
    web->Answer("https://", kit::Reply(std::string(text)));
    Client client(Context::Root(clock), web,
                  {"a", "r", clock.Now().Wall + std::chrono::hours(1), 1});

    SavedSystem saved;
    for (int type = 4; type <= 20; type++) {
        saved.Sensors.push_back({std::to_string(type), static_cast<SensorType>(type)});
    }
    System system(root, client, saved, Control::Full, [](const std::string&) {});
    kit::MemoryIDs ids;
    (void)system.Build(ids);
    system.Poll(root, [](const Result<void>&) {});
    Dispatch(text, {[&](const Event& event) { system.OnEvent(event); }, [] {}});

    (void)api::Picture(root, client, "c", 1);
    (void)client.Exchange(root, CodeFrom(text).value_or(""), "v");
    return 0;
}
