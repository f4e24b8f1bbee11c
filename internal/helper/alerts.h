#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "base/context.h"
#include "base/threads.h"
#include "internal/helper/kind.h"
#include "matter/cluster/sensors.h"

namespace tarnwel::helper {

// A rule switches an alert on. Its message goes to the household's phones, and for some seconds the
// switch stays on and a contact is open.
class alerts final : public kind {
public:
    explicit alerts(core& shared);
    ~alerts() override;  // cancels messages that are being sent

    Result<void> Add(const AddEndpoint& add, const Moment& start) override;
    void Tick(const Moment& now, change& after) REQUIRES(shared.mutex) override;
    bool NeedsTicks() const REQUIRES(shared.mutex) override;
    void Show(Snapshot& to, const Moment& now) REQUIRES(shared.mutex) override;

    Result<void> SetMessage(int alert, const std::string& message);

private:
    struct accessory {
        ownSwitch Fire;
        std::shared_ptr<cluster::BooleanState> Quiet;  // open while the alert shows
    };

    void fire(int alert);
    void notify(int alert, const std::string& message);
    void showState(int alert, change& after);

    std::vector<accessory> accessories;
    std::map<int, MonoTime> showing GUARDED_BY(shared.mutex);  // each alert's end

    Scope sending;
    Threads senders;
};

}  // namespace tarnwel::helper
