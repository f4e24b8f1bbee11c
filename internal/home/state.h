#pragma once

#include <array>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/mutex.h"
#include "internal/home/history.h"
#include "internal/home/snapshot.h"

namespace tarnwel::home {

template <class T>
using ByAccessory = std::map<std::string, T, std::less<>>;
template <class T>
using ByControl = ByAccessory<std::map<std::string, T, std::less<>>>;  // by accessory, then control

// The history of a control.
struct Track {
    Series History;
    std::optional<WallTime> Changed;  // the last change of its value
};

// The home at one moment, for display. Views share the snapshot and the points.
struct View {
    std::shared_ptr<const Snapshot> Snap;  // null: there is no home
    std::string From;                      // the name of the app that sent it
    std::string SenderID;
    WallTime Received;  // when the whole home arrived
    WallTime Updated;   // when the last news arrived
    ByControl<Track> Tracks;
    ByAccessory<WallTime> ReachChanged;  // when its reachability last changed

    const Track& TrackOf(const Accessory& accessory, const Control& control) const;  // may be empty
};

// The history in the form for the disk. A point is the time in milliseconds since 1970 and the
// value.
struct Saved {
    std::string Sender;
    ByControl<std::vector<std::array<double, 2>>> Points;
    ByControl<WallTime> Changed;
    ByAccessory<WallTime> Reach;
};
void Describe(json::Fields& fields, Saved& saved);

// The home and its recent history. It has one sender at a time: a home from another sender starts a
// new history. Any thread may call it.
class State {
public:
    // Sets how far back the history goes. Values up to 0 mean the default, 24 hours.
    void SetWindow(Duration window);
    Duration Window() const;

    void Put(Snapshot home, const std::string& sender, const std::string& senderName,
             const Moment& at);
    // Returns the number of changes that were made; those of unknown accessories and controls don't
    // count. Fails unless the home came from the same sender.
    Result<int> Apply(const Changes& changes, std::string_view sender, const Moment& at);
    // Removes the home if it came from this sender; "" always removes it.
    void Forget(std::string_view sender);

    struct Reading {
        double Number = 0;
        MonoTime At;  // when the last news of the home arrived
    };
    // The latest number of a control. The control "reachable" says whether the accessory can be
    // reached.
    std::optional<Reading> Latest(std::string_view accessory, std::string_view control) const;

    home::View View(WallTime now) const;

    std::optional<Saved> Save(WallTime now) const;
    // Restores the history, unless news has already arrived. The home itself is missing until the
    // sender sends it again.
    void Restore(const Saved& saved, WallTime now);

private:
    Duration span() const REQUIRES(mutex);
    void forget() REQUIRES(mutex);
    Track follow(Track track, const Control& control, const Control* before, WallTime now)
        REQUIRES(mutex);
    bool addNumber(Track& track, const Value& value, WallTime at, WallTime now) REQUIRES(mutex);
    int apply(const Change& change, Accessory& accessory, WallTime now) REQUIRES(mutex);

    mutable Mutex mutex;
    Duration window GUARDED_BY(mutex){};
    std::optional<Snapshot> snap GUARDED_BY(mutex);
    // A copy for all views, created on first use after each change.
    mutable std::shared_ptr<const Snapshot> shown GUARDED_BY(mutex);
    std::string sender GUARDED_BY(mutex);
    std::string from GUARDED_BY(mutex);
    WallTime received GUARDED_BY(mutex);
    Moment updated GUARDED_BY(mutex);
    ByControl<Track> tracks GUARDED_BY(mutex);
    ByAccessory<WallTime> reach GUARDED_BY(mutex);
};

}  // namespace tarnwel::home
