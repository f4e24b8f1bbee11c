#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "internal/helper/core.h"
#include "internal/helper/manifest.h"
#include "internal/helper/settings.h"
#include "internal/helper/state.h"
#include "matter/dm/node.h"

namespace tarnwel::helper {

using AddEndpoint = std::function<Result<void>(dm::Endpoint endpoint)>;

inline constexpr uint16_t bridgeEndpoint = 1;  // all accessories belong to it

inline constexpr dm::DeviceType onOffPlug{0x010A, 3};
inline constexpr dm::DeviceType dimmableLight{0x0101, 3};
inline constexpr dm::DeviceType genericSwitch{0x000F, 3};
inline constexpr dm::DeviceType contactSensor{0x0015, 2};
inline constexpr dm::DeviceType temperatureSensor{0x0302, 2};

// Common to all accessories of a kind. Most of it is in the manifest.
struct kindForm {
    const char* Name;    // "Timer"; the home shows "Tarnwel Timer 3"
    const char* Plural;  // "Timers"
    int Counts::*Count;
    uint16_t Endpoint;  // the first of accessory 1
    uint16_t Step;      // from there to the first of accessory 2
    std::vector<ManifestPart> Parts;
    Duration Hold{};          // how long an accessory shows what happened
    bool AnyInteger = false;  // "uint" settings also accept signed integers
};

// One kind of accessory, with all its accessories, numbered from 1. Every kind is a class derived
// from this:
//
//     class lamps final : public kind {
//     public:
//         explicit lamps(core& shared);  // makes the clusters, from the state that was kept
//         Result<void> Add(const AddEndpoint& add, const Moment& start) override;
//         void Tick(const Moment& now, change& after) REQUIRES(shared.mutex) override;
//         bool NeedsTicks() const REQUIRES(shared.mutex) override;
//         … setters and readers for other classes, which take the mutex themselves
//
//     private:
//         std::vector<lamp> lamps;
//         std::map<int, WallTime> glowing GUARDED_BY(shared.mutex);
//     };
//
// and a member of `kinds` in kinds.h, which sets their order.
class kind {
public:
    virtual ~kind() = default;
    kind(const kind&) = delete;
    kind& operator=(const kind&) = delete;

    int Count() const { return shared.config.Counts.*form.Count; }
    ManifestKind Manifest() const;

    // Puts the endpoints on the node, attaches to their clusters' callbacks, and shows what was
    // going on when the program ended.
    virtual Result<void> Add(const AddEndpoint& add, const Moment& start) = 0;
    // Once a second: decides what is due.
    virtual void Tick(const Moment& now, change& after) REQUIRES(shared.mutex);
    // False if time alone changes nothing, so that ticks aren't needed.
    virtual bool NeedsTicks() const REQUIRES(shared.mutex) { return false; }
    // Adds the kind's data that isn't in the state, and removes secrets.
    virtual void Show(Snapshot& to, const Moment& now) REQUIRES(shared.mutex);

    // For a kind that calls another one. The caller already holds the mutex, but under another
    // name, so Clang can't see it.
    void Held() const TARNWEL_THREAD(assert_capability(shared.mutex)) {}

protected:
    using clusters = std::vector<std::shared_ptr<dm::Cluster>>;

    kind(core& shared, kindForm form) : shared(shared), form(std::move(form)) {}

    // The constructor calls it if the accessories have settings.
    void offer(std::vector<setting> settings);

    // The accessory's record in the state, for callers who don't hold the mutex.
    template <class Record>
    Record copyOf(std::map<int, Record> State::*records, int accessory) const {
        const MutexLock lock(shared.mutex);
        return recordOf(shared.state.*records, accessory);
    }

    bool has(int accessory) const { return accessory >= 1 && accessory <= Count(); }
    // Reports changed settings of the accessory to their subscribers.
    void announce(change& after, int accessory, std::vector<uint32_t> attributes) const;

    // addFirst adds the accessory's first endpoint, with its name and settings; addPart adds
    // another. Both add Identify and, if the endpoint can be switched, Groups to these clusters.
    Result<void> addFirst(const AddEndpoint& add, int accessory, dm::DeviceType type,
                          clusters own) const;
    Result<void> addPart(const AddEndpoint& add, int accessory, int offset, dm::DeviceType type,
                         clusters own) const;

    core& shared;

private:
    Result<void> add(const AddEndpoint& add, dm::Endpoint endpoint) const;
    uint16_t endpoint(int accessory) const;

    const kindForm form;
    settingsTable table;
    std::vector<std::shared_ptr<settings>> settingsOf;  // by accessory; empty if they have none
};

// A kind whose settings are the members of a record in the state.
template <class Record>
class recordKind : public kind {
protected:
    using kind::kind;

    virtual Record current(int accessory) const REQUIRES(shared.mutex) = 0;  // its record
    // Stores a changed record and applies its effects, or refuses it.
    virtual Result<void> apply(int accessory, const Record& next, change& after)
        REQUIRES(shared.mutex) = 0;

    // The same for callers who don't hold the mutex.
    Record copyOf(int accessory) const {
        const MutexLock lock(shared.mutex);
        return current(accessory);
    }

    // Reads, changes and stores the record under one lock, so that no concurrent write is lost.
    Result<void> modify(int accessory, const std::function<void(Record& record)>& how) {
        change edit(shared);
        Record next = current(accessory);
        how(next);
        return apply(accessory, next, edit);
    }

    // The setting for this member.
    template <class Value>
    setting member(std::string role, uint32_t attribute, Value Record::*which,
                   ManifestSetting form) {
        return {std::move(role), attribute, std::move(form),
                [this, which](int accessory) -> settingValue { return copyOf(accessory).*which; },
                [this, which](int accessory, const Value& value) {
                    return modify(accessory, [&](Record& record) { record.*which = value; });
                }};
    }
};

}  // namespace tarnwel::helper
