#pragma once

#include <optional>

#include "homekit/hap/builder.h"
#include "internal/drivers/reolink/sessions.h"

namespace tarnwel::reolink {

// A camera's battery in Home. Waking the camera drains it, so it is read along with other requests,
// and by itself only after 12 hours without one.
//
// Any thread may call it. Until it is added to an accessory it does nothing, as for a wired camera.
class Battery {
public:
    explicit Battery(Logf logf) : logf(std::move(logf)) {}

    void AddTo(hap::Builder& builder);  // before any other call

    // Along with another request, which a failure here must not spoil.
    void Refresh(const Context& context, protocol::Conn& conn);
    void ReadIfNever(const Context& context, protocol::Conn& conn);

    void Watch(const Context& context, Sessions& sessions);  // until the context ends

private:
    Result<void> read(const Context& context, protocol::Conn& conn);
    std::optional<MonoTime> lastRead() const;

    const Logf logf;
    hap::CharacteristicPtr level, charging, low;

    mutable Mutex mutex;
    std::optional<MonoTime> readAt GUARDED_BY(mutex);
};

}  // namespace tarnwel::reolink
