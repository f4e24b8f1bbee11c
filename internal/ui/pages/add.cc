/*
 * Runs the pages that add a device or an account step by step. CardPage draws a card's first form.
 * CardPost passes what was typed to the card's Submit and then asks for the next step, repeats the
 * form with an error, or finishes. Between later steps the flow waits in frame.Adds under a token
 * that the form carries in a hidden field. Both handlers turn away visitors from outside the home
 * before they use anything typed. At the end, finish restarts failed drivers, turns the bridge on
 * if needed and tells what is left to do in Home.
 */
#include <algorithm>

#include "base/text.h"
#include "internal/ui/form/form.h"
#include "internal/ui/pages/controls.h"
#include "internal/ui/pages/pages.h"
#include "platform/net/no_answer.h"

namespace tarnwel::ui::pages {
namespace {

using cards::AddField;
using cards::Flow;
using cards::Input;
using cards::Integration;
using cards::StepResult;
using html::Write;
using look::Tone;
using look::When;

// Returns a pointer into config.Integrations, valid while that list stays unchanged, or null for
// an unknown ID.
const Integration* cardOf(const Config& config, const Visit& visit) {
    const auto& all = config.Integrations;
    const auto found = std::ranges::find(all, visit.Request.PathValue("id"), &Integration::ID);
    return found == all.end() ? nullptr : &*found;
}

bool makesVirtual(const Integration& card) { return card.ID == "virtual"; }

Markup panel(const Integration& card, const Markup& content) {
    return Write(R"(<section class="card flow{}">{}</section>)", card.Removes ? " danger" : "",
                 content);
}

// ---- A step

// Whether text typed into such a field must never be sent back to the browser.
bool isSecret(Input type) {
    return type == Input::Password || type == Input::Paste || type == Input::Code;
}

Markup input(const AddField& field) {
    // A secret's value is dropped here, before the types are told apart, so no case below can send
    // it back. "required " ends with a space because some of the cases append further attributes.
    look::Field drawn{.Name = field.Name,
                      .Label = field.Label,
                      .Value = isSecret(field.Type) ? "" : field.Value,
                      .Help = field.Help,
                      .Attributes = When(!field.Optional, Write("required "))};
    switch (field.Type) {
        // Boxes gets no required mark, so having none ticked is a valid answer.
        case Input::Checks: return Boxes(field.Label, field.Name, field.Options, field.Help);
        case Input::Select: return look::Select(drawn, Options(field.Options, field.Value));
        case Input::Email: drawn.Type = "email"; break;
        case Input::Number: drawn.Type = "number"; break;
        case Input::Password:
            drawn.Type = "password";
            drawn.Attributes += OtherPassword();
            break;
        case Input::Paste:
            drawn.Attributes +=
                Write(R"(autocomplete="off" autocapitalize="off" spellcheck="false")");
            break;
        case Input::Code:
            drawn.Attributes += Write(R"(inputmode="numeric" autocomplete="one-time-code")");
            break;
        case Input::Text: drawn.Attributes += Write(R"(autocapitalize="off")"); break;
    }
    return Draw(drawn);
}

// The saved values that the first form shows. With them, typedFirst finds out what the person has
// changed.
Markup savedValues(const Integration& card) {
    // Only a card with Form has saved values. It is asked for them again here, so they are those
    // of this moment.
    const auto fields = card.Form ? card.Form() : std::vector<AddField>();
    // An empty value gets no hidden twin, so typedFirst takes whatever comes back for that field
    // as typed.
    return look::Each(fields, [](const AddField& field) {
        return When(!isSecret(field.Type) && !field.Value.empty(),
                    look::Hidden(form::ShownName(field.Name), field.Value));
    });
}

Markup introduction(const Integration& card, const StepResult& step, bool first) {
    if (!first) return Paragraph(step.Prompt);
    return Write("{}{}", Paragraph(card.About), Done(card));
}

Markup link(const Integration& card, const StepResult& step) {
    // Any link that isn't https, an empty one included, gives no button.
    if (!step.Link.starts_with("https://")) return {};
    return Write(
        R"(<p><a class="button secondary" href="{}" target="_blank" rel="noopener noreferrer">{}{}</a></p>)",
        step.Link, step.LinkLabel.empty() ? "Open " + card.Name : step.LinkLabel,
        look::Icon("external-link"));
}

Markup qrCode(const StepResult& step) {
    if (step.QR.empty()) return {};
    const auto code = look::QRCode(step.QR, "The code for the device to read");
    // A code that can't be drawn leaves a notice in its place, and the rest of the step still
    // appears.
    return code ? *code
                : look::Notice(Tone::Bad, "The code can't be drawn: " + code.error().Text());
}

std::string action(const Integration& card, const StepResult& step, bool first) {
    if (!first) return "Continue";
    if (!card.Action.empty()) return card.Action;
    // Only required fields count. A card whose password is optional can be used without signing
    // in, so its button reads "Find it". The step must have fields, as they are read without a
    // test.
    const bool signsIn = std::ranges::any_of(*step.Fields, [](const AddField& field) {
        return !field.Optional && (isSecret(field.Type) || field.Type == Input::Email);
    });
    return signsIn ? "Sign in and look for devices" : "Find it";
}

std::string waitingNote(const Integration& card) {
    if (card.Local) return "";
    return "Talking to " + card.Name +
           ". This can take up to a minute while a device wakes up, so keep this page open.";
}

// The order counts: a virtual card keeps its own note even if it is Local as well, which alone
// would give none.
std::string_view privacyNote(const Integration& card) {
    if (makesVirtual(card)) return "The device is saved on this computer. It needs no account.";
    if (card.Local) return "";
    if (card.Kind == Flow::Setup) {
        return "The setup's details stay in memory, and a Wi-Fi code is shown only during the "
               "setup.";
    }
    return "What you type stays on this computer and is never shown again.";
}

Markup stepPanel(const Integration& card, const StepResult& step, std::string_view token) {
    // ask makes a token only for later steps, so an empty one marks the first. The first form
    // therefore carries the saved values, and later ones carry the token.
    const bool first = token.empty();
    const look::Button button{.Label = action(card, step, first),
                              .Style = card.Removes ? look::Style::Danger : look::Style::Main,
                              .Busy = "Working…"};
    const auto form =
        Write(R"(<form class="fields" method="post" action="{}">{}{}{}</form>)", CardPath(card.ID),
              first ? savedValues(card) : look::Hidden("token", token),
              look::Each(*step.Fields, input), SubmitRow(button, waitingNote(card)));
    return panel(card, Write("{}{}{}{}{}", introduction(card, step, first), link(card, step),
                             qrCode(step), form, Small(privacyNote(card))));
}

// ---- The end

struct outcome {
    StepResult Result;
    std::vector<std::string> ToPair;  // those of Result.Pair that aren't in Home yet
    bool Offered = true;              // Home can find all of Result.Pair already
    std::string Code;                 // the bridge's setup code, if it is needed and known
    bool BridgeOn = false;            // this flow has turned the bridge on for the next start
};

struct wording {
    std::string Notice;
    std::string_view Heading;  // above the list of what was found
};

wording wordingOf(const Integration& card) {
    if (card.Kind == Flow::Setup) return {"Setup confirmation received.", "Setup summary:"};
    if (makesVirtual(card)) return {"Virtual device created.", "Created:"};
    return {card.Name + " is linked.", "Found on the account:"};
}

Markup bridgeNote(const outcome& outcome) {
    return When(outcome.BridgeOn,
                Paragraph("Its HomeKit bridge was off; it turns on with the restart."));
}

// Stands in for the summary when the card brings its own headline. Here the result's Restart flag
// alone decides about the restart; the bridge and its cameras aren't looked at.
Markup headline(const Frame& frame, const StepResult& result) {
    auto all = Write("{}{}{}", look::Notice(Tone::Ok, result.Headline), Bullets(result.Found),
                     Small(result.Note));
    if (result.Restart) {
        all += Paragraph(
            "Restart the helper to finish. It takes about a minute, and Home catches up by "
            "itself.");
        all += frame.RestartButton();
    }
    return all += Write(R"(<p><a href="/add">Back to Add a device</a></p>)");
}

Markup summary(const Integration& card, const StepResult& result) {
    const auto words = wordingOf(card);
    const auto found = result.Found.empty()
                           ? Paragraph("The account has no devices the helper knows yet.")
                           : Write("<h2>{}</h2>{}", words.Heading, Bullets(result.Found));
    return Write("{}{}{}", look::Notice(Tone::Ok, words.Notice), found, Small(result.Note));
}

// Lists what to do in the Home app for the cameras that aren't there yet. With `restarts`, the
// restart comes first, because Home can't find a camera before the helper offers it.
Markup pairing(const Frame& frame, const outcome& outcome, bool restarts) {
    const bool several = outcome.ToPair.size() > 1;
    Markup names;
    for (const auto& name : outcome.ToPair) {
        names += Write("{}<b>{}</b>", names.IsEmpty() ? "" : ", ", name);
    }
    // If config.Restart is unset, the page can't restart the helper, so the reader is asked to do
    // it.
    const auto restart = frame.Config.Restart
                             ? frame.RestartButton({.Stay = true})
                             : Paragraph("Restart its service, then come back to this page.");
    return Write(R"(<section class="card flow"><h2>Add {} to the Home app</h2>{}
<ol class="steps">
{}
<li>In the Home app, tap <b>+</b>{}, then <b>Add Accessory</b>. Scan its QR code on the
<a href="/pair">Pairing</a> page, or pick {} under <b>More options</b> and type the setup code.</li>
<li>When Home says that the accessory is uncertified, choose <b>Add Anyway</b>.</li>
</ol></section>)",
                 several ? "the cameras" : "it",
                 When(!outcome.Code.empty(),
                      Write(R"(<div><small>Setup code</small><p class="digits">{}</p></div>)",
                            outcome.Code)),
                 When(restarts, Write("<li><p>Restart the helper, so that it can offer {} to "
                                      "Home.</p>{}{}</li>",
                                      names, bridgeNote(outcome), restart)),
                 several ? " for each camera" : "", several ? Markup("it") : names);
}

// The name of the bridge that gets the card's devices, and whether Home has it.
std::pair<std::string, bool> bridgeOf(const Config& config, const Integration& card) {
    const auto main = config.Status().Bridge.value_or(BridgeStatus());
    const auto child = config.ChildOf ? config.ChildOf(card.ID) : "";
    if (child.empty()) return {"Tarnwel Bridge", main.Paired};
    // A child bridge that the status doesn't list counts as not yet in Home.
    const auto served = std::ranges::find(main.Children, child, &Child::Name);
    return {"child bridge " + child, served != main.Children.end() && served->Paired};
}

// The cameras are added to the Home app one by one, all others with the bridge.
Markup aboutTheBridge(const Config& config, const Integration& card, const StepResult& result,
                      bool restarts) {
    // Equal numbers mean that all finds are cameras, so nothing comes with the bridge. With 3
    // found and 1 camera among them, the text speaks of "the other devices".
    if (result.Found.size() <= result.Pair.size()) return {};
    const auto [bridge, isPaired] = bridgeOf(config, card);
    if (!restarts && isPaired) return Paragraph("Home has it already, so no restart is needed.");
    return Write(R"(<p>Home shows {}{} on the <b>{}</b>.
Haven’t added that to Home yet? See <a href="/pair">Pairing</a>.</p>)",
                 !result.Pair.empty()       ? "the other devices"
                 : result.Found.size() == 1 ? "it"
                                            : "them",
                 restarts ? " after a restart," : "", bridge);
}

