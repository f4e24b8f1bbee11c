/*
 * Runs the main bridge, the child bridges and the cameras as HomeKit servers from start to
 * shutdown. Run::Start sets the order: startDrivers opens the bridges and collects the drivers'
 * accessories, publishAll stores them and opens the ports, announce logs the result and serve
 * gives each server a thread. All servers are held in servers, main bridge first; served,
 * children, cameras and unsaved point into it, so it must not grow once publishAll has begun. The
 * mutex advertising guards what the threads change later, above all Fault, and the destructor
 * takes everything down in a fixed order.
 */
#include "internal/bridgerun/run.h"

#include <algorithm>

#include "base/join.h"
#include "base/text.h"
#include "base/threads.h"
#include "base/wait.h"
#include "homekit/hap/types.h"
#include "internal/driver/renewed_tokens.h"
#include "platform/files/files.h"

namespace tarnwel::bridgerun {

// One HomeKit server: the main bridge, a child bridge or a camera. Key is set for cameras alone,
// and the code tells them from bridges by it.
struct Run::server : Served {
    bridge::Child Description;  // of a bridge
    std::string Label;          // for log lines
    // Written by the publishing thread of this server and read after publishAll has joined them
    // all, so it needs no lock.
    Result<void> Published;
    std::string Fault;                           // why it has no port yet; or ""
    std::unique_ptr<net::TcpListener> Listener;  // until the HomeKit server takes it
    tarnwel::Thread Thread;

