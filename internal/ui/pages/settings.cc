/*
 * Draws and saves the helper's settings, both on their own page and in the wizard that leads a new
 * owner from the settings over a restart to pairing. Both go through one form object, which starts
 * from the values of the next start, lays the posted fields over them, and notes what is wrong. If
 * anything is, the same object is drawn again, so that nothing typed is lost; otherwise the
 * changed options are saved. The list of settings drives reading, checking and drawing alike. The
 * values in force are shown beside the form and help to tell how many accessories a change would
 * take from Home.
 */
#include <algorithm>
#include <functional>
#include <map>
#include <utility>

#include "base/join.h"
#include "base/plural.h"
#include "internal/ui/form/file.h"
#include "internal/ui/form/form.h"
#include "internal/ui/pages/pages.h"
#include "platform/http/router.h"
#include "platform/zone/zone.h"

namespace tarnwel::ui::pages {
namespace {

using html::Write;
using look::Button;
using look::Card;
using look::Draw;
using look::Fact;

// A setting without a label has no place in the form, and Read skips it too. One that needs the
// updater is hidden where there is none; as its field is then never drawn, a browser posts nothing
// for it and it keeps its value.
bool isShown(const Setting& setting, const Config& config) {
    return !setting.Label.empty() && (!setting.NeedsUpdater || config.Update);
}

// A list to choose from, or a field to type into.
Markup textInput(const Setting::Text& text, const look::Field& field) {
    auto choices = text.Choices == nullptr ? std::vector<std::string>() : text.Choices();
    if (choices.empty()) return look::Draw(field);
    const auto& now = field.Value;
    // A saved value that the list lacks is added to it. Otherwise no option would be selected, the
    // browser would fall back on the first one, and saving any other setting would also clear this
    // one.
    if (!now.empty() && std::ranges::count(choices, now) == 0) choices.push_back(now);
    return look::Select(field, look::Option("", "This computer’s own", now.empty()) +=
                               look::Each(choices, [&](const std::string& choice) {
                                   return look::Option(choice, choice, choice == now);
                               }));
}

// The helper's settings as a form, on the settings page and in the wizard. Its fields are named as
// the options are. Those that the command line gave are shown, but neither read nor saved. Others
// are only saved when the person has changed them: the home app may have asked for more accessories
// while the page was open.
class helperForm {
public:
    // Keeps a reference to the frame's Config, so the form must not outlive the frame.
    explicit helperForm(const Frame& frame)  // with the settings of the next start
        : config(frame.Config), saved(frame.Next().Values), values(saved) {}

    // Takes what was posted, and says whether all of it is sound. Fewer accessories must be
    // confirmed: Home forgets the rest.
    bool Read(const http::Form& posted) {
        // Meant to be called once on a new form, because problems and changes add up and are not
        // cleared.
        confirmed = posted.Has(confirmName);
        for (const auto& setting : AllSettings()) {
            if (setting.Label.empty() || config.Locked.contains(setting.Option)) continue;
            // This comes before the checks, which look at the values it fills in. If a number
            // can't be parsed, the value stays as saved, and the problem noted in read() is what
            // stops the saving.
            read(setting, posted);
            if (!setting.Fits(values)) problems[setting.Option] = setting.Problem;
            // With 8 accessories saved and running, a new value of 5 gives 3, which needs
            // confirming. Zero or less means that Home loses none.
            const int gone = leaving(setting);
            if (problems.contains(setting.Option) || gone <= 0) continue;
            // Set even if the loss is confirmed already, so that the ticked box is drawn again
            // when another field sends the form back.
            asks = true;
            if (confirmed) continue;
            problems[setting.Option] = Format("{} would leave Home. Confirm that below.",
                                              Plural(gone, "accessory", "accessories"));
        }
        // As the database spells it, not as it was typed.
        if (const auto zone = zone::Zone::Load(values.TimeZone)) values.TimeZone = zone->Name();
        return problems.empty();
    }

    // Checks nothing itself, so call it only after Read has returned true. An error means that the
    // saving failed. A success can still carry texts, which tell what was damaged in the old file.
    Result<std::vector<std::string>> Save() const {
        return SaveValues(config.Dir, values, changed, config.Logf);
    }

