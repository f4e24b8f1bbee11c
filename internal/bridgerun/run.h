#pragma once

#include <functional>
#include <list>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "internal/bridge/children.h"
#include "internal/bridgerun/last_values.h"
#include "internal/driver/table.h"
#include "internal/matterbridge/source.h"

// The HomeKit side of the program. It takes the table of drivers and names none of them.
namespace tarnwel::bridgerun {

inline constexpr const char* MainName = "Tarnwel Bridge";

struct Config {
    const driver::Table& Drivers;  // needed only during the start
    driver::World Home;
    driver::Settings Settings;  // Run fills in the Code
    std::string Version;
    uint16_t Port = 0;  // of the main bridge; 0 is any free one

    // Called with all records whenever one changes, by one thread at a time.
    std::function<Result<void>(std::vector<mdns::Service>)> Advertise;
    std::function<void(const Error&)> Failed;  // the main bridge has stopped serving

    std::string DirArg;  // " -dir …" where a command that a person types needs it
};

// A server: the main bridge, a child bridge or a camera.
struct Served {
    bridge::Bridge* Bridge = nullptr;
    uint16_t Port = 0;
    std::string Key;                             // only of a camera
    std::vector<hap::AccessoryPtr> Accessories;  // only of a bridge, without the bridge accessory

    const hap::Server& Server() const { return *Bridge->Server; }
    std::vector<cards::DeviceRef> Devices() const;
};

// The running drivers and servers. The lists are final before any server answers: a device that is
// saved later waits for the next start. Any thread may call it.
class Run {
public:
    // Fails, and runs nothing, when a file of the bridge is malformed or the main bridge can't be
    // published. A driver, child bridge or camera that fails is logged and left out. A server whose
    // port is taken, even the main bridge's, starts as soon as the port is free. The drivers'
    // context ends with `context`, or with the run.
    static Result<std::unique_ptr<Run>> Start(const Context& context, Config config);
    ~Run();  // waits for all callbacks and loops

    const Served& Main() const { return main; }
    std::string MainFault() const;  // why it doesn't listen yet; or ""
    const std::vector<Served>& Children() const { return children; }
    const std::vector<Served>& Cameras() const { return cameras; }
    const std::vector<matterbridge::Source>& Sources() const { return sources; }
    std::optional<cards::CameraSettings> CameraPages() const;
    health::Registry& Health() { return health; }

private:
    struct carrier;
    struct started;
    struct listening;

    Run(const Context& context, Config config);

    Result<void> startDrivers();
    Result<void> openBridge(const std::string& folder, bridge::Child description);
    carrier& bridgeFor(std::string_view driver);
    Result<void> startDriver(const driver::Driver& row, const accounts::Lists& accounts);
    void noteAbsent(const accounts::Lists& accounts) const;

    Result<void> publishAll();
    Result<void> publishUnsaved();
    std::vector<const driver::CamServer*> cameraServers() const;
    Result<Served> listen(bridge::Bridge& bridge, int port,
                          std::function<void(const Error&)> failed);
    void listenForMain();
    void listenForChild(const carrier& child, const Result<void>& published);
    void listenForCamera(const driver::CamServer& camera, const Result<void>& published);
    void serve();
    bool awaitPort(listening& server);
    void advertise();
    void announce() const;
    std::function<void(const Error&)> logAs(std::string label) const;

    Config config;
    const Logf logf;
    Scope life;

    std::list<carrier> bridges;        // the main one first
    std::optional<lastValues> values;  // until the drivers go
    health::Registry health;
    std::list<started> drivers;  // in the order of their start
    std::list<listening> servers;

    Served main;
    std::vector<Served> children;
    std::vector<Served> cameras;
    std::vector<matterbridge::Source> sources;

    mutable Mutex advertising;  // guards the servers' faults; keeps the lists in order
    std::vector<std::function<Result<void>()>> unsaved;  // to be published again
    std::optional<Saver> publishing;
};

}  // namespace tarnwel::bridgerun
