#pragma once

#include <compare>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "base/guesses.h"
#include "base/wait.h"
#include "matter/transport/messenger.h"
#include "matter/transport/sessions.h"

namespace tarnwel::transport {

// Makes handshakes to answer other nodes.
class answerer {
public:
    virtual ~answerer() = default;
    // Whether this node currently answers an exchange that begins with this message.
    virtual bool answers(uint8_t opcode) const = 0;
    // `sessionID` is for the new session.
    virtual std::unique_ptr<pase::Handshake> answer(uint8_t opcode, uint16_t sessionID) = 0;
};

// Gives the new session to the caller that waits for it: a queue of one.
using sessionPromise = std::shared_ptr<Queue<Result<std::shared_ptr<Session>>>>;

// A handshake with its exchange.
struct negotiation {
    std::unique_ptr<pase::Handshake> machine;
    sessionIDs::taken id;   // for the new session
    sessionPromise opener;  // null when the peer began
    MonoTime lastMessage;   // when the peer's last message came
    std::string guesser;    // the device that tries a passcode; empty if its address is unproved
    alarm silence;
};

// Handles unencrypted messages: the handshakes, until they have led to sessions or failed.
class handshakes {
public:
    // Either may be empty.
    struct hooks {
        std::function<void(const std::shared_ptr<Session>&)> onSession;  // as in Config
        std::function<void(const sigma::Resumption&)> onResumption;
    };

    handshakes(sharedState& shared, messenger& messages, transport::sessions& sessions,
               answerer& self, hooks tell);

    // `rest` is the datagram after its header.
    void receive(const message::Header& header, ByteView rest, const net::Endpoint& from,
                 const net::Address& to);

    // Begins a handshake with a peer. `make` gets the new session's ID.
    using maker = std::function<std::unique_ptr<pase::Handshake>(uint16_t sessionID)>;
    Result<std::weak_ptr<exchangeState>> open(const net::Endpoint& to, const maker& make,
                                              const sessionPromise& opener);

    void tidy();    // at the end of each step
    void endAll();  // because the node closes

private:
    // Both sides identify the peer that began by a random number that it chose.
    struct key {
        uint64_t beginner = 0;
        bool mine = false;  // this node began
        auto operator<=>(const key&) const = default;
    };
    struct clearPeer;

    bool begins(const message::ProtocolHeader& header) const;
    clearPeer* find(key who, uint32_t number);
    clearPeer& addPeer(key who, const net::Endpoint& at);
    bool makeRoom(const exchangeState& newcomer);
    void step(exchangeState& on, const message::ProtocolHeader& header, ByteView payload);
    bool admitGuess(exchangeState& on);
    void answer(exchangeState& on, const message::ProtocolHeader& header);
    void negotiate(exchangeState& on, std::unique_ptr<pase::Handshake> machine,
                   sessionIDs::taken id, sessionPromise opener);
    void establish(exchangeState& on, const pase::Session& agreed);
    void end(exchangeState& on, const Result<std::shared_ptr<Session>>& outcome);
    void fail(exchangeState& on, const Error& why, unfinished rest);
    void leave(exchangeState& on);  // because nothing more comes

    sharedState& shared;
    messenger& messages;
    transport::sessions& sessions;
    answerer& self;
    const hooks tell;

    Guesses passcodes;
    std::map<key, std::shared_ptr<clearPeer>> table;
    std::vector<key> emptied;  // peers that had no exchange left at some moment of this step
    // The last peers that got a session. They may repeat a message if our acknowledgement was lost.
    std::deque<std::shared_ptr<clearPeer>> finished;
};

}  // namespace tarnwel::transport
