#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/log.h"
#include "platform/dbus/conn.h"

// Bluetooth LE through Linux's daemon BlueZ: finding a device, and talking to it over one GATT
// characteristic. It adds no thread to the bus's, and is for one thread at a time.
namespace tarnwel::bluez {

inline constexpr ErrorKind ErrNoBluetooth{"bluez: no Bluetooth on this computer"};
inline constexpr ErrorKind ErrSwitchedOff{"bluez: Bluetooth is switched off on this computer"};

struct Device {
    std::string Path;  // of the daemon's object
    std::string Address;
    std::string Name;  // a stranger's words; may be empty
    int16_t RSSI = 0;  // dBm
};

class Characteristic;

class Client {
public:
    // On the system's bus; ErrNoBluetooth when there is none.
    static Result<std::unique_ptr<Client>> Open(const Context& context);
    explicit Client(std::unique_ptr<dbus::Bus> bus) : bus(std::move(bus)) {}

    Logf Trace;                                      // if set, hears of each step
    Duration Poll = std::chrono::milliseconds(500);  // between two looks at the daemon's objects

    // Listens with the first adapter until `enough` says so or the context ends, which is no
    // failure. Gives the devices in reach at the last look, in the order of their paths.
    using Enough = std::function<bool(const std::vector<Device>&)>;
    Result<std::vector<Device>> Scan(const Context& context, const Enough& enough);

    // The context limits the connecting alone. The client must outlive the result.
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

// One of a connected device. The destructor turns notifications off and disconnects the device,
// whatever became of any context; that takes 8 s at most.
class Characteristic {
public:
    ~Characteristic();
    Characteristic(const Characteristic&) = delete;
    Characteristic& operator=(const Characteristic&) = delete;

    int MTU() const { return mtu; }

    Result<void> Notify(const Context& context);
    // The next value that the device has notified since then.
    Result<Bytes> Read(const Context& context);
    // With a response. What exceeds the MTU is the daemon's to divide.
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
    std::string daemon;  // its name on the bus, from Notify on
    int mtu = minMTU;
};

}  // namespace tarnwel::bluez
