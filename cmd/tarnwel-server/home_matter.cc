#include "base/text.h"
#include "cmd/tarnwel-server/home_server.h"
#include "cmd/tarnwel-server/interface.h"
#include "cmd/tarnwel-server/trace.h"
#include "cmd/tarnwel-server/version.h"
#include "cmd/tarnwel-server/where.h"
#include "internal/helper/ntfy.h"
#include "internal/update/site.h"
#include "matter/cluster/basic_information.h"
#include "matter/cluster/diagnostics.h"
#include "platform/http/client.h"
#include "platform/http/server.h"
#include "platform/mdns/browser.h"
#include "platform/mdns/host.h"
#include "platform/net/host_port.h"

// The steps of the start that make the Matter node with the helper's accessories.
namespace tarnwel {
namespace {

constexpr uint32_t aggregator = 14;  // a device type
constexpr uint8_t ethernet = 2;      // an interface type
constexpr auto restartAfterGrowing = std::chrono::seconds(5);

}  // namespace

Result<undo> homeServer::checkMulticast() {
    TRY(mdns::Responder::CheckPort(interface.Index));
    return undo();
}

Result<undo> homeServer::makeResponder() {
    mdns::ResponderConfig config{
        .Host = macID(interface), .Interface = interface.Name, .Logf = logf};
    if (config.Host.empty()) config.Host = mdns::HostFromMAC(crypto::SystemRandom().Octets(6));
    if (options.verbose) config.Trace = logf;
    TRY(responder, mdns::Responder::New(root.Time(), std::move(config)));
    return undo([this] { responder.reset(); });
}

helper::Config homeServer::helperConfig() {
    helper::Config config;
    config.Counts = options.settings;
    config.OnSave = [this](const helper::State& now) {
        state->Change("", [&](stateFile& file) { file.Helper = now; });
    };
    config.Flush = [this] { state->Flush(); };
    config.Groups = [this](std::function<bool()> identifying) {
        return node->Device().Groups(std::move(identifying));
    };
    config.Where =
        whereFunc(options.uiAddr, [this] { return certificate ? certificate->Current().Pin : ""; });
    if (hasPage()) {
        config.OnPairCode = [this](const std::string& code) {
            pairCodes.Offer(code, root.Time().Now().Mono);
        };
    }
    config.OnGrow = [this](const std::string& option, int count) { return grow(option, count); };
    config.UniqueID = setup.UniqueID;
    config.Version = programVersion;
    config.Page = update::OwnSite().Page;
    config.Logf = logf;
    return config;
}

Result<zone::Zone> homeServer::timeZone() const {
    const auto& name = options.settings.TimeZone;
    return name.empty() ? zone::Zone::Local() : zone::Zone::Load(name);
}

Result<undo> homeServer::makeHelper() {
    auto config = helperConfig();
    const auto& settings = options.settings;
    TRY(config.Location, timeZone());
    if (!settings.Ntfy.empty()) {
        config.Notify = [ntfy = helper::Ntfy::To(settings.Ntfy, ntfyToken)](
                            const Context& context, const std::string& message) {
            return ntfy.Notify(context, message);
        };
    }
    TRY(helper, helper::Helper::New(std::move(config),
                                    state->Now().Helper.value_or(helper::State()), root.Time()));
    return undo([this] { helper.reset(); });
}

// The home app asks for several kinds one after another. Restart once, after the last request.
Result<void> homeServer::grow(const std::string& option, int count) {
    if (options.set.count(option) != 0) return helper::ErrCountGiven;
    TRY(ui::SaveCount(options.dir, option, count));
    restartSoon.Set(restartAfterGrowing);
    return {};
}

Result<node::Config> homeServer::nodeConfig() {
    constexpr uint32_t iterations = 1000;
    auto kept = state->Now();
    TRY(auto credentials, attest::BuiltIn());
    node::Config config{.Attestation = std::move(credentials)};

    cluster::BasicInformation::Product product;
    product.VendorName = "Tarnwel";
    product.VendorID = config.Attestation.VendorID;
    product.ProductName = options.settings.Name;
    product.ProductID = config.Attestation.ProductID;
    product.HardwareVersionString = "1";
    product.SoftwareVersionString = programVersion;
    product.UniqueID = setup.UniqueID;
    const auto basic = std::make_shared<cluster::BasicInformation>(std::move(product));
    if (kept.Labels) basic->SetLabels(kept.Labels->Name, kept.Labels->Location);
    basic->OnChange = [this](const std::string& name, const std::string& location) {
        state->Change("", [&](stateFile& file) {
            file.Labels.reset();
            if (!name.empty() || !location.empty()) file.Labels = {name, location};
        });
    };
    config.Basic = basic;
    config.Network = std::make_shared<cluster::Ethernet>(interface.Name);
    config.Diagnostics = std::make_shared<cluster::GeneralDiagnostics>(
        root.Time(), kept.RebootCount, 0,
        [name = interface.Name] { return cluster::InterfaceInfo(name, ethernet); });

    config.Start.Salt = crypto::SystemRandom().Octets(spake2p::MaxSalt);
    config.Start.Iterations = iterations;
    config.Start.Discriminator = setup.Discriminator;
    TRY(config.Start.Verifier, spake2p::NewVerifier(setup.Passcode, config.Start.Salt, iterations));

    config.Flush = [this] { state->Flush(); };
    config.FirstEvent = kept.NextEvent - eventsOfRun;
    config.EventsAhead = eventsOfRun;
    config.OnNextEvent = [this](uint64_t min) {
        state->Change("", [&](stateFile& file) { file.NextEvent = min; });
    };
    config.State = std::move(kept.Device);
    config.OnState = [this](const device::State& now) {
        state->Change(Format("{} fabrics", now.Fabrics.size()),
                      [&](stateFile& file) { file.Device = now; });
    };
    config.Subscriptions = std::move(kept.Subscriptions);
    config.OnSubscriptions = [this](const std::vector<server::Saved>& now) {
        state->Change(Format("{} subscriptions", now.size()),
                      [&](stateFile& file) { file.Subscriptions = now; });
    };
    config.Resumptions = std::move(kept.Resumptions);
    config.OnResumptions = [this](const std::vector<sigma::Resumption>& now) {
        state->Change("", [&](stateFile& file) { file.Resumptions = now; });
    };

    config.Advertised.DeviceType = aggregator;
    config.Advertised.DeviceName = options.settings.Name;
    config.Advertise = [this](auto services) {
        return responder->Set("Matter", std::move(services));
    };
    config.Resolve = [name = interface.Name](const Context& context, const auto& instance) {
        return mdns::Resolver{.Interface = name}.Resolve(context, instance);
    };
    config.GroupInterfaces = {interface.Name};
    config.Logf = options.verbose ? logf : [](const std::string&) {};
    if (options.traced) {
        config.Trace = [this](const transport::TraceEvent& event) { trace(logf, event); };
    }
    return config;
}

Result<undo> homeServer::makeNode() {
    TRY(auto config, nodeConfig());
    auto made = node::Node::New(root.Time(), *port, std::move(config));
    // The node can only refuse the fabrics in the file.
    if (!made) return damagedState(Wrap(file("state.json"), made.error()));
    node = *std::move(made);
    const auto added = helper->Add(
        [this](dm::Endpoint endpoint) { return node->AddEndpoint(std::move(endpoint)); });
    if (!added) {
        node.reset();
        return added.error();
    }
    return undo([this] { node.reset(); });
}

Result<undo> homeServer::runNode() {
    if (lacksBridged) return undo();
    const auto serving = runBeside("matter", [this](const Context&) {
        if (const auto ended = node->Serve(); !ended) running.Cancel(ended.error());
    });
    return undo([this, serving] {
        node->Close();
        serving();
    });
}

Result<undo> homeServer::runHelper() {
    return runBeside("helper", [this](const Context& context) { helper->Run(context); });
}

Result<undo> homeServer::runWeather() {
    if (options.settings.Weather == 0) return undo();
    return runBeside("weather", [this](const Context& context) {
        helper->RunWeather(context, *http::NewClient());
    });
}

Result<undo> homeServer::openApiPort() {
    if (options.apiAddr.empty()) return undo();
    TRY(apiPort, net::ListenHostPort(running, options.apiAddr));
    apiAddress = apiPort->Local().Text();
    return undo([this] { apiPort.reset(); });
}

// This server only ends through its undo: it survives errors of its listener.
Result<undo> homeServer::serveApi() {
    if (!apiPort) return undo();
    logf("settings API on " + apiAddress);
    auto handler = helper->Handler(apiToken);
    if (discovery) handler = discovery->Handler(apiToken, std::move(handler));
    const auto api =
        std::make_shared<http::Server>(root, std::move(handler), http::ServerOptions{.Logf = logf});
    api->Listen(std::move(apiPort));
    return undo([api] { api->Close(); });
}

Result<undo> homeServer::advertise() {
    TRY(responder->Start());
    return undo([this] { responder->Close(); });
}

}  // namespace tarnwel
