/*
 * Draws the snapshot page and carries out its download, restore and cancel. take and restore
 * return either a snapshot or an error worded for the page, and the handlers turn that into a
 * file, a redrawn page or fail. What lasts between requests is the staged restore in the helper's
 * folder, which draw looks up afresh each time, so an action has to be finished before the page is
 * drawn. The stored files aren't replaced here: a staged restore waits for the next start.
 */
#include <algorithm>

#include "base/plural.h"
#include "internal/snapshot/restore.h"
#include "internal/ui/look/words.h"
#include "internal/ui/pages/pages.h"

namespace tarnwel::ui::pages {
namespace {

using html::Write;
using look::Button;
using look::Card;
using look::Fact;
using look::Field;
using look::When;
using snapshot::Snapshot;

// ---- The page

Markup passwordField(std::string id) {
    // The page can hold two of these fields, so each needs its own ID, while both post under the
    // name password.
    return Draw(Field{.Name = "password",
                      .Label = "This page’s password",
                      .Type = "password",
                      .Attributes = Markup(R"(required autocomplete="current-password")"),
                      .ID = std::move(id)});
}

Markup takeCard() {
    // With hx-boost, htmx would put the download into the page as markup.
    const auto content = Write(
        R"(<p>One file with everything that the helper stores: its Matter pairings, its settings, the HomeKit bridge and every device’s file.</p>
{}
<form class="fields" method="post" action="/snapshot/download" hx-boost="false">{}<div class="row">{}</div></form>
<ul class="note remarks">
<li>This page’s password isn’t in it, nor are the options on the helper’s command line.</li>
<li>It holds the helper only, not the Pendrake app’s data. Include it in a snapshot of the app to keep both together.</li>
<li>Don’t pair, change settings or sign in devices during the download: the files are read one by one and might no longer fit together.</li>
</ul>)",
        look::Notice(
            look::Tone::Warn,
            "Keep it somewhere safe. It holds the setup codes, the keys and the device passwords."),
        passwordField("download-password"), Draw(Button{.Label = "Download the snapshot"}));
    return Draw(Card{.Title = "Take a snapshot"}, content);
}

// The multipart encoding is what makes the file arrive as a part; restore looks up the parts by
// the names file and password.
Markup uploadForm() {
    return Write(
        R"(<p>Puts the helper back as it was, from its next start. It keeps the identity and accessory ids that it had then; automations and cloud sign-ins may need checking.</p>
<form class="fields" method="post" action="/snapshot/restore" enctype="multipart/form-data" hx-boost="false">{}{}<div class="row">{}</div></form>)",
        Draw(Field{.Name = "file",
                   .Label = "Snapshot file",
                   .Type = "file",
                   .Attributes = Markup(R"(required accept=".json,application/json")")}),
        passwordField("restore-password"),
        Draw(Button{.Label = "Restore at the next start", .Style = look::Style::Secondary}));
}

// Describes the upload just staged. The first fact reads, for example, "1 file from 17 Oct 2026
// 19:41 UTC"; Name and Version are left out when the snapshot has none.
Markup facts(const Snapshot& restoring) {
    const auto at = zone::Zone().At(restoring.Created);
    const auto fabrics = restoring.Fabrics();
    const auto files =
        Format("{} from {} {} {} {:02}:{:02} UTC", Plural(restoring.Files.size(), "file", "files"),
               at.Day, look::MonthName(at.Month), at.Year, at.Hour, at.Minute);
    return Write(R"(<dl class="facts">{}{}{}{}</dl>)", Fact("Ready to restore", files),
                 When(!restoring.Name.empty(), Fact("Name", restoring.Name)),
                 When(!restoring.Helper.empty(), Fact("Version", restoring.Helper)),
                 Fact("Matter", fabrics == 0 ? "not paired" : "paired on " + FabricCount(fabrics)));
}

