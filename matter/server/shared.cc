/*
 * Carries out what the interactions have in common: cluster lookup, rights, answers that wait for
 * the disk, and threads for conversations that wait for the peer. An answer passes through
 * afterFlush into a queue, which answerAll empties behind one flush. A conversation that goes on
 * needs Keep before Receive, and goOn gives it a thread and a context. The mutex guards only the
 * queue and the list of conversations; flushing, answering and cancelling happen outside it.
 */
#include "matter/server/shared.h"

#include <utility>

#include "base/fair_share.h"
#include "base/text.h"
#include "base/thread.h"

namespace tarnwel::server {

namespace {

// Each has a thread, and a read holds up to a megabyte, for half a minute or longer.
constexpr size_t maxConversations = 32;

constexpr ErrorKind errDisplaced{"server: another conversation needed the place"};

}  // namespace

// Members are built in the order of their declaration. The flusher comes last, so the mutex and
// the queue exist before its callback can use them.
sharedState::sharedState(Config config, Clock& clock)
    : config(std::move(config)),
      clock(clock),
      life(Context::Root(clock)),
      flusher(life, "matter answers", [this](const Context&) { answerAll(); }) {}

void sharedState::log(const std::string& line) const {
    if (config.Logf) config.Logf("server: " + line);
}

void sharedState::log(const transport::Session& of, const std::string& line) const {
    log(Format("{}: {}", of.String(), line));
}

Result<std::shared_ptr<dm::Cluster>> sharedState::find(uint16_t endpoint, uint32_t cluster) const {
    const auto holder = config.Node->Endpoint(endpoint);
    if (!holder) return im::Status::UnsupportedEndpoint;
    auto* const found = holder->Cluster(cluster);
    if (found == nullptr) return im::Status::UnsupportedCluster;
    // Shares ownership with the endpoint but points at the cluster, so the endpoint lives as long
    // as the caller holds the result.
    return std::shared_ptr<dm::Cluster>(holder, found);
}

bool sharedState::allowed(const dm::Subject& subject, uint16_t endpoint, uint32_t cluster,
                          dm::Privilege needed) const {
    // Comes before the PASE shortcut, so an entry that names no privilege is refused to everyone.
    if (needed == dm::Privilege::None) return false;
    if (subject.AuthMode == dm::AuthMode::PASE) return true;
    // Without an access list, nobody but a PASE session gets in.
    return config.Access && config.Access->Allowed(subject, endpoint, cluster, needed);
}

void sharedState::flush() const {
    if (config.Flush) config.Flush();
}

void sharedState::afterFlush(std::function<void()> answer) {
    {
        const MutexLock lock(mutex);
        unanswered.push_back(std::move(answer));
    }
    // Set after the push: the other way round, answerAll could run first, find nothing and leave
    // this answer waiting.
    flusher.Set(Duration::zero());
}

void sharedState::answerAll() {
    MutexLock lock(mutex);
    // Taken before the flush. An answer queued during it may depend on changes that it missed, so
    // that one waits for the next round.
    const auto ready = std::exchange(unanswered, {});
    lock.Unlock();
    if (ready.empty()) return;
    flush();
    const Logf logf = [this](const std::string& line) { log(line); };
    for (const auto& answer : ready) RunCaught(logf, "answer", answer);
}

void sharedState::finishAnswers() {
    flusher.Settle();
    // Answers whatever is still queued, on the caller's thread.
    answerAll();
}

bool sharedState::goOn(const transport::Session& with, const std::string& name,
                       std::function<void(const Context&)> rest) {
    const std::shared_ptr<waiting> added(new waiting{with.Peer(), Scope(life)});
    std::shared_ptr<waiting> leaving;
    {
        const MutexLock lock(mutex);
        if (conversations.size() >= maxConversations) {
            // The place is chosen and given away under one lock, so two newcomers can't displace
            // the same conversation.
            if (const auto place = placeFor(added->peer); place != conversations.end()) {
                leaving = *place;
                conversations.erase(place);
            }
        }
        conversations.push_back(added);
    }
    // The mutex is free again here; the displaced thread needs it in its own `end`.
    if (leaving) leaving->life.Cancel(errDisplaced);
    const auto end = [this, added] {
        const MutexLock lock(mutex);
        // Finds nothing if the conversation was displaced, since its entry is already gone.
        conversations.remove(added);
    };
    const bool begun = threads.Start(name, [added, end, rest = std::move(rest)] {
        rest(added->life);
        end();
    });
    if (!begun) end();
    return begun;
}

sharedState::waitingList::iterator sharedState::placeFor(const transport::PeerName& newcomer) {
    return FindPlaceFor(newcomer, conversations, [](const auto& one) { return one->peer; });
}

bool sharedState::busy(const transport::Session& with) {
    const MutexLock lock(mutex);
    // Makes the same test as goOn: true means that the table is full and goOn would find nobody to
    // displace.
    return conversations.size() >= maxConversations && placeFor(with.Peer()) == conversations.end();
}

bool isOpcode(const transport::Message& message, im::Opcode opcode) {
    // Opcodes are numbered per protocol, so the opcode alone would also match other protocols'
    // messages.
    return message.ProtocolID == interactionModel && message.Opcode == static_cast<uint8_t>(opcode);
}

conversation::conversation(const sharedState& shared, const transport::Message& first)
    : shared(&shared), first{.Session = first.Session, .Origin = first.Origin} {}

Result<conversation> conversation::Open(const sharedState& shared,
                                        const std::shared_ptr<transport::Session>& with) {
    conversation opened(shared, {.Session = with});
    TRY(opened.kept, with->NewExchange());
    return opened;
}

void conversation::Log(const std::string& line) const { shared->log(*Session(), line); }

Result<void> conversation::Keep() {
    // A second call changes nothing.
    if (!kept) {
        TRY(kept, first.Exchange());
    }
    return {};
}

Result<void> conversation::Send(im::Opcode opcode, const Result<Bytes>& payload) const {
    // Takes a Result so that callers can pass Marshal's outcome directly; its error comes back and
    // nothing is sent.
    if (!payload) return payload.error();
    const auto code = static_cast<uint8_t>(opcode);
    return kept ? kept->Send(interactionModel, code, *payload) : first.Reply(code, *payload);
}

Result<void> conversation::SendStatus(im::Status status) const {
    return Send(im::Opcode::StatusResponse, im::StatusResponse{status}.Marshal());
}

void conversation::Refuse(im::Status status) const {
    static_cast<void>(SendStatus(status));
    Close();
}

Result<transport::Message> conversation::Receive(const Context& context, Duration longer) const {
    // Ends with the caller's context or with the time limit, whichever is first.
    const Scope limited(context, shared->config.ResponseTimeout + longer);
    return kept->Receive(limited);
}

Result<void> conversation::AwaitStatus(const Context& context) const {
    TRY(const auto message, Receive(context));
    if (!isOpcode(message, im::Opcode::StatusResponse)) {
        // Only a wrong opcode closes the exchange here. After an unreadable or failed status,
        // closing it is left to the caller.
        Refuse(im::Status::InvalidAction);
        return Error("server: expected a status response");
    }
    TRY(const auto answer, im::StatusResponse::Unmarshal(message.Payload));
    if (answer.Status != im::Status::Success) {
        return Error("server: peer answered with a failure status");
    }
    return {};
}

void conversation::Close() const {
    if (kept) kept->Close();
}

dm::Subject subjectOf(const transport::Session& session) {
    dm::Subject subject;
    subject.FabricIndex = session.FabricIndex();
    if (session.Group) {
        subject.AuthMode = dm::AuthMode::Group;
        subject.NodeID = session.GroupID;
    } else if (session.CASE) {
        subject.AuthMode = dm::AuthMode::CASE;
        subject.NodeID = session.PeerNodeID;
        subject.CATs = session.PeerCATs;
    }
    return subject;
}

// Subject is initialized before `session`, so `from` is read before it is moved away.
request::request(std::shared_ptr<transport::Session> from, bool timed)
    : Subject(subjectOf(*from)), Timed(timed), session(std::move(from)) {}

dm::Ctx request::At(uint16_t endpoint) {
    // The context points into this request, so it must not outlive it.
    return {.Subject = Subject,
            .Endpoint = endpoint,
            .Timed = Timed,
            .Session = this,
            .After = [this](dm::RequestEnd work) { deferred.push_back(std::move(work)); },
            .Unsaved = &Unsaved};
}

void request::Finish() {
    // The list is emptied first, so work that is added meanwhile waits for another Finish. Each
    // piece learns whether the interaction was complete.
    for (const auto& work : std::exchange(deferred, {})) work(!Unfinished);
}

Bytes request::AttestationChallenge() const { return Copy(session->AttestationChallenge()); }

// Subject is constant, so this request keeps the fabric index that it began with.
void request::BindFabric(uint8_t fabric) { session->BindFabric(fabric); }

}  // namespace tarnwel::server
