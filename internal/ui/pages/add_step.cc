/*
 * Draws the pages of a card's flow: the form of a step, the refusal for visitors from outside, and
 * the end page. AddStep gives each step one form that posts to the card's own path; a hidden token
 * ties the later forms to the flow that the server keeps. AddDone picks the ending from the
 * result: the card's own headline, a summary, or a summary followed by pairing steps for the Home
 * app. Both the drawn inputs and the hidden saved values ask IsSecret before they put a value into
 * the page.
 */
#include "internal/ui/form/form.h"
#include "internal/ui/look/blocks.h"
#include "internal/ui/pages/add_markup.h"
#include "internal/ui/pages/controls.h"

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

// Only wording depends on this. If the card's ID changed without this line, the page would fall
// back to the sentences for accounts or local cards.
bool makesVirtual(const Integration& card) { return card.ID == "virtual"; }

Markup panel(const Integration& card, const Markup& content) {
    return Write(R"(<section class="card flow{}">{}</section>)", card.Removes ? " danger" : "",
                 content);
}

// ---- A step ----

Markup checks(const AddField& field) {
    const auto boxes = look::Each(field.Options, [&](const cards::Option& option) {
        return Choice("checkbox", field.Name, option);
    });
    return Write(R"(<fieldset class="choices"><legend>{}</legend>{}{}</fieldset>)", field.Label,
                 boxes, Small(field.Help));
}

// A secret field comes out empty in every form, even after an error, so the person has to type it
// again. The space that ends "required " matters: the cases below append further attributes right
// behind it.
Markup input(const AddField& field) {
    look::Field drawn{.Name = field.Name,
                      .Label = field.Label,
                      .Value = IsSecret(field.Type) ? "" : field.Value,
                      .Help = field.Help,
                      .Attributes = When(!field.Optional, Write("required "))};
    switch (field.Type) {
        // Leaves `drawn` unused: each option carries its own tick, and `required` on every box
        // would demand that all of them be ticked.
        case Input::Checks: return checks(field);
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
        // Asks for a numeric keypad but doesn't set the type to "number", because a code is text:
        // "042" and "42" differ.
        case Input::Code:
            drawn.Attributes += Write(R"(inputmode="numeric" autocomplete="one-time-code")");
            break;
        case Input::Text: drawn.Attributes += Write(R"(autocapitalize="off")"); break;
    }
    return Draw(drawn);
}

// The saved values that the first form shows. With them, Add::Step finds out what the person has
// changed.
Markup savedValues(const Integration& card) {
    // Asks the card afresh instead of using the step's fields, which may already hold values from
    // a link or a failed try. With "careful" saved and `?mode=bold` in the address, the input
    // shows "bold" and the hidden `was:mode` holds "careful". Secret and empty values get no
    // hidden field.
    const auto fields = card.Form ? card.Form() : std::vector<AddField>();
    return look::Each(fields, [](const AddField& field) {
        return When(!IsSecret(field.Type) && !field.Value.empty(),
                    look::Hidden(form::ShownName(field.Name), field.Value));
    });
}

Markup introduction(const Integration& card, const StepResult& step, bool first) {
    if (!first) return Paragraph(step.Prompt);
    const auto done = card.Done();
    return Write("{}{}", Paragraph(card.About), When(!done.empty(), look::Notice(Tone::Ok, done)));
}

Markup link(const Integration& card, const StepResult& step) {
    // Other schemes, such as `http:` or `javascript:`, drop the link without a message, and the
    // rest of the step is drawn as usual.
    if (!step.Link.starts_with("https://")) return {};
    return Write(
        R"(<p><a class="button secondary" href="{}" target="_blank" rel="noopener noreferrer">{}{}</a></p>)",
        step.Link, step.LinkLabel.empty() ? "Open " + card.Name : step.LinkLabel,
        look::Icon("external-link"));
}

Markup qrCode(const StepResult& step) {
    if (step.QR.empty()) return {};
    // A text that can't be drawn as a code costs only the picture: the notice takes its place and
    // the form below it stays usable.
    const auto code = look::QRCode(step.QR, "The code for the device to read");
    return code ? *code
                : look::Notice(Tone::Bad, "The code can't be drawn: " + code.error().Text());
}

std::string action(const Integration& card, bool first) {
    if (!first) return "Continue";
    return card.Action.empty() ? "Sign in and look for devices" : card.Action;
}

std::string waitingNote(const Integration& card) {
    if (card.Local) return "";
    return "Talking to " + card.Name +
           ". This can take up to a minute while a device wakes up, so keep this page open.";
}

// The order of the checks decides. The virtual card gets its sentence even if it is Local, and a
// Local card gets none even if its kind is Setup.
std::string_view privacyNote(const Integration& card) {
    if (makesVirtual(card)) return "The device is saved on this computer. It needs no account.";
    if (card.Local) return "";
    if (card.Kind == Flow::Setup) {
        return "The setup's details stay in memory, and a Wi-Fi code is shown only during the "
               "setup.";
    }
    return "What you type stays on this computer and is never shown again.";
}

// ---- The end ----

struct wording {
    // Owns its text, since one of the notices is put together from the card's name. Heading can be
    // a view because wordingOf gives it literals only.
    std::string Notice;
    std::string_view Heading;  // above the list of what was found
};

