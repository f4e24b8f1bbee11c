#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "internal/driver/driver.h"
#include "tests/kit/accessory/accessory.h"
#include "tests/kit/clock.h"
#include "tests/kit/folder.h"
#include "tests/kit/http.h"
#include "tests/kit/log.h"

namespace tarnwel::kit {

// Everything around one driver: a state directory, a terminal, the web, and a bridge's ids.
//
//     kit::DriverHome home(lamp::Driver());
//     EXPECT_EQ(home.Run({"add", "-host", "10.0.0.7"}, "secret\n"), "password: saved Lamp\n");
//     ASSERT_EQ(home.Start(), "ok");
//     EXPECT_EQ(kit::ValuesText(*home.Running.Accessories[0]), "17=false");
class DriverHome {
public:
    explicit DriverHome(driver::Driver row);
    ~DriverHome() { Stop(); }

    // Gives the output of the subcommand, followed by "error: " and the message if it failed.
    std::string Run(std::vector<std::string> words, std::string input = "");
    std::string Start();  // "ok", or the failure. Stops an earlier run first.
    void Stop();          // in the program's order

    cards::Integration Card(std::string_view id) const;
    accounts::Lists Accounts() const;
    std::string AccountsText() const;  // the file on one line; "" without one
    void SetAccounts(std::string_view text) const;

    const driver::Driver Row;
    FakeClock Clock;
    kit::Log Log;
    FakeClient Web;  // answers all web clients of the driver
    MemoryIDs IDs;
    const TemporaryFolder Folder{TemporaryFolder::Place::Memory};  // the state directory
    const driver::World World;
    driver::Settings Settings{.Code = "031-45-154"};

    // Set while the driver runs.
    std::optional<Scope> Life;
    std::optional<health::Registry> Health;
    driver::Running Running;
};

}  // namespace tarnwel::kit
