/*
 * Tests the BlueZ client against a fake daemon and a fake clock, so no radio is needed and time
 * limits pass without real waiting. Two tests run tables of cases: each case gets a fresh world,
 * alters the daemon's objects or answers, and compares both the outcome and the sequence of calls
 * that the daemon saw. The calls matter as much as the results, since they show whether a scan was
 * stopped and a device disconnected. The last test covers the filtering of signals.
 */
#include "platform/bluez/client.h"

#include <gtest/gtest.h>

#include "tests/kit/bluez.h"
#include "tests/kit/octets.h"

namespace tarnwel::bluez {
namespace {

using namespace std::chrono_literals;
using kit::FakeBlueZ;

const std::string lamp = "/org/bluez/hci0/dev_B";

struct world {
    // No pause between two reads of the tree.
    world() { client.Poll = {}; }

    void refuse(const std::string& member, const std::string& name) {
        // The handler is stored and runs later, so it holds its own copy of the name.
        daemon.On[member] = [name](auto&&...) { return dbus::MakeError(name); };
    }

    // The order of these members counts: the context and the daemon use the clock, and the client
    // takes ownership of the daemon. `daemon` is a plain reference to the same object, valid as
    // long as the client lives.
    kit::FakeClock clock;
    Scope context{Context::Root(clock), 10s};
    FakeBlueZ& daemon = *new FakeBlueZ(clock);
    Client client{std::unique_ptr<dbus::Bus>(&daemon)};
    const std::string characteristic = daemon.PutDevice(lamp, "lamp", "aa", "bb");
};

struct row {
    std::function<void(world&)> prepare;
    // The expected result as text, either a success or the message of a failure.
    const char* want;
    const char* calls;
};

TEST(BlueZ, Scans) {
    const char* whole = "GetNameOwner SetDiscoveryFilter StartDiscovery StopDiscovery";
    const row cases[] = {
        {[](world& w) {
             // This adapter's path begins with that of hci0. It checks that the first adapter is
             // chosen and that dev_C, below the other one, isn't listed.
             w.daemon.Put("/org/bluez/hci01", "Adapter1", {});
             w.daemon.PutDevice("/org/bluez/hci01/dev_C", "elsewhere", "", "");
             w.daemon.PutDevice("/org/bluez/hci0/dev_A", "first", "", "");
             // No RSSI: a device that the daemon remembers but doesn't hear.
             w.daemon.Put("/org/bluez/hci0/dev_D", "Device1", {{"Name", "remembered"}});
         },
         "[first lamp]", whole},
        {[](world& w) {
             // Neither refusal may end the scan.
             w.refuse("SetDiscoveryFilter", "org.bluez.Error.Failed");
             w.refuse("StartDiscovery", "org.bluez.Error.InProgress");
         },
         "[lamp]", whole},
        {[](world& w) {
             // The scan starts and the next read of the objects fails. The error must be returned,
             // and StopDiscovery must be called all the same.
             w.daemon.On["StartDiscovery"] = [&](auto&&...) {
                 w.refuse("GetManagedObjects", "org.Odd");
                 return Result<void>();
             };
         },
         "org.Odd", whole},
        {[](world& w) { w.refuse("StartDiscovery", "org.No"); }, "bluez: can't scan: org.No",
         "GetNameOwner SetDiscoveryFilter StartDiscovery"},
        {[](world& w) {
             w.daemon.Put(FakeBlueZ::Adapter, "Adapter1", {{"Powered", false}});
         },
         "bluez: Bluetooth is switched off on this computer", "GetNameOwner"},
        {[](world& w) { w.daemon.Objects.clear(); }, "bluez: no Bluetooth on this computer",
         "GetNameOwner"},
        {[](world& w) {
             // The bus would try for a long time to start the daemon.
             w.daemon.On["GetManagedObjects"] = [&](auto&&...) -> Result<void> {
                 // Longer than the 10 s of the context, so a client that asked for the objects
                 // first would report a timeout instead of the missing Bluetooth.
                 w.clock.Advance(25s);
                 return ErrTimeout;
             };
             w.refuse("GetNameOwner", "org.freedesktop.DBus.Error.NameHasNoOwner");
         },
         "bluez: no Bluetooth on this computer", "GetNameOwner"},
    };
    for (const auto& c : cases) {
        world w;
        c.prepare(w);
        // Never enough, so a successful scan has to end with its context, which must not count as
        // a failure.
        const auto devices = w.client.Scan(w.context, [](const auto&) { return false; });
        std::vector<std::string> names;
        for (const auto& device : devices.value_or(std::vector<Device>{}))
            names.push_back(device.Name);
        EXPECT_EQ(devices ? ListText(names) : devices.error().Text(), c.want);
        EXPECT_EQ(w.daemon.Calls, c.calls) << c.want;
    }
}

TEST(BlueZ, LeavesNoDeviceConnected) {
    const row cases[] = {
        {[](world& w) {
             // A device that is already connected is used like any other, and a refused StopNotify
             // must not prevent the Disconnect.
             w.refuse("Connect", "org.bluez.Error.AlreadyConnected");
             w.refuse("StopNotify", "org.No");
         },
         "MTU 185", "Connect StopNotify Disconnect"},
        {[](world& w) {
             // Replaces the characteristic by one without an MTU, so the default of 23 must show.
             w.daemon.Put(w.characteristic, "GattCharacteristic1", {{"UUID", "bb"}});
         },
         "MTU 23", "Connect StopNotify Disconnect"},
        {[](world& w) { w.refuse("Connect", "org.No"); }, "bluez: can't connect: org.No",
         "Connect Connect Connect"},
        {[](world& w) {
             // The context ends during the call. The client must not try again, yet must send
             // Disconnect, because the daemon may still complete the connection.
             w.daemon.On["Connect"] = [&](auto&&...) {
                 w.context.Cancel();
                 return Result<void>(ErrCancelled);
             };
         },
         "bluez: can't connect: cancelled", "Connect Disconnect"},
        {[](world& w) { w.daemon.Objects.erase(lamp); }, "bluez: the device went away",
         "Connect Disconnect"},
        {[](world& w) { w.daemon.Put(lamp, "Device1", {}); },
         "bluez: the device's services never came: time limit exceeded", "Connect Disconnect"},
        {[](world& w) { w.daemon.Objects.erase(lamp + "/s"); },
         "bluez: the device has no service AA", "Connect Disconnect"},
        {[](world& w) { w.daemon.Objects.erase(w.characteristic); },
         "bluez: the device has no characteristic BB", "Connect Disconnect"},
    };
    for (const auto& c : cases) {
        world w;
        c.prepare(w);
        {
            // The fake device has "aa" and "bb", so this also checks that the case of UUIDs
            // doesn't matter.
            const auto found = w.client.Connect(w.context, lamp, "AA", "BB");
            EXPECT_EQ(found ? Format("MTU {}", (*found)->MTU()) : found.error().Text(), c.want);
            // Cancelled before `found` is destroyed, to show that its destructor doesn't depend on
            // the caller's context.
            w.context.Cancel();
        }
        // Compared after the inner block, when the destructor's calls have been recorded too.
        EXPECT_EQ(w.daemon.Calls, c.calls) << c.want;
    }
}

TEST(BlueZ, ReadsOnlyTheDaemonsSignalsOfItsCharacteristic) {
    world w;
    const auto found = *w.client.Connect(w.context, lamp, "aa", "bb");
    ASSERT_TRUE(found->Notify(w.context));
    // The first signal has a foreign sender and the second another path. Read must pass over both
    // and return the third.
    w.daemon.Notify(w.characteristic, {1}, ":1.99");
    w.daemon.Notify(lamp, {2});
    w.daemon.Notify(w.characteristic, {3});
    EXPECT_EQ(kit::Show(found->Read(w.context)), "03");
}

}  // namespace
}  // namespace tarnwel::bluez
