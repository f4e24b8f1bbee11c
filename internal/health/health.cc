/*
 * Keeps each driver's loop running on a thread of its own and records how its device is doing. Go
 * starts the thread, which runs the loop, waits out a pause or a restart request and then runs it
 * again, each time under a new Scope. The loop's reports change the status, the accessories and
 * the log. A restart only cancels the current Scope and waits until the supervising thread has
 * replaced it. An entry's mutex guards its status and current run, and is released before
 * accessories or the log are called.
 */
#include "internal/health/health.h"

#include <algorithm>
#include <utility>

#include "base/join.h"
#include "base/text.h"
#include "base/utf8.h"
#include "base/wait.h"
#include "platform/net/no_answer.h"

namespace tarnwel::health {
namespace {

using namespace std::chrono_literals;

// The number of earlier crashes picks the pause: the first waits 10 s, the fourth and all later
// ones 300 s. That number is never reset, so a good run in between doesn't shorten the next pause.
constexpr Duration crashPauses[] = {10s, 30s, 60s, 300s};  // the last one repeats
constexpr auto stopTimeout = 15s;

// The accessories count missed polls by themselves. With different limits, the log and the web
// page would say No Response at another time than Home.
static_assert(FailsUntilNoResponse == hap::MissedUntilAway);

}  // namespace

std::string_view Text(State state) {
    // In the order of the enum, whose value is the index: a new state needs its text at the same
    // place.
    constexpr std::string_view texts[] = {"starting",    "ok",      "failing",
                                          "no response", "crashed", "stopped"};
    return texts[static_cast<size_t>(state)];
}

Entry::Entry(Registry& registry, health::Status status, std::vector<hap::AccessoryPtr> accessories,
             Told told)
    : registry(registry),
      name(status.Name),
      accessories(std::move(accessories)),
      told(told),
      status(std::move(status)) {
    if (told == Told::ByDriver) return;
    for (const auto& accessory : this->accessories) accessory->Await();
}

WallTime Entry::now() const { return registry.life.Time().Now().Wall; }

void Entry::Go(Loop given) {
    loop = std::move(given);
    // During Adding the loop is only stored; Adding launches it once everything has succeeded.
    if (!registry.adding) launch();
}

void Entry::launch() {
    if (!loop) return;
    // Begun before the thread exists, so a Restart right after Go already finds a run to end.
    const auto first = beginRun();
    thread = Thread(Status().Kind, [this, first] { supervise(first); });
}

// One thread starts every run of the loop. Others only end the current run, so several requests at
// once cause only one restart.
void Entry::supervise(std::shared_ptr<Scope> current) {
    while (true) {
        // A restart cancels the run's Scope, which ends the loop, the pause after a crash or the
        // wait after a normal return, whichever is going on.
        if (const auto pause = runOnce(*current)) {
            (void)Sleep(*current, *pause);
        } else {
            (void)Signal().Wait(*current);  // the loop returned by itself: only a restart helps
        }
        if (registry.life.Ended()) return;
        // After a full pause nobody has cancelled the old Scope yet. This ends whatever still
        // depends on it before the next run begins.
        current->Cancel();
        current = beginRun();
    }
}

std::shared_ptr<Scope> Entry::beginRun() {
    const auto next = std::make_shared<Scope>(registry.life);
    const auto since = now();
    const MutexLock lock(mutex);
    // The first run finds no earlier one and isn't counted, so six runs make five restarts.
    if (run) status.Restarts++;
    run = next;
    status.Restart = true;
    status.Since = since;
    // These two states stay until the next poll.
    if (status.State != State::NoResponse && status.State != State::Crashed) {
        status.State = State::Starting;
    }
    changed.NotifyAll();
    return next;
}

// After a crash, returns the pause before the next run.
std::optional<Duration> Entry::runOnce(const Context& context) {
    const auto crash = CrashOf([&] { loop(context); });
    const bool ended = context.Ended();
    const auto text = OneLine(crash.value_or(""));
    MutexLock lock(mutex);
    if (!crash) {
        // Only a loop that returned unasked and without a report counts as stopped. One that last
        // reported success stays "ok".
        if (!ended && status.State == State::Starting) status.State = State::Stopped;
        return std::nullopt;
    }
    const auto earlier = static_cast<size_t>(status.Panics++);
    status.State = State::Crashed;
    status.PanicText = text;
    toldFailure = true;
    lock.Unlock();
    // Done for Told::ByDriver too, as the driver that would speak for its devices has just
    // crashed.
    for (const auto& accessory : accessories) accessory->Lost();
    registry.logf("{}: driver crashed: {}; starting it again after a pause", name, text);
    return crashPauses[std::min(earlier, std::size(crashPauses) - 1)];
}

void Entry::tellDevices(const Result<void>& outcome) const {
    if (told == Told::ByDriver) return;
    for (const auto& accessory : accessories) {
        if (outcome) {
            accessory->Answered();
        } else {
            // A lost connection is certain, so one is enough. A missed poll only adds to the
            // accessory's own count.
            Is(outcome.error(), ErrLost) ? accessory->Lost() : accessory->Missed();
        }
    }
}

void Entry::Report(const Result<void>& outcome) {
    tellDevices(outcome);
    const auto at = now();
    MutexLock lock(mutex);
    std::string news;
    if (outcome) {
        status.State = State::OK;
        status.LastOK = at;
        status.Fails = 0;
        status.Err.clear();
        status.Silent.reset();
        // Set by a crash or by reaching No Response, so a success after just one or two failed
        // polls logs nothing.
        if (std::exchange(toldFailure, false)) news = "answering again";
    } else {
        status.LastFail = at;
        status.Err = OneLine(outcome.error().Text());
        status.Silent = net::SilentHost(outcome.error());
        const bool gone = ++status.Fails >= FailsUntilNoResponse;
        // Only the change is logged: the third failure in a row writes a line, the fourth and
        // later ones don't.
        if (gone && status.State != State::NoResponse) {
            toldFailure = true;
            news = Format("{} polls failed; No Response in Home until it answers: {}",
                          FailsUntilNoResponse, status.Err);
        }
        status.State = gone ? State::NoResponse : State::Failing;
    }
    lock.Unlock();
    if (!news.empty()) registry.logf(name + ": " + news);
}

std::function<void(const Result<void>&)> Entry::Reporter() {
    return [this](const Result<void>& outcome) { Report(outcome); };
}

void Entry::Ready() {
    tellDevices({});
    const MutexLock lock(mutex);
    status.State = State::OK;
    toldFailure = false;
}

Status Entry::Status() const {
    const MutexLock lock(mutex);
    return status;
}

Result<void> Entry::Restart() {
    // Derived from the registry's life, so the wait also ends when the registry stops.
    const Scope patience(registry.life, stopTimeout);
    MutexLock lock(mutex);
    const auto current = run;
    lock.Unlock();
    if (!current || registry.life.Ended()) return ErrNoDriver;

    current->Cancel();
    lock.Lock();
    // Compares with the run seen above, so when several callers cancel the same run, the one new
    // run satisfies them all.
    const bool started =
        changed.Wait(patience, mutex, [&]() REQUIRES(mutex) { return run != current; });
    lock.Unlock();
    if (registry.life.Ended()) return ErrNoDriver;
    if (!started) return Errorf("{}: still stopping after {} s", name, stopTimeout.count());
    registry.logf(name + ": restarted from the web page");
    return {};
}

Registry::Registry(const Context& context, tarnwel::Logf logf)
    : life(context), logf(std::move(logf)) {}

Registry::~Registry() { Stop(); }

Entry& Registry::Add(std::string kind, std::string_view name,
                     std::vector<hap::AccessoryPtr> accessories, Told told) {
    Status status{.Name = OneLine(name),  // it begins log lines
                  .Kind = std::move(kind),
                  .Devices = static_cast<int>(accessories.size()),
                  .Since = life.Time().Now().Wall};
    // The constructor is private, so make_unique can't call it.
    std::unique_ptr<Entry> entry(new Entry(*this, std::move(status), std::move(accessories), told));
    const MutexLock lock(mutex);
    return *drivers.emplace_back(std::move(entry));
}

Result<void> Registry::Adding(const std::function<Result<void>()>& add) {
    const size_t before = entries().size();
    adding = true;
    auto added = add();
    adding = false;
    if (added) {
        const auto all = entries();
        for (size_t i = before; i < all.size(); i++) all[i]->launch();
    } else {
        // Declared before the lock, and so destroyed after it.
        std::vector<std::unique_ptr<Entry>> dropped;  // destroyed after the lock is released
        const MutexLock lock(mutex);
        for (; drivers.size() > before; drivers.pop_back()) {
            dropped.push_back(std::move(drivers.back()));
        }
    }
    return added;
}

void Registry::Stop() {
    life.Cancel();
    // entries() returns a copy of the list, so no lock is held while joining and a loop that calls
    // List can still finish.
    for (auto* entry : entries()) {
        if (entry->thread.Joinable()) entry->thread.Join();
    }
}

std::vector<Entry*> Registry::entries() const {
    std::vector<Entry*> all;
    const MutexLock lock(mutex);
    all.reserve(drivers.size());
    for (const auto& entry : drivers) all.push_back(entry.get());
    return all;
}

std::vector<Status> Registry::List() const {
    std::vector<Status> rows;
    for (const auto* entry : entries()) rows.push_back(entry->Status());
    return rows;
}

Result<void> Registry::Restart(std::string_view name) {
    bool found = false;
    std::vector<Error> failures;
    for (auto* entry : entries()) {
        if (entry->name != name) continue;
        const auto restarted = entry->Restart();
        // Entries without a loop don't count as found. If no entry of the name has one, the caller
        // gets ErrNoDriver.
        if (!restarted && Is(restarted.error(), ErrNoDriver)) continue;
        found = true;
        if (!restarted) failures.push_back(restarted.error());
    }
    if (!found) return ErrNoDriver;
    if (!failures.empty()) return Error(JoinTexts(failures, "\n", &Error::Text));
    return {};
}

}  // namespace tarnwel::health
