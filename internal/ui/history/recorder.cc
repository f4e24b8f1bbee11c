#include "internal/ui/history/recorder.h"

#include <algorithm>

#include "base/present.h"
#include "base/text.h"
#include "base/wait.h"
#include "internal/ui/history/graphs_file.h"
#include "platform/files/files.h"
#include "platform/process/self.h"

namespace tarnwel::ui::history {
namespace {

constexpr std::string_view fileName = "graphs.json.gz";
constexpr std::chrono::seconds sampleInterval(5);
constexpr std::chrono::minutes saveInterval(10);
constexpr int demoCores = 4;  // so that it looks the same wherever it is made

int countCores() {
    const auto usage = process::OwnUsage();
    return usage ? usage->Processors : 1;
}

}  // namespace

Recorder::Recorder(const Config& config, home::State& home)
    : History(config.Running.History()),
      config(config),
      home(home),
      path(config.Demo || config.Dir.empty() ? "" : files::Join(config.Dir, fileName)),
      cores(config.Demo ? demoCores : countCores()) {
    home.SetWindow(History.Window);
    if (!path.empty()) load();
}

void Recorder::load() {
    const auto file = ReadGraphs(path);
    if (!file) {
        if (Is(file.error(), system::ErrNotFound)) return;
        config.Logf("ui: {}: {}; the graphs start again", fileName, file.error());
        return;
    }
    fileSaved = file->Saved;
    const auto now = asOf();
    if (file->Dashboard) History.Restore(*file->Dashboard, now);
    if (!file->Home) return;
    // The app may have been unpaired while the program didn't run.
    const auto paired = config.Store.Senders();
    if (std::ranges::find(paired, file->Home->Sender, &Sender::ID) != paired.end()) {
        home.Restore(*file->Home, now);
    }
}

WallTime Recorder::asOf() const {
    const auto [now, mono] = config.Clock.Now();
    if (now < EarliestPresent) return std::max(now, fileSaved);
    const bool isJustStarted = mono - config.Started.Mono < saveInterval;
    // If the clock is set and the file's time is this far ahead, the file's time is wrong.
    const bool isNear = fileSaved - now < std::chrono::days(366);
    return isJustStarted && isNear ? std::max(now, fileSaved) : now;
}

helper::Snapshot Recorder::Sample() {
    const MutexLock lock(sampling);
    auto snapshot = config.Helper ? config.Helper() : helper::Snapshot();
    if (config.Demo) return snapshot;
    const auto lines = config.Logs.Since(History.LastSeq()).Lines;
    history::Sample sample{config.Now(), config.Helper ? &snapshot : nullptr, lines};
    if (const auto usage = process::OwnUsage()) {
        sample.Memory = usage->Memory;
        sample.Processor = usage->Processor;
    }
    History.Record(sample);
    return snapshot;
}

void Recorder::Save() {
    if (path.empty()) return;
    MutexLock one(saving);
    const auto now = asOf();
    const auto written = WriteGraphs(path, {GraphsVersion, now, History.Save(now), home.Save(now)});
    one.Unlock();

    MutexLock telling(lock);
    const bool wasFailing = !failure.empty();
    failure = written ? "" : written.error().Text();
    telling.Unlock();
    if (!written && !wasFailing) config.Logf("ui: couldn't save the graphs: {}", written.error());
    if (written && wasFailing) config.Logf("ui: the graphs are saved again");
}

std::string Recorder::Unsaved() const {
    const MutexLock telling(lock);
    return failure;
}

void Recorder::Run(const Context& context) {
    auto saved = config.Now();
    do {
        Sample();
        if (const auto now = config.Now(); now - saved >= saveInterval || now < saved) {
            Save();
            saved = now;
        }
    } while (Sleep(context, sampleInterval));
    Save();
}

}  // namespace tarnwel::ui::history
