#include "internal/ui/pages/add.h"

#include <algorithm>
#include <set>

#include "base/text.h"
#include "internal/ui/form/form.h"
#include "internal/ui/pages/add_markup.h"
#include "internal/ui/pages/controls.h"

namespace tarnwel::ui::pages {
namespace {

using cards::AddField;
using cards::Input;
using cards::Integration;

constexpr auto stepTimeout = std::chrono::seconds(90);
constexpr auto forgotten =
    "That took too long, so the helper forgot what you typed. Please start again.";

bool atHome(const Visit& visit) {
    const auto visitor = net::Address::Parse(visit.Client());
    return visitor && AtHome(*visitor, net::Interfaces().value_or(std::vector<net::Interface>()));
}

PendingAdd start(const Integration& card) {
    return {.Card = card.ID, .Shown = {.Fields = card.Form ? card.Form() : card.Fields}};
}

// The values posted to a card's first form. Where the person changed nothing, the value that is
// saved by now counts.
cards::Submitted typedFirst(Visit& visit, const std::vector<AddField>& now) {
    const auto& form = visit.Form();
    std::vector<cards::Submitted::Pair> pairs;
    for (const auto& [name, value] : form) {
        const auto field = std::ranges::find(now, name, &AddField::Name);
        const auto shown = form::ShownName(name);
        const bool isLeft = field != now.end() && form.Has(shown) && form.Get(shown) == value;
        pairs.emplace_back(name, isLeft ? field->Value : value);
    }
    return cards::Submitted(std::move(pairs));
}

// In a form, a missing box isn't ticked. In a link, it keeps its state.
enum class source : uint8_t { Link, Form };

void keepTyped(std::vector<AddField>& fields, const cards::Submitted& typed, source from) {
    for (auto& field : fields) {
        if (field.Type == Input::Checks && (from == source::Form || typed.Has(field.Name))) {
            const auto ticked = typed.All(field.Name);
            for (auto& option : field.Options) {
                option.Checked = std::ranges::find(ticked, option.Value) != ticked.end();
            }
        } else if (!IsSecret(field.Type) && typed.Has(field.Name)) {
            field.Value = typed.Get(field.Name);
        }
    }
}

// A device or an account that failed may wait for minutes. Now it tries again with what was saved.
void retry(const Config& config, const Integration& card) {
    const auto bridge = config.Status().Bridge;
    if (!bridge || !config.RestartDriver) return;
    for (const auto& driver : bridge->Drivers) {
        const bool isOfCard = std::ranges::count(card.Drivers, driver.Kind) > 0;
        if (!isOfCard || !driver.Restart || driver.State == health::State::OK) continue;
        if (const auto restarted = config.RestartDriver(driver.Name); !restarted) {
            config.Logf("ui: restart {}: {}", driver.Name, restarted.error());
        }
    }
}

// The names of the cameras that aren't in Home yet. After a second sign-in, some already are.
std::vector<std::string> unpaired(const Config& config,
                                  const std::vector<cards::CameraRef>& cameras) {
    std::set<std::string> paired;
    if (const auto bridge = config.Status().Bridge) {
        for (const auto& served : bridge->Cameras) {
            if (served.Paired) paired.insert(served.Key);
        }
    }
    std::vector<std::string> names;
    for (const auto& camera : cameras) {
        if (!paired.contains(camera.Key)) names.push_back(camera.Name);
    }
    return names;
}

}  // namespace

bool AtHome(const net::Address& visitor, const std::vector<net::Interface>& interfaces) {
    const net::Prefix shared{*net::Address::Parse("100.64.0.0"), 10};  // RFC 6598
    if (visitor.IsLoopback() || visitor.IsPrivate() || visitor.IsLinkLocal() ||
        shared.Contains(visitor)) {
        return true;
    }
    return std::ranges::any_of(interfaces, [&](const net::Interface& interface) {
        return std::ranges::any_of(interface.Addresses, [&](const net::Prefix& own) {
            return own.Bits > 0 && own.Contains(visitor);
        });
    });
}

http::Response Add::List(Visit& /*visit*/) {
    return frame.Render({.Title = "Add a device", .Tab = Tab::Add}, AddList(frame.Config));
}

http::Response Add::FirstStep(Visit& visit) {
    const auto* card = cardOf(visit);
    if (card == nullptr) return http::NotFound();
    if (!atHome(visit)) return render(*card, AddNotHome());
    auto flow = start(*card);
    const auto typed = Typed(visit);
    for (auto& field : *flow.Shown.Fields) {
        if (field.Name == card->Address) field.Value = typed.Get("addr");  // a found device's
    }
    keepTyped(*flow.Shown.Fields, typed, source::Link);
    return ask(*card, std::move(flow));
}

http::Response Add::Step(Visit& visit) {
    const auto* card = cardOf(visit);
    if (card == nullptr) return http::NotFound();
    const auto& logf = frame.Config.Logf;
    if (!atHome(visit)) {
        logf("ui: adding {} refused from {}, outside the home network", card->ID, visit.Client());
        return render(*card, AddNotHome());
    }
    if (const auto read = visit.ReadForm(); !read) {
        return ask(*card, start(*card), read.error().Text());
    }

    const auto token = visit.Value("token");
    auto flow = token.empty() ? start(*card) : pending.Take(token);
    if (!flow || flow->Card != card->ID) return ask(*card, start(*card), forgotten);

    const auto typed = flow->Step == 0 ? typedFirst(visit, *flow->Shown.Fields) : Typed(visit);
    const Scope limited(visit.Ctx, stepTimeout);
    auto result = card->Submit(limited, flow->Step, typed, flow->Carried);
    if (!result) {
        logf("ui: adding {}, step {}: {}", card->ID, flow->Step + 1, result.error());
        keepTyped(*flow->Shown.Fields, typed, source::Form);
        return ask(*card, *std::move(flow), result.error().Text());
    }
    if (!result->Fields) return finish(visit, *card, *result);
    flow->Step++;
    flow->Shown = *std::move(result);
    return ask(*card, *std::move(flow));
}

const Integration* Add::cardOf(const Visit& visit) const {
    const auto& all = frame.Config.Integrations;
    const auto found = std::ranges::find(all, visit.Request.PathValue("id"), &Integration::ID);
    return found == all.end() ? nullptr : &*found;
}

http::Response Add::render(const Integration& card, const Markup& content, Page page) const {
    page.Title = "Add " + card.Name;
    page.Tab = Tab::Add;
    page.Head = AddHead(card);
    return frame.Render(page, content);
}

// Nothing is kept before the first step has succeeded, so the first step has no token.
http::Response Add::ask(const Integration& card, PendingAdd flow, std::string error) {
    const auto shown = flow.Shown;
    const auto token = flow.Step == 0 ? "" : pending.Put(std::move(flow));
    return render(card, AddStep(card, shown, token), {.Error = std::move(error)});
}

http::Response Add::finish(const Visit& visit, const Integration& card,
                           const cards::StepResult& result) const {
    const auto& config = frame.Config;
    config.Logf("ui: {} added from {}: {} devices", card.Name, visit.Client(), result.Found.size());
    retry(config, card);
    AddOutcome outcome{.Result = result, .ToPair = unpaired(config, result.Pair)};
    if (!outcome.ToPair.empty() && config.BridgeCode) {
        if (const auto code = config.BridgeCode()) outcome.Code = code->Manual;
    }
    const bool needsBridge = card.Kind != cards::Flow::Setup || !result.Pair.empty();
    outcome.BridgeOn = needsBridge && turnBridgeOn();
    return render(card, AddDone(frame, card, outcome), {.RestartBanner = false});
}

// Whether the bridge was off, and will be on after a restart.
bool Add::turnBridgeOn() const {
    const auto& config = frame.Config;
    auto next = frame.Next().Values;
    if (next.Bridge || config.Locked.contains("bridge")) return false;
    next.Bridge = true;
    const auto saved = SaveValues(config.Dir, next, {"bridge"}, config.Logf);
    if (!saved) config.Logf("ui: turning the HomeKit bridge on: {}", saved.error());
    return saved.has_value();
}

}  // namespace tarnwel::ui::pages
