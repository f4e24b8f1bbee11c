/*
 * Drives the BlueZ daemon over D-Bus to scan for devices and to exchange values with one
 * characteristic. The daemon's object tree is the source of truth: scanning and connecting start
 * an action by a method call, then read the whole tree again and again until it shows what they
 * wait for. Connect hands over a Characteristic, whose destructor undoes the connection. For
 * values from the device, Notify must come before Read. Cleaning up runs in detached contexts with
 * short limits, so that it still works after the caller's context has ended.
 */
#include "platform/bluez/client.h"

#include <map>

#include "base/text.h"
#include "base/wait.h"

namespace tarnwel::bluez {
namespace {

using namespace std::chrono_literals;

constexpr const char* daemonName = "org.bluez";
constexpr const char* adapterInterface = "org.bluez.Adapter1";
constexpr const char* deviceInterface = "org.bluez.Device1";
constexpr const char* serviceInterface = "org.bluez.GattService1";
constexpr const char* characteristicInterface = "org.bluez.GattCharacteristic1";

constexpr int maxConnectTries = 3;
// Characteristic's destructor can use up this limit and the next one in turn, which makes the 8 s
// that its declaration promises.
constexpr Duration stopTimeout = 3s;
constexpr Duration disconnectTimeout = 5s;

// The properties of the objects below `parent` that have the interface, by their paths. The
// pointers lead into the tree.
std::map<std::string, const dbus::Value*> objectsBelow(const dbus::Value& tree,
                                                       const std::string& parent,
                                                       std::string_view interface) {
    std::map<std::string, const dbus::Value*> found;
    for (const auto& [path, interfaces] : tree.Entries()) {
        const auto& properties = interfaces[interface];
        // The slash keeps "/org/bluez/hci01/dev_C" from counting as an object below
        // "/org/bluez/hci0". With an empty parent every path that starts with a slash matches. An
        // object without the interface yields no Dict and is left out.
        if (path.Text().starts_with(parent + '/') && properties.If<dbus::Dict>() != nullptr) {
            found[path.Text()] = &properties;
        }
    }
    return found;
}

// The path of the object below `parent` that has this interface and UUID, or "".
std::string withUUID(const dbus::Value& tree, const std::string& parent, std::string_view interface,
                     std::string_view uuid) {
    // The map is sorted, so among several matches the first path wins.
    for (const auto& [path, properties] : objectsBelow(tree, parent, interface)) {
        if (SameIgnoringCase((*properties)["UUID"].Text(), uuid)) return path;
    }
    return "";
}

std::vector<Device> devicesInReach(const dbus::Value& tree, const std::string& adapter) {
    std::vector<Device> devices;
    for (const auto& [path, object] : objectsBelow(tree, adapter, deviceInterface)) {
        const auto& properties = *object;
        // The daemon also lists devices that it only remembers; they have no signal strength.
        if (const auto* rssi = properties["RSSI"].If<int16_t>()) {
            devices.push_back(
                {path, properties["Address"].Text(), properties["Name"].Text(), *rssi});
        }
    }
    return devices;
}

// The failure of a call, or ErrNoBluetooth if that is why.
Error unlessAbsent(const Error& failure) {
    // Both names mean that nobody owns the daemon's name on the bus. Other failures pass through
    // unchanged.
    const bool isAbsent = dbus::IsNamed(failure, "org.freedesktop.DBus.Error.ServiceUnknown") ||
                          dbus::IsNamed(failure, "org.freedesktop.DBus.Error.NameHasNoOwner");
    return isAbsent ? Error(ErrNoBluetooth) : failure;
}

dbus::Value option(const char* name, const char* value) {
    return dbus::Value(dbus::Dict{{name, dbus::MakeVariant(value)}});
}

}  // namespace

Result<std::unique_ptr<Client>> Client::Open(const Context& context) {
    auto bus = dbus::SystemBus(context);
    // The text keeps the bus's own reason, while the kind lets callers recognise ErrNoBluetooth.
    if (!bus) return Error(Format("{} ({})", ErrNoBluetooth.Text, bus.error()), ErrNoBluetooth);
    return std::make_unique<Client>(*std::move(bus));
}

Result<std::vector<Device>> Client::Scan(const Context& context, const Enough& enough) {
    TRY(const auto adapter, poweredAdapter(context));
    if (const auto filtered = call(context, adapter, adapterInterface, "SetDiscoveryFilter",
                                   "a{sv}", {option("Transport", "le")});
        !filtered) {
        // The filter is a refinement: without it the scan still finds devices, so a refusal is
        // just traced.
        trace(Format("discovery filter: {}", filtered.error()));
    }
    // If the scan starts after we gave up, it ends with our connection to the bus.
    const auto started = call(context, adapter, adapterInterface, "StartDiscovery");
    // InProgress means that discovery is already running, which serves as well.
    if (!started && !dbus::IsNamed(started.error(), "org.bluez.Error.InProgress")) {
        return Wrap("bluez: can't scan", started.error());
    }
    trace("scanning on " + adapter);

    // The result is kept rather than returned at once, failure or not, so that StopDiscovery
    // follows in either case.
    auto devices = watch(context, adapter, enough);
    // The scan usually ends because `context` did, and a call within that one could no longer
    // succeed.
    const Scope stopping(context.Detached(), stopTimeout);
    if (const auto stopped = call(stopping, adapter, adapterInterface, "StopDiscovery"); !stopped) {
        trace(Format("stop scan: {}", stopped.error()));
    }
    return devices;
}

Result<std::string> Client::poweredAdapter(const Context& context) {
    // A call would make the bus start the daemon. Without a radio it can't start, and the bus waits
    // 25 s for it.
    if (const auto owner = bus->NameOwner(context, daemonName); !owner) {
        return unlessAbsent(owner.error());
    }
    TRY(const auto tree, objects(context));
    // The empty parent finds adapters anywhere in the tree, and `begin` takes the first by path,
    // such as hci0 before hci1. The pointers lead into `tree`, which must live until the return.
    const auto adapters = objectsBelow(tree, "", adapterInterface);
    if (adapters.empty()) return ErrNoBluetooth;
    const auto& [path, properties] = *adapters.begin();
    // An adapter that doesn't tell its state counts as switched off.
    if (!(*properties)["Powered"].Or(false)) return ErrSwitchedOff;
    return path;
}

Result<std::vector<Device>> Client::watch(const Context& context, const std::string& adapter,
                                          const Enough& enough) {
    std::vector<Device> devices;
    // The tree is read at least once, even if `enough` is content with no devices at all. Each
    // round replaces the list, so a device that went out of reach drops out of it.
    do {
        const auto tree = objects(context);
        // The context ended during the call. That is the normal end of a scan, so the devices of
        // the last complete round are returned.
        if (!tree && context.Ended()) break;
        if (!tree) return tree.error();
        devices = devicesInReach(*tree, adapter);
    } while (!enough(devices) && Sleep(context, Poll));
    return devices;
}

Result<std::unique_ptr<Characteristic>> Client::Connect(const Context& context,
                                                        const std::string& devicePath,
                                                        std::string_view serviceUUID,
                                                        std::string_view characteristicUUID) {
    TRY(connectDevice(context, devicePath));
    // Its destructor disconnects, whichever way we leave.
    std::unique_ptr<Characteristic> found(new Characteristic(*this, context, devicePath));
    TRY(const auto tree, awaitServices(context, devicePath));

    const auto service = withUUID(tree, devicePath, serviceInterface, serviceUUID);
    if (service.empty()) return Errorf("bluez: the device has no service {}", serviceUUID);
    // Searching below the service, not the device, keeps a characteristic with the same UUID in
    // another service from being taken.
    found->path = withUUID(tree, service, characteristicInterface, characteristicUUID);
    if (found->path.empty()) {
        return Errorf("bluez: the device has no characteristic {}", characteristicUUID);
    }
    // The daemon may give no MTU. Then minMTU stays, the smallest that Bluetooth LE allows.
    const auto mtu = tree[found->path][characteristicInterface]["MTU"].Or<uint16_t>(0);
    if (mtu > 0) found->mtu = mtu;
    trace(Format("connected, characteristic {}, MTU {}", found->path, found->mtu));
    return found;
}

Result<void> Client::connectDevice(const Context& context, const std::string& device) {
    // Three failures in a row end this, or the end of the context. A daemon that reports the
    // device as already connected has done what was asked.
    for (int attempt = 1;; attempt++) {
        const auto connected = call(context, device, deviceInterface, "Connect");
        if (connected) return {};
        const auto& why = connected.error();
        if (dbus::IsNamed(why, "org.bluez.Error.AlreadyConnected")) return {};
        trace(Format("connect {}: {}", attempt, why));
        // The daemon goes on with a call that we gave up, and others can't find a connected device.
        if (context.Ended()) disconnect(context, device);
        if (!Sleep(context, Poll) || attempt == maxConnectTries) {
            return Wrap("bluez: can't connect", why);
        }
    }
}

// Returns the object tree that holds the services.
Result<dbus::Value> Client::awaitServices(const Context& context, const std::string& device) {
    do {
        auto tree = objects(context);
        // A call cut off by the context leads to the same message as waiting in vain, with the
        // context's cause in it.
        if (!tree && context.Ended()) break;
        if (!tree) return tree.error();
        const auto& properties = (*tree)[device][deviceInterface];
        // The daemon can drop a device's object while we wait. Without this check the loop would
        // run until the context ends.
        if (properties.If<dbus::Dict>() == nullptr) return Error("bluez: the device went away");
        // Until this is true the tree may lack services, and a search in it could wrongly report
        // that the device has none.
        if (properties["ServicesResolved"].Or(false)) return tree;
        if (!properties["Connected"].Or(false)) trace("waiting for the connection");
    } while (Sleep(context, Poll));
    return Wrap("bluez: the device's services never came", context.Cause());
}

void Client::disconnect(const Context& context, const std::string& device) {
    // Detached, since this is often called because the context has ended. A failure is traced and
    // not returned: the callers are already leaving.
    const Scope limited(context.Detached(), disconnectTimeout);
    if (const auto done = call(limited, device, deviceInterface, "Disconnect"); !done) {
        trace(Format("disconnect: {}", done.error()));
    }
}

// All objects of the daemon: properties by name, by interface, by path.
Result<dbus::Value> Client::objects(const Context& context) {
    auto answer = bus->Call(
        context, {daemonName, "/", "org.freedesktop.DBus.ObjectManager", "GetManagedObjects"}, {});
    if (!answer) return unlessAbsent(answer.error());
    // `front` needs an element, and the call is defined to answer with exactly one value.
    if (answer->size() != 1) return Error("bluez: odd object list");
    return std::move(answer->front());
}

// For methods whose answer carries nothing of interest: its values are dropped, and success or
// failure remains.
Result<void> Client::call(const Context& context, const std::string& path, const char* interface,
                          const char* member, const char* signature, dbus::List arguments) {
    TRY(bus->Call(context, {daemonName, path, interface, member, signature}, std::move(arguments)));
    return {};
}

void Client::trace(const std::string& line) const {
    if (Trace) Trace(line);
}

Characteristic::~Characteristic() {
    // An empty path means that Connect failed before it found the characteristic. Otherwise
    // notifications are stopped first, while the device is still connected.
    if (!path.empty()) {
        const Scope limited(root, stopTimeout);
        (void)client.call(limited, path, characteristicInterface, "StopNotify");  // may be off
    }
    client.disconnect(root, device);
}

Result<void> Characteristic::Notify(const Context& context) {
    // The match comes before StartNotify. The other way round, a value sent in between would never
    // reach us.
    TRY(client.bus->AddMatch(
        context, Format("type='signal',sender='{}',interface='org.freedesktop.DBus.Properties',"
                        "member='PropertiesChanged',path='{}'",
                        daemonName, path)));
    // Signals carry the sender's unique name, such as ":1.5", and not "org.bluez". Read compares
    // with the name stored here, so it finds nothing before Notify was called.
    TRY(daemon, client.bus->NameOwner(context, daemonName));
    const auto started = client.call(context, path, characteristicInterface, "StartNotify");
    if (!started) return Wrap("bluez: notifications", started.error());
    return {};
}

Result<Bytes> Characteristic::Read(const Context& context) {
    for (;;) {
        TRY(const auto signal, client.bus->Signal(context));
        // The connection can deliver other signals too; those are dropped for good, not kept for a
        // later reader. The size is tested before Body[0] and Body[1] are touched.
        if (signal.Sender != daemon || signal.Path != path ||
            signal.Member != "PropertiesChanged" || signal.Body.size() < 2 ||
            signal.Body[0].Text() != characteristicInterface) {
            continue;
        }
        // A change of another property, such as Notifying, has no Value, and the loop waits on.
        if (const auto* value = signal.Body[1]["Value"].If<Bytes>()) return *value;
    }
}

Result<void> Characteristic::Write(const Context& context, ByteView octets) {
    // The signature stands for the octets followed by a dictionary of options. The type "request"
    // is what asks the device for a response.
    const auto written = client.call(context, path, characteristicInterface, "WriteValue",
                                     "aya{sv}", {Copy(octets), option("type", "request")});
    if (!written) return Wrap("bluez: write", written.error());
    return {};
}

}  // namespace tarnwel::bluez
