#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>

#include "media/stun/message.h"

// The client of a relay (TURN, RFC 8656).
namespace tarnwel::turn {

struct Credentials {
    std::string Username;
    std::string Password;
};

// A peer's datagram to the relayed address. It points into the server's message.
struct Delivery {
    net::Endpoint From;
    ByteView Octets;
};

// For TCP and TLS: the size of the message that begins with these octets, with its padding.
inline constexpr size_t FrameHeadSize = 4;
size_t FrameSize(ByteView head);

// An address on a server. Through it datagrams reach peers that can't be reached directly.
//
// The server refuses the first request with a realm and a nonce; all later ones are signed. Each
// peer gets a channel, which also permits it to send to us. The allocation and the channels expire
// unless they are refreshed. So each is a lease: a request that is repeated before its time is
// over.
//
// It has no socket and no timer: pass it the server's messages, and call Tick when that is Due. Not
// thread-safe.
class Allocation {
public:
    enum class State : uint8_t { Pending, Ready, Lost };

    struct Options {
        turn::Credentials Credentials;
        bool OverStream = false;
        std::function<void(ByteView)> Send;  // to the server
    };

    Allocation(const Clock& clock, crypto::Random& random, Options options);

    State Status() const { return state; }
    const net::Endpoint& Relayed() const { return relayed; }  // valid once it is ready
    const net::Endpoint& Mapped() const { return mapped; }    // our address as the server sees it

    std::optional<Delivery> Receive(ByteView message);
    void SendTo(const net::Endpoint& peer, ByteView octets);
    void Tick();
    MonoTime Due() const;
    // Gives up the relayed address, without waiting for the answer.
    void Release();

private:
    struct lease {
        MonoTime renewAt;
        std::optional<stun::Transaction> request;
        int challenges = 0;  // since its last success
    };
    struct channel : lease {
        uint16_t number = 0;
        bool bound = false;
    };

    template <class Describe>
    void renew(lease& what, stun::Method method, Describe describe);
    Bytes sign(stun::Writer& request) const;
    void takeResponse(const stun::Message& response);
    bool granted(lease& what, const stun::Message& response);
    void takeAllocation(const stun::Message& response);
    std::optional<Delivery> readChannelData(ByteView message) const;

    const Clock& clock;
    crypto::Random& random;
    const Options options;

    State state = State::Pending;
    std::string realm;
    std::string nonce;
    Bytes key;  // empty until the server has asked for a signature
    net::Endpoint relayed;
    net::Endpoint mapped;
    lease own;
    MonoTime expiry;
    std::map<net::Endpoint, channel> channels;
    Bytes frame;  // reused for each datagram
};

}  // namespace tarnwel::turn
