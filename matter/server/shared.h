#pragma once

#include <functional>
#include <list>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "base/context.h"
#include "base/late_work.h"
#include "base/mutex.h"
#include "base/threads.h"
#include "matter/dm/node.h"
#include "matter/im/message.h"
#include "matter/server/server.h"
#include "matter/transport/session.h"

namespace tarnwel::server {

// Shared by all interactions of a server. Any thread may call it.
class sharedState {
public:
    sharedState(Config config, Clock& clock);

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

inline constexpr uint16_t interactionModel = 1;  // the protocol's number

bool isOpcode(const transport::Message& message, im::Opcode opcode);

// The server's side of one exchange. It ends with the first message that the server sends, unless
// Keep was called. Copies share the exchange; destroying the last copy closes it.
class conversation {
public:
    conversation(const sharedState& shared, const transport::Message& first);
    // Opens an exchange on which the server speaks first, and keeps it.
    static Result<conversation> Open(const sharedState& shared,
                                     const std::shared_ptr<transport::Session>& with);

    const std::shared_ptr<transport::Session>& Session() const { return first.Session; }
    void Log(const std::string& line) const;

    // Keeps the exchange for more messages. Call it before the transport's handler returns.
    Result<void> Keep();

    Result<void> Send(im::Opcode opcode, const Result<Bytes>& payload) const;
    Result<void> SendStatus(im::Status status) const;
    // Ends the exchange with a status. It doesn't matter whether the peer receives it.
    void Refuse(im::Status status) const;

    // These two need a kept exchange. They wait for ResponseTimeout plus `longer`.
    Result<transport::Message> Receive(const Context& context, Duration longer = {}) const;
    Result<void> AwaitStatus(const Context& context) const;  // fails unless it is Success

    void Close() const;  // the last message is still repeated until it arrives

private:
    const sharedState* shared;
    transport::Message first;  // without its payload
    std::shared_ptr<transport::Exchange> kept;
};

// The peer of a session, for access checks.
dm::Subject subjectOf(const transport::Session& session);

// One interaction of a controller, including all its messages, as the clusters see it. Only one
// thread at a time may use it.
class request final : private dm::Session {
public:
    explicit request(std::shared_ptr<transport::Session> from, bool timed = false);
    request(const request&) = delete;
    request& operator=(const request&) = delete;

    dm::Ctx At(uint16_t endpoint);
    // Runs the clusters' deferred work. That may close the session, so send the answer and close
    // its exchange first: only then is a lost answer repeated.
    void Finish();

    const dm::Subject Subject;
    const bool Timed;
    // The attributes written so far. Later items for them skip the checks of rights and versions:
    // otherwise a controller that rewrites the access list ("empty, then append") would lock itself
    // out.
    std::set<dm::Path> Written;
    bool Unfinished = false;  // its last message announced more
    bool Unsaved = false;     // the answer must wait for the disk

private:
    Bytes AttestationChallenge() const override;
    void BindFabric(uint8_t fabric) override;

    const std::shared_ptr<transport::Session> session;
    std::vector<dm::RequestEnd> deferred;
};

}  // namespace tarnwel::server
