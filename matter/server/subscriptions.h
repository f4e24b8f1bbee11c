#pragma once

#include <functional>
#include <map>
#include <memory>
#include <vector>

#include "base/lent.h"
#include "matter/server/subscription.h"

namespace tarnwel::server {

// The table of a server's subscriptions: it assigns places and keeps the saved list. Any thread may
// call it.
class subscriptions {
public:
    explicit subscriptions(sharedState& shared);
    // Call this at the end, since the node's clusters live longer. Returns when none of them is
    // reporting a change any more.
    void StopWatching();
    // Waits for reports in progress. Call it when the server's life has ended.
    void Clear();

    void HandleSubscribe(conversation on, ByteView payload);
    size_t Count();

    // Same as the server's.
    std::vector<Saved> Pending();
    void Drop(uint32_t id);
    Result<void> Resume(const std::shared_ptr<transport::Session>& session, const Saved& saved);

private:
    using pointer = std::shared_ptr<subscription>;
    struct place {
        pointer holder;
        bool kept = false;  // its first report has arrived, so it is in the saved list
    };
    using places = std::vector<place>;

    bool replaceOlder(const transport::Session& by) REQUIRES(mutex);
    bool makeRoom(const transport::Session& newcomer) REQUIRES(mutex);
    bool isActive(uint32_t id) const REQUIRES(mutex);
    uint32_t freeID() const REQUIRES(mutex);
    pointer add(uint32_t id, const std::shared_ptr<transport::Session>& session,
                im::SubscribeRequest wanted) REQUIRES(mutex);

    void begin(const pointer& one, const conversation& on);
    void keep(const pointer& one);
    void start(const pointer& one, const char* how);
    void remove(const pointer& one);
    places::iterator retire(places::iterator one, const Error& why) REQUIRES(mutex);
    void sweep();
    void changed(const dm::Change& change);

    std::vector<Saved> saved();
    void save();

    sharedState& shared;

    Mutex saving;  // keeps OnSaved's calls in order; taken before `mutex`
    Mutex mutex;
    LateWork sweeper;                                // removes those that have ended
    places table GUARDED_BY(mutex);                  // the oldest first
    std::vector<pointer> retired GUARDED_BY(mutex);  // for the sweeper, who may wait for their end
    std::map<uint32_t, Saved> pending GUARDED_BY(mutex);

    Lent<subscriptions> self{*this};
    std::function<void()> stopWatching;
};

}  // namespace tarnwel::server
