#pragma once

#include <atomic>
#include <string>
#include <string_view>

#include "homekit/hap/builder.h"
#include "internal/driver/driver.h"
#include "internal/driver/kit/power.h"
#include "internal/driver/kit/television.h"
#include "internal/drivers/lgwebos/account.h"
#include "internal/drivers/lgwebos/client.h"

namespace tarnwel::lgwebos {

// One TV in Home. A write waits for the TV's answer. A TV that can't be reached counts as off,
// which is neither a success nor a failure.
class Device {
public:
    Device(const driver::Env& env, Account saved);

    Result<hap::AccessoryPtr> Build(hap::IDSource& ids);  // once, before Run
    void Run(const Context& context, const driver::Report& report);

private:
    hap::ServicePtr newTelevision(const std::string& name);
    hap::ServicePtr newSpeaker();

    Result<void> turnOn();
    Result<bool> turnOff();
    Result<void> selectInput(int64_t number);
    Result<void> press(std::string_view button);
    Result<void> relay(std::string_view uri, const json::Value& payload = {});

    Result<bool> poll(const Context& context);
    void showInput(const Context& context);
    Result<void> showSound(const Context& context);
    void show(driver::Hold& held, const hap::Value& answer);
    void log(const Error& error);

    const Context life;
    const Logf logf;
    const Account account;
    const driver::SavedAccess<Access> access;  // only for its Latest
    Client client;
    driver::Poller poller;

    std::atomic<bool> isSilent = false;  // when last asked
    driver::tv::Power power;
    driver::Hold activeInput, mute, volume;
    std::atomic<bool> isRefused = false;  // since the TV last answered
    hap::AccessoryPtr accessory;
};

}  // namespace tarnwel::lgwebos
