#pragma once

#include <string>

#include "base/context.h"
#include "base/mutex.h"
#include "internal/home/state.h"
#include "internal/ui/config.h"
#include "internal/ui/history/history.h"

namespace tarnwel::ui::history {

// Feeds the dashboard's history with samples of the running program, and keeps it and the home's
// in "graphs.json.gz" of the state directory. Failures are logged. Any thread may call it.
//
// For a demo it does neither: whoever makes that up fills the history.
class Recorder {
public:
    // Gives both histories their window and reads the file. Both must outlive it.
    Recorder(const Config& config, home::State& home);

    history::History History;

    // Takes a sample now, and gives the helper's snapshot that went into it; empty without a
    // helper.
    helper::Snapshot Sample();
    // Also to be called when the home was forgotten, or it would be back at the next start.
    void Save();
    // Samples every 5 seconds and saves every 10 minutes until the context ends; then saves.
    void Run(const Context& context);

    int Cores() const { return cores; }  // that the program may use

private:
    void load();
    // The later of now and the time at which the file was saved: a board without a battery clock
    // starts in the past, where all that is saved would seem to come from the future.
    WallTime asOf() const;

    const Config& config;
    home::State& home;
    const std::string path;  // "": no file
    WallTime fileSaved;      // when the file was that was read at the start
    const int cores;
    // Held from a snapshot to its record: an older one, recorded later, would stop a new timer's
    // run.
    Mutex sampling;
    Mutex saving;  // so that the last to begin writes last
};

}  // namespace tarnwel::ui::history
