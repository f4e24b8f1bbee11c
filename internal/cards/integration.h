#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/context.h"
#include "base/result.h"
#include "internal/cards/form.h"
#include "platform/http/form.h"

// A card of the page "Add a device". The driver describes it; the page draws it and runs its steps.
//
//     cards::Integration{
//         .ID = "lamp",
//         .Name = "Desk lamp",
//         .About = "A lamp on your Wi-Fi, as a light in the Home app.",
//         .Icon = cards::Icon::Network,
//         .Local = true,
//         .Drivers = {"lamp"},
//         .Fields = {{.Name = "addr", .Label = "Its address"},
//                    {.Name = "key", .Label = "Its key", .Type = cards::Input::Password}},
//         .Submit = [world](const Context& context, int step, const cards::Submitted& form,
//                           cards::Carried& carried) { return link(world, context, form); },
//     }
//
// All texts are plain text. The functions are called on the page's threads, several at once.
namespace tarnwel::cards {

// A card's picture: the kind of device, never its maker. The kind also decides the colour.
enum class Icon : uint8_t {
    None,
    Camera,
    Doorbell,
    Alarm,
    Garage,
    Water,
    Sprinkler,
    Television,
    Receiver,
    Speaker,
    Remote,
    GameConsole,
    Solar,
    Network,
    Virtual,
    Remove,
};

enum class Input : uint8_t {
    Text,
    Email,
    Number,
    Select,  // one of the options
    Checks,  // any of the options
    // The browser never gets back what was typed into these:
    Password,
    Paste,
    Code,  // a one-time code
};

struct AddField {
    std::string Name;
    std::string Label;
    std::string Help;
    Input Type = Input::Text;
    std::vector<Option> Options;
    std::string Value;  // for Input::Select: the chosen option's value
    bool Optional = false;
};

// A button that opens the first step with one field filled in.
struct Start {
    std::string Label;
    std::string Field;
    std::string Value;
};

struct CameraRef {
    std::string Key;  // in the form of DeviceRef::Key
    std::string Name;
};

// The submitted form, as typed.
using Submitted = http::Form;

// Values that one step of a flow keeps for the next. It starts empty, stays in memory and never
// reaches the browser.
using Carried = std::map<std::string, std::string, std::less<>>;

struct StepResult {
    // Another step follows if Fields is set, even to an empty list.
    std::string Prompt;
    std::optional<std::vector<AddField>> Fields;
    std::string QR;         // shown as a QR code, for a device's camera to read
    std::string Link;       // opened for that step; only https
    std::string LinkLabel;  // empty: "Open " and the card's name

    // Used when the flow is done.
    std::vector<std::string> Found;  // a line for each device
    std::string Note;
    // The cameras among them. They aren't on the bridge: a person adds each one in the Home app.
    std::vector<CameraRef> Pair;
    std::string Headline;  // in place of the usual final page
    bool Restart = false;  // with a Headline: ask for a restart
};

enum class Flow : uint8_t {
    Link,   // signs in to an account, or reaches a device that works already
    Setup,  // sets up a new device
};

struct Integration {
    std::string ID;  // the card's address is /add/ID
    std::string Name;
    std::string About;
    Flow Kind = Flow::Link;
    // The first step's button; empty: "Sign in and look for devices", or "Find it" without sign-in.
    std::string Action;
    std::string Card;  // the card's button; empty: see Button
    cards::Icon Icon = cards::Icon::None;
    bool Manage = false;               // makes or changes the program's own devices
    bool Removes = false;              // removes devices
    bool Local = false;                // stays in the home network: no notes on waiting and privacy
    std::vector<Start> Starts;         // in place of the card's one button
    std::function<bool()> Shown;       // whether it is listed now; missing: always
    std::vector<std::string> Drivers;  // drivers whose discovered devices it can add
    std::string Address = "host";      // the field that takes a discovered device's address
    std::vector<AddField> Fields;      // of the first step
    std::function<std::vector<AddField>()> Form;  // replaces Fields when they change

    // Runs a step, counted from 0. The page shows and logs a failure and repeats the step. The
    // context ends after 90 s, or when the visitor leaves.
    std::function<Result<StepResult>(const Context&, int step, const Submitted&, Carried&)> Submit;
    // Says what is set up already, or nothing. May be missing.
    std::function<std::string()> Status;

    std::string Done() const { return Status ? Status() : ""; }
    // The text of the card's button.
    std::string Button() const {
        if (!Card.empty()) return Card;
        if (Kind == Flow::Setup) return "Set up " + Name;
        return (Done().empty() ? "Add " : "Update ") + Name;
    }
};

// A row of the page's list of saved accounts. It never holds a secret.
struct Account {
    std::string Kind;    // "MQTT broker"
    std::string Name;    // of the account or the device
    std::string Detail;  // "10.0.0.2:1883, 4 things"
    // Those of the health list that tell its state, by name; none: the one with its own Name.
    std::vector<std::string> Health = {};
    std::string Driver = {};   // the list's name for the driver
    std::string Removal = {};  // its option on the card that removes devices

    bool operator==(const Account&) const = default;
};

}  // namespace tarnwel::cards
