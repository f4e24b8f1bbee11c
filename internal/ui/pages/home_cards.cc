/*
 * Turns a view of a home into its tiles, an overview with graphs and one card for each room, in
 * that order, on a page that the caller has begun. Control enters at appendHome and goes down from
 * room to accessory to figure. Functions that return Markup build small pieces to be put into an
 * element, while those that append write straight into the shared page, so the order of calls is
 * the order on the page. Elements close at the end of their scope, which decides what is nested in
 * what.
 */
#include "internal/ui/pages/home_cards.h"

#include <cmath>

#include "base/plural.h"
#include "internal/ui/homeview/links.h"
#include "internal/ui/homeview/tiles.h"
#include "internal/ui/homeview/view.h"
#include "internal/ui/look/words.h"

namespace tarnwel::ui::pages {
namespace {

using homeview::Line;
using homeview::Spans;
using homeview::Window;
using html::Write;
using look::Card;
using look::Tone;

using Element = Elements::Element;

// Labels the stretch without data in strips and line graphs alike.
constexpr std::string_view beforeTheHome = "Before the helper had the home";

// "3 times, 25 min"
std::string summaryOf(const Spans& spans) {
    return look::Counted(std::ssize(spans.Bars), "time") + ", " + spans.Total;
}

// Coordinates run from 0 to 1000 across the strip, whatever time it covers, and are stretched to
// fit. The bars follow the grid because later shapes in an SVG cover earlier ones.
void appendSpans(Markup& page, const Spans& spans) {
    page += Write(R"(<svg class="spans{}" viewBox="0 0 1000 10" preserveAspectRatio="none" )"
                  R"(role="img" aria-label="{} {}">{})"
                  R"(<path class="grid" d="M250 -3V13M500 -3V13M750 -3V13"/>)",
                  spans.Alarmed ? " alarmed" : "", spans.Word, summaryOf(spans),
                  chart::NoData(spans.Gap, chart::StripHeight, beforeTheHome));
    Append(page, spans.Bars);
    page += Markup("</svg>");
}

// The graph, with its highest value above and its lowest value below.
void appendLine(Markup& page, const Line& line, std::string_view label) {
    // Top is written above the SVG and Bottom below it, in paragraphs that the stretching of the
    // graph doesn't distort. Inside the label the two swap places, so that it is read from low to
    // high.
    page +=
        Write(R"(<p class="scale">{}</p><svg viewBox="0 0 1000 100" preserveAspectRatio="none" )"
              R"(role="img" aria-label="{}: {} to {}">{})"
              R"(<path class="grid" d="M250 0V100M500 0V100M750 0V100"/>)",
              line.Top, label, line.Bottom, line.Top,
              chart::NoData(line.Gap, chart::Height, beforeTheHome));
    // Two passes, so that no area covers a line: with two series, the order is area, area, line,
    // line. An empty Area is skipped, whereas the line is drawn for each series.
    for (const auto& series : line.All) {
        if (series.Area.empty()) continue;
        page += Write(R"(<path class="area {}" d="{}"/>)", series.Class, series.Area);
    }
    for (const auto& series : line.All) {
        page += Write(R"(<path class="line {}" d="{}"/>)", series.Class, series.Path);
    }
    // Comes after the lines because the topmost shape is the one that gets the pointer.
    Append(page, line.Hover);
    page += Write(R"(</svg><p class="scale">{}</p>)", line.Bottom);
}

// Drawn from the same series as the graph, and with the same class as its path, so that key and
// line match. A name appears just when there are at least two series to tell apart.
Markup legendOf(const Line& line) {
    const auto key = [&](const Line::Series& series) {
        return chart::LineKey(
            Format("line {}", series.Class),
            Write("{} <b>{}</b>", line.All.size() > 1 ? series.Name : "", series.Now));
    };
    return Write(R"(<ul class="legend">{}</ul>)", look::Each(line.All, key));
}

// Ring wins over Icon if a tile has both. The softened tone goes to the icon alone; the tile and
// the ring get the real one.
Markup tileOf(const homeview::Tile& tile) {
    // An icon is coloured only if something is wrong.
    const auto alert = tile.Tone == Tone::Ok ? Tone::Plain : tile.Tone;
    return Draw(
        look::Tile{tile.Label, tile.Value, tile.Tone, look::Text(tile.Sub),
                   tile.Ring ? look::Ring(*tile.Ring, tile.Tone) : look::Puck(tile.Icon, alert)});
}

// Must be called only with Activity set, as it is dereferenced unchecked; the same goes for Temps
// in temperaturesCard. Both checks are in appendOverview.
Markup activityCard(const homeview::Overview& overview, const Window& window) {
    return Draw(
        Card{.Title = "Activity"},
        Write(R"({}<small class="note">{} in {}: doors, locks, motion, power</small>)",
              Draw(*overview.Activity), look::Counted(overview.Changes, "change"), window.Name));
}

Markup temperaturesCard(const homeview::Overview& overview, const Window& window) {
    Markup figure(R"(<figure class="chart">)");
    appendLine(figure, *overview.Temps, "Temperatures over " + window.Name);
    figure += Write("{}{}</figure>", Draw(window.Axis), legendOf(*overview.Temps));
    return Draw(Card{.Title = "Temperatures"}, figure);
}

void appendDay(Elements& elements, const std::vector<homeview::DayRow>& rows,
               const Window& window) {
    auto& page = elements.Page;
    // Open until the function returns. The rows' elements close with each turn of the loop, and
    // the axis is added after them but still inside the timeline, which is closed by hand at the
    // end.
    const Element card(elements, "section", "home-day", "card wide");
    page += Markup(R"(<header><h2>The day</h2>)"
                   R"(<small>when each was open, unlocked, on or saw motion</small></header>)"
                   R"(<div class="timeline">)");
    for (const auto& row : rows) {
        const Element element(elements, "div", "day-" + Hex(AsBytes(row.ID)));
        page += Write(R"(<span title="{}{}: {} in all">{}</span>)", row.Name,
                      row.Room.empty() ? "" : ", " + row.Room, summaryOf(row.Spans), row.Name);
        appendSpans(page, row.Spans);
    }
    elements.Append("div", "home-axis", "", Draw(window.Axis));
    page += Markup("</div>");
}

// The day's rows come along only if there is activity or a temperature graph to go with. A card
// that has no partner is given the class "wide".
void appendOverview(Elements& elements, const homeview::Overview& overview, const Window& window) {
    if (!overview.Activity && !overview.Temps) return;
    const Element cards(elements, "div", "home-overview", "cards");
    const auto width = overview.Activity && overview.Temps ? "stack" : "stack wide";
    if (overview.Activity) {
        elements.Append("div", "home-activity", width, activityCard(overview, window));
    }
    if (overview.Temps) {
        elements.Append("div", "home-temperatures", width, temperaturesCard(overview, window));
    }
    if (!overview.Day.empty()) appendDay(elements, overview.Day, window);
}

// A state with a meter shows a bar and its text, others a pill. The bar's value is rounded, so
// 99.5 fills it as 100, while the text keeps what the state says. The time is left out if it isn't
// known.
Markup stateOf(const homeview::State& state, const Window& window, WallTime now) {
    auto value = state.Meter
                     ? Write("{}<b>{}</b>",
                             look::Meter(static_cast<int>(std::lround(*state.Meter)), state.Tone),
                             state.Text)
                     : look::Pill(state.Text, state.Tone);
    if (state.Since) {
        value += Write(R"(<time title="{}">{}</time>)", look::FullText(*state.Since, window.Zone),
                       look::Since(*state.Since, now));
    }
    return Write("<div>{}</div>", look::Fact(state.Label, value));
}

// The check for Spans decides the branch, and the else relies on Line being the other kind:
// std::get throws on anything else. The closing tag at the end serves both branches.
void appendFigure(Markup& page, const homeview::Figure& figure) {
    if (const auto* spans = std::get_if<Spans>(&figure.Graph)) {
        page += Write("<figure><figcaption>{}: {}</figcaption>", figure.Label, summaryOf(*spans));
        appendSpans(page, *spans);
    } else {
        const auto& line = std::get<Line>(figure.Graph);
        page += Write(R"(<figure class="chart mini"><figcaption>{}</figcaption>)", figure.Label);
        appendLine(page, line, figure.Label);
        page += legendOf(line);
    }
    page += Markup("</figure>");
}

// An accessory's icon follows its first control.
Markup puckOf(const homeview::Accessory& card, bool responds) {
    // Falls back twice: to a default State if there are no controls, then to "box" if the icon has
    // no name. Afterwards Warn swaps a closed door or lock for the open one. The response affects
    // just the colour, so an accessory that fell silent keeps its icon.
    const auto first = card.States.empty() ? homeview::State() : card.States[0];
    auto icon = first.Icon.empty() ? "box" : first.Icon;
    if (first.Tone == Tone::Warn && icon == "door-closed") icon = "door-open";
    if (first.Tone == Tone::Warn && icon == "lock") icon = "lock-open";
    return look::Puck(icon, responds ? first.Tone : Tone::Bad);
}

Markup whoOf(const home::Accessory& accessory, const homeview::Accessory& card,
             const std::string& settings, WallTime now) {
    // Reachable may be unset, and then no "No response" pill is shown.
    const bool responds = accessory.Reachable.value_or(true);
    auto words = Write("<h3>{}</h3>", accessory.Label());
    if (!card.Detail.empty()) words += Write("<small>{}</small>", card.Detail);
    if (!responds) {
        const auto since = card.ReachSince
                               ? Write(R"( title="Since {}")", look::Since(*card.ReachSince, now))
                               : Markup();
        words += Write(R"(<span class="pill bad"{}>No response</span>)", since);
    }
    Markup gear;
    // An empty link means that there are no settings to open, and the gear is left out.
    if (!settings.empty()) {
        gear =
            Write(R"(<a class="gear" id="gear-{}" href="{}" title="Settings" )"
                  R"(aria-label="Settings for {}">{}</a>)",
                  Hex(AsBytes(accessory.ID)), settings, accessory.Label(), look::Icon("settings"));
    }
    return Write("{}<div>{}</div>{}", puckOf(card, responds), words, gear);
}

void appendAccessory(Elements& elements, const home::Accessory& accessory, const home::View& view,
                     homeview::Windows& windows, const homeview::SettingsLinks& links) {
    // One window serves the whole accessory, so its states and graphs refer to the same stretch of
    // time and the same zone.
    const auto& window = windows.Of(accessory);
    const auto card = AccessoryOf(accessory, view, window);
    const auto settings = links.For({"", accessory.Name, accessory.Manufacturer, accessory.Model});
    const auto state = [&](const homeview::State& one) {
        return stateOf(one, window, windows.Now);
    };
    const auto id = Hex(AsBytes(accessory.ID));
    const Element item(elements, "li", "accessory-" + id, "accessory");
    elements.Append("div", "who-" + id, "who", whoOf(accessory, card, settings, windows.Now));
    elements.Append("dl", "states-" + id, "states", look::Each(card.States, state));
    // The figures are written directly into the page while this element is open, which saves a
    // copy of each graph. With no figures it remains as an empty element with its ID.
    const Element graphs(elements, "div", "graphs-" + id, "graphs");
    for (const auto& figure : card.Figures) appendFigure(elements.Page, figure);
}

}  // namespace

void appendHome(Elements& elements, const home::View& view, homeview::Windows& windows,
                const Config& config) {
    auto& page = elements.Page;
    // The caller has to make sure that there is a home, since Snap is dereferenced here without a
    // check.
    const auto& home = *view.Snap;
    const auto& window = windows.OfHome();
    elements.Append("ul", "home-tiles", "tiles", look::Each(homeview::TilesOf(home), tileOf));
    appendOverview(elements, OverviewOf(view, windows), window);

    const homeview::SettingsLinks links(config);
    for (const auto& room : homeview::RoomsOf(home)) {
        // The hex of the room's ID keeps the element's name fit for HTML and the same between
        // drawings. It stays open around the list, so the accessories appended below lie inside
        // the room's card.
        const Element card(elements, "section", "room-" + Hex(AsBytes(room.ID)), "card");
        page += Write(R"(<h2>{}</h2><ul class="list">)", room.Name.empty() ? "No name" : room.Name);
        for (const auto* accessory : room.Accessories) {
            appendAccessory(elements, *accessory, view, windows, links);
        }
        page += Markup("</ul>");
    }
    // The range is that of the home's window; an accessory's graphs go by its own window. The last
    // time is that of the whole home, not of the latest single change.
    elements.Append("small", "home-size", "",
                    Write(R"({}. Graphs cover {}, since {}; hover over one for its )"
                          R"(times and values. The whole home last came {}.)",
                          Plural(home.Accessories.size(), "accessory", "accessories"), window.Name,
                          window.Axis.From, look::Since(view.Received, windows.Now)));
}

}  // namespace tarnwel::ui::pages
