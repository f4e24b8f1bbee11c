#pragma once

#include <compare>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>

#include "matter/message/counter.h"
#include "matter/message/header.h"
#include "matter/transport/environment.h"

namespace tarnwel::transport {

class conversation;
class messenger;
struct negotiation;
struct peer;

// Whether the message is of the protocol that opens and closes sessions.
bool isSecureChannel(const message::ProtocolHeader& header);

struct exchangeKey {
    uint16_t id = 0;
    bool mine = false;  // this node opened it

    auto operator<=>(const exchangeKey&) const = default;
};

// The one message of an exchange that the peer is still to acknowledge.
struct unacknowledged {
    uint32_t counter = 0;
    Bytes datagram;
    int resends = 0;
    bool answered = false;  // the peer has sent a message of its own since

    message::ProtocolHeader header;  // both for the trace alone
    Bytes payload;
};

// It is open until finished or ended. Then it is closing: nobody sends on it any more, and it waits
// for the last acknowledgements. When there are none to come it leaves its peer's table.
struct exchange : std::enable_shared_from_this<exchange> {
    exchange(messenger& messages, peer& with, exchangeKey key);
    ~exchange();

    peer& with;
    const exchangeKey key;
    bool closing = false;

    std::optional<uint32_t> pendingAck;  // a received message
    alarm ackAlarm;
    std::optional<unacknowledged> sent;
    alarm resendAlarm;

    // On a session: whether it was kept open for more messages, and who reads them.
    bool kept = false;
    std::weak_ptr<conversation> keeper;

    // Before there is a session.
    std::unique_ptr<transport::negotiation> negotiation;
};

// The other side of a secure session, or of handshakes that shall lead to one.
struct peer {
    virtual ~peer() = default;

    struct framed {
        Bytes datagram;
        uint32_t counter;
    };
    virtual Result<framed> frame(const message::ProtocolHeader& header, ByteView payload) = 0;

    // A new message has come on the exchange.
    virtual void receive(exchange& on, const message::ProtocolHeader& header, Bytes payload) = 0;
    // The exchange ends before its time: whoever waits on it is to be told.
    virtual void failed(exchange& on, const Error& why) = 0;
    // An exchange has left the table.
    virtual void left() {}
    // The session's local ID; the messages of handshakes are not traced.
    virtual std::optional<uint16_t> tracedAs() const { return {}; }

    net::Endpoint addr;
    net::Address local;  // this node's address that the peer writes to; none: it hasn't yet
    std::optional<MonoTime> heard;  // when its last message came
    std::optional<pase::SessionParams> params;
    message::PeerCounter received;
    std::map<exchangeKey, std::shared_ptr<exchange>> exchanges;
};

// A message that was received, open and with its counter checked.
struct arrival {
    net::Endpoint from;
    net::Address to;
    uint32_t counter = 0;
    bool duplicate = false;
    message::ProtocolHeader header;
    Bytes payload;
};

// What becomes of an exchange's last messages when it ends before its time.
enum class unfinished : uint8_t {
    Delivered,     // what was sent is repeated until it arrives
    Acknowledged,  // only what was received is: the peer will hear no more
    Dropped,       // nothing is sent any more, not even that
};

// Sends messages again until they are acknowledged, acknowledges those of the peers, and keeps the
// exchanges to which they belong.
//
// An exchange that ends during a step of the event loop can be used until the step's end.
class messenger {
public:
    explicit messenger(environment& around) : around(around) {}

    void receive(peer& from, arrival message);

    Result<exchange*> open(peer& with);  // with an ID of its own

    // Reliably. An acknowledgement that is due goes along.
    Result<void> send(exchange& on, uint16_t protocolID, uint8_t opcode, ByteView payload);
    // A message that opens an exchange and expects neither an answer nor an acknowledgement.
    void tell(peer& to, uint16_t protocolID, uint8_t opcode, ByteView payload);

    void acknowledge(exchange& on);  // what is due, at once and alone
    void finish(exchange& on);       // nobody will send on it any more
    // Before its time, of which whoever waits for a message is told.
    void end(exchange& on, const Error& why, unfinished rest);

private:
    friend struct exchange;

    void acknowledged(peer& by, uint32_t counter);
    void sendAck(peer& to, exchangeKey on, uint32_t counter);
    void leaveIfDone(exchange& on);
    void startResending(exchange& on);
    void resend(exchange& on);
    void write(const peer& to, ByteView datagram);
    void trace(const peer& with, const message::ProtocolHeader& header, ByteView payload,
               TraceEvent event);
    uint16_t freeID(const peer& with);

    environment& around;
};

}  // namespace tarnwel::transport
