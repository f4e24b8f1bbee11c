/*
 * Serves a camera's page and the requests sent from it, which read or change the settings stored
 * in the camera, or turn it. CameraPage draws the blocks without contacting the camera. Each block
 * holds a form that posts to a handler here, and the answer replaces the block's content and
 * brings the forms for the next request. CameraRead and CameraWrite both end in answer(), while
 * CameraPanAndTilt builds a press per request and calls the action that the path names. Nothing is
 * kept here between requests: the chosen step and the values last shown travel in the forms.
 */
#include <algorithm>

#include "base/base64.h"
#include "base/text.h"
#include "internal/ui/form/form.h"
#include "internal/ui/homeview/links.h"
#include "internal/ui/pages/controls.h"
#include "internal/ui/pages/pages.h"

namespace tarnwel::ui::pages {
namespace {

using cards::CameraLook;
using cards::CameraSetting;
using cards::Control;
using html::Write;
using look::Tone;
using look::When;

// Limits the work on one request, together with the visit's own context. The notes on the page
// speak of up to a minute, so this has to stay above 60 seconds.
constexpr auto timeout = std::chrono::seconds(90);  // a battery camera has to wake
constexpr auto waking = "Waking the camera…";

// The camera that the visit's path names.
std::optional<cards::Camera> cameraOf(const Config& config, const Visit& visit) {
    const auto key = visit.Request.PathValue("key");
    // Keys are tried before numbers, so a camera whose key is made of digits is found by that key
    // and not by its place in the list.
    for (const auto& camera : config.Cameras) {
        if (camera.Key == key) return camera;
    }
    // Older links have the camera's number.
    const auto number = ParseNumber<size_t>(key);
    // Numbers count from 0: with three cameras, "2" gives the last one, while "3" fails the size
    // test and goes on to the devices lookup below.
    if (number && *number < config.Cameras.size()) return config.Cameras[*number];
    // Devices and its Page function may both be unset. The result is then nullopt, which the
    // handlers answer with Gone().
    const auto page =
        config.Devices && config.Devices->Page ? config.Devices->Page(key) : std::nullopt;
    return page ? page->Camera : std::nullopt;
}

// After an answer, Top scrolls up to the notice: in a long form that is far from the button.
enum class scroll : uint8_t { Stay, Top };

// A form whose answer replaces the content of the element `target`. While it waits, its buttons are
// disabled, and other forms in that element are ignored.
Markup cameraForm(std::string_view path, std::string_view target, const Markup& content,
                  scroll to = scroll::Stay) {
    // The request is tied to the target element, which stays in the page, and not to the form,
    // which the answer replaces. The leading space in " show:top" separates it from innerHTML in
    // the same attribute.
    return Write(
        R"(<form class="fields" hx-post="{}" hx-target="#{}" hx-swap="innerHTML{}" hx-sync="#{}:drop">{}</form>)",
        path, target, to == scroll::Top ? " show:top" : "", target, content);
}

// The callers pass a path that reads or looks, so trying again after a failed write or turn asks
// for the camera's state and doesn't repeat the change.
Markup tryAgain(std::string_view path, std::string_view target) {
    return cameraForm(path, target, SubmitRow({.Label = "Try again", .Busy = waking}, ""));
}

// ---- The settings

constexpr std::string_view settingsID = "camera-settings";

// Number leaves the switch for the code below, which adds the range. The other kinds return from
// their own case.
Markup input(const CameraSetting& setting) {
    look::Field field{.Name = setting.Key, .Label = setting.Label, .Help = setting.Help};
    switch (setting.Kind) {
        case Control::Check:
            // A box that isn't ticked sends nothing, so "0" goes first and the last value counts.
            return Write("{}{}", look::Hidden(setting.Key, "0"),
                         look::Checkbox(field, setting.Value == "1"));
        // An action is drawn unticked whatever its value, and has no "0" before it. Left alone it
        // posts nothing under its own name, so CameraWrite has nothing to pass on.
        case Control::Action: return look::Checkbox(field, false);
        case Control::Choice: return look::Select(field, Options(setting.Choices, setting.Value));
        case Control::Number: break;
    }
    field.Type = "number";
    field.Value = setting.Value;
    // Trim drops the space that is left at the end when there is no help text: "From 0 to 100. "
    // becomes "From 0 to 100."
    field.Help = Trim(Format("From {} to {}. {}", setting.Min, setting.Max, setting.Help));
    field.Attributes = Write(R"(required min="{}" max="{}")", setting.Min, setting.Max);
    return Draw(field);
}

// The hidden field records the value as it was when the form was drawn. CameraWrite compares the
// posted value with it, so both have to come from the same setting.
Markup control(const CameraSetting& setting) {
    return look::Hidden(form::ShownName(setting.Key), setting.Value) += input(setting);
}

// Settings of one group that follow each other share an entry.
Markup groups(const std::vector<CameraSetting>& settings) {
    Markup all;
    for (auto at = settings.begin(); at != settings.end();) {
        // Refers to the string in the vector's element, not to the iterator, so it stays valid
        // while the inner loop moves on.
        const auto& group = at->Group;
        Markup controls;
        // Takes at least one setting, so the outer loop gets ahead. Only neighbours are joined:
        // groups A, A, B, A give three entries, the last one a second A.
        for (; at != settings.end() && at->Group == group; ++at) controls += control(*at);
        all += Group(group, Write(R"(<div class="columns">{}</div>)", controls));
    }
    return all;
}

// Ends both reading and writing. Without settings there is no form to draw, so the block gets the
// notice and a button that reads again, even after a failed write. With settings, the form is
// drawn under the notice, also when that notice tells of a failure.
http::Response answer(const cards::Camera& camera, Markup notice,
                      const std::vector<CameraSetting>& settings) {
    const auto path = homeview::CameraPath(camera.Key);
    if (settings.empty()) return Fragment(notice += tryAgain(path + "/read", settingsID));
    auto content = groups(settings);
    content += SubmitRow(
        {.Label = "Save in the camera", .Busy = "Saving in the camera…", .ID = "camera-save"},
        "Talking to the camera. This can take up to a minute.");
    return Fragment(notice += cameraForm(path, settingsID, content, scroll::Top));
}

Markup failed(const Config& config, const cards::Camera& camera, std::string_view what,
              const Error& error) {
    config.Logf("ui: {} settings: {}", camera.Name, error);
    return look::Notice(Tone::Bad, Format("{}: {}", what, error));
}

// Called when the write as a whole went through. Problems are the changes that didn't take, so the
// log line still says that settings changed and then lists them.
Markup written(const Config& config, const cards::Camera& camera, const Visit& visit,
               const std::vector<std::string>& problems) {
    const auto line = Format("ui: {} settings changed by {}", camera.Name, visit.Client());
    if (problems.empty()) {
        config.Logf(line);
        return look::Notice(Tone::Ok, "Saved in the camera.");
    }
    config.Logf(line + ", but: " + ListText(problems));
    return Write(R"(<div class="notice bad" role="alert"><p>Some changes didn't take:</p>{}</div>)",
                 Bullets(problems));
}

// ---- Where it looks

constexpr std::string_view lookID = "camera-look";
constexpr auto wakingNote =
    "A battery camera can take up to a minute to wake, so keep this page open.";

struct direction {
    std::string_view Name;
    cards::Direction Value;
    std::string_view Icon;
};
// The buttons are drawn in this order. Name is the value that a button posts, and Turn finds the
// entry by it again.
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
// The order matters: the first entry is what strideOf falls back on, so it should stay the
// smallest movement.
constexpr stride strides[] = {
    {"small", cards::Stride::Small, "A little"},
    {"medium", cards::Stride::Medium, "More"},
    {"large", cards::Stride::Large, "A lot"},
};

// The last part of the path is what CameraPanAndTilt compares with "look", "turn", "view" and
// "save", so the two have to agree.
std::string steeringPath(const cards::Camera& camera, std::string_view what) {
    return Format("{}/ptz/{}", homeview::CameraPath(camera.Key), what);
}

// Draws the element that the answers of press are swapped into. Its first form posts to "look" and
// has no step field, so the first answer marks the default stride.
Markup lookCard(const cards::Camera& camera) {
    const auto wake =
        SubmitRow({.Label = "Wake the camera and show where it looks", .Busy = waking}, wakingNote);
    return Draw(look::Card{.Title = "Where it looks", .Width = look::Width::Wide},
                Write(R"({}<div id="{}" class="fields">{}</div>)",
                      Paragraph("Turn the camera with the arrows, and save the views you "
                                "want again: each saved view is a switch in the Home app "
                                "that turns the camera there, for you or an automation."),
                      lookID, cameraForm(steeringPath(camera, "look"), lookID, wake)));
}

Markup settingsCard(const cards::Camera& camera) {
    return Draw(
        look::Card{.Title = camera.Name, .Width = look::Width::Wide},
        Write("{}{}{}",
              Paragraph("These settings are kept in the camera itself, the same ones the "
                        "maker's app shows. Home's own camera settings (recording, "
                        "notifications, what counts as activity) stay in the Home app."),
              UnreadSettings(camera,
                             {.Label = "Wake the camera and show its settings", .Busy = waking},
                             wakingNote),
              Small("Waking a battery camera uses a little of its battery. Close any live "
                    "view of it in the Home app first.")));
}

// One press of a button in the block "camera-look".
class press {
public:
    // Reads the step from the form, so visit.ReadForm() has to come first. The time limit is set
    // up here once and covers the one action that follows.
    press(const Frame& frame, Visit& visit, const cards::Camera& camera)
        : frame(frame),
          camera(camera),
          visit(visit),
          limited(visit.Ctx, timeout),
          step(strideOf(visit)) {}

