#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <optional>
#include <string_view>

#include "base/bytes.h"
#include "base/clock.h"
#include "base/result.h"
#include "platform/crypto/random.h"
#include "platform/net/address.h"

// STUN messages (RFC 8489), with the methods and attributes of ICE (RFC 8445) and TURN (RFC 8656).
namespace tarnwel::stun {

inline constexpr ErrorKind ErrMalformed{"stun: malformed message"};

inline constexpr size_t HeaderSize = 20;

enum class Method : uint16_t {
    Binding = 1,
    Allocate = 3,
    Refresh = 4,
    Send = 6,
    Data = 7,
    ChannelBind = 9,
};

enum class Class : uint8_t { Request, Indication, Success, Failure };

enum class Attribute : uint16_t {
    Username = 0x0006,
    MessageIntegrity = 0x0008,
    ErrorCode = 0x0009,
    ChannelNumber = 0x000c,
    Lifetime = 0x000d,
    PeerAddress = 0x0012,
    Data = 0x0013,
    Realm = 0x0014,
    Nonce = 0x0015,
    RelayedAddress = 0x0016,
    RequestedTransport = 0x0019,
    MappedAddress = 0x0020,  // all three addresses in their XOR form
    Priority = 0x0024,
    UseCandidate = 0x0025,
    Fingerprint = 0x8028,
    Controlled = 0x8029,
    Controlling = 0x802a,
};

inline constexpr int CodeUnauthenticated = 401;
inline constexpr int CodeStaleNonce = 438;
inline constexpr int CodeRoleConflict = 487;

using TransactionID = std::array<uint8_t, 12>;
TransactionID NewTransactionID(crypto::Random& random);

// Whether a datagram looks like STUN, on a port that is shared with DTLS and RTP (RFC 7983).
inline bool IsMessage(ByteView datagram) { return !datagram.empty() && datagram[0] < 4; }

// A received message. It only points to its octets.
class Message {
public:
    // Checks the fingerprint, if there is one.
    static Result<Message> Parse(ByteView octets);

    stun::Method Method{};
    stun::Class Class{};
    TransactionID ID{};

    bool IsResponse() const { return Class == Class::Success || Class == Class::Failure; }
    bool SignedWith(ByteView key) const;

    // Returns the first attribute of its kind. Attributes after the signature are not covered by
    // it, so they are never found.
    std::optional<ByteView> Find(Attribute attribute) const;
    std::string_view Text(Attribute attribute) const;  // empty when there is none
    std::optional<net::Endpoint> Address(Attribute attribute) const;
    int ErrorCode() const;  // 0 when there is none

    template <class T>
    std::optional<T> Number(Attribute attribute) const {
        const auto value = Find(attribute);
        if (!value || value->size() != sizeof(T)) return std::nullopt;
        return ReadBig<T>(*value);
    }

private:
    ByteView covered;  // from the header up to the signature, or to the end
    ByteView signature;
};

class Writer {
public:
    Writer(Method method, Class kind, const TransactionID& id);

    Writer& Add(Attribute attribute, ByteView value = {});
    Writer& AddAddress(Attribute attribute, const net::Endpoint& address);
    Writer& AddError(int code, std::string_view reason);

    template <class T>
    Writer& AddNumber(Attribute attribute, T number) {
        Bytes value;
        AppendBig(value, number);
        return Add(attribute, value);
    }

    // Signs the message, unless the key is empty, and adds the fingerprint.
    Bytes Finish(ByteView key = {});

private:
    Bytes octets;
};

// The key for a user name and password of a server (section 9.2.2).
Bytes LongTermKey(std::string_view username, std::string_view realm, std::string_view password);

// A request that waits for its response. It is sent again after `interval`, then after twice as
// long each time (RFC 8489, section 6.2.1).
class Transaction {
public:
    // The request is due at once. TCP loses nothing, so there `interval` is the same as `timeout`.
    Transaction(const TransactionID& id, Bytes request, MonoTime now, Duration interval,
                Duration timeout)
        : id(id), request(std::move(request)), next(now), end(now + timeout), interval(interval) {}

    bool AnsweredBy(const Message& message) const {
        return message.IsResponse() && message.ID == id;
    }
    bool TimedOut(MonoTime now) const { return now >= end; }
    MonoTime Due() const { return std::min(next, end); }

    // Returns the request if it must be sent now, else nothing.
    ByteView TakeDue(MonoTime now) {
        if (now < next || TimedOut(now)) return {};
        next = now + interval;
        if (interval < maxDoubled) interval *= 2;
        return request;
    }
    void Hurry(MonoTime now) { next = now; }

private:
    static constexpr Duration maxDoubled = std::chrono::seconds(1);

    TransactionID id;
    Bytes request;
    MonoTime next;
    MonoTime end;
    Duration interval;
};

}  // namespace tarnwel::stun
