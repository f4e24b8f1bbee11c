/*
 * Lets an administrator open a commissioning window for a limited time, or revoke it. Both
 * commands work on a change, which holds the shared core's mutex during the edit and shows the
 * window and notifies subscribers once it is finished. Reads take the same mutex and report a
 * window only if an administrator opened it. If the window can't be shown, the opening command
 * closes it again and fails.
 */
#include "matter/cluster/toolkit.h"
#include "matter/device/core.h"

namespace tarnwel::device {

namespace {

using std::chrono::seconds;

enum Command : uint32_t { OpenWindow = 0x00, Revoke = 0x02 };

dm::ClusterStatus refused(uint8_t code) { return {im::Status::Failure, code}; }
constexpr uint8_t busy = 2;
constexpr uint8_t badParameters = 3;
constexpr uint8_t windowNotOpen = 4;

constexpr seconds shortestWindow{180};
constexpr seconds longestWindow{900};
// Discriminators have 12 bits, so 0 to 4095 are valid.
constexpr uint16_t lastDiscriminator = 0xFFF;

// Lets an administrator open the device to one more controller.
class adminCommissioning final : public rootCluster {
public:
    using rootCluster::rootCluster;

    const dm::Info& Info() const override {
        using dm::Privilege;
        static const dm::Info info{
            .ID = adminCommissioningID,
            .Attributes = {{attribute::WindowStatus},
                           {attribute::AdminFabricIndex},
                           {attribute::AdminVendorID}},
            .Commands = {{.ID = OpenWindow, .Privilege = Privilege::Administer, .Timed = true},
                         {.ID = Revoke, .Privilege = Privilege::Administer, .Timed = true}},
        };
        return info;
    }

    // No administrator opened the start window, so it isn't shown here.
    Result<void> Read(const dm::Ctx&, uint32_t attribute, tlv::Writer& to, tlv::Tag tag) override {
        const MutexLock lock(shared->mutex);
        const bool open = shared->window && shared->window->code.ByAdministrator;
        std::optional<uint64_t> value;
        switch (attribute) {
            case attribute::WindowStatus: to.Uint(tag, open ? 1 : 0); return {};
            case attribute::AdminFabricIndex:
                // The index turns to 0 when the administrator's fabric is removed while its window
                // is open. The attribute is then null although the window still counts as open.
                if (open && shared->window->adminFabric != 0) value = shared->window->adminFabric;
                break;
            case attribute::AdminVendorID:
                if (open) value = shared->window->adminVendor;
                break;
            default: return im::Status::UnsupportedAttribute;
        }
        cluster::WriteNullable(to, tag, value);
        return {};
    }

    Result<dm::Response> Invoke(const dm::Ctx& ctx, uint32_t command,
                                const tlv::Node& fields) override {
        switch (command) {
            case OpenWindow: return open(ctx, fields);
            case Revoke: return revoke(ctx);
            default: return im::Status::UnsupportedCommand;
        }
    }

private:
    Result<dm::Response> open(const dm::Ctx& ctx, const tlv::Node& fields) {
        cluster::Args args(fields);
        const auto time = seconds(args.Uint<uint16_t>(0));
        const auto secret = args.Octets(1, 0, 256);
        Window code{.ByAdministrator = true};
        code.Discriminator = args.Uint<uint16_t>(2);
        code.Iterations = args.Uint<uint32_t>(3);
        code.Salt = args.Octets(4, 0, 256);
        TRY(args.Err());

        // The mutex is held from here until finish. An early return leaves that to the destructor,
        // which has nothing to tell after a refusal.
        change edit(*shared, &ctx);
        const auto* const admin = shared->find(ctx.Subject.FabricIndex);
        if (admin == nullptr) return refused(badParameters);
        // The start window counts as well, so a device that still waits for its first fabric
        // answers busy.
        if (shared->failSafe || shared->window) return refused(busy);
        if (code.Iterations < spake2p::MinIterations || code.Iterations > spake2p::MaxIterations ||
            code.Salt.size() < spake2p::MinSalt || code.Salt.size() > spake2p::MaxSalt) {
            return refused(badParameters);
        }
        // Both ends are included: 180 s and 900 s are accepted, 179 s and 901 s are not. These
        // mistakes get a general status instead of one of the cluster's own codes.
        if (time < shortestWindow || time > longestWindow ||
            code.Discriminator > lastDiscriminator) {
            return im::Status::InvalidCommand;
        }
        const auto verifier = spake2p::Verifier::UnmarshalBinary(secret);
        if (!verifier) return refused(badParameters);
        code.Verifier = *verifier;
        // The administrator's entry is a pointer into the list of fabrics and is valid only under
        // the mutex, so its index and vendor are copied before finish releases it.
        shared->open(edit, {std::move(code), admin->index(), admin->kept.VendorID}, time);
        if (edit.finish()) return dm::Response();

        // The first change has released the mutex by now. A second one locks it again, takes the
        // window back and has the owner told that none is open.
        change undo(*shared);
        shared->closeWindow(undo);
        return im::Status::Failure;
    }

    Result<dm::Response> revoke(const dm::Ctx& ctx) {
        change edit(*shared, &ctx);
        if (!shared->window) return refused(windowNotOpen);
        // Undoing comes first so that closeWindow finds no fail-safe left. If the device has no
        // fabric afterwards, finishing the change opens the start window again.
        shared->revert(edit);
        shared->closeWindow(edit);
        return dm::Response();
    }
};

}  // namespace

std::shared_ptr<dm::Cluster> newAdminCommissioning(std::shared_ptr<core> shared) {
    return std::make_shared<adminCommissioning>(std::move(shared));
}

}  // namespace tarnwel::device
