/*
 * Turns the description of a kind into its manifest entry, its settings' clusters and its
 * endpoints on the node. A derived class calls offer in its constructor if it has settings, and
 * later addFirst and addPart from its own Add. Both of these end in add, which wraps the clusters
 * so that answers wait for saving, appends Identify and possibly Groups, and passes the endpoint
 * to the caller's function. Accessories are numbered from 1 throughout, and their endpoints follow
 * from that number.
 */
#include "internal/helper/kind.h"

#include "base/text.h"
#include "matter/cluster/basic_information.h"
#include "matter/cluster/identify.h"

namespace tarnwel::helper {

namespace {

// Only an accessory's first endpoint carries this second type, so parts are told apart by its
// absence.
constexpr dm::DeviceType bridgedNode{0x0013, 3};
constexpr std::string_view maker = "Tarnwel";

// A cluster of an accessory. What a controller changes there is saved before it is answered.
class savedCluster final : public dm::Cluster {
public:
    explicit savedCluster(std::shared_ptr<dm::Cluster> own) : own(std::move(own)) {}

    const dm::Info& Info() const override { return own->Info(); }
    void Bind(const dm::Notifier& notifier) override { own->Bind(notifier); }
    Result<void> Read(const dm::Ctx& ctx, uint32_t attribute, tlv::Writer& to,
                      tlv::Tag tag) override {
        return own->Read(ctx, attribute, to, tag);
    }
    Result<void> Write(const dm::Ctx& ctx, uint32_t attribute,
                       const dm::WriteValue& value) override {
        // Requested before the wrapped cluster runs, so it applies whatever result the write
        // returns. Reads change nothing that has to be kept and don't ask for it.
        ctx.AnswerWhenSaved();
        return own->Write(ctx, attribute, value);
    }
    Result<dm::Response> Invoke(const dm::Ctx& ctx, uint32_t command,
                                const tlv::Node& fields) override {
        ctx.AnswerWhenSaved();
        return own->Invoke(ctx, command, fields);
    }

private:
    const std::shared_ptr<dm::Cluster> own;
};

// Looks at one type only. The caller passes the first in the endpoint's list, so that has to be
// the functional type and not bridgedNode.
bool canBeInGroups(dm::DeviceType type) {
    return type.ID == onOffPlug.ID || type.ID == dimmableLight.ID;
}

}  // namespace

void kind::Tick(const Moment&, change&) {}
void kind::Show(Snapshot&, const Moment&) {}

// For the name "Number" this gives the kind "number" and the model "Tarnwel Number". The count is
// read through a member pointer into the configuration, and the same pointer finds the option with
// the maximum and the flag. A hold of 1.5 seconds is rounded down to 1.
ManifestKind kind::Manifest() const {
    const auto& option = countOption::Of(form.Count);
    ManifestKind kind{.Kind = LowerCase(form.Name),
                      .Model = Format("{} {}", maker, form.Name),
                      .Label = form.Plural,
                      .Count = Count(),
                      .Max = option.Max,
                      .Flag = Format("-{}", option.Name),
                      .Endpoint = form.Endpoint,
                      .Step = form.Step,
                      .Parts = form.Parts,
                      .HoldSeconds = std::chrono::floor<std::chrono::seconds>(form.Hold).count()};
    for (const auto& setting : table.Settings) kind.Settings.push_back(setting.Form);
    return kind;
}

// Call it once at most: it appends one cluster per accessory, and a second call would leave the
// clusters of the first in front.
void kind::offer(std::vector<setting> settings) {
    table = settingsTable(std::move(settings), form.AnyInteger);
    for (int n = 1; n <= Count(); n++)
        settingsOf.push_back(std::make_shared<helper::settings>(table, n));
}

// Needs a kind that called offer, because settingsOf is empty otherwise. The callback owns its
// list and shares the cluster, so it doesn't depend on the arguments of this call.
void kind::announce(change& after, int accessory, std::vector<uint32_t> attributes) const {
    after.Then([own = of(settingsOf, accessory), attributes = std::move(attributes)] {
        own->Changed(attributes);
    });
}

Result<void> kind::addFirst(const AddEndpoint& add, int accessory, dm::DeviceType type,
                            clusters own) const {
    const auto model = Format("{} {}", maker, form.Name);
    // The unique ID contains the kind's name and the accessory's number, so a changed form.Name
    // also changes the identity of existing accessories.
    own.push_back(std::make_shared<cluster::BridgedDeviceBasicInformation>(
        std::string(maker), model, Format("{}-{}-{}", shared.config.UniqueID, form.Name, accessory),
        Format("{} {}", model, accessory)));
    if (!settingsOf.empty()) own.push_back(of(settingsOf, accessory));
    return this->add(add, {.ID = endpoint(accessory),
                           .DeviceTypes = {type, bridgedNode},
                           .Parent = bridgeEndpoint,
                           .Clusters = std::move(own)});
}

// The offset has to stay below form.Step. With counters at 604 and a step of 4, offset 2 of
// accessory 1 is 606, but offset 4 would be 608, the first endpoint of accessory 2.
Result<void> kind::addPart(const AddEndpoint& add, int accessory, int offset, dm::DeviceType type,
                           clusters own) const {
    const uint16_t first = endpoint(accessory);
    return this->add(add, {.ID = static_cast<uint16_t>(first + offset),
                           .DeviceTypes = {type},
                           .Parent = first,
                           .Clusters = std::move(own)});
}

Result<void> kind::add(const AddEndpoint& add, dm::Endpoint endpoint) const {
    // Wrapping comes before Identify and Groups are appended, so commands to those two don't wait
    // for saving.
    for (auto& own : endpoint.Clusters) own = std::make_shared<savedCluster>(std::move(own));
    const auto identify = std::make_shared<cluster::Identify>(shared.clock);
    endpoint.Clusters.push_back(identify);
    if (shared.config.Groups && canBeInGroups(endpoint.DeviceTypes.front())) {
        // The callback shares the Identify cluster of this same endpoint and asks it anew at each
        // call whether it is identifying.
        endpoint.Clusters.push_back(
            shared.config.Groups([identify] { return identify->Identifying() > 0; }));
    }
    return add(std::move(endpoint));
}

// With a first endpoint of 510 and a step of 10, accessory 3 starts at 510 + 2 * 10 = 530. The
// cast would cut off anything above 65535.
uint16_t kind::endpoint(int accessory) const {
    return static_cast<uint16_t>(form.Endpoint + (accessory - 1) * form.Step);
}

}  // namespace tarnwel::helper
