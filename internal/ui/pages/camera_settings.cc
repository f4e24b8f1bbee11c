#include "internal/ui/pages/camera_settings.h"

#include "base/text.h"
#include "internal/ui/form/form.h"
#include "internal/ui/pages/controls.h"

namespace tarnwel::ui::pages {
namespace {

using cards::CameraSetting;
using cards::Control;
using look::Tone;

constexpr std::string_view blockID = "camera-settings";

Markup input(const CameraSetting& setting) {
    look::Field field{.Name = setting.Key, .Label = setting.Label, .Help = setting.Help};
    switch (setting.Kind) {
        case Control::Check:
            // A box that isn't ticked sends nothing, so "0" goes first and the last value counts.
            return html::Write("{}{}", look::Hidden(setting.Key, "0"),
                               look::Checkbox(field, setting.Value == "1"));
        case Control::Action: return look::Checkbox(field, false);
        case Control::Choice: return look::Select(field, Options(setting.Choices, setting.Value));
        case Control::Number: break;
    }
    field.Type = "number";
    field.Value = setting.Value;
    field.Help = Trim(Format("From {} to {}. {}", setting.Min, setting.Max, setting.Help));
    field.Attributes = html::Write(R"(required min="{}" max="{}")", setting.Min, setting.Max);
    return Draw(field);
}

Markup control(const CameraSetting& setting) {
    return look::Hidden(form::ShownName(setting.Key), setting.Value) += input(setting);
}

// Settings of one group that follow each other share an entry.
Markup groups(const std::vector<CameraSetting>& settings) {
    Markup all;
    for (auto at = settings.begin(); at != settings.end();) {
        const auto& group = at->Group;
        Markup controls;
        for (; at != settings.end() && at->Group == group; ++at) controls += control(*at);
        all += Group(group, html::Write(R"(<div class="columns">{}</div>)", controls));
    }
    return all;
}

http::Response answer(const std::string& path, Markup notice,
                      const std::vector<CameraSetting>& settings) {
    if (settings.empty()) return Fragment(notice += TryAgain(path + "/read", blockID));
    auto content = groups(settings);
    content += SubmitRow(
        {.Label = "Save in the camera", .Busy = "Saving in the camera…", .ID = "camera-save"},
        "Talking to the camera. This can take up to a minute.");
    return Fragment(notice += CameraForm(path, blockID, content, Scroll::ToTop));
}

Markup failed(const CameraSettingsBlock& block, std::string_view what, const Error& error) {
    block.Config.Logf("ui: {} settings: {}", block.Name, error);
    return look::Notice(Tone::Bad, Format("{}: {}", what, error));
}

Markup written(const CameraSettingsBlock& block, const Visit& visit,
               const cards::CameraAnswer& outcome) {
    if (outcome.Failure)
        return failed(block, "Couldn't change the camera's settings", *outcome.Failure);
    const auto line = Format("ui: {} settings changed by {}", block.Name, visit.Client());
    if (outcome.Problems.empty()) {
        block.Config.Logf(line);
        return look::Notice(Tone::Ok, "Saved in the camera.");
    }
    block.Config.Logf(line + ", but: " + ListText(outcome.Problems));
    return html::Write(
        R"(<div class="notice bad" role="alert"><p>Some changes didn't take:</p>{}</div>)",
        Bullets(outcome.Problems));
}

}  // namespace

Markup CameraSettingsBlock::Unread(const look::Button& button, std::string_view busyNote) const {
    return html::Write(R"(<div id="{}" class="fields">{}</div>)", blockID,
                       CameraForm(Path + "/read", blockID, SubmitRow(button, busyNote)));
}

http::Response CameraSettingsBlock::Read(
    Visit& visit, const std::function<cards::CameraAnswer(const Context&)>& read) const {
    const auto outcome = read(Scope(visit.Ctx, CameraTimeout));
    return answer(
        Path,
        outcome.Failure ? failed(*this, "Couldn't reach the camera", *outcome.Failure) : Markup(),
        outcome.Settings);
}

http::Response CameraSettingsBlock::Write(
    Visit& visit,
    const std::function<cards::CameraAnswer(const Context&, const cards::CameraValues&)>& write)
    const {
    const auto read = visit.ReadBody();
    const auto posted = read ? http::PostedForm(visit.Request) : read.error();
    if (!posted) return http::PlainText(400, "bad form");
    cards::CameraValues values;
    for (const auto& [name, value] : *posted) {
        if (name.starts_with(form::ShownPrefix)) continue;
        // Only changed values are written: the maker's app, or motion, may have switched the others
        // since.
        const auto shown = form::ShownName(name);
        if (!posted->Has(shown) || posted->Get(shown) != posted->Last(name)) values[name] = value;
    }
    const auto outcome = write(Scope(visit.Ctx, CameraTimeout), values);
    return answer(Path, written(*this, visit, outcome), outcome.Settings);
}

Markup CameraForm(std::string_view path, std::string_view target, const Markup& content,
                  Scroll scroll) {
    return html::Write(
        R"(<form class="fields" hx-post="{}" hx-target="#{}" hx-swap="innerHTML{}" hx-sync="#{}:drop">{}</form>)",
        path, target, scroll == Scroll::ToTop ? " show:top" : "", target, content);
}

Markup TryAgain(std::string_view path, std::string_view target) {
    return CameraForm(path, target,
                      SubmitRow({.Label = "Try again", .Busy = "Waking the camera…"}, ""));
}

}  // namespace tarnwel::ui::pages
