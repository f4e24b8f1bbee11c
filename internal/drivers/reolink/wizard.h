#pragma once

#include <functional>
#include <string>
#include <vector>

#include "internal/cards/integration.h"
#include "internal/drivers/reolink/account.h"
#include "internal/drivers/reolink/bluetooth/send.h"
#include "internal/drivers/reolink/setup/setup.h"

// The card that sets up a new camera. After the first form it has these stages; all but "find" can
// be skipped:
//
//     find     the camera joins the network: by cable, by a code on the screen, or over Bluetooth
//     choose   which of several it is
//     wifi     it has been given the Wi-Fi on its cable, and comes back at another address
//     record   it can't report motion while it sleeps: should it be kept awake?
//
// The camera is saved as soon as it has its password and its address, before motion reports are set
// up.
namespace tarnwel::reolink {

// The wizard's operations on the network and the cameras. Tests replace them.
struct WizardOperations {
    using Text = const std::string&;

    std::function<Result<std::vector<net::Address>>(const Context&)> Look;
    std::function<Result<setup::Found>(const Context&, const setup::Target&,
                                       const setup::Passwords&)>
        Probe;
    std::function<Result<setup::Found>(const Context&, Text uid, const setup::Passwords&)> FindUDP;
    std::function<Result<setup::Camera>(const Context&, const setup::Target&, setup::State,
                                        Text password, const setup::WiFi&)>
        Run;
    std::function<Result<void>(const Context&, Text uid, const bluetooth::BLEWiFi&)> Bluetooth;

    // These make the camera report to its Hook or its Mail. Results are those of ArmWebhook and
    // ArmEmail.
    std::function<Result<void>(const Context&, const Account&)> ArmHook;
    std::function<Result<bool>(const Context&, const Account&)> ArmMail;
};

WizardOperations NetOperations();

cards::Integration Wizard(const driver::World& world,
                          WizardOperations operations = NetOperations());

// Internal: handles one posted form.
class wizardStep {
public:
    using answer = Result<cards::StepResult>;

    wizardStep(const Context& context, const driver::World& world,
               const WizardOperations& operations, const cards::Submitted& form,
               cards::Carried& state)
        : context(context), world(world), operations(operations), form(form), state(state) {}

    answer start();
    answer resume();

private:
    // wizard.cc
    answer connect();
    answer codeStep(const std::string& digits);
    answer sendBluetooth();
    setup::WiFi wifi() { return {state["ssid"], state["wifi"]}; }
    bool ticked(std::string_view box) const { return form.Get(box) == "yes"; }

    // wizard_find.cc
    Result<std::vector<setup::Found>> probeAll(const setup::Passwords& passwords);
    answer find();
    answer choose();
    answer setUp(const net::Address& address, setup::State found);
    answer onWiFi();
    answer battery();
    answer save(const setup::Identity& identity, std::string_view summary);

    // wizard_record.cc
    answer recording(Account camera, std::string_view summary);
    answer recordByMail(Account camera, std::string_view summary, std::string reason);
    answer recordChoice();

    const Context& context;
    const driver::World& world;
    const WizardOperations& operations;
    const cards::Submitted& form;
    cards::Carried& state;
};

}  // namespace tarnwel::reolink
