/*
 * Answers the requests of the Home tab: the whole page, the refresh of its cards, forgetting the
 * home and unpairing one app. Page and refresh take one time and one view of the home and pass
 * both to draw, which lets the append functions write into a single growing page, in elements with
 * stable IDs. A drawing is kept in frame.HomeDrawings under a token that the page holds in a
 * hidden field. A refresh sends that token back and gets what differs from that drawing. The
 * hashes for this are taken after the last element is closed, and before the drawing is kept.
 */
#include <cmath>

#include "base/plural.h"
#include "internal/ui/homeview/links.h"
#include "internal/ui/homeview/view.h"
#include "internal/ui/look/words.h"
#include "internal/ui/pages/pages.h"

namespace tarnwel::ui::pages {
namespace {

using homeview::Line;
using homeview::Spans;
using homeview::Window;
using html::Write;
using look::Card;
using look::Tone;

using Element = Elements::Element;

// The comparison in isStale is strict: at exactly 10 minutes a view still counts as fresh, a
// second later it is stale. As the cards are asked for every 15 seconds, the warning comes up on
// an open page too.
constexpr std::chrono::minutes staleAfter(10);
// Shown both when there is no home yet and when the last news is old, since in both cases the
// reason may simply be that the app is not open.
constexpr std::string_view whoSendsWhen =
    "On a Mac the app sends all the time it runs; an iPhone or iPad sends only while the app is "
    "open.";
constexpr std::string_view beforeTheHome = "Before the helper had the home";

// "3 times, 25 min"
std::string summaryOf(const Spans& spans) {
    return look::Counted(std::ssize(spans.Bars), "time") + ", " + spans.Total;
}

// The strip is 1000 units wide however long its window is, and is stretched to the width that it
// gets. The grid lines at 250, 500 and 750 mark the quarters, which for a day across the full
// width is every six hours.
void appendSpans(Markup& page, const Spans& spans) {
    page += Write(R"(<svg class="spans{}" viewBox="0 0 1000 10" preserveAspectRatio="none" )"
                  R"(role="img" aria-label="{} {}">{})"
                  R"(<path class="grid" d="M250 -3V13M500 -3V13M750 -3V13"/>)",
                  spans.Alarmed ? " alarmed" : "", spans.Word, summaryOf(spans),
                  chart::NoData(spans.Gap, chart::StripHeight, beforeTheHome));
    // After the grid, because SVG paints in document order: the bars lie over the grid lines and
    // not under them.
    Append(page, spans.Bars);
    page += Markup("</svg>");
}

// The graph, with its highest value above and its lowest value below.
void appendLine(Markup& page, const Line& line, std::string_view label) {
    // The highest and lowest values stand in paragraphs outside the SVG, as text inside it would
    // be stretched along with the graph. The label for screen readers names the lowest first, as
    // in "18° to 24°", which is why Bottom comes before Top there.
    page +=
        Write(R"(<p class="scale">{}</p><svg viewBox="0 0 1000 100" preserveAspectRatio="none" )"
              R"(role="img" aria-label="{}: {} to {}">{})"
              R"(<path class="grid" d="M250 0V100M500 0V100M750 0V100"/>)",
              line.Top, label, line.Bottom, line.Top,
              chart::NoData(line.Gap, chart::Height, beforeTheHome));
    // The areas of all series come before the first line. In a single loop the area of the second
    // series would be painted over the line of the first. A series without an area gets just its
    // line.
    for (const auto& series : line.All) {
        if (series.Area.empty()) continue;
        page += Write(R"(<path class="area {}" d="{}"/>)", series.Class, series.Area);
    }
    for (const auto& series : line.All) {
        page += Write(R"(<path class="line {}" d="{}"/>)", series.Class, series.Path);
    }
    // Last in the SVG, so that it lies on top of the lines and areas and the pointer meets it
    // first.
    Append(page, line.Hover);
    page += Write(R"(</svg><p class="scale">{}</p>)", line.Bottom);
}

// The key of a series uses the same "line" class as its path in appendLine, so a style applies to
// both; change them together. With a single series its name is left out, as the graph's own
// caption says what it is, and the value now stands alone.
Markup legendOf(const Line& line) {
    const auto key = [&](const Line::Series& series) {
        return chart::LineKey(
            Format("line {}", series.Class),
            Write("{} <b>{}</b>", line.All.size() > 1 ? series.Name : "", series.Now));
    };
    return Write(R"(<ul class="legend">{}</ul>)", look::Each(line.All, key));
}

// A tile with a Ring shows that and ignores its Icon. The ring and the tile keep the tone as it
// is, Ok included, while an icon with the tone Ok is drawn Plain.
Markup tileOf(const homeview::Tile& tile) {
    // An icon is coloured only if something is wrong.
    const auto alert = tile.Tone == Tone::Ok ? Tone::Plain : tile.Tone;
    return Draw(
        look::Tile{tile.Label, tile.Value, tile.Tone, look::Text(tile.Sub),
                   tile.Ring ? look::Ring(*tile.Ring, tile.Tone) : look::Puck(tile.Icon, alert)});
}

// Activity is dereferenced without a check, so the caller must have seen that it is set, as
// appendOverview does.
Markup activityCard(const homeview::Overview& overview, const Window& window) {
    return Draw(
        Card{.Title = "Activity"},
        Write(R"({}<small class="note">{} in {}: doors, locks, motion, power</small>)",
              Draw(*overview.Activity), look::Counted(overview.Changes, "change"), window.Name));
}

// Temps must be set, as Activity must for the card above. The figure is built apart from the page,
// because Draw wants the card's content finished; the axis and the legend go inside the figure,
// before it is closed.
Markup temperaturesCard(const homeview::Overview& overview, const Window& window) {
    Markup figure(R"(<figure class="chart">)");
    appendLine(figure, *overview.Temps, "Temperatures over " + window.Name);
    figure += Write("{}{}</figure>", Draw(window.Axis), legendOf(*overview.Temps));
    return Draw(Card{.Title = "Temperatures"}, figure);
}

void appendDay(Elements& elements, const std::vector<homeview::DayRow>& rows,
               const Window& window) {
    auto& page = elements.Page;
    // An Element closes its tag when the variable goes out of scope. The timeline opened by hand
    // below therefore has to be closed by hand before the function ends, or the tags would cross.
    const Element card(elements, "section", "home-day", "card wide");
    page += Markup(R"(<header><h2>The day</h2>)"
                   R"(<small>when each was open, unlocked, on or saw motion</small></header>)"
                   R"(<div class="timeline">)");
    for (const auto& row : rows) {
        // The ID is written in hex so that whatever bytes it holds are fit for an HTML id: the
        // bytes 0x61 0x31 give "day-6131". It stays the same from one drawing to the next, even if
        // the name changes.
        const Element element(elements, "div", "day-" + Hex(AsBytes(row.ID)));
        // The tooltip reads like "Front door, Hall: 3 times, 25 min in all". Without a room the
        // comma goes too: "Front door: 3 times, 25 min in all".
        page += Write(R"(<span title="{}{}: {} in all">{}</span>)", row.Name,
                      row.Room.empty() ? "" : ", " + row.Room, summaryOf(row.Spans), row.Name);
        appendSpans(page, row.Spans);
    }
    elements.Append("div", "home-axis", "", Draw(window.Axis));
    page += Markup("</div>");
}

// With neither activity nor temperatures nothing is appended, whatever Day holds. When just one of
// the two is there, its card gets the class "wide" as well, since no neighbour shares the row.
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

Markup stateOf(const homeview::State& state, const Window& window, WallTime now) {
    // The meter takes a whole number, rounded to the nearest with halves away from zero, so 42.5
    // is drawn as 43. The text beside it is state.Text as it came and not the rounded number. A
    // state without a meter becomes a pill.
    auto value = state.Meter
                     ? Write("{}<b>{}</b>",
                             look::Meter(static_cast<int>(std::lround(*state.Meter)), state.Tone),
                             state.Text)
                     : look::Pill(state.Text, state.Tone);
    // The visible time is relative to now and the tooltip gives it in full in the window's zone.
    // The relative words can change from one refresh to the next though the state itself has not.
    if (state.Since) {
        value += Write(R"(<time title="{}">{}</time>)", look::FullText(*state.Since, window.Zone),
                       look::Since(*state.Since, now));
    }
    return Write("<div>{}</div>", look::Fact(state.Label, value));
}

// Graph holds either Spans or a Line. A third kind would reach the else branch, where std::get
// throws, so it needs a branch of its own. Spans are summed up in the caption; a line has its
// present values in the legend instead.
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
    // An accessory without controls gets a default State, and an empty icon name becomes "box", so
    // there is something to draw in either case.
    const auto first = card.States.empty() ? homeview::State() : card.States[0];
    auto icon = first.Icon.empty() ? "box" : first.Icon;
    // The Warn tone is what marks a door as open or a lock as unlocked: "lock" with Warn becomes
    // "lock-open". This goes by the control's own tone, before a missing response turns the colour
    // to Bad, so an unreachable open door still looks open.
    if (first.Tone == Tone::Warn && icon == "door-closed") icon = "door-open";
    if (first.Tone == Tone::Warn && icon == "lock") icon = "lock-open";
    return look::Puck(icon, responds ? first.Tone : Tone::Bad);
}

Markup whoOf(const home::Accessory& accessory, const homeview::Accessory& card,
             const std::string& settings, WallTime now) {
    // Unknown counts as reachable, so that an accessory whose reachability was not reported isn't
    // shown as failing.
    const bool responds = accessory.Reachable.value_or(true);
    auto words = Write("<h3>{}</h3>", accessory.Label());
    if (!card.Detail.empty()) words += Write("<small>{}</small>", card.Detail);
    if (!responds) {
        // When the time it was lost is unknown, the pill is drawn without a tooltip.
        const auto since = card.ReachSince
                               ? Write(R"( title="Since {}")", look::Since(*card.ReachSince, now))
                               : Markup();
        words += Write(R"(<span class="pill bad"{}>No response</span>)", since);
    }
    Markup gear;
    // Without a link to its settings the accessory gets no gear: the Markup stays empty and adds
    // nothing to the result.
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
    // The window is the accessory's own and may differ from that of the home. The card, the times
    // of the states and the graphs all go by this same one.
    const auto& window = windows.Of(accessory);
    const auto card = AccessoryOf(accessory, view, window);
    const auto settings = links.For({"", accessory.Name, accessory.Manufacturer, accessory.Model});
    const auto state = [&](const homeview::State& one) {
        return stateOf(one, window, windows.Now);
    };
    const auto id = Hex(AsBytes(accessory.ID));
    // Stays open to the end of the function, so the three parts below end up inside the list item.
    // Name, states and graphs are separate elements, which lets a later drawing be compared part
    // by part.
    const Element item(elements, "li", "accessory-" + id, "accessory");
    elements.Append("div", "who-" + id, "who", whoOf(accessory, card, settings, windows.Now));
    elements.Append("dl", "states-" + id, "states", look::Each(card.States, state));
    // Opened even if there are no figures, so that the ID is on the page already when the first
    // graph comes.
    const Element graphs(elements, "div", "graphs-" + id, "graphs");
    for (const auto& figure : card.Figures) appendFigure(elements.Page, figure);
}

// Goes by Updated, when the app last sent anything, and not by Received, when the whole home last
// came. Callers look at view.Snap first or ignore the answer without it.
bool isStale(const home::View& view, WallTime now) { return now - view.Updated > staleAfter; }

// Stands outside the elements that draw compares, so HomePart adds it to each answer in full.
// Without a home there is no badge, and both a missing and an empty name give the title "Home".
Markup head(const home::View& view, WallTime now) {
    Markup seen;
    if (view.Snap) {
        seen = Write(
            R"(<p class="badge{}" title="When the Pendrake app last sent a change">Seen {}{}</p>)",
            isStale(view, now) ? " stale" : "", look::Since(view.Updated, now),
            view.From.empty() ? "" : " · from " + view.From);
    }
    const bool named = view.Snap && !view.Snap->Home.empty();
    return Write(R"(<div id="home-head">{}</div>)",
                 look::Head(named ? view.Snap->Home : "Home", seen));
}

// Takes the place of everything that reads view.Snap. The card with the paired apps still follows
// it.
Markup noHomeYet() {
    const auto advice = Write(
        "The helper can’t read Apple Home itself. The Pendrake app sends the home once it is "
        "paired with this helper. {}",
        whoSendsWhen);
    return Draw(Card{}, look::Empty("house", "No home yet", advice));
}

Markup senderList(const std::vector<Sender>& senders, WallTime now) {
    if (senders.empty()) {
        return Markup(R"(<p class="muted">None. An app pairs with this page's password.</p>)");
    }
    // The ID is escaped for the path, because a slash in it would otherwise split the segment that
    // HomeUnpair reads back as "id".
    const auto item = [&](const Sender& sender) {
        return Write(
            R"(<li class="split"><div><p><b>{}</b></p><small>paired {}</small></div>)"
            R"(<form method="post" action="/home/apps/{}/unpair"><button class="secondary" )"
            R"(id="unpair-{}" aria-label="Unpair {}">Unpair</button></form></li>)",
            sender.Name, look::Since(sender.Added, now), http::EscapePath(sender.ID), sender.ID,
            sender.Name);
    };
    return Write(R"(<ul class="list">{}</ul>)"
                 R"(<small>Changing the page's password unpairs them all.</small>)",
                 look::Each(senders, item));
}

// The form to forget the home is built in either case, but look::When leaves it out if there is no
// home to forget.
Markup source(bool hasHome, const std::vector<Sender>& senders, WallTime now,
              const std::string& span) {
    const auto forget = Write(
        R"(<form class="row" method="post" action="/home/forget">{})"
        R"(<small>Its graphs too. The app sends it again the next time it can.</small></form>)",
        Draw(look::Button{
            .Label = "Forget the home now", .Style = look::Style::Danger, .ID = "forget"}));
    return Draw(
        Card{.Title = "Where this comes from"},
        Write(
            R"(<p class="prose muted">Rooms, accessories and states are held in the helper’s )"
            R"(memory only, never in the log. Only the graphs (what each control was over {}, )"
            R"(without names or rooms) are stored on disk, so that a restart doesn’t clear them. )"
            R"(Anyone with this page’s password can see them.</p>)"
            R"({}<h3>Apps paired to send it</h3>{})",
            span, look::When(hasHome, forget), senderList(senders, now)));
}

// The tiles, the graphs and the rooms of a view that has a home. With a week of history that is
// megabytes, so each piece is appended to the page directly and not copied from block to block.
void appendHome(Elements& elements, const home::View& view, homeview::Windows& windows,
                const Config& config) {
    auto& page = elements.Page;
    // view.Snap must be set; append checks it before it calls this.
    const auto& home = *view.Snap;
    const auto& window = windows.OfHome();
    elements.Append("ul", "home-tiles", "tiles", look::Each(homeview::TilesOf(home), tileOf));
    appendOverview(elements, OverviewOf(view, windows), window);

    // Made once here and lent to each accessory, as the config is the same for all of them.
    const homeview::SettingsLinks links(config);
    for (const auto& room : homeview::RoomsOf(home)) {
        // Named after the room's ID and not its name, so that renaming a room keeps the element,
        // and two rooms without a name don't clash.
        const Element card(elements, "section", "room-" + Hex(AsBytes(room.ID)), "card");
        page += Write(R"(<h2>{}</h2><ul class="list">)", room.Name.empty() ? "No name" : room.Name);
        for (const auto* accessory : room.Accessories) {
            appendAccessory(elements, *accessory, view, windows, links);
        }
        page += Markup("</ul>");
    }
    // Received can be older than the time in the badge, which is Updated: single changes may have
    // come since the whole home did.
    elements.Append("small", "home-size", "",
                    Write(R"({}. Graphs cover {}, since {}; hover over one for its )"
                          R"(times and values. The whole home last came {}.)",
                          Plural(home.Accessories.size(), "accessory", "accessories"), window.Name,
                          window.Axis.From, look::Since(view.Received, windows.Now)));
}

void append(Elements& elements, const Frame& frame, const home::View& view,
            homeview::Windows& windows) {
    const auto now = windows.Now;
    if (!view.Snap) {
        elements.Page += noHomeYet();
    } else {
        const auto text = Format("This may be out of date: the app last sent anything {}. {}",
                                 look::Since(view.Updated, now), whoSendsWhen);
        // Appended even while the view is fresh, then with nothing in it. Its ID is thus on the
        // page for a refresh to fill when the view turns stale, and to empty when the app is heard
        // again.
        elements.Append("div", "home-stale", "",
                        look::When(isStale(view, now), look::Notice(Tone::Warn, text)));
        appendHome(elements, view, windows, frame.Config);
    }
    elements.Append("div", "home-source", "",
                    source(view.Snap != nullptr, frame.Config.Store.Senders(), now,
                           chart::SpanName(frame.Home.Window())));
}

// The cards as the browser gets them now: all, or what differs from the drawing that it has.
Markup draw(Frame& frame, const home::View& view, WallTime now,
            const std::optional<Drawings::Drawing>& last = {}) {
    auto& drawings = frame.HomeDrawings;
    // A demo has no random token, so that its files stay the same.
    const auto token = frame.Config.Demo ? "" : Drawings::NewToken();
    // A newly opened page starts a chain and its refreshes carry First and Opened on. Opened at
    // 12:00 with token A it is {A, A, 12:00}; the refresh 15 seconds later is {B, A, 12:00}, and
    // the next {C, A, 12:00}. The windows are therefore built from the same Opened for as long as
    // the page is open.
    Drawings::Drawing next{token, last ? last->First : token, last ? last->Opened : now};
    homeview::Windows windows(view, next.Opened, now, frame.Home.Window(), frame.Config.Zone);

    // Growing to megabytes step by step would cost several times as much as the drawing.
    std::string room;
    // Room for the last drawing and an eighth more: after 4,000,000 bytes, 4,500,000 are reserved.
    // The first time the size is 0 and nothing is gained. A page that outgrows this is still drawn
    // in full, just with another allocation.
    room.reserve(drawings.PageSize + drawings.PageSize / 8);
    // Moved, because a copy of a string need not keep the capacity that was reserved.
    auto page = Markup::Trusted(std::move(room));
    Elements elements(page);
    // It asks at once when a phone shows it again.
    page += Markup(R"(<div id="home-cards" hx-get="/part/home" hx-include="#home-drawn" )"
                   R"(hx-trigger="every 15s, visibilitychange from:document" )"
                   R"(hx-swap="none" hx-disinherit="*">)");
    {
        // The inner block makes this element close before the outer div does and before the hashes
        // are taken.
        const Element all(elements, "div", "home-content", "stack");
        append(elements, frame, view, windows);
        // Outside a demo the token is new in each drawing, so this element differs at each refresh
        // and the browser's next request names the drawing that it was last brought up to.
        elements.Append("div", "home-drawn", "unseen",
                        Write(R"(<input type="hidden" name="drawn" value="{}">)", next.Token));
    }
    page += Markup("</div>");
    // The size of the whole page, even if just a part of it is sent, since the next drawing is
    // again made in full.
    drawings.PageSize = page.Text().size();
    // Has to come after the last element and before next is moved away, or the kept drawing would
    // lack hashes to compare with.
    next.Sent = elements.HashAll();
    drawings.Keep(std::move(next), last ? last->Token : "");
    // The older hashes come from last, which belongs to the caller and is untouched by Keep. The
    // move is spelled out because a local variable in a conditional expression would be copied,
    // here megabytes.
    return last ? elements.Since(last->Sent) : std::move(page);
}

}  // namespace