Markup endPanel(const Frame& frame, const Integration& card, const outcome& outcome) {
    const auto& result = outcome.Result;
    if (!result.Headline.empty()) return panel(card, headline(frame, result));
    auto content = summary(card, result);
    const bool links = card.Kind != Flow::Setup;
    const bool pairs = !outcome.ToPair.empty();  // which says when to restart
    // One reason is enough for a restart: a camera that isn't offered yet, a bridge that was just
    // turned on, or devices that wait already.
    const bool waits = !outcome.Offered || outcome.BridgeOn || frame.DevicesWait();
    content += When(links, aboutTheBridge(frame.Config, card, result, waits));
    // The pairing steps have a restart of their own, so this panel offers one only without them,
    // and the page doesn't ask twice.
    const bool restarts = waits && !pairs;
    content += When(restarts && !links, Paragraph("The changes count after a restart."));
    content += Write(R"({}<div class="row">{}{}</div>)", When(restarts, bridgeNote(outcome)),
                     When(restarts, frame.RestartButton()),
                     look::LinkButton("Add another device", "/add", look::Style::Secondary));
    // The pairing steps follow as a second section after the panel. They are built before When
    // decides, so pairing must cope with an empty ToPair.
    return panel(card, content) += When(pairs, pairing(frame, outcome, waits));
}

