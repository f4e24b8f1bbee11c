/*
 * Prepares what the rest of the server shares, in a fixed order: claim the folder and the UDP
 * port, restore a staged snapshot, apply the settings, find the time zone and the interface, then
 * read the setup code and the tokens. Required steps return their error to the caller; a full disk
 * is logged instead, and work goes on in the background. The workers that wait for room or for
 * another interface don't alter the shared members. They cancel the running scope with errRestart,
 * so that the next start goes through Open again.
 */
#include "cmd/tarnwel-server/core.h"

#include <cerrno>

#include "base/text.h"
#include "base/wait.h"
#include "cmd/tarnwel-server/network.h"
#include "cmd/tarnwel-server/page_command.h"
#include "internal/drivers/all/all.h"
#include "internal/snapshot/restore.h"
#include "platform/files/files.h"
#include "platform/process/self.h"

namespace tarnwel {
namespace {

constexpr size_t minApiToken = 16;
constexpr size_t maxTokenFile = size_t{64} << 10;

// Trimming drops the newline that editors put at the end of a file. A blank file gives an empty
// token, which readTokens refuses for the API but accepts for ntfy.
Result<std::string> readToken(const std::string& path) {
    TRY(const auto content, files::Read(path, maxTokenFile));
    return std::string(Trim(AsText(content)));
}

bool isFullDisk(const Error& error) {
    const auto* failure = As<system::Failure>(error);
    return failure != nullptr && (failure->Number == ENOSPC || failure->Number == EDQUOT);
}

// Also reports crashes to "crash.log".
Result<void> keepCrashLog(const std::string& path) {
    constexpr size_t maxOctets = size_t{1} << 20;
    TRY(const auto file, files::OpenLog(path, maxOctets));
    return process::ReportCrashes(file.Number());
}

}  // namespace

// The logf parameter has been moved from by the time world is built, hence this->logf. Members are
// initialised in the order of the header, which must keep logf and drivers before world.
core::core(Scope& running, const tarnwel::options& options, Logf logf)
    : running(running),
      options(options),
      logf(std::move(logf)),
      drivers(all::Drivers()),
      world(drivers.Open(options.dir, root.Time(), this->logf, dirArgument(options.dir))) {}

Result<void> core::Open() {
    // These two come first, so that nothing changes if another server is running.
    TRY(lockFolder());
    const net::Endpoint all{net::Address::Any6(), static_cast<uint16_t>(options.port)};
    TRY(port, net::UdpSocket::Open({.Bind = all, .BothFamilies = true}));

    // Without the lock, another server may still be writing its temporary files here.
    if (lock) removeLeftovers();
    if (!options.group.empty()) {
        const auto kept = keepCrashLog(file("crash.log"));
        if (!kept) logf("crash.log: {}", kept.error());
    }
    // This has to precede readSetup, which reads the folder as the restore leaves it.
    TRY(restoreSnapshot());
    applySettings(options, logf);
    const auto& name = options.settings.TimeZone;
    TRY(timeZone, name.empty() ? zone::Zone::Local() : zone::Zone::Load(name));
    TRY(interface, awaitInterface(running, options.iface, logf));
    // An interface that a person named is kept even if another one appears. The worker compares
    // with interface.Name, so it starts after that is set.
    if (options.iface.empty()) {
        following.emplace(root, "network", [this](const Context& life) { followNetwork(life); });
    }
    TRY(readSetup());
    return readTokens();
}

std::string core::file(std::string_view name) const { return files::Join(options.dir, name); }

Result<void> core::lockFolder() {
    auto taken = files::Lock::TakeFolder(options.dir);
    if (taken) {
        lock = *std::move(taken);
        return {};
    }
    // A folder held by another server stops the start. Other failures to lock are logged, and lock
    // stays empty.
    if (Is(taken.error(), files::ErrLocked)) {
        return Error("another tarnwel-server is using " + options.dir);
    }
    logf("{}; make sure that no other server uses this folder", taken.error());
    return {};
}

// They may hold keys, even of homes that were forgotten since.
void core::removeLeftovers() const {
    // The state directory may also contain other people's files.
    for (const auto& removed : {files::RemoveLeftovers(options.dir, files::Depth::Folder),
                                files::RemoveLeftovers(file("bridge"), files::Depth::Tree)}) {
        if (!removed) logf("temporary files: {}", removed.error());
    }
}

Result<void> core::restoreSnapshot() {
    const auto restored = snapshot::Apply(options.dir);
    if (!restored && Is(restored.error(), snapshot::ErrNoRoom)) {
        logf("{}; starting with the files as they are", restored.error());
        restoring.emplace(root, "restore", [this](const Context& context) { awaitRoom(context); });
        return {};
    }
    if (!restored) return Wrap("restoring the snapshot", restored.error());
    if (!restored->empty()) {
        logf("snapshot restored: {} files; old files kept in before-restore", restored->size());
    }
    return {};
}

// Looks every ten minutes. It doesn't apply the snapshot itself, because the server is using the
// files by now; the restart lets restoreSnapshot do it before they are read.
void core::awaitRoom(const Context& context) const {
    while (Sleep(context, std::chrono::minutes(10))) {
        if (!snapshot::Staged(options.dir)) return;  // somebody has cancelled it on the page
        if (snapshot::CheckRoom(options.dir)) return running.Cancel(errRestart);
    }
}

// The name is built into the responder and the node when they are made, so a change takes a
// restart.
void core::followNetwork(const Context& context) const {
    const auto other = awaitOtherInterface(context, interface.Name);
    if (!other) return;
    logf("changing from the network interface {} to {}", interface.Name, *other);
    running.Cancel(errRestart);
}

Result<void> core::readSetup() {
    const auto path = file("setup.json");
    auto loaded = setupcode::Load(path, macID(interface));
    if (loaded) {
        setup = *std::move(loaded);
        return {};
    }
    // A file that exists but can't be loaded stops the start, rather than being replaced by a new
    // code.
    if (files::Exists(path)) return loaded.error();
    // Nobody could pair with a code that is never saved. A home is served all the same.
    if (!isFullDisk(loaded.error()) && !files::Exists(file("state.json"))) {
        return Wrap("nothing can be saved in " + options.dir, loaded.error());
    }
    logf("{}; the setup code is saved later", loaded.error());
    // The code must be in place before the saver starts, since saveSetup writes this member.
    setup = setupcode::New(crypto::SystemRandom(), macID(interface));
    saving.emplace(
        root.Time(), "setup code", [this] { return saveSetup(); }, logf);
    saving->Save(std::chrono::seconds(10));
    return {};
}

Result<void> core::saveSetup() const {
    auto saved = setupcode::Save(file("setup.json"), setup);
    // An existing file counts as done here, so the saver sees no failure. After the restart,
    // readSetup loads the code that the other program saved.
    if (saved || !Is(saved.error(), system::ErrExists)) return saved;
    // Another program has saved a code first, and may have shown it to a person.
    running.Cancel(errRestart);
    return {};
}

Result<void> core::readTokens() {
    ntfyToken = options.settings.NtfyToken;
    if (!options.ntfyTokenFile.empty()) {
        TRY(ntfyToken, readToken(options.ntfyTokenFile));
    }
    if (options.apiTokenFile.empty()) return {};
    TRY(apiToken, readToken(options.apiTokenFile));
    // Counted after trimming: 15 fail and 16 pass. Without a token file, apiToken stays empty and
    // this check isn't reached.
    if (apiToken.size() < minApiToken) {
        return Errorf("the API token must be at least {} characters", minApiToken);
    }
    return {};
}

}  // namespace tarnwel
