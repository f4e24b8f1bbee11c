/*
 * Feeds a server with messages made from arbitrary input, to find input that crashes it; what the
 * server answers isn't checked. `script` turns octets into choices, `step` builds one message from
 * them, and the entry point sends it on a new exchange or on the last one, until the input is used
 * up. Clock and random numbers come from the test kit, with a fixed seed, so they don't differ
 * between two runs of the same input.
 */
#include "matter/cluster/color_control.h"
#include "matter/cluster/identify.h"
#include "matter/cluster/level_control.h"
#include "matter/cluster/thermostat.h"
#include "matter/cluster/valve_control.h"
#include "matter/server/server.h"
#include "tests/kit/clock.h"
#include "tests/kit/random.h"
#include "tests/matter/cluster_probe.h"
#include "tests/matter/peer.h"

using namespace tarnwel;

namespace {

// Reads the input as a script of a controller's actions.
class script {
public:
    explicit script(ByteView octets) : left(octets) {}

    bool Over() const { return left.empty(); }
    uint8_t Next() {
        // Zeros after the end let a message be finished that began with the last octets. Over is
        // asked only between messages.
        if (left.empty()) return 0;
        const uint8_t octet = left.front();
        left = left.subspan(1);
        return octet;
    }
    Bytes Octets() {
        const auto taken = left.first(std::min<size_t>(Next(), left.size()));
        left = left.subspan(taken.size());
        return Copy(taken);
    }
    // Often nothing, which means "all".
    std::optional<uint32_t> Number(std::initializer_list<uint32_t> usual) {
        const uint8_t octet = Next();
        // Low octets pick a usual value, the others below 0x80 give nothing, and the rest give 0
        // to 127. For {3, 6}, octet 1 gives 6, octet 2 gives nothing and octet 0x85 gives 5.
        if (octet < usual.size()) return usual.begin()[octet];
        return octet < 0x80 ? std::nullopt : std::optional<uint32_t>(octet - 0x80);
    }
    im::AttributePath Path() {
        // Endpoint and cluster are read in statements of their own, because C++ doesn't fix the
        // order in which arguments are evaluated. The same input must always give the same path.
        const auto endpoint = Number({1});
        const auto cluster = Number({3, 6, 8, 0x300, 0x201, 0x81, 0x1D});
        return matter::Attribute(endpoint ? std::optional<uint16_t>(*endpoint) : std::nullopt,
                                 cluster, Number({0xF, 0x11, 0x12, 0x4001, 0x4010, 0xFFFB}));
    }
    tlv::Node Value() {
        const uint8_t kind = Next();
        if (kind % 4 == 0) return matter::Null();
        if (kind % 4 == 1) return matter::Truth(kind > 0x7F);
        // The shift, 0 to 15, makes numbers beyond one octet possible. Kind 0x42 is 66: 66 % 4 = 2
        // chooses a number and 66 / 16 = 4 the shift, so a next octet of 3 gives 3 << 4 = 48.
        return kind % 4 == 2 ? matter::Uint(Next() << kind / 16) : matter::Text("text");
    }

private:
    ByteView left;
};

std::shared_ptr<dm::Node> home(Clock& clock, crypto::Random& random) {
    // Level and color control get this same object, so a message to one cluster can meet state
    // that another has changed.
    const auto onOff = std::make_shared<cluster::OnOff>(true, clock);
    dm::Endpoint endpoint{.ID = 1};
    endpoint.Clusters = {
        onOff,
        cluster::LevelControl::New(onOff, 100, clock),
        std::make_shared<cluster::ColorControl>(onOff, true, 153, 500, cluster::Color(), clock),
        std::make_shared<cluster::Identify>(clock),
        std::make_shared<cluster::Thermostat>(cluster::ThermostatConfig{.Heat = true}),
        std::make_shared<cluster::ValveControl>(clock)};
    auto node = std::make_shared<dm::Node>(clock, random);
    // Without the endpoint, the run would go on against a node that lacks all these clusters and
    // find little; aborting makes the broken setup visible.
    if (!node->AddEndpoint(std::move(endpoint))) std::abort();
    return node;
}

Bytes command(script& what) {
    constexpr uint32_t clusters[] = {3, 6, 8, 0x300, 0x201, 0x81};
    auto wanted = matter::Command(1, clusters[what.Next() % std::size(clusters)], what.Next());
    // Fields 0 to 5 are present in every command, each a number from one octet, whether or not the
    // command has such fields. Handlers thus meet surplus fields and unexpected types too.
    wanted.Fields = Copy(matter::Value([&](tlv::Writer& to) {
                             to.StartStruct();
                             for (uint8_t field = 0; field < 6; field++)
                                 to.Uint(field, what.Next());
                             to.End();
                         }).Raw());
    return matter::InvokeRequest({wanted});
}

Bytes write(script& what) {
    const auto path = what.Path();
    return matter::WriteRequest({{{}, path, Copy(what.Value().Raw())}}, false, what.Next() > 0xF0);
}

// The controller's next message, on a new exchange or on that of its last message.
void step(script& what, const std::function<void(im::Opcode opcode, Bytes payload)>& say) {
    // Each remainder is one kind of message: octet 9 gives 9 % 6 = 3, a command.
    switch (what.Next() % 6) {
        case 0:
            say(im::Opcode::ReadRequest, matter::ReadRequest({.Attributes = {what.Path()}}));
            break;
        case 1:
            say(im::Opcode::SubscribeRequest,
                matter::SubscribeRequest({.Attributes = {what.Path()}}, 0, what.Next(), true));
            break;
        case 2: say(im::Opcode::WriteRequest, write(what)); break;
        case 3: say(im::Opcode::InvokeRequest, command(what)); break;
        // The opcode that AwaitStatus waits for. It can carry a conversation on only if it goes
        // out on the last exchange.
        case 4: say(im::Opcode::StatusResponse, *im::StatusResponse{}.Marshal()); break;
        default: {
            // Opcode and payload come straight from the input here, so the parsers also get octets
            // that the message builders above wouldn't produce.
            const auto opcode = static_cast<im::Opcode>(what.Next());
            say(opcode, what.Octets());
        }
    }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* octets, size_t size) {
    script what({octets, size});
    kit::FakeClock clock;
    kit::SeededRandom random(1);
    // The server's config has no Access, so frame::allowed would refuse every subject except one
    // with PASE.
    const auto session =
        std::make_shared<kit::PeerSession>(transport::SessionInfo{.CASE = false}, clock);
    server::Server server({.Node = home(clock, random)}, clock);
    std::optional<kit::PeerExchange> last;
    while (!what.Over()) {
        const uint8_t how = what.Next();
        // Moves time by up to 255 seconds before the message is sent, so that waits of earlier
        // conversations can run out. As 0xFF % 4 = 3, that message then opens a new exchange.
        if (how == 0xFF) clock.Advance(std::chrono::seconds(what.Next()));
        step(what, [&](im::Opcode opcode, Bytes payload) {
            // The first message needs a new exchange in any case. The input 01 04 00 04 sends a
            // status response on a new exchange, since 1 % 4 = 1, and then a second one on the
            // same exchange, since 0 % 4 = 0.
            if (last && how % 4 == 0) {
                last->Send(static_cast<uint8_t>(opcode), std::move(payload));
            } else {
                last = session->Ask([&](const auto& message) { server.Handle(message); },
                                    static_cast<uint8_t>(opcode), std::move(payload));
            }
        });
    }
    return 0;
}