// ---- The flow

constexpr auto stepTimeout = std::chrono::seconds(90);
constexpr auto forgotten =
    "That took too long, so the helper forgot what you typed. Please start again.";

// An address that can't be read counts as outside. If the network interfaces can't be listed,
// AtHome gets none and decides by its fixed ranges alone.
bool atHome(const Visit& visit) {
    const auto visitor = net::Address::Parse(visit.Client());
    return visitor && AtHome(*visitor, net::Interfaces().value_or(std::vector<net::Interface>()));
}

// A card with Form gets its fields anew for each flow, with the values saved by now. Other cards
// start from their fixed Fields.
PendingAdd start(const Integration& card) {
    return {.Card = card.ID, .Shown = {.Fields = card.Form ? card.Form() : card.Fields}};
}

// The values posted to a card's first form. Where the person changed nothing, the value that is
// saved by now counts.
cards::Submitted typedFirst(Visit& visit, const std::vector<AddField>& now) {
    const auto& form = visit.Form();
    cards::Submitted typed;
    for (const auto& [name, value] : form) {
        const auto field = std::ranges::find(now, name, &AddField::Name);
        const auto shown = form::ShownName(name);
        // Say the page showed 5 and another page has saved 7 since. If 5 comes back, the person
        // left it alone and 7 is submitted; if 6 comes back, 6 is. Without the hidden twin the two
        // can't be told apart, and the typed value counts.
        const bool isLeft = field != now.end() && form.Has(shown) && form.Get(shown) == value;
        typed.Add(name, isLeft ? field->Value : value);
    }
    return typed;
}