    // For within a <form>.
    Markup Fields() const {
        return fields([](const Setting&) { return true; }) += confirmation();
    }

    // The same, with only a new owner's choices in sight.
    Markup FirstFields() const {
        const auto isLater = [](const Setting& setting) { return !setting.First; };
        // A problem in the folded part opens it. Otherwise the person would be told to check the
        // marked settings and see none.
        const bool open = std::ranges::any_of(AllSettings(), [&](const Setting& setting) {
            return isLater(setting) && problems.contains(setting.Option);
        });
        return Write(
            R"({}<details id="more-settings"{}><summary>More settings</summary>{}</details>{})",
            fields(&Setting::First), look::When(open, Markup(" open")), fields(isLater),
            confirmation());
    }

private:
    Markup fields(const std::function<bool(const Setting&)>& wanted) const {
        std::vector<std::pair<std::string, Markup>> groups;
        for (const auto& setting : AllSettings()) {
            if (!wanted(setting) || !isShown(setting, config)) continue;
            // A new group begins whenever the title differs from that of the setting before.
            // Settings of one group must therefore stand together in the list, or its title
            // appears twice.
            if (groups.empty() || groups.back().first != setting.Group) {
                groups.emplace_back(setting.Group, Markup());
            }
            groups.back().second += draw(setting);
        }
        return look::Each(groups,
                          [](const auto& group) { return drawn(group.first, group.second); });
    }

    static Markup drawn(std::string_view title, const Markup& inputs) {
        return Write(R"(<fieldset class="group"><legend>{}</legend>{}</fieldset>)", title, inputs);
    }

    Markup confirmation() const {
        // The box appears once Read has found a loss, so a newly opened page doesn't have it.
        if (!asks) return {};
        return drawn("Fewer accessories",
                     look::Checkbox({.Name = confirmName,
                                     .Label = "Take the last ones out of Home",
                                     .Help = "Automations that use them stop working."},
                                    confirmed));
    }

    // Posted among the options' own names, so no option may be called this.
    static constexpr const char* confirmName = "confirm";

    // How many accessories Home loses by this setting's new value. It has none before the wizard is
    // finished.
    int leaving(const Setting& setting) const {
        // Home can lose only what is both saved and running. With 12 saved but 8 running, going to
        // 8 loses none and going to 5 loses 3. With 5 saved and 8 still running, keeping 5 gives
        // 0, as that step down was saved before. Options that aren't counts give 0 as well.
        const auto counts = helper::countOptions();
        const auto count =
            std::ranges::find(counts, std::string_view(setting.Option), &helper::countOption::Name);
        if (count == counts.end() || !config.Store.WizardDone()) return 0;
        const auto of = count->Count;
        return std::min(saved.*of, config.Running.*of) - values.*of;
    }

    void read(const Setting& setting, const http::Form& posted) {
        const auto* const option = setting.Option;
        // A field that wasn't posted leaves its setting alone; it isn't taken as empty or off.
        if (!posted.Has(option)) return;
        // The last value counts, because a ticked box posts its "0" first and its own value after
        // that.
        const std::string typed(Trim(posted.Last(option)));
        const auto shown = form::ShownName(option);
        // Compares with what the page showed when it was drawn, not with what is saved now. If it
        // showed 8 and 20 has been saved since, an untouched 8 is no change and the 20 stays. A
        // form without the hidden value counts each field it carries as changed.
        if (posted.Has(shown) && posted.Get(shown) == typed) return;
        changed.emplace_back(option);
        if (const auto* const text = std::get_if<Setting::Text>(&setting.Value)) {
            values.*text->Of = typed;
        } else if (const auto* const box = std::get_if<Setting::Box>(&setting.Value)) {
            values.*box->Of = !typed.empty() && typed != "0";
        } else if (const auto number = ParseNumber<int>(typed)) {
            values.*std::get<Setting::Number>(setting.Value).Of = *number;
        } else {
            // The typed text is kept apart, since the value is an int and can't hold it. draw()
            // puts it back into the field.
            mistyped[option] = typed;
            problems[option] = "A number.";
        }
    }

