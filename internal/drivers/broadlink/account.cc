#include "internal/drivers/broadlink/account.h"

#include <algorithm>

#include "base/base64.h"
#include "base/text.h"
#include "platform/net/address.h"

namespace tarnwel::broadlink {
namespace {

Exchange dial(const driver::World& world, const std::string& ip) {
    return world.Shared.Of<Network>()->Dial(ip);
}

Result<Config> probe(const Context& context, const driver::World& world, const std::string& ip) {
    TRY(const auto said, Hello(context, dial(world, ip)));
    if (said.Locked) {
        return Error(
            "broadlink: the device is locked; unlock it in the Broadlink app's device settings");
    }
    Config config{.MAC = said.MAC, .IP = ip, .Type = said.Type, .Name = said.Name};
    TRY(auto client, NewClient(world, config));
    TRY(client.Auth(context));
    return config;
}

// The name stays as it was first saved: the switch's accessory id depends on it.
void merge(std::vector<Code>& codes, const Code& code) {
    auto saved = std::ranges::find_if(
        codes, [&](const Code& one) { return SameIgnoringCaseUtf8(one.Name, code.Name); });
    if (saved == codes.end()) saved = codes.insert(saved, {.Name = code.Name});
    if (!code.On.empty()) saved->On = code.On;
    if (!code.Off.empty()) saved->Off = code.Off;
}

}  // namespace

void Describe(json::Fields& fields, Code& code) {
    fields("name", code.Name);
    fields("on", code.On);
    fields("off", code.Off, json::OmitEmpty);
}

void Describe(json::Fields& fields, Config& config) {
    fields("mac", config.MAC);
    fields("ip", config.IP);
    fields("type", config.Type);
    fields("name", config.Name, json::OmitEmpty);
    fields("sensors", config.Sensors, json::OmitEmpty);
    fields("codes", config.Codes, json::OmitEmpty);
}

Result<Bytes> ParseCode(std::string_view text) {
    text = Trim(text);
    if (text.empty()) return Error("broadlink: empty code");
    if (auto code = ParseHex(text)) return std::move(*code);
    if (auto code = DecodeBase64(text)) return std::move(*code);
    return Error("broadlink: a code is hex or base64");
}

Result<Client> NewClient(const driver::World& world, const Config& config) {
    TRY(auto cipher, DefaultCipher());
    return Client(dial(world, config.IP), std::move(cipher), config.Type, config.MAC);
}

Result<Config> Link(const Context& context, const driver::World& world, std::string_view name,
                    std::string_view ip, std::optional<bool> sensors) {
    const std::string address(Trim(ip));
    if (!net::Address::Parse(address)) {
        return Error(Quote(address) + " isn't an IP address like 192.168.1.20");
    }
    auto found = probe(context, world, address);
    if (!found) return Wrap("couldn't reach a Broadlink device at " + address, found.error());

    const std::string typed(Trim(name));
    if (!typed.empty()) found->Name = typed;
    found->Sensors = sensors.value_or(false);
    return Accounts.Put(
        world, *found, [&](const Config& saved) { return saved.MAC == found->MAC; },
        [&](Config& config, const Config& saved) {
            if (typed.empty() && !saved.Name.empty()) config.Name = saved.Name;
            config.Codes = saved.Codes;
            config.Sensors = sensors.value_or(saved.Sensors);
        });
}

Result<Config> Pick(const driver::World& world, std::string_view selector) {
    TRY(const auto saved, Accounts.Load(world));
    if (saved.empty()) return Error("no Broadlink device saved; run broadlink add -ip first");
    if (selector.empty()) {
        if (saved.size() == 1) return saved[0];
        return Error("more than one Broadlink device saved; say which with -device");
    }
    for (const auto& config : saved) {
        if (SameIgnoringCaseUtf8(config.Name, selector) || config.IP == selector ||
            SameIgnoringCase(config.MAC, selector)) {
            return config;
        }
    }
    return Error("no saved Broadlink device " + Quote(selector));
}

Result<void> SaveCode(const driver::World& world, const std::string& mac, const Code& code) {
    return Accounts.Update(world, [&](std::vector<Config>& saved) -> Result<void> {
        const auto config = std::ranges::find(saved, mac, &Config::MAC);
        if (config == saved.end()) {
            return Errorf("the Broadlink device {} is no longer saved", mac);
        }
        merge(config->Codes, code);
        return {};
    });
}

}  // namespace tarnwel::broadlink
