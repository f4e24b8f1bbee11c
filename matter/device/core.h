#pragma once

#include <algorithm>
#include <functional>
#include <initializer_list>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <type_traits>
#include <vector>

#include "base/mutex.h"
#include "matter/cluster/reporting.h"
#include "matter/device/device.h"

namespace tarnwel::device {

// The clusters of the root endpoint.
inline constexpr uint32_t accessControlID = 0x001F;
inline constexpr uint32_t generalCommissioningID = 0x0030;
inline constexpr uint32_t adminCommissioningID = 0x003C;
inline constexpr uint32_t operationalCredentialsID = 0x003E;
inline constexpr uint32_t groupKeysID = 0x003F;

// Attributes of these clusters that change.
namespace attribute {
enum accessControl : uint32_t { ACL = 0x0000 };
enum generalCommissioning : uint32_t { Breadcrumb = 0x0000, RegulatoryConfig = 0x0002 };
enum adminCommissioning : uint32_t {
    WindowStatus = 0x0000,
    AdminFabricIndex = 0x0001,
    AdminVendorID = 0x0002,
};
enum operationalCredentials : uint32_t {
    NOCs = 0x0000,
    Fabrics = 0x0001,
    CommissionedFabrics = 0x0003,
    TrustedRootCertificates = 0x0004,
};
enum groupKeys : uint32_t { GroupKeyMap = 0x0000, GroupTable = 0x0001 };
}  // namespace attribute

// The field that holds the fabric of a list's entry.
inline constexpr uint8_t fabricIndexTag = 254;

// The default time of a fail-safe, and its limit however often it is armed again.
inline constexpr std::chrono::seconds usualFailSafe{60};
inline constexpr std::chrono::seconds longestFailSafe{900};

// Where the device may be used.
enum location : uint8_t { indoors, outdoors, anywhere };

// A fabric that the node belongs to or is joining.
struct fabric {
    FabricState kept;
    std::shared_ptr<const sigma::Fabric> identity;  // never changed, only replaced
    // The previous identity, while a new certificate waits for the end of commissioning.
    std::shared_ptr<const sigma::Fabric> before;
    bool joining = false;  // not saved until commissioning completes
    // Controllers rewrite their access list by emptying it and appending, maybe in several
    // messages. While such a request leaves the list without an administrator, this earlier list is
    // saved in its place. Otherwise a power cut at that moment would lock the home out for good.
    std::vector<ACLEntry> standInACL;

    uint8_t index() const { return kept.Index; }
};

// Made from the certificates, the key and the IPK. Dates matter only when a time is given.
Result<std::shared_ptr<const sigma::Fabric>> identityOf(const FabricState& kept,
                                                        std::optional<WallTime> at = {});

// Subjects of rights: a node, or all nodes that carry a tag (its version is never 0).
constexpr bool isNode(uint64_t subject) { return subject != 0 && subject < 0xFFFFFFF000000000; }
constexpr bool isTag(uint64_t subject) {
    return subject >> 32 == 0xFFFFFFFD && (subject & 0xFFFF) != 0;
}

// A commissioner's work is undone unless it completes in time.
struct failSafe {
    uint8_t fabric = 0;  // may continue: first the one that armed it, then the one that is joining
    MonoTime limit;      // the latest end, however often it is armed again
    Bytes root;          // for the next fabric; empty: none yet
    std::optional<crypto::P256Key> key;  // for the next certificate
    bool keyIsForUpdate = false;
    bool hasNOC = false;  // a certificate came, so no other is accepted
};

struct openWindow {
    Window code;
    uint8_t adminFabric = 0;  // 0: the fabric is gone, or no administrator opened the window
    uint16_t adminVendor = 0;
};

class change;

// State that the device's clusters share. Hold the mutex to read it; make a `change` to alter it.
class core {
public:
    core(Config config, Clock& clock);

    Result<void> restore(const State& saved);
    // Waits for a fail-safe or window that is expiring now. None expires afterwards.
    void stopTimers() EXCLUDES(mutex);

    fabric* find(uint8_t index) REQUIRES(mutex);  // nullptr for 0 too
    uint8_t freeIndex() REQUIRES(mutex);          // for the next fabric; 0: none is free
    // The most groups of a fabric, and also the most keys for them.
    size_t maxGroups() const REQUIRES(mutex) { return 4 * std::max<size_t>(groupEndpoints, 1); }
    // The first key takes effect.
    Result<void> setIPK(fabric& of, KeySet keys) REQUIRES(mutex);
    void removeFabric(change& edit, uint8_t index) REQUIRES(mutex);

    void arm(uint8_t by, Duration time) REQUIRES(mutex);
    void complete(change& edit) REQUIRES(mutex);
    void revert(change& edit) REQUIRES(mutex);
    void setBreadcrumb(change& edit, uint64_t next) REQUIRES(mutex);

    void open(change& edit, openWindow next, Duration time) REQUIRES(mutex);
    void closeWindow(change& edit) REQUIRES(mutex);

    const Config config;
    Clock& clock;
    const std::shared_ptr<Current<sigma::FabricList>> identities;

