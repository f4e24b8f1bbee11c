#include <algorithm>
#include <utility>

#include "matter/cluster/toolkit.h"
#include "matter/device/core.h"

namespace tarnwel::device {

namespace {

enum Attribute : uint32_t { NameSupport = 0x0000 };
// A response has its command's number.
enum Command : uint32_t {
    AddGroup = 0x00,
    ViewGroup = 0x01,
    GetGroupMembership = 0x02,
    RemoveGroup = 0x03,
    RemoveAllGroups = 0x04,
    AddGroupIfIdentifying = 0x05,
};

constexpr size_t maxNameSize = 16;

const Group* findGroup(const FabricState& of, uint16_t id) {
    const auto found = std::ranges::find(of.Groups, id, &Group::ID);
    return found == of.Groups.end() ? nullptr : &*found;
}

bool has(const Group& group, uint16_t endpoint) {
    return std::ranges::find(group.Endpoints, endpoint) != group.Endpoints.end();
}

// Whether the group's messages can be read.
bool hasKeys(const FabricState& of, uint16_t group) {
    return std::ranges::any_of(of.GroupKeyMap, [&](const GroupKey& key) {
        return key.Group == group &&
               std::ranges::any_of(of.GroupKeySets,
                                   [&](const GroupKeySet& set) { return set.ID == key.KeySet; });
    });
}

// Leaves one group or all. A group exists as long as it has an endpoint.
bool leave(FabricState& of, uint16_t endpoint, std::optional<uint16_t> group) {
    size_t left = 0;
    for (Group& one : of.Groups) {
        if (!group || one.ID == *group) left += std::erase(one.Endpoints, endpoint);
    }
    std::erase_if(of.Groups, [](const Group& one) { return one.Endpoints.empty(); });
    return left > 0;
}

// The Groups cluster of one endpoint.
class groups final : public dm::Cluster {
public:
    groups(std::shared_ptr<core> shared, std::function<bool()> identifying)
        : shared(std::move(shared)), identifying(std::move(identifying)) {}

    const dm::Info& Info() const override {
        using dm::Privilege;
        const auto command = [](uint32_t id, Privilege needed) {
            return dm::Cmd{.ID = id, .Privilege = needed, .FabricScoped = true};
        };
        static const dm::Info info{
            .ID = 0x0004,
            .Revision = 4,
            .FeatureMap = 0x1,  // names
            .Attributes = {{NameSupport}},
            .Commands = {command(AddGroup, Privilege::Manage),
                         command(ViewGroup, Privilege::Operate),
                         command(GetGroupMembership, Privilege::Operate),
                         command(RemoveGroup, Privilege::Manage),
                         command(RemoveAllGroups, Privilege::Manage),
                         command(AddGroupIfIdentifying, Privilege::Manage)},
            .Generated = {AddGroup, ViewGroup, GetGroupMembership, RemoveGroup},
        };
        return info;
    }

    Result<void> Read(const dm::Ctx&, uint32_t attribute, tlv::Writer& to, tlv::Tag tag) override {
        if (attribute != NameSupport) return im::Status::UnsupportedAttribute;
        to.Uint(tag, 0x80);
        return {};
    }

    Result<dm::Response> Invoke(const dm::Ctx& ctx, uint32_t command,
                                const tlv::Node& fields) override;

private:
    Result<dm::Response> join(const dm::Ctx& ctx, uint32_t command, cluster::Args args);
    dm::Response view(const dm::Ctx& ctx, uint16_t id);
    im::Status add(const dm::Ctx& ctx, uint16_t id, const std::string& name);
    im::Status remove(const dm::Ctx& ctx, std::optional<uint16_t> id);  // none: all
    Result<dm::Response> memberships(const dm::Ctx& ctx, const tlv::Node& fields);

