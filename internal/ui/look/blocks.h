#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/result.h"
#include "platform/html/html.h"

// The blocks that several pages use. static/app.css styles them, and shows the markup of blocks
// that only one page has.
namespace tarnwel::ui::look {

using html::Markup;

// What a status means. It shows as a colour and a sign.
enum class Tone : uint8_t { Plain, Ok, Warn, Bad, Off };
std::string_view ClassOf(Tone tone);  // "ok"; "" for Plain

// An icon by its name in icons.txt. An unknown name is a bug and throws.
Markup Icon(std::string_view name);
Markup Puck(std::string_view icon, Tone tone = Tone::Plain);  // an icon on a round ground

// A page's title, with a line below it and something beside it.
Markup Head(std::string_view title, const Markup& below = {}, const Markup& beside = {});
Markup Badge(std::string_view text, Tone tone = Tone::Plain);  // for the line below a title

// A card's share of a row of cards (<div class="cards">).
enum class Width : uint8_t { Half, Wide, Major, Minor };
struct Card {
    std::string Title;
    Markup Beside;  // beside the title
    look::Width Width = Width::Half;
    std::string ID;
};
Markup Draw(const Card& card, const Markup& content);

// An item of <ul class="tiles">.
struct Tile {
    std::string Label;
    std::string Value;
    look::Tone Tone = Tone::Plain;
    Markup Line;  // below the value
    Markup Art;   // a Puck or a Ring
};
Markup Draw(const Tile& tile);

Markup Ring(int percent, Tone tone = Tone::Plain);
Markup Meter(int percent, Tone tone = Tone::Plain);
Markup Pill(std::string_view text, Tone tone = Tone::Plain);
Markup Waiting(std::string_view text);  // a pill that spins
Markup Notice(Tone tone, std::string_view text, const Markup& button = {});
// Fills a card without content: says why it is empty, and what to do.
Markup Empty(std::string_view icon, std::string_view title, const Markup& advice);
// A row of <dl class="facts">.
Markup Fact(std::string_view label, const Markup& value);
Markup Fact(std::string_view label, std::string_view value);
Result<Markup> QRCode(std::string_view text, std::string_view description);

enum class Style : uint8_t { Main, Secondary, Quiet, Danger };
// A button that sends its form.
struct Button {
    std::string Label;
    look::Style Style = Style::Main;
    std::string Busy;  // its label during the request: "Saving…"
    std::string ID;    // needed in a block that polls, to keep the focus
};
Markup Draw(const Button& button);
Markup LinkButton(std::string_view label, std::string_view address, Style style = Style::Main);

// An input with its label, help text and error.
struct Field {
    std::string Name;
    std::string Label;
    std::string Value;
    std::string Type = "text";
    std::string Help;
    std::string Problem;
    std::string LockedBy;  // the command-line option that sets it
    Markup Attributes;     // more of them: R"(required maxlength="32")"
    std::string ID;        // needed if Name isn't unique on the page
};
Markup Draw(const Field& field);
Markup Select(const Field& field, const Markup& options);
Markup TextArea(const Field& field);
Markup Checkbox(const Field& field, bool checked);  // sends Value, or "1" without one
Markup Option(std::string_view value, std::string_view label, bool selected);
Markup Hidden(std::string_view name, std::string_view value);

inline Markup Text(std::string_view text) { return html::Write("{}", text); }
inline Markup When(bool condition, const Markup& markup) { return condition ? markup : Markup(); }
// Draws each item, and joins the results.
template <class Items, class Drawer>
Markup Each(const Items& items, const Drawer& draw) {
    Markup all;
    for (const auto& item : items) all += draw(item);
    return all;
}

// A file that browsers fetch from /static/. All are built into the program.
struct Asset {
    std::string_view ContentType;
    std::string_view Content;
};
std::optional<Asset> FindAsset(std::string_view name);  // "app.css"

// "/static/app.css?v=0123456789". The number changes when any of the files does, so browsers may
// cache them.
std::string AssetAddress(std::string_view name);

}  // namespace tarnwel::ui::look
