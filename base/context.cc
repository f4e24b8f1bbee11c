#include "base/context.h"

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <list>
#include <mutex>
#include <thread>
#include <utility>

namespace tarnwel {

struct EndHook::call {
    std::function<void()> function;
    std::mutex mutex;
    std::condition_variable finished;
    bool taken = false;  // the context's end runs it, or its owner has withdrawn it
    bool running = false;
    std::thread::id runner;

    void run() {
        {
            const std::lock_guard lock(mutex);
            if (std::exchange(taken, true)) return;
            running = true;
            runner = std::this_thread::get_id();
        }
        function();
        function = nullptr;  // destroys what it captured before the destructor returns
        {
            const std::lock_guard lock(mutex);
            running = false;
        }
        finished.notify_all();
    }

    void leave() {
        std::unique_lock lock(mutex);
        if (!std::exchange(taken, true)) {
            lock.unlock();
            function = nullptr;
            return;
        }
        if (running && runner == std::this_thread::get_id()) return;
        finished.wait(lock, [&] { return !running; });
    }
};

struct contextState {
    explicit contextState(Clock& clock) : clock(clock) {}

    Clock& clock;
    std::atomic<bool> ended = false;

    std::mutex mutex;  // guards what follows
    std::optional<Error> cause;
    std::optional<MonoTime> deadline;
    std::list<std::shared_ptr<EndHook::call>> hooks;

    std::shared_ptr<contextState> parent;  // set once, before anyone else sees this state

    void end(const Error& why) {
        std::list<std::shared_ptr<EndHook::call>> toRun;
        {
            const std::lock_guard lock(mutex);
            if (cause) return;
            cause = why;
            ended = true;
            toRun.swap(hooks);
        }
        for (const auto& hook : toRun) hook->run();
    }
};

namespace {

// The rest of a Scope's state: its link to the parent, and its timer.
struct scopeState : contextState {
    explicit scopeState(Clock& clock) : contextState(clock) {}

    std::optional<Error> limitCause;  // guarded by `mutex`
    std::unique_ptr<EndHook> above;
    std::unique_ptr<Timer> timer;
};

scopeState& scopeOf(const std::shared_ptr<contextState>& state) {
    return static_cast<scopeState&>(*state);
}

}  // namespace

Context Context::Root(Clock& clock) { return Context(std::make_shared<contextState>(clock)); }

bool Context::Ended() const { return state->ended; }

Error Context::Cause() const {
    const std::lock_guard lock(state->mutex);
    return state->cause ? *state->cause : Error(ErrCancelled);
}

std::optional<MonoTime> Context::Deadline() const {
    std::optional<MonoTime> nearest;
    for (auto* at = state.get(); at != nullptr; at = at->parent.get()) {
        const std::lock_guard lock(at->mutex);
        if (at->deadline && (!nearest || *at->deadline < *nearest)) nearest = at->deadline;
    }
    return nearest;
}

Clock& Context::Time() const { return state->clock; }

Scope::Scope(const Context& parent) : Context(std::make_shared<scopeState>(parent.Time())) {
    auto& scope = scopeOf(state);
    // This Scope owns the hook and the timer, so both are gone before the state can be. Copies of
    // the context only see that it has ended.
    scope.parent = parent.state;
    scope.above = std::make_unique<EndHook>(parent, [&scope] { scope.end(*scope.parent->cause); });
}

Scope::Scope(const Context& parent, Duration limit, Error cause) : Scope(parent) {
    SetLimit(limit, std::move(cause));
}

Scope::~Scope() {
    Cancel();
    auto& scope = scopeOf(state);
    scope.timer.reset();
    scope.above.reset();
}

void Scope::Cancel(const Error& cause) { state->end(cause); }

void Scope::SetLimit(Duration limit, Error cause) {
    if (limit <= Duration::zero()) return Cancel(cause);
    auto& scope = scopeOf(state);
    const auto now = Time().Now().Mono;
    const auto at = limit > MonoTime::max() - now ? MonoTime::max() : now + limit;
    const std::lock_guard lock(scope.mutex);
    scope.deadline = at;
    scope.limitCause = std::move(cause);
    if (!scope.timer) {
        scope.timer = std::make_unique<Timer>(Time(), [&scope] {
            std::unique_lock inner(scope.mutex);
            // The deadline was moved or cleared while this call was on its way.
            if (!scope.deadline || scope.clock.Now().Mono < *scope.deadline) return;
            const Error why = *scope.limitCause;
            inner.unlock();
            scope.end(why);
        });
    }
    scope.timer->SetAt(at);
}

void Scope::ClearLimit() {
    auto& scope = scopeOf(state);
    const std::lock_guard lock(scope.mutex);
    scope.deadline.reset();
    if (scope.timer) scope.timer->Stop();
}

EndHook::EndHook(const Context& context, std::function<void()> function)
    : state(context.state), hook(std::make_shared<call>()) {
    hook->function = std::move(function);
    {
        const std::lock_guard lock(state->mutex);
        if (!state->cause) {
            place = state->hooks.insert(state->hooks.end(), hook);
            return;
        }
    }
    hook->run();
}

EndHook::~EndHook() {
    {
        const std::lock_guard lock(state->mutex);
        if (!state->cause) state->hooks.erase(place);
    }
    hook->leave();
}

}  // namespace tarnwel