    // True only for a child bridge whose drivers brought nothing. The main bridge and the cameras
    // have no drivers in their Description, so the main bridge is served even when empty.
    bool LacksDevices() const { return !Description.Drivers.empty() && Accessories.empty(); }
};

struct Run::started {
    std::string_view Name;
    driver::Running Running;
};

namespace {

// Serves two purposes: the pause between tries for a busy port, and the delay handed to publishing
// for unsaved accessories.
constexpr auto retryAfter = std::chrono::seconds(10);
constexpr const char* lastPort = "port";  // a setting of each bridge

// No value means that nothing was heard yet, which differs from false, a device known not to be
// there.
std::optional<bool> answers(hap::Presence presence) {
    if (presence == hap::Presence::Unheard) return std::nullopt;
    return presence == hap::Presence::There;
}

}  // namespace

std::vector<cards::DeviceRef> Served::Devices() const {
    std::vector<cards::DeviceRef> devices;
    for (const auto& accessory : Accessories) {
        const auto information = accessory->Service(hap::service::AccessoryInformation);
        // An accessory without this service has no name to show and is left out, so the result can
        // be shorter than Accessories.
        if (!information) continue;
        const auto text = [&](hap::TypeCode type) {
            const auto characteristic = information->Char(type);
            return characteristic ? characteristic->Value().TextOr() : "";
        };
        devices.push_back({.Key = Bridge->Key(accessory->AID),
                           .Name = text(hap::characteristic::Name),
                           .Maker = text(hap::characteristic::Manufacturer),
                           .Model = text(hap::characteristic::Model),
                           .Answers = answers(accessory->Presence())});
    }
    return devices;
}

// values and health are built from config, life and logf. Members are initialized in the order of
// their declaration, not of this list, so those three must be declared first.
Run::Run(const Context& context, Config given)
    : config(std::move(given)),
      logf(config.Home.Logf),
      life(context),
      values(std::in_place, config.Home.Dir, life.Time(), logf),
      health(life, logf) {}

Result<std::unique_ptr<Run>> Run::Start(const Context& context, Config config) {
    std::unique_ptr<Run> run(new Run(context, std::move(config)));
    // If this or publishAll fails, the unique_ptr destroys a half-started Run, so the destructor
    // must cope with missing threads, drivers and publishing.
    TRY(run->startDrivers());
    TRY(run->publishAll());
    run->announce();
    run->serve();
    if (!run->unsaved.empty()) {
        // Captures the Run itself, not the local unique_ptr, which is gone once Start returns.
        const auto publish = [&run = *run] { return run.publishUnsaved(); };
        run->publishing.emplace(run->life.Time(), "bridge: new accessories", publish, run->logf);
        run->publishing->Save(retryAfter);
    }
    return run;
}

// The drivers' objects are destroyed last, since callbacks and loops use them. The servers close
// first: that a driver ends is no news about its devices.
Run::~Run() {
    for (auto& server : servers) server.Bridge->Server->Close();
    // From here life.Ended() is true: awaitPort gives up, an error from Serve is no longer
    // reported and advertise does nothing.
    life.Cancel();
    // Its callback uses pointers into servers and the accessories of the drivers, so it goes
    // before both.
    publishing.reset();
    { const MutexLock last(advertising); }  // later callers see that the run has ended
    for (const auto& driver : drivers) {
        for (const auto& camera : driver.Running.Cameras) camera.Camera->Close();
    }
    for (auto& server : servers) {
        // The threads must be over before the drivers go, as the servers still use their
        // accessories.
        server.Thread.Join();
        server.Bridge->Server->Wait();
    }
    health.Stop();
    // It follows accessories that belong to the drivers, so it goes first. The drivers then go one
    // at a time, the last started first.
    values.reset();
    while (!drivers.empty()) drivers.pop_back();
    // Started before the first driver, so it stops after the last one is gone.
    config.Home.Shared.Of<driver::RenewedTokens>()->Stop();
}

Result<void> Run::startDrivers() {
    const auto& folder = config.Home.Dir;
    // Must be the first: bridgeFor, Main and MainFault take servers.front() for the main bridge.
    TRY(openBridge(folder, {.Name = MainName, .Port = config.Port}));
    servers.front().Label = "bridge";
    // Set before any driver starts, since each gets the Settings in its Env. The child bridges
    // below take the same code.
    config.Settings.Code = servers.front().Bridge->Server->Code;
    const auto tokens = config.Home.Shared.Of<driver::RenewedTokens>();
    tokens->Start(config.Home, life.Time());
    TRY(const auto accounts, tokens->Load(config.Home));
    TRY(const auto listed, bridge::LoadChildren(folder, config.Drivers.Names()));
    const auto wanted = listed.value_or(bridge::Children());
    for (const auto& child : wanted.Bridges) {
        const auto opened = openBridge(child.Folder, child);
        // Ends the start instead of skipping the child. If it were skipped, bridgeFor would put
        // its drivers' accessories on the main bridge.
        if (!opened) return Wrap("child bridge " + child.Name, opened.error());
        auto& server = servers.back();
        server.Label = "child bridge " + child.Name;
        server.Bridge->KeepOwner(child.Name);
        server.Bridge->Server->Code = config.Settings.Code;
    }

    for (const auto* row : config.Drivers.In(config.Drivers.Orders.Start)) {
        if (row->Start != nullptr) TRY(startDriver(*row, accounts));
    }
    noteAbsent(accounts);
    addCameras();
    return {};
}

Result<void> Run::openBridge(const std::string& folder, bridge::Child description) {
    TRY(auto opened, bridge::Bridge::Open(folder, description.Name, life.Time()));
    opened->Server->Logf = logf;
    if (config.Settings.Verbose) opened->Server->Trace = logf;
    auto& server = servers.emplace_back();
    server.Bridge = std::move(opened);
    // The wanted port for now, where 0 means any; openPort replaces it with the one in use.
    server.Port = static_cast<uint16_t>(description.Port);
    server.Description = std::move(description);
    return {};
}

Run::server& Run::bridgeFor(std::string_view driver) {
    // If a child lists the drivers a and b, both go there and an unlisted c goes to the main
    // bridge. If two children list the same driver, the first gets it.
    const auto found = std::ranges::find_if(servers, [&](const server& one) {
        return std::ranges::count(one.Description.Drivers, driver) > 0;
    });
    return found != servers.end() ? *found : servers.front();
}

Result<void> Run::startDriver(const driver::Driver& row, const accounts::Lists& accounts) {
    auto& on = bridgeFor(row.Name);
    const driver::Env env{config.Home, life, accounts, *on.Bridge, health, config.Settings};
    const auto begun = health.Adding([&]() -> Result<void> {
        std::optional<Result<driver::Running>> running;
        // After a crash running is still empty, so this branch has to return before it is read
        // below.
        if (const auto crash = CrashOf([&] { running.emplace(row.Start(env)); })) {
            return Errorf("couldn't start: {}; its devices aren't in Home until the next start",
                          *crash);
        }
        if (!*running) return running->error();
        for (const auto& accessory : (*running)->Accessories) {
            values->Follow(on.Description.Folder, *accessory);
        }
        drivers.push_back({row.Name, **std::move(running)});
        return {};
    });
    if (!begun) {
        const auto& why = begun.error();
        // Only unreadable data ends the whole start. After any other failure, a crash included,
        // this driver's devices are missing and the other drivers go on.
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
        // SharesName marks a child bridge that bears the main bridge's name, where the name in
        // Bridge alone couldn't tell the two apart.
        sources.push_back({.Driver = std::string(row.Name),
                           .Bridge = on.Description.Name,
                           .Acc = accessory,
                           .Vendor = std::string(row.Vendor.value_or(row.Brand)),
                           .SharesName = &on != &servers.front() && on.Description.Name == MainName,
                           .Folder = on.Description.Folder});
    }
    return {};
}

void Run::noteAbsent(const accounts::Lists& accounts) const {
    for (const auto& row : config.Drivers.Absent) {
        const auto hasFile = [&](const cards::ConfigFile& file) {
            return files::Exists(files::Join(config.Home.Dir, file.Name));
        };
        // Saved records or one of the driver's own files are enough for the line; a driver that
        // was never set up stays unmentioned.
        if (accounts.Holds(row.Name) ||
            (row.Files != nullptr && std::ranges::any_of(row.Files(), hasFile))) {
            logf("{}: {}; its saved data is kept", row.Name, driver::ErrAbsent.Text);
        }
    }
}

void Run::addCameras() {
    for (const auto* row : config.Drivers.In(config.Drivers.Orders.Cameras)) {
        const auto driver = std::ranges::find(drivers, row->Name, &started::Name);
        // A driver that failed to start, or has no Start, isn't in drivers and so has no cameras
        // to add.
        if (driver == drivers.end()) continue;
        for (auto& camera : driver->Running.Cameras) {
            auto& server = servers.emplace_back();
            // The bridge moves to servers while the Camera stays with its driver, which is why the
            // destructor closes them in separate loops.
            server.Bridge = std::move(camera.Bridge);
            server.Key = camera.Key;
            // It may sleep for hours. All else that it shows is only true while it runs.
            values->Follow(bridge::CameraDir(config.Home.Dir, camera.Key),
                           *server.Bridge->Accessory(), hap::service::Battery);
            server.Label = camera.Camera->String();
        }
    }
}

Result<void> Run::publishAll() {
    // A new accessory's files are flushed to the disk before it is shown. Side by side, a slow card
    // takes no longer for all of them than for one.
    Threads threads;
    for (auto& server : servers) {
        const auto run = [this, &server] { server.Published = publish(server); };
        // Without a new thread the work is done on this one. Left out, Published would keep its
        // initial value and pass for a success.
        if (!threads.Start("publish", run)) run();
    }
    threads.Join();

    for (auto& server : servers) {
        // An unsaved server is still served and gets tried again later. Any other failure ends the
        // start for the main bridge, but only leaves out a child bridge or a camera.
        if (!server.Published) {
            const auto& why = server.Published.error();
            if (Is(why, hap::ErrUnsaved)) {
                logf("{}; new accessories appear in Home once that works", why);
                unsaved.push_back(&server);
            } else if (&server == &servers.front()) {
                return why;
            } else {
                logf("{}: {}", server.Label, why);
                continue;
            }
        }
        listen(server);
    }
    return {};
}

Result<void> Run::publish(const server& server) const {
    if (!server.Key.empty()) return server.Bridge->PublishAccessory();
    if (server.LacksDevices()) return server.Bridge->Save();
    return server.Bridge->Publish(config.Version, server.Accessories);
}

Result<void> Run::publishUnsaved() {
    // Each call tries only what is left: if two of three succeed, the next call has one to do. The
    // error below reports that some remain.
    std::erase_if(unsaved, [this](const server* one) { return publish(*one).has_value(); });
    if (!unsaved.empty()) return Error("not in Home yet");
    return {};
}

void Run::listen(server& server) {
    if (server.LacksDevices()) {
        logf("{}: none of its drivers has devices; not served", server.Label);
        return;
    }
    // A busy port doesn't keep the server out of served: its thread waits for the port in
    // awaitPort.
    if (const auto opened = openPort(server); !opened) {
        logf("{}: {}; it starts when the port is free", server.Label, opened.error());
    }
    // The main bridge always arrives first, so it becomes served.front() and goes into neither of
    // the two other lists.
    if (!served.empty()) (server.Key.empty() ? children : cameras).push_back(&server);
    served.push_back(&server);
}

// If any port will do, it takes the last run's, since controllers go on trying that.
Result<void> Run::openPort(server& server) {
    const auto listen = [](int64_t port) {
        return net::TcpListener::Listen({net::Address::Any6(), static_cast<uint16_t>(port)});
    };
    const int wanted = server.Description.Port;
    // With no wanted port and 50000 from the last run, it tries 50000, then lets the system
    // choose. A wanted port has no such fallback: if it is taken, that is the error.
    auto opened = listen(wanted != 0 ? wanted : server.Bridge->Setting(lastPort, 0));
    if (!opened && wanted == 0) opened = listen(0);

    // Taken only after the ports were tried. It covers Fault, which advertise and MainFault read
    // from other threads.
    const MutexLock lock(advertising);
    server.Fault = opened ? "" : opened.error().Text();
    if (!opened) return opened.error();
    server.Listener = *std::move(opened);
    // Asks the listener, since after a request for port 0 only it knows the real number.
    server.Port = server.Listener->Local().Port;
    return {};
}

void Run::serve() {
    for (auto* server : served) {
        auto& changed = server->Bridge->Server->Changed;
        // All hooks are set before the first thread starts, so none is replaced while its server
        // runs.
        changed = [this, own = std::move(changed)] {
            if (own) own();  // a camera has its own use for it
            advertise();
        };
    }
    advertise();
    for (auto* server : served) {
        server->Thread = Thread("homekit", [this, server] {
            if (!server->Listener && !awaitPort(*server)) return;
            // If it can't be saved, the next start only takes another one.
            (void)server->Bridge->SetSetting(lastPort, server->Port);
            const auto ended = server->Bridge->Server->Serve(std::move(server->Listener));
            if (ended || life.Ended()) return;
            // Without the main bridge the run has failed, so the owner is told through
            // config.Failed. The end of a child bridge or a camera is only logged.
            if (server == served.front()) return config.Failed(ended.error());
            logf("{}: {}", server->Label, ended.error());
        });
    }
}

// Another program's connection may hold the port for a while.
bool Run::awaitPort(server& server) {
    do {
        // Waits first, because the try in listen has just failed.
        if (!Sleep(life, retryAfter)) return false;
    } while (!openPort(server));
    // openPort has cleared Fault, so this server now gets its record. The lock must be free again
    // by now, as advertise takes it too.
    advertise();
    logf("{}: TCP port {} is free now", server.Label, server.Port.load());
    return true;
}

const Served& Run::Main() const { return servers.front(); }

std::string Run::MainFault() const {
    // The text is copied under the lock, because the main bridge's thread may clear it in openPort
    // at any time.
    const MutexLock lock(advertising);
    return servers.front().Fault;
}

void Run::advertise() {
    MutexLock lock(advertising);
    if (life.Ended()) return;
    std::vector<mdns::Service> records;
    for (const auto* server : served) {
        if (server->Fault.empty()) records.push_back(server->Bridge->Service(server->Port));
    }
    // Each call hands over the full list, with the lock held. Otherwise, of two calls at once, the
    // one with the older list could come last and win.
    const auto set = config.Advertise(std::move(records));
    lock.Unlock();
    if (!set) logf("bridge: mdns: {}", set.error());
}

// Before any of them serves.
void Run::announce() const {
    std::vector<std::string> toPair;
    for (const auto* one : served) {
        // The main bridge gets its line at the end, and listen has already logged each server
        // without a port. Fault is read without the lock, which works only as long as serve has
        // started no thread.
        if (one == served.front() || !one->Fault.empty()) continue;
        const auto& server = one->Server();
        const uint16_t port = one->Port;
        const bool paired = server.Paired();
        if (one->Key.empty()) {
            logf("HomeKit child bridge {} on TCP port {} with {} devices, {}", server.Name, port,
                 one->Accessories.size(),
                 paired ? "paired" : "ready to pair with the main bridge's code");
            continue;
        }
        logf("HomeKit camera {} on TCP port {}, {}", server.Name, port,
             paired ? "paired" : "ready to pair");
        if (!paired) toPair.push_back(server.Name);
    }
    if (!toPair.empty()) {
        logf(
            "{} cameras to pair ({}), each with the bridge's setup code: the web page's Pairing "
            "tab shows it and their QR codes; tarnwel-server bridge pin{} shows only the code",
            toPair.size(), JoinTexts(toPair, ", "), config.DirArg);
    }
    const auto& main = *served.front();
    if (!main.Fault.empty()) return;
    logf("HomeKit bridge on TCP port {} with {} devices, {}", main.Port.load(),
         main.Accessories.size(),
         main.Server().Paired()
             ? "paired"
             : Format("ready to pair; tarnwel-server bridge pin{} shows the code", config.DirArg));
}

std::vector<cards::Camera> Run::CameraPages() const {
    std::vector<cards::Camera> all;
    for (const auto& driver : drivers) {
        std::ranges::copy(driver.Running.CameraPages, std::back_inserter(all));
    }
    return all;
}

}  // namespace tarnwel::bridgerun