Markup waitingRestore(const Frame& frame) {
    return Write(
        R"(<p>The restore takes effect when the helper restarts. Until then it runs as before.</p>
<div class="row">{}<form method="post" action="/snapshot/cancel">{}</form></div>)",
        frame.RestartButton(),
        Draw(Button{.Label = "Don't restore", .Style = look::Style::Secondary}));
}

// content comes in as the facts of a fresh upload, or empty, and the buttons or the upload form go
// below it.
Markup restoreCard(const Frame& frame, bool staged, Markup content) {
    content += staged ? waitingRestore(frame) : uploadForm();
    auto remarks = Markup(
        "<li>On another computer, first give the helper the old one’s options: those of "
        "<code>scripts/run</code>, or the file <code>/etc/default/tarnwel-server</code>. Without "
        "<code>-timers 20</code>, for example, Home forgets some timers with their rules.</li>");
    remarks += When(!staged, Markup("<li>Run one copy of a helper at a time: stop the old one "
                                    "before you restore its snapshot elsewhere.</li>"));
    if (snapshot::HasBackup(frame.Config.Dir)) {
        remarks += Markup(
            "<li>The files from before the last restore stay in the helper’s folder, "
            "under <code>before-restore</code>, until the next restore.</li>");
    }
    content += Write(R"(<ul class="note remarks">{}</ul>)", remarks);
    return Draw(Card{.Title = "Restore a snapshot",
                     .Beside = When(staged, look::Pill("Waiting", look::Tone::Warn))},
                content);
}

http::Response draw(const Frame& frame, Page page, const Markup& restoring = {}) {
    page.Title = "Snapshot";
    page.Tab = Tab::Snapshot;
    const bool staged = snapshot::Staged(frame.Config.Dir);
    // The restore card already offers the restart and the way back, so the banners are switched
    // off while a restore waits.
    page.RestartBanner = page.RestoreBanner = !staged;
    auto first = takeCard();
    auto second = restoreCard(frame, staged, restoring);
    if (staged) std::swap(first, second);  // a phone shows only the first without scrolling
    return frame.Render(page, Write(R"(<div class="cards">{}{}</div>)", first, second));
}

// Draws the full page with the error, so a restore that already waits is still shown as waiting.
http::Response fail(const Frame& frame, const Visit& visit, const Error& error) {
    auto answer = draw(frame, {.Error = error.Text()});
    if (!visit.IsHtmx()) answer.Status = 400;  // htmx would not show it then
    return answer;
}

// ---- The actions. Their errors are sentences for the page.

Result<void> checkAgain(Frame& frame, const Visit& visit, std::string_view password) {
    // A session isn't enough for these actions. The attempt goes through the same CheckPassword as
    // a sign-in, so wrong guesses here count towards a wait too.
    const auto verdict = frame.CheckPassword(visit, password);
    if (verdict.Passed) return {};
    if (verdict.Blocked()) return Error(TryLater(verdict));
    frame.Config.Logf("ui: wrong password from " + visit.Client());
    return Error("That isn't the password.");
}

// "Kitchen Pi #2" gives "kitchen-pi-2".
std::string slug(std::string_view name) {
    // Keeps a-z and 0-9 and turns each run of other bytes into one hyphen, with none at the start
    // or end. For " Küche Pi #2"" it gives k-che-pi-2: the space is dropped because text is still
    // empty, the two bytes of ü make one hyphen, and the hyphen of the quote is popped. So a name
    // can't break the quoted file name in the download's header.
    std::string text;
    for (const char c : LowerCase(name)) {
        if ((c >= 'a' && c <= 'z') || (c >= '0' && c <= '9')) {
            text += c;
        } else if (!text.empty() && text.back() != '-') {
            text += '-';
        }
    }
    if (text.ends_with('-')) text.pop_back();
    // Nothing is left of a name without such characters, for example one in Cyrillic.
    return text.empty() ? "helper" : text;
}

std::string dateText(const zone::Civil& at) {
    return Format("{:04}-{:02}-{:02}", at.Year, at.Month, at.Day);
}

