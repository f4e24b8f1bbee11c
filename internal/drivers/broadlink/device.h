#pragma once

#include <string>
#include <vector>

#include "base/log.h"
#include "base/wait.h"
#include "homekit/hap/builder.h"
#include "internal/driver/kit/poll.h"
#include "internal/drivers/broadlink/account.h"

namespace tarnwel::broadlink {

// A blaster in Home: an accessory with a switch for each code, and one for its sensors.
//
// Home's writes only queue their codes. Run's thread sends them and polls, one thing at a time.
class Device {
public:
    // Logs and leaves out codes that can't become an accessory.
    Device(Clock& clock, Client client, const Config& config, hap::IDSource& ids, Logf logf);

    const std::vector<hap::AccessoryPtr>& Accessories() const { return accessories; }

    void Run(const Context& context, const driver::Report& report);  // until the context ends
    void Poll(const Context& context, const driver::Report& report);

private:
    struct job {
        std::string name;  // for the log
        Bytes code;
        Timer* release = nullptr;  // switches a button off again
        MonoTime asked;
    };

    Result<void> addSwitch(const Code& code, hap::IDSource& ids);
    Result<void> addSensors(const std::string& name, hap::IDSource& ids);
    hap::Info info(const std::string& name) const;
    Result<void> enqueue(job wanted);
    void send(const Context& context, const job& wanted);
    Result<void> read(const Context& context);
    void log(std::string_view line) const;

    Clock& clock;
    const std::string mac;
    const uint16_t type;
    const Logf logf;

    std::vector<hap::AccessoryPtr> accessories;
    hap::CharacteristicPtr temperature;  // only when the sensors show
    hap::CharacteristicPtr humidity;     // and only of an RM4
    std::vector<std::unique_ptr<Timer>> releases;
    Queue<job> jobs;

    Client client;  // only Run's thread uses it
};

}  // namespace tarnwel::broadlink