// In a form, a missing box isn't ticked. In a link, it keeps its state.
enum class source : uint8_t { Link, Form };

// Puts typed values into the fields, so that a form drawn again keeps them. Secrets are passed
// over.
void keepTyped(std::vector<AddField>& fields, const cards::Submitted& typed, source from) {
    for (auto& field : fields) {
        // Boxes that a link doesn't name fail this test and the one below, so they stay as they
        // are.
        if (field.Type == Input::Checks && (from == source::Form || typed.Has(field.Name))) {
            const auto ticked = typed.All(field.Name);
            for (auto& option : field.Options) {
                option.Checked = std::ranges::find(ticked, option.Value) != ticked.end();
            }
        } else if (!isSecret(field.Type) && typed.Has(field.Name)) {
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
        // Drivers that run well are left alone, so adding one device doesn't interrupt the others
        // of its kind.
        if (!isOfCard || !driver.Restart || driver.State == health::State::OK) continue;
        // A failed restart is only logged, as the card has done its work by now and the end page
        // should still appear.
        if (const auto restarted = config.RestartDriver(driver.Name); !restarted) {
            config.Logf("ui: restart {}: {}", driver.Name, restarted.error());
        }
    }
}

// Notes which cameras aren't in Home yet. After a second sign-in, some already are.
void noteUnpaired(const Config& config, outcome& outcome) {
    const auto bridge = config.Status().Bridge.value_or(BridgeStatus());
    for (const auto& camera : outcome.Result.Pair) {
        const auto served = std::ranges::find(bridge.Cameras, camera.Key, &ui::Camera::Key);
        const bool isServed = served != bridge.Cameras.end();
        // One camera that isn't served clears Offered for all. A camera that is served but not
        // paired goes into ToPair and leaves Offered alone, because Home can find it without a
        // restart.
        outcome.Offered &= isServed;
        if (!isServed || !served->Paired) outcome.ToPair.push_back(camera.Name);
    }
}

Markup notHome() {
    return look::Notice(Tone::Bad,
                        "For your safety, accounts can only be added from a phone or computer on "
                        "your home Wi-Fi. Open this page again from home.");
}

http::Response render(const Frame& frame, const Integration& card, const Markup& content,
                      Page page = {}) {
    page.Title = "Add " + card.Name;
    page.Tab = Tab::Add;
    page.Head = Write(R"(<div>{}<div class="titled">{}<h1>{}</h1></div></div>)",
                      BackLink("Add a device", "/add"), Picture(card.Icon), card.Name);
    return frame.Render(page, content);
}

// Nothing is kept before the first step has succeeded, so the first step has no token. The later
// ones offer no restart, which would lose what is kept.
http::Response ask(Frame& frame, const Integration& card, PendingAdd flow, std::string error = "") {
    // Copied before the flow moves into Adds, since the panel is drawn from it afterwards. The
    // step is read before the move for the same reason.
    const auto shown = flow.Shown;
    const bool first = flow.Step == 0;
    const auto token = first ? "" : frame.Adds.Put(std::move(flow));
    return render(frame, card, stepPanel(card, shown, token),
                  {.Error = std::move(error), .RestartBanner = first});
}

// Whether the bridge was off, and will be on after a restart.
bool turnBridgeOn(const Frame& frame) {
    const auto& config = frame.Config;
    auto next = frame.Next().Values;
    // Nothing changes if the bridge will be on anyway or if its setting is locked. False then
    // keeps the end page from announcing a change.
    if (next.Bridge || config.Locked.contains("bridge")) return false;
    next.Bridge = true;
    const auto saved = SaveValues(config.Dir, next, {"bridge"}, config.Logf);
    if (!saved) config.Logf("ui: turning the HomeKit bridge on: {}", saved.error());
    // A failed save gives false too, so the page doesn't promise a bridge that would stay off.
    return saved.has_value();
}

// Runs once the card has no more questions. The outcome is filled in before the page is drawn:
// first the cameras to pair, then the code, then the bridge, since endPanel builds its advice from
// all three.
http::Response finish(const Frame& frame, const Visit& visit, const Integration& card,
                      const StepResult& result) {
    const auto& config = frame.Config;
    config.Logf("ui: {} added from {}: {} devices", card.Name, visit.Client(), result.Found.size());
    retry(config, card);
    outcome outcome{.Result = result};
    noteUnpaired(config, outcome);
    // The setup code is fetched only when a camera waits to be paired. If that fails, the page
    // leaves the code out, and the steps still point to the Pairing page.
    if (!outcome.ToPair.empty() && config.BridgeCode) {
        if (const auto code = config.BridgeCode()) outcome.Code = code->Manual;
    }
    // A setup without cameras brings nothing for Home, so it leaves the bridge as it is. The &&
    // matters, because turnBridgeOn writes the settings.
    const bool needsBridge = card.Kind != Flow::Setup || !result.Pair.empty();
    outcome.BridgeOn = needsBridge && turnBridgeOn(frame);
    // No general restart banner here, as the panel itself says whether a restart is needed.
    return render(frame, card, endPanel(frame, card, outcome), {.RestartBanner = false});
}

}  // namespace

