#pragma once

#include <atomic>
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
    std::unique_ptr<bridge::Bridge> Bridge;
    std::atomic<uint16_t> Port = 0;              // where it listens, or will when the port is free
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

    const Served& Main() const;
    std::string MainFault() const;  // why it doesn't listen yet; or ""
    const std::vector<const Served*>& Children() const { return children; }
    const std::vector<const Served*>& Cameras() const { return cameras; }
    const std::vector<matterbridge::Source>& Sources() const { return sources; }
    std::vector<cards::Camera> CameraPages() const;
    health::Registry& Health() { return health; }

private:
    struct server;
    struct started;

    Run(const Context& context, Config config);

    Result<void> startDrivers();
    Result<void> openBridge(const std::string& folder, bridge::Child description);
    server& bridgeFor(std::string_view driver);
    Result<void> startDriver(const driver::Driver& row, const accounts::Lists& accounts);
    void noteAbsent(const accounts::Lists& accounts) const;
    void addCameras();

    Result<void> publishAll();
    Result<void> publish(const server& server) const;
    Result<void> publishUnsaved();
    void listen(server& server);
    void serve();
    Result<void> openPort(server& server);
    bool awaitPort(server& server);
    void advertise();
    void announce() const;

    Config config;
    const Logf logf;
    Scope life;

    std::list<server> servers;         // the main bridge, the child bridges, the cameras
    std::optional<lastValues> values;  // until the drivers go
    health::Registry health;
    std::list<started> drivers;  // in the order of their start

    std::vector<server*> served;  // all but those that couldn't be published or have no devices
    std::vector<const Served*> children;
    std::vector<const Served*> cameras;
    std::vector<matterbridge::Source> sources;

    mutable Mutex advertising;     // guards the servers' faults; keeps the lists in order
    std::vector<server*> unsaved;  // to be published again
    std::optional<Saver> publishing;
};

}  // namespace tarnwel::bridgerun