    Markup draw(const Setting& setting) const {
        const bool locked = config.Locked.contains(setting.Option);
        look::Field field{.Name = setting.Option,
                          .Label = setting.Label,
                          .Help = setting.Hint,
                          .LockedBy = locked ? setting.Option : ""};
        if (problems.contains(field.Name)) field.Problem = problems.at(field.Name);
        // Before the field comes what it posts while nobody touches it.
        const auto after = [&](const std::string& untouched, const Markup& drawn) {
            // The hidden value comes from saved, never from the values just typed. Say 4 is saved,
            // 9 is typed, and another field is wrong: the form comes back with 9 in the field and
            // 4 hidden, so the next post still sees a change. With 9 in both, it would be dropped.
            // A locked field needs none of this, as Read skips it.
            return look::When(!locked, look::Hidden(form::ShownName(field.Name), untouched)) +=
                   drawn;
        };

        if (const auto* const box = std::get_if<Setting::Box>(&setting.Value)) {
            // A box that isn't ticked posts nothing, so this "0" comes before it.
            return after(saved.*box->Of ? "1" : "0",
                         look::When(!locked, look::Hidden(field.Name, "0")) +=
                         look::Checkbox(field, values.*box->Of));
        }
        if (const auto* const text = std::get_if<Setting::Text>(&setting.Value)) {
            field.Value = values.*text->Of;
            field.Attributes = text->Attributes;
            return after(saved.*text->Of, textInput(*text, field));
        }
        const auto& number = std::get<Setting::Number>(setting.Value);
        if (mistyped.contains(field.Name)) {
            field.Value = mistyped.at(field.Name);  // a field for numbers wouldn't show it
        } else {
            // The limits let the browser object early, but Read checks again, since a post need
            // not come from this form.
            field.Value = std::to_string(values.*number.Of);
            field.Type = "number";
            field.Attributes = Write(R"(required min="{}" max="{}")", number.Min, number.Max);
        }
        return after(std::to_string(saved.*number.Of), look::Draw(field));
    }

