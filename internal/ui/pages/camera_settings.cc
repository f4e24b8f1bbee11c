/*
 * Reads and changes the settings that a camera stores, and supplies the camera lookup and the
 * forms for it. UnreadSettings draws a block with one button, and its form posts to CameraRead.
 * That answer replaces the block's content with a form for CameraWrite, whose answer replaces it
 * again. Each form carries the values it was drawn with, so CameraWrite can tell what the person
 * changed without keeping state on the server.
 */
#include "internal/ui/pages/camera_settings.h"

#include "base/text.h"
#include "internal/ui/form/form.h"
#include "internal/ui/homeview/links.h"
#include "internal/ui/pages/controls.h"

namespace tarnwel::ui::pages {
namespace {

using cards::CameraSetting;
using cards::Control;
using look::Tone;

constexpr std::string_view blockID = "camera-settings";

// The kinds that return from the switch need no range; Number goes on below it to get its limits
// and its help text.
Markup input(const CameraSetting& setting) {
    look::Field field{.Name = setting.Key, .Label = setting.Label, .Help = setting.Help};
    switch (setting.Kind) {
        case Control::Check:
            // A box that isn't ticked sends nothing, so "0" goes first and the last value counts.
            return html::Write("{}{}", look::Hidden(setting.Key, "0"),
                               look::Checkbox(field, setting.Value == "1"));
        // Drawn unticked each time, so an action has to be asked for anew. It has no "0" in front,
        // and thus posts nothing under its name when left alone.
        case Control::Action: return look::Checkbox(field, false);
        case Control::Choice: return look::Select(field, Options(setting.Choices, setting.Value));
        case Control::Number: break;
    }
    field.Type = "number";
    field.Value = setting.Value;
    // With limits 1 and 5 and no help text, this would end in a space; Trim makes it "From 1 to
    // 5."
    field.Help = Trim(Format("From {} to {}. {}", setting.Min, setting.Max, setting.Help));
    field.Attributes = html::Write(R"(required min="{}" max="{}")", setting.Min, setting.Max);
    return Draw(field);
}

// Pairs the control with a hidden copy of its present value, under the name that CameraWrite looks
// up through form::ShownName.
Markup control(const CameraSetting& setting) {
    return look::Hidden(form::ShownName(setting.Key), setting.Value) += input(setting);
}

// Settings of one group that follow each other share an entry.
Markup groups(const std::vector<CameraSetting>& settings) {
    Markup all;
    for (auto at = settings.begin(); at != settings.end();) {
        const auto& group = at->Group;
        Markup controls;
        // Stops at the first setting of another group, so the order of the settings decides the
        // entries: A, B, A gives three, not two.
        for (; at != settings.end() && at->Group == group; ++at) controls += control(*at);
        all += Group(group, html::Write(R"(<div class="columns">{}</div>)", controls));
    }
    return all;
}

// An empty list means that there is nothing to edit, so the retry posts to "/read", also when the
// failed request was a write. Otherwise the form posts to the camera's own path and scrolls up to
// the notice.
http::Response answer(const cards::Camera& camera, Markup notice,
                      const std::vector<CameraSetting>& settings) {
    const auto path = homeview::CameraPath(camera.Key);
    if (settings.empty()) return Fragment(notice += TryAgain(path + "/read", blockID));
    auto content = groups(settings);
    content += SubmitRow(
        {.Label = "Save in the camera", .Busy = "Saving in the camera…", .ID = "camera-save"},
        "Talking to the camera. This can take up to a minute.");
    return Fragment(notice += CameraForm(path, blockID, content, Scroll::ToTop));
}

Markup failed(const Config& config, const cards::Camera& camera, std::string_view what,
              const Error& error) {
    config.Logf("ui: {} settings: {}", camera.Name, error);
    return look::Notice(Tone::Bad, Format("{}: {}", what, error));
}

// Some changes may have been saved even when there are problems, so the log names the visitor in
// both cases.
Markup written(const Config& config, const cards::Camera& camera, const Visit& visit,
               const std::vector<std::string>& problems) {
    const auto line = Format("ui: {} settings changed by {}", camera.Name, visit.Client());
    if (problems.empty()) {
        config.Logf(line);
        return look::Notice(Tone::Ok, "Saved in the camera.");
    }
    config.Logf(line + ", but: " + ListText(problems));
    return html::Write(
        R"(<div class="notice bad" role="alert"><p>Some changes didn't take:</p>{}</div>)",
        Bullets(problems));
}

}  // namespace

std::optional<cards::Camera> CameraOf(const Config& config, const Visit& visit) {
    const auto key = visit.Request.PathValue("key");
    // An exact key wins over a number, so a key made of digits isn't taken for a place in the
    // list.
    for (const auto& camera : config.Cameras) {
        if (camera.Key == key) return camera;
    }
    // Older links have the camera's number.
    const auto number = ParseNumber<size_t>(key);
    // The size test keeps the index in range: with two cameras, "1" is the second and "2" falls
    // through to the devices.
    if (number && *number < config.Cameras.size()) return config.Cameras[*number];
    const auto page =
        config.Devices && config.Devices->Page ? config.Devices->Page(key) : std::nullopt;
    return page ? page->Camera : std::nullopt;
}

Markup UnreadSettings(const cards::Camera& camera, const look::Button& button,
                      std::string_view busyNote) {
    return html::Write(R"(<div id="{}" class="fields">{}</div>)", blockID,
                       CameraForm(homeview::CameraPath(camera.Key) + "/read", blockID,
                                  SubmitRow(button, busyNote)));
}

http::Response CameraRead(Frame& frame, Visit& visit) {
    const auto camera = CameraOf(frame.Config, visit);
    if (!camera) return Gone();
    // The time limit is joined to the visit's context and starts anew for each request.
    const auto outcome = camera->Read(Scope(visit.Ctx, CameraTimeout));
    Markup notice;
    if (outcome.Failure) {
        notice = failed(frame.Config, *camera, "Couldn't reach the camera", *outcome.Failure);
    }
    return answer(*camera, notice, outcome.Settings);
}

http::Response CameraWrite(Frame& frame, Visit& visit) {
    const auto camera = CameraOf(frame.Config, visit);
    if (!camera) return Gone();
    // PostedForm is called only once the body was read; otherwise the read error takes its place,
    // and both kinds of error give the 400 below.
    const auto read = visit.ReadBody();
    const auto posted = read ? http::PostedForm(visit.Request) : read.error();
    if (!posted) return http::PlainText(400, "bad form");
    cards::CameraValues values;
    for (const auto& [name, value] : *posted) {
        if (name.starts_with(form::ShownPrefix)) continue;
        // Only changed values are written: the maker's app, or motion, may have switched the others
        // since.
        const auto shown = form::ShownName(name);
        // Shown "20" and posted "20" is skipped, "25" is written. For a tick box the last posted
        // value decides, as its "0" is posted even when it is ticked.
        if (!posted->Has(shown) || posted->Get(shown) != posted->Last(name)) values[name] = value;
    }
    // The form is drawn again from the settings that this call returns, not from the posted
    // values.
    const auto outcome = camera->Write(Scope(visit.Ctx, CameraTimeout), values);
    const auto notice = outcome.Failure
                            ? failed(frame.Config, *camera, "Couldn't change the camera's settings",
                                     *outcome.Failure)
                            : written(frame.Config, *camera, visit, outcome.Problems);
    return answer(*camera, notice, outcome.Settings);
}

// Swaps the answer into the target and keeps the target element itself, so its id must be in the
// page already. Requests are synchronised on that element because the form is gone after the swap.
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
