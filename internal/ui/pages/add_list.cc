/*
 * Builds the body of the device list from the configured cards and from what discovery reports.
 * AddList sorts the cards into three groups, in their configured order within each, and puts the
 * discovered devices above them. The helpers return empty markup when they have nothing to draw,
 * so results can be joined without checks. Each link leads to a card's own page, where its steps
 * run.
 */
#include "internal/ui/look/blocks.h"
#include "internal/ui/pages/add_markup.h"
#include "internal/ui/pages/controls.h"
#include "internal/ui/pages/discovered.h"

namespace tarnwel::ui::pages {
namespace {

using cards::Integration;
using html::Write;
using look::When;

Markup direct(const std::vector<discover::Entry>& devices, look::Width width) {
    if (devices.empty()) return {};
    return Draw(look::Card{.Title = "Ready to add straight to Home", .Width = width},
                Write(R"({}
<ol class="steps">
<li>In the Home app, tap <b>+</b>, then <b>Add Accessory</b>.</li>
<li>Scan the code on the device, its box or its manual.</li>
<li>No code at hand? Pick it under <b>More options</b>.</li>
</ol>
<p class="note small muted">Nothing is reset.</p>)",
                      DirectTable(devices)));
}

Markup foundRow(const FoundDevice& found) {
    return Write(R"(<tr><th scope="row">{}</th><td>{}</td><td class="end">{}</td></tr>)",
                 NameOf(found.Entry), MakerOf(found), AddLink(found, "Add"));
}

Markup found(const std::vector<FoundDevice>& devices, look::Width width) {
    if (devices.empty()) return {};
    return Draw(look::Card{.Title = "Found at home", .Width = width},
                Table({"Device", "Maker", ""}, look::Each(devices, foundRow)));
}

Markup discovered(const Config& config) {
    const auto view = GroupDiscovered(config);
    if (!view || (view->Direct.empty() && view->Found.empty())) return {};
    // A group alone takes the full width, and two share the row: with three direct devices and
    // none found, direct() draws a wide card and found() returns nothing.
    const auto width =
        view->Direct.empty() || view->Found.empty() ? look::Width::Wide : look::Width::Half;
    return Write(R"(<div class="cards">{}{}</div>)", direct(view->Direct, width),
                 found(view->Found, width));
}

// Each start's link carries one field and its value, so that the form opens with it filled in:
// `kind` and `a&b` give `?kind=a%26b`.
Markup buttons(const Integration& card) {
    const auto style = card.Removes ? look::Style::Danger : look::Style::Secondary;
    if (card.Starts.empty()) return look::LinkButton(card.Button(), CardPath(card.ID), style);
    return look::Each(card.Starts, [&](const cards::Start& start) {
        return look::LinkButton(start.Label, CardPath(card.ID, start.Field, start.Value), style);
    });
}

Markup galleryCard(const Integration& card) {
    const auto done = card.Done();
    return Write(R"(<li class="card{}">{}<h3>{}</h3><p>{}</p>{}<div class="row">{}</div></li>)",
                 card.Removes ? " danger" : "", Picture(card.Icon), card.Name, card.About,
                 When(!done.empty(), look::Notice(look::Tone::Ok, done)), buttons(card));
}

Markup section(std::string_view title, const Markup& note, const Markup& cards) {
    return Write(R"(<div class="section"><h2>{}</h2>{}</div>{})", title, note,
                 When(!cards.IsEmpty(), Write(R"(<ul class="gallery">{}</ul>)", cards)));
}

}  // namespace

Markup AddList(const Config& config) {
    Markup manage;
    Markup makers;
    Markup removing;
    for (const auto& card : config.Integrations) {
        // An unset Shown means that the card is listed. Skipping it here hides it from the list
        // only; its page still answers at its own path.
        if (card.Shown && !card.Shown()) continue;
        // Removes is asked first below, so a card with both flags is listed under "Remove devices"
        // alone.
        auto& others = card.Manage ? manage : makers;
        (card.Removes ? removing : others) += galleryCard(card);
    }
    auto all = discovered(config);
    if (!manage.IsEmpty()) all += section("Make a virtual device", {}, manage);
    // This heading is drawn even when no card belongs under it, unlike the other two sections.
    all += section(
        "Add a device",
        Write(
            R"(<p class="muted">Some devices only talk to their maker's servers, so only signing in finds them.</p>)"),
        makers);
    if (!removing.IsEmpty()) all += section("Remove devices", {}, removing);
    return all;
}

}  // namespace tarnwel::ui::pages
