#include "tests/matter/cluster_probe.h"

#include <cstdlib>

#include "base/text.h"
#include "platform/crypto/random.h"
#include "tests/kit/octets.h"

namespace tarnwel::matter {

std::string Show(const tlv::Node& node) {
    switch (node->Type) {
        case tlv::Type::Int: return Format("{}", node->Int);
        case tlv::Type::Uint: return Format("{}", node->Uint);
        case tlv::Type::Bool: return node->Bool ? "true" : "false";
        case tlv::Type::Float32:
        case tlv::Type::Float64: return ShortestNumber(node->Float);
        case tlv::Type::String: return Quote(AsText(node->Data));
        case tlv::Type::Octets: return Hex(node->Data);
        case tlv::Type::Null: return "null";
        default: break;
    }
    const bool named = node->Type == tlv::Type::Struct;
    std::string text;
    for (const tlv::Node& kid : node.Kids()) {
        if (!text.empty()) text += ", ";
        if (named) text += kid->Tag.String() + ": ";
        text += Show(kid);
    }
    return named ? "{" + text + "}" : "[" + text + "]";
}

tlv::Node Value(const std::function<void(tlv::Writer& to)>& write) {
    tlv::Writer to;
    write(to);
    const auto octets = to.Finish();
    if (!octets) std::abort();
    return *tlv::Decode(*octets);
}

ClusterProbe::ClusterProbe(std::shared_ptr<dm::Cluster> probed, Clock& clock)
    : cluster(std::move(probed)), node(clock, crypto::SystemRandom()) {
    stopWatching = node.Watch([this](const dm::Change& change) {
        if (change.Path.Cluster != cluster->Info().ID) return;
        const MutexLock lock(mutex);
        if (!told.empty()) told += ' ';
        if (change.Event == nullptr) {
            told += Format("{:#x}", change.Path.Attribute);
        } else {
            told += Format("event {:#x}", change.Event->ID);
            if (!change.Event->Data.empty()) told += " " + Show(*tlv::Decode(change.Event->Data));
        }
    });
    dm::Endpoint endpoint;
    endpoint.ID = 1;
    endpoint.Clusters = {cluster};
    if (!node.AddEndpoint(std::move(endpoint))) std::abort();
    Ctx.Endpoint = 1;
}

ClusterProbe::~ClusterProbe() { stopWatching(); }

std::string ClusterProbe::Read(uint32_t attribute) {
    tlv::Writer to;
    if (const auto read = dm::ReadAttribute(*cluster, Ctx, attribute, to, tlv::Anonymous); !read) {
        return read.error().Text();
    }
    return Show(*tlv::Decode(*to.Finish()));
}

std::string ClusterProbe::Write(uint32_t attribute, const tlv::Node& value, bool append) {
    return kit::Show(cluster->Write(Ctx, attribute, {value, append}));
}

std::string ClusterProbe::Invoke(uint32_t command,
                                 const std::function<void(tlv::Writer& to)>& fields) {
    const auto members = Value([&](tlv::Writer& to) {
        to.StartStruct();
        if (fields) fields(to);
        to.End();
    });
    const auto response = cluster->Invoke(Ctx, command, members);
    if (!response) return response.error().Text();
    if (!response->Fields) return "ok";
    return Format("{:#x} {}", response->Command,
                  Show(Value([&](tlv::Writer& to) { response->Fields(to, tlv::Anonymous); })));
}

std::string ClusterProbe::Told() {
    const MutexLock lock(mutex);
    return std::exchange(told, "");
}

}  // namespace tarnwel::matter
