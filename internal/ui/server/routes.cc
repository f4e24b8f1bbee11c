/*
 * Maps addresses of the web page to the functions that answer them, with who may call each and how
 * many bytes of body it may bring. Server's constructor registers the rows with its router. When a
 * request matches, admit checks the caller against the row, reads the body where the caller has to
 * be known, and calls the handler. Apart from the two small handlers here, they are in the pages
 * namespace.
 */
#include "internal/ui/server/routes.h"

#include "internal/ui/form/file.h"
#include "internal/ui/look/blocks.h"
#include "internal/ui/pages/pages.h"

namespace tarnwel::ui::server {
namespace {

using namespace pages;
using enum access;

constexpr size_t KiB = 1024;
// On an owner's or app's route, 0 also makes admit skip ReadBody and the check before it, so the
// visitor is checked once. On an open route admit reads nothing, whatever the size, and leaves the
// body to the handler.
constexpr size_t noBody = 0;
constexpr size_t aForm = 64 * KiB;
// Enough for the largest file with each octet sent as "%XX", and for the other fields.
constexpr size_t aFile = 3 * form::MaxFileSize + KiB;

// The max-age set here stands, since Server::Handle adds "no-store" where Cache-Control is
// missing. The 404 has no such header and does get "no-store", so browsers don't keep that answer.
http::Response staticFile(Frame&, Visit& visit) {
    const auto asset = look::FindAsset(visit.Request.PathValue("name"));
    if (!asset) return http::NotFound();
    return {.Headers = {{"Content-Type", std::string(asset->ContentType)},
                        {"Cache-Control", "max-age=3600"}},
            .Body = std::string(asset->Content)};
}

http::Response healthCheck(Frame& frame, Visit&) {
    auto answer = http::PlainText(200, "ok");
    answer.Headers.Add("Tarnwel-Helper-Version", frame.Config.Version);
    return answer;
}

// The prefix "/part/" has a meaning beyond this table: isPoll takes such requests for polls, which
// don't renew the session and aren't returned to after signing in. Routes with Anybody are called
// without a check, and the server's test has its own list of them that must match. A snapshot to
// restore may have 30 * 1024 * 1024 = 31457280 bytes.
constexpr route table[] = {
    {"GET /static/{name}", Anybody, noBody, staticFile},
    {"GET /healthz", Anybody, noBody, healthCheck},

    // Signing in
    {"GET /setup", Anybody, noBody, SetupPage},
    {"POST /setup", Anybody, aForm, SetupPost},
    {"GET /login", Anybody, noBody, LoginPage},
    {"POST /login", Anybody, aForm, LoginPost},
    {"POST /logout", Owner, aForm, Logout},

    // The dashboard and the home
    {"GET /{$}", Owner, noBody, DashboardPage},
    {"GET /part/dashboard", Owner, noBody, DashboardPart},
    {"POST /timers/{n}/cancel", Owner, aForm, CancelTimer},
    {"POST /drivers/restart", Owner, aForm, RestartDriver},
    {"GET /home", Owner, noBody, HomePage},
    {"GET /part/home", Owner, noBody, HomePart},
    {"POST /home/forget", Owner, aForm, HomeForget},
    {"POST /home/apps/{id}/unpair", Owner, aForm, HomeUnpair},

    // Settings
    {"GET /wizard", Owner, noBody, WizardPage},
    {"POST /wizard", Owner, aForm, WizardPost},
    {"GET /settings", Owner, noBody, SettingsPage},
    {"POST /settings", Owner, aForm, SettingsPost},

    // Devices
    {"GET /devices", Owner, noBody, DevicesPage},
    {"GET /part/discovered", Owner, noBody, DiscoveredPart},
    {"POST /discover", Owner, aForm, DiscoverPost},
    {"GET /add", Owner, noBody, AddPage},
    {"GET /add/{id}", Owner, noBody, CardPage},
    {"POST /add/{id}", Owner, aForm, CardPost},
    {"GET /device/{key}", Owner, noBody, DevicePage},
    {"POST /device/{key}", Owner, aForm, DevicePost},
    {"GET /camera/{key}", Owner, noBody, CameraPage},
    {"POST /camera/{key}/read", Owner, aForm, CameraRead},
    {"POST /camera/{key}", Owner, aForm, CameraWrite},
    {"POST /camera/{key}/ptz/{what}", Owner, aForm, CameraPanAndTilt},
    // For pages that were opened before an update.
    {"POST /device/{key}/camera/read", Owner, aForm, CameraRead},
    {"POST /device/{key}/camera", Owner, aForm, CameraWrite},
    {"GET /files/{name}", Owner, noBody, FilePage},
    {"POST /files/{name}", Owner, aFile, FilePost},

    // Pairing, the log and upkeep
    {"GET /pair", Owner, noBody, PairPage},
    {"POST /pair/{which}", Owner, aForm, PairReveal},
    {"GET /part/paired", Owner, noBody, PairedPart},
    {"GET /logs", Owner, noBody, LogsPage},
    {"GET /part/logs", Owner, noBody, LogsPart},
    {"GET /logs.txt", Owner, noBody, LogsText},
    {"GET /snapshot", Owner, noBody, SnapshotPage},
    {"POST /snapshot/download", Owner, aForm, SnapshotDownload},
    {"POST /snapshot/restore", Owner, 30 * 1024 * KiB, SnapshotRestore},
    // A page that answers a form has the form's address, and "Back" requests that with GET.
    {"GET /snapshot/download", Owner, noBody, SnapshotPage},
    {"GET /snapshot/restore", Owner, noBody, SnapshotPage},
    {"POST /snapshot/cancel", Owner, aForm, SnapshotCancel},
    {"POST /restart", Owner, aForm, RestartPost},
    {"GET /part/restart", Owner, noBody, RestartWait},
    {"POST /update/check", Owner, aForm, UpdateCheck},
    {"POST /update", Owner, aForm, UpdatePost},
    {"GET /account", Owner, noBody, AccountPage},
    {"POST /account", Owner, aForm, AccountPost},

    // For other programs
    {"POST /hook/{token}", Anybody, noBody, HookPost},
    {"POST /v1/home/pair", Anybody, 4 * KiB, AppPair},
    {"GET /v1/home/signin", Anybody, noBody, AppSignIn},
    {"PUT /v1/home", App, 2048 * KiB, AppHome},
    {"POST /v1/home/changes", App, 256 * KiB, AppChanges},
    {"DELETE /v1/home/pair", App, noBody, AppUnpair},
};

}  // namespace

// The table has static storage, so the references to its rows that Server keeps in its handlers
// stay valid for the whole run.
std::span<const route> routes() { return table; }

}  // namespace tarnwel::ui::server
