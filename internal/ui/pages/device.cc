/*
 * Shows the settings page of one device and stores what its form sends. Both handlers first look
 * the device up by the key in the path and answer Gone if it isn't there. A post is then read,
 * applied to the stored values and saved, and each step that fails draws the page again with the
 * error. All answers with a page go through render, and the form view passed to it decides whether
 * the fields hold stored or typed values.
 */
#include <optional>

#include "base/text.h"
#include "internal/ui/form/form.h"
#include "internal/ui/pages/controls.h"
#include "internal/ui/pages/pages.h"

namespace tarnwel::ui::pages {
namespace {

using html::Write;
using look::When;

// Adds the key from the path, which the card's own page data isn't relied on to hold.
struct device : cards::DevicePage {
    std::string Key;

    // The key has to stay one segment, so a slash in it is escaped: "bell:a/b" gives
    // "/device/bell:a%2Fb".
    std::string Path() const { return "/device/" + http::EscapePath(Key); }
};

// Gives nothing when there is no device source, no key or no such device, and the handlers treat
// these alike. Each call asks the source again and returns a copy of its own.
std::optional<device> deviceOf(const Config& config, const Visit& visit) {
    const auto key = visit.Request.PathValue("key");
    if (!config.Devices || !config.Devices->Page || key.empty()) return std::nullopt;
    auto page = config.Devices->Page(key);
    if (!page) return std::nullopt;
    // The page shows no lists, and a post without their rows would empty them.
    if (page->Form) page->Form->Lists.clear();
    return device{*std::move(page), key};
}

Markup facts(const device& device) {
    const auto rows = look::Each(
        device.Facts, [](const cards::Fact& fact) { return look::Fact(fact.Label, fact.Value); });
    return When(!device.Facts.empty(), Write(R"(<dl class="facts">{}</dl>)", rows));
}

// The form posts to the page's own path. A device without a form gets a sentence instead, and the
// view isn't looked at.
Markup settings(const device& device, const form::View& view) {
    if (!device.Form)
        return Write(R"(<p class="muted">There's nothing to choose for this device here.</p>)");
    return Write(
        R"(<form class="fields config-form" method="post" action="{}">{}
<div class="row">{}<small>A restart puts what you save to use.</small></div></form>)",
        device.Path(), Group("Settings", Inputs(view.Inputs)),
        Draw(look::Button{.Label = "Save", .Busy = "Saving…"}));
}

// Draws the button that asks the camera, not its values, so opening the page doesn't by itself ask
// the camera for anything.
Markup inTheCamera(const device& device) {
    if (!device.Camera) return {};
    const look::Button ask{.Label = "Show the camera's settings",
                           .Style = look::Style::Secondary,
                           .Busy = "Asking the camera…"};
    return Draw(
        look::Card{.Title = "In the camera"},
        Write("{}{}{}",
              Paragraph("These settings are kept in the camera itself, the same ones the maker's "
                        "app shows, and change as soon as you save them."),
              UnreadSettings(*device.Camera, ask, "This can take up to a minute."),
              Small("Asking can wake a battery camera, which uses a little of its battery.")));
}

// The sign-in sentence needs a card to lead to and is left out when Add is empty. The link for
// removing the account stays.
Markup accountLinks(const device& device) {
    const auto signIn = Write(
        R"(<a href="{}">Sign in to {} again</a> to bring in new devices or fix the sign-in. )",
        CardPath(device.Add), device.Maker);
    return Write(
        R"(<p class="small muted">{}<a href="/add/remove">Remove the account</a> to take its devices out of Home.</p>)",
        When(!device.Add.empty(), signIn));
}

// Takes the page by value and fills in the title, tab and head, so callers set just the error,
// flash or restart offer.
http::Response render(const Frame& frame, const device& device, const form::View& view, Page page) {
    page.Title = device.Name;
    page.Tab = Tab::Devices;
    page.Head = Write(
        "<div>{}{}</div>", BackLink("Devices", "/devices"),
        look::Head(
            device.Name,
            look::Badge(device.Maker.empty() ? device.What : device.What + " · " + device.Maker)));
    return frame.Render(page,
                        Write(R"(<section class="card">{}{}</section>{}{})", facts(device),
                              settings(device, view), inTheCamera(device), accountLinks(device)));
}

form::View stored(const device& device) {
    return device.Form ? form::Show(*device.Form, device.Values) : form::View();
}

// Needs a device with a form and a Save handler; DevicePost checks both. If the typed values don't
// fit the form, TRY returns that error and Save isn't called.
Result<void> save(const Config& config, const device& device, const http::Form& typed) {
    TRY(const auto values, form::Apply(*device.Form, device.Values, typed));
    return config.Devices->Save(device.Key, values);
}

}  // namespace

http::Response DevicePage(Frame& frame, Visit& visit) {
    const auto device = deviceOf(frame.Config, visit);
    return device ? render(frame, *device, stored(*device), {}) : Gone();
}

http::Response DevicePost(Frame& frame, Visit& visit) {
    const auto& config = frame.Config;
    const auto device = deviceOf(config, visit);
    if (!device) return Gone();
    if (!device->Form || !config.Devices->Save) return http::NotFound();
    if (const auto read = visit.ReadForm(); !read) {
        // The typed values couldn't be read here, so the fields go back to the stored ones.
        return render(frame, *device, stored(*device),
                      {.Error = "Not saved: " + read.error().Text()});
    }
    const auto& typed = visit.Form();
    if (const auto saved = save(config, *device, typed); !saved) {
        // Keeps what was typed beside the error, so a refused 12 can be corrected in place.
        return render(frame, *device, form::ShowTyped(*device->Form, device->Values, typed),
                      {.Error = "Not saved: " + saved.error().Text()});
    }
    config.Logf("ui: settings of {} saved", device->Key);
    // Looked up again so that the page shows what was really stored. If the device has gone
    // meanwhile, the earlier copy is shown, as the save itself succeeded.
    const auto fresh = deviceOf(config, visit).value_or(*device);
    return render(
        frame, fresh, stored(fresh),
        {.Flash = "Saved. Restart the helper to use it.", .Restart = RestartOffer{.Stay = true}});
}

}  // namespace tarnwel::ui::pages
