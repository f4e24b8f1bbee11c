/*
 * Runs commands and copies one after another under `turn`, and hands what the clusters report to a
 * writer. A report lands in `wishes` through want(); the writer picks one in nextJob(), sends it
 * in carry() without holding either mutex, and settles it in finish(). Between those two ends
 * `writing` is true, which keeps copy() away from the device. Where both mutexes are needed,
 * `turn` is locked before `mutex`.
 */
#include "internal/matterbridge/link.h"

#include <utility>

#include "base/text.h"

namespace tarnwel::matterbridge {

// Copies before the command, so that it acts on HomeKit's latest values, and after it, so that a
// command without a wish leaves no difference.
template <class Command>
auto link::inTurn(const Command& command) {
    const MutexLock lock(turn);
    copy();
    auto result = command();
    copy();
    return result;
}

// The cluster that the endpoint gets. It is the same, except that changes wait for their turn.
class link::gate final : public dm::Cluster {
public:
    gate(std::shared_ptr<dm::Cluster> cluster, std::weak_ptr<link> owner)
        : cluster(std::move(cluster)), owner(std::move(owner)) {}

    const dm::Info& Info() const override { return cluster->Info(); }
    void Bind(const dm::Notifier& notifier) override { cluster->Bind(notifier); }

    Result<void> Read(const dm::Ctx& ctx, uint32_t attribute, tlv::Writer& to,
                      tlv::Tag tag) override {
        return cluster->Read(ctx, attribute, to, tag);
    }

    Result<dm::Response> Invoke(const dm::Ctx& ctx, uint32_t command,
                                const tlv::Node& fields) override {
        // Holding `live` until the command returns is what refuseCommands() waits for. After that,
        // lock() gives null and the command fails.
        const auto live = owner.lock();
        if (!live) return im::Status::Failure;
        if (live->of.accessory->IsVirtual) ctx.AnswerWhenSaved();
        return live->inTurn([&] { return cluster->Invoke(ctx, command, fields); });
    }

    Result<void> Write(const dm::Ctx& ctx, uint32_t attribute,
                       const dm::WriteValue& value) override {
        const auto live = owner.lock();
        if (!live) return im::Status::Failure;
        return live->inTurn([&] { return cluster->Write(ctx, attribute, value); });
    }

private:
    const std::shared_ptr<dm::Cluster> cluster;
    const std::weak_ptr<link> owner;
};

link::link(parts of, const Context& context, Signal& wake, Logf logf)
    : of(std::move(of)),
      wake(wake),
      logf(std::move(logf)),
      writer(context, "mirror write", [this](const Context&) { writeWishes(); }) {}

// The order matters: a command that came in after awaitWrites() could still leave a wish for a
// link that is going away.
link::~link() {
    refuseCommands();
    awaitWrites();
}

clusterList link::connect() {
    const MutexLock lock(turn);
    auto clusters = of.device->connect([owner = self.Get()](int rank, wish wanted) {
        if (const auto live = owner.lock()) live->want(rank, std::move(wanted));
    });
    copy();
    // The device keeps its clusters without the gate. It is called while `turn` is held, so it
    // must not have to wait for the turn again.
    for (auto& cluster : clusters) cluster = std::make_shared<gate>(cluster, self.Get());
    return clusters;
}

void link::follow() {
    of.accessory->Watch(self.Get());
    const MutexLock lock(turn);
    copy();
}

void link::Changed() {
    // Set before the wake, or the woken thread could find nothing to copy.
    stale = true;
    wake.Set();
}

void link::copyIfStale() {
    const MutexLock lock(turn);
    if (stale) copy();
}

void link::copy() {
    stale = false;  // first, since later changes need another copy
    of.information->SetReachable(of.main->IsTold());
    MutexLock lock(mutex);
    // `stale` is already false here, but the change isn't lost: the writer copies in nextJob()
    // once no wish is left.
    if (writing || !wishes.empty()) return;
    lock.Unlock();

    // Reports that the clusters make on this thread during the copy are dropped in want(). A timer
    // that fires on another thread meanwhile still gets its wish in.
    copier = std::this_thread::get_id();
    of.device->copy();
    copier = std::thread::id();
}

void link::want(int rank, wish wanted) {
    if (copier == std::this_thread::get_id()) return;
    {
        const MutexLock lock(mutex);
        // Replaces a waiting wish of the same rank. If a controller asks for 20, 30 and 40 % while
        // a write is running, 40 % is left. The new wish isn't marked as earlier, so it survives
        // if that write fails.
        wishes[rank] = {std::move(wanted)};
    }
    writer.Set({});
}

void link::writeWishes() {
    while (const auto next = nextJob()) {
        const auto carried = carry(next->write);
        if (!carried) {
            logf("matter endpoint {}: {}: {}", of.endpoint, next->write.action, carried.error());
        }
        finish(*next, !carried);
    }
}

// The first wish that needs a write. Copies if there is none.
std::optional<link::job> link::nextJob() {
    const MutexLock inTurn(turn);
    for (;;) {
        MutexLock lock(mutex);
        if (wishes.empty()) break;
        // The lowest rank goes first, so a light is switched on before its brightness is written.
        const auto first = wishes.extract(wishes.begin());
        for (auto& [rank, other] : wishes) other.isEarlier = true;
        lock.Unlock();
        // The wish has left the map and `writing` isn't set yet, but no copy can slip in between,
        // since `turn` is held throughout.
        if (auto needed = first.mapped().make()) {
            writing = true;
            return job{*std::move(needed), first.key()};
        }
    }
    copy();
    return {};
}

Result<hap::Value> link::carry(const write& what) const {
    if (!of.accessory->Reachable()) return hap::Fail(hap::Status::Unreachable);
    Result<hap::Value> written;
    // A crash becomes an ordinary error, so that finish() still runs. Otherwise `writing` would
    // stay true and block later copies.
    const auto crash = CrashOf([&] {
        written =
            hap::WriteAsController(*of.accessory, *what.to, what.value, {.Request = what.with});
    });
    if (crash) written = Error("crashed: " + *crash);
    return written;
}

void link::finish(const job& done, bool refused) {
    const MutexLock inTurn(turn);
    writing = false;
    if (!refused) of.device->wrote(done.write);

    MutexLock lock(mutex);
    if (refused) {
        // The wishes from before this failure are dropped too. A later command gets its own try.
        std::erase_if(wishes, [](const auto& one) { return one.second.isEarlier; });
    }
    // A newer wish of this rank is waiting. Putting the old value back would overwrite what the
    // cluster shows for it.
    const bool superseded = wishes.contains(done.rank);
    lock.Unlock();

    const write& what = done.write;
    // A write can succeed and still not be taken: if 40 % was sent and the driver stored 50,
    // putBack runs with `refused` false.
    const bool taken = !refused && what.to->Value() == Normalize(what.to->Format, what.value);
    if (!taken && !superseded && what.putBack) what.putBack(refused);
}

}  // namespace tarnwel::matterbridge
