#pragma once

#include <functional>
#include <list>
#include <memory>
#include <optional>

#include "base/clock.h"
#include "base/error.h"

namespace tarnwel {

struct contextState;

// What a piece of work belongs to: every wait takes one and returns its Cause when it ends.
// Contexts form a tree; the end of one ends all below it. Cheap to copy; any thread may use it.
//
// The last copy must not be destroyed under a lock that one of its EndHooks takes.
class Context {
public:
    // One that never ends. `clock` must outlive everything that is made from it.
    static Context Root(Clock& clock);

    bool Ended() const;
    // Why it ended; only to be asked then.
    Error Cause() const;
    // The nearest deadline here or above, for those who hand it to a library.
    std::optional<MonoTime> Deadline() const;
    Clock& Time() const;

    // One that goes on when this one ends.
    Context Detached() const { return Root(Time()); }

protected:
    explicit Context(std::shared_ptr<contextState> state) : state(std::move(state)) {}

    friend class EndHook;
    friend class Scope;
    std::shared_ptr<contextState> state;
};

// A context that its owner can end, and that ends with its owner at the latest.
//
//     Scope limited(context, 10s);
//     auto answer = link.Read(limited, buffer);
//     if (!answer && context.Ended()) …    // the caller's end, not our own limit
//
// A copy of it as a Context may live on: it has ended with the Scope.
class Scope : public Context {
public:
    explicit Scope(const Context& parent);
    explicit Scope(const Scope& parent) : Scope(static_cast<const Context&>(parent)) {}  // no copy
    Scope(const Context& parent, Duration limit, Error cause = ErrTimeout);
    ~Scope();
    Scope& operator=(const Scope&) = delete;

    void Cancel(const Error& cause = ErrCancelled);  // the first cause counts
    // Moves the deadline to `limit` from now, also from another thread while somebody waits. Zero
    // or less ends it at once.
    void SetLimit(Duration limit, Error cause = ErrTimeout);
    void ClearLimit();
};

// Calls a function when the context ends, at once if it has ended. The function must be short. The
// destructor waits for a call in progress, unless the function itself destroys the hook.
class EndHook {
public:
    EndHook(const Context& context, std::function<void()> function);
    ~EndHook();
    EndHook(const EndHook&) = delete;
    EndHook& operator=(const EndHook&) = delete;

private:
    struct call;
    std::shared_ptr<contextState> state;
    std::shared_ptr<call> hook;
    std::list<std::shared_ptr<call>>::iterator place;  // among the state's hooks, until it ends
    friend struct contextState;
};

}  // namespace tarnwel
