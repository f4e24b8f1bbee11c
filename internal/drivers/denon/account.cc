/*
 * Identifies the receiver at a typed address and merges what it tells into the saved accounts.
 * Link checks the address, then asks the receiver, and updates the list only after an answer, so a
 * receiver that can't be reached leaves the list as it was. Values from the receiver win over
 * saved ones, and gaps in its answer are filled from the old record.
 */
#include "internal/drivers/denon/account.h"

#include "base/text.h"
#include "internal/driver/kit/host.h"
#include "internal/driver/kit/identity.h"
#include "internal/drivers/denon/client.h"

namespace tarnwel::denon {
namespace {

// Older receivers lack one document or both, so any answer is enough.
Result<DeviceInfo> identify(const Context& context, const driver::World& world,
                            const std::string& host) {
    Client client(host, world.NewClient(Client::WebOptions()));
    if (auto info = client.Probe(context)) return info;
    // An empty DeviceInfo still counts as found: Link then takes model and MAC from the saved
    // record, if that has them.
    if (client.Status(context) || client.Connect(context)) return DeviceInfo();
    return Error("no Denon or Marantz receiver answers at " + host);
}

}  // namespace

std::string Account::Label() const {
    // The trim matters when the model is unknown: "Denon " becomes "Denon".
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

Result<Account> Link(const Context& context, const driver::World& world, std::string_view host,
                     std::string_view name) {
    Account fresh{.Name = std::string(Trim(name))};
    TRY(fresh.Host, driver::CheckHost(host, "type the receiver's IP address"));
    TRY(const auto info, identify(context, world, fresh.Host));
    fresh.Brand = info.Brand;
    fresh.Model = info.Model;
    fresh.MAC = info.MAC;

    TRY(Accounts.Update(world, [&](std::vector<Account>& saved) -> Result<void> {
        auto& place = driver::RecordOf(saved, fresh.Host, fresh.MAC);
        fresh.ID = place.ID;
        fresh.Inputs = place.Inputs;
        // Keeps what the receiver doesn't report this time.
        if (fresh.Name.empty()) fresh.Name = place.Name;
        // Brand and model go together, since ParseDeviceInfo says "Denon" for a missing brand code
        // too. Without a model, a saved "Marantz" therefore outweighs it.
        if (fresh.Model.empty()) {
            fresh.Model = place.Model;
            if (!place.Brand.empty()) fresh.Brand = place.Brand;
        }
        if (fresh.MAC.empty()) fresh.MAC = place.MAC;
        place = fresh;
        return {};
    }));
    return fresh;
}

}  // namespace tarnwel::denon
