#include <algorithm>
#include <utility>

#include "matter/cluster/toolkit.h"
#include "matter/device/core.h"

namespace tarnwel::device {

namespace {

enum Attribute : uint32_t { MaxGroupsPerFabric = 0x0002, MaxGroupKeysPerFabric = 0x0003 };
enum Command : uint32_t {
    KeySetWrite = 0x00,
    KeySetRead = 0x01,
    KeySetReadResponse = 0x02,
    KeySetRemove = 0x03,
    KeySetReadAllIndices = 0x04,
    KeySetReadAllIndicesResponse = 0x05,
};

enum securityPolicy : uint8_t { trustFirst, cacheAndSync };

constexpr uint16_t ipkID = 0;
constexpr uint8_t slots = 3;  // for the keys of a set

Result<GroupKey> decodeGroupKey(const tlv::Node& from) {
    if (from->Type != tlv::Type::Struct) return im::Status::InvalidDataType;
    cluster::Args args(from);
    const GroupKey key{args.Uint<uint16_t>(1), args.Uint<uint16_t>(2)};
    if (!args.Err() || key.Group == 0 || key.KeySet == 0) return im::Status::ConstraintError;
    return key;
}

// Keys have no gaps, and each starts later than the one before.
Result<GroupKeySet> decodeKeySet(const tlv::Node& from) {
    cluster::Args args(from);
    GroupKeySet set{.ID = args.Uint<uint16_t>(0), .Keys = {}};
    const auto policy = args.Uint<uint8_t>(1);
    auto& [_, keys, times] = set.Keys;
    bool inOrder = true;
    for (uint8_t slot = 0; slot < slots; slot++) {
        auto key = args.NullableOctets(2 + 2 * slot, 0, SIZE_MAX);
        const auto time = args.NullableUint(3 + 2 * slot);
        TRY(args.Err());
        if (key.has_value() != time.has_value()) return im::Status::InvalidCommand;
        if (!key) continue;
        if (key->size() != message::Key().size()) return im::Status::ConstraintError;
        inOrder = inOrder && keys.size() == slot && *time > (times.empty() ? 0 : times.back());
        keys.push_back(*std::move(key));
        times.push_back(*time);
    }
    if (keys.empty() || !inOrder) return im::Status::InvalidCommand;
    if (policy > cacheAndSync) return im::Status::ConstraintError;
    if (policy != trustFirst) return im::Status::InvalidCommand;
    return set;
}

// The keys themselves never leave the device.
void write(tlv::Writer& to, tlv::Tag tag, uint16_t id, const KeySet& keys) {
    to.StartStruct(tag);
    to.Uint(0, id);
    to.Uint(1, keys.Policy);
    for (uint8_t slot = 0; slot < slots; slot++) {
        to.Null(2 + 2 * slot);
        std::optional<uint64_t> time;
        if (slot < keys.StartTimes.size()) time = keys.StartTimes[slot];
        cluster::WriteNullable(to, 3 + 2 * slot, time);
    }
    to.End();
}

GroupKeySet* findSet(fabric& of, uint16_t id) {
    auto& sets = of.kept.GroupKeySets;
    const auto found = std::ranges::find(sets, id, &GroupKeySet::ID);
    return found == sets.end() ? nullptr : &*found;
}

// Manages the keys with which each fabric speaks to its groups.
class groupKeys final : public rootCluster {
public:
    using rootCluster::rootCluster;

    const dm::Info& Info() const override {
        using dm::Privilege;
        const auto command = [](uint32_t id) {
            return dm::Cmd{.ID = id, .Privilege = Privilege::Administer, .FabricScoped = true};
        };
        static const dm::Info info{
            .ID = groupKeysID,
            .Revision = 2,
            .Attributes = {{.ID = attribute::GroupKeyMap,
                            .Write = Privilege::Manage,
                            .FabricScoped = true,
                            .List = true},
                           {.ID = attribute::GroupTable, .FabricScoped = true, .List = true},
                           {MaxGroupsPerFabric},
                           {MaxGroupKeysPerFabric}},
            .Commands = {command(KeySetWrite), command(KeySetRead), command(KeySetRemove),
                         command(KeySetReadAllIndices)},
            .Generated = {KeySetReadResponse, KeySetReadAllIndicesResponse},
        };
        return info;
    }

