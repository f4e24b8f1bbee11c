#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/log.h"
#include "platform/dbus/conn.h"

// Bluetooth LE through Linux's daemon BlueZ: finds a device, and talks to it over one GATT
// characteristic. It starts no thread beside the bus's own. Not thread-safe.
namespace tarnwel::bluez {

inline constexpr ErrorKind ErrNoBluetooth{"bluez: no Bluetooth on this computer"};
inline constexpr ErrorKind ErrSwitchedOff{"bluez: Bluetooth is switched off on this computer"};

struct Device {
    std::string Path;  // the daemon's object
    std::string Address;
    std::string Name;  // chosen by a stranger; may be empty
    int16_t RSSI = 0;  // dBm
};

class Characteristic;

class Client {
public:
    // Uses the system's bus; ErrNoBluetooth when there is none.
    static Result<std::unique_ptr<Client>> Open(const Context& context);
    explicit Client(std::unique_ptr<dbus::Bus> bus) : bus(std::move(bus)) {}

    Logf Trace;                                      // if set, gets a line for each step
    Duration Poll = std::chrono::milliseconds(500);  // between two reads of the daemon's objects

    // Listens with the first adapter until `enough` returns true or the context ends, which is no
    // failure. Returns the devices that were in reach at the end, in the order of their paths.
    using Enough = std::function<bool(const std::vector<Device>&)>;
    Result<std::vector<Device>> Scan(const Context& context, const Enough& enough);

    // The context limits only the connecting. The client must outlive the result.
    Result<std::unique_ptr<Characteristic>> Connect(const Context& context,
                                                    const std::string& devicePath,
                                                    std::string_view serviceUUID,
                                                    std::string_view characteristicUUID);

private:
    friend class Characteristic;

    Result<dbus::Value> objects(const Context& context);
    Result<std::string> poweredAdapter(const Context& context);
    Result<std::vector<Device>> watch(const Context& context, const std::string& adapter,
                                      const Enough& enough);
    Result<void> connectDevice(const Context& context, const std::string& device);
    Result<dbus::Value> awaitServices(const Context& context, const std::string& device);
    void disconnect(const Context& context, const std::string& device);
    Result<void> call(const Context& context, const std::string& path, const char* interface,
                      const char* member, const char* signature = "", dbus::List arguments = {});
    void trace(const std::string& line) const;

    const std::unique_ptr<dbus::Bus> bus;
};

// A characteristic of a connected device. The destructor turns notifications off and disconnects
// the device, even if every context has ended. That takes 8 s at most.
class Characteristic {
public:
    ~Characteristic();
    Characteristic(const Characteristic&) = delete;
    Characteristic& operator=(const Characteristic&) = delete;

    int MTU() const { return mtu; }

    Result<void> Notify(const Context& context);
    // The next value that the device has notified since Notify.
    Result<Bytes> Read(const Context& context);
    // Writes with a response. The daemon splits what exceeds the MTU.
    Result<void> Write(const Context& context, ByteView octets);

private:
    friend class Client;
    Characteristic(Client& client, const Context& context, std::string device)
        : client(client), root(context.Detached()), device(std::move(device)) {}

    static constexpr int minMTU = 23;

    Client& client;
    const Context root;
    const std::string device;
    std::string path;    // empty until it is found
    std::string daemon;  // its name on the bus, once Notify was called
    int mtu = minMTU;
};

}  // namespace tarnwel::bluez
