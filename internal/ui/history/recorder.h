#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/context.h"
#include "base/mutex.h"
#include "base/result.h"
#include "internal/home/state.h"
#include "internal/ui/config.h"
#include "internal/ui/history/history.h"

namespace tarnwel::ui::history {

// The data of all graphs, which survives a restart. On the disk it is JSON text, compressed with
// gzip.
struct GraphsFile {
    int64_t Version = 0;
    WallTime Saved;
    std::optional<history::Saved> Dashboard;
    std::optional<home::Saved> Home;
};

inline constexpr int64_t GraphsVersion = 1;

// The reader refuses larger files, so the writer keeps to these limits. Parsing takes memory for
// each value.
struct Limits {
    size_t MaxSize = size_t{64} << 20;
    size_t MaxValues = 1'000'000;
};

// Leaves out the home's oldest points until the text is within the limits.
std::string EncodeGraphs(GraphsFile file, const Limits& limits = {});
Result<GraphsFile> DecodeGraphs(std::string_view text, const Limits& limits = {});

Result<void> WriteGraphs(const std::string& path, GraphsFile file);
Result<GraphsFile> ReadGraphs(const std::string& path);  // system::ErrNotFound if there is none

// Feeds the dashboard's history with samples of the running program, and saves it and the home's
// history in "graphs.json.gz" in the state directory. It logs when that begins to fail, and when it
// works again. Any thread may call it.
//
// In a demo it does neither: the demo fills the history itself.
class Recorder {
public:
    // Sets the window of both histories and reads the file. `config` and `home` must outlive the
    // recorder.
    Recorder(const Config& config, home::State& home);

    history::History History;

    // Takes a sample now, and returns the helper's snapshot in it. That is empty without a helper.
    helper::Snapshot Sample();
    // Call it after forgetting the home too, or the next start brings the home's graphs back.
    void Save();
    // Why the last save failed, or "". No other file is written as regularly, so this shows a full
    // disk even while nobody changes anything.
    std::string Unsaved() const;
    // Samples every 5 seconds and saves every 10 minutes until the context ends; then saves.
    void Run(const Context& context);

    int Cores() const { return cores; }  // processors that the program may use

private:
    void load();
    // Now, or the later time at which the file was saved. A board without a battery clock starts in
    // the past, so everything in the file would seem to come from the future. If the clock is set
    // some minutes later and the file's time is still ahead, it was wrong when the file was saved.
    WallTime asOf() const;

    const Config& config;
    home::State& home;
    const std::string path;  // "" for no file
    WallTime fileSaved;      // the time in the file that was read at the start
    const int cores;
    // Held from taking a snapshot until it is recorded. An older snapshot that is recorded later
    // would end a new timer's run.
    Mutex sampling;
    Mutex saving;  // one save at a time, so an older one never overwrites a newer one
    mutable Mutex lock;
    std::string failure GUARDED_BY(lock);
};

}  // namespace tarnwel::ui::history
