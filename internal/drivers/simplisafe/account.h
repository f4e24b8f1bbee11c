#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "internal/driver/kit/saved.h"
#include "internal/drivers/simplisafe/api.h"

// The saved accounts, and the sign-in shared by the subcommand and the card. Changes take effect at
// the next start.
namespace tarnwel::simplisafe {

// What Home may do with a user's systems.
enum class Control : uint8_t { Full, ArmOnly, ReadOnly };

// Parses "control" (or ""), "arm-only" and "read-only".
Result<Control> ControlMode(std::string_view word);

struct SavedSensor {
    std::string Serial;
    SensorType Type{};
    std::string Name;
    bool Hidden = false;

    std::string Label() const;  // its name, or its kind if it has none
};

struct SavedCamera {
    std::string UUID;
    std::string Name;
    std::string Model;
    bool Doorbell = false;  // by its features: see IsDoorbell
    bool Battery = false;
    bool Hidden = false;
    bool SaveBattery = false;

    bool IsDoorbell() const { return Doorbell || Model == VideoDoorbell; }
    std::string Label() const;
    std::string Product() const;  // "SimpliCam SS001"
};

struct SavedSystem {
    int64_t SID = 0;
    std::string Serial;  // of the base station
    std::string Name;
    std::vector<SavedSensor> Sensors;
    std::vector<SavedCamera> Cameras;

    std::string Label() const;
    std::string Key() const;
    std::string Key(const SavedSensor& sensor) const;
    std::string Key(const SavedCamera& camera) const;
};

inline constexpr const char* Maker = "SimpliSafe";
inline constexpr const char* AlarmModel = "SimpliSafe 3";

// One SimpliSafe user.
struct Account {
    int64_t UserID = 0;
    simplisafe::Token Token;
    std::string Control;  // see ControlMode
    std::vector<SavedSystem> Systems;

    std::string ControlWord() const { return Control.empty() ? "control" : Control; }
};

void Describe(json::Fields& fields, SavedSensor& sensor);
void Describe(json::Fields& fields, SavedCamera& camera);
void Describe(json::Fields& fields, SavedSystem& system);
void Describe(json::Fields& fields, Account& account);

inline constexpr driver::SavedList<Account> Accounts{"simplisafe"};

// A client that saves each new token.
std::unique_ptr<Client> Resume(const Context& life, const driver::World& world,
                               const Account& account);

// The input for the second half of a sign-in.
struct SignedIn {
    std::string Pasted;    // copied from SimpliSafe's page
    std::string Verifier;  // from StartSignIn
    std::string Control;   // empty: keep the saved value
};

// Finishes a sign-in and saves the user's systems, keeping earlier choices. `say` gets a line for
// each system, sensor and camera found.
Result<Account> Link(const Context& context, const driver::World& world, const SignedIn& signedIn,
                     const std::function<void(const std::string&)>& say);

}  // namespace tarnwel::simplisafe
