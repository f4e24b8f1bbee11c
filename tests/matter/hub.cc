/*
 * Plays a controller over UDP: it founds a fabric, pairs with a node and then sends it requests
 * through the session in `home`. Requests need that session, so Pair or Connect has to succeed
 * first; adopt puts the new one in place. The private methods return a Result, so that TRY can
 * leave at the first failure, and the public ones turn it into text. Answers are received on the
 * exchange of their request, while reports that the node starts come in through hear and wait in a
 * queue for Heard.
 */
#include "tests/matter/hub.h"

#include <cstdlib>
#include <utility>

#include "base/text.h"
#include "matter/tlv/fields.h"
#include "tests/kit/octets.h"
#include "tests/matter/cluster_probe.h"

namespace tarnwel::matter {

namespace {

constexpr uint32_t generalCommissioning = 0x30;
constexpr uint32_t adminCommissioning = 0x3C;
constexpr uint32_t operationalCredentials = 0x3E;
constexpr uint16_t interactionModel = 1;

// For results whose failure leaves a test nothing to go on with: it ends the process. Failures
// that a test may want to see travel as a Result or as text instead.
template <class T>
T must(Result<T> result) {
    if (!result) std::abort();
    return *std::move(result);
}

Result<void> send(transport::Exchange& on, im::Opcode opcode, const Bytes& payload) {
    return on.Send(interactionModel, static_cast<uint8_t>(opcode), payload);
}

// The entries of a list in a message.
tlv::Node::List entries(const tlv::Node& message, uint8_t field) {
    return message.Field(field).value_or(tlv::Node()).Kids();
}

// Only a status equal to the default one reads "ok"; anything else is shown as the error it stands
// for.
std::string showStatus(const im::StatusIB& status) {
    return status == im::StatusIB() ? "ok" : im::AsError(status).Text();
}

// A report without Data must have a Status, as the path is then taken from there. Parts missing
// from the path show as 0.
std::string showReport(const im::AttributeReport& report) {
    const auto& path = report.Data ? report.Data->Path : report.Status->Path;
    const dm::Path at{path.Endpoint.value_or(0), path.Cluster.value_or(0),
                      path.Attribute.value_or(0)};
    return Format("{} = {}", at.String(),
                  report.Data ? Show(must(tlv::Decode(report.Data->Data)))
                              : showStatus(report.Status->Status));
}

std::string showEvent(const im::EventPath& path) {
    const dm::Path at{path.Endpoint.value_or(0), path.Cluster.value_or(0), path.Event.value_or(0)};
    return "event " + at.String();
}

}  // namespace

Hub::Hub(uint64_t fabric) : authority(fabric) {
    const auto key = crypto::P256Key::Generate();
    // The 16 octets are the fabric's identity protection key. They must equal those that introduce
    // sends with the node's certificate, or the two sides couldn't agree in CASE.
    auto own = must(sigma::NewFabric(authority.Root(), {}, authority.Admit(OwnNode, key.Public()),
                                     key, Bytes(16, 9)));
    own.Index = 1;
    identity = std::make_shared<const sigma::Fabric>(std::move(own));
    socket = must(net::UdpSocket::Open({.Bind = {net::Address::Any6(), 0}, .BothFamilies = true}));
    transport::Config config;
    config.Fabrics =
        std::make_shared<const Current<sigma::FabricList>>(sigma::FabricList{identity});
    config.Handler = [this](const transport::Message& message) { hear(message); };
    node = std::make_unique<transport::Node>(clock, *socket, std::move(config));
    // Comes last, since the thread uses `node` at once.
    serving = Thread("hub", [this] { static_cast<void>(node->Serve()); });
}

// `serving` is the last member and so the first to be destroyed. Its Serve has to be told to end
// while the node and the socket still exist.
Hub::~Hub() { node->Close(); }

net::Endpoint Hub::Address() const { return {net::Address::Loopback6(), node->LocalAddr().Port}; }

// The last command goes over the CASE session that AlmostCommission has left in `home`. It ends
// the fail-safe period; without it the node would drop the new fabric when that runs out. Error
// code 0 with an empty text counts as success, and any other answer is returned as it is.
std::string Hub::Commission(const net::Endpoint& with, uint32_t passcode) {
    if (auto begun = AlmostCommission(with, passcode); begun != "ok") return begun;
    const auto done = Invoke(0, generalCommissioning, 0x04);
    return done == R"(0x5 {0: 0, 1: ""})" ? "ok" : done;
}

std::string Hub::AlmostCommission(const net::Endpoint& with, uint32_t passcode) {
    return kit::Show(introduce(with, passcode));
}

// The order is that of Matter: the fail-safe is armed for 60 seconds before anything is changed,
// the root certificate comes before the node's own, and the node's key must be known before a
// certificate can be made for it. A refused step is no error of the Result: its text comes back as
// the value, so each answer is compared before the next step.
Result<std::string> Hub::introduce(const net::Endpoint& with, uint32_t passcode) {
    if (auto paired = Pair(with, passcode); paired != "ok") return paired;
    const auto ask = [&](uint32_t cluster, uint32_t command, const Fields& fields) {
        return invoke(0, cluster, command, fields);
    };
    TRY(const auto armed, ask(generalCommissioning, 0x00, With(60, 1)));
    if (armed != R"(0x1 {0: 0, 1: ""})") return armed;
    TRY(const auto rooted, ask(operationalCredentials, 0x0B, With(authority.Root())));
    if (rooted != "ok") return rooted;
    TRY(const auto asked, ask(operationalCredentials, 0x04, With(Bytes(32, 7))));
    const auto certificate = authority.Admit(ItsNode, KeyOf(asked));
    TRY(const auto joined, ask(operationalCredentials, 0x06,
                               With(certificate, std::nullopt, Bytes(16, 9), OwnNode, 0xFFF1)));
    // Only the beginning is compared, because the rest holds values such as the fabric's index,
    // which depends on what the node already has.
    if (!joined.starts_with("0x8 {0: 0,")) return joined;
    return Connect(with);
}

std::string Hub::Pair(const net::Endpoint& with, uint32_t passcode) {
    return adopt(node->PASE(Scope(forever, kit::Patience), with, passcode));
}

// The node gets the verifier and not the passcode. The salt and the 1000 iterations must be the
// same in the verifier and in the command, as the node passes them on to the next commissioner.
// Matter demands a timed invoke here.
std::string Hub::OpenWindow(uint32_t passcode, uint16_t discriminator) {
    const Bytes salt(32, 2);
    const auto verifier = must(spake2p::NewVerifier(passcode, salt, 1000)).MarshalBinary();
    return Invoke(0, adminCommissioning, 0, With(180, verifier, discriminator, 1000, salt), true);
}

std::string Hub::Connect(const net::Endpoint& with) {
    return adopt(node->CASE(Scope(forever, kit::Patience), with, identity, ItsNode));
}

// On failure the former session stays in `home`, so later requests still use that one.
std::string Hub::adopt(Result<session> opened) {
    if (!opened) return opened.error().Text();
    home = *std::move(opened);
    return "ok";
}

std::string Hub::Invoke(uint16_t endpoint, uint32_t cluster, uint32_t command, const Fields& fields,
                        bool timed) {
    return kit::Show(invoke(endpoint, cluster, command, fields, timed));
}

Result<std::string> Hub::invoke(uint16_t endpoint, uint32_t cluster, uint32_t command,
                                const Fields& fields, bool timed) {
    auto wanted = Command(endpoint, cluster, command);
    tlv::Writer to;
    to.StartStruct();
    // Without `fields` the command still carries a structure, an empty one.
    if (fields) fields(to);
    to.End();
    TRY(wanted.Fields, to.Finish());

    const Scope patience(forever, kit::Patience);
    TRY(const auto talk, home->NewExchange());
    // The timed request goes first and on the same exchange. The node's answer is awaited, and
    // then the command must follow within 5000 ms with its timed flag set.
    if (timed) {
        TRY(send(*talk, im::Opcode::TimedRequest, TimedRequest(5000)));
        TRY(talk->Receive(patience));
    }
    TRY(send(*talk, im::Opcode::InvokeRequest, InvokeRequest({wanted}, timed)));
    TRY(const auto message, talk->Receive(patience));
    TRY(const auto answer, tlv::DecodeStruct(message.Payload));
    // One command was sent, so the first entry is the answer: a bare status gives "ok" or the
    // failure, and data gives the response's command ID and fields.
    for (const tlv::Node& one : entries(answer, 1)) {
        TRY(const auto response, im::InvokeResponse::Decode(one));
        if (response.Status) return showStatus(response.Status->Status);
        TRY(const auto said, tlv::Decode(response.Command->Fields));
        return Format("{:#x} {}", response.Command->Path.Command, Show(said));
    }
    // Reached when the message lists no responses, for example if it is a status for the whole
    // request.
    return Show(answer);
}

// A failed request gives the error's text, and an answer without statuses gives "nothing". An
// answer that can't be decoded ends the process.
std::string Hub::Write(const im::AttributePath& path, const tlv::Node& value) {
    im::AttributeData data;
    data.Path = path;
    data.Data = Copy(value.Raw());
    const Scope patience(forever, kit::Patience);
    const auto answer =
        home->Request(patience, interactionModel, static_cast<uint8_t>(im::Opcode::WriteRequest),
                      WriteRequest({data}));
    if (!answer) return answer.error().Text();
    for (const tlv::Node& one : entries(must(tlv::Decode(answer->Payload)), 0)) {
        return showStatus(must(im::AttributeStatus::Decode(one)).Status);
    }
    return "nothing";
}

std::string Hub::Read(const Asked& what) {
    // TRY returns a Result from the function around it, which Read itself can't do, hence the
    // lambda.
    return kit::Show([&]() -> Result<std::string> {
        const Scope patience(forever, kit::Patience);
        TRY(const auto talk, home->NewExchange());
        TRY(send(*talk, im::Opcode::ReadRequest, ReadRequest(what)));
        TRY(auto first, talk->Receive(patience));
        return collect(*talk, std::move(first));
    }());
}

std::string Hub::Subscribe(const Asked& what, uint16_t min, uint16_t max) {
    return kit::Show(subscribe(what, min, max));
}

// The node first sends the current values, which collect confirms, and only then the message with
// the subscription's ID in field 0. If a step fails, `Subscription` keeps its former value.
Result<std::string> Hub::subscribe(const Asked& what, uint16_t min, uint16_t max) {
    const Scope patience(forever, kit::Patience);
    TRY(const auto talk, home->NewExchange());
    TRY(send(*talk, im::Opcode::SubscribeRequest, SubscribeRequest(what, min, max)));
    TRY(auto first, talk->Receive(patience));
    TRY(auto all, collect(*talk, std::move(first)));
    TRY(const auto message, talk->Receive(patience));
    TRY(const auto answer, tlv::DecodeStruct(message.Payload));
    Subscription = tlv::Fields(answer).Uint<uint32_t>(0);
    return all;
}

// Gives all attributes and events of a report. Confirms each part.
Result<std::string> Hub::collect(transport::Exchange& on, transport::Message report) const {
    const Scope patience(forever, kit::Patience);
    std::string all;
    for (;;) {
        TRY(const auto part, tlv::DecodeStruct(report.Payload));
        for (const tlv::Node& one : entries(part, 1)) {
            TRY(const auto next, im::AttributeReport::Decode(one));
            all += (all.empty() ? "" : ", ") + showReport(next);
        }
        for (const tlv::Node& one : entries(part, 2)) {
            TRY(const auto next, im::EventReport::Decode(one));
            // Entries that hold only a status are left out of the text.
            if (next.Data) all += (all.empty() ? "" : ", ") + showEvent(next.Data->Path);
        }
        tlv::Fields from(part);
        // Field 4 says that no confirmation is wanted, field 3 that more parts follow. The
        // confirmation must go out before the next Receive, because the node waits for it before
        // it sends the next part.
        if (!from.OptBool(4)) {
            TRY(send(on, im::Opcode::StatusResponse, must(im::StatusResponse().Marshal())));
        }
        if (!from.OptBool(3)) return all;
        TRY(report, on.Receive(patience));
    }
}

// Handles only reports that begin an exchange of their own. The ID comes from the first part, and
// the text is queued once the last part is in; a report that breaks off is dropped. One without
// entries still counts: "#7: ".
void Hub::hear(const transport::Message& message) {
    if (message.Opcode != static_cast<uint8_t>(im::Opcode::ReportData)) return;
    const auto talk = message.Exchange();
    const auto part = tlv::DecodeStruct(message.Payload);
    if (!talk || !part) return;
    const auto id = tlv::Fields(*part).Uint<uint32_t>(0);
    if (const auto all = collect(**talk, message)) {
        reports.Offer(Format("#{}: {}", id, *all));
    }
}

std::string Hub::Heard(Duration patience) {
    return reports.Pop(Scope(forever, patience)).value_or("");
}

}  // namespace tarnwel::matter
