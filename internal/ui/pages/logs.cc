#include <algorithm>

#include "internal/ui/pages/pages.h"

namespace tarnwel::ui::pages {
namespace {

using html::Write;

constexpr size_t maxLinesAtOnce = 1000;

// Replaces the time that the logger writes before each line: that is in the system's zone.
std::string textOf(const Line& line, const zone::Zone& zone) {
    constexpr std::string_view stamp = "0000/00/00 00:00:00 ";
    const auto fits = [](char pattern, char c) {
        return pattern == '0' ? c >= '0' && c <= '9' : c == pattern;
    };
    if (!std::ranges::equal(stamp, line.Text.substr(0, stamp.size()), fits)) return line.Text;
    const auto at = zone.At(line.At);
    return Format("{:04}/{:02}/{:02} {:02}:{:02}:{:02} {}", at.Year, at.Month, at.Day, at.Hour,
                  at.Minute, at.Second, line.Text.substr(stamp.size()));
}

// The lines after a number that contain the text, in upper or lower case, as the page shows them.
Logs::Found linesWith(const Frame& frame, std::string_view text, uint64_t after, size_t max = 0) {
    const auto& config = frame.Config;
    if (text.empty()) return config.Logs.Since(after, {}, max);
    const auto wanted = LowerCaseUtf8(text);
    const auto isWanted = [&](const Line& line) {
        return LowerCaseUtf8(textOf(line, config.Zone)).find(wanted) != std::string::npos;
    };
    return config.Logs.Since(after, isWanted, max);
}

// The lines, and after them an element that polls. The answer replaces it with the next lines and a
// new such element.
Markup logMore(const Frame& frame, uint64_t after, std::string_view filter) {
    const auto found = linesWith(frame, filter, after, maxLinesAtOnce);
    return Write(R"({}<div hidden hx-get="/part/logs?after={}&amp;boot={}&amp;q={}" )"
                 R"(hx-trigger="every 2s" hx-swap="outerHTML"></div>)",
                 LogLines(found.Lines, frame.Config.Zone), found.Last, frame.Boot, filter);
}

Markup toolbar(std::string_view filter) {
    // With hx-boost, htmx would put the download into the page as markup.
    return Write(R"(<div class="toolbar">
<form role="search" action="/logs"><input type="search" id="filter" name="q" value="{}" aria-label="Text that the lines contain" placeholder="Lines that contain…">{}</form>
<label class="check"><input type="checkbox" id="follow" checked>Follow</label>
<a class="button quiet" href="/logs.txt?q={}" hx-boost="false" download>{}Download</a>
</div>)",
                 filter, Draw(look::Button{.Label = "Filter", .Style = look::Style::Secondary}),
                 filter, look::Icon("download"));
}

}  // namespace

Markup LogLines(const std::vector<Line>& lines, const zone::Zone& zone) {
    return look::Each(lines, [&](const Line& line) {
        return Write(R"(<div data-seq="{}"{}>{}</div>)", line.Seq,
                     look::When(line.Problem(), Markup(R"( class="bad")")), textOf(line, zone));
    });
}

http::Response LogsPage(Frame& frame, Visit& visit) {
    const auto filter = visit.Value("q");
    const auto content = Write(R"(<section class="card">{}
<div class="log" id="log" role="log" aria-live="off" aria-label="Log lines" tabindex="0">{}</div>
<p class="small muted">The last 2000 lines since the helper started, newest at the bottom. It never shows setup codes or keys.</p>
</section>)",
                               toolbar(filter), logMore(frame, 0, filter));
    return frame.Render({.Title = "Log", .Tab = Tab::Log}, content);
}

http::Response LogsPart(Frame& frame, Visit& visit) {
    const auto filter = visit.Value("q");
    if (visit.Value("boot") != frame.Boot) {  // the numbers have begun again
        return Fragment(Write(R"(<div class="break">— the helper restarted —</div>{})",
                              logMore(frame, 0, filter)));
    }
    const auto after = ParseNumber<uint64_t>(visit.Value("after")).value_or(0);
    return Fragment(logMore(frame, after, filter));
}

http::Response LogsText(Frame& frame, Visit& visit) {
    std::string text;
    for (const auto& line : linesWith(frame, visit.Value("q"), 0).Lines) {
        text += textOf(line, frame.Config.Zone) + "\n";
    }
    return Download("tarnwel-server-log.txt", "text/plain; charset=utf-8", std::move(text));
}

}  // namespace tarnwel::ui::pages
