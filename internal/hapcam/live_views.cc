#include "internal/hapcam/live_views.h"

#include <algorithm>
#include <functional>

#include "base/fair_share.h"
#include "base/text.h"

namespace tarnwel::hapcam {
namespace {

constexpr Duration startTimeout = std::chrono::seconds(30);
constexpr size_t maxWaiting = 16;  // each has two sockets

// A link-local address is useless without an interface, and the controller can't know ours. It must
// be the interface on which the controller reached us.
net::Address reachable(const net::Address& named, const hap::Session& writer) {
    const auto from = net::Endpoint::Parse(writer.Peer);
    if (!named.IsLinkLocal() || !from || from->Host.Zone() == 0) return named;
    return named.WithZone(from->Host.Zone());
}

Result<channels> openChannels(const camera::Endpoints& request, const net::Address& host) {
    channels link;
    TRY(link.video, channel::open({host, request.VideoPort}, request.Video));
    TRY(link.audio, channel::open({host, request.AudioPort}, request.Audio));
    return link;
}

Bytes acceptance(camera::Endpoints answer, const channels& link) {
    answer.Addr = link.video->local().Host.WithZone(0);
    answer.VideoPort = link.video->local().Port;
    answer.AudioPort = link.audio->local().Port;
    return answer.Response(camera::SetupStatus::Success, link.video->ssrc, link.audio->ssrc);
}

}  // namespace

liveViews::liveViews(cameraCore& core, rtp::Codec codec, std::function<void(bool)> inUse)
    : core(core), codec(codec), inUse(std::move(inUse)), expiry(core.clock, [this] {
          const MutexLock lock(mutex);
          expire();
      }) {}

liveViews::~liveViews() { stopAll(ending::helperStopped); }

Bytes liveViews::setUp(const camera::Endpoints& request, const hap::Session& writer) {
    if (anotherRuns(request.Session)) return request.Response(camera::SetupStatus::Busy, 0, 0);
    auto link = openChannels(request, reachable(request.Addr, writer));
    if (!link) {
        core.logf("camera setup: {}", link.error());
        return request.Response(camera::SetupStatus::Error, 0, 0);
    }
    auto answer = acceptance(request, *link);
    stop(request.Session, "Home started it again");

    const MutexLock lock(mutex);
    if (waiting.size() == maxWaiting) {
        waiting.erase(FindLargestHolder(waiting, std::mem_fn(&prepared::controller)).Oldest);
    }
    waiting.push_back({request.Session, *std::move(link), core.clock.Now().Mono + startTimeout,
                       writer.Controller, writer.Paired(core.clock)});
    expire();
    return answer;
}

liveViews::outcome liveViews::start(const camera::Selected& selected, ssrcs wanted) {
    MutexLock lock(mutex);
    if (runs(selected.Session)) return outcome::started;
    const auto found = std::ranges::find(waiting, selected.Session, &prepared::id);
    if (found == waiting.end()) return outcome::unknown;
    auto next = std::move(*found);
    waiting.erase(found);
    expire();
    if (running) return outcome::busy;

    if (next.viewer.Ended()) return outcome::unknown;
    if (wanted.video != 0) next.link.video->ssrc = wanted.video;
    if (wanted.audio != 0) next.link.audio->ssrc = wanted.audio;
    const auto view =
        std::make_shared<liveView>(core, next.viewer, std::move(next.link), selected, codec);
    running = view;
    inUse(true);
    lock.Unlock();
    launch(view);
    return outcome::started;
}

void liveViews::launch(const std::shared_ptr<liveView>& view) {
    // Compares views and not ids, since a new view may have the same id by then.
    const auto stopIt = [this, view](const std::string& reason) {
        stopIf([&](const liveView& one) { return &one == view.get(); }, reason);
    };
    const bool launched = threads.Start("live view", [this, view, stopIt] {
        if (!RunCaught(core.logf, "camera live view", [&] { view->run(stopIt); })) {
            stopIt(ending::helperFailed);
        }
    });
    if (!launched) stopIt(ending::helperFailed);
}

bool liveViews::stop(const camera::SessionID& id, const std::string& reason) {
    MutexLock lock(mutex);
    const bool waited =
        std::erase_if(waiting, [&](const prepared& one) { return one.id == id; }) > 0;
    expire();
    lock.Unlock();
    return stopIf([&](const liveView& one) { return one.id() == id; }, reason) || waited;
}

void liveViews::stopAll(const std::string& reason) {
    MutexLock lock(mutex);
    waiting.clear();
    expire();
    lock.Unlock();
    stopRunning(reason);
}

void liveViews::stopRunning(const std::string& reason) {
    stopIf([](const liveView&) { return true; }, reason);
}

bool liveViews::stopIf(const std::function<bool(const liveView&)>& is, const std::string& reason) {
    MutexLock lock(mutex);
    if (!running || !is(*running)) return false;
    const auto view = std::exchange(running, nullptr);
    inUse(false);
    lock.Unlock();
    view->end(reason);
    return true;
}

bool liveViews::has(const camera::SessionID& id) const {
    const MutexLock lock(mutex);
    return runs(id) || std::ranges::count(waiting, id, &prepared::id) > 0;
}

bool liveViews::any() const {
    const MutexLock lock(mutex);
    return running || !waiting.empty();
}

bool liveViews::runs(const camera::SessionID& id) const { return running && running->id() == id; }

bool liveViews::anotherRuns(const camera::SessionID& id) const {
    const MutexLock lock(mutex);
    return running && !runs(id);
}

void liveViews::expire() {
    const auto now = core.clock.Now().Mono;
    std::erase_if(waiting, [&](const prepared& one) { return one.expires <= now; });
    if (waiting.empty()) {
        expiry.Stop();
    } else {
        expiry.SetAt(waiting.front().expires);
    }
}

}  // namespace tarnwel::hapcam
