#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "base/late_work.h"
#include "homekit/hap/builder.h"
#include "internal/driver/driver.h"
#include "internal/driver/kit/failure_log.h"
#include "internal/driver/kit/hold.h"
#include "internal/driver/kit/poll.h"
#include "internal/drivers/denon/account.h"
#include "internal/drivers/denon/client.h"

namespace tarnwel::denon {

// One receiver in Home. A write sends a command and waits until it is sent. Home shows what the
// receiver reports.
class Device {
public:
    Device(const driver::Env& env, Account saved);

    Result<hap::AccessoryPtr> Build(hap::IDSource& ids);  // once, before Run
    // Reads the control port, or polls the web server while the port is busy, until the context
    // ends.
    void Run(const Context& context, const driver::Report& report);

private:
    hap::ServicePtr newTelevision(const std::string& name);
    hap::ServicePtr newSpeaker();
    Result<void> setPower(bool on);
    Result<void> selectInput(int64_t number);
    void tryNewName(const Context& context);
    Result<void> setVolume(int64_t percent);
    Result<void> send(std::string_view command);

    std::optional<Error> follow(const Context& context, const Client::Connection& connection,
                                const driver::Report& report);
    Result<void> poll(const Context& context);
    Result<void> identify(const Context& context);

    // `tell` is Hold::Report or Hold::Answer.
    void show(const State& told, void (driver::Hold::*tell)(const hap::Value&));
    size_t numberOf(std::string_view code) const;
    int percentOf(int64_t step) const;

    const Context life;
    const Logf logf;
    const Account account;
    const std::vector<Input> inputs;
    Client client;

    driver::FailureLog controlPort;  // only Run's thread uses it

    driver::Hold active, activeInput, mute, volume;
    std::atomic<const char*> console = nullptr;          // its code, once the receiver told it
    std::atomic<int64_t> writtenPercent = 0;             // the volume that Home last wrote
    std::atomic<MonoTime> identifyAt = MonoTime::min();  // when to check the identity again
    std::atomic<bool> strangerLogged = false;            // since the right receiver last answered
    LateWork newName;
};

}  // namespace tarnwel::denon
