#include "internal/bridgerun/run.h"

#include <algorithm>

#include "base/join.h"
#include "base/text.h"
#include "base/threads.h"
#include "base/wait.h"
#include "homekit/hap/types.h"
#include "internal/driver/unsaved.h"
#include "platform/files/files.h"

namespace tarnwel::bridgerun {

// The main bridge or a child bridge, with the accessories that the drivers put on it.
struct Run::carrier {
    bridge::Child Description;
    std::unique_ptr<bridge::Bridge> Bridge;
    std::vector<hap::AccessoryPtr> Accessories;
};

struct Run::started {
    std::string_view Name;
    driver::Running Running;
};

struct Run::listening {
    bridge::Bridge& Bridge;
    uint16_t Port;
    std::string Fault;                           // why it has no port yet; or ""
    std::unique_ptr<net::TcpListener> Listener;  // until the server takes it
    std::function<void(const Error&)> Failed;
    tarnwel::Thread Thread;
};

namespace {

constexpr auto retryAfter = std::chrono::seconds(10);
constexpr const char* lastPort = "port";  // a setting of each bridge

Result<std::unique_ptr<net::TcpListener>> openPort(uint16_t port) {
    return net::TcpListener::Listen({net::Address::Any6(), port});
}

// The port that the bridge had before, since controllers go on trying it. If it is taken, any other.
Result<std::unique_ptr<net::TcpListener>> openAnyPort(bridge::Bridge& bridge) {
    auto opened = openPort(static_cast<uint16_t>(bridge.Setting(lastPort, 0)));
    return opened ? std::move(opened) : openPort(0);
}

// A new accessory's files are flushed to the disk before it is shown. Side by side, a slow card
// takes no longer for all of them than for one.
std::vector<Result<void>> runAtOnce(const std::vector<std::function<Result<void>()>>& tasks) {
    std::vector<Result<void>> outcomes(tasks.size());
    Threads threads;
    for (size_t i = 0; i < tasks.size(); i++) {
        const auto run = [&outcomes, &tasks, i] { outcomes[i] = tasks[i](); };
        if (!threads.Start("publish", run)) run();
    }
    threads.Join();
    return outcomes;
}

}  // namespace

std::vector<cards::DeviceRef> Served::Devices() const {
    std::vector<cards::DeviceRef> devices;
    for (const auto& accessory : Accessories) {
        const auto information = accessory->Service(hap::service::AccessoryInformation);
        if (!information) continue;
        const auto text = [&](hap::TypeCode type) {
            const auto characteristic = information->Char(type);
            return characteristic ? characteristic->Value().TextOr() : "";
        };
        devices.push_back({.Key = Bridge->Key(accessory->AID),
                           .Name = text(hap::characteristic::Name),
                           .Maker = text(hap::characteristic::Manufacturer),
                           .Model = text(hap::characteristic::Model)});
    }
    return devices;
}

Run::Run(const Context& context, Config given)
    : config(std::move(given)),
      logf(config.Home.Logf),
      life(context),
      values(std::in_place, config.Home.Dir, life.Time(), logf),
      health(life, logf) {}

Result<std::unique_ptr<Run>> Run::Start(const Context& context, Config config) {
    std::unique_ptr<Run> run(new Run(context, std::move(config)));
    TRY(run->startDrivers());
    TRY(run->publishAll());
    run->serve();
    if (!run->unsaved.empty()) {
        const auto publish = [&run = *run] { return run.publishUnsaved(); };
        run->publishing.emplace(run->life.Time(), "bridge: new accessories", publish, run->logf);
        run->publishing->Save(retryAfter);
    }
    run->announce();
    return run;
}

// The drivers' objects are destroyed last, since callbacks and loops use them. The servers close
// first: that a driver ends is no news about its devices.
Run::~Run() {
    for (auto& server : servers) server.Bridge.Server->Close();
    life.Cancel();
    publishing.reset();
    { const MutexLock last(advertising); }  // later callers see that the run has ended
    for (const auto& driver : drivers) {
        for (const auto& camera : driver.Running.Cameras) camera.Camera->Close();
    }
    for (auto& server : servers) {
        server.Thread.Join();
        server.Bridge.Server->Wait();
    }
    health.Stop();
    values.reset();
    while (!drivers.empty()) drivers.pop_back();
    config.Home.Shared.Of<driver::Unsaved>()->Stop();
}

Result<void> Run::startDrivers() {
    const auto& folder = config.Home.Dir;
    TRY(openBridge(folder, {.Name = MainName, .Port = config.Port}));
    config.Settings.Code = bridges.front().Bridge->Server->Code;
    const auto renewed = config.Home.Shared.Of<driver::Unsaved>();
    renewed->Restore(config.Home);
    renewed->Start(config.Home, life.Time());
    TRY(const auto accounts, config.Home.File.Load());
    TRY(const auto listed, bridge::LoadChildren(folder, config.Drivers.Names()));
    const auto wanted = listed.value_or(bridge::Children());
    for (const auto& child : wanted.Bridges) {
        const auto opened = openBridge(child.Folder, child);
        if (!opened) return Wrap("child bridge " + child.Name, opened.error());
        bridges.back().Bridge->KeepOwner(child.Name);
        bridges.back().Bridge->Server->Code = config.Settings.Code;
    }

    for (const auto* row : config.Drivers.In(config.Drivers.Orders.Start)) {
        if (row->Start != nullptr) TRY(startDriver(*row, accounts));
    }
    noteAbsent(accounts);
    return {};
}

Result<void> Run::openBridge(const std::string& folder, bridge::Child description) {
    TRY(auto opened, bridge::Bridge::Open(folder, description.Name, life.Time()));
    opened->Server->Logf = logf;
    if (config.Settings.Verbose) opened->Server->Trace = logf;
    bridges.push_back({std::move(description), std::move(opened), {}});
    return {};
}

Run::carrier& Run::bridgeFor(std::string_view driver) {
    const auto found = std::ranges::find_if(bridges, [&](const carrier& one) {
        return std::ranges::count(one.Description.Drivers, driver) > 0;
    });
    return found != bridges.end() ? *found : bridges.front();
}

Result<void> Run::startDriver(const driver::Driver& row, const accounts::Lists& accounts) {
    auto& on = bridgeFor(row.Name);
    const driver::Env env{config.Home, life, accounts, *on.Bridge, health, config.Settings};
    const auto begun = health.Adding([&]() -> Result<void> {
        std::optional<Result<driver::Running>> running;
        if (const auto crash = CrashOf([&] { running.emplace(row.Start(env)); })) {
            return Errorf("couldn't start: {}; its devices aren't in Home until the next start",
                          *crash);
        }
        if (!*running) return running->error();
        for (const auto& accessory : (*running)->Accessories) {
            values->Follow(on.Description.Folder, accessory);
        }
        drivers.push_back({row.Name, **std::move(running)});
        return {};
    });
    if (!begun) {
        const auto& why = begun.error();
        if (Is(why, driver::ErrUnreadable) || Is(why, accounts::ErrUnreadable)) return why;
        logf("{}: {}", row.Name, why);
        return {};
    }

    for (const auto& accessory : drivers.back().Running.Accessories) {
        // After a hand edit, two records may be the same device. The bridge would then refuse all
        // accessories.
        if (std::ranges::count(on.Accessories, accessory->AID, &hap::Accessory::AID) > 0) {
            logf("{} is saved twice; keeping the first", on.Bridge->Key(accessory->AID));
            continue;
        }
        on.Accessories.push_back(accessory);
        sources.push_back(
            {.Driver = std::string(row.Name),
             .Bridge = on.Description.Name,
             .Acc = accessory,
             .Vendor = std::string(row.Vendor.value_or(row.Brand)),
             .SharesName = &on != &bridges.front() && on.Description.Name == MainName});
    }
    return {};
}

void Run::noteAbsent(const accounts::Lists& accounts) const {
    for (const auto& row : config.Drivers.Absent) {
        const auto hasFile = [&](const cards::ConfigFile& file) {
            return files::Exists(files::Join(config.Home.Dir, file.Name));
        };
        if (accounts.Holds(row.Name) ||
            (row.Files != nullptr && std::ranges::any_of(row.Files(), hasFile))) {
            logf("{}: {}; its saved data is kept", row.Name, driver::ErrAbsent.Text);
        }
    }
}

std::vector<const driver::CamServer*> Run::cameraServers() const {
    std::vector<const driver::CamServer*> all;
    for (const auto* row : config.Drivers.In(config.Drivers.Orders.Cameras)) {
        const auto driver = std::ranges::find(drivers, row->Name, &started::Name);
        if (driver == drivers.end()) continue;
        for (const auto& camera : driver->Running.Cameras) all.push_back(&camera);
    }
    return all;
}

Result<void> Run::publishAll() {
    std::vector<std::function<Result<void>()>> tasks;
    for (const auto& one : bridges) {
        tasks.emplace_back([this, &one] {
            const bool isServed = &one == &bridges.front() || !one.Accessories.empty();
            return isServed ? one.Bridge->Publish(config.Version, one.Accessories)
                            : one.Bridge->Save();
        });
    }
    const auto allCameras = cameraServers();
    for (const auto* camera : allCameras) {
        tasks.emplace_back([camera] { return camera->Bridge->PublishAccessory(); });
    }
    auto outcomes = runAtOnce(tasks);
    for (size_t i = 0; i < tasks.size(); i++) {
        if (outcomes[i] || !Is(outcomes[i].error(), hap::ErrUnsaved)) continue;
        logf("{}; new accessories appear in Home once that works", outcomes[i].error());
        unsaved.push_back(std::move(tasks[i]));
        outcomes[i] = {};
    }
    auto published = outcomes.begin();

    TRY(*published++);
    listenForMain();
    for (auto child = std::next(bridges.begin()); child != bridges.end(); ++child, ++published) {
        listenForChild(*child, *published);
    }
    for (const auto* camera : allCameras) listenForCamera(*camera, *published++);
    return {};
}

Result<void> Run::publishUnsaved() {
    std::erase_if(unsaved, [](const auto& publish) { return publish().has_value(); });
    if (!unsaved.empty()) return Error("not in Home yet");
    return {};
}

Result<Served> Run::listen(bridge::Bridge& bridge, int port,
                           std::function<void(const Error&)> failed) {
    servers.push_back({bridge, static_cast<uint16_t>(port), "", nullptr, std::move(failed), {}});
    auto& server = servers.back();
    auto opened = port == 0 ? openAnyPort(bridge) : openPort(server.Port);
    if (!opened) {
        server.Fault = opened.error().Text();
        return opened.error();
    }
    server.Listener = *std::move(opened);
    server.Port = server.Listener->Local().Port;
    return Served{.Bridge = &bridge, .Port = server.Port};
}

std::function<void(const Error&)> Run::logAs(std::string label) const {
    return
        [this, label = std::move(label)](const Error& error) { logf(Wrap(label, error).Text()); };
}

void Run::listenForMain() {
    auto& bridge = *bridges.front().Bridge;
    if (auto served = listen(bridge, config.Port, config.Failed)) {
        main = *std::move(served);
    } else {
        main = {.Bridge = &bridge, .Port = config.Port, .Key = "", .Accessories = {}};
        logf("bridge: {}; only the main bridge isn't running", served.error());
    }
    main.Accessories = bridges.front().Accessories;
}

void Run::listenForChild(const carrier& child, const Result<void>& published) {
    const auto& name = child.Description.Name;
    const auto failed = logAs("child bridge " + name);
    if (child.Accessories.empty()) {
        return failed(Error("none of its drivers has devices; not served"));
    }
    if (!published) return failed(published.error());
    auto served = listen(*child.Bridge, child.Description.Port, failed);
    if (!served) return failed(served.error());
    served->Accessories = child.Accessories;
    children.push_back(*served);
    logf("HomeKit child bridge {} on TCP port {} with {} devices, {}", name, served->Port,
         served->Accessories.size(),
         served->Server().Paired() ? "paired" : "ready to pair with the main bridge's code");
}

void Run::listenForCamera(const driver::CamServer& camera, const Result<void>& published) {
    const auto failed = logAs(camera.Camera->String());
    if (!published) return failed(published.error());
    auto served = listen(*camera.Bridge, 0, failed);
    if (!served) return failed(served.error());
    served->Key = camera.Key;
    cameras.push_back(*std::move(served));
}

void Run::serve() {
    for (auto& server : servers) {
        auto& changed = server.Bridge.Server->Changed;
        changed = [this, own = std::move(changed)] {
            if (own) own();  // a camera has its own use for it
            advertise();
        };
    }
    advertise();
    for (auto& server : servers) {
        server.Thread = Thread("homekit", [this, &server] {
            if (!server.Listener && !awaitPort(server)) return;
            // If it can't be saved, the next start only takes another one.
            (void)server.Bridge.SetSetting(lastPort, server.Port);
            const auto ended = server.Bridge.Server->Serve(std::move(server.Listener));
            if (!ended && !life.Ended()) server.Failed(ended.error());
        });
    }
}

// Another program's connection may hold the port for a while.
bool Run::awaitPort(listening& server) {
    while (!server.Listener) {
        if (!Sleep(life, retryAfter)) return false;
        if (auto opened = openPort(server.Port)) server.Listener = *std::move(opened);
    }
    {
        const MutexLock lock(advertising);
        server.Port = server.Listener->Local().Port;
        server.Fault.clear();
    }
    advertise();
    logf("bridge: TCP port {} is free now, and {} runs", server.Port, server.Bridge.Server->Name);
    return true;
}

std::string Run::MainFault() const {
    const MutexLock lock(advertising);
    return servers.front().Fault;
}

void Run::advertise() {
    MutexLock lock(advertising);
    if (life.Ended()) return;
    std::vector<mdns::Service> records;
    for (const auto& server : servers) {
        if (server.Fault.empty()) records.push_back(server.Bridge.Service(server.Port));
    }
    const auto set = config.Advertise(std::move(records));
    lock.Unlock();
    if (!set) logf("bridge: mdns: {}", set.error());
}

void Run::announce() const {
    std::vector<std::string> toPair;
    for (const auto& camera : cameras) {
        const auto& server = camera.Server();
        const bool paired = server.Paired();
        logf("HomeKit camera {} on TCP port {}, {}", server.Name, camera.Port,
             paired ? "paired" : "ready to pair");
        if (!paired) toPair.push_back(server.Name);
    }
    if (!toPair.empty()) {
        logf(
            "{} cameras to pair ({}), each with the bridge's setup code: the web page's Pairing "
            "tab shows it and their QR codes, or tarnwel-server bridge pin{}",
            toPair.size(), JoinTexts(toPair, ", "), config.DirArg);
    }
    if (!MainFault().empty()) return;
    logf("HomeKit bridge on TCP port {} with {} devices, {}", main.Port, main.Accessories.size(),
         main.Server().Paired()
             ? "paired"
             : Format("ready to pair; tarnwel-server bridge pin{} shows the code", config.DirArg));
}

std::optional<cards::CameraSettings> Run::CameraPages() const {
    for (const auto& driver : drivers) {
        if (driver.Running.CameraPages) return driver.Running.CameraPages;
    }
    return std::nullopt;
}

}  // namespace tarnwel::bridgerun
