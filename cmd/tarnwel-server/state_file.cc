/*
 * Reads, checks and writes "state.json", and keeps it up to date while the server runs. nextRun
 * turns the last run's state into the first of a new one, and keptState then holds such a state
 * and saves it. Change edits it under the mutex and wakes the saver; the saver and Flush both go
 * through the group commit, which calls write. checkSnapshot tries the same decoding on files that
 * aren't in place yet.
 */
#include "cmd/tarnwel-server/state_file.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "cmd/tarnwel-server/options.h"
#include "internal/setupcode/setupcode.h"
#include "matter/attest/attest.h"
#include "matter/device/device.h"
#include "platform/jsonfile/jsonfile.h"

namespace tarnwel {

void Describe(json::Fields& fields, nodeLabels& labels) {
    fields("Name", labels.Name, json::OmitEmpty);
    fields("Location", labels.Location, json::OmitEmpty);
}

void Describe(json::Fields& fields, stateFile& state) {
    // The device's fields stand at the top level of the file, beside "Labels", not in an object of
    // their own.
    fields.Embed(state.Device);
    fields("Labels", state.Labels, json::OmitEmpty);
    fields("RebootCount", state.RebootCount, json::OmitEmpty);
    fields("NextEvent", state.NextEvent, json::OmitEmpty);
    fields("Subscriptions", state.Subscriptions, json::OmitEmpty);
    fields("Resumptions", state.Resumptions, json::OmitEmpty);
    fields("Helper", state.Helper, json::OmitEmpty);
    fields("Counts", state.Counts, json::OmitEmpty);
    fields("ResetBy", state.ResetBy, json::OmitEmpty);
}

Result<stateFile> loadState(const std::string& path) {
    auto state = jsonfile::Load<stateFile>(path);
    // Only a damaged file gets the advice to restore or move it. Other failures, such as denied
    // access, pass unchanged.
    if (!state && Is(state.error(), jsonfile::ErrDamaged)) return damagedState(state.error());
    return state;
}

Error damagedState(const Error& why) {
    return {why.Text() +
                ". The file is damaged: restore it from a backup, or move it away to "
                "start without the homes and the accessories' settings",
            why};
}

Result<void> saveState(const std::string& path, const stateFile& state) {
    return jsonfile::Save(path, state, {.FinalLineFeed = false});
}

namespace {

// Builds a device and drops it again, because decoding alone accepts states that Create refuses,
// such as an ACL entry without its fabric.
Result<void> checkState(std::string_view content, Clock& clock) {
    stateFile state;
    TRY(jsonfile::DecodeInto(content, state));
    TRY(auto maker, attest::BuiltIn());
    TRY(device::Device::Create({.Attestation = std::move(maker)}, clock, state.Device));
    return {};
}

}  // namespace

Result<void> checkSnapshot(const snapshot::Snapshot& files, Clock& clock) {
    const auto check = [&](const std::string& name, const auto& read) -> Result<void> {
        const auto file = files.Files.find(name);
        // A file that the snapshot lacks is no failure.
        if (file == files.Files.end()) return {};
        const auto done = read(AsText(file->second));
        if (!done) return Wrap(name, done.error());
        return {};
    };
    TRY(check("setup.json", setupcode::Parse));
    return check("state.json", [&](std::string_view text) { return checkState(text, clock); });
}

newRun nextRun(stateFile last, const options& given, WallTime now) {
    using std::chrono::milliseconds;
    newRun run;
    auto& next = run.State;
    // The service's options stay, and it starts again with them.
    run.ForgetsHomes = given.reset && last.ResetBy != given.line;
    // With the line "-reset", the first run finds another ResetBy, forgets the homes and notes the
    // line. The next run with the same line finds it noted and keeps them. Both counters go on
    // even then, so event numbers don't start over.
    if (run.ForgetsHomes) {
        next.RebootCount = last.RebootCount;
        next.NextEvent = last.NextEvent;
        next.Helper = std::move(last.Helper);
        next.ResetBy = given.line;
    } else {
        next = std::move(last);
        // A restart by itself adds -reset=false.
        if (!given.set.contains("reset")) next.ResetBy.clear();
    }
    for (const auto& option : helper::countOptions()) {
        next.Counts[option.Name] = given.settings.*option.Count;
    }
    // Stays at 65535 instead of wrapping to 0.
    if (next.RebootCount < UINT16_MAX) next.RebootCount++;
    const auto time = std::chrono::floor<milliseconds>(now).time_since_epoch().count();
    // The file holds the end of the run's range from the start, so even after a crash the next run
    // begins beyond it. At 5000 ms, a last value of 9000 gives 9000 + 1048576 = 1057576; a last
    // value of 4000 gives way to the clock, 1053576.
    next.NextEvent = std::max(next.NextEvent, static_cast<uint64_t>(time)) + eventsOfRun;
    return run;
}

// The saver takes this->logf because the parameter of that name has been moved from by then.
keptState::keptState(Clock& clock, std::string path, stateFile state, Logf logf)
    : path(std::move(path)),
      logf(std::move(logf)),
      state(std::move(state)),
      saver(
          clock, "state", [this] { return commit.Run(); }, this->logf) {
    saver.Save();
    Flush();
}

// `change` runs under the mutex, so keep it short. Save comes after the unlock, since write needs
// the same mutex.
void keptState::Change(const std::string& what, const std::function<void(stateFile&)>& change) {
    {
        const MutexLock lock(mutex);
        change(state);
        unsaved = true;
        if (!what.empty()) unreported.push_back(what);
    }
    saver.Save();
}

void keptState::Flush() { static_cast<void>(commit.Run()); }

Result<void> keptState::write() {
    MutexLock lock(mutex);
    if (!unsaved) return {};
    // Cleared before the slow write, which runs without the lock: a change made meanwhile sets it
    // again and is written next time.
    unsaved = false;
    const stateFile now = state;
    const auto changes = std::exchange(unreported, {});
    lock.Unlock();

    const auto saved = saveState(path, now);
    lock.Lock();
    failure = saved ? "" : saved.error().Text();
    // An assignment would lose a change made during a successful write.
    unsaved |= !saved;
    lock.Unlock();
    if (!saved) return saved;
    for (const auto& what : changes) logf("state saved: " + what);
    return {};
}

stateFile keptState::Now() const {
    const MutexLock lock(mutex);
    return state;
}

std::string keptState::Failure() const {
    const MutexLock lock(mutex);
    return failure;
}

}  // namespace tarnwel
