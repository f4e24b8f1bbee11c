/*
 * Implements what sessions and messages do on top of their virtual methods: a request is built
 * from NewExchange, Send and Receive, and answers go through the message's Origin, which a message
 * to a group lacks.
 */
#include "matter/transport/session.h"

#include <utility>

#include "base/text.h"

namespace tarnwel::transport {

// The base takes over info first, so FirstFabricIndex is read from the base.
Session::Session(SessionInfo info, Clock& clock)
    : SessionInfo(std::move(info)), life(Context::Root(clock)), fabric(FirstFabricIndex) {}

Session::~Session() = default;

void Session::BindFabric(uint8_t index) {
    if (!CASE && !Group) fabric = index;
}

Result<Message> Session::Request(const Context& context, uint16_t protocolID, uint8_t opcode,
                                 ByteView payload) {
    TRY(const auto exchange, NewExchange());
    TRY(exchange->Send(protocolID, opcode, payload));
    // Not wrapped in TRY, so that the exchange is closed whether an answer came or not.
    auto answer = exchange->Receive(context);
    exchange->Close();
    return answer;
}

std::string Session::String() const {
    if (Group) {
        return Format("group {} message from node {:016X} (fabric {}) via {}", GroupID, PeerNodeID,
                      FabricIndex(), PeerAddr.Text());
    }
    if (CASE) {
        return Format("CASE session {} (peer {}, node {:016X}) with {}", LocalSessionID,
                      PeerSessionID, PeerNodeID, PeerAddr.Text());
    }
    return Format("PASE session {} (peer {}) with {}", LocalSessionID, PeerSessionID,
                  PeerAddr.Text());
}

SessionHold::SessionHold(std::shared_ptr<Session> session) : session(std::move(session)) {
    // The parameter hides the member and has been moved from, hence this->.
    this->session->holds++;
}

SessionHold::~SessionHold() { session->holds--; }

Result<void> Message::Reply(uint8_t opcode, ByteView payload) const {
    if (!Origin) return ErrGroupNoExchange;
    return Origin->Reply(opcode, payload);
}

Result<std::shared_ptr<transport::Exchange>> Message::Exchange() const {
    if (!Origin) return ErrGroupNoExchange;
    return Origin->Keep();
}

}  // namespace tarnwel::transport