    http::Response Look() { return answer(camera.Look(limited), {}); }

    http::Response Turn() {
        // The pressed arrow posts its own name as "dir". An unknown or missing one is refused
        // before the camera is contacted.
        const auto* way = std::ranges::find(directions, visit.Value("dir"), &direction::Name);
        if (way == std::end(directions)) return http::PlainText(400, "no such direction");
        const auto seen = camera.Turn(limited, way->Value, step.Value);
        logSuccess(seen, Format("turned {}", way->Name));
        return answer(seen, {});
    }

    http::Response GoTo() {
        // Text that isn't a number becomes 0, so the test below refuses it together with zero and
        // negative numbers.
        const auto id = ParseNumber<int>(visit.Value("view")).value_or(0);
        if (id < 1) return http::PlainText(400, "no such view");
        const auto seen = camera.GoTo(limited, id);
        logSuccess(seen, Format("turned to view {}", id));
        Markup success;
        // The name for the notice comes from the views that the camera's answer holds. If the id
        // isn't among them, the notice stays empty.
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
        // The success notice is built before the outcome is looked at. That works because answer()
        // replaces it when seen.Failure is set.
        return answer(
            seen,
            Write(R"({}<div class="row">{}{}</div>)",
                  look::Notice(Tone::Ok, "Saved " + name + " in the camera."),
                  When(frame.Config.Restart != nullptr, restart),
                  Small("The Home app shows the new view's switch once the helper restarts.")));
    }

private:
    // Returns a reference into the strides table, not a copy, because arrows() compares addresses.
    // A missing or unknown step, such as "huge", gives the first entry, "small".
    static const stride& strideOf(Visit& visit) {
        const auto* found = std::ranges::find(strides, visit.Value("step"), &stride::Name);
        return found == std::end(strides) ? strides[0] : *found;
    }

