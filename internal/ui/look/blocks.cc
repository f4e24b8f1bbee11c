/*
 * Builds the HTML of blocks that pages put together. The functions keep no state, and their markup
 * can go into other blocks. Optional parts are left out through When, which only chooses: its
 * markup is built either way. Form controls share idOf, notesOf and attributesOf, so that a label,
 * its control and the notes refer to each other by matching ids.
 */
#include "internal/ui/look/blocks.h"

#include <array>

#include "base/base64.h"
#include "internal/qr/qr.h"

namespace tarnwel::ui::look {
namespace {

using html::Write;

constexpr int pixelsPerModule = 8;
// The QR standard asks for an empty border of 4 modules, which readers need to find the code.
constexpr int quietModules = 4;

// The classes of an element: its own, and one more if there is any.
std::string classes(std::string_view own, std::string_view more) {
    return more.empty() ? std::string(own) : Format("{} {}", own, more);
}

std::string_view classOf(Style style) {
    // Indexed by the enum's value, so the order must match Style; at() throws for a value without
    // an entry. The same holds for the tables of Width and Tone.
    static constexpr std::array names{"", "secondary", "quiet", "danger"};
    return names.at(static_cast<size_t>(style));
}

std::string_view classOf(Width width) {
    static constexpr std::array names{"", "wide", "major", "minor"};
    return names.at(static_cast<size_t>(width));
}

// Brings its own leading space, so callers put it straight after the attribute before it.
Markup idAttribute(std::string_view id) { return When(!id.empty(), Write(R"( id="{}")", id)); }

// For the Name "port" the control's id is "field-port", and that of its notes "field-port-notes".
std::string idOf(const Field& field) { return field.ID.empty() ? "field-" + field.Name : field.ID; }

// The notes below a control.
Markup notesOf(const Field& field) {
    auto notes = When(!field.Help.empty(), Write("<small>{}</small>", field.Help));
    if (!field.LockedBy.empty()) {
        notes += Write(
            R"(<small title="The command line wins over this page.">set by <code>-{}</code></small>)",
            field.LockedBy);
    }
    if (!field.Problem.empty()) notes += Write(R"(<p class="message bad">{}</p>)", field.Problem);
    return When(!notes.IsEmpty(),
                Write(R"(<div class="notes" id="{}-notes">{}</div>)", idOf(field), notes));
}

// The attributes that every control has.
Markup attributesOf(const Field& field) {
    auto all = Write(R"(id="{}" name="{}")", idOf(field), field.Name);
    // Added only if notesOf draws something, as it would otherwise refer to an element that isn't
    // there.
    if (!notesOf(field).IsEmpty()) all += Write(R"( aria-describedby="{}-notes")", idOf(field));
    if (!field.Problem.empty()) all += Markup(R"( aria-invalid="true")");
    // Browsers don't send disabled controls, so the form arrives without this name.
    if (!field.LockedBy.empty()) all += Markup(" disabled");
    if (!field.Attributes.IsEmpty()) all += Write(" {}", field.Attributes);
    return all;
}

Markup labelled(const Field& field, const Markup& control) {
    return Write(R"(<div class="field"><label for="{}">{}</label>{}{}</div>)", idOf(field),
                 field.Label, control, notesOf(field));
}

}  // namespace

std::string_view ClassOf(Tone tone) {
    static constexpr std::array names{"", "ok", "warn", "bad", "off"};
    return names.at(static_cast<size_t>(tone));
}

Markup Puck(std::string_view icon, Tone tone) {
    return Write(R"(<span class="{}">{}</span>)", classes("puck", ClassOf(tone)), Icon(icon));
}

Markup Head(std::string_view title, const Markup& below, const Markup& beside) {
    return Write(R"(<div class="head"><div><h1>{}</h1>{}</div>{}</div>)", title, below, beside);
}

Markup Badge(std::string_view text, Tone tone) {
    return Write(R"(<p class="{}">{}</p>)", classes("badge", ClassOf(tone)), text);
}

Markup Draw(const Card& card, const Markup& content) {
    // Beside is part of the header, so a card without a Title doesn't show it either.
    const auto header = Write("<header><h2>{}</h2>{}</header>", card.Title, card.Beside);
    return Write(R"(<section class="{}"{}>{}{}</section>)", classes("card", classOf(card.Width)),
                 idAttribute(card.ID), When(!card.Title.empty(), header), content);
}

Markup Draw(const Tile& tile) {
    // Line stands inside a paragraph, so it can't hold block elements: a browser would end the
    // paragraph there.
    return Write(R"(<li class="tile"><p class="label">{}</p><p class="{}">{}</p>)"
                 R"(<p class="sub">{}</p>{}</li>)",
                 tile.Label, classes("value", ClassOf(tile.Tone)), tile.Value, tile.Line, tile.Art);
}

// pathLength makes the circle 100 units long, so at 25 the dash covers a quarter and the gap hides
// the rest. A circle's path starts at the right, and the rotation moves that to the top. The raw
// string needs its svg delimiter because the text contains a bracket followed by a quote. percent
// must be from 0 to 100.
Markup Ring(int percent, Tone tone) {
    // At 0 the fill's round end would be a dot.
    const auto fill = Write(R"svg(<circle class="fill" cx="20" cy="20" r="18" pathLength="100" )svg"
                            R"svg(stroke-dasharray="{} 100" transform="rotate(-90 20 20)"/>)svg",
                            percent);
    return Write(R"(<svg class="{}" viewBox="0 0 40 40" aria-hidden="true">)"
                 R"(<circle class="track" cx="20" cy="20" r="18"/>{})"
                 R"(<text x="20" y="20">{}%</text></svg>)",
                 classes("ring", ClassOf(tone)), When(percent > 0, fill), percent);
}

Markup Meter(int percent, Tone tone) {
    // The box is 100 wide, so percent is the bar's width as it stands. Screen readers skip the
    // drawing, so the page should also give the number as text.
    return Write(R"(<svg class="{}" viewBox="0 0 100 6" preserveAspectRatio="none" )"
                 R"(aria-hidden="true"><rect width="{}" height="6"/></svg>)",
                 classes("meter", ClassOf(tone)), percent);
}

Markup Pill(std::string_view text, Tone tone) {
    return Write(R"(<span class="{}">{}</span>)", classes("pill", ClassOf(tone)), text);
}

Markup Waiting(std::string_view text) {
    return Write(R"(<span class="pill waiting">{}</span>)", text);
}

Markup Notice(Tone tone, std::string_view text, const Markup& button) {
    // Screen readers interrupt for an alert, but read out a status when they are idle.
    return Write(R"(<div class="{}" role="{}"><p>{}</p>{}</div>)", classes("notice", ClassOf(tone)),
                 tone == Tone::Bad ? "alert" : "status", text, button);
}

Markup Empty(std::string_view icon, std::string_view title, const Markup& advice) {
    return Write(R"(<div class="empty">{}<h2>{}</h2><p>{}</p></div>)", Puck(icon), title, advice);
}

Markup Fact(std::string_view label, const Markup& value) {
    return Write("<dt>{}</dt><dd>{}</dd>", label, value);
}

// Text makes Markup of the value, which picks the overload above and not this one again.
Markup Fact(std::string_view label, std::string_view value) { return Fact(label, Text(value)); }

Result<Markup> QRCode(std::string_view text, std::string_view description) {
    // Returns early with the error if the text can't be encoded, for example because it is too
    // long.
    TRY(const auto code, qr::Encode(text, qr::Level::M));
    const auto png = picture::EncodePng(code.Image(pixelsPerModule, quietModules));
    return Write(R"(<img class="qr" src="data:image/png;base64,{}" alt="{}">)", EncodeBase64(png),
                 description);
}

Markup Draw(const Button& button) {
    // With Busy set both labels are in the page, so the change needs no new markup.
    const auto label = button.Busy.empty()
                           ? Text(button.Label)
                           : Write(R"(<span class="idle">{}</span><span class="busy">{}</span>)",
                                   button.Label, button.Busy);
    const auto style = Write(R"( class="{}")", classOf(button.Style));
    // Main is the look of a bare button, so the class attribute is left out.
    return Write("<button{}{}>{}</button>", When(button.Style != Style::Main, style),
                 idAttribute(button.ID), label);
}

Markup LinkButton(std::string_view label, std::string_view address, Style style) {
    return Write(R"(<a class="{}" href="{}">{}</a>)", classes("button", classOf(style)), address,
                 label);
}

Markup Draw(const Field& field) {
    const auto value = When(!field.Value.empty(), Write(R"( value="{}")", field.Value));
    return labelled(field,
                    Write(R"(<input type="{}" {}{}>)", field.Type, attributesOf(field), value));
}

Markup Select(const Field& field, const Markup& options) {
    // Value isn't read here: the caller marks the chosen entry through Option.
    return labelled(field, Write("<select {}>{}</select>", attributesOf(field), options));
}

// A value that starts with one line end is written with two, and the browser gives back one.
Markup TextArea(const Field& field) {
    // Browsers drop the first line end of a text area. This extra one protects the value's own.
    return labelled(field, Write("<textarea {}>\n{}</textarea>", attributesOf(field), field.Value));
}

Markup Checkbox(const Field& field, bool checked) {
    // A box that isn't ticked sends nothing, so the receiver must take a missing name as off. The
    // label encloses the input and needs no reference to its id.
    return Write(R"(<div class="field box"><label class="check">)"
                 R"(<input type="checkbox" {} value="{}"{}>{}</label>{}</div>)",
                 attributesOf(field), field.Value.empty() ? "1" : field.Value,
                 When(checked, Markup(" checked")), field.Label, notesOf(field));
}

Markup Option(std::string_view value, std::string_view label, bool selected) {
    return Write(R"(<option value="{}"{}>{}</option>)", value, When(selected, Markup(" selected")),
                 label);
}

Markup Hidden(std::string_view name, std::string_view value) {
    return Write(R"(<input type="hidden" name="{}" value="{}">)", name, value);
}

}  // namespace tarnwel::ui::look