http::Response HomePage(Frame& frame, Visit& visit) {
    // Read once and used for the view, the head and the cards, so that their relative times agree.
    const auto now = frame.Config.Now();
    const auto view = frame.Home.View(now);
    return Compressed(visit,
                      frame.Render({.Title = "Home", .Tab = Tab::Home, .Head = head(view, now)},
                                   draw(frame, view, now)));
}

http::Response HomePart(Frame& frame, Visit& visit) {
    const auto last = frame.HomeDrawings.Find(visit.Value("drawn"));
    if (!last) {  // such as one of the program's last run, maybe of an older version
        auto answer = Fragment({});
        // On this header htmx reloads the whole page. That goes through HomePage, which makes a
        // full drawing with a token that the next refresh can find.
        answer.Headers.Add("HX-Refresh", "true");
        return answer;
    }
    const auto now = frame.Config.Now();
    const auto view = frame.Home.View(now);
    auto part = draw(frame, view, now, last);
    part += head(view, now);
    return Compressed(visit, Fragment(std::move(part)));
}

// Ends in a redirect to the tab, which is then drawn from what is left.
http::Response HomeForget(Frame& frame, Visit& visit) {
    frame.ForgetHome();
    frame.Config.Logf("ui: forgot the home");
    return visit.Redirect("/home");
}

http::Response HomeUnpair(Frame& frame, Visit& visit) {
    const auto id = visit.Request.PathValue("id");
    const auto removed = frame.Config.Store.ForgetSender(id);
    // An app is shut out even when that can't be saved yet, so its home goes then too.
    if (removed ? *removed : Is(removed.error(), ErrNotSaved)) {
        frame.ForgetHome(id);
        frame.Config.Logf("ui: unpaired an app from the Home tab");
    }
    // This asks whether the call succeeded and not what it returned, so a sender that was already
    // gone also leads back to the tab.
    return removed ? visit.Redirect("/home") : http::PlainText(500, "couldn't save");
}

}  // namespace tarnwel::ui::pages