    void logSuccess(const CameraLook& seen, std::string_view what) const {
        if (!seen.Failure) frame.Config.Logf("ui: {} {} by {}", camera.Name, what, visit.Client());
    }

    // Shared end of the four actions. A failure replaces the notice that the caller prepared, so
    // this has to come before the notice is used.
    http::Response answer(const CameraLook& seen, Markup notice) const {
        if (seen.Failure) {
            frame.Config.Logf("ui: {} pan and tilt: {}", camera.Name, *seen.Failure);
            notice = look::Notice(Tone::Bad, "Couldn't do that: " + seen.Failure->Text());
        }
        // Comes before the retry below: for a camera that doesn't turn, trying again would be of
        // no use.
        if (seen.Fixed) return Fragment(notice += Paragraph("This camera doesn't turn."));
        // A failure with neither picture nor views leaves just the retry. If either came back, the
        // whole block is drawn under the notice, so a failed turn doesn't take the arrows away.
        if (seen.Failure && seen.Picture.empty() && seen.Views.empty()) {
            return Fragment(notice += tryAgain(steeringPath(camera, "look"), lookID));
        }
        return Fragment(Write(R"({}<div class="steering">{}{}</div>{}{})", notice, picture(seen),
                              arrows(), views(seen), saving()));
    }

