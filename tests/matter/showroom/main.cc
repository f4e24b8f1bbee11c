// A Matter node for trials, with one endpoint for each kind of device: matter-showroom FOLDER. It
// keeps its state there, with the passcode 20202021 and the discriminator 3840.

#include <unistd.h>

#include <cstdio>

#include "base/text.h"
#include "base/thread.h"
#include "base/wait.h"
#include "matter/cluster/basic_information.h"
#include "matter/cluster/diagnostics.h"
#include "matter/node/node.h"
#include "platform/files/files.h"
#include "platform/json/record.h"
#include "platform/mdns/browser.h"
#include "platform/mdns/responder.h"
#include "platform/process/self.h"
#include "tests/matter/showroom/endpoints.h"

using namespace tarnwel;

namespace {

// Shared by the network cluster, mDNS and the group messages, which so stay on one interface.
constexpr const char* interface = "eth0";
constexpr uint16_t discriminator = 3840;

// What has to survive a restart. Without it a paired node would have to be commissioned again.
struct kept {
    device::State Device;
    std::vector<server::Saved> Subscriptions;
    std::vector<sigma::Resumption> Resumptions;
};

void Describe(json::Fields& fields, kept& all) {
    fields.Embed(all.Device);
    fields("Subscriptions", all.Subscriptions);
    fields("Resumptions", all.Resumptions);
}

// Keeps the state in memory and writes the whole of it to one file whenever a part changes. The
// mutex guards the copy, as the three parts are saved through separate callbacks.
class disk {
public:
    disk(const std::string& folder, Logf logf)
        : path(files::Join(folder, "state.json")), logf(std::move(logf)) {
        // A file that is missing or can't be decoded gives an empty state, so the node starts as
        // if new.
        const auto content = files::Read(path);
        if (content) all = json::Decode<kept>(AsText(*content)).value_or(kept());
    }

    kept Load() {
        const MutexLock lock(mutex);
        return all;
    }

    // Makes a callback for one member, such as &kept::Device. It replaces that member and writes
    // the file together with the other two. The lock is held during the write, so that the file
    // ends up with the latest change. A failed write is logged, and the new state stays in memory.
    // The callback refers to this object, which must outlive the node that calls it.
    template <class T>
    std::function<void(const T&)> Save(T kept::*member) {
        return [this, member](const T& now) {
            const MutexLock lock(mutex);
            all.*member = now;
            const auto saved = files::Write(path, AsBytes(json::Encode(all, json::Indented)));
            if (!saved) logf(saved.error().Text());
        };
    }

private:
    const std::string path;
    const Logf logf;
    Mutex mutex;
    kept all GUARDED_BY(mutex);
};

Result<node::Config> nodeConfig(Clock& clock, disk& home) {
    TRY(auto maker, attest::BuiltIn());
    cluster::BasicInformation::Product product{.VendorName = "Trial",
                                               .VendorID = maker.VendorID,
                                               .ProductName = "Showroom",
                                               .ProductID = maker.ProductID,
                                               .HardwareVersionString = "1",
                                               .SoftwareVersionString = "1",
                                               .UniqueID = "showroom"};
    // The salt is new at each start. The verifier is computed from it and from 1000 iterations, so
    // config.Start must hold the same two values, or pairing with the passcode would fail.
    const auto salt = crypto::SystemRandom().Octets(spake2p::MaxSalt);
    TRY(auto verifier, spake2p::NewVerifier(20202021, salt, 1000));
    // A copy, whose parts are moved into the configuration below. Each part is paired there with
    // the callback that saves its later changes.
    auto before = home.Load();
    node::Config config{.Attestation = std::move(maker)};
    config.Basic = std::make_shared<cluster::BasicInformation>(std::move(product));
    config.Network = std::make_shared<cluster::Ethernet>(interface);
    config.Diagnostics = std::make_shared<cluster::GeneralDiagnostics>(
        clock, 0, 0, [] { return cluster::InterfaceInfo(interface, 2); });
    config.Start = {std::move(verifier), salt, 1000, discriminator};
    config.State = std::move(before.Device);
    config.OnState = home.Save(&kept::Device);
    config.Subscriptions = std::move(before.Subscriptions);
    config.OnSubscriptions = home.Save(&kept::Subscriptions);
    config.Resumptions = std::move(before.Resumptions);
    config.OnResumptions = home.Save(&kept::Resumptions);
    config.Resolve = [](const Context& context, const mdns::Name& peer) {
        return mdns::Resolver{.Interface = interface}.Resolve(context, peer);
    };
    config.GroupInterfaces = {interface};
    return config;
}

// The order of the declarations matters: the node uses the clock, the socket, the responder and
// `home`, so these come first and are destroyed after it. Endpoints can be made only once the node
// exists, as they need its device, and they are added before it begins to serve.
Result<void> run(const std::string& folder) {
    SystemClock clock;
    Logger logger(clock, {ToDescriptor(STDOUT_FILENO)});
    const Logf logf = logger.Print();
    disk home(folder, logf);
    TRY(const auto socket,
        net::UdpSocket::Open({.Bind = {net::Address::Any6(), 5540}, .BothFamilies = true}));
    TRY(const auto responder,
        mdns::Responder::New(clock, {.Host = "showroom", .Interface = interface, .Logf = logf}));
    TRY(auto config, nodeConfig(clock, home));
    config.Advertise = [&](auto services) { return responder->Set("", std::move(services)); };
    config.Logf = logf;
    TRY(const auto node, node::Node::New(clock, *socket, std::move(config)));
    for (auto& endpoint : ShowroomEndpoints(node->Device(), clock)) {
        TRY(node->AddEndpoint(std::move(endpoint)));
    }

    // Declared before the signals and the thread, which both set it.
    Signal stop;
    const process::StopSignals signals([&] { stop.Set(); });
    const Thread serving("serve", [&] {
        if (const auto served = node->Serve(); !served) logf(served.error().Text());
        // Set after a failure too; otherwise the process would wait for a signal while nothing is
        // served.
        stop.Set();
    });
    // The lambda catches what TRY returns early. So Close is reached even if the responder can't
    // start, and the thread isn't left serving when its destructor runs.
    const auto served = [&]() -> Result<void> {
        TRY(responder->Start());
        logf(node->Device().Commissioned() ? "paired" : "ready to pair");
        return stop.Wait(Context::Root(clock));
    }();
    node->Close();
    return served;
}

}  // namespace

// Exits with 2 for a wrong call, 1 for a failure and 0 after an orderly stop.
int main(int count, char** arguments) {
    if (count != 2) {
        std::fputs("matter-showroom FOLDER\n", stderr);
        return 2;
    }
    // Otherwise a write to a closed pipe, for example when the log's reader has gone, would end
    // the process before its state and sessions are closed.
    process::IgnoreBrokenPipes();
    const auto ran = run(arguments[1]);
    if (!ran) std::fprintf(stderr, "%s\n", ran.error().Text().c_str());
    return ran ? 0 : 1;
}
