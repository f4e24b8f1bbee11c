/*
 * Puts a single cluster on endpoint 1 of a real node and turns what it does into short strings
 * that tests can compare. Read, Write and Invoke call the cluster directly with Ctx and give a
 * value, "ok" or an error's text. Changes reported by the node are collected by a watcher until
 * Told fetches them. Table prints what the cluster declares about itself, and Untruths tries out
 * whether its behaviour agrees.
 */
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
        // The types not handled above are shown as containers, with their members in order. Only a
        // struct shows tags and braces; the others get square brackets.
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

// Builds a node by encoding and decoding again, so the result has passed through the real TLV
// format. A write that the writer rejects ends the test program.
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
        // The node can report changes of other clusters too; only those of the probed one are
        // recorded.
        if (change.Path.Cluster != cluster->Info().ID) return;
        const MutexLock lock(mutex);
        // Entries are separated by a blank: a change of attribute 3 and then event 1 without data
        // give "0x3 event 0x1".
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

// The watcher holds a pointer to this probe, so it must stop before the members it writes to are
// destroyed.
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
    // The fields are always wrapped in a struct, so a command without fields gets an empty one.
    const auto members = Value([&](tlv::Writer& to) {
        to.StartStruct();
        if (fields) fields(to);
        to.End();
    });
    const auto response = cluster->Invoke(Ctx, command, members);
    const auto status = im::StatusOf(response);
    // A cluster's own status is looked at first, because the plain error or "ok" below would hide
    // it.
    if (status.ClusterStatus) return im::AsError(status).Text();  // as the controller gets it
    if (!response) return response.error().Text();
    if (!response->Fields) return "ok";
    // Fields only writes itself out, so it goes through Value to become a node that Show can
    // print.
    return Format("{:#x} {}", response->Command,
                  Show(Value([&](tlv::Writer& to) { response->Fields(to, tlv::Anonymous); })));
}

std::string ClusterProbe::Table() const {
    using dm::Privilege;
    // Prints a privilege only where it differs from the usual one, so the table shows just the
    // exceptions. The letter is picked by the enum's number, so the order of the string must
    // follow dm::Privilege.
    const auto mark = [](const char* sign, Privilege needed, Privilege usual) -> std::string {
        return needed == usual ? "" : Format("{}{}", sign, "-VPOMA"[static_cast<int>(needed)]);
    };
    const auto flags = [](const auto& of) {
        return Format("{}{}", of.Timed ? ",timed" : "", of.FabricScoped ? ",fabric" : "");
    };
    const auto& info = cluster->Info();
    // Numbers are hexadecimal except the revision: ID 0x1f, revision 10 and features 3 give "1f
    // r10 f3:".
    std::string text = Format("{:x} r{} f{:x}:", info.ID, info.Revision, info.FeatureMap);
    for (const auto& one : info.Attributes) {
        text += Format(" {:x}{}{}{}{}", one.ID, mark("/", one.Read, Privilege::View),
                       mark("=", one.Write, Privilege::None), one.List ? "[]" : "", flags(one));
    }
    if (!info.Commands.empty()) text += "; commands";
    for (const auto& one : info.Commands) {
        text +=
            Format(" {:x}{}{}", one.ID, mark("/", one.Privilege, Privilege::Operate), flags(one));
    }
    if (!info.Generated.empty()) text += "; answers";
    for (const uint32_t id : info.Generated) text += Format(" {:x}", id);
    if (!info.Events.empty()) text += "; events";
    for (const auto& one : info.Events) {
        text += Format(" {:x}{}", one.ID, mark("/", one.Read, Privilege::View));
    }
    return text;
}

// Gives an empty string if the declarations hold, otherwise the failed checks, such as "read 0x5;
// ". It really writes and invokes, so the cluster's state may differ afterwards and Told may have
// new entries.
std::string ClusterProbe::Untruths() {
    std::string found;
    const auto expect = [&](bool holds, const char* what, uint32_t id) {
        if (!holds) found += Format("{} {:#x}; ", what, id);
    };
    const auto& info = cluster->Info();
    for (const auto& one : info.Attributes) {
        const auto value = Read(one.ID);
        // The value must be readable, and shown in square brackets exactly if the attribute is
        // declared a list.
        expect(!value.starts_with("im: ") && value.starts_with("[") == one.List, "read", one.ID);
        // Null needn't be a valid value: any answer but UNSUPPORTED_WRITE, even another error,
        // counts as writable.
        const bool refused = Write(one.ID, Null()) == "im: UNSUPPORTED_WRITE";
        expect(refused == (one.Write == dm::Privilege::None), "write", one.ID);
    }
    expect(Read(0x7777) == "im: UNSUPPORTED_ATTRIBUTE", "read", 0x7777);
    // Tries each ID up to 0xFF, so an undeclared command that is answered is found as well as a
    // declared one that is refused.
    for (uint32_t id = 0; id <= 0xFF; id++) {
        const bool refused = Invoke(id) == "im: UNSUPPORTED_COMMAND";
        expect(refused == !info.Cmd(id), "invoke", id);
    }
    return found;
}

std::string ClusterProbe::Told() {
    const MutexLock lock(mutex);
    // Takes the text and empties it under one lock, so a change reported meanwhile is kept for the
    // next call.
    return std::exchange(told, "");
}

}  // namespace tarnwel::matter
