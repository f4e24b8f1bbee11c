#include "internal/ui/pages/dashboard.h"

#include <algorithm>
#include <utility>

#include "internal/ui/look/words.h"
#include "internal/ui/pages/dashboard_cards.h"

namespace tarnwel::ui::pages {
namespace {

using html::Write;

// When the graphs begin.
WallTime beginningOf(const history::Events& events, const Config& config) {
    const auto started = config.Started.Wall;
    return events.Since == WallTime{} ? started : std::min(events.Since, started);
}

Markup liveTime(const dashData& data, const Markup& attributes = {}) {
    return Write(R"(<time id="live"{}>{}</time>)", attributes,
                 look::ClockText(data.Period.Now, data.Period.Zone));
}

Markup head(const dashData& data) {
    const auto link = [&](const chart::Range& range) {
        const bool shown = range.Span == data.Period.Range.Span;
        return Write(R"(<a href="/?range={}"{}>{}</a>)", range.Name(),
                     look::When(shown, Markup(R"( aria-current="true")")), range.Name());
    };
    return look::Head(
        "Dashboard", Write(R"(<p class="badge">Live · {}</p>)", liveTime(data)),
        Write(R"(<div class="ranges" role="group" aria-label="Time that the graphs show">{}</div>)",
              look::Each(chart::Ranges(data.Window), link)));
}

Markup unsavedNotice(const std::string& why) {
    if (why.empty()) return {};
    return look::Notice(look::Tone::Bad,
                        Format("The helper works, but it can’t save changes: {}. "
                               "It saves everything as soon as the disk allows it.",
                               why));
}

Markup cards(const dashData& data) {
    return Write(R"(<div id="cards" class="stack" hx-trigger="every 5s" )"
                 R"(hx-get="/part/dashboard?range={}" hx-swap="outerHTML" hx-disinherit="*">)"
                 R"({}{}<div class="cards">{}{}{}</div></div>)",
                 data.Period.Range.Name(), unsavedNotice(data.Status.Unsaved), dashboardTiles(data),
                 graphCards(data), statusCards(data), listCards(data));
}

ui::Status statusOf(const ui::Config& config, const history::Recorder& graphs) {
    auto status = config.Status();
    if (status.Unsaved.empty()) status.Unsaved = graphs.Unsaved();
    return status;
}

}  // namespace

dashData::dashData(const ui::Config& config, history::Recorder& graphs, std::string_view range)
    : Config(config),
      Status(statusOf(config, graphs)),
      Helper(graphs.Sample()),
      Window(graphs.History.Window),
      Period(chart::Pick(Window, range), config.Now(), config.Zone),
      Events(graphs.History.Events()),
      Charts(ChartsOf(graphs.History, Period, beginningOf(Events, config), graphs.Cores())),
      Timeline(TimelineOf(Events, Period, Helper)),
      Uptime(look::Uptime(config.Clock.Now().Mono - config.Started.Mono)) {}

Markup cardAction(const dashData& data, std::string_view path, const Markup& content,
                  const Markup& attributes) {
    return Write(R"(<form method="post" action="{}" hx-post="{}" hx-target="#cards" )"
                 R"(hx-swap="outerHTML"{}>{}{}</form>)",
                 path, path, attributes, look::Hidden("range", data.Period.Range.Name()), content);
}

Markup emptyCard(std::string_view icon, const Markup& why, const Markup& button) {
    return Write(R"(<div class="empty">{}<p>{}</p>{}</div>)", look::Puck(icon), why, button);
}

http::Response Dashboard::Page(Visit& visit) {
    if (!frame.Config.Store.WizardDone()) return visit.Redirect("/wizard");
    const dashData data(frame.Config, graphs, visit.Value("range"));
    return frame.Render({.Title = "Dashboard", .Tab = Tab::Dashboard, .Head = head(data)},
                        cards(data));
}

http::Response Dashboard::Part(Visit& visit) {
    const dashData data(frame.Config, graphs, visit.Value("range"));
    auto part = cards(data);
    part += liveTime(data, Markup(R"( hx-swap-oob="true")"));
    return Fragment(std::move(part));
}

http::Response Dashboard::redrawn(Visit& visit) {
    return visit.IsHtmx() ? Part(visit) : visit.Redirect("/");
}

http::Response Dashboard::CancelTimer(Visit& visit) {
    const auto& config = frame.Config;
    const auto timer = ParseNumber<int>(visit.Request.PathValue("n"));
    if (!config.Cancel || !timer) return http::PlainText(404, "no such timer");
    const auto cancelled = config.Cancel(*timer);
    config.Logf(cancelled ? Format("ui: cancelled timer {}", *timer)
                          : Format("ui: cancel timer {}: {}", *timer, cancelled.error()));
    return redrawn(visit);
}

http::Response Dashboard::RestartDriver(Visit& visit) {
    const auto& config = frame.Config;
    const auto driver = visit.Value("driver");
    // No driver's name has a control character. In the log, a line end would let the sender forge a
    // line.
    if (!config.RestartDriver || driver.empty() || HasControl(driver)) {
        return http::PlainText(404, "no such driver");
    }
    if (const auto restarted = config.RestartDriver(driver); !restarted) {
        config.Logf("ui: restart {}: {}", driver, restarted.error());
    }
    return redrawn(visit);
}

}  // namespace tarnwel::ui::pages
