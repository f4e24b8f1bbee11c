#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/console.h"
#include "base/context.h"
#include "internal/bridge/bridge.h"
#include "internal/cards/device.h"
#include "internal/cards/integration.h"
#include "internal/discover/ours.h"
#include "internal/driver/world.h"
#include "internal/health/health.h"

// A driver as the rest of the program sees it: one row of the table in drivers/all.
namespace tarnwel::driver {

struct Command;

// Start fails with this when it can't read the driver's saved files. See Driver::Start.
inline constexpr ErrorKind ErrUnreadable{"saved data can't be read"};

// One call of a subcommand. kit/command.h parses its verbs and options.
struct Call {
    Context Ctx;
    std::vector<std::string> Words;  // the arguments after the subcommand's name
    tarnwel::Console& Console;

    std::string DefaultDir;  // the default of -dir
    std::function<World(const std::string& stateDir)> Open;
    // Fails while nothing may be written there.
    std::function<Result<void>(const std::string& stateDir)> MayWrite;

    void Say(const std::string& line) const { Console.Print(line + '\n'); }
};

struct Settings {
    std::string Code;          // the main bridge's setup code, which cameras use too
    std::string TimeZone;      // a name; empty: the system's
    Duration PicturePeriod{};  // between a camera's still pictures
    bool Verbose = false;
};

// The arguments of Start. The Env and its Accounts are gone after Start; IDs and Health outlive
// everything that Start made.
struct Env : World {
    Context Ctx;                      // ends when the bridge stops
    const accounts::Lists& Accounts;  // as read at the start
    bridge::IDs& IDs;                 // of the main bridge, or of the driver's child bridge
    health::Registry& Health;
    driver::Settings Settings;
};

// Owns the objects that a driver's callbacks and loops point to. They can have any type, and their
// destructors join their own threads. The last one is destroyed first, so each may use those before
// it.
class Objects {
public:
    Objects() = default;
    Objects(Objects&&) = default;
    Objects& operator=(Objects&& other) noexcept {
        made.swap(other.made);
        return *this;
    }
    ~Objects() {
        while (!made.empty()) made.pop_back();
    }

    template <class T, class... Arguments>
    T& Make(Arguments&&... arguments) {
        return Keep(std::make_unique<T>(std::forward<Arguments>(arguments)...));
    }
    template <class T>
    T& Keep(std::unique_ptr<T> device) {
        T& kept = *device;
        made.emplace_back(std::move(device));
        return kept;
    }

private:
    std::vector<std::shared_ptr<void>> made;
};

// A camera that is paired by itself, published on a bridge of its own (see kit/camera.h).
class Camera {
public:
    virtual ~Camera() = default;

    virtual Result<std::vector<hap::ServicePtr>> Services() = 0;  // see hap::Builder
    virtual Result<Bytes> Picture(const Context& context) = 0;    // the JPEG that Home shows
    virtual void Close() = 0;                // ends its streams, recordings and timers
    virtual std::string String() const = 0;  // for log lines
};

struct CamServer {
    std::string Key;
    std::unique_ptr<bridge::Bridge> Bridge;
    driver::Camera* Camera = nullptr;  // one of the Objects
};

// The result of Start. At the stop, the servers close, Ctx ends, the cameras close, the callbacks
// finish and the loops under Health are joined. Then the Objects are destroyed, and after them the
// bridges.
struct Running {
    std::vector<hap::AccessoryPtr> Accessories;
    std::vector<CamServer> Cameras;
    driver::Objects Objects;
    std::vector<cards::Camera> CameraPages;  // of cameras that no page of Driver::Pages shows
};

// A record of the driver's list, for the card "Remove devices".
struct SavedEntry {
    std::string Ident;  // tells it from the others in the list
    std::string Label;
    std::string Record;  // the part that matters at the next start: see kit/saved_entries.h
};

// The data that opens a camera's bridge.
struct SavedCamera {
    std::string Key;
    std::string ID;  // the maker's id
    std::string Name;
    bool Doorbell = false;
};

// One row of the table. Any function may be missing.
struct Driver {
    // Names its subcommand and its list in the accounts file, begins its devices' keys, and stands
    // in "bridges.json" and "matter.json".
    std::string_view Name;
    std::string_view Brand;
    std::optional<std::string_view> Vendor;  // what Matter is told instead of the brand
    std::vector<std::string_view> MACs;  // how its devices' hardware addresses begin: "1c:d1:d7"
    std::vector<std::string_view> Services;  // what they advertise: "_lamp._tcp"
    bool CamerasOnly = false;                // so those two files can't name it

    Result<void> (*Command)(const Call&) = nullptr;  // the subcommand
    // Never waits for a device or a cloud. A failure is logged after the name and costs only this
    // driver's devices. But ErrUnreadable, also that of accounts, keeps the whole HomeKit side off:
    // Home forgets accessories that it finds missing, while accessories that don't respond keep
    // their rooms and rules. Loops given to Health start after it has succeeded.
    Result<Running> (*Start)(const Env&) = nullptr;

    // For the web page.
    std::vector<cards::Integration> (*Integration)(const World&) = nullptr;
    // Both have one entry for each record of its list, in the same order.
    std::vector<cards::Account> (*Accounts)(const accounts::Lists&) = nullptr;
    std::vector<SavedEntry> (*Saved)(const accounts::Lists&) = nullptr;
    std::vector<cards::ConfigFile> (*Files)() = nullptr;  // that the page may edit
    // The file with the settings of accessories of this maker and model, or "".
    std::string_view (*FileOf)(std::string_view maker, std::string_view model) = nullptr;
    cards::DeviceSettings (*Pages)(const World&) = nullptr;

    // For "tarnwel-server bridge": the cameras whose codes it shows, and the verb that saves them.
    std::vector<SavedCamera> (*Cameras)(const accounts::Lists&) = nullptr;
    std::string_view CamerasVerb;
    void (*ExtendBridge)(driver::Command&) =
        nullptr;  // adds options and checks that the two commands share

    // Tells discovery which devices the accounts have. The fact that there is an account is noted
    // anyway.
    void (*Linked)(const accounts::Lists&, discover::Ours&) = nullptr;
};

}  // namespace tarnwel::driver