Result<Snapshot> take(Frame& frame, Visit& visit) {
    const auto& config = frame.Config;
    TRY(checkAgain(frame, visit, visit.Value("password")));
    auto taken = snapshot::Take(config.Dir, config.Name, config.Version, config.Now());
    if (!taken) return Wrap("Couldn't take a snapshot", taken.error());
    return taken;
}

Result<std::vector<http::FormPart>> readUpload(Visit& visit) {
    TRY(visit.ReadBody());
    return http::PostedParts(visit.Request);
}

// The write to the folder comes last, after parsing and the optional check, so a refused file
// leaves things as they were. Stage itself refuses while another restore waits.
Result<Snapshot> stage(const Config& config, std::string_view file) {
    TRY(auto uploaded, snapshot::Parse(AsBytes(file)));
    if (config.CheckSnapshot) TRY(config.CheckSnapshot(uploaded));
    TRY(snapshot::Stage(config.Dir, uploaded));
    return uploaded;
}

// The password is a part of the upload, so the body has to be read before it can be checked. An
// oversized file is therefore reported as such even with a wrong password.
Result<Snapshot> restore(Frame& frame, Visit& visit) {
    const auto parts = readUpload(visit);
    if (!parts) return Error("That file is too big for a snapshot, or didn't arrive whole.");
    // A missing part reads as an empty one, so it falls to the checks below.
    const auto part = [&](std::string_view name) {
        const auto found = std::ranges::find(*parts, name, &http::FormPart::Name);
        return found == parts->end() ? http::FormPart() : *found;
    };
    TRY(checkAgain(frame, visit, part("password").Content));
    const auto file = part("file");
    // A browser posts the part with an empty file name when no file was chosen.
    if (file.FileName.empty()) return Error("Choose a snapshot file first.");
    auto staged = stage(frame.Config, file.Content);
    if (!staged) return Errorf("Nothing changed: {}.", staged.error());
    return staged;
}

}  // namespace

http::Response SnapshotPage(Frame& frame, Visit&) { return draw(frame, {}); }

http::Response SnapshotDownload(Frame& frame, Visit& visit) {
    const auto taken = take(frame, visit);
    if (!taken) return fail(frame, visit, taken.error());
    frame.Config.Logf("ui: snapshot taken from {} ({} files)", visit.Client(), taken->Files.size());
    const auto at = zone::Zone().At(taken->Created);
    // Gives, for instance, tarnwel-helper-k-che-pi-2-2026-10-17-1941.json; the time has no colon,
    // which some file systems refuse.
    const auto name = Format("tarnwel-helper-{}-{}-{:02}{:02}.json", slug(frame.Config.Name),
                             dateText(at), at.Hour, at.Minute);
    return Download(name, "application/json", json::Encode(*taken, json::Indented) + "\n");
}

http::Response SnapshotRestore(Frame& frame, Visit& visit) {
    const auto staged = restore(frame, visit);
    if (!staged) return fail(frame, visit, staged.error());
    const auto at = zone::Zone().At(staged->Created);
    frame.Config.Logf(
        "ui: restore of a snapshot from {} {:02}:{:02} staged from {} ({} files); it takes "
        "effect at the next start",
        dateText(at), at.Hour, at.Minute, visit.Client(), staged->Files.size());
    // The restore is staged by now, so draw puts its card first, with these facts above the
    // restart button.
    return draw(frame,
                {.Flash = "The snapshot is ready. It takes effect when the helper restarts."},
                facts(*staged));
}

http::Response SnapshotCancel(Frame& frame, Visit& visit) {
    const auto dropped = snapshot::Unstage(frame.Config.Dir);
    if (dropped) frame.Config.Logf("ui: staged restore dropped from " + visit.Client());
    auto answer = dropped ? draw(frame, {.Flash = "The restore is off; nothing changed."})
                          : fail(frame, visit, dropped.error());
    // Keeps the path of the action out of the address bar, where a reload would ask for it with
    // GET. It is set after a failure too.
    answer.Headers.Add("HX-Replace-Url", "/snapshot");
    return answer;
}

}  // namespace tarnwel::ui::pages
