#pragma once

#include <functional>
#include <map>
#include <string>

#include "base/text.h"
#include "internal/drivers/rainbird/client.h"
#include "tests/kit/octets.h"

namespace tarnwel::rainbird {

// A simulated ESP-TM2 with four zones. Commands and replies are written in upper-case hexadecimal.
// It stores schedule pages. A table holds all other replies; unknown commands are refused.
class fakeController final : public Link {
public:
    using Pages = std::map<int, std::string>;

    // If set, every command goes through it; `carryOut` passes the command on to the controller.
    // Set it while nothing runs.
    std::function<Result<Bytes>(ByteView command, const std::function<Bytes()>& carryOut)> Wire;
    // Returns its new address, or "" while nobody finds it. Set it while nothing runs, too.
    std::function<std::string()> Search;

    Result<Bytes> Sip(const Context& context, ByteView command) override {
        if (context.Ended()) return context.Cause();
        return Wire ? Wire(command, [&] { return carryOut(command); }) : carryOut(command);
    }
    std::string Address() const override {
        const MutexLock lock(mutex);
        return address;
    }
    void Relocate(const Context&, const std::string&) override {
        const auto found = Search ? Search() : "";
        const MutexLock lock(mutex);
        if (!found.empty()) address = found;
    }

    // Sets the reply to all commands that start with `command`. The longest match wins.
    void Answer(const std::string& command, const std::string& reply) {
        const MutexLock lock(mutex);
        replies[command] = reply;
    }
    void Water(int zone, bool on = true) {
        Answer("4C", Format("CC0E1E0F1977EA000000{:02X}0064{:04X}{:02X}", on ? 1 : 0,
                            zone ? 600 : 0, zone));
        Answer("3F", Format("BF00{:02X}000000", (1 << zone) >> 1));
    }
    void SetPage(int number, const std::string& data) {
        const MutexLock lock(mutex);
        pages[number] = data;
    }
    Pages Schedule() const {
        const MutexLock lock(mutex);
        return pages;
    }

    // The commands since the last call of either function: all of them, or only those that change
    // something.
    std::string TakeCommands() { return take(false); }
    std::string TakeChanges() { return take(true); }

private:
    static bool changes(const std::string& command) {
        return std::string("11 13 21 37 39 40 42 4B").find(command.substr(0, 2)) !=
               std::string::npos;
    }

    std::string take(bool onlyChanges) {
        const MutexLock lock(mutex);
        std::string text;
        for (const auto& command : std::exchange(received, {})) {
            if (!onlyChanges || changes(command)) text += (text.empty() ? "" : " ") + command;
        }
        return text;
    }

    Bytes carryOut(ByteView octets) {
        const MutexLock lock(mutex);
        const auto command = received.emplace_back(HexUpper(octets));
        const auto code = command.substr(0, 2);
        auto reply = changes(command) ? "01" + code : "00" + code + "01";
        if (code == "20") reply = "A0" + command.substr(2) + pages.at(octets[2]);
        if (code == "21") pages.at(octets[2]) = command.substr(6);
        for (const auto& [start, fixed] : replies) {
            if (command.starts_with(start)) reply = fixed;
        }
        return kit::FromHex(reply);
    }

    mutable Mutex mutex;
    std::string address GUARDED_BY(mutex) = "10.0.0.7";
    std::vector<std::string> received GUARDED_BY(mutex);
    std::map<std::string, std::string> replies GUARDED_BY(mutex) = {
        {"02", "8200050209"},
        {"03", "83000F000000"},
        {"05", "850123456789ABCDEF"},
        {"0B", "8B0102012C"},
        {"044B", "844B01"},
        {"044C", "844C01"},
        {"0442", "844200"},
        {"040B", "840B01"},
        {"36", "B60000"},
        {"3E", "BE00"},
        {"3F", "BF0000000000"},
        {"48", "C801"},
        {"10", "90132930"},
        {"12", "9211A7EA"},  // the start time of kit::FakeClock
        {"4C", "CC0E1E0F1977EA000000010064000000"},
    };
    Pages pages GUARDED_BY(mutex) = {
        {0x10, "7F0203005001"},
        {0x11, "7F0000006400"},
        {0x12, "7F0000006400"},
        {0x60, "00F0FFFF0438FFFF"},
        {0x61, "FFFFFFFFFFFFFFFF"},
        {0x62, "FFFFFFFFFFFFFFFF"},
        {0x80, "000A00000000000F00000000"},
        {0x81, "000000000000000000000000"},
    };
};

}  // namespace tarnwel::rainbird