    Markup picture(const CameraLook& seen) const {
        if (seen.Picture.empty()) {
            return Write(
                R"(<div class="sight empty">{}{}</div>)", look::Puck("cctv"),
                Small("No picture while a live view is on: watch it in the Home app as it turns."));
        }
        // The picture is part of the answer itself, so the browser doesn't send another request
        // for it.
        return Write(
            R"(<img class="sight" src="data:image/jpeg;base64,{}" alt="What {} sees now">)",
            EncodeBase64(seen.Picture), camera.Name);
    }

    Markup arrows() const {
        const auto buttons = look::Each(directions, [](const direction& way) {
            return Write(
                R"(<button class="secondary" id="turn-{}" name="dir" value="{}" aria-label="Turn {}">{}</button>)",
                way.Name, way.Name, way.Name, look::Icon(way.Icon));
        });
        // The stride of this press is ticked again, since the answer replaces the radio buttons.
        // &one == &step holds for one entry because step refers into this same table.
        const auto choices = look::Each(strides, [&](const stride& one) {
            return Choice("radio", "step",
                          {std::string(one.Name), std::string(one.Label), &one == &step});
        });
        return cameraForm(
            steeringPath(camera, "turn"), lookID,
            Write(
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
            return Write(
                R"(<button class="secondary" id="view-{}" name="view" value="{}">{}</button>)",
                view.ID, view.ID, view.Name);
        });
        // This form is separate from the one with the radio buttons, so it carries the step in a
        // hidden field. Without it, turning to a view would set the stride back to "small". The
        // value is the step that this block was drawn with.
        return cameraForm(
            steeringPath(camera, "view"), lookID,
            Write(
                R"({}<div class="row"><b>Saved views:</b>{}<small class="busy">Turning the camera…</small></div>)",
                look::Hidden("step", step.Name), buttons));
    }

    // Carries the step along as views() does. The browser asks for a name and stops at 31
    // characters before Save sees it.
    Markup saving() const {
        const look::Field name{
            .Name = "name",
            .Label = "Name for where it looks now",
            .Help = "Saving with a name you've used before moves that view here.",
            .Attributes = Write(R"(required maxlength="31" placeholder="Gate")")};
        return cameraForm(
            steeringPath(camera, "save"), lookID,
            Write(
                "{}{}{}", look::Hidden("step", step.Name), Draw(name),
                SubmitRow({.Label = "Save this view", .Busy = "Saving…", .ID = "save-view"}, "")));
    }