    Mutex mutex;
    std::vector<fabric> fabrics GUARDED_BY(mutex);  // by index, the joining one last
    std::vector<ACLEntry> acl GUARDED_BY(mutex);    // of all fabrics
    uint8_t regulatory GUARDED_BY(mutex) = anywhere;
    std::string country GUARDED_BY(mutex) = "XX";
    uint64_t breadcrumb GUARDED_BY(mutex) = 0;
    size_t groupEndpoints GUARDED_BY(mutex) = 0;  // those that can join groups
    std::optional<device::failSafe> failSafe GUARDED_BY(mutex);
    std::optional<openWindow> window GUARDED_BY(mutex);
    std::map<uint32_t, dm::Notifier> notifiers GUARDED_BY(mutex);  // of the root's clusters

private:
    friend class change;

    Result<void> restoreFabric(const FabricState& saved) REQUIRES(mutex);
    uint8_t following(uint8_t index) REQUIRES(mutex);
    State state() REQUIRES(mutex);
    void saveState() EXCLUDES(mutex);
    void forget(change& edit, uint8_t index) REQUIRES(mutex);
    void setWindow(std::optional<openWindow> next) REQUIRES(mutex);
    void stayReachable() REQUIRES(mutex);
    bool publish() REQUIRES(mutex);
    Result<void> showWindow() EXCLUDES(mutex);
    void runOut(cluster::StepTimer core::*timer, void (core::*end)(change&)) EXCLUDES(mutex);

    // These three are taken before `mutex`.
    Mutex saving;   // keeps OnState's calls in order
    Mutex showing;  // the same for OnWindow
    Result<void> lastShown GUARDED_BY(showing);
    Mutex runningOut;
    bool timersStopped GUARDED_BY(runningOut) = false;

    uint8_t nextIndex GUARDED_BY(mutex) = 0;
    bool unshown GUARDED_BY(mutex) = false;
    cluster::StepTimer failSafeTimer GUARDED_BY(mutex);
    cluster::StepTimer windowTimer GUARDED_BY(mutex);
};

// One change of the core. It holds the mutex; once that is released, it tells everybody.
//
//     change edit(*shared, &ctx);
//     auto* const own = shared->find(ctx.Subject.FabricIndex);
//     if (own == nullptr) return im::Status::UnsupportedAccess;
//     own->kept.Label = label;
//     edit.save(*own);
//     edit.tell(operationalCredentialsID, {attribute::Fabrics});
class SCOPED_CAPABILITY change {
public:
    // `by` is the context of the command or write, if there is one.
    explicit change(core& on, const dm::Ctx* by = nullptr) ACQUIRE(on.mutex);
    ~change() RELEASE();
    change(const change&) = delete;
    change& operator=(const change&) = delete;

    // Ends the change before the end of the block. Fails when the window could not be opened.
    Result<void> finish() RELEASE();

    // The change must be saved, before its request is answered. Changes of a joining fabric are
    // saved when it has joined.
    void save() { saves = true; }
    void save(const fabric& of) { saves |= !of.joining; }

    // Reports new values of a cluster's attributes on the root endpoint. Without attributes only
    // the cluster's data version rises.
    void tell(uint32_t cluster, std::initializer_list<uint32_t> attributes);
    void tellFabrics();  // reports the fabrics' lists and those of their certificates
    void tellWindow();
    void emit(uint32_t cluster, uint32_t event, dm::Encoder data, uint8_t fabric);

    // Runs `work` at the end of the request that caused this change.
    void atEnd(dm::RequestEnd work) { hooks.push_back(std::move(work)); }
    // Calls one of the owner's hooks, if it is set. That happens after the answer to the command,
    // since the answer may travel on a session that the owner then closes.
    template <class... Values>
    void later(const std::function<void(Values...)>& hook, std::type_identity_t<Values>... values) {
        if (hook) atEnd([hook, values...](bool) { hook(values...); });
    }
    void closePASE() { endsPASE = true; }

private:
    struct event {
        uint32_t cluster;
        uint32_t id;
        dm::Encoder data;
        uint8_t fabric;
    };

    core& on;
    const dm::Ctx* const by;
    bool finished = false;
    bool saves = false;
    std::map<uint32_t, cluster::Changes> told;
    std::vector<event> events;
    std::vector<dm::RequestEnd> hooks;
    bool endsPASE = false;
};

// A cluster of the root endpoint.
class rootCluster : public dm::Cluster {
public:
    explicit rootCluster(std::shared_ptr<core> shared) : shared(std::move(shared)) {}

    void Bind(const dm::Notifier& notifier) final;

protected:
    const std::shared_ptr<core> shared;
};

std::shared_ptr<dm::Cluster> newAccessControl(std::shared_ptr<core> shared);
// Gives a new fabric its first administrator.
void addAdministrator(change& edit, core& shared, const dm::Subject& by, uint8_t fabric,
                      uint64_t administrator) REQUIRES(shared.mutex);
std::shared_ptr<dm::Cluster> newGeneralCommissioning(std::shared_ptr<core> shared);
std::shared_ptr<dm::Cluster> newAdminCommissioning(std::shared_ptr<core> shared);
std::shared_ptr<dm::Cluster> newOperationalCredentials(std::shared_ptr<core> shared);
std::shared_ptr<dm::Cluster> newGroupKeys(std::shared_ptr<core> shared);

}  // namespace tarnwel::device
