#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "internal/ui/pages/frame.h"
#include "platform/net/interfaces.h"

// The handlers of all routes in server/routes.cc, file by file, and what a page shows of another.
// Handlers run on many threads at once.
namespace tarnwel::ui::pages {

// ---- account.cc: the first password, signing in and out, changing the password

http::Response SetupPage(Frame& frame, Visit& visit);
http::Response SetupPost(Frame& frame, Visit& visit);
http::Response LoginPage(Frame& frame, Visit& visit);
http::Response LoginPost(Frame& frame, Visit& visit);
http::Response Logout(Frame& frame, Visit& visit);
http::Response AccountPage(Frame& frame, Visit& visit);
http::Response AccountPost(Frame& frame, Visit& visit);

// ---- dashboard.cc: whether all is well, what the helper is doing, and what it did lately
// The cards redraw themselves. Every request may name the graphs' "range".

http::Response DashboardPage(Frame& frame, Visit& visit);
http::Response DashboardPart(Frame& frame, Visit& visit);  // the cards alone
http::Response CancelTimer(Frame& frame, Visit& visit);
http::Response RestartDriver(Frame& frame, Visit& visit);

// ---- home.cc: the home as the companion app has sent it, and the apps that may send it
// It redraws itself, a few elements at a time: a home of 100 accessories makes megabytes of graphs.

http::Response HomePage(Frame& frame, Visit& visit);
http::Response HomePart(Frame& frame, Visit& visit);  // what has changed in the cards
http::Response HomeForget(Frame& frame, Visit& visit);
http::Response HomeUnpair(Frame& frame, Visit& visit);

// ---- settings.cc: the settings in force and the saved ones
// The wizard has the three steps that follow the first password: the settings, a restart, pairing.

http::Response SettingsPage(Frame& frame, Visit& visit);
http::Response SettingsPost(Frame& frame, Visit& visit);
http::Response WizardPage(Frame& frame, Visit& visit);
http::Response WizardPost(Frame& frame, Visit& visit);

// ---- devices.cc: the bridge's devices, what is on the network, and the cards that add devices

http::Response DevicesPage(Frame& frame, Visit& visit);
http::Response DiscoveredPart(Frame& frame, Visit& visit);
http::Response DiscoverPost(Frame& frame, Visit& visit);
http::Response AddPage(Frame& frame, Visit& visit);

struct FoundDevice {
    discover::Entry Entry;
    const cards::Integration* Card = nullptr;  // the first card in Config that can add it
};
// What the latest scan found, grouped by what a person can do next. Each list keeps the scan's
// order.
struct DiscoveredView {
    WallTime At;  // zero before the first scan has ended
    bool Running = false;
    std::vector<FoundDevice> Found;
    std::vector<discover::Entry> Direct;  // a home app can pair these directly
    std::vector<discover::Entry> Ours;    // the helper bridges these already
    std::vector<discover::Entry> Rest;
    int Own = 0;  // this program's own bridges, which are in no list
};
std::optional<DiscoveredView> GroupDiscovered(const Config& config);  // none: discovery is off

// ---- accounts.cc: the saved accounts, each with its state and a way to remove it

Markup Accounts(const Config& config);  // the content of a card

// ---- add.cc: the steps of one card
// The card decides what a step asks and does (cards/integration.h). Steps run only for visitors at
// home, with no lock held.

http::Response CardPage(Frame& frame, Visit& visit);
http::Response CardPost(Frame& frame, Visit& visit);

// Whether an address belongs to the home network: it is loopback, private, link-local, in the
// shared range that VPNs use, or in the network of one of the interfaces.
bool AtHome(const net::Address& visitor, const std::vector<net::Interface>& interfaces);

// ---- device.cc: the settings of one bridged device
// Facts, a form over its saved record, and for some cameras the settings that are stored in them.

http::Response DevicePage(Frame& frame, Visit& visit);
http::Response DevicePost(Frame& frame, Visit& visit);

// ---- camera.cc: the settings that are stored in a camera, and where it looks
// The page asks the camera only when a person presses a button, since that wakes it. If the camera
// fails, the answer says so, and the request still succeeds.

http::Response CameraPage(Frame& frame, Visit& visit);
http::Response CameraRead(Frame& frame, Visit& visit);
http::Response CameraWrite(Frame& frame, Visit& visit);
http::Response CameraPanAndTilt(Frame& frame, Visit& visit);

// The block of a camera's settings as a page first shows it: a button that asks the camera.
Markup UnreadSettings(const cards::Camera& camera, const look::Button& button,
                      std::string_view busyNote);

// ---- file.cc: the editor of the drivers' configuration files
// It is a form where the file has one, or its JSON text. A post that is refused changes nothing,
// and what was typed stays on the page.

http::Response FilePage(Frame& frame, Visit& visit);
http::Response FilePost(Frame& frame, Visit& visit);

// ---- pairing.cc: the setup codes, and who has paired
// No page contains a code. Each code has a button that fetches it, and the log says to whom it was
// shown.

http::Response PairPage(Frame& frame, Visit& visit);
http::Response PairReveal(Frame& frame, Visit& visit);
http::Response PairedPart(Frame& frame, Visit& visit);

// Buttons for the codes of everything that isn't paired yet, and the pairings as they change.
Markup PairingForWizard(const Frame& frame);
// A button that fetches a code, and the place on the page where the code appears. `which` is
// "matter", "bridge" or "cameras".
Markup CodeButton(std::string_view which, const look::Button& button, const Markup& fields = {});
Markup CodePlace(std::string_view which);
std::string FabricText(const Fabric& fabric);  // Apple Home, “its label”
std::string FabricCount(size_t count);         // "2 Matter fabrics"

// ---- logs.cc: the program's log, shown, followed as it grows, and downloaded

http::Response LogsPage(Frame& frame, Visit& visit);
http::Response LogsPart(Frame& frame, Visit& visit);  // the lines that a page doesn't have yet
http::Response LogsText(Frame& frame, Visit& visit);

// The content of a <div class="log">. The lines' times are in `zone`, like all others on the page.
Markup LogLines(const std::vector<Line>& lines, const zone::Zone& zone);

// ---- snapshot.cc: downloads everything that the helper stores, and restores it at the next start
// Both ask for the password again: a snapshot holds every key, and a restore replaces them.

http::Response SnapshotPage(Frame& frame, Visit& visit);
http::Response SnapshotDownload(Frame& frame, Visit& visit);
http::Response SnapshotRestore(Frame& frame, Visit& visit);
http::Response SnapshotCancel(Frame& frame, Visit& visit);

// ---- restart.cc: restarting and updating the program
// The page that asked for it polls until an answer has another Frame::Boot than its own: then the
// new run has started.

http::Response RestartPost(Frame& frame, Visit& visit);
http::Response RestartWait(Frame& frame, Visit& visit);
http::Response UpdateCheck(Frame& frame, Visit& visit);
http::Response UpdatePost(Frame& frame, Visit& visit);

Markup UpdateCard(const Frame& frame);  // empty if the program can't check for updates

// ---- companion.cc: for other programs
// The companion app sends the home to the helper. It pairs once, with the page's password or with a
// code that it has just written over Matter, and gets a bearer token.

http::Response AppPair(Frame& frame, Visit& visit);
// Lets a paired app open the page in a browser that is then signed in. Unpairing the app ends that
// session.
http::Response AppSignIn(Frame& frame, Visit& visit);
// These need a visit whose Sender is known. Any other visit is answered with AppUnauthorized.
http::Response AppHome(Frame& frame, Visit& visit);
http::Response AppChanges(Frame& frame, Visit& visit);
http::Response AppUnpair(Frame& frame, Visit& visit);
http::Response AppUnauthorized();

// Any device on the network can press one of the helper's buttons. The token in the address is the
// only secret, so a wrong one looks like a page that doesn't exist.
http::Response HookPost(Frame& frame, Visit& visit);

}  // namespace tarnwel::ui::pages
