#include "internal/ui/pages/camera.h"

#include <algorithm>

#include "base/base64.h"
#include "base/text.h"
#include "internal/ui/homeview/links.h"
#include "internal/ui/look/blocks.h"
#include "internal/ui/pages/camera_settings.h"
#include "internal/ui/pages/controls.h"

namespace tarnwel::ui::pages {
namespace {

using cards::CameraLook;
using look::Tone;
using look::When;

constexpr std::string_view lookID = "camera-look";
constexpr auto waking = "Waking the camera…";
constexpr auto wakingNote =
    "A battery camera can take up to a minute to wake, so keep this page open.";

struct direction {
    std::string_view Name;
    cards::Direction Value;
    std::string_view Icon;
};
constexpr direction directions[] = {
    {"up", cards::Direction::Up, "arrow-up"},
    {"left", cards::Direction::Left, "arrow-left"},
    {"right", cards::Direction::Right, "arrow-right"},
    {"down", cards::Direction::Down, "arrow-down"},
};

struct stride {
    std::string_view Name;
    cards::Stride Value;
    std::string_view Label;
};
constexpr stride strides[] = {
    {"small", cards::Stride::Small, "A little"},
    {"medium", cards::Stride::Medium, "More"},
    {"large", cards::Stride::Large, "A lot"},
};

std::string steeringPath(const cards::Camera& camera, std::string_view what) {
    return Format("{}/ptz/{}", homeview::CameraPath(camera.Key), what);
}

Markup lookCard(const cards::Camera& camera) {
    const auto wake =
        SubmitRow({.Label = "Wake the camera and show where it looks", .Busy = waking}, wakingNote);
    return Draw(look::Card{.Title = "Where it looks", .Width = look::Width::Wide},
                html::Write(R"({}<div id="{}" class="fields">{}</div>)",
                            Paragraph("Turn the camera with the arrows, and save the views you "
                                      "want again: each saved view is a switch in the Home app "
                                      "that turns the camera there, for you or an automation."),
                            lookID, CameraForm(steeringPath(camera, "look"), lookID, wake)));
}

Markup settingsCard(const cards::Camera& camera) {
    return Draw(
        look::Card{.Title = camera.Name, .Width = look::Width::Wide},
        html::Write("{}{}{}",
                    Paragraph("These settings are kept in the camera itself, the same ones the "
                              "maker's app shows. Home's own camera settings (recording, "
                              "notifications, what counts as activity) stay in the Home app."),
                    UnreadSettings(
                        camera, {.Label = "Wake the camera and show its settings", .Busy = waking},
                        wakingNote),
                    Small("Waking a battery camera uses a little of its battery. Close any live "
                          "view of it in the Home app first.")));
}

// One press of a button in the block "camera-look".
class press {
public:
    press(const Frame& frame, Visit& visit, const cards::Camera& camera)
        : frame(frame),
          camera(camera),
          visit(visit),
          limited(visit.Ctx, CameraTimeout),
          step(strideOf(visit)) {}

    http::Response Look() { return answer(camera.Look(limited), {}); }

    http::Response Turn() {
        const auto* way = std::ranges::find(directions, visit.Value("dir"), &direction::Name);
        if (way == std::end(directions)) return http::PlainText(400, "no such direction");
        const auto seen = camera.Turn(limited, way->Value, step.Value);
        logSuccess(seen, Format("turned {}", way->Name));
        return answer(seen, {});
    }

    http::Response GoTo() {
        const auto id = ParseNumber<int>(visit.Value("view")).value_or(0);
        if (id < 1) return http::PlainText(400, "no such view");
        const auto seen = camera.GoTo(limited, id);
        logSuccess(seen, Format("turned to view {}", id));
        Markup success;
        for (const auto& view : seen.Views) {
            if (view.ID == id) success = look::Notice(Tone::Ok, "Turned to " + view.Name + ".");
        }
        return answer(seen, success);
    }

    http::Response Save() {
        const std::string name(Trim(visit.Value("name")));
        const auto seen = camera.Save(limited, name);
        logSuccess(seen, "view saved");
        const auto restart = frame.RestartButton({.Stay = true, .Style = look::Style::Secondary});
        return answer(
            seen, html::Write(
                      R"({}<div class="row">{}{}</div>)",
                      look::Notice(Tone::Ok, "Saved " + name + " in the camera."),
                      When(frame.Config.Restart != nullptr, restart),
                      Small("The Home app shows the new view's switch once the helper restarts.")));
    }

private:
    static const stride& strideOf(Visit& visit) {
        const auto* found = std::ranges::find(strides, visit.Value("step"), &stride::Name);
        return found == std::end(strides) ? strides[0] : *found;
    }