    const std::shared_ptr<core> shared;
    const std::function<bool()> identifying;
};

// An answer that reports a refusal still counts as a successful command.
dm::Response answer(uint32_t command, im::Status status, uint16_t group,
                    const std::optional<std::string>& name = {}) {
    return {command, cluster::Struct([status, group, name](tlv::Writer& to) {
                to.Uint(0, static_cast<uint8_t>(status));
                to.Uint(1, group);
                if (name) to.String(2, *name);
            })};
}

Result<dm::Response> groups::Invoke(const dm::Ctx& ctx, uint32_t command, const tlv::Node& fields) {
    switch (command) {
        case AddGroup:
        case AddGroupIfIdentifying: return join(ctx, command, cluster::Args(fields));
        case ViewGroup:
        case RemoveGroup: {
            cluster::Args args(fields);
            const auto id = args.Uint<uint16_t>(0);
            TRY(args.Err());
            return command == ViewGroup ? view(ctx, id) : answer(command, remove(ctx, id), id);
        }
        case GetGroupMembership: return memberships(ctx, fields);
        case RemoveAllGroups: remove(ctx, std::nullopt); return dm::Response();
        default: return im::Status::UnsupportedCommand;
    }
}

Result<dm::Response> groups::join(const dm::Ctx& ctx, uint32_t command, cluster::Args args) {
    const auto id = args.Uint<uint16_t>(0);
    const auto name = args.Str(1, SIZE_MAX);
    TRY(args.Err());
    if (command == AddGroup) return answer(AddGroup, add(ctx, id, name), id);
    if (!identifying || !identifying()) return dm::Response();
    if (const auto status = add(ctx, id, name); status != im::Status::Success) return status;
    return dm::Response();
}

dm::Response groups::view(const dm::Ctx& ctx, uint16_t id) {
    if (id == 0) return answer(ViewGroup, im::Status::ConstraintError, id, "");
    const MutexLock lock(shared->mutex);
    const auto* const own = shared->find(ctx.Subject.FabricIndex);
    const auto* const group = own != nullptr ? findGroup(own->kept, id) : nullptr;
    if (group == nullptr || !has(*group, ctx.Endpoint)) {
        return answer(ViewGroup, im::Status::NotFound, id, "");
    }
    return answer(ViewGroup, im::Status::Success, id, group->Name);
}

im::Status groups::add(const dm::Ctx& ctx, uint16_t id, const std::string& name) {
    if (id == 0 || name.size() > maxNameSize) return im::Status::ConstraintError;
    change edit(*shared, &ctx);
    auto* const own = shared->find(ctx.Subject.FabricIndex);
    if (own == nullptr || !hasKeys(own->kept, id)) return im::Status::UnsupportedAccess;
    auto& table = own->kept.Groups;
    auto group = std::ranges::find(table, id, &Group::ID);
    if (group == table.end()) {
        if (table.size() >= shared->maxGroups()) return im::Status::ResourceExhausted;
        group = table.insert(group, {.ID = id});
    }
    group->Name = name;
    if (!has(*group, ctx.Endpoint)) group->Endpoints.push_back(ctx.Endpoint);
    edit.save(*own);
    edit.tell(groupKeysID, {attribute::GroupTable});
    return im::Status::Success;
}

im::Status groups::remove(const dm::Ctx& ctx, std::optional<uint16_t> id) {
    if (id == 0) return im::Status::ConstraintError;
    change edit(*shared, &ctx);
    auto* const own = shared->find(ctx.Subject.FabricIndex);
    if (own == nullptr || !leave(own->kept, ctx.Endpoint, id)) return im::Status::NotFound;
    edit.save(*own);
    edit.tell(groupKeysID, {attribute::GroupTable});
    return im::Status::Success;
}

// Answers which of the requested groups the endpoint is in; an empty list asks for all.
Result<dm::Response> groups::memberships(const dm::Ctx& ctx, const tlv::Node& fields) {
    const auto list = fields.Field(0);
    if (!list || (*list)->Type != tlv::Type::Array) return im::Status::InvalidCommand;
    std::vector<uint64_t> wanted;
    for (const tlv::Node& one : list->Kids()) {
        if (one->Type != tlv::Type::Uint || one->Uint > UINT16_MAX) {
            return im::Status::InvalidCommand;
        }
        wanted.push_back(one->Uint);
    }
    std::vector<uint16_t> found;
    const MutexLock lock(shared->mutex);
    if (const auto* const own = shared->find(ctx.Subject.FabricIndex)) {
        for (const Group& group : own->kept.Groups) {
            if (has(group, ctx.Endpoint) &&
                (wanted.empty() || std::ranges::find(wanted, group.ID) != wanted.end())) {
                found.push_back(group.ID);
            }
        }
    }
    return dm::Response{GetGroupMembership, cluster::Struct([found](tlv::Writer& to) {
                            to.Null(0);  // how many more it could join isn't known
                            to.StartArray(1);
                            for (const uint16_t id : found) to.Uint(tlv::Anonymous, id);
                            to.End();
                        })};
}

}  // namespace

std::shared_ptr<dm::Cluster> Device::Groups(std::function<bool()> identifying) const {
    {
        const MutexLock lock(inside->mutex);
        inside->groupEndpoints++;
    }
    return std::make_shared<groups>(inside, std::move(identifying));
}

std::vector<GroupReception> Device::GroupReceptions() const {
    std::vector<GroupReception> all;
    const MutexLock lock(inside->mutex);
    for (const fabric& one : inside->fabrics) {
        if (one.joining) continue;
        for (const GroupKeySet& set : one.kept.GroupKeySets) {
            GroupReception next{.FabricIndex = one.index(), .FabricID = one.identity->FabricID};
            for (const GroupKey& key : one.kept.GroupKeyMap) {
                if (key.KeySet != set.ID || findGroup(one.kept, key.Group) == nullptr) continue;
                next.Groups.push_back(key.Group);
            }
            if (next.Groups.empty()) continue;
            for (const Bytes& epoch : set.Keys.EpochKeys) {
                const auto key = message::GroupOperationalKey(epoch, one.identity->CompressedID);
                if (key) next.Keys.push_back(*key);
            }
            if (!next.Keys.empty()) all.push_back(std::move(next));
        }
    }
    return all;
}

std::vector<uint16_t> Device::GroupEndpoints(uint8_t fabric, uint16_t group) const {
    const MutexLock lock(inside->mutex);
    const auto* const own = inside->find(fabric);
    if (own == nullptr || own->joining) return {};
    const auto* const found = findGroup(own->kept, group);
    return found != nullptr ? found->Endpoints : std::vector<uint16_t>();
}

}  // namespace tarnwel::device
