#include "matter/transport/simulation.h"

using namespace tarnwel;
using namespace tarnwel::transport;

namespace {

// What reaches a node, one thing after another: a kind, a length and so many octets.
enum kind : uint8_t { Datagram, SessionMessage, GroupMessage, Time };

const message::Key groupKey{5};

// The octets as the inside of a message that is properly sealed.
Bytes seal(const message::Key& key, const message::Header& header, uint64_t source,
           ByteView inside) {
    const auto protocol = message::DecodeProtocolHeader(inside);
    if (!protocol) return {};
    return message::Cipher(key).Seal(header, source, *protocol, inside).value_or(Bytes());
}

// Does with a message what its opcode says.
void handle(const Message& message, std::vector<std::shared_ptr<Exchange>>& kept) {
    if (message.Opcode % 3 == 0) (void)message.Reply(1, message.Payload);
    if (message.Opcode % 3 == 1) {
        if (const auto exchange = message.Exchange()) kept.push_back(*exchange);
    }
    for (const auto& exchange : kept) (void)exchange->Send(1, 1, {});
    if (message.Opcode == 0xFF) kept.clear();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    simulation world;
    auto& peer = world.add("peer");
    auto& node = world.add("node");
    const auto session = world.connect(peer, node);
    std::vector<std::shared_ptr<Exchange>> kept;
    node.handler = [&](const Message& message) { handle(message, kept); };
    node.step([&] {
        node.core.groups.set(groupKeys({{.FabricIndex = 1, .Key = groupKey, .Groups = {1}}}));
    });

    uint32_t counter = 1U << 30;
    for (ByteView left(data, size); left.size() >= 2;) {
        const auto length = std::min<size_t>(left[1], left.size() - 2);
        const auto octets = left.subspan(2, length);
        Bytes datagram;
        switch (left[0] % 4) {
            case Datagram: datagram = Copy(octets); break;
            case SessionMessage:
                datagram =
                    seal({1}, {.SessionID = session->PeerSessionID, .MessageCounter = ++counter},
                         peer.fabric->NodeID, octets);
                break;
            case GroupMessage:
                datagram = seal(groupKey,
                                {.SessionID = message::GroupSessionID(groupKey),
                                 .SessionType = message::SessionType::Group,
                                 .MessageCounter = ++counter,
                                 .Source = 9,
                                 .DestGroup = 1},
                                9, octets);
                break;
            case Time: world.run(std::chrono::milliseconds(100) * length); break;
        }
        node.step([&] { node.core.receive(datagram, peer.at); });
        left = left.subspan(2 + length);
    }
    world.run(std::chrono::seconds(100));
    kept.clear();
    world.run(std::chrono::seconds(100));
    if (node.around.alarms.next()) std::abort();  // something was left behind
    return 0;
}
