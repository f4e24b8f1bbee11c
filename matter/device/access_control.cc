/*
 * Lets controllers read the access lists and rewrite their own fabric's part, with an event for
 * each place written. The entries of all fabrics lie in one vector of the shared core, guarded by
 * its mutex, and a change object gathers what is to be saved, reported and emitted. A write is
 * decoded and checked in full before the vector is touched, so a refused one leaves it as it was.
 * If a write removes a fabric's last administrator, the earlier entries wait in standInACL until a
 * later write brings one or the request ends and endRewrite drops or restores them.
 */
#include <algorithm>
#include <utility>

#include "matter/cluster/toolkit.h"
#include "matter/device/core.h"

namespace tarnwel::device {

namespace {

enum Attribute : uint32_t {
    SubjectsPerEntry = 0x0002,
    TargetsPerEntry = 0x0003,
    EntriesPerFabric = 0x0004,
};
enum Event : uint32_t { EntryChanged = 0x00 };

// Controllers read these limits as attributes, and decoding and Write enforce the same constants.
// maxEntries counts the entries of one fabric, not of the whole vector.
constexpr size_t maxSubjects = 4;
constexpr size_t maxTargets = 3;
constexpr size_t maxEntries = 4;

// An entry as controllers read it. Of other fabrics' entries only the fabric is shown.
void write(tlv::Writer& to, tlv::Tag tag, const ACLEntry& entry, bool whole) {
    to.StartStruct(tag);
    if (whole) {
        to.Uint(1, static_cast<uint8_t>(entry.Privilege));
        to.Uint(2, static_cast<uint8_t>(entry.AuthMode));
        // An empty list goes out as null. That fits the way back, where members() turns null into
        // an empty list.
        if (entry.Subjects.empty()) {
            to.Null(3);
        } else {
            to.StartArray(3);
            for (const uint64_t subject : entry.Subjects) to.Uint(tlv::Anonymous, subject);
            to.End();
        }
        if (entry.Targets.empty()) {
            to.Null(4);
        } else {
            to.StartArray(4);
            for (const Target& target : entry.Targets) {
                to.StartStruct();
                cluster::WriteNullable(to, 0, target.Cluster);
                cluster::WriteNullable(to, 1, target.Endpoint);
                cluster::WriteNullable(to, 2, target.DeviceType);
                to.End();
            }
            to.End();
        }
    }
    to.Uint(fabricIndexTag, entry.FabricIndex);
    to.End();
}

// Empty when the member is absent or null.
template <class Number>
Result<std::optional<Number>> optional(const tlv::Node& from, uint8_t field) {
    const auto value = from.Field(field);
    if (!value || (*value)->Type == tlv::Type::Null) return std::optional<Number>();
    // A number that doesn't fit is refused, not cut off: endpoint 0x10000 would otherwise become
    // endpoint 0.
    if ((*value)->Type != tlv::Type::Uint || !std::in_range<Number>((*value)->Uint)) {
        return im::Status::ConstraintError;
    }
    return std::optional(static_cast<Number>((*value)->Uint));
}

// The members of such a list; empty when it is absent or null.
Result<std::vector<tlv::Node>> members(const tlv::Node& from, uint8_t field, size_t max) {
    const auto list = from.Field(field);
    if (!list || (*list)->Type == tlv::Type::Null) return std::vector<tlv::Node>();
    // The length is checked before the members are copied and decoded.
    if ((*list)->Type != tlv::Type::Array || list->Kids().size() > max) {
        return im::Status::ConstraintError;
    }
    const auto found = list->Kids();
    return std::vector(found.begin(), found.end());
}

// Numbers consist of a maker's and the maker's own; the standard's come without a maker.
constexpr bool isMaker(uint32_t number) { return number >> 16 <= 0xFFF4; }
// A standard cluster is at most 0x7FFF. A maker's has the maker in the upper half and 0xFC00 to
// 0xFFFE in the lower: 0xFFF1FC00 passes, 0xFFF10006 doesn't, and 0xFFFFFC00 fails because 0xFFFF
// is above the last maker.
constexpr bool isCluster(uint32_t id) {
    const uint32_t own = id & 0xFFFF;
    return id <= 0x7FFF || (id > 0xFFFF && isMaker(id) && own >= 0xFC00 && own != 0xFFFF);
}
// The lower half has the same limit with and without a maker: 0x100 passes, 0xC000 doesn't.
constexpr bool isDeviceType(uint32_t id) { return isMaker(id) && (id & 0xFFFF) <= 0xBFFF; }

Result<Target> decodeTarget(const tlv::Node& from) {
    if (from->Type != tlv::Type::Struct) return im::Status::ConstraintError;
    Target target;
    TRY(target.Cluster, optional<uint32_t>(from, 0));
    TRY(target.Endpoint, optional<uint16_t>(from, 1));
    TRY(target.DeviceType, optional<uint32_t>(from, 2));
    const bool any = target.Cluster || target.Endpoint || target.DeviceType;
    // A target has to name something, but not an endpoint together with a device type. An absent
    // cluster or device type counts as 0 here, which both checks accept.
    if (!any || (target.Endpoint && target.DeviceType) || target.Endpoint == 0xFFFF ||
        !isCluster(target.Cluster.value_or(0)) || !isDeviceType(target.DeviceType.value_or(0))) {
        return im::Status::ConstraintError;
    }
    return target;
}

// Expects a mode that decodeEntry has already accepted, so whatever isn't Group is CASE. Groups
// are 1 to 0xFFFF; a CASE subject is a node or a tag.
bool canBeSubject(dm::AuthMode mode, uint64_t subject) {
    if (mode == dm::AuthMode::Group) return subject != 0 && subject <= 0xFFFF;
    return isNode(subject) || isTag(subject);
}

// The entry gets the writer's fabric. A fabric index within the data isn't looked at, so nobody
// can write an entry for another fabric.
Result<ACLEntry> decodeEntry(const tlv::Node& from, uint8_t fabric) {
    if (from->Type != tlv::Type::Struct) return im::Status::InvalidDataType;
    TRY(const auto privilege, optional<uint8_t>(from, 1));
    TRY(const auto mode, optional<uint8_t>(from, 2));
    // An absent privilege or mode becomes 0, and any other number is cast unchecked. The condition
    // below refuses 0 and the unknown values, so it has to come before the subjects, whose check
    // depends on the mode.
    ACLEntry entry{.FabricIndex = fabric,
                   .Privilege = static_cast<dm::Privilege>(privilege.value_or(0)),
                   .AuthMode = static_cast<dm::AuthMode>(mode.value_or(0))};
    const bool forGroup = entry.AuthMode == dm::AuthMode::Group;
    if (entry.Privilege < dm::Privilege::View || entry.Privilege > dm::Privilege::Administer ||
        (entry.AuthMode != dm::AuthMode::CASE && !forGroup) ||
        (forGroup && entry.Privilege == dm::Privilege::Administer)) {
        return im::Status::ConstraintError;
    }
    TRY(const auto subjects, members(from, 3, maxSubjects));
    for (const tlv::Node& one : subjects) {
        if (one->Type != tlv::Type::Uint || !canBeSubject(entry.AuthMode, one->Uint)) {
            return im::Status::ConstraintError;
        }
        entry.Subjects.push_back(one->Uint);
    }
    TRY(const auto targets, members(from, 4, maxTargets));
    for (const tlv::Node& one : targets) {
        TRY(const auto target, decodeTarget(one));
        entry.Targets.push_back(target);
    }
    return entry;
}

// Events carry these numbers in field 3 as 0, 1 and 2, so the order must stay.
enum kind : uint8_t { changed, added, removed };

// Emits an event about one entry, for the entry's fabric. The writer holds copies of the entry and
// of the node's number, so the entry may leave the list before the event is written.
void record(change& edit, const dm::Subject& by, kind what, const ACLEntry& entry) {
    const bool isNode = by.AuthMode == dm::AuthMode::CASE;
    edit.emit(accessControlID, EntryChanged,
              cluster::Struct([isNode, node = by.NodeID, what, entry](tlv::Writer& to) {
                  if (isNode) {
                      to.Uint(1, node);
                      to.Null(2);
                  } else {  // a commissioner, who only has a passcode
                      to.Null(1);
                      to.Uint(2, 0);
                  }
                  to.Uint(3, what);
                  write(to, 4, entry, true);
                  to.Uint(fabricIndexTag, entry.FabricIndex);
              }),
              entry.FabricIndex);
}

// The access lists of all fabrics.
class accessControl final : public rootCluster {
public:
    using rootCluster::rootCluster;