    // These references are not owned: the frame, the visit and the camera have to outlive the
    // press. In CameraPanAndTilt they do, as all are there until it returns.
    const Frame& frame;
    const cards::Camera& camera;
    Visit& visit;
    const Scope limited;
    const stride& step;
};

}  // namespace

// The outer element keeps its id while answers replace what is inside it, so the forms in those
// answers can target it again.
Markup UnreadSettings(const cards::Camera& camera, const look::Button& button,
                      std::string_view busyNote) {
    return Write(R"(<div id="{}" class="fields">{}</div>)", settingsID,
                 cameraForm(homeview::CameraPath(camera.Key) + "/read", settingsID,
                            SubmitRow(button, busyNote)));
}

// A failure doesn't end the request: its notice goes to answer() with whatever settings came back.
http::Response CameraRead(Frame& frame, Visit& visit) {
    const auto camera = cameraOf(frame.Config, visit);
    if (!camera) return Gone();
    const auto outcome = camera->Read(Scope(visit.Ctx, timeout));
    Markup notice;
    if (outcome.Failure) {
        notice = failed(frame.Config, *camera, "Couldn't reach the camera", *outcome.Failure);
    }
    return answer(*camera, notice, outcome.Settings);
}

http::Response CameraWrite(Frame& frame, Visit& visit) {
    const auto camera = cameraOf(frame.Config, visit);
    if (!camera) return Gone();
    // The body has to be read before the form is taken from the request. An error from either step
    // ends in the same 400, before the camera is contacted.
    const auto read = visit.ReadBody();
    const auto posted = read ? http::PostedForm(visit.Request) : read.error();
    if (!posted) return http::PlainText(400, "bad form");
    cards::CameraValues values;
    for (const auto& [name, value] : *posted) {
        if (name.starts_with(form::ShownPrefix)) continue;
        // Only changed values are written: the maker's app, or motion, may have switched the others
        // since.
        const auto shown = form::ShownName(name);
        // Last is used because a tick box can post two values. If "1" was shown and just "0" is
        // posted, they differ and it is written; with "0" and then "1", the last equals what was
        // shown and it is left out. A field without a shown copy is written as it is.
        if (!posted->Has(shown) || posted->Get(shown) != posted->Last(name)) values[name] = value;
    }
    const auto outcome = camera->Write(Scope(visit.Ctx, timeout), values);
    const auto notice = outcome.Failure
                            ? failed(frame.Config, *camera, "Couldn't change the camera's settings",
                                     *outcome.Failure)
                            : written(frame.Config, *camera, visit, outcome.Problems);
    return answer(*camera, notice, outcome.Settings);
}

// Both cards hold nothing but buttons that ask for more, so opening the page doesn't wake the
// camera. lookCard is called even for a camera without Look, which works because it draws markup
// and doesn't call Look.
http::Response CameraPage(Frame& frame, Visit& visit) {
    const auto camera = cameraOf(frame.Config, visit);
    if (!camera) return Gone();
    const auto head =
        Write("<div>{}{}</div>", BackLink("Back to Devices", "/devices"), look::Head(camera->Name));
    return frame.Render(
        {.Title = camera->Name, .Tab = Tab::Devices, .Head = head},
        Write(R"(<div class="cards">{}{}</div>)", When(camera->Look != nullptr, lookCard(*camera)),
              settingsCard(*camera)));
}

http::Response CameraPanAndTilt(Frame& frame, Visit& visit) {
    const auto camera = cameraOf(frame.Config, visit);
    if (!camera) return Gone();
    // The page leaves out the card for such a camera, but the path can still be requested. This
    // has to come before an action calls Look.
    if (!camera->Look) return http::NotFound();
    if (!visit.ReadForm()) return http::PlainText(400, "bad form");
    // The form has been read by now, which the constructor needs for the step. An unknown last
    // part of the path gets a 404 without a call to the camera.
    press press(frame, visit, *camera);
    const auto what = visit.Request.PathValue("what");
    if (what == "look") return press.Look();
    if (what == "turn") return press.Turn();
    if (what == "view") return press.GoTo();
    if (what == "save") return press.Save();
    return http::NotFound();
}

}  // namespace tarnwel::ui::pages
