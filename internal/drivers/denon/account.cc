#include "internal/drivers/denon/account.h"

#include <algorithm>

#include "base/text.h"
#include "internal/driver/kit/host.h"
#include "internal/drivers/denon/client.h"
#include "platform/crypto/random.h"

namespace tarnwel::denon {
namespace {

constexpr size_t idOctets = 6;

// Older receivers lack one document or both: any sign of life will do.
Result<DeviceInfo> identify(const Context& context, const driver::Home& home,
                            const std::string& host) {
    Client client(host, home.NewClient(Client::WebOptions()));
    if (auto info = client.Probe(context)) return info;
    if (client.Status(context) || client.Connect(context)) return DeviceInfo();
    return Error("no Denon or Marantz receiver answers at " + host);
}

// The host counts only where no hardware addresses say that it is another receiver.
auto findSame(std::vector<Account>& saved, const Account& fresh) {
    const auto same = std::ranges::find(saved, fresh.MAC, &Account::MAC);
    if (!fresh.MAC.empty() && same != saved.end()) return same;
    return std::ranges::find_if(saved, [&](const Account& old) {
        return old.Host == fresh.Host && (old.MAC.empty() || fresh.MAC.empty());
    });
}

std::string unusedID(const std::vector<Account>& saved, const std::string& mac) {
    auto id = mac;
    std::erase(id, ':');
    while (id.empty() || std::ranges::count(saved, id, &Account::ID) > 0) {
        id = Hex(crypto::SystemRandom().Octets(idOctets));
    }
    return id;
}

}  // namespace

std::string Account::Label() const {
    return Name.empty() ? std::string(Trim(BrandOrDenon() + " " + Model)) : Name;
}

void Describe(json::Fields& fields, Input& input) {
    fields("code", input.Code);
    fields("name", input.Name);
}

void Describe(json::Fields& fields, Account& account) {
    fields("id", account.ID);
    fields("host", account.Host);
    fields("name", account.Name, json::OmitEmpty);
    fields("brand", account.Brand, json::OmitEmpty);
    fields("model", account.Model, json::OmitEmpty);
    fields("mac", account.MAC, json::OmitEmpty);
    fields("inputs", account.Inputs, json::OmitEmpty);
}

Result<Account> Link(const Context& context, const driver::Home& home, std::string_view host,
                     std::string_view name) {
    Account fresh{.Name = std::string(Trim(name))};
    TRY(fresh.Host, driver::CheckHost(host, "type the receiver's IP address"));
    TRY(const auto info, identify(context, home, fresh.Host));
    fresh.Brand = info.Brand;
    fresh.Model = info.Model;
    fresh.MAC = info.MAC;

    TRY(Accounts.Update(home, [&](std::vector<Account>& saved) -> Result<void> {
        auto place = findSame(saved, fresh);
        if (place == saved.end()) place = saved.insert(place, {.ID = unusedID(saved, fresh.MAC)});
        fresh.ID = place->ID;
        fresh.Inputs = place->Inputs;
        if (fresh.Name.empty()) fresh.Name = place->Name;
        *place = fresh;
        return {};
    }));
    return fresh;
}

}  // namespace tarnwel::denon