    const dm::Info& Info() const override {
        using dm::Privilege;
        static const dm::Info info{
            .ID = accessControlID,
            .Revision = 2,
            .Attributes = {{.ID = attribute::ACL,
                            .Read = Privilege::Administer,
                            .Write = Privilege::Administer,
                            .FabricScoped = true,
                            .List = true},
                           {SubjectsPerEntry},
                           {TargetsPerEntry},
                           {EntriesPerFabric}},
            .Events = {{EntryChanged, Privilege::Administer}},
        };
        return info;
    }

    Result<void> Read(const dm::Ctx& ctx, uint32_t attribute, tlv::Writer& to,
                      tlv::Tag tag) override {
        const MutexLock lock(shared->mutex);
        switch (attribute) {
            case attribute::ACL:
                to.StartArray(tag);
                for (const ACLEntry& entry : shared->acl) {
                    const bool own = entry.FabricIndex == ctx.Subject.FabricIndex;
                    // A filtered read leaves out other fabrics' entries altogether instead of
                    // shortening them.
                    if (own || !ctx.FabricFiltered) write(to, tlv::Anonymous, entry, own);
                }
                to.End();
                return {};
            case SubjectsPerEntry: to.Uint(tag, maxSubjects); return {};
            case TargetsPerEntry: to.Uint(tag, maxTargets); return {};
            case EntriesPerFabric: to.Uint(tag, maxEntries); return {};
            default: return im::Status::UnsupportedAttribute;
        }
    }

