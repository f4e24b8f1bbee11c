#pragma once

#include "base/wait.h"

namespace tarnwel::rainbird {

// Lets threads take turns at work that waits for the network. Unlike the wait for a mutex, that for a
// turn ends with its context.
class Turns {
public:
    // Gives what `work` gives, or the cause of the context's end.
    template <class Work>
    auto Take(const Context& context, Work work) -> decltype(work()) {
        TRY(taken.Push(context, true));
        const release atEnd{taken};
        return work();
    }

private:
    struct release {
        Queue<bool>& taken;
        ~release() { taken.TryPop(); }
    };

    Queue<bool> taken{1};
};

}  // namespace tarnwel::rainbird
