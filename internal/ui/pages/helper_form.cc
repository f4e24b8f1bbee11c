#include "internal/ui/pages/helper_form.h"

#include <utility>

#include "internal/ui/form/form.h"

namespace tarnwel::ui::pages {

using html::Write;

// One field. It has a text, a number or a box.
struct HelperForm::setting {
    const char* Option;
    const char* Label;
    const char* Help = "";

    std::string Values::*Text = nullptr;
    html::Literal Attributes = "";

    int Values::*Number = nullptr;
    int Min = 0;
    int Max = 0;

    bool Values::*Box = nullptr;

    bool Optional = false;  // a form that doesn't carry it leaves it as it is

    // What the field posts with these values while nobody touches it.
    std::string Untouched(const Values& values) const {
        if (Text != nullptr) return values.*Text;
        if (Number != nullptr) return std::to_string(values.*Number);
        if (values.*Box) return "1";
        return Optional ? "0" : "";
    }
};

struct HelperForm::group {
    const char* Title;
    std::vector<setting> Settings;
    bool NeedsUpdater = false;
};

const std::vector<HelperForm::group>& HelperForm::groups() {
    static const auto all = [] {
        const auto count = [](int helper::Counts::*of, const char* label, const char* help) {
            const auto& option = helper::countOption::Of(of);
            return setting{.Option = option.Name,
                           .Label = label,
                           .Help = help,
                           .Number = of,
                           .Max = option.Max};
        };
        std::vector<setting> more;
        for (const auto& kind : moreKinds) {
            more.push_back(count(kind.Of, kind.Label, kind.Hint));
            more.back().Optional = true;
        }
        return std::vector<group>{
            {"The helper",
             {{.Option = "name",
               .Label = "Name in Home",
               .Text = &Values::Name,
               .Attributes = R"(required maxlength="32")"},
              {.Option = "tz",
               .Label = "Time zone",
               .Help = "Such as Europe/Berlin. Empty for this computer’s own.",
               .Text = &Values::TimeZone,
               .Attributes = R"(spellcheck="false")"}}},
            {"Timers, alerts and date ranges",
             {count(&Values::Timers, "Timers", "One for each wait in a rule."),
              count(&Values::Alerts, "Alerts", "One for each message."),
              count(&Values::Dates, "Date ranges", "For “only in December”.")}},
            {"Modes, numbers and more", more},
            {"HomeKit bridge and discovery",
             {{.Option = "bridge",
               .Label = "Run the HomeKit bridge",
               .Help = "It brings devices into Home that can’t get there by themselves.",
               .Box = &Values::Bridge},
              {.Option = "discover",
               .Label = "Look for devices at the start and every 6 hours",
               .Box = &Values::Discover},
              {.Option = "bridge-port",
               .Label = "Bridge TCP port",
               .Number = &Values::BridgePort,
               .Max = MaxPort},
              {.Option = "camera-picture",
               .Label = "Minutes to keep a battery camera’s picture",
               .Help = "Then the camera is woken for a new one.",
               .Number = &Values::CameraPicture,
               .Max = MaxCameraPicture,
               .Optional = true}}},
            {"Graphs",
             {{.Option = "history-hours",
               .Label = "Hours to keep",
               .Help = "Up to 168, a week.",
               .Number = &Values::HistoryHours,
               .Min = 1,
               .Max = MaxHistoryHours,
               .Optional = true}}},
            {"Updates",
             {{.Option = "check-updates",
               .Label = "Look for a newer version once a day",
               .Box = &Values::CheckUpdates,
               .Optional = true}},
             true},
        };
    }();
    return all;
}

HelperForm::HelperForm(const Frame& frame)
    : config(frame.Config), saved(frame.Next().Values), values(saved) {}

std::vector<HelperForm::setting> HelperForm::editable() const {
    std::vector<setting> found;
    for (const auto& group : groups()) {
        for (const auto& setting : group.Settings) {
            if (!config.Locked.contains(setting.Option)) found.push_back(setting);
        }
    }
    return found;
}

void HelperForm::read(const setting& setting, const http::Form& posted) {
    if (setting.Optional && !posted.Has(setting.Option)) return;
    // An empty box sends nothing, so an optional one comes after a hidden "0".
    const std::string text(Trim(posted.Last(setting.Option)));
    const auto shown = form::ShownName(setting.Option);
    if (posted.Has(shown) && posted.Get(shown) == text) return;
    changed.emplace_back(setting.Option);
    if (setting.Text != nullptr) {
        values.*setting.Text = text;
    } else if (setting.Box != nullptr) {
        values.*setting.Box = !text.empty() && text != "0";
    } else if (const auto number = ParseNumber<int>(text)) {
        values.*setting.Number = *number;
    } else {
        mistyped[setting.Option] = text;
        problems[setting.Option] = "A number.";
    }
}

bool HelperForm::Read(const http::Form& posted) {
    const auto settings = editable();
    for (const auto& setting : settings) read(setting, posted);

    auto faults = values.Check();
    // In the file 0 stands for the usual hours; nobody who types it means that.
    if (posted.Has("history-hours") && values.HistoryHours == 0) {
        faults["history-hours"] = Format("1 to {} hours (a week).", MaxHistoryHours);
    }
    for (const auto& setting : settings) {
        if (faults.contains(setting.Option)) problems[setting.Option] = faults[setting.Option];
    }
    return problems.empty();
}

Result<std::vector<std::string>> HelperForm::Save() const {
    return SaveValues(config.Dir, values, changed, config.Logf);
}

Markup HelperForm::draw(const setting& setting) const {
    const bool locked = config.Locked.contains(setting.Option);
    look::Field field{.Name = setting.Option,
                      .Label = setting.Label,
                      .Help = setting.Help,
                      .LockedBy = locked ? setting.Option : "",
                      .Attributes = setting.Attributes};
    if (problems.contains(field.Name)) field.Problem = problems.at(field.Name);

    auto drawn =
        look::When(!locked, look::Hidden(form::ShownName(field.Name), setting.Untouched(saved)));
    if (setting.Box != nullptr) {
        drawn += look::When(setting.Optional && !locked, look::Hidden(field.Name, "0"));
        return drawn += look::Checkbox(field, values.*setting.Box);
    }
    if (setting.Text != nullptr) {
        field.Value = values.*setting.Text;
    } else if (mistyped.contains(field.Name)) {
        field.Value = mistyped.at(field.Name);  // a field for numbers wouldn't show it
    } else {
        field.Value = std::to_string(values.*setting.Number);
        field.Type = "number";
        field.Attributes = Write(R"(required min="{}" max="{}")", setting.Min, setting.Max);
    }
    return drawn += look::Draw(field);
}

Markup HelperForm::Fields() const {
    return look::Each(groups(), [&](const group& group) {
        if (group.NeedsUpdater && !config.Update) return Markup();
        return Write(R"(<fieldset class="group"><legend>{}</legend>{}</fieldset>)", group.Title,
                     look::Each(group.Settings, [&](const setting& one) { return draw(one); }));
    });
}

}  // namespace tarnwel::ui::pages
