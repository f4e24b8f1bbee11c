/*
 * Restarts or updates the helper from the browser and carries the page across the gap. RestartPost
 * and UpdatePost answer with a row that polls RestartWait. What the wait needs is in the row's
 * address, because the process that drew it will be gone: its boot value, the next page and, for
 * an update, a deadline. A poll that meets another boot value has reached a new process, and the
 * page moves on; until then the row is drawn again.
 */
#include "internal/ui/look/words.h"
#include "internal/ui/pages/pages.h"

namespace tarnwel::ui::pages {
namespace {

using html::Write;
using look::Button;
using look::Tone;
using look::When;

// Until this has passed, an answer from the old process means only that the update is still under
// way.
constexpr std::chrono::seconds updateTimeout = std::chrono::minutes(5);

// Has no trigger of its own, so when it replaces the polling row, the polling ends.
http::Response failure(std::string_view text) { return Fragment(look::Notice(Tone::Bad, text)); }

// The trigger is "every". One that each answer sets again would end with the first request that
// gets no answer.
http::Response poll(const http::Form& query, std::string_view period, std::string_view state,
                    std::string_view explanation) {
    return Fragment(
        Write(R"(<div class="row" role="status" hx-get="{}" hx-trigger="every {}" )"
              R"(hx-target="this" hx-swap="outerHTML">{}<span class="small muted">{}</span></div>)",
              http::WithQuery("/part/restart", query), period, look::Waiting(state), explanation));
}

http::Response restarting(const Frame& frame, const std::string& next, bool stay) {
    http::Form query{{"boot", frame.Boot}, {"next", next}};
    if (stay) query.Add("stay", "1");
    return poll(query, "1s", "Restarting…",
                "This page carries on by itself when the helper is back.");
}

// `until` is handed on unchanged from poll to poll. Worked out anew each time, the deadline would
// never come.
http::Response updating(const Frame& frame, const std::string& next, int64_t until) {
    return poll(
        {{"boot", frame.Boot}, {"next", next}, {"update", "1"}, {"until", std::to_string(until)}},
        "2s", "Updating…",
        "The helper downloads the new version, checks it and restarts with it. This page "
        "carries on by itself when it's back, in a minute or two.");
}

http::Response restarted() {
    return Fragment(Write(R"(<div class="row" role="status">{}{}</div>{})",
                          look::Pill("The helper is back", Tone::Ok),
                          CodeButton("cameras", {.Label = "Show its QR code"}),
                          CodePlace("cameras")));
}

Markup howToUpdate(const UpdateInfo& update) {
    // The form sits inside the element that its answer fills, so the progress row or the error
    // takes the place of the button. Without a button, the person gets the steps and a command to
    // run.
    if (update.Button) {
        return Write(
            R"(<div id="update"><form class="row" hx-post="/update" hx-target="#update" hx-swap="innerHTML">{}
<span class="small muted">The helper downloads the new version from the maker’s site, checks it and restarts with it, which takes a minute or two. Home keeps its accessories and automations.</span>
</form></div>)",
            Draw(Button{.Label = "Update to " + update.Latest}));
    }
    return Write(R"(<p>{}</p><p class="command"><code>{}</code></p>)", update.Steps,
                 update.Command);
}

std::string lastLook(const Frame& frame, const UpdateInfo& update) {
    // A default WallTime means that no look has been recorded.
    const bool looked = update.Checked != WallTime();
    std::string text;
    // An error goes before the time of the last look. The texts end in a space because another
    // sentence may follow.
    if (!update.Err.empty()) {
        text = Format("The last look didn't get through: {} ", update.Err);
    } else if (looked) {
        text = Format("Last looked {}. ", look::Since(update.Checked, frame.Config.Now()));
    }
    if (!frame.Next().Values.CheckUpdates)
        return text + "Looking once a day is off; turn it on below.";
    return looked ? text : text + "It looks once a day, starting a minute after the helper starts.";
}

Markup updateCard(const Frame& frame, const UpdateInfo& update) {
    // With no newer version and an empty `Latest`, nothing is known, so the card makes no claim.
    const auto verdict = update.Newer ? Write(" Version <b>{}</b> is out.", update.Latest)
                                      : When(!update.Latest.empty(), Markup(" It's the latest."));
    // The plain method and action let the button work without htmx too; UpdateCheck then redirects
    // instead of sending the card.
    const auto content = Write(R"(<p>This is version <b>{}</b>.{}</p>{}
<form class="row" method="post" action="/update/check" hx-post="/update/check" hx-target="#updates" hx-swap="outerHTML">{}<span class="small muted">{}</span></form>)",
                               update.Current, verdict, When(update.Newer, howToUpdate(update)),
                               Draw(Button{.Label = "Look now",
                                           .Style = look::Style::Secondary,
                                           .Busy = "Looking…",
                                           .ID = "look-now"}),
                               lastLook(frame, update));
    return Draw(look::Card{.Title = "Updates", .ID = "updates"}, content);
}

}  // namespace