    const Config& config;
    // What was saved when this form was made, and the measure for changes and losses. It must be
    // declared before values, which is copied from it, because members are initialized in the
    // order of their declaration.
    const Values saved;
    Values values;
    bool asks = false;  // whether Home may lose accessories
    bool confirmed = false;
    // Filled as soon as a field differs from what was shown, even if its text then proves wrong.
    // That does no harm as long as Save waits for a sound Read.
    std::vector<std::string> changed;             // options
    std::map<std::string, std::string> problems;  // by option
    std::map<std::string, std::string> mistyped;  // what came in place of a number
};

// ---- The page "Settings"

Markup runningCard(const Config& config) {
    // These are the values this run works with, which differ from the form's while saved changes
    // wait for a restart.
    const auto& now = config.Running;
    const auto api = config.Status().API;
    auto facts = Fact("Name in Home", now.Name);
    facts += Fact("Time zone", now.TimeZone.empty() ? "the system's" : now.TimeZone);
    facts +=
        Fact("Timers · alerts · ranges", Format("{} · {} · {}", now.Timers, now.Alerts, now.Dates));
    facts += Fact("HomeKit bridge", now.Bridge ? Format("on, TCP port {}", now.BridgePort) : "off");
    facts += Fact("Discovery", now.Discover ? "on" : "off");
    // Shows that it is on, but not the address: whoever knows an ntfy topic can usually read it.
    if (!now.Ntfy.empty()) facts += Fact("ntfy", "on");
    facts += Fact("Settings API", api.empty() ? "off" : api);
    return Draw(Card{.Title = "Running now"}, Write(R"(<dl class="facts">{}</dl>)", facts));
}

Markup formCard(const helperForm& form) {
    return Write(R"(<form class="card major" method="post" action="/settings">{}
<div class="row">{}<small>Takes effect when the helper next starts.</small></div></form>)",
                 form.Fields(), Draw(Button{.Label = "Save", .Busy = "Saving…"}));
}

Markup filesCard(const Config& config) {
    const auto rows = look::Each(config.Files, [&](const cards::ConfigFile& description) {
        const form::File file(description, config.BridgeDir);
        // A file that isn't offered adds no row, and if no row is left the whole card is dropped.
        if (!file.Offered()) return Markup();
        return Write(
            R"(<li class="split"><div><a href="/files/{}">{}</a><br><small><code>{}</code></small></div>{}</li>)",
            http::EscapePath(description.Name), description.Title, description.Name,
            file.Exists() ? look::Pill("on", look::Tone::Ok) : look::Pill("none", look::Tone::Off));
    });
    if (rows.IsEmpty()) return {};
    return Draw(Card{.Title = "Device files"}, Write(R"(<ul class="list">{}</ul>)", rows));
}

Markup head(const Config& config) {
    const Markup locks =
        Markup(" Those marked “set by” come from the command line, which wins over this page.");
    // Looks only at settings that are shown, or the sentence could speak of marks that are nowhere
    // on the page.
    const bool hasLocked = std::ranges::any_of(AllSettings(), [&](const Setting& setting) {
        return isShown(setting, config) && config.Locked.contains(setting.Option);
    });
    return look::Head(
        "Settings",
        Write(
            R"(<p class="lead">They are saved in <code>{}</code> and used from the next start.{}</p>)",
            SettingsFile, look::When(hasLocked, locks)));
}

// Callers pass a Page to hand over an error, a notice or an offer to restart. Title, tab, head and
// banner are set here and replace whatever it had.
http::Response render(const Frame& frame, const helperForm& form, Page page = {}) {
    const auto& config = frame.Config;
    page.Title = "Settings";
    page.Tab = Tab::Settings;
    page.Head = head(config);
    page.UpdateBanner = false;
    return frame.Render(
        page, Write(R"(<div class="cards tops">{}<div class="stack minor">{}{}{}{}</div></div>)",
                    formCard(form), runningCard(config), UpdateCard(frame), filesCard(config),
                    Draw(Card{.Title = "Accounts"}, Accounts(config))));
}

// ---- The wizard

struct step {
    // Stands in the address and in the posted "step", and is what WizardPage and WizardPost
    // compare with.
    const char* Name;
    const char* Label;

    std::string Address() const { return Format("/wizard?step={}", Name); }
};

constexpr step helperStep{"helper", "Helper"};
constexpr step applyStep{"apply", "Apply"};
constexpr step pairStep{"pair", "Pair"};

http::Response renderStep(const Frame& frame, const step& current, const Markup& content,
                          const std::string& error) {
    Markup steps;
    // The current step is recognized by its address in memory, so callers must pass one of these
    // three constants and not a copy.
    for (const auto* step : {&helperStep, &applyStep, &pairStep}) {
        steps +=
            Write(R"(<li><a href="{}"{}>{}</a></li>)", step->Address(),
                  look::When(step == &current, Markup(R"( aria-current="step")")), step->Label);
    }
    const auto head = look::Head("Set up", {}, Write(R"(<ol class="progress">{}</ol>)", steps));
    return frame.Render({.Title = "Set up", .Error = error, .Head = head},
                        frame.RestoreNotice() += content);
}

http::Response helperPage(const Frame& frame, const helperForm& form,
                          const std::string& error = "") {
    const auto content = Write(R"(<form class="card first" method="post" action="/wizard">
<p>The helper adds timers, alerts and more of your devices to the Home app. This is enough to begin with:</p>{}{}
<div class="row">{}<small>All of this can be changed later, under Settings.</small></div></form>)",
                               look::Hidden("step", helperStep.Name), form.FirstFields(),
                               Draw(Button{.Label = "Next", .Busy = "Saving…"}));
    return renderStep(frame, helperStep, content, error);
}

