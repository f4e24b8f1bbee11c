#pragma once

#include <functional>
#include <list>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/context.h"
#include "base/late_work.h"
#include "base/mutex.h"
#include "base/threads.h"
#include "matter/server/server.h"

namespace tarnwel::server {

// Shared by all interactions of a server. Any thread may call it.
class frame {
public:
    frame(Config config, Clock& clock);

    void log(const std::string& line) const;
    void log(const transport::Session& of, const std::string& line) const;

    // Gives the cluster and keeps it alive, or the status for a missing endpoint or cluster.
    Result<std::shared_ptr<dm::Cluster>> find(uint16_t endpoint, uint32_t cluster) const;
    bool allowed(const dm::Subject& subject, uint16_t endpoint, uint32_t cluster,
                 dm::Privilege needed) const;

    void flush() const;
    // Runs `answer` on another thread once all changes are on the disk. Answers that wait at the
    // same time share one flush.
    void afterFlush(std::function<void()> answer);
    void finishAnswers();  // at the end, when no new request can begin

    // Runs the rest of a conversation, which waits for the peer, on a thread of its own. Its
    // context ends when the server closes, or when another conversation needs the place. Returns
    // false if the thread couldn't be started.
    bool goOn(const transport::Session& with, const std::string& name,
              std::function<void(const Context&)> rest);
    // Whether there is no room for another conversation with this peer.
    bool busy(const transport::Session& with);

    const Config config;
    Clock& clock;
    Scope life;
    Threads threads;  // joined before the other members are destroyed

private:
    struct waiting {
        const transport::PeerName peer;
        Scope life;
    };
    using waitingList = std::list<std::shared_ptr<waiting>>;

    void answerAll();
    waitingList::iterator placeFor(const transport::PeerName& newcomer) REQUIRES(mutex);

    Mutex mutex;
    waitingList conversations GUARDED_BY(mutex);  // the oldest first
    std::vector<std::function<void()>> unanswered GUARDED_BY(mutex);
    LateWork flusher;
};

// The privilege that an attribute, a command or an event needs. If it doesn't exist or names none,
// that is `usual`: rights are checked before existence, so that a peer without rights learns
// nothing.
template <class Entry>
dm::Privilege neededFor(const std::optional<Entry>& entry, dm::Privilege Entry::*own,
                        dm::Privilege usual) {
    return entry && (*entry).*own != dm::Privilege::None ? (*entry).*own : usual;
}

}  // namespace tarnwel::server
