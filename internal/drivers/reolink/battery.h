#pragma once

#include <atomic>
#include <functional>
#include <optional>

#include "homekit/hap/builder.h"
#include "internal/drivers/reolink/sessions.h"

namespace tarnwel::reolink {

// A camera's battery in Home. Waking the camera drains it, so it is read together with other
// requests. Only after 12 hours without a reading does it get a request of its own.
//
// Any thread may call it. It does nothing unless AddTo was called; for wired cameras it never is.
class Battery {
public:
    // `onNone` is called when the camera never told a level and doesn't know the question, or has
    // refused it for an hour: it is on the mains. Then it isn't asked again.
    explicit Battery(Logf logf, std::function<void()> onNone = {})
        : logf(std::move(logf)), onNone(std::move(onNone)) {}

    void AddTo(hap::Builder& builder);  // before any other call

    // For use with another request. Ignores failures, so that they don't spoil that request.
    void Refresh(const Context& context, protocol::Conn& conn);
    void ReadIfNever(const Context& context, protocol::Conn& conn);

    void Watch(const Context& context, Sessions& sessions);  // until the context ends

private:
    Result<void> read(const Context& context, protocol::Conn& conn);
    bool provesNone(const Error& why, MonoTime now);
    std::optional<MonoTime> lastRead() const;

    const Logf logf;
    const std::function<void()> onNone;
    hap::CharacteristicPtr level, charging, low;

    mutable Mutex mutex;
    std::optional<MonoTime> readAt GUARDED_BY(mutex);
    std::optional<MonoTime> refusedSince GUARDED_BY(mutex);
    std::atomic<bool> isMissing = false;
};

}  // namespace tarnwel::reolink
