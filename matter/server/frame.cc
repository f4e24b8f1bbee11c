/*
 * Holds what the interactions of a server share: cluster lookup, the check of rights, answers that
 * wait for the disk and conversations that wait for a peer. afterFlush queues answers, and
 * answerAll runs them in batches, each after one flush. goOn gives a conversation its own thread
 * and lists it, so that a later one can displace it. One mutex guards queue and list, and it isn't
 * held while a flush, an answer or a conversation runs.
 */
#include "matter/server/frame.h"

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

// The flusher is the last member, so the mutex and the queue that its callback uses exist before
// it does.
frame::frame(Config config, Clock& clock)
    : config(std::move(config)),
      clock(clock),
      life(Context::Root(clock)),
      flusher(life, "matter answers", [this](const Context&) { answerAll(); }) {}

void frame::log(const std::string& line) const {
    if (config.Logf) config.Logf("server: " + line);
}

void frame::log(const transport::Session& of, const std::string& line) const {
    log(Format("{}: {}", of.String(), line));
}

Result<std::shared_ptr<dm::Cluster>> frame::find(uint16_t endpoint, uint32_t cluster) const {
    const auto holder = config.Node->Endpoint(endpoint);
    if (!holder) return im::Status::UnsupportedEndpoint;
    auto* const found = holder->Cluster(cluster);
    if (found == nullptr) return im::Status::UnsupportedCluster;
    // Points to the cluster but shares ownership of the endpoint, so the cluster lives on for the
    // caller even if the node drops the endpoint.
    return std::shared_ptr<dm::Cluster>(holder, found);
}

bool frame::allowed(const dm::Subject& subject, uint16_t endpoint, uint32_t cluster,
                    dm::Privilege needed) const {
    // Comes before the PASE rule, so None is refused even there. neededFor puts the usual
    // privilege in place of None.
    if (needed == dm::Privilege::None) return false;
    if (subject.AuthMode == dm::AuthMode::PASE) return true;
    // Without an Access in the config, everyone but a PASE subject is refused.
    return config.Access && config.Access->Allowed(subject, endpoint, cluster, needed);
}

void frame::flush() const {
    if (config.Flush) config.Flush();
}

void frame::afterFlush(std::function<void()> answer) {
    {
        const MutexLock lock(mutex);
        unanswered.push_back(std::move(answer));
    }
    flusher.Set(Duration::zero());
}

void frame::answerAll() {
    MutexLock lock(mutex);
    // Takes the queue before the flush, because an answer added later may belong to changes that
    // this flush misses. Three waiting answers share one flush; a fourth, queued meanwhile, waits
    // for the next.
    const auto ready = std::exchange(unanswered, {});
    // From here on other threads, and the answers themselves, can call afterFlush without waiting
    // for the disk.
    lock.Unlock();
    if (ready.empty()) return;
    flush();
    const Logf logf = [this](const std::string& line) { log(line); };
    for (const auto& answer : ready) RunCaught(logf, "answer", answer);
}

void frame::finishAnswers() {
    flusher.Settle();
    answerAll();
}

bool frame::goOn(const transport::Session& with, const std::string& name,
                 std::function<void(const Context&)> rest) {
    const std::shared_ptr<waiting> added(new waiting{with.Peer(), Scope(life)});
    std::shared_ptr<waiting> leaving;
    {
        const MutexLock lock(mutex);
        // Below 32 nobody has to leave. From 32 on, placeFor chooses who does; if it finds nobody,
        // the newcomer is added all the same, so busy has to be asked beforehand.
        if (conversations.size() >= maxConversations) {
            if (const auto place = placeFor(added->peer); place != conversations.end()) {
                leaving = *place;
                conversations.erase(place);
            }
        }
        conversations.push_back(added);
    }
    if (leaving) leaving->life.Cancel(errDisplaced);
    const auto end = [this, added] {
        const MutexLock lock(mutex);
        // Finds nothing if the conversation was displaced, since it was taken off the list then.
        conversations.remove(added);
    };
    const bool begun = threads.Start(name, [added, end, rest = std::move(rest)] {
        rest(added->life);
        end();
    });
    // No thread will call `end` in this case, and the entry would hold its place for good.
    if (!begun) end();
    return begun;
}

frame::waitingList::iterator frame::placeFor(const transport::PeerName& newcomer) {
    return FindPlaceFor(newcomer, conversations, [](const auto& one) { return one->peer; });
}

bool frame::busy(const transport::Session& with) {
    const MutexLock lock(mutex);
    return conversations.size() >= maxConversations && placeFor(with.Peer()) == conversations.end();
}

}  // namespace tarnwel::server
