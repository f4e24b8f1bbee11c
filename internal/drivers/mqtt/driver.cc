/*
 * Lets a user save brokers and their things, from the command line or from a card, and serves the
 * saved ones as accessories. The saved accounts tie the two halves together: the commands and the
 * card change them, and start reads them once, which is why changes to things ask for a restart.
 * For each account start makes a broker object, which joins one client to the devices of that
 * account. Messages go from the client to the devices, and commands go back through the same
 * client, which is the devices' publisher.
 */
#include "internal/drivers/mqtt/driver.h"

#include "base/join.h"
#include "base/plural.h"
#include "base/text.h"
#include "internal/driver/kit/command.h"
#include "internal/driver/kit/launch.h"
#include "internal/driver/kit/saved_entries.h"
#include "internal/drivers/mqtt/device.h"

namespace tarnwel::mqtt {
namespace {

using driver::Call;
using driver::World;

// The subcommand

// The values of the options.
struct request {
    std::string host;
    std::string user;
    std::string broker;
    Thing thing;  // with "add" its name is the broker's name
};

// The options point into `to`, so it must stay in place until the command has run. "name" fills
// the thing's name in every case, and add reads it as the broker's name.
std::vector<Option> optionsOf(request& to) {
    auto& thing = to.thing;
    return {
        {"host", &to.host,
         "with add: the broker's address, host or host:port (port 1883 by default)"},
        {"user", &to.user,
         "with add: the broker's user name, if it wants one (the password is asked for)"},
        {"broker", &to.broker,
         "with add-thing and remove-thing: the broker's ID or address, from mqtt list"},
        {"name", &thing.Name,
         "the broker's name, or with add-thing and remove-thing the thing's name in Home"},
        {"type", &thing.Type, "with add-thing: " + JoinTexts(Types, ", ")},
        {"get", &thing.Get, "with add-thing: the topic the thing reports its state on"},
        {"set", &thing.Set,
         "with add-thing: the topic Home's changes go to (switch, outlet, lightbulb)"},
        {"on", &thing.OnValue, "with add-thing: the on, open or detected payload (default true)"},
        {"off", &thing.OffValue,
         "with add-thing: the off, closed or clear payload (default false)"},
        {"get-brightness", &thing.GetBrightness,
         "with add-thing: a lightbulb's brightness topic (0 to 100)"},
        {"set-brightness", &thing.SetBrightness,
         "with add-thing: the topic a lightbulb's new brightness goes to"},
        {"retain", &thing.Retain, "with add-thing: publish Home's changes as retained messages"},
    };
}

Result<void> add(const Call& call, const World& world, const request& asked) {
    Account typed{.Host = asked.host, .Name = asked.thing.Name, .User = asked.user};
    // The password is asked for before anything is saved, so a prompt that fails leaves the
    // accounts as they were. Without a user name it stays empty.
    if (!typed.User.empty()) {
        TRY(typed.Password, call.Console.ReadPassword(call.Ctx, "broker password: "));
    }
    TRY(const auto saved, Link(world, typed));
    // The ID is taken from what Link returns, because an address that is already saved keeps its
    // old account and ID.
    call.Say(Format("saved {} as broker {}; add its things with mqtt add-thing -broker {}",
                    saved.Label(), saved.ID, saved.ID));
    return {};
}

Result<void> addThing(const Call& call, const World& world, const request& asked) {
    TRY(const auto saved, AddThing(world, asked.broker, asked.thing));
    // Shows the name as saved and not as typed: " KÜCHE " is reported as "KÜCHE".
    call.Say(
        Format("saved {} ({}); restart the helper to bring it into Home", saved.Name, saved.Type));
    return {};
}

Result<void> removeThing(const Call& call, const World& world, const request& asked) {
    TRY(RemoveThing(world, asked.broker, asked.thing.Name));
    call.Say(Format("removed {}; restart the helper to take it out of Home", asked.thing.Name));
    return {};
}

// The first line ends in the ID that -broker takes, and each thing's line ends in its device key,
// such as mqtt:b1:t1. Topics are quoted so that a missing one shows as "".
void show(const Call& call, const Account& account) {
    call.Say(Format("{}  {}  broker {}", account.Label(), account.Host, account.ID));
    for (const auto& thing : account.Things) {
        call.Say(Format("  {} ({})  get {}  set {}  {}", thing.Name, thing.Type, Quote(thing.Get),
                        Quote(thing.Set), account.DeviceKey(thing)));
    }
}

Result<void> runCommand(const Call& call) {
    // Empty until command.Run has parsed the options into it. The verbs therefore hold a reference
    // and read it only when they are called.
    request asked;
    const driver::Command command{
        .Name = "mqtt",
        .Options = optionsOf(asked),
        .Verbs =
            {
                {"add", [&](const World& world) { return add(call, world, asked); }},
                {"add-thing", [&](const World& world) { return addThing(call, world, asked); }},
                {"remove-thing",
                 [&](const World& world) { return removeThing(call, world, asked); }},
                driver::ListVerb(call, Accounts, show),
            },
    };
    return command.Run(call);
}

// The card

std::string count(const std::vector<Account>& saved) {
    return Plural(saved.size(), "broker", "brokers");
}

// Submit keeps its own copy of `world`, because a form is sent in after this function has
// returned.
std::vector<cards::Integration> makeCards(const World& world) {
    return {{
        .ID = "mqtt",
        .Name = "MQTT broker",
        .About = Format(
            "Switches, outlets, lights and sensors that talk MQTT (Tasmota, Zigbee2MQTT, ESPHome "
            "and the like), through your own broker. Type the broker's address here, then add each "
            "thing with the tarnwel-server mqtt add-thing{} command.",
            world.DirArg),
        .Icon = cards::Icon::Network,
        .Local = true,
        .Drivers = {"mqtt"},
        .Fields =
            {
                {.Name = "host", .Label = "Broker address"},
                {.Name = "user", .Label = "User name", .Optional = true},
                {.Name = "password",
                 .Label = "Password",
                 .Type = cards::Input::Password,
                 .Optional = true},
                {.Name = "name", .Label = "Name", .Optional = true},
            },
        .Submit = [world](const Context&, int, const cards::Submitted& form,
                          cards::Carried&) -> Result<cards::StepResult> {
            // Goes through the same Link as the add command, so both treat an address alike. The
            // form's texts are passed on as typed: " me " is saved as "me", while a password keeps
            // its spaces.
            TRY(const auto saved, Link(world, {.Host = form.Get("host"),
                                               .Name = form.Get("name"),
                                               .User = form.Get("user"),
                                               .Password = form.Get("password")}));
            cards::StepResult result{
                .Note = Format("Add its things with: tarnwel-server mqtt add-thing{} -broker {}",
                               world.DirArg, saved.ID)};
            if (!saved.Things.empty()) result.Found = {saved.Label()};  // else Home shows nothing
            return result;
        },
        .Status = Accounts.Status(world, count,
                                  "Adding one again at the same address updates its password."),
    }};
}

// The driver

// The things of one account, and the client that serves them.
class broker {
public:
    // Logs and leaves out things that can't become an accessory.
    broker(const driver::Env& env, const Account& account)
        : client({
              .Addr = account.Host,
              .Login = {"tarnwel-" + account.ID, account.User, account.Password},
              .Topics = TopicsOf(account.Things),
              .OnMessage =
                  [this](std::string_view topic, std::string_view payload) {
                      // Every device gets every message and picks its own by topic, so two things
                      // may share one. The callback holds `this`, so a broker must not be moved.
                      // The list is filled by the constructor and doesn't change after it.
                      for (const auto& device : devices) device->Message(topic, payload);
                  },
              .OnRefused =
                  [logf = env.Logf, label = account.Label()](const std::string& filter) {
                      // The logger and the label are copied, so this callback doesn't depend on
                      // the constructor's arguments.
                      logf("mqtt: {} refused the subscription to {}", label, Quote(filter));
                  },
          }) {
        for (const auto& thing : account.Things) {
            // The key is made of the broker's and the thing's IDs, not of names, so a renamed
            // thing keeps its place in Home.
            auto device = Device::New(env.Ctx.Time(), client, thing, account.DeviceKey(thing),
                                      env.IDs, env.Logf);
            if (device) {
                // Must come before the move on the next line, which leaves this pointer null.
                Accessories.push_back((*device)->Accessory());
                devices.push_back(*std::move(device));
            } else {
                env.Logf("{}; skipped", device.error());
            }
        }
    }

