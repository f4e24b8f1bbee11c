/*
 * Listens on one network interface for devices and marks those that belong to this server.
 * Listening comes first; then the state folder, the drivers' folder and the machine's interfaces
 * are read for identities, and both results meet in the classification. The command for the
 * terminal wraps the same search that other callers can use directly. Missing or unreadable files
 * don't fail the search, but an error from listening does.
 */
#include "cmd/tarnwel-server/discovery.h"

#include "base/text.h"
#include "base/time_text.h"
#include "cmd/tarnwel-server/network.h"
#include "cmd/tarnwel-server/options.h"
#include "cmd/tarnwel-server/state_file.h"
#include "internal/discover/scan.h"
#include "internal/setupcode/setupcode.h"
#include "matter/advertise/advertise.h"
#include "matter/cert/cert.h"
#include "platform/files/files.h"
#include "platform/jsonfile/jsonfile.h"
#include "platform/net/interfaces.h"
#include "platform/process/self.h"

namespace tarnwel {
namespace {

// Matter devices announce themselves by an instance name made of the compressed fabric ID and the
// node ID. The first comes from the root's public key and the fabric ID in our own certificate, so
// both certificates must parse; otherwise the fabric is skipped.
void addFabric(const device::FabricState& fabric, discover::Ours& ours) {
    const auto root = cert::Cert::Parse(fabric.Root);
    const auto own = cert::Cert::Parse(fabric.NOC);
    if (!root || !own) return;
    const auto id = cert::CompressedFabricID(root->PublicKey, own->FabricID().value_or(0));
    ours.Fabrics.push_back(id);
    ours.MatterNodes.push_back(advertise::Operational{id, own->NodeID().value_or(0)}.Instance());
}

// Just the part of hap.json that identifies a HomeKit server. Describe ties the member to its key
// in the file.
struct serverIdentity {
    std::string ID;
};
void Describe(json::Fields& fields, serverIdentity& identity) { fields("id", identity.ID); }

// The folders of the main bridge, the cameras and the child bridges.
std::vector<std::string> serverFolders(const std::string& bridgeDir) {
    std::vector<std::string> folders = {bridgeDir};
    for (const auto* kind : {"accessories", "bridges"}) {
        const auto parent = files::Join(bridgeDir, kind);
        // A missing folder counts as empty. Entries aren't checked for being folders: one without
        // a readable hap.json is passed over later.
        for (const auto& entry : files::List(parent).value_or(std::vector<files::Entry>())) {
            folders.push_back(files::Join(parent, entry.Name));
        }
    }
    return folders;
}

// Collects everything that identifies our own devices. Unreadable files are skipped: their devices
// then don't show as ours.
discover::Ours ours(const std::string& stateDir, const driver::Table& drivers,
                    const driver::World& world) {
    discover::Ours found;
    if (const auto state = loadState(files::Join(stateDir, "state.json"))) {
        for (const auto& fabric : state->Device.Fabrics) addFabric(fabric, found);
    }
    if (const auto setup = jsonfile::Load<setupcode::Setup>(files::Join(stateDir, "setup.json"))) {
        found.Discriminator = std::to_string(setup->Discriminator);
    }
    // Addresses of every interface count, not just those of the one that is listened on.
    for (const auto& interface : net::Interfaces().value_or(std::vector<net::Interface>())) {
        for (const auto& prefix : interface.Addresses) found.Addresses.push_back(prefix.Base);
    }
    // These files are under the drivers' folder, world.Dir, not directly in stateDir.
    for (const auto& folder : serverFolders(world.Dir)) {
        const auto server = jsonfile::Load<serverIdentity>(files::Join(folder, "hap.json"));
        // An empty ID identifies no server, so it isn't added.
        if (server && !server->ID.empty()) found.HAPIDs.push_back(server->ID);
    }
    // The drivers know which devices belong to the saved accounts, and add to the same collection.
    if (const auto accounts = world.File.Load()) drivers.FillOurs(*accounts, found);
    return found;
}

}  // namespace

Result<std::vector<discover::Entry>> findDevices(const Context& context,
                                                 const std::string& interface,
                                                 const std::string& stateDir,
                                                 const driver::Table& drivers,
                                                 const driver::World& world) {
    const auto hints = drivers.Hints();
    TRY(const auto scan, discover::Listen(context, interface, discover::ListeningTime, hints));
    // The state is read after listening, so a home that was paired in the meantime is already
    // counted. The hints are the same ones that the scan used.
    return discover::Classify(scan, ours(stateDir, drivers, world), hints);
}

Result<void> runDiscover(const driver::Table& drivers, const driver::Call& call) {
    auto dir = call.DefaultDir;
    std::string name;
    bool asJson = false;
    Options options(
        "tarnwel-server discover",
        {{"dir", &dir, "state directory, to mark what's already this helper's"},
         {"iface", &name,
          "network interface to listen on (default: the first Ethernet-like one with an "
          "IPv4 address)"},
         {"json", &asJson, "print JSON"}});
    TRY(parseOnly(options, call.Words, printer(call.Console)));
    TRY(const auto interface, pickInterface(name));
    // The notice goes to standard error, apart from the result on the console, so that it can't
    // get into the JSON.
    ToDescriptor(process::StandardError)(
        Format("listening on {} for {}…\n", interface.Name, DurationText(discover::ListeningTime)));
    // The drivers are opened on the folder from -dir, so their accounts and the state files belong
    // to the same server.
    TRY(const auto entries, findDevices(call.Ctx, interface.Name, dir, drivers, call.Open(dir)));
    // The encoded JSON gets a newline added; the table is printed as it comes.
    call.Console.Print(asJson ? json::Encode(entries, json::Indented) + '\n'
                              : discover::Table(entries));
    return {};
}

}  // namespace tarnwel
