#pragma once

#include <functional>
#include <map>
#include <memory>
#include <vector>

#include "base/lent.h"
#include "matter/server/subscription.h"

namespace tarnwel::server {

// The table of a server's subscriptions: it assigns places, runs a thread for each, and keeps the
// saved list. Any thread may call it.
class subscriptions {
public:
    explicit subscriptions(frame& around);
    // Call this at the end, since the node's clusters live longer. Returns when none of them is
    // reporting a change any more.
    void StopWatching();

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
        bool live = false;  // its first report has arrived
    };
    using places = std::vector<place>;

    bool replaceOlder(const transport::Session& by) REQUIRES(mutex);
    bool makeRoom(const transport::Session& newcomer) REQUIRES(mutex);
    bool isActive(uint32_t id) const REQUIRES(mutex);
    uint32_t freeID() const REQUIRES(mutex);
    // Gives nullptr when there is no room.
    pointer add(uint32_t id, const std::shared_ptr<transport::Session>& session,
                im::SubscribeRequest wanted) REQUIRES(mutex);
    places::iterator placeOf(const pointer& one) REQUIRES(mutex);

    void begin(const pointer& one, const conversation& on);
    void establish(const pointer& one, const char* how);
    void serve(const pointer& one);
    void remove(const pointer& one);
    void changed(const dm::Change& change);

    std::vector<Saved> saved();
    void save();

    frame& around;

    Mutex saving;  // keeps OnSaved's calls in order; taken before `mutex`
    Mutex mutex;
    places table GUARDED_BY(mutex);  // the oldest first
    std::map<uint32_t, Saved> pending GUARDED_BY(mutex);

    Lent<subscriptions> self{*this};
    std::function<void()> stopWatching;
};

}  // namespace tarnwel::server
