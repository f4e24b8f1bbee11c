#include "matter/cluster/toolkit.h"
#include "matter/device/core.h"

namespace tarnwel::device {

namespace {

using std::chrono::seconds;

enum Attribute : uint32_t {
    BasicCommissioningInfo = 0x0001,
    LocationCapability = 0x0003,
    SupportsConcurrentConnection = 0x0004,
};
enum Command : uint32_t { ArmFailSafe = 0x00, SetRegulatoryConfig = 0x02, Complete = 0x04 };

enum class outcome : uint8_t {
    OK,
    ValueOutsideRange,
    InvalidAuthentication,
    NoFailSafe,
    BusyWithOtherAdmin,
};

// The response's number is the command's plus one.
dm::Response answer(uint32_t command, outcome code) {
    return {command + 1, cluster::Struct([code](tlv::Writer& to) {
                to.Uint(0, static_cast<uint8_t>(code));
                to.String(1, "");
            })};
}

// Runs a commissioner's fail-safe, keeps the place where the device is used, and completes
// commissioning.
class generalCommissioning final : public rootCluster {
public:
    using rootCluster::rootCluster;

    const dm::Info& Info() const override {
        using dm::Privilege;
        static const dm::Info info{
            .ID = generalCommissioningID,
            .Revision = 2,
            .Attributes = {{attribute::Breadcrumb, Privilege::View, Privilege::Administer},
                           {BasicCommissioningInfo},
                           {attribute::RegulatoryConfig},
                           {LocationCapability},
                           {SupportsConcurrentConnection}},
            .Commands = {{ArmFailSafe, Privilege::Administer},
                         {SetRegulatoryConfig, Privilege::Administer},
                         {.ID = Complete,
                          .Privilege = Privilege::Administer,
                          .FabricScoped = true}},
            .Generated = {ArmFailSafe + 1, SetRegulatoryConfig + 1, Complete + 1},
        };
        return info;
    }

    Result<void> Read(const dm::Ctx&, uint32_t attribute, tlv::Writer& to, tlv::Tag tag) override {
        const MutexLock lock(shared->mutex);
        switch (attribute) {
            case attribute::Breadcrumb: to.Uint(tag, shared->breadcrumb); return {};
            case BasicCommissioningInfo:
                to.StartStruct(tag);
                to.Uint(0, usualFailSafe.count());
                to.Uint(1, longestFailSafe.count());
                to.End();
                return {};
            case attribute::RegulatoryConfig: to.Uint(tag, shared->regulatory); return {};
            case LocationCapability: to.Uint(tag, anywhere); return {};
            case SupportsConcurrentConnection: to.Bool(tag, true); return {};
            default: return im::Status::UnsupportedAttribute;
        }
    }

    Result<void> Write(const dm::Ctx&, uint32_t attribute, const dm::WriteValue& value) override {
        if (attribute != attribute::Breadcrumb) return im::Status::UnsupportedWrite;
        TRY(const auto next, cluster::WrittenUint(value, UINT64_MAX));
        change edit(*shared);
        shared->breadcrumb = next;
        edit.tell(generalCommissioningID, {attribute::Breadcrumb});
        return {};
    }

    Result<dm::Response> Invoke(const dm::Ctx& ctx, uint32_t command,
                                const tlv::Node& fields) override {
        switch (command) {
            case ArmFailSafe: return armFailSafe(ctx, cluster::Args(fields));
            case SetRegulatoryConfig: return setLocation(ctx, cluster::Args(fields));
            case Complete: return answer(Complete, complete(ctx));
            default: return im::Status::UnsupportedCommand;
        }
    }

private:
    Result<dm::Response> armFailSafe(const dm::Ctx& ctx, cluster::Args args) {
        const auto time = seconds(args.Uint<uint16_t>(0));
        const auto breadcrumb = args.Uint(1);
        TRY(args.Err());

        const auto& by = ctx.Subject;
        change edit(*shared, &ctx);
        // While a window is open, its commissioner comes first.
        const bool busy = shared->failSafe ? shared->failSafe->fabric != by.FabricIndex
                                           : shared->window && by.AuthMode == dm::AuthMode::CASE;
        if (busy) return answer(ArmFailSafe, outcome::BusyWithOtherAdmin);
        if (time == Duration()) {
            shared->revert(edit);
        } else {
            shared->arm(by.FabricIndex, time);
            shared->setBreadcrumb(edit, breadcrumb);
        }
        return answer(ArmFailSafe, outcome::OK);
    }

    Result<dm::Response> setLocation(const dm::Ctx& ctx, cluster::Args args) {
        const auto location = args.Uint<uint8_t>(0);
        const auto country = args.Str(1, 64);
        const auto breadcrumb = args.Uint(2);
        TRY(args.Err());
        if (country.size() != 2) return im::Status::ConstraintError;
        if (location > anywhere) return answer(SetRegulatoryConfig, outcome::ValueOutsideRange);

        {
            change edit(*shared, &ctx);
            shared->regulatory = location;
            shared->country = country;
            shared->breadcrumb = breadcrumb;
            edit.save();
            edit.tell(generalCommissioningID, {attribute::RegulatoryConfig, attribute::Breadcrumb});
        }
        if (shared->config.OnCountry) shared->config.OnCountry(country);
        return answer(SetRegulatoryConfig, outcome::OK);
    }

    // A new fabric must prove that it reaches the device with its own certificates.
    outcome complete(const dm::Ctx& ctx) {
        const auto& by = ctx.Subject;
        change edit(*shared, &ctx);
        if (!shared->failSafe) return outcome::NoFailSafe;
        if (by.AuthMode != dm::AuthMode::CASE || by.FabricIndex != shared->failSafe->fabric) {
            return outcome::InvalidAuthentication;
        }
        shared->complete(edit);
        edit.later(shared->config.OnCommissioned, by.FabricIndex);
        return outcome::OK;
    }
};

}  // namespace

std::shared_ptr<dm::Cluster> newGeneralCommissioning(std::shared_ptr<core> shared) {
    return std::make_shared<generalCommissioning>(std::move(shared));
}

}  // namespace tarnwel::device