bool AtHome(const net::Address& visitor, const std::vector<net::Interface>& interfaces) {
    // The first 10 bits are fixed, which covers 100.64 up to 100.127: an address in 100.100 is
    // inside, one in 100.128 is not.
    const net::Prefix shared{*net::Address::Parse("100.64.0.0"), 10};  // RFC 6598
    if (visitor.IsLoopback() || visitor.IsPrivate() || visitor.IsLinkLocal() ||
        shared.Contains(visitor)) {
        return true;
    }
    // A home can also use public addresses, as is usual with IPv6, so the networks of this
    // computer's own interfaces count as well.
    return std::ranges::any_of(interfaces, [&](const net::Interface& interface) {
        return std::ranges::any_of(interface.Addresses, [&](const net::Prefix& own) {
            // A prefix of 0 bits contains every address and would let anyone in, so it is passed
            // over.
            return own.Bits > 0 && own.Contains(visitor);
        });
    });
}

http::Response CardPage(Frame& frame, Visit& visit) {
    const auto* card = cardOf(frame.Config, visit);
    if (card == nullptr) return http::NotFound();
    if (!atHome(visit)) return render(frame, *card, notHome());
    auto flow = start(*card);
    const cards::Submitted typed(visit.Form());
    // The link from a found device calls its address `addr`, whatever the card's own field is
    // called, so it is put in by hand. keepTyped then fills the fields that the link names
    // directly.
    for (auto& field : *flow.Shown.Fields) {
        if (field.Name == card->Address) field.Value = typed.Get("addr");  // a found device's
    }
    keepTyped(*flow.Shown.Fields, typed, source::Link);
    return ask(frame, *card, std::move(flow));
}

