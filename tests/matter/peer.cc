#include "tests/matter/peer.h"

#include <cstdlib>

#include "base/text.h"
#include "tests/matter/cluster_probe.h"

namespace tarnwel::matter {

namespace {

using namespace std::chrono_literals;

// Answers to the message that began an exchange go to the end that sent it.
class answering final : public transport::Answering {
public:
    explicit answering(std::shared_ptr<MemoryExchange> device) : device(std::move(device)) {}

    Result<void> Reply(uint8_t opcode, ByteView payload) override {
        return device->Send(1, opcode, payload);
    }
    Result<std::shared_ptr<transport::Exchange>> Keep() override {
        return std::shared_ptr<transport::Exchange>(device);
    }

private:
    const std::shared_ptr<MemoryExchange> device;
};

Bytes message(const std::function<void(tlv::Writer& to)>& members) {
    tlv::Writer to;
    to.StartStruct();
    members(to);
    to.Uint(0xFF, im::Revision);
    to.End();
    auto octets = to.Finish();
    if (!octets) std::abort();
    return *octets;
}

template <class Block>
void array(tlv::Writer& to, uint8_t tag, const std::vector<Block>& blocks) {
    to.StartArray(tag);
    for (const auto& block : blocks) block.Write(to, tlv::Anonymous);
    to.End();
}

void write(tlv::Writer& to, uint8_t first, const Asked& what) {
    array(to, first, what.Attributes);
    array(to, static_cast<uint8_t>(first + 1), what.Events);
    if (what.FirstEvent > 0) {
        to.StartArray(static_cast<uint8_t>(first + 2));
        to.StartStruct();
        to.Uint(1, what.FirstEvent);
        to.End();
        to.End();
    }
}

void writeFilter(tlv::Writer& to, uint8_t first, const Asked& what) {
    to.Bool(first, what.FabricFiltered);
    to.StartArray(static_cast<uint8_t>(first + 1));
    for (const auto& [path, version] : what.Versions) {
        to.StartStruct();
        to.StartList(0);
        to.Uint(1, path.Endpoint);
        to.Uint(2, path.Cluster);
        to.End();
        to.Uint(1, version);
        to.End();
    }
    to.End();
}

}  // namespace

MemoryExchange::MemoryExchange(std::shared_ptr<transport::Session> session,
                               std::shared_ptr<lane> in, std::shared_ptr<lane> out)
    : session(std::move(session)), in(std::move(in)), out(std::move(out)) {}

MemoryExchange::Ends MemoryExchange::Pair(const std::shared_ptr<transport::Session>& session) {
    const auto there = std::make_shared<lane>(100);
    const auto back = std::make_shared<lane>(100);
    return {std::shared_ptr<MemoryExchange>(new MemoryExchange(session, back, there)),
            std::shared_ptr<MemoryExchange>(new MemoryExchange(session, there, back))};
}

Result<void> MemoryExchange::Send(uint16_t protocolID, uint8_t opcode, ByteView payload) {
    if (session->Lifetime().Ended()) return session->Lifetime().Cause();
    transport::Message message;
    message.Session = session;
    message.ProtocolID = protocolID;
    message.Opcode = opcode;
    message.Payload = Copy(payload);
    return out->Offer(std::move(message)) ? Result<void>() : transport::ErrExchangeClosed;
}

Result<transport::Message> MemoryExchange::Receive(const Context& context) {
    return in->Pop(context);
}

void MemoryExchange::Close() { out->Close(); }

Result<std::shared_ptr<transport::Exchange>> MemorySession::NewExchange() {
    if (life.Ended()) return life.Cause();
    auto [device, peer] = MemoryExchange::Pair(shared_from_this());
    Opened.Offer(peer);
    return std::shared_ptr<transport::Exchange>(device);
}

Peer::Peer(Handler handler, std::shared_ptr<MemorySession> session)
    : Session(std::move(session)), handler(std::move(handler)) {}

Peer::Exchange Peer::Say(im::Opcode opcode, const Bytes& payload, uint16_t protocolID,
                         uint16_t vendorID) {
    auto [own, device] = MemoryExchange::Pair(Session);
    transport::Message message;
    message.Session = Session;
    message.ProtocolID = protocolID;
    message.VendorID = vendorID;
    message.Opcode = static_cast<uint8_t>(opcode);
    message.Payload = payload;
    message.Origin = std::make_shared<answering>(device);
    handler(message);
    return own;
}

std::string Peer::Hear(const Exchange& on) {
    const Scope patience(Context::Root(clock), 10s);
    const auto message = on->Receive(patience);
    if (!message) return "nothing";
    return Format("{} {}", message->Opcode, Show(*tlv::Decode(message->Payload)));
}

Peer::Exchange Peer::Called() {
    const Scope patience(Context::Root(clock), 10s);
    return Session->Opened.Pop(patience).value_or(nullptr);
}

void Peer::Confirm(const Exchange& on, im::Status status) {
    const auto payload = im::StatusResponse{status}.Marshal();
    static_cast<void>(on->Send(1, static_cast<uint8_t>(im::Opcode::StatusResponse), *payload));
}

im::AttributePath Attribute(std::optional<uint16_t> endpoint, std::optional<uint32_t> cluster,
                            std::optional<uint32_t> attribute) {
    im::AttributePath path;
    path.Endpoint = endpoint;
    path.Cluster = cluster;
    path.Attribute = attribute;
    return path;
}

im::EventPath Event(std::optional<uint16_t> endpoint, std::optional<uint32_t> cluster,
                    std::optional<uint32_t> event, std::optional<bool> urgent) {
    return {{}, endpoint, cluster, event, urgent};
}

Bytes ReadRequest(const Asked& what) {
    return message([&](tlv::Writer& to) {
        write(to, 0, what);
        writeFilter(to, 3, what);
    });
}

Bytes SubscribeRequest(const Asked& what, uint16_t min, uint16_t max, bool keep) {
    return message([&](tlv::Writer& to) {
        to.Bool(0, keep);
        to.Uint(1, min);
        to.Uint(2, max);
        write(to, 3, what);
        writeFilter(to, 7, what);
    });
}

Bytes WriteRequest(const std::vector<im::AttributeData>& writes, bool timed, bool more) {
    return message([&](tlv::Writer& to) {
        to.Bool(0, false);
        to.Bool(1, timed);
        array(to, 2, writes);
        to.Bool(3, more);
    });
}

Bytes InvokeRequest(const std::vector<im::CommandData>& commands, bool timed, bool suppress) {
    return message([&](tlv::Writer& to) {
        to.Bool(0, suppress);
        to.Bool(1, timed);
        array(to, 2, commands);
    });
}

im::CommandData Command(std::optional<uint16_t> endpoint, uint32_t cluster, uint32_t command,
                        std::optional<uint16_t> ref) {
    return {{endpoint, cluster, command}, {}, ref};
}

}  // namespace tarnwel::matter