    // Replaces the fabric's entries or, with Append, adds to them. Controllers often send an empty
    // list first and then append entry by entry, so the list may have no administrator between two
    // writes of a request.
    Result<void> Write(const dm::Ctx& ctx, uint32_t attribute,
                       const dm::WriteValue& value) override {
        if (attribute != attribute::ACL) return im::Status::UnsupportedWrite;
        const uint8_t fabric = ctx.Subject.FabricIndex;
        // Decoding works on a local list, so an invalid entry ends the write before anything
        // shared has changed.
        TRY(const auto given, cluster::WrittenList(value));
        entries next;
        for (const tlv::Node& one : given) {
            TRY(auto entry, decodeEntry(one, fabric));
            next.push_back(std::move(entry));
        }

        // From here on the change holds the mutex, which entriesOf and replace require.
        change edit(*shared, &ctx);
        auto* const own = shared->find(fabric);
        // The writer may belong to no fabric, and then has no list to write.
        if (own == nullptr) return im::Status::UnsupportedAccess;
        const entries before = entriesOf(*shared, fabric);
        // An append is turned into a full list too, so both kinds share the limit and the
        // replacement. With four entries in place, one more makes five and is refused.
        if (value.Append) next.insert(next.begin(), before.begin(), before.end());
        if (next.size() > maxEntries) return im::Status::ResourceExhausted;

        replace(edit, *shared, *own, next);
        // Take a list with administrator 171. Writing an empty list puts it into standInACL;
        // appending a View entry meets neither condition and leaves it there; appending an
        // administrator clears it. Without the second condition, the View entry would overwrite
        // the list worth keeping.
        if (hasAdministrator(next)) {
            own->standInACL.clear();
        } else if (hasAdministrator(before)) {
            own->standInACL = before;
            // This runs after Write has returned, so it shares ownership of the core and holds its
            // own copy of the subject.
            edit.atEnd([shared = shared, by = ctx.Subject](bool whole) {
                endRewrite(*shared, by, whole);
            });
        }
        // An append leaves the earlier places alone, so events start after them.
        recordChanges(edit, ctx.Subject, before, next, value.Append ? before.size() : 0);
        return {};
    }

private:
    using entries = std::vector<ACLEntry>;

