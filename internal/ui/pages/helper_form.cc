/*
 * Turns the table of settings into a form, and a posted form back into settings to save. Each
 * field travels with a hidden copy of the saved value it was drawn from, by which Read tells
 * edited fields from untouched ones. Read comes before Save, and after a refusal Fields draws what
 * was typed, with the problems.
 */
#include "internal/ui/pages/helper_form.h"

#include <utility>

#include "internal/ui/form/form.h"

namespace tarnwel::ui::pages {

using html::Write;

HelperForm::HelperForm(const Frame& frame)
    : config(frame.Config), saved(frame.Next().Values), values(saved) {}

void HelperForm::read(const Setting& setting, const http::Form& posted) {
    const auto* const option = setting.Option;
    const auto* const box = std::get_if<Setting::Box>(&setting.Value);
    // An empty box sends nothing, so one that not every form has comes after a hidden "0".
    if (!posted.Has(option) && (box == nullptr || setting.NeedsUpdater)) return;
    // The last value counts: a ticked box sends its own after the hidden "0".
    const std::string typed(Trim(posted.Last(option)));
    const auto shown = form::ShownName(option);
    // An untouched field must not undo a newer change. If the page showed 80 and 81 was saved
    // since, a posted 80 leaves the 81.
    if (posted.Has(shown) && posted.Get(shown) == typed) return;
    changed.emplace_back(option);
    if (const auto* const text = std::get_if<Setting::Text>(&setting.Value)) {
        values.*text->Of = typed;
    } else if (box != nullptr) {
        values.*box->Of = !typed.empty() && typed != "0";
    } else if (const auto number = ParseNumber<int>(typed)) {
        values.*std::get<Setting::Number>(setting.Value).Of = *number;
    } else {
        // The number keeps its old value, and draw shows the typed text again.
        mistyped[option] = typed;
        problems[option] = "A number.";
    }
}

bool HelperForm::Read(const http::Form& posted) {
    for (const auto& setting : AllSettings()) {
        if (setting.Label.empty() || config.Locked.contains(setting.Option)) continue;
        read(setting, posted);
        // Untouched settings are checked too. Fits sees all values, but those of later settings
        // haven't been read yet.
        if (!setting.Fits(values)) problems[setting.Option] = setting.Problem;
    }
    return problems.empty();
}

Result<std::vector<std::string>> HelperForm::Save() const {
    // Passes on which options changed, so call it only after Read returned true.
    return SaveValues(config.Dir, values, changed, config.Logf);
}

Markup HelperForm::draw(const Setting& setting) const {
    const bool locked = config.Locked.contains(setting.Option);
    look::Field field{.Name = setting.Option,
                      .Label = setting.Label,
                      .Help = setting.Hint,
                      .LockedBy = locked ? setting.Option : ""};
    if (problems.contains(field.Name)) field.Problem = problems.at(field.Name);
    // Before the field comes what it posts while nobody touches it.
    const auto after = [&](const std::string& untouched, const Markup& drawn) {
        // This is the saved value even when a refused one is drawn; otherwise the next post would
        // take the typed value for untouched.
        return look::When(!locked, look::Hidden(form::ShownName(field.Name), untouched)) += drawn;
    };

    if (const auto* const box = std::get_if<Setting::Box>(&setting.Value)) {
        const auto* const empty = setting.NeedsUpdater ? "0" : "";
        return after(saved.*box->Of ? "1" : empty,
                     look::When(*empty != 0 && !locked, look::Hidden(field.Name, empty)) +=
                     look::Checkbox(field, values.*box->Of));
    }
    if (const auto* const text = std::get_if<Setting::Text>(&setting.Value)) {
        field.Value = values.*text->Of;
        field.Attributes = text->Attributes;
        return after(saved.*text->Of, look::Draw(field));
    }
    const auto& number = std::get<Setting::Number>(setting.Value);
    // Drawn as plain text, since browsers leave a number field blank if its value is no number.
    if (mistyped.contains(field.Name)) {
        field.Value = mistyped.at(field.Name);  // a field for numbers wouldn't show it
    } else {
        field.Value = std::to_string(values.*number.Of);
        field.Type = "number";
        field.Attributes = Write(R"(required min="{}" max="{}")", number.Min, number.Max);
    }
    return after(std::to_string(saved.*number.Of), look::Draw(field));
}

Markup HelperForm::Fields() const {
    std::vector<std::pair<std::string, Markup>> groups;
    for (const auto& setting : AllSettings()) {
        if (setting.Label.empty() || (setting.NeedsUpdater && !config.Update)) continue;
        // Only neighbours share a group: settings of groups A, B, A would make three fieldsets.
        if (groups.empty() || groups.back().first != setting.Group) {
            groups.emplace_back(setting.Group, Markup());
        }
        groups.back().second += draw(setting);
    }
    return look::Each(groups, [](const auto& group) {
        return Write(R"(<fieldset class="group"><legend>{}</legend>{}</fieldset>)", group.first,
                     group.second);
    });
}

}  // namespace tarnwel::ui::pages
