#include <cstdlib>

#include "matter/transport/simulation_test.h"

using namespace tarnwel;
using namespace tarnwel::transport;

namespace {

const message::Key groupKey{5};

// A node with a session, and everything that can happen to it. Random input would never be a valid
// encrypted message with the right counter. So this encrypts the messages, and the fuzzer only
// chooses their content.
class victim {
public:
    victim() {
        node.handler = [this](const Message& message) { handle(message); };
        node.step([&] {
            node.core.groups.set(groupKeys({{.FabricIndex = 1, .Key = groupKey, .Groups = {1}}}));
        });
        world.fate = [this](const simulation::packet& packet) {
            ByteView octets = packet.octets;
            if (packet.from == node.at) said = *message::DecodeHeader(octets);
            return std::vector<Duration>(peerHears ? 1 : 0, std::chrono::milliseconds(1));
        };
    }

    // The low three bits of `what` are its kind. The others are a number, which usually chooses the
    // sender.
    void undergo(uint8_t what, ByteView octets) {
        const uint8_t number = what >> 3;
        switch (what % 8) {
            case 0: return receive(Copy(octets));
            case 1: return receive(last);
            case 2: return send({.Source = number}, octets);
            case 3: return send({.DestNode = said.Source}, octets);
            case 4: return send({.SessionID = session->PeerSessionID}, octets);
            case 5:
                return send({.SessionID = message::GroupSessionID(groupKey),
                             .SessionType = message::SessionType::Group,
                             .Source = number,
                             .DestGroup = 1},
                            octets);
            case 6: return world.run(std::chrono::milliseconds(50) * number * number);
            default: return act(number);
        }
    }

    // Whether the node has nothing to wait for, some time after all exchanges and sessions were
    // released.
    bool comesToRest() {
        world.run(std::chrono::seconds(100));
        kept.clear();
        world.run(std::chrono::seconds(100));
        return !node.shared.alarms.next();
    }

private:
    void receive(Bytes datagram) {
        last = std::move(datagram);
        node.step([&] { node.core.receive(last, peer.at); });
    }

    // The number for an acknowledgement's counter is its distance from the node's last message.
    void send(message::Header head, ByteView inside) {
        auto header = message::DecodeProtocolHeader(inside);
        if (!header) return;
        if (header->AckCounter) header->AckCounter = said.MessageCounter - *header->AckCounter;
        head.MessageCounter = ++counter;
        if (head.SessionID == 0) return receive(inTheClear(head, *header, inside));
        message::Cipher cipher(head.DestGroup ? groupKey : message::Key{1});
        const uint64_t source = head.Source.value_or(peer.fabric->NodeID);
        receive(cipher.Seal(head, source, *header, inside).value_or(Bytes()));
    }

    // Actions of the node itself.
    void act(uint8_t number) {
        const auto sessions = node.core.sessions.list();
        switch (number % 8) {
            case 0: peerHears = !peerHears; break;
            case 1: node.windowOpen = !node.windowOpen; break;
            case 2: node.call(peer, number > 8, number > 16); break;
            case 3: peer.call(node, number > 8, number > 16); break;
            case 4: kept.clear(); break;
            case 5:
                for (const auto& open : *sessions) open->Close();
                break;
            case 6:
                for (const auto& open : *sessions) keep(open->NewExchange());
                break;
            default:
                for (const auto& exchange : kept) (void)exchange->Send(1, 1, {});
        }
    }

    // Handles a message as its opcode says.
    void handle(const Message& message) {
        if (message.Opcode & 1) keep(message.Exchange());
        if (message.Opcode & 2) (void)message.Reply(1, message.Payload);
        if (message.Opcode == 0xFE) message.Session->Close();
    }

    void keep(const Result<std::shared_ptr<Exchange>>& exchange) {
        if (exchange) kept.push_back(*exchange);
    }

    simulation world;
    simulatedNode& peer = world.add("peer");
    simulatedNode& node = world.add("node");
    const std::shared_ptr<Session> session = world.connect(peer, node);
    std::vector<std::shared_ptr<Exchange>> kept;
    bool peerHears = false;
    uint32_t counter = 1U << 30;
    Bytes last;            // the last datagram for the node
    message::Header said;  // the header of the node's last message
};

}  // namespace

// The input is a list of events: a kind, a length, and that many octets.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    victim node;
    for (ByteView left(data, size); left.size() >= 2;) {
        const auto length = std::min<size_t>(left[1], left.size() - 2);
        node.undergo(left[0], left.subspan(2, length));
        left = left.subspan(2 + length);
    }
    if (!node.comesToRest()) std::abort();
    return 0;
}
