/*
 * Keeps the server informed about new releases and installs them on request. For the web page,
 * updater checks the release site and can leave a request file, and updateHow decides whether that
 * is possible here or a command has to be shown instead. runUpdate is the one-off command that
 * checks or installs. The request file joins the two sides: updater::start writes it, and
 * runUpdate removes it before it tries to install.
 */
#include "cmd/tarnwel-server/update.h"

#include <chrono>

#include "base/text.h"
#include "cmd/tarnwel-server/version.h"
#include "internal/update/installer.h"
#include "internal/update/release.h"
#include "platform/files/files.h"
#include "platform/process/child.h"
#include "platform/process/self.h"

namespace tarnwel {
namespace {

constexpr std::string_view updateRequest = "update-request";  // in the state directory
constexpr const char* watcher = "/etc/systemd/system/tarnwel-server-update.path";
constexpr auto firstLookAfter = std::chrono::seconds(60);

// Reads the settings file on each call, so a saved change counts without a restart. If the file
// can't be loaded, the settings in the options decide.
bool checksUpdates(const options& options) {
    const auto saved = ui::LoadSettings(files::Join(options.dir, ui::SettingsFile));
    return (saved ? saved->Apply(options.settings, options.set).Values : options.settings)
        .CheckUpdates;
}

// The names used in releases.
#if defined(__x86_64__)
constexpr std::string_view architecture = "amd64";
#elif defined(__aarch64__)
constexpr std::string_view architecture = "arm64";
#elif defined(__arm__)
constexpr std::string_view architecture = "arm";
#elif defined(__i386__)
constexpr std::string_view architecture = "386";
#elif defined(__riscv)
constexpr std::string_view architecture = "riscv64";
#else
constexpr std::string_view architecture = "unknown";  // no release has this name
#endif

Result<std::string> versionOf(const Context& context, const std::string& program) {
    // A program that hangs gets 30 seconds, not all the time that the caller has left.
    const Scope limited(context, std::chrono::seconds(30));
    // Without a folder, the system would search for the name on the search path.
    TRY(auto run, process::Run(limited, files::Join(".", program), {"-version"}));
    return std::move(run.Output);
}

Result<void> restart(const Context& context, const std::string& unit) {
    // This is what -restart "" leads to.
    if (unit.empty()) return {};
    // With --no-block systemctl only queues the restart, so success here doesn't mean that the
    // unit is running again.
    TRY(process::Run(context, "systemctl", {"restart", "--no-block", unit}));
    return {};
}

Result<void> check(const Context& context, const update::Client& client, const update::Site& site,
                   const Options::Print& print) {
    TRY(const auto latest, client.Latest(context));
    if (update::Newer(programVersion, latest)) {
        print(Format("Version {} is out; this is {}.\n", latest, programVersion));
    } else {
        // An offer older than this program also ends up here, not only the same version.
        print(Format("This is {}; {} offers {}.\n", programVersion, site.Host(), latest));
    }
    return {};
}

}  // namespace

updateWay updateHow(const std::string& stateFolder, bool hasWatcher, const update::Site& site) {
    updateWay way;
    // Clean lets "/var/lib/tarnwel-server/" match too. The path is also the default of -dir in
    // runUpdate, where the request is looked for, so the two must change together.
    if (hasWatcher && files::Clean(stateFolder) == "/var/lib/tarnwel-server") {
        way.Card.Button = true;
        way.Request = files::Join(stateFolder, updateRequest);
        return way;
    }
    way.Card.Steps =
        "On the computer the helper runs on, paste this into a terminal. It installs the new "
        "version and restarts the helper, and from then on the Update button here does it for you.";
    // Needs at least one base, and uses the first. Request stays empty on this way, which makes
    // canStart false.
    way.Card.Command = "curl -fsSL " + site.Bases.front() + "/install.sh | sh";
    return way;
}

std::unique_ptr<updater> newUpdater(const options& options, const update::Site& site, Logf logf) {
    if (!site.IsSet() || !options.group.empty()) return nullptr;
    // A site that gives no client is logged and then treated like no site at all.
    auto client = update::Client::Of(site);
    if (!client) {
        logf("no update checks: {}", client.error());
        return nullptr;
    }
    auto way = updateHow(options.dir, files::Exists(watcher), site);
    // Holds a copy of the options, because the updater keeps this function after newUpdater has
    // returned.
    const auto isOn = [options] { return checksUpdates(options); };
    return std::make_unique<updater>(*std::move(client), site.Host(), std::move(way), isOn,
                                     std::move(logf));
}

// siteHost and way never change after this, so check is the only member with state that threads
// share.
updater::updater(update::Client client, std::string siteHost, updateWay way,
                 std::function<bool()> isOn, Logf logf)
    : siteHost(std::move(siteHost)),
      way(std::move(way)),
      check(std::move(client), {.Current = std::string(programVersion),
                                .On = std::move(isOn),
                                .Logf = std::move(logf)}) {}

void updater::run(const Context& context) { check.Run(context, firstLookAfter); }

// Fills the constant card with what the checker knows. A failed check only adds its error text
// here; the version fields are still copied as the checker gives them.
ui::UpdateInfo updater::info(const update::CheckState& known) const {
    auto card = way.Card;
    card.Current = known.Current;
    card.Latest = known.Latest;
    card.Newer = known.Newer;
    card.Checked = known.Checked;
    if (known.Err) card.Err = Format("{} didn't answer ({}).", siteHost, *known.Err);
    return card;
}

ui::UpdateInfo updater::state() const { return info(check.State()); }

ui::UpdateInfo updater::now(const Context& context) { return info(check.Check(context)); }

// Call this only when canStart() is true, since otherwise there is no path to write to.
Result<void> updater::start(WallTime now) const {
    return files::Write(way.Request, AsBytes(Format("{}\n", UnixSeconds(now))),
                        files::Rights::Private);
}

Result<void> runUpdate(const Context& context, const update::Site& site,
                       const std::vector<std::string>& arguments, const Options::Print& print) {
    std::string binary = process::OwnPath().value_or("");
    std::string unit = "tarnwel-server";
    std::string dir = "/var/lib/tarnwel-server";
    bool onlyCheck = false;
    // The values above are the defaults. Parsing overwrites them through these pointers, so they
    // must be read only after parseOnly.
    Options options(
        "tarnwel-server update",
        {{"bin", &binary, "the binary to replace"},
         {"restart", &unit, "the systemd unit to restart after an update; \"\" restarts nothing"},
         {"dir", &dir, "the state directory, where the web page may have asked for the update"},
         {"check", &onlyCheck, "only say whether a newer version is out"}});
    TRY(parseOnly(options, arguments, print));
    // Even if it fails: the unit that watches this file would start it again at once.
    if (!onlyCheck) static_cast<void>(files::Remove(files::Join(dir, updateRequest)));
    // The ten minutes cover the whole rest of the command, including the download and the
    // installation.
    const Scope limited(context, std::chrono::minutes(10));
    TRY(auto client, update::Client::Of(site));
    if (onlyCheck) return check(limited, client, site, print);

    update::Installer installer;
    installer.Client = std::move(client);
    installer.Site = site.Host();
    // Linux adds " (deleted)" to the path of a running program whose file was removed or replaced.
    // That mark is no part of the file's name.
    installer.Binary = process::WithoutDeletedMark(binary);
    installer.Arch = architecture;
    installer.Current = programVersion;
    installer.Version = versionOf;
    // Uses the context that the installer passes in, not `limited` directly.
    installer.Restart = [&](const Context& end) { return restart(end, unit); };
    installer.Logf = [&](const std::string& line) { print(line + "\n"); };
    TRY(const auto installed, installer.Run(limited));
    // An empty version means that nothing was installed, for instance because the site offers the
    // current one.
    if (!installed.empty()) {
        print(Format("Updated the Pendrake Helper from {} to {}.\n", programVersion, installed));
    }
    return {};
}

}  // namespace tarnwel
