/*
 * Builds the pieces of HTML that the pages share: fields, choices, tables, notes and states. A
 * form's fields go through Inputs, which draws them with input; that puts the shown value, hidden,
 * before the control, and control picks the element by the field's kind. The functions keep no
 * state, and many return empty markup when there is nothing to show, so a page can join the
 * results without testing them.
 */
#include "internal/ui/pages/controls.h"

#include <algorithm>

#include "base/text.h"
#include "internal/ui/look/blocks.h"
#include "platform/net/address.h"

namespace tarnwel::ui::pages {
namespace {

using cards::Icon;
using cards::Kind;
using html::Write;
using look::When;

struct symbol {
    Icon Of;
    std::string_view Name;    // in icons.txt
    std::string_view Colour;  // a class of app.css
};

// Picture searches this table by icon, so the order doesn't matter. An icon that isn't here gets
// no picture, apart from Virtual. An empty Colour leaves just the shared classes.
constexpr symbol symbols[] = {
    {Icon::Camera, "cctv", "security"},
    {Icon::Doorbell, "bell-ring", "security"},
    {Icon::Alarm, "shield-check", "security"},
    {Icon::Garage, "warehouse", "security"},
    {Icon::Water, "droplets", "water"},
    {Icon::Sprinkler, "sprout", "water"},
    {Icon::Television, "tv", "media"},
    {Icon::Receiver, "audio-lines", "media"},
    {Icon::Speaker, "speaker", "media"},
    {Icon::Remote, "radio", "media"},
    {Icon::GameConsole, "gamepad-2", "media"},
    {Icon::Solar, "sun", "energy"},
    {Icon::Network, "network", ""},
    {Icon::Remove, "trash-2", "bad"},
};

// The strings of the list, ticked, and then the other choices.
Markup boxes(const form::Input& input) {
    // A copy, since the choices already ticked are taken out of it. Choices must be set, which
    // control checks.
    auto choices = input.Field->Choices();
    std::vector<cards::Option> all;
    // With the lines b and x and the choices a and b, the result is b ticked, x ticked, then a. x
    // is unknown and serves as its own label. It has to stay, because a form sends just the ticked
    // boxes and x would be lost at the next save.
    for (const auto line : Split(input.Value, '\n')) {
        if (line.empty()) continue;
        const auto known = std::ranges::find(choices, line, &cards::Option::Value);
        const bool isKnown = known != choices.end();
        all.push_back({std::string(line), isKnown ? known->Label : std::string(line), true});
        // Taken out, or it would appear again below. `known` is invalid after this, so its label
        // is copied first.
        if (isKnown) choices.erase(known);
    }
    all.insert(all.end(), choices.begin(), choices.end());
    return Boxes(input.Field->Label, input.Name, all,
                 all.empty() ? "Add a device first." : input.Field->Help);
}

// Bool and Lines return an element of their own; the other kinds set a type or attributes and
// share the Draw at the end.
Markup control(const form::Input& input) {
    look::Field field{.Name = input.Name,
                      .Label = input.Field->Label,
                      .Value = input.Value,
                      .Help = input.Field->Help,
                      .Problem = input.Problem};
    switch (input.Field->Kind) {
        case Kind::Bool: return look::Checkbox(field, input.Checked);
        case Kind::Lines:
            if (input.Field->Choices) return boxes(input);
            field.Attributes = Write(R"(rows="4" autocapitalize="off")");
            return look::TextArea(field);
        case Kind::Secret:
            field.Type = "password";
            field.Attributes = Write(R"({} placeholder="{}")", OtherPassword(),
                                     input.Saved ? "saved; leave empty to keep it" : "not set");
            break;
        case Kind::Int: field.Attributes = Write(R"(inputmode="numeric")"); break;
        case Kind::Number:
        case Kind::Coordinate:  // an iPhone's keyboard for decimals has no minus
        case Kind::Text:
        case Kind::Duration: field.Attributes = Write(R"(autocapitalize="off")"); break;
    }
    return Draw(field);
}

// Sends back what the page showed beside what the user entered, so the receiver can tell a change
// from an old value.
Markup input(const form::Input& input) {
    return look::Hidden(form::ShownName(input.Name), input.Shown) += control(input);
}

// Names without a dot, and those that end like these, come from the home's own router or devices.
bool isAtHome(std::string_view host) {
    constexpr std::string_view own[] = {".local", ".lan",      ".home",       ".home.arpa",
                                        ".box",   ".internal", ".localdomain"};
    return host.find('.') == host.npos || net::Address::Parse(host) ||
           std::ranges::any_of(own, [&](const auto end) { return host.ends_with(end); });
}

// Starting and Stopped leave the switch and become Off. There is no default, so a compiler can
// warn when a new state is missing.
look::Tone toneOf(health::State state) {
    using enum health::State;
    switch (state) {
        case OK: return look::Tone::Ok;
        case Failing: return look::Tone::Warn;
        case NoResponse:
        case Crashed: return look::Tone::Bad;
        case Starting:
        case Stopped: break;
    }
    return look::Tone::Off;
}

}  // namespace

// For x, f and v this gives /add/x?f=v. With an empty value the query is left out and `field`
// isn't used.
std::string CardPath(std::string_view id, std::string_view field, std::string_view value) {
    auto path = "/add/" + http::EscapePath(id);
    if (!value.empty()) path += '?' + http::EscapeQuery(field) + '=' + http::EscapeQuery(value);
    return path;
}

Markup Picture(Icon icon) {
    if (icon == Icon::Virtual) {
        return Write(R"(<img class="picture" src="{}" alt="">)", look::AssetAddress("icon.svg"));
    }
    const auto* found = std::ranges::find(symbols, icon, &symbol::Of);
    if (found == std::end(symbols)) return {};
    return Write(R"(<span class="picture puck {}">{}</span>)", found->Colour,
                 look::Icon(found->Name));
}

Markup Done(const cards::Integration& card) {
    const auto done = card.Done();
    if (card.Kind == cards::Flow::Setup) return Small(done);
    return When(!done.empty(), look::Notice(look::Tone::Ok, done));
}

// Selects by comparing with `chosen`; the options' own Checked isn't looked at. If nothing
// matches, none is marked as selected.
Markup Options(const std::vector<cards::Option>& options, std::string_view chosen) {
    return look::Each(options, [&](const cards::Option& option) {
        return look::Option(option.Value, option.Label, option.Value == chosen);
    });
}

// Asks the browser not to fill in the password it has saved for this page, since the field is for
// another one.
Markup OtherPassword() { return Markup(R"(autocomplete="new-password")"); }

Markup Choice(std::string_view type, std::string_view name, const cards::Option& option) {
    return Write(R"(<label class="check"><input type="{}" name="{}" value="{}" {}>{}</label>)",
                 type, name, option.Value, When(option.Checked, Write("checked")), option.Label);
}

// The boxes share one name, so a form sends it once for each ticked box, and not at all if none is
// ticked.
Markup Boxes(std::string_view title, std::string_view name,
             const std::vector<cards::Option>& options, std::string_view help) {
    const auto boxes = look::Each(
        options, [&](const cards::Option& option) { return Choice("checkbox", name, option); });
    return Write(R"(<fieldset class="choices"><legend>{}</legend>{}{}</fieldset>)", title, boxes,
                 Small(help));
}

Markup Inputs(const std::vector<form::Input>& inputs) {
    return When(!inputs.empty(),
                Write(R"(<div class="columns">{}</div>)", look::Each(inputs, input)));
}

// The title is written twice: as the group's name for screen readers and as visible text. `beside`
// lands next to it, ahead of the content.
Markup Group(std::string_view title, const Markup& content, const Markup& beside) {
    return Write(R"(<div class="entry fields" role="group" aria-label="{}">)"
                 R"(<div class="split"><b>{}</b>{}</div>{}</div>)",
                 title, title, beside, content);
}

Markup SubmitRow(const look::Button& button, std::string_view busyNote) {
    return Write(R"(<div class="row">{}{}</div>)", Draw(button),
                 When(!busyNote.empty(), Write(R"(<small class="busy">{}</small>)", busyNote)));
}

Markup BackLink(std::string_view label, std::string_view address) {
    return Write(R"(<a class="back" href="{}">← {}</a>)", address, label);
}

// `rows` needs whole tr elements, with a cell for each title. A column without a title gets a
// plain cell, because an empty heading would tell a screen reader nothing.
Markup Table(std::initializer_list<std::string_view> titles, const Markup& rows) {
    const auto head = look::Each(titles, [](std::string_view title) {
        return title.empty() ? Write("<td></td>") : Write(R"(<th scope="col">{}</th>)", title);
    });
    return Write(
        R"(<table class="folds inventory"><thead><tr>{}</tr></thead><tbody>{}</tbody></table>)",
        head, rows);
}

Markup StatePill(health::State state) { return look::Pill(health::Text(state), toneOf(state)); }

// Points to the device if the host is at home or unknown, and to the internet connection
// otherwise. `still` lands directly before "its address", so it has to end in a space: "still "
// gives "is that still its address?"
std::string NoAnswer(std::string_view host, std::string_view still) {
    if (host.empty()) return "It doesn't answer. Is it on and connected?";
    if (!isAtHome(host)) {
        return Format("{} doesn't answer. Is the internet connection working?", host);
    }
    return Format("It doesn't answer at {}. Is it on, and is that {}its address?", host, still);
}

Markup Trouble(const health::Status& driver) {
    // Silent holds the host that didn't answer and wins over Err. If it isn't set and Err is
    // empty, nothing is drawn.
    const auto text = driver.Silent ? NoAnswer(*driver.Silent) : driver.Err;
    return When(!text.empty(), Write("<small>{}</small>", text));
}

Markup Paragraph(std::string_view text) {
    return When(!text.empty(), Write(R"(<p class="prose">{}</p>)", text));
}

Markup Small(std::string_view text) {
    return When(!text.empty(), Write(R"(<p class="prose small muted">{}</p>)", text));
}

Markup Bullets(const std::vector<std::string>& lines) {
    const auto items =
        look::Each(lines, [](const auto& line) { return Write("<li>{}</li>", line); });
    // No lines give no list at all, rather than an empty ul.
    return When(!lines.empty(), Write(R"(<ul class="bullets">{}</ul>)", items));
}

}  // namespace tarnwel::ui::pages