    Result<void> Read(const dm::Ctx& ctx, uint32_t attribute, tlv::Writer& to,
                      tlv::Tag tag) override;
    Result<void> Write(const dm::Ctx& ctx, uint32_t attribute,
                       const dm::WriteValue& value) override;
    Result<dm::Response> Invoke(const dm::Ctx& ctx, uint32_t command,
                                const tlv::Node& fields) override;

private:
    Result<dm::Response> writeSet(const dm::Ctx& ctx, const tlv::Node& fields);
    Result<dm::Response> readSet(const dm::Ctx& ctx, uint16_t id);
    Result<dm::Response> removeSet(const dm::Ctx& ctx, uint16_t id);
    dm::Response allSets(const dm::Ctx& ctx);
};

Result<void> groupKeys::Read(const dm::Ctx& ctx, uint32_t attribute, tlv::Writer& to,
                             tlv::Tag tag) {
    const MutexLock lock(shared->mutex);
    const auto eachFabric = [&](auto&& writeEntries) REQUIRES(shared->mutex) {
        to.StartArray(tag);
        for (const fabric& one : shared->fabrics) {
            if (!ctx.FabricFiltered || one.index() == ctx.Subject.FabricIndex) writeEntries(one);
        }
        to.End();
    };
    switch (attribute) {
        case attribute::GroupKeyMap:
            eachFabric([&](const fabric& one) {
                for (const GroupKey& key : one.kept.GroupKeyMap) {
                    to.StartStruct();
                    to.Uint(1, key.Group);
                    to.Uint(2, key.KeySet);
                    to.Uint(fabricIndexTag, one.index());
                    to.End();
                }
            });
            return {};
        case attribute::GroupTable:
            eachFabric([&](const fabric& one) {
                for (const Group& group : one.kept.Groups) {
                    to.StartStruct();
                    to.Uint(1, group.ID);
                    to.StartArray(2);
                    for (const uint16_t id : group.Endpoints) to.Uint(tlv::Anonymous, id);
                    to.End();
                    to.String(3, group.Name);
                    to.Uint(fabricIndexTag, one.index());
                    to.End();
                }
            });
            return {};
        case MaxGroupsPerFabric: to.Uint(tag, shared->maxGroups()); return {};
        case MaxGroupKeysPerFabric:
            to.Uint(tag, shared->maxGroups() + 1);  // with the IPK
            return {};
        default: return im::Status::UnsupportedAttribute;
    }
}

// An entry may name a key set that is written later.
Result<void> groupKeys::Write(const dm::Ctx& ctx, uint32_t attribute, const dm::WriteValue& value) {
    if (attribute != attribute::GroupKeyMap) return im::Status::UnsupportedWrite;
    TRY(const auto given, cluster::WrittenList(value));
    std::vector<GroupKey> entries;
    for (const tlv::Node& one : given) {
        TRY(const auto key, decodeGroupKey(one));
        entries.push_back(key);
    }

    change edit(*shared, &ctx);
    auto* const own = shared->find(ctx.Subject.FabricIndex);
    if (own == nullptr) return im::Status::UnsupportedAccess;
    std::vector<GroupKey> next;
    if (value.Append) next = own->kept.GroupKeyMap;
    for (const GroupKey& key : entries) {
        if (std::ranges::find(next, key) != next.end()) return im::Status::Failure;
        if (next.size() >= shared->maxGroups()) return im::Status::ResourceExhausted;
        next.push_back(key);
    }
    own->kept.GroupKeyMap = std::move(next);
    edit.save(*own);
    edit.tell(groupKeysID, {attribute::GroupKeyMap});
    return {};
}

Result<dm::Response> groupKeys::Invoke(const dm::Ctx& ctx, uint32_t command,
                                       const tlv::Node& fields) {
    if (command == KeySetWrite) return writeSet(ctx, fields);
    if (command == KeySetReadAllIndices) return allSets(ctx);
    if (command != KeySetRead && command != KeySetRemove) return im::Status::UnsupportedCommand;
    cluster::Args args(fields);
    const auto id = args.Uint<uint16_t>(0);
    TRY(args.Err());
    return command == KeySetRead ? readSet(ctx, id) : removeSet(ctx, id);
}

Result<dm::Response> groupKeys::writeSet(const dm::Ctx& ctx, const tlv::Node& fields) {
    const auto given = fields.Field(0);
    if (!given || (*given)->Type != tlv::Type::Struct) return im::Status::InvalidCommand;
    TRY(auto set, decodeKeySet(*given));

    change edit(*shared, &ctx);
    auto* const own = shared->find(ctx.Subject.FabricIndex);
    if (own == nullptr) return im::Status::UnsupportedAccess;
    if (set.ID == ipkID) {
        TRY(shared->setIPK(*own, std::move(set.Keys)));
        edit.save(*own);
        return dm::Response();
    }
    if (auto* const same = findSet(*own, set.ID)) {
        *same = std::move(set);
    } else if (own->kept.GroupKeySets.size() < shared->maxGroups()) {
        own->kept.GroupKeySets.push_back(std::move(set));
    } else {
        return im::Status::ResourceExhausted;
    }
    edit.save(*own);
    edit.tell(groupKeysID, {});
    return dm::Response();
}

Result<dm::Response> groupKeys::readSet(const dm::Ctx& ctx, uint16_t id) {
    const MutexLock lock(shared->mutex);
    auto* const own = shared->find(ctx.Subject.FabricIndex);
    if (own == nullptr) return im::Status::NotFound;
    const auto* const set = findSet(*own, id);
    if (id != ipkID && set == nullptr) return im::Status::NotFound;
    const KeySet& keys = id == ipkID ? own->kept.IPK : set->Keys;
    return dm::Response{KeySetReadResponse,
                        cluster::Struct([id, keys](tlv::Writer& to) { write(to, 0, id, keys); })};
}

// Groups that used its keys stay, and wait for new keys.
Result<dm::Response> groupKeys::removeSet(const dm::Ctx& ctx, uint16_t id) {
    if (id == ipkID) return im::Status::InvalidCommand;
    change edit(*shared, &ctx);
    auto* const own = shared->find(ctx.Subject.FabricIndex);
    if (own == nullptr || findSet(*own, id) == nullptr) return im::Status::NotFound;
    std::erase_if(own->kept.GroupKeySets, [&](const auto& set) { return set.ID == id; });
    const auto unmapped =
        std::erase_if(own->kept.GroupKeyMap, [&](const auto& key) { return key.KeySet == id; });
    edit.save(*own);
    edit.tell(groupKeysID, {});
    if (unmapped > 0) edit.tell(groupKeysID, {attribute::GroupKeyMap});
    return dm::Response();
}

dm::Response groupKeys::allSets(const dm::Ctx& ctx) {
    std::vector<uint16_t> ids{ipkID};
    {
        const MutexLock lock(shared->mutex);
        if (const auto* const own = shared->find(ctx.Subject.FabricIndex)) {
            for (const GroupKeySet& set : own->kept.GroupKeySets) ids.push_back(set.ID);
        }
    }
    return {KeySetReadAllIndicesResponse, cluster::Struct([ids](tlv::Writer& to) {
                to.StartArray(0);
                for (const uint16_t id : ids) to.Uint(tlv::Anonymous, id);
                to.End();
            })};
}

}  // namespace

std::shared_ptr<dm::Cluster> newGroupKeys(std::shared_ptr<core> shared) {
    return std::make_shared<groupKeys>(std::move(shared));
}

}  // namespace tarnwel::device
