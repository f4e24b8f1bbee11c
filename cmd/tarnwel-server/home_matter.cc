/*
 * Builds the Matter side of the server: the kept state, the mDNS responder, the helper with its
 * own devices, and the node that homes talk to. Open makes them in that order, since the helper
 * starts from the saved state and the node takes the helper's endpoints. Afterwards control runs
 * the other way: the node and the helper report changes through callbacks, which each replace one
 * part of the state file. Most callbacks hold a pointer to this object and look up the node, the
 * certificate or the mirror when called, so these may be made later, but the object must stay in
 * place.
 */
#include "cmd/tarnwel-server/home_matter.h"

#include "base/text.h"
#include "cmd/tarnwel-server/home_web.h"
#include "cmd/tarnwel-server/network.h"
#include "cmd/tarnwel-server/trace.h"
#include "cmd/tarnwel-server/version.h"
#include "internal/bridge/bridge.h"
#include "internal/helper/ntfy.h"
#include "internal/update/site.h"
#include "matter/cluster/basic_information.h"
#include "matter/cluster/diagnostics.h"
#include "platform/mdns/browser.h"
#include "platform/mdns/service.h"

namespace tarnwel {
namespace {

constexpr uint32_t aggregator = 14;  // a device type
constexpr uint8_t ethernet = 2;      // an interface type
constexpr auto restartAfterGrowing = std::chrono::seconds(5);

// The function refers to the home's state, so that must outlive the helper that asks it. A control
// without a reading gives no value, not zero.
helper::HomeValue valuesOf(const home::State& home) {
    return [&home](const auto& accessory, const auto& control) -> std::optional<helper::Reading> {
        const auto latest = home.Latest(accessory, control);
        if (!latest) return std::nullopt;
        return helper::Reading{latest->Number, latest->At};
    };
}

}  // namespace

// The timer only asks for the restart; the running scope then ends with errRestart as its cause.
matterSide::matterSide(core& shared, webAccess& web)
    : shared(shared),
      web(web),
      restartSoon(shared.root.Time(), [&shared] { shared.running.Cancel(errRestart); }) {}

Result<void> matterSide::Open() {
    // Checked first, so that a port that can't be used stops the start before readState can forget
    // homes.
    TRY(mdns::Responder::CheckPort(shared.interface.Index));
    TRY(readState());
    TRY(makeResponder());
    // The first start has no saved helper, and begins with an empty state.
    const auto saved = state->Now().Helper.value_or(helper::State());
    TRY(helper, helper::Helper::New(helperConfig(), saved, shared.root.Time()));
    return makeNode();
}

Result<void> matterSide::readState() {
    const auto path = shared.file("state.json");
    TRY(auto last, loadState(path));
    // nextRun works out the state for this run from the last one, and whether -reset applies now.
    auto run = nextRun(std::move(last), shared.options, shared.root.Time().Now().Wall);
    if (run.ForgetsHomes) {
        // A full disk doesn't stop other starts, but forgotten homes must not come back.
        auto forgotten = bridge::ForgetHomes(shared.world.Dir, shared.root.Time());
        // Written at once, not through keptState, so that a failure can still stop the start. If
        // the bridge's homes couldn't be forgotten, state.json isn't touched.
        if (forgotten) forgotten = saveState(path, run.State);
        if (!forgotten) return Wrap("the homes can't be forgotten", forgotten.error());
    } else if (shared.options.reset) {
        shared.logf(
            "-reset forgot the homes at an earlier start, and does nothing now; to forget them "
            "again, start once without it first");
    }
    state =
        std::make_unique<keptState>(shared.root.Time(), path, std::move(run.State), shared.logf);
    return {};
}

Result<void> matterSide::makeResponder() {
    mdns::ResponderConfig config{
        .Host = macID(shared.interface), .Interface = shared.interface.Name, .Logf = shared.logf};
    // Without a usable hardware address, the host name comes from six random octets, so it differs
    // from start to start.
    if (config.Host.empty()) config.Host = mdns::HostFromMAC(crypto::SystemRandom().Octets(6));
    if (shared.options.verbose) config.Trace = shared.logf;
    TRY(responder, mdns::Responder::New(shared.root.Time(), std::move(config)));
    return {};
}

// Called before the node exists. The Groups callback uses the node, so the helper must not call it
// until makeNode is done.
helper::Config matterSide::helperConfig() {
    const auto& settings = shared.options.settings;
    helper::Config config;
    config.Counts = settings;
    // Replaces just the helper's part; the rest of the state file stays.
    config.OnSave = [this](const helper::State& now) {
        state->Change("", [&](stateFile& file) { file.Helper = now; });
    };
    config.Flush = [this] { state->Flush(); };
    config.Groups = [this](std::function<bool()> identifying) {
        return node->Device().Groups(std::move(identifying));
    };
    // The certificate is looked up at each call, so the address carries the pin of the current
    // one, or none if there is no certificate.
    config.Where = whereFunc(shared.options.uiAddr, [this] {
        return web.certificate ? web.certificate->Current().Pin : "";
    });
    // Without a page, nobody could enter the code there, so the callback stays unset. Offers are
    // timed by the monotonic clock, which doesn't jump when the time of day is set.
    if (shared.hasPage()) {
        config.OnPairCode = [this](const std::string& code) {
            web.pairCodes.Offer(code, shared.root.Time().Now().Mono);
        };
    }
    // The home app asks for several kinds one after another. Restart once, after the last request.
    config.OnGrow = [this](const std::string& option, int count) -> Result<void> {
        // A count that was given as an option is refused here, not overwritten by the home app.
        if (shared.options.set.contains(option)) return helper::ErrCountGiven;
        TRY(ui::SaveCount(shared.options.dir, option, count));
        // Setting the timer again puts the restart off: after requests at 0 and 3 seconds, it
        // comes at 8.
        restartSoon.Set(restartAfterGrowing);
        return {};
    };
    config.UniqueID = shared.setup.UniqueID;
    config.Version = programVersion;
    config.Page = update::OwnSite().Page;
    config.Location = shared.timeZone;
    config.Logf = shared.logf;
    // The client is made once and kept in the callback, with the token that core has read.
    if (!settings.Ntfy.empty()) {
        config.Notify = [ntfy = helper::Ntfy::To(settings.Ntfy, shared.ntfyToken)](
                            const Context& context, const std::string& message) {
            return ntfy.Notify(context, message);
        };
    }
    return config;
}

// Order matters: the node must exist before the helper adds its endpoints to it.
Result<void> matterSide::makeNode() {
    TRY(auto config, nodeConfig());
    auto made = node::Node::New(shared.root.Time(), *shared.port, std::move(config));
    // The node can only refuse the fabrics in the file.
    if (!made) return damagedState(Wrap(shared.file("state.json"), made.error()));
    node = *std::move(made);
    TRY(helper->Add(std::bind_front(&node::Node::AddEndpoint, node.get())));
    helper->SetHomeValues(valuesOf(web.home));
    return {};
}

// Works on a copy of the state, and moves the large parts out of it into the configuration. What
// is still needed from a part, such as the country, must be read before its move.
Result<node::Config> matterSide::nodeConfig() {
    // The count goes to the home app with the salt and also into the verifier. Pairing fails if
    // the two differ.
    constexpr uint32_t iterations = 1000;
    auto kept = state->Now();
    TRY(auto credentials, attest::BuiltIn());
    node::Config config{.Attestation = std::move(credentials)};

    cluster::BasicInformation::Product product;
    product.VendorName = "Tarnwel";
    product.VendorID = config.Attestation.VendorID;
    product.ProductName = shared.options.settings.Name;
    product.ProductID = config.Attestation.ProductID;
    product.HardwareVersionString = "1";
    product.SoftwareVersionString = programVersion;
    product.UniqueID = shared.setup.UniqueID;
    const auto basic = std::make_shared<cluster::BasicInformation>(std::move(product));
    const auto labels = kept.Labels.value_or(nodeLabels());
    // A location that a home has set wins; without one, the device's country is used.
    basic->SetLabels(labels.Name, labels.Location.empty() ? kept.Device.Country : labels.Location);
    basic->OnChange = [this](const std::string& name, const std::string& location) {
        state->Change("", [&](stateFile& file) {
            // With both labels empty the entry is left out, so the next start uses the country
            // again.
            file.Labels.reset();
            if (!name.empty() || !location.empty()) file.Labels = {name, location};
        });
    };
    config.Basic = basic;
    config.Network = std::make_shared<cluster::Ethernet>(shared.interface.Name);
    config.Diagnostics = std::make_shared<cluster::GeneralDiagnostics>(
        shared.root.Time(), kept.RebootCount, 0,
        [name = shared.interface.Name] { return cluster::InterfaceInfo(name, ethernet); });

    // The salt is new at each start, so the verifier is computed anew below, while the passcode
    // stays the same.
    config.Start.Salt = crypto::SystemRandom().Octets(spake2p::MaxSalt);
    config.Start.Iterations = iterations;
    config.Start.Discriminator = shared.setup.Discriminator;
    TRY(config.Start.Verifier,
        spake2p::NewVerifier(shared.setup.Passcode, config.Start.Salt, iterations));

    // flushMirror is empty until the mirror is made, which happens after this configuration is
    // built, so it is tested at each call.
    config.Flush = [this] {
        if (flushMirror) flushMirror();
        state->Flush();
    };
    // NextEvent is the end of the numbers set aside for this run. If it were 3000 with eventsOfRun
    // at 1000, the run would begin at 2000. It must not be smaller than eventsOfRun, or the
    // unsigned difference would wrap around.
    config.FirstEvent = kept.NextEvent - eventsOfRun;
    config.EventsAhead = eventsOfRun;
    // Moves the end of the range forward in the state file, so that the next run doesn't use the
    // same numbers again.
    config.OnNextEvent = [this](uint64_t min) {
        state->Change("", [&](stateFile& file) { file.NextEvent = min; });
    };
    // From here on kept.Device is moved from; the current state comes back through OnState.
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
    config.Advertised.DeviceName = shared.options.settings.Name;
    // The responder keeps services by name, so this doesn't replace those that the bridge sets as
    // HomeKit.
    config.Advertise = [this](auto services) {
        return responder->Set("Matter", std::move(services));
    };
    // Looks for other nodes on the server's own interface only. The name is copied into the
    // callback.
    config.Resolve = [name = shared.interface.Name](const Context& context, const auto& instance) {
        return mdns::Resolver{.Interface = name}.Resolve(context, instance);
    };
    config.GroupInterfaces = {shared.interface.Name};
    // Without -verbose the node's messages are dropped, while the rest of the server still logs.
    config.Logf = shared.options.verbose ? shared.logf : [](const std::string&) {};
    if (shared.options.traced) {
        config.Trace = [this](const transport::TraceEvent& event) { trace(shared.logf, event); };
    }
    return config;
}

}  // namespace tarnwel
