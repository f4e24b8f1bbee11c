#pragma once

#include <algorithm>
#include <vector>

#include "homekit/pair/pairing.h"

namespace tarnwel::homekit {

// Keeps an accessory's pairings in memory. Only for one thread.
class MemoryStore final : public pair::Store {
public:
    std::vector<pair::Pairing> All;

    std::string AccessoryID() const override { return "11:22:33:44:55:66"; }
    const crypto::Key25519& PrivateKey() const override { return seed; }
    std::optional<pair::Pairing> Pairing(const std::string& id) const override {
        const auto found =
            std::find_if(All.begin(), All.end(), [&](const auto& one) { return one.ID == id; });
        return found == All.end() ? std::nullopt : std::optional(*found);
    }
    std::vector<pair::Pairing> Pairings() const override { return All; }
    Result<void> AddPairing(const pair::Pairing& pairing) override {
        TRY(RemovePairings({pairing.ID}));
        All.push_back(pairing);
        return {};
    }
    Result<void> RemovePairings(const std::vector<std::string>& ids) override {
        std::erase_if(All, [&](const auto& one) { return std::ranges::count(ids, one.ID) > 0; });
        return {};
    }

private:
    const crypto::Key25519 seed{7};
};

}  // namespace tarnwel::homekit
