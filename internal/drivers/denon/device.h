#pragma once

#include <atomic>
#include <memory>
#include <string_view>
#include <vector>

#include "homekit/hap/builder.h"
#include "internal/driver/kit/poll.h"
#include "internal/drivers/denon/account.h"
#include "internal/drivers/denon/client.h"

namespace tarnwel::denon {

// One receiver in Home. A write sends a command and waits for it to leave; what Home shows follows
// what the receiver reports.
class Device {
public:
    // Commands end with `life`.
    Device(Context life, const driver::Home& home, Account saved);

    Result<hap::AccessoryPtr> Build(hap::IDSource& ids);  // once, before Run
    // Follows the control port, or the web server while that can't be had, until the context ends.
    void Run(const Context& context, const driver::Report& report);

private:
    hap::ServicePtr newTelevision(const std::string& name);
    hap::ServicePtr newSpeaker();
    Result<void> selectInput(int64_t number);
    Result<void> send(std::string_view command);

    Error follow(const Context& context, const Client::Connection& connection);
    void show() const;

    const Context life;
    const Logf logf;
    const Account account;
    const std::vector<Input> inputs;
    Client client;

    hap::CharacteristicPtr active, activeInput, mute, volume;
    State state;  // of the thread in Run
    std::atomic<uint64_t> writesBegun = 0;
    std::atomic<uint64_t> writesEnded = 0;
};

}  // namespace tarnwel::denon