    // Stays connected until the context ends, and reports every success and failure.
    void Run(const Context& context, const OnState& report) {
        client.Run(context, [&](const Result<void>& session) {
            // The devices learn of each session or failure before it is reported. Repeated
            // failures count: it takes several in a row until a device shows as away.
            for (const auto& device : devices) device->SetConnected(session.has_value());
            report(session);
        });
    }

    // Holds only the things that became accessories, so it can be shorter than the account's list,
    // or empty.
    std::vector<hap::AccessoryPtr> Accessories;

private:
    // Must be declared before `devices`: members are destroyed in reverse order, and each device
    // uses the client as its publisher until its own end.
    Client client;
    std::vector<std::unique_ptr<Device>> devices;
};

Result<driver::Running> start(const driver::Env& env) {
    // If the accounts can't be read, the start fails here, before any broker is made.
    TRY(const auto saved, Accounts.In(env.Accounts));
    driver::Running running;
    for (const auto& account : saved) {
        // `running` owns the broker, so the reference passed to Launch below outlives this
        // function.
        auto& made = running.Objects.Make<broker>(env, account);
        if (made.Accessories.empty()) continue;  // no reason to connect

        driver::Launch(env, running, "mqtt", account.Label(), made.Accessories, made,
                       health::Told::ByDriver);  // a sensor may be silent
    }
    return running;
}

// Counts the saved things, which may be more than the accessories, since start leaves out the
// unusable ones.
cards::Account accountRow(const Account& account) {
    return {.Kind = "MQTT broker",
            .Name = account.Label(),
            .Detail = Format("{}, {} things", account.Host, account.Things.size())};
}

driver::SavedEntry savedEntry(const Account& account) {
    return {.Ident = account.ID, .Label = account.Label()};
}

}  // namespace

// Accounts and Saved are wrapped in lambdas to add the function that turns one account into a row
// or an entry; the other members are plain functions with the right shape already.
driver::Driver Driver() {
    return {
        .Name = "mqtt",
        .Brand = "MQTT",
        .Command = runCommand,
        .Start = start,
        .Integration = makeCards,
        .Accounts = [](const auto& lists) { return Accounts.Rows(lists, accountRow); },
        .Saved = [](const auto& lists) { return driver::Entries(Accounts, lists, savedEntry); },
    };
}

}  // namespace tarnwel::mqtt