http::Response applyPage(const Frame& frame) {
    // A restart is offered only if the saved settings differ from the running ones in a way that
    // needs it. Both the restart and "Skip" lead on to pairing.
    const auto content =
        frame.Next().Pending
            ? Write(R"({}<div class="row">{}{}</div>)",
                    look::Empty("rotate-cw", "Apply the settings",
                                Markup("The helper runs with these settings once it restarts.")),
                    frame.RestartButton({.Next = pairStep.Address()}),
                    look::LinkButton("Skip", pairStep.Address(), look::Style::Secondary))
            : Write(R"({}<div class="row">{}</div>)",
                    look::Empty("check", "Nothing to apply",
                                Markup("The helper runs with these settings already.")),
                    look::LinkButton("Next", pairStep.Address()));
    return renderStep(frame, applyStep,
                      Write(R"(<section class="card centered">{}</section>)", content), "");
}

http::Response pairPage(const Frame& frame, const std::string& error = "") {
    const auto instructions = Markup(R"(<ol class="steps">
<li>Show a setup code below.</li>
<li>In the Home app, tap <b>+</b> and <b>Add Accessory</b>, and scan the code. On the phone that shows this page, choose <b>More options</b> there and type it.</li>
<li>Home calls the accessory uncertified. Choose <b>Add Anyway</b>.</li>
</ol>)");
    const auto content = Write(
        R"({}{}<form class="row" method="post" action="/wizard">{}{}<small>You can also pair later, under Pairing.</small></form>)",
        Draw(Card{.Title = "Pair with Apple Home"}, instructions), PairingForWizard(frame),
        look::Hidden("step", "finish"), Draw(Button{.Label = "Go to the dashboard"}));
    return renderStep(frame, pairStep, content, error);
}

}  // namespace

http::Response SettingsPage(Frame& frame, Visit&) { return render(frame, helperForm(frame)); }

http::Response SettingsPost(Frame& frame, Visit& visit) {
    // The form has to be read before anything posted can be looked at.
    if (const auto read = visit.ReadForm(); !read) return http::BodyRefused(read.error());
    helperForm form(frame);
    if (!form.Read(visit.Form()))
        return render(frame, form, {.Error = "Not saved. Check the marked settings."});
    const auto faults = form.Save();
    if (!faults) return render(frame, form, {.Error = faults.error().Text()});

    frame.Config.Logf("ui: settings saved");
    Page page{.Flash = "Saved."};
    // Asked after saving, so that it takes the new values into account. Posting the running values
    // again brings no talk of a restart.
    if (frame.Next().Pending) {
        page.Flash += " They take effect when the helper restarts.";
        page.Restart = RestartOffer{.Next = "/settings"};
    }
    // The settings are saved at this point, so this stands beside "Saved." and doesn't replace it.
    if (!faults->empty()) {
        page.Error = Format(
            "{} was damaged ({}), so check that the other settings are still right. The old "
            "file is kept as {}.bad.",
            SettingsFile, JoinTexts(*faults, ", "), SettingsFile);
    }
    // A new form, built from what has just been saved. The old one would still hide the former
    // values in its fields, and the next post would be compared with those.
    return render(frame, helperForm(frame), std::move(page));
}

http::Response WizardPage(Frame& frame, Visit& visit) {
    // An unknown or missing step gets the first page. The steps can be opened in any order;
    // nothing here demands that the earlier ones are done.
    const auto step = visit.Value("step");
    if (step == applyStep.Name) return applyPage(frame);
    if (step == pairStep.Name) return pairPage(frame);
    return helperPage(frame, helperForm(frame));
}

http::Response WizardPost(Frame& frame, Visit& visit) {
    if (const auto read = visit.ReadForm(); !read) return http::BodyRefused(read.error());
    const auto step = visit.Value("step");
    if (step == "finish") {
        // From here on, leaving() counts accessories, so later cuts must be confirmed. If this
        // can't be stored, the person stays on the pairing page and sees why.
        const auto done = frame.Config.Store.SetWizardDone();
        return done ? visit.Redirect("/") : pairPage(frame, done.error().Text());
    }
    if (step != helperStep.Name) return visit.Redirect("/wizard");

    helperForm form(frame);
    if (!form.Read(visit.Form())) return helperPage(frame, form, "Check the marked settings.");
    const auto saved = form.Save();
    // Answering with a redirect means that reloading the next page doesn't post the settings
    // again.
    return saved ? visit.Redirect(applyStep.Address())
                 : helperPage(frame, form, saved.error().Text());
}

}  // namespace tarnwel::ui::pages