    void logSuccess(const CameraLook& seen, std::string_view what) const {
        if (!seen.Failure) frame.Config.Logf("ui: {} {} by {}", camera.Name, what, visit.Client());
    }

    http::Response answer(const CameraLook& seen, Markup notice) const {
        if (seen.Failure) {
            frame.Config.Logf("ui: {} pan and tilt: {}", camera.Name, *seen.Failure);
            notice = look::Notice(Tone::Bad, "Couldn't do that: " + seen.Failure->Text());
        }
        if (seen.Fixed) return Fragment(notice += Paragraph("This camera doesn't turn."));
        if (seen.Failure && seen.Picture.empty() && seen.Views.empty()) {
            return Fragment(notice += TryAgain(steeringPath(camera, "look"), lookID));
        }
        return Fragment(html::Write(R"({}<div class="steering">{}{}</div>{}{})", notice,
                                    picture(seen), arrows(), views(seen), saving()));
    }

    Markup picture(const CameraLook& seen) const {
        if (seen.Picture.empty()) {
            return html::Write(
                R"(<div class="sight empty">{}{}</div>)", look::Puck("cctv"),
                Small("No picture while a live view is on: watch it in the Home app as it turns."));
        }
        return html::Write(
            R"(<img class="sight" src="data:image/jpeg;base64,{}" alt="What {} sees now">)",
            EncodeBase64(seen.Picture), camera.Name);
    }

    Markup arrows() const {
        const auto buttons = look::Each(directions, [](const direction& way) {
            return html::Write(
                R"(<button class="secondary" id="turn-{}" name="dir" value="{}" aria-label="Turn {}">{}</button>)",
                way.Name, way.Name, way.Name, look::Icon(way.Icon));
        });
        const auto choices = look::Each(strides, [&](const stride& one) {
            return Choice("radio", "step",
                          {std::string(one.Name), std::string(one.Label), &one == &step});
        });
        return CameraForm(
            steeringPath(camera, "turn"), lookID,
            html::Write(
                R"(<div class="arrows">{}</div>
<fieldset class="choices"><legend>Each press turns it</legend><div class="row">{}</div></fieldset>{}
<small class="busy">Turning the camera…</small>)",
                buttons, choices,
                Small("The camera stays awake for a minute after each press, so the next one is "
                      "quick. The picture while you turn it is the camera's small one.")));
    }

    Markup views(const CameraLook& seen) const {
        if (seen.Views.empty()) return {};
        const auto buttons = look::Each(seen.Views, [](const cards::CameraView& view) {
            return html::Write(
                R"(<button class="secondary" id="view-{}" name="view" value="{}">{}</button>)",
                view.ID, view.ID, view.Name);
        });
        return CameraForm(
            steeringPath(camera, "view"), lookID,
            html::Write(
                R"({}<div class="row"><b>Saved views:</b>{}<small class="busy">Turning the camera…</small></div>)",
                look::Hidden("step", step.Name), buttons));
    }

    Markup saving() const {
        const look::Field name{
            .Name = "name",
            .Label = "Name for where it looks now",
            .Help = "Saving with a name you've used before moves that view here.",
            .Attributes = html::Write(R"(required maxlength="31" placeholder="Gate")")};
        return CameraForm(
            steeringPath(camera, "save"), lookID,
            html::Write(
                "{}{}{}", look::Hidden("step", step.Name), Draw(name),
                SubmitRow({.Label = "Save this view", .Busy = "Saving…", .ID = "save-view"}, "")));
    }

    const Frame& frame;
    const cards::Camera& camera;
    Visit& visit;
    const Scope limited;
    const stride& step;
};

}  // namespace

http::Response CameraPage(Frame& frame, Visit& visit) {
    const auto camera = CameraOf(frame.Config, visit);
    if (!camera) return Gone();
    const auto head = html::Write("<div>{}{}</div>", BackLink("Back to Devices", "/devices"),
                                  look::Head(camera->Name));
    return frame.Render(
        {.Title = camera->Name, .Tab = Tab::Devices, .Head = head},
        html::Write(R"(<div class="cards">{}{}</div>)",
                    When(camera->Look != nullptr, lookCard(*camera)), settingsCard(*camera)));
}

http::Response CameraPanAndTilt(Frame& frame, Visit& visit) {
    const auto camera = CameraOf(frame.Config, visit);
    if (!camera) return Gone();
    if (!camera->Look) return http::NotFound();
    if (!visit.ReadForm()) return http::PlainText(400, "bad form");
    press press(frame, visit, *camera);
    const auto what = visit.Request.PathValue("what");
    if (what == "look") return press.Look();
    if (what == "turn") return press.Turn();
    if (what == "view") return press.GoTo();
    if (what == "save") return press.Save();
    return http::NotFound();
}

}  // namespace tarnwel::ui::pages