wording wordingOf(const Integration& card) {
    if (card.Kind == Flow::Setup) return {"Setup confirmation received.", "Setup summary:"};
    if (makesVirtual(card)) return {"Virtual device created.", "Created:"};
    return {card.Name + " is linked.", "Found on the account:"};
}

Markup bridgeNote(const AddOutcome& outcome) {
    return When(outcome.BridgeOn,
                Paragraph("Its HomeKit bridge was off; it turns on with the restart."));
}

// Replaces summary() when the card brings its own headline. The restart is offered only if the
// result asks for it.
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

Markup pairing(const Frame& frame, const AddOutcome& outcome) {
    // Expects at least one name in ToPair, which AddDone checks. One camera is called by its name
    // in the last steps; with two or more the text says "for each camera" and "it" instead.
    const bool several = outcome.ToPair.size() > 1;
    Markup names;
    for (const auto& name : outcome.ToPair) {
        names += Write("{}<b>{}</b>", names.IsEmpty() ? "" : ", ", name);
    }
    // Without a Restart callback the helper can't restart itself, so the person is told to do it.
    // The steps after it are still needed then, hence the request to come back.
    const auto restart = frame.Config.Restart
                             ? frame.RestartButton({.Stay = true})
                             : Paragraph("Restart its service, then come back to this page.");
    return Write(R"(<section class="card flow"><h2>Add {} to the Home app</h2>{}
<ol class="steps">
<li><p>Restart the helper, so that it can offer {} to Home.</p>{}{}</li>
<li>In the Home app, tap <b>+</b>{}, then <b>Add Accessory</b>. Scan its QR code on the
<a href="/pair">Pairing</a> page, or pick {} under <b>More options</b> and type the setup code.</li>
<li>When Home says that the accessory is uncertified, choose <b>Add Anyway</b>.</li>
</ol></section>)",
                 several ? "the cameras" : "it",
                 When(!outcome.Code.empty(),
                      Write(R"(<div><small>Setup code</small><p class="digits">{}</p></div>)",
                            outcome.Code)),
                 names, bridgeNote(outcome), restart, several ? " for each camera" : "",
                 several ? Markup("it") : names);
}

Markup aboutTheBridge(std::string_view devices) {
    return Write(R"(<p>After a restart of the helper, {} show up in the Home app on the
<b>Tarnwel Bridge</b> that you have already added. Not added yet? See <a href="/pair">Pairing</a>.</p>)",
                 devices);
}

}  // namespace

// A new kind of input counts as not secret until it is named here, and its value would then be
// sent back in the form.
bool IsSecret(Input type) {
    return type == Input::Password || type == Input::Paste || type == Input::Code;
}

Markup AddHead(const Integration& card) {
    return Write(R"(<div>{}<div class="titled">{}<h1>{}</h1></div></div>)",
                 BackLink("Add a device", "/add"), Picture(card.Icon), card.Name);
}

Markup AddNotHome() {
    return look::Notice(Tone::Bad,
                        "For your safety, accounts can only be added from a phone or computer on "
                        "your home Wi-Fi. Open this page again from home.");
}

// An empty token marks the first step, also when that step has failed and is shown again. Its form
// carries the saved values in place of the token. `step.Fields` must be set, since it is
// dereferenced here: a result that ends the flow belongs in AddDone.
Markup AddStep(const Integration& card, const StepResult& step, std::string_view token) {
    const bool first = token.empty();
    const look::Button button{.Label = action(card, first),
                              .Style = card.Removes ? look::Style::Danger : look::Style::Main,
                              .Busy = "Working…"};
    const auto form =
        Write(R"(<form class="fields" method="post" action="{}">{}{}{}</form>)", CardPath(card.ID),
              first ? savedValues(card) : look::Hidden("token", token),
              look::Each(*step.Fields, input), SubmitRow(button, waitingNote(card)));
    return panel(card, Write("{}{}{}{}{}", introduction(card, step, first), link(card, step),
                             qrCode(step), form, Small(privacyNote(card))));
}

Markup AddDone(const Frame& frame, const Integration& card, const AddOutcome& outcome) {
    const auto& result = outcome.Result;
    // A headline ends the page here, so nothing about pairing or the bridge is added to it.
    if (!result.Headline.empty()) return panel(card, headline(frame, result));
    auto content = summary(card, result);
    const bool links = card.Kind != Flow::Setup;
    // Compares with Pair and not with ToPair, because a camera that is already in Home still isn't
    // on the bridge. Found with Alarm, Porch and Yard and Pair with Porch and Yard gives 2 < 3, so
    // "the other devices" are explained. With Porch alone in both, nothing is said. The count
    // works as long as whatever is in Pair is in Found too.
    if (links && result.Pair.empty()) {
        content += aboutTheBridge("the devices");
    } else if (links && result.Pair.size() < result.Found.size()) {
        content += aboutTheBridge("the other devices");
    }
    // Has to come before the restart button below: pairing() brings its own restart step and
    // bridge note, which would otherwise appear twice.
    if (!outcome.ToPair.empty()) return panel(card, content) += pairing(frame, outcome);
    // A setup with nothing left to pair ends without a restart button.
    if (links) content += Write("{}{}", bridgeNote(outcome), frame.RestartButton());
    return panel(card, content);
}

}  // namespace tarnwel::ui::pages
