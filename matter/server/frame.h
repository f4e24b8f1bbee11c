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

// What all interactions of a server share. Any thread may call it.
class frame {
public:
    frame(Config config, Clock& clock);

    void log(const std::string& line) const;
    void log(const transport::Session& of, const std::string& line) const;

    // A cluster that stays alive, or the status that says what isn't there.
    Result<std::shared_ptr<dm::Cluster>> find(uint16_t endpoint, uint32_t cluster) const;
    bool allowed(const dm::Subject& subject, uint16_t endpoint, uint32_t cluster,
                 dm::Privilege needed) const;

    void commit() const;  // see Config::Commit
    void flush() const;
    // Runs `answer` on a thread beside once the disk has what was committed. All who wait share one
    // flush.
    void afterFlush(std::function<void()> answer);
    void finishAnswers();  // at the end, when nobody begins anything

    // Runs the rest of a conversation, which waits for the peer, on a thread of its own. Its
    // context ends when the server closes, or somebody else needs the place. False when there is no
    // thread to be had.
    bool goOn(const transport::Session& with, const std::string& name,
              std::function<void(const Context&)> rest);
    // Whether there is no place for one more conversation with this peer.
    bool busy(const transport::Session& with);

    const Config config;
    Clock& clock;
    Scope life;
    Threads threads;  // to be joined before anything here goes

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

// What an attribute, a command or an event asks of a subject. One that doesn't exist or doesn't say
// asks the `usual`: rights are checked before existence, so who has none learns nothing.
template <class Entry>
dm::Privilege neededFor(const std::optional<Entry>& entry, dm::Privilege Entry::*own,
                        dm::Privilege usual) {
    return entry && (*entry).*own != dm::Privilege::None ? (*entry).*own : usual;
}

}  // namespace tarnwel::server
