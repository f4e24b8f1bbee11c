#include "internal/ui/pages/settings.h"

#include "base/join.h"
#include "internal/ui/form/file.h"
#include "internal/ui/pages/helper_form.h"
#include "internal/ui/pages/restart.h"
#include "platform/http/router.h"

namespace tarnwel::ui::pages {
namespace {

using html::Write;
using look::Card;
using look::Draw;
using look::Fact;

Markup runningCard(const Config& config) {
    const auto& now = config.Running;
    const auto api = config.Status().API;
    auto facts = Fact("Name in Home", now.Name);
    facts += Fact("Time zone", now.TimeZone.empty() ? "the system's" : now.TimeZone);
    facts +=
        Fact("Timers · alerts · ranges", Format("{} · {} · {}", now.Timers, now.Alerts, now.Dates));
    facts += Fact("HomeKit bridge", now.Bridge ? Format("on, TCP port {}", now.BridgePort) : "off");
    facts += Fact("Discovery", now.Discover ? "on" : "off");
    if (!now.Ntfy.empty()) facts += Fact("ntfy", "on");
    facts += Fact("Settings API", api.empty() ? "off" : api);
    return Draw(Card{.Title = "Running now"}, Write(R"(<dl class="facts">{}</dl>)", facts));
}

Markup formCard(const HelperForm& form) {
    return Write(R"(<form class="card major" method="post" action="/settings">{}
<div class="row">{}<small>Takes effect when the helper next starts.</small></div></form>)",
                 form.Fields(), Draw(look::Button{.Label = "Save", .Busy = "Saving…"}));
}

Markup filesCard(const Config& config) {
    const auto rows = look::Each(config.Files, [&](const cards::ConfigFile& description) {
        const form::File file(description, config.BridgeDir);
        if (!file.Offered()) return Markup();
        return Write(
            R"(<li class="split"><div><a href="/files/{}">{}</a><br><small><code>{}</code></small></div>{}</li>)",
            http::EscapePath(description.Name), description.Title, description.Name,
            file.Exists() ? look::Pill("on", look::Tone::Ok) : look::Pill("none", look::Tone::Off));
    });
    if (rows.IsEmpty()) return {};
    return Draw(Card{.Title = "Device files"}, Write(R"(<ul class="list">{}</ul>)", rows));
}

Markup accountsCard(const Config& config) {
    const auto accounts = config.Accounts ? config.Accounts() : std::vector<cards::Account>();
    const auto rows = look::Each(accounts, [](const cards::Account& account) {
        return Write(R"(<li class="split"><div><b>{}</b> {}<br><small>{}</small></div></li>)",
                     account.Kind, account.Name, account.Detail);
    });
    const auto list = accounts.empty() ? Markup(R"(<p class="muted">None yet.</p>)")
                                       : Write(R"(<ul class="list">{}</ul>)", rows);
    return Draw(Card{.Title = "Accounts"},
                Write(R"({}<div class="row">{}{}</div>)", list,
                      look::LinkButton("Add a device", "/add", look::Style::Secondary),
                      look::LinkButton("Remove a device", "/add/remove", look::Style::Secondary)));
}

Markup head(const Config& config) {
    const Markup locks =
        Markup(" Those marked “set by” come from the command line, which wins over this page.");
    return look::Head(
        "Settings",
        Write(
            R"(<p class="lead">They are saved in <code>{}</code> and used from the next start.{}</p>)",
            SettingsFile, look::When(!config.Locked.empty(), locks)));
}

http::Response render(const Frame& frame, const HelperForm& form, const std::string& flash,
                      const std::string& error) {
    const auto& config = frame.Config;
    const auto content =
        Write(R"(<div class="cards"><div class="stack minor">{}{}{}{}</div>{}</div>)",
              runningCard(config), UpdateCard(frame), filesCard(config), accountsCard(config),
              formCard(form));
    return frame.Render({.Title = "Settings",
                         .Tab = Tab::Settings,
                         .Flash = flash,
                         .Error = error,
                         .Head = head(config),
                         .UpdateBanner = false},
                        content);
}

}  // namespace

http::Response SettingsPage(Frame& frame, Visit&) {
    return render(frame, HelperForm(frame), "", "");
}

http::Response SettingsPost(Frame& frame, Visit& visit) {
    if (const auto read = visit.ReadForm(); !read) return http::BodyRefused(read.error());
    HelperForm form(frame);
    if (!form.Read(visit.Form()))
        return render(frame, form, "", "Not saved. Check the marked settings.");
    const auto faults = form.Save();
    if (!faults) return render(frame, form, "", faults.error().Text());

    frame.Config.Logf("ui: settings saved");
    const auto* flash =
        frame.Next().Pending ? "Saved. They take effect when the helper restarts." : "Saved.";
    const auto damage = Format(
        "{} was damaged ({}), so check that the other settings are still right. The old "
        "file is kept as {}.bad.",
        SettingsFile, JoinTexts(*faults, ", "), SettingsFile);
    return render(frame, HelperForm(frame), flash, faults->empty() ? "" : damage);
}

}  // namespace tarnwel::ui::pages
