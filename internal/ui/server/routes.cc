#include "internal/ui/server/routes.h"

#include "internal/ui/look/assets.h"
#include "internal/ui/pages/camera.h"
#include "internal/ui/pages/camera_settings.h"
#include "internal/ui/pages/device.h"
#include "internal/ui/pages/devices.h"
#include "internal/ui/pages/file.h"
#include "internal/ui/pages/logs.h"
#include "internal/ui/pages/pairing.h"
#include "internal/ui/pages/restart.h"
#include "internal/ui/pages/settings.h"
#include "internal/ui/pages/snapshot.h"
#include "internal/ui/pages/wizard.h"

namespace tarnwel::ui::server {
namespace {

using pages::Visit;

constexpr size_t KiB = 1024;
constexpr size_t noBody = 0;
constexpr size_t aForm = 64 * KiB;

template <class Page, class Handler>
auto to(Page& page, Handler Page::*handler) {
    return [&page, handler](Visit& visit) { return (page.*handler)(visit); };
}

// For a page without state: its handler is a function.
auto to(pages::Frame& frame, http::Response (*handler)(pages::Frame&, Visit&)) {
    return [&frame, handler](Visit& visit) { return handler(frame, visit); };
}

http::Response staticFile(Visit& visit) {
    const auto asset = look::FindAsset(visit.Request.PathValue("name"));
    if (!asset) return http::NotFound();
    return {.Headers = {{"Content-Type", std::string(asset->ContentType)},
                        {"Cache-Control", "max-age=3600"}},
            .Body = std::string(asset->Content)};
}

http::Response healthCheck(pages::Frame& frame, Visit&) {
    auto answer = http::PlainText(200, "ok");
    answer.Headers.Add("Tarnwel-Helper-Version", frame.Config.Version);
    return answer;
}

}  // namespace

std::vector<route> routes(site& site) {
    using enum access;
    using namespace pages;
    return {
        {"GET /static/{name}", Anybody, noBody, staticFile},
        {"GET /healthz", Anybody, noBody, to(site.Frame, healthCheck)},

        // Signing in
        {"GET /setup", Anybody, noBody, to(site.SignIn, &SignIn::SetupPage)},
        {"POST /setup", Anybody, aForm, to(site.SignIn, &SignIn::SetupPost)},
        {"GET /login", Anybody, noBody, to(site.SignIn, &SignIn::LoginPage)},
        {"POST /login", Anybody, aForm, to(site.SignIn, &SignIn::LoginPost)},
        {"POST /logout", Owner, aForm, to(site.SignIn, &SignIn::Logout)},

        // The dashboard and the home
        {"GET /{$}", Owner, noBody, to(site.Dashboard, &Dashboard::Page)},
        {"GET /part/dashboard", Owner, noBody, to(site.Dashboard, &Dashboard::Part)},
        {"POST /timers/{n}/cancel", Owner, aForm, to(site.Dashboard, &Dashboard::CancelTimer)},
        {"POST /drivers/restart", Owner, aForm, to(site.Dashboard, &Dashboard::RestartDriver)},
        {"GET /home", Owner, noBody, to(site.HomeTab, &HomeTab::Page)},
        {"GET /part/home", Owner, noBody, to(site.HomeTab, &HomeTab::Part)},
        {"POST /home/forget", Owner, aForm, to(site.HomeTab, &HomeTab::Forget)},
        {"POST /home/apps/{id}/unpair", Owner, aForm, to(site.HomeTab, &HomeTab::Unpair)},

        // Settings
        {"GET /wizard", Owner, noBody, to(site.Frame, Wizard)},
        {"POST /wizard", Owner, aForm, to(site.Frame, WizardPost)},
        {"GET /settings", Owner, noBody, to(site.Frame, SettingsPage)},
        {"POST /settings", Owner, aForm, to(site.Frame, SettingsPost)},

        // Devices
        {"GET /devices", Owner, noBody, to(site.Frame, DevicesPage)},
        {"GET /part/discovered", Owner, noBody, to(site.Frame, DiscoveredPart)},
        {"POST /discover", Owner, aForm, to(site.Frame, DiscoverPost)},
        {"GET /add", Owner, noBody, to(site.Add, &Add::List)},
        {"GET /add/{id}", Owner, noBody, to(site.Add, &Add::FirstStep)},
        {"POST /add/{id}", Owner, aForm, to(site.Add, &Add::Step)},
        {"GET /device/{key}", Owner, noBody, to(site.Frame, DevicePage)},
        {"POST /device/{key}", Owner, aForm, to(site.Frame, DevicePost)},
        {"GET /camera/{key}", Owner, noBody, to(site.Frame, CameraPage)},
        {"POST /camera/{key}/read", Owner, aForm, to(site.Frame, CameraRead)},
        {"POST /camera/{key}", Owner, aForm, to(site.Frame, CameraWrite)},
        {"POST /camera/{key}/ptz/{what}", Owner, aForm, to(site.Frame, CameraPanAndTilt)},
        // For pages that were opened before an update.
        {"POST /device/{key}/camera/read", Owner, aForm, to(site.Frame, CameraRead)},
        {"POST /device/{key}/camera", Owner, aForm, to(site.Frame, CameraWrite)},
        {"GET /files/{name}", Owner, noBody, to(site.Frame, FilePage)},
        {"POST /files/{name}", Owner, MaxFilePostSize, to(site.Frame, FilePost)},

        // Pairing, the log and upkeep
        {"GET /pair", Owner, noBody, to(site.Frame, PairPage)},
        {"POST /pair/{which}", Owner, aForm, to(site.Frame, PairReveal)},
        {"GET /part/paired", Owner, noBody, to(site.Frame, PairedPart)},
        {"GET /logs", Owner, noBody, to(site.Frame, LogsPage)},
        {"GET /part/logs", Owner, noBody, to(site.Frame, LogsPart)},
        {"GET /logs.txt", Owner, noBody, to(site.Frame, LogsText)},
        {"GET /snapshot", Owner, noBody, to(site.Frame, SnapshotPage)},
        {"POST /snapshot/download", Owner, aForm, to(site.Frame, SnapshotDownload)},
        {"POST /snapshot/restore", Owner, MaxSnapshotUpload, to(site.Frame, SnapshotRestore)},
        // A page that answers a form has the form's address, and "Back" requests that with GET.
        {"GET /snapshot/download", Owner, noBody, to(site.Frame, SnapshotPage)},
        {"GET /snapshot/restore", Owner, noBody, to(site.Frame, SnapshotPage)},
        {"POST /snapshot/cancel", Owner, aForm, to(site.Frame, SnapshotCancel)},
        {"POST /restart", Owner, aForm, to(site.Frame, RestartPost)},
        {"GET /part/restart", Owner, noBody, to(site.Frame, RestartWait)},
        {"POST /update/check", Owner, aForm, to(site.Frame, UpdateCheck)},
        {"POST /update", Owner, aForm, to(site.Frame, UpdatePost)},
        {"GET /account", Owner, noBody, to(site.Account, &Account::Get)},
        {"POST /account", Owner, aForm, to(site.Account, &Account::Post)},

        // For other programs
        {"POST /hook/{token}", Anybody, noBody, to(site.Hooks, &Hooks::Post)},
        {"POST /v1/home/pair", Anybody, Companion::MaxPairingSize,
         to(site.Companion, &Companion::Pair)},
        {"GET /v1/home/signin", Anybody, noBody, to(site.Companion, &Companion::SignIn)},
        {"PUT /v1/home", App, Companion::MaxHomeSize, to(site.Companion, &Companion::PutHome)},
        {"POST /v1/home/changes", App, Companion::MaxChangesSize,
         to(site.Companion, &Companion::PostChanges)},
        {"DELETE /v1/home/pair", App, noBody, to(site.Companion, &Companion::Unpair)},
    };
}

}  // namespace tarnwel::ui::server
