/*
 * Keeps the saved MQTT brokers and the things on each of them, and checks what a person types
 * before it is stored. Link saves a broker under its normalized "host:port", and AddThing and
 * RemoveThing then find it by that text or by its ID. The IDs survive a repeated Link or AddThing,
 * so the device keys made from them stay the same. TopicsOf lists what to subscribe to, and Match
 * tells whether a received topic fits one of those filters.
 */
#include "internal/drivers/mqtt/account.h"

#include <algorithm>
#include <optional>

#include "base/join.h"
#include "base/text.h"
#include "internal/driver/kit/host.h"
#include "internal/driver/kit/identity.h"
#include "internal/drivers/mqtt/packet.h"
#include "platform/net/host_port.h"

namespace tarnwel::mqtt {
namespace {

constexpr std::string_view scheme = "mqtt://";
constexpr std::string_view defaultPort = "1883";
constexpr size_t maxShownLength = 100;  // of a wrong topic

// For an IPv6 address typed without a port: "[::1]" becomes "::1", and JoinHostPort gets the bare
// address.
std::string_view withoutBrackets(std::string_view host) {
    if (host.starts_with('[')) host.remove_prefix(1);
    if (host.ends_with(']')) host.remove_suffix(1);
    return host;
}

// Returns "host:port".
Result<std::string> checkHost(std::string_view typed) {
    auto text = Trim(typed);
    if (text.starts_with(scheme)) text = Trim(text.substr(scheme.size()));
    if (text.empty()) return Error("type the broker's IP address");

    const auto [host, port] =
        net::SplitHostPort(text).value_or(net::HostPort{withoutBrackets(text), defaultPort});
    if (!net::ParsePort(port)) return Error(Quote(port) + " isn't a port");
    if (host != Trim(host) || !driver::CheckHost(host, "")) {
        return Error(Quote(text) + " isn't an IP address");
    }
    return net::JoinHostPort(host, port);
}

// Applies `edit` to the first account whose ID or host is `broker`. The host has to be given as it
// was saved, with its port.
Result<void> changeAccount(const driver::World& world, std::string_view broker,
                           const std::function<Result<void>(Account&)>& edit) {
    return Accounts.Update(world, [&](std::vector<Account>& saved) -> Result<void> {
        for (auto& account : saved) {
            if (account.ID == broker || account.Host == broker) return edit(account);
        }
        return Errorf("no broker {}; see mqtt list", Quote(broker));
    });
}

// Removes and returns the first level. After the last one `rest` is nullopt, not an empty level.
std::string_view takeLevel(std::optional<std::string_view>& rest) {
    const auto text = rest.value_or("");
    const auto slash = text.find('/');
    // "a/" has two levels, "a" and an empty one, so `rest` must tell an empty remainder from none
    // at all.
    rest = slash == text.npos ? std::nullopt : std::optional(text.substr(slash + 1));
    return text.substr(0, slash);
}

bool hasWildcard(std::string_view topic) { return topic.find_first_of("+#") != topic.npos; }

// Says what is wrong with the filter, or "".
std::string_view flawOf(std::string_view filter) {
    // An empty filter has no flaw, because most topics of a thing are optional; checkRoles decides
    // which ones must be there.
    if (filter.size() > MaxTextLength) return "is longer than 65535 bytes";
    if (!IsUtf8(filter)) return "isn't UTF-8";
    if (HasControl(filter)) return "has a control character";
    for (std::optional rest = filter; rest;) {
        const auto level = takeLevel(rest);
        // "a/+/b" passes, but "a/b+" doesn't: a wildcard has to fill its level.
        if (level.size() > 1 && hasWildcard(level)) return "has a + or # that isn't a whole level";
        // `rest` still has a value when a slash follows, so "a/#/b" and even "a/#/" are refused.
        if (level == "#" && rest) return "goes on after its #";
    }
    return "";
}

Result<void> checkTopic(std::string_view filter) {
    const auto flaw = flawOf(filter);
    if (flaw.empty()) return {};
    return Errorf("mqtt: the topic {} {}", QuoteStart(filter, maxShownLength), flaw);
}

// Checks that it has exactly the topics that its type needs.
Result<void> checkRoles(const Thing& thing) {
    if (thing.Get.empty() && thing.Set.empty()) {
        return Errorf("mqtt: {} needs a get or set topic", thing.Name);
    }
    if (!thing.Settable() && thing.Get.empty()) {
        return Errorf("mqtt: a {} reads its get topic, so {} needs one", thing.Type, thing.Name);
    }
    if (!thing.Settable() && !(thing.Set.empty() && thing.SetBrightness.empty())) {
        return Errorf("mqtt: a {} only reads, so {} takes no set topic", thing.Type, thing.Name);
    }
    if (thing.Type != "lightbulb" && thing.Dimmable()) {
        return Error("mqtt: only a lightbulb has brightness topics");
    }
    return {};
}

}  // namespace

Result<void> Thing::Check() const {
    if (std::ranges::find(Types, Type) == Types.end()) {
        return Errorf("mqtt: type {}: want one of {}", Quote(Type), JoinTexts(Types, ", "));
    }
    if (Trim(Name).empty()) return Errorf("mqtt: a {} needs a name", Type);
    TRY(checkRoles(*this));
    // A wildcard is fine in a filter to subscribe to, so checkTopic would let it pass. It has to
    // be refused separately for the two topics that are published to.
    for (const auto& topic : {Set, SetBrightness}) {
        if (hasWildcard(topic)) {
            return Error("mqtt: can't publish to the wildcard topic " + Quote(topic));
        }
    }
    if (!OnValue.empty() && OnValue == OffValue) {
        return Errorf("mqtt: {}'s on and off payloads are both {}", Name, Quote(OnValue));
    }
    for (const auto& topic : {Get, Set, GetBrightness, SetBrightness}) TRY(checkTopic(topic));
    return {};
}

// Depends on the type alone: a switch with only a get topic counts too.
bool Thing::Settable() const { return Type == "switch" || Type == "outlet" || Type == "lightbulb"; }

// The thing's own payload wins. With OnValue "ON" and no OffValue, on gives "ON" and off gives
// "false".
std::string_view Thing::Payload(bool on) const {
    const auto& own = on ? OnValue : OffValue;
    if (!own.empty()) return own;
    return on ? "true" : "false";
}

void Describe(json::Fields& fields, Thing& thing) {
    fields("id", thing.ID);
    fields("name", thing.Name);
    fields("type", thing.Type);
    fields("get", thing.Get, json::OmitEmpty);
    fields("set", thing.Set, json::OmitEmpty);
    fields("on_value", thing.OnValue, json::OmitEmpty);
    fields("off_value", thing.OffValue, json::OmitEmpty);
    fields("get_brightness", thing.GetBrightness, json::OmitEmpty);
    fields("set_brightness", thing.SetBrightness, json::OmitEmpty);
    fields("retain", thing.Retain, json::OmitEmpty);
}

// A saved thing that fails its check is left out, so one bad entry doesn't stop the others. Things
// may share a topic, which is then listed once, in the place where it first came up.
std::vector<std::string> TopicsOf(const std::vector<Thing>& things) {
    std::vector<std::string> topics;
    for (const auto& thing : things) {
        if (!thing.Check()) continue;
        for (const auto& topic : {thing.Get, thing.GetBrightness}) {
            if (!topic.empty() && std::ranges::count(topics, topic) == 0) topics.push_back(topic);
        }
    }
    return topics;
}

bool Match(std::string_view filter, std::string_view topic) {
    std::optional wanted = filter;
    std::optional found = topic;
    while (wanted) {
        const auto level = takeLevel(wanted);
        // Tested before `found`, so that "a/#" also matches "a" itself, which has no level left at
        // this point.
        if (level == "#") return true;
        if (!found) return false;
        // "+" takes any one level, even an empty one: "a/+" matches "a/" and "a/b", but not "a" or
        // "a/b/c".
        if (takeLevel(found) != level && level != "+") return false;
    }
    // Levels left over in the topic mean that the filter was too short.
    return !found;
}

std::string Account::Label() const { return Name.empty() ? "MQTT broker " + Host : Name; }

// Holds only IDs and no names, so renaming the broker keeps the key.
std::string Account::DeviceKey(const Thing& thing) const {
    return Format("mqtt:{}:{}", ID, thing.ID);
}

void Describe(json::Fields& fields, Account& account) {
    fields("id", account.ID);
    fields("host", account.Host);
    fields("name", account.Name, json::OmitEmpty);
    fields("user", account.User, json::OmitEmpty);
    fields("password", account.Password, json::OmitEmpty);
    fields("things", account.Things, json::OmitEmpty);
}

// Linking a known host again keeps its ID and its things, and its name unless a new one is typed.
// The user and the password are taken as typed, so leaving them blank removes the saved ones. The
// new random ID stays only when the host wasn't saved before.
Result<Account> Link(const driver::World& world, Account typed) {
    TRY(typed.Host, checkHost(typed.Host));
    typed.ID = driver::RandomID();
    typed.Name = Trim(typed.Name);
    typed.User = Trim(typed.User);
    return Accounts.Put(
        world, typed, [&](const Account& saved) { return saved.Host == typed.Host; },
        [](Account& account, const Account& saved) {
            account.ID = saved.ID;
            account.Things = saved.Things;
            if (account.Name.empty()) account.Name = saved.Name;
        });
}

// A name that differs only in case means the same thing, which is then replaced as a whole: topics
// that aren't given again are gone. The check comes first, so a faulty thing never reaches the
// store.
Result<Thing> AddThing(const driver::World& world, std::string_view broker, Thing thing) {
    thing.Name = Trim(thing.Name);
    TRY(thing.Check());
    TRY(changeAccount(world, broker, [&](Account& account) -> Result<void> {
        auto& things = account.Things;
        auto place = std::ranges::find_if(things, [&](const Thing& saved) {
            return SameIgnoringCaseUtf8(saved.Name, thing.Name);
        });
        // A new thing first gets an almost empty place that holds its random ID, so the next line
        // can take the ID the same way for new and old things.
        if (place == things.end()) place = things.insert(place, {.ID = driver::RandomID()});
        // This also sets the ID in the outer copy, which is returned to the caller.
        thing.ID = place->ID;
        *place = thing;
        return {};
    }));
    return thing;
}

// The name is compared without regard to case, the ID exactly. Everything that matches is removed,
// and finding nothing is an error.
Result<void> RemoveThing(const driver::World& world, std::string_view broker,
                         std::string_view nameOrID) {
    return changeAccount(world, broker, [&](Account& account) -> Result<void> {
        const auto removed = std::erase_if(account.Things, [&](const Thing& thing) {
            return SameIgnoringCaseUtf8(thing.Name, nameOrID) || thing.ID == nameOrID;
        });
        if (removed > 0) return {};
        return Errorf("no thing {} on {}", Quote(nameOrID), account.Label());
    });
}

}  // namespace tarnwel::mqtt