http::Response CardPost(Frame& frame, Visit& visit) {
    const auto* card = cardOf(frame.Config, visit);
    if (card == nullptr) return http::NotFound();
    const auto& logf = frame.Config.Logf;
    // Tested before the form is read, so what was typed outside the home isn't taken in at all.
    if (!atHome(visit)) {
        logf("ui: adding {} refused from {}, outside the home network", card->ID, visit.Client());
        return render(frame, *card, notHome());
    }
    if (const auto read = visit.ReadForm(); !read) {
        // An unreadable form can't yield its token either, so the card starts again from the first
        // step and shows why.
        return ask(frame, *card, start(*card), read.error().Text());
    }

    const auto token = visit.Value("token");
    auto flow = token.empty() ? start(*card) : frame.Adds.Take(token);
    // A token counts only for its own card. One that belongs to another card, or that Adds no
    // longer knows, leads back to the first step with the same message.
    if (!flow || flow->Card != card->ID) return ask(frame, *card, start(*card), forgotten);

    // Only the first form carries the hidden saved values, so only step 0 has something to
    // compare. The fields in Shown were read again just now by start and hold the values saved by
    // now.
    const auto typed =
        flow->Step == 0 ? typedFirst(visit, *flow->Shown.Fields) : cards::Submitted(visit.Form());
    // Bounds the whole step at 90 seconds, so a device that doesn't answer can't hold the request
    // open for longer.
    const Scope limited(visit.Ctx, stepTimeout);
    auto result = card->Submit(limited, flow->Step, typed, flow->Carried);
    if (!result) {
        // Steps count from 0 inside and from 1 in the log.
        logf("ui: adding {}, step {}: {}", card->ID, flow->Step + 1, result.error());
        // After a failure the step stays the same, and the form comes back with what was typed,
        // except for secrets. At step 0 that form has no token; later, ask stores the flow again
        // for the next try.
        keepTyped(*flow->Shown.Fields, typed, source::Form);
        // A host that didn't answer gets a message of its own in place of the raw error.
        const auto silent = net::SilentHost(result.error());
        return ask(frame, *card, *std::move(flow),
                   silent ? NoAnswer(*silent, "") : result.error().Text());
    }
    // A result without fields asks for nothing more and ends the flow. Its flow isn't stored
    // again.
    if (!result->Fields) return finish(frame, visit, *card, *result);
    // Counted up only after a success. From here on the step is above 0, so ask keeps the flow and
    // gives the form a token.
    flow->Step++;
    // The result becomes the next page: its fields are both what the form asks for and what
    // keepTyped fills if that step fails.
    flow->Shown = *std::move(result);
    return ask(frame, *card, *std::move(flow));
}

}  // namespace tarnwel::ui::pages
