#pragma once

#include <chrono>
#include <deque>
#include <functional>
#include <map>
#include <string>
#include <utility>

#include "platform/dbus/conn.h"
#include "tests/kit/clock.h"

namespace tarnwel::kit {

// A bus with a Bluetooth daemon on it, for one thread. It moves the clock itself: by half a second
// when its objects are listed, and to the caller's deadline when no signal comes. So give the
// client no Poll. The test's package must depend on platform/dbus.
class FakeBlueZ final : public dbus::Bus {
public:
    static constexpr const char* Adapter = "/org/bluez/hci0";
    static constexpr const char* Owner = ":1.7";

    explicit FakeBlueZ(FakeClock& clock) : clock(clock) {
        Put(Adapter, "Adapter1", {{"Powered", true}});
    }

    // Adds an object with one interface, or replaces the one with this path.
    void Put(const std::string& path, const std::string& interface, dbus::Dict properties) {
        for (auto& property : properties) property.Value = dbus::MakeVariant(property.Value);
        Objects[path] =
            dbus::Value(dbus::Dict{{"org.bluez." + interface, dbus::Value(std::move(properties))}});
    }

    // Gives the path of the device's one characteristic.
    std::string PutDevice(const std::string& path, const std::string& name, const char* service,
                          const char* characteristic) {
        Put(path, "Device1", {{"Name", name}, {"RSSI", int16_t{-60}}, {"ServicesResolved", true}});
        Put(path + "/s", "GattService1", {{"UUID", service}});
        Put(path + "/s/c", "GattCharacteristic1",
            {{"UUID", characteristic}, {"MTU", uint16_t{185}}});
        return path + "/s/c";
    }

    void Notify(const std::string& path, Bytes value, const std::string& sender = Owner) {
        const dbus::Value changed(dbus::Dict{{"Value", dbus::MakeVariant(std::move(value))}});
        signals.push_back({.Path = path,
                           .Member = "PropertiesChanged",
                           .Sender = sender,
                           .Body = {"org.bluez.GattCharacteristic1", changed}});
    }

    Result<dbus::List> Call(const Context& context, const dbus::Method& method,
                            dbus::List arguments) override {
        const bool isLook = method.Member == "GetManagedObjects";
        if (isLook) clock.Advance(std::chrono::milliseconds(500));
        if (context.Ended()) return context.Cause();
        if (!isLook) Calls += (Calls.empty() ? "" : " ") + method.Member;
        if (On.contains(method.Member)) TRY(On[method.Member](method.Path, arguments));
        if (!isLook) return dbus::List{Owner};
        dbus::Dict tree;
        for (const auto& [path, interfaces] : Objects) {
            tree.insert(tree.begin(), {dbus::ObjectPath{path}, interfaces});
        }
        return dbus::List{dbus::Value(std::move(tree))};
    }

    Result<dbus::Message> Signal(const Context& context) override {
        while (signals.empty() && !context.Ended()) clock.Advance(std::chrono::seconds(1));
        if (signals.empty()) return context.Cause();
        auto oldest = std::move(signals.front());
        signals.pop_front();
        return oldest;
    }

    std::map<std::string, dbus::Value> Objects;
    // Handlers by member; other calls succeed.
    std::map<std::string, std::function<Result<void>(const std::string& path, const dbus::List&)>>
        On;
    std::string Calls;  // the members called, except for listing the objects

private:
    FakeClock& clock;
    std::deque<dbus::Message> signals;
};

}  // namespace tarnwel::kit
