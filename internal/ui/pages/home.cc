#include "internal/ui/pages/home.h"

#include "internal/ui/look/words.h"
#include "internal/ui/pages/home_cards.h"

namespace tarnwel::ui::pages {
namespace {

using html::Write;
using look::Tone;

constexpr std::chrono::minutes staleAfter(10);
constexpr std::string_view whoSendsWhen =
    "On a Mac the app sends all the time it runs; an iPhone or iPad sends only while the app is "
    "open.";

bool isStale(const home::View& view, WallTime now) { return now - view.Updated > staleAfter; }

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

Markup noHomeYet() {
    const auto advice = Write(
        "The helper can’t read Apple Home itself. The Pendrake app sends the home once it is "
        "paired "
        "with this helper. {}",
        whoSendsWhen);
    return Draw(look::Card{}, look::Empty("house", "No home yet", advice));
}

Markup senderList(const std::vector<Sender>& senders, WallTime now) {
    if (senders.empty()) {
        return Markup(R"(<p class="muted">None. An app pairs with this page's password.</p>)");
    }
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

Markup source(bool hasHome, const std::vector<Sender>& senders, WallTime now,
              const std::string& span) {
    const auto forget = Write(
        R"(<form class="row" method="post" action="/home/forget">{})"
        R"(<small>Its graphs too. The app sends it again the next time it can.</small></form>)",
        Draw(look::Button{
            .Label = "Forget the home now", .Style = look::Style::Danger, .ID = "forget"}));
    return Draw(
        look::Card{.Title = "Where this comes from"},
        Write(
            R"(<p class="prose muted">Rooms, accessories and states are held in the helper’s )"
            R"(memory only, never in the log. Only the graphs (what each control was over {}, )"
            R"(without names or rooms) are stored on disk, so that a restart doesn’t clear them. )"
            R"(Anyone with this page’s password can see them.</p>)"
            R"({}<h3>Apps paired to send it</h3>{})",
            span, look::When(hasHome, forget), senderList(senders, now)));
}

}  // namespace

void HomeTab::append(Elements& elements, const home::View& view, homeview::Windows& windows) const {
    const auto now = windows.Now;
    if (!view.Snap) {
        elements.Page += noHomeYet();
    } else {
        const auto text = Format("This may be out of date: the app last sent anything {}. {}",
                                 look::Since(view.Updated, now), whoSendsWhen);
        elements.Append("div", "home-stale", "",
                        look::When(isStale(view, now), look::Notice(Tone::Warn, text)));
        appendHome(elements, view, windows, frame.Config);
    }
    elements.Append("div", "home-source", "",
                    source(view.Snap != nullptr, frame.Config.Store.Senders(), now,
                           chart::SpanName(home.Window())));
}

Markup HomeTab::draw(const home::View& view, WallTime now,
                     const std::optional<Drawings::Drawing>& last) {
    // A demo has no random token, so that its files stay the same.
    const auto token = frame.Config.Demo ? "" : Drawings::NewToken();
    Drawings::Drawing next{token, last ? last->First : token, last ? last->Opened : now};
    homeview::Windows windows(view, next.Opened, now, home.Window(), frame.Config.Zone);

    // Growing to megabytes step by step would cost several times as much as the drawing.
    std::string room;
    room.reserve(lastSize + lastSize / 8);
    auto page = Markup::Trusted(std::move(room));
    Elements elements(page);
    // It asks at once when a phone shows it again.
    page += Markup(R"(<div id="home-cards" hx-get="/part/home" hx-include="#home-drawn" )"
                   R"(hx-trigger="every 15s, visibilitychange from:document" )"
                   R"(hx-swap="none" hx-disinherit="*">)");
    {
        const Elements::Element all(elements, "div", "home-content", "stack");
        append(elements, view, windows);
        elements.Append("div", "home-drawn", "unseen",
                        Write(R"(<input type="hidden" name="drawn" value="{}">)", next.Token));
    }
    page += Markup("</div>");
    lastSize = page.Text().size();
    next.Sent = elements.HashAll();
    drawings.Keep(std::move(next), last ? last->Token : "");
    return last ? elements.Since(last->Sent) : std::move(page);
}

http::Response HomeTab::Page(Visit& visit) {
    const auto now = frame.Config.Now();
    const auto view = home.View(now);
    return Compressed(visit,
                      frame.Render({.Title = "Home", .Tab = Tab::Home, .Head = head(view, now)},
                                   draw(view, now)));
}

http::Response HomeTab::Part(Visit& visit) {
    const auto last = drawings.Find(visit.Value("drawn"));
    if (!last) {  // such as one of the program's last run, maybe of an older version
        auto answer = Fragment({});
        answer.Headers.Add("HX-Refresh", "true");
        return answer;
    }
    const auto now = frame.Config.Now();
    const auto view = home.View(now);
    auto part = draw(view, now, last);
    part += head(view, now);
    return Compressed(visit, Fragment(std::move(part)));
}

http::Response HomeTab::Forget(Visit& visit) {
    home.Forget("");
    graphs.Save();
    frame.Config.Logf("ui: forgot the home");
    return visit.Redirect("/home");
}

http::Response HomeTab::Unpair(Visit& visit) {
    const auto id = visit.Request.PathValue("id");
    const auto removed = frame.Config.Store.ForgetSender(id);
    // An app is shut out even when that can't be saved yet, so its home goes then too.
    if (removed ? *removed : Is(removed.error(), ErrNotSaved)) {
        home.Forget(id);
        graphs.Save();
        frame.Config.Logf("ui: unpaired an app from the Home tab");
    }
    return removed ? visit.Redirect("/home") : http::PlainText(500, "couldn't save");
}

}  // namespace tarnwel::ui::pages
