#pragma once

#include <functional>
#include <map>
#include <memory>
#include <vector>

#include "base/lent.h"
#include "matter/server/subscription.h"

namespace tarnwel::server {

// The table of a server's subscriptions: who gets a place, the thread of each, and the list that
// is kept over a restart. Any thread may call it.
class subscriptions {
public:
    explicit subscriptions(frame& around);
    // The node's clusters live longer. Returns when none of them is telling of a change any more.
    void StopWatching();

    void HandleSubscribe(conversation on, ByteView payload);
    size_t Count();

    // As the server's.
    std::vector<Saved> Pending();
    void Drop(uint32_t id);
    Result<void> Resume(const std::shared_ptr<transport::Session>& session, const Saved& saved);

private:
    using pointer = std::shared_ptr<subscription>;
    struct place {
        pointer holder;
        bool live = false;  // it was told everything once
    };
    using places = std::vector<place>;

    bool replaceOlder(const transport::Session& by) REQUIRES(mutex);
    bool makeRoom(const transport::Session& newcomer) REQUIRES(mutex);
    bool isActive(uint32_t id) const REQUIRES(mutex);
    uint32_t freeID() const REQUIRES(mutex);
    // nullptr when there is no room.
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

    Mutex saving;  // lists reach OnSaved in their order; taken before `mutex`
    Mutex mutex;
    places table GUARDED_BY(mutex);  // the oldest first
    std::map<uint32_t, Saved> pending GUARDED_BY(mutex);

    Lent<subscriptions> self{*this};
    std::function<void()> stopWatching;
};

}  // namespace tarnwel::server