    static bool hasAdministrator(const entries& list) {
        return std::ranges::any_of(list, [](const ACLEntry& entry) {
            return entry.Privilege == dm::Privilege::Administer;
        });
    }

    // Returns a copy, which stays as it was when replace changes the shared vector.
    static entries entriesOf(const core& shared, uint8_t fabric) REQUIRES(shared.mutex) {
        entries own = shared.acl;
        std::erase_if(own, [&](const ACLEntry& entry) { return entry.FabricIndex != fabric; });
        return own;
    }

    // Moves the fabric's part to the end of the shared vector, in the order of `next`. Other
    // fabrics' entries keep their order. `next` must not be the shared vector itself, as that is
    // emptied of this fabric's entries first.
    static void replace(change& edit, core& shared, const fabric& of, const entries& next)
        REQUIRES(shared.mutex) {
        std::erase_if(shared.acl,
                      [&](const auto& entry) { return entry.FabricIndex == of.index(); });
        shared.acl.insert(shared.acl.end(), next.begin(), next.end());
        edit.save(of);
        edit.tell(accessControlID, {attribute::ACL});
    }

    // Called at the end of a request. If the list still has no administrator, the controller meant
    // it so, unless the rest of the request never came: then the earlier list is restored.
    static void endRewrite(core& shared, const dm::Subject& by, bool whole) {
        change edit(shared);
        auto* const own = shared.find(by.FabricIndex);
        // The fabric may be gone by now, a later write may have brought an administrator, or an
        // earlier call for the same request may have taken the list already.
        if (own == nullptr || own->standInACL.empty()) return;
        const entries earlier = std::exchange(own->standInACL, {});
        // Even if nothing is restored, standInACL has just been emptied, and the saved state must
        // not keep the earlier administrator.
        edit.save(*own);
        if (!whole) {
            // The events come before the replacement because they compare the list as it still
            // stands with the earlier one.
            recordChanges(edit, by, entriesOf(shared, by.FabricIndex), earlier, 0);
            replace(edit, shared, *own, earlier);
        }
    }

    // Records one event for each place in the list, starting with the first that was written.
    static void recordChanges(change& edit, const dm::Subject& by, const entries& before,
                              const entries& next, size_t first) {
        // Going from two entries to one gives `changed` for place 0 and `removed` for place 1.
        // Places are not compared, so an entry that is written again unchanged counts as changed
        // too.
        for (size_t i = first; i < std::max(before.size(), next.size()); i++) {
            if (i >= next.size()) {
                record(edit, by, removed, before[i]);
            } else {
                record(edit, by, i < before.size() ? changed : added, next[i]);
            }
        }
    }
};

}  // namespace

std::shared_ptr<dm::Cluster> newAccessControl(std::shared_ptr<core> shared) {
    return std::make_shared<accessControl>(std::move(shared));
}

// Adds to the caller's change, which must already hold the mutex. Unlike replace, it doesn't ask
// for the fabric to be saved; that is left to the caller.
void addAdministrator(change& edit, core& shared, const dm::Subject& by, uint8_t fabric,
                      uint64_t administrator) {
    shared.acl.push_back({.FabricIndex = fabric,
                          .Privilege = dm::Privilege::Administer,
                          .AuthMode = dm::AuthMode::CASE,
                          .Subjects = {administrator}});
    edit.tell(accessControlID, {attribute::ACL});
    record(edit, by, added, shared.acl.back());
}

}  // namespace tarnwel::device