http::Response RestartPost(Frame& frame, Visit& visit) {
    const auto& config = frame.Config;
    if (!config.Restart) {
        return failure(
            "This helper can't restart itself here. Restart its service (systemctl restart "
            "tarnwel-server, or launchctl kickstart -k on a Mac).");
    }
    config.Logf("ui: restart asked for from " + visit.Client());
    auto answer = restarting(frame, LocalPath(visit.Value("next")), visit.Value("stay") == "1");
    // Restarting any earlier could cut off the answer, and the browser would never get the row
    // that waits. A failure can only go to the log by then. The lambda refers to `config`, which
    // must outlive the answer.
    answer.AfterSent = [&config] {
        if (const auto begun = config.Restart(); !begun) {
            config.Logf("ui: restart: {}", begun.error());
        }
    };
    return answer;
}

http::Response RestartWait(Frame& frame, Visit& visit) {
    const auto next = LocalPath(visit.Value("next"));
    const bool stay = visit.Value("stay") == "1";
    // Checked before the deadline, so a new process that comes up late still counts as a success.
    if (visit.Value("boot") != frame.Boot) {
        // With `stay` the page remains and offers the codes. Otherwise there is nothing to swap
        // in, and htmx goes to the address in HX-Redirect.
        return stay ? restarted()
                    : http::Response{.Status = 204, .Headers = {{"HX-Redirect", next}}};
    }
    // A plain restart has no deadline: the row polls until the boot value changes.
    if (visit.Value("update") != "1") return restarting(frame, next, stay);

    const auto until = ParseNumber(visit.Value("until")).value_or(0);
    // A missing or unreadable `until` becomes 0, which means no deadline. For an update asked for
    // at second 1000, `until` is 1300: a poll at 1300 still waits, one at 1301 gives up.
    if (until <= 0 || UnixSeconds(frame.Config.Now()) <= until) return updating(frame, next, until);
    return failure(
        "The helper hasn't come back with the new version, so the update didn't go through. Its "
        "log on the computer it runs on says why: journalctl -u tarnwel-server-update");
}

http::Response UpdateCheck(Frame& frame, Visit& visit) {
    if (!frame.Config.CheckUpdate) return http::NotFound();
    const auto update = frame.Config.CheckUpdate(visit.Ctx);
    return visit.IsHtmx() ? Fragment(updateCard(frame, update)) : visit.Redirect("/settings");
}

http::Response UpdatePost(Frame& frame, Visit& visit) {
    const auto& config = frame.Config;
    if (!config.StartUpdate || !config.Update) return http::NotFound();
    const auto update = config.Update();
    // The page may have been open for a while, so what its button offered is checked again.
    if (!update.Newer) return failure("There's no newer version to update to.");
    // Begun before the answer, unlike a restart, so the person can still be told if it fails.
    if (const auto begun = config.StartUpdate(); !begun) {
        config.Logf("ui: update: {}", begun.error());
        return failure(Format("The update couldn't start: {}", begun.error()));
    }
    config.Logf("ui: update to {} asked for from {}", update.Latest, visit.Client());
    return updating(frame, "/settings", UnixSeconds(config.Now() + updateTimeout));
}

Markup UpdateCard(const Frame& frame) {
    // Without a source of update information there is no card at all.
    return frame.Config.Update ? updateCard(frame, frame.Config.Update()) : Markup();
}

}  // namespace tarnwel::ui::pages
