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

// What became of a control.
struct Track {
    Series History;
    std::optional<WallTime> Changed;  // the last change of its value
};

// The home at a moment, for showing. It shares the snapshot and the points with other views.
struct View {
    std::shared_ptr<const Snapshot> Snap;  // null: there is no home
    std::string From;                      // the name of the app that sent it
    std::string SenderID;
    WallTime Received;  // when the home came whole
    WallTime Updated;   // when the last news of it came
    ByControl<Track> Tracks;
    ByAccessory<WallTime> ReachChanged;  // the last change of whether it can be reached

    const Track& TrackOf(const Accessory& accessory, const Control& control) const;  // may be empty
};

// The history as it is kept over a restart. A point is its time in milliseconds since 1970 and its
// value.
struct Saved {
    std::string Sender;
    ByControl<std::vector<std::array<double, 2>>> Points;
    ByControl<WallTime> Changed;
    ByAccessory<WallTime> Reach;
};
void Describe(json::Fields& fields, Saved& saved);

inline constexpr ErrorKind errSendHome{"send the whole home first (PUT /v1/home)"};

// What is known of the home, and what became of it lately. It has one sender at a time: what
// another sends starts anew. Any thread may call it.
class State {
public:
    // How far back the history goes; 24 hours unless it is set to more than 0.
    void SetWindow(Duration window);
    Duration Window() const;

    void Put(Snapshot home, const std::string& sender, const std::string& senderName, WallTime now);
    // The number of changes that it made; those of unknown accessories and controls don't count.
    // errSendHome unless the home came from the same sender.
    Result<int> Apply(const Changes& changes, std::string_view sender, WallTime now);
    // Forgets the home if it came from this sender; "" forgets it in any case.
    void Forget(std::string_view sender);

    struct Reading {
        double Number = 0;
        WallTime At;  // when the last news of the home came
    };
    // The latest number of a control; of "reachable", whether the accessory can be reached.
    std::optional<Reading> Latest(std::string_view accessory, std::string_view control) const;

    home::View View(WallTime now) const;

    std::optional<Saved> Save(WallTime now) const;
    // Takes the history back, unless something came already. The home itself is missing until the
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
    // A copy of it for all views, made for the first after each change.
    mutable std::shared_ptr<const Snapshot> shown GUARDED_BY(mutex);
    std::string sender GUARDED_BY(mutex);
    std::string from GUARDED_BY(mutex);
    WallTime received GUARDED_BY(mutex);
    WallTime updated GUARDED_BY(mutex);
    ByControl<Track> tracks GUARDED_BY(mutex);
    ByAccessory<WallTime> reach GUARDED_BY(mutex);
};

}  // namespace tarnwel::home
