#pragma once

#include <algorithm>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>

#include "base/wait.h"
#include "homekit/hap/database.h"
#include "homekit/hap/server.h"
#include "homekit/pair/pairing.h"
#include "platform/http/wire.h"
#include "platform/json/value.h"

namespace tarnwel::hap {

// The events that a connection still has to send. Not thread-safe.
//
// Its length is limited, but no value is lost: when too many messages wait, a value is noted by its
// name alone and read when its turn comes. Then the controller misses only the values in between.
class eventQueue {
public:
    static constexpr size_t maxMessages = 64;

    using text = std::shared_ptr<const std::string>;  // a message, shared by all subscribers
    struct event {
        key name;
        text message;  // null: read the value
    };

    void addValue(const key& name, const text& message) {
        const auto isNoted = [&](const event& one) { return !one.message && one.name == name; };
        if (std::ranges::any_of(waiting, isNoted)) return;
        waiting.push_back({name, isFull() ? nullptr : message});
    }

    // A button's press can't be read later. False when there is no room.
    bool addPress(const key& name, const text& message) {
        if (isFull()) return false;
        waiting.push_back({name, message});
        return true;
    }

    std::optional<event> take() {
        if (waiting.empty()) return std::nullopt;
        const auto first = std::move(waiting.front());
        waiting.pop_front();
        return first;
    }

private:
    bool isFull() const { return waiting.size() >= maxMessages; }

    std::deque<event> waiting;
};

// One controller's connection. At first it is unencrypted and unverified; after pair-verify it is
// encrypted.
//
// One thread reads requests and answers them. After pair-verify a second one writes events. Only
// `readOne` and `writeBatch` also run on other threads, while the first one waits.
class connection : public std::enable_shared_from_this<connection> {
public:
    connection(Server& server, std::unique_ptr<Stream> link);

    void answerRequests();  // the first thread
    void close();           // ends both threads soon

    // Guarded by the server's mutex. Only the first thread changes them, so it reads them without.
    std::optional<pair::Pairing> controller;
    std::optional<Context> pairing;  // the controller's; see Session::Paired
    std::set<key> events;            // its subscriptions
    std::set<key> refused;           // it couldn't read these, and hears when it can
    const std::string& peer() const { return address; }
    // The client that this connection counts against: the controller, or the peer's address while
    // it is unverified.
    std::string_view holder() const { return controller ? controller->ID : address; }

    eventQueue unsent;  // guarded by the server's mutex
    Signal hasUnsent;

private:
    struct details;
    struct written;
    struct step;

    void writeEvents();
    eventQueue::text nextEvent();  // null when the connection has ended

    // Each returns whether the connection continues.
    bool answer(const http::Request& request);
    bool pairSetup(const std::string& body);
    bool endSetup(const pair::Setup& ended, const pair::Step& last);
    bool pairVerify(const std::string& body);
    bool beginSession(const pair::Keys& keys);
    bool administer(const std::string& body);
    bool readCharacteristics(const http::Request& request);
    bool writeCharacteristics(const std::string& body);
    bool resource(const std::string& body);

    Status readOne(const key& name, const details& wanted, json::Value& item);
    step prepare(const written& item);
    void subscribe(const key& name, bool wanted);
    bool callDrivers(std::vector<std::function<void()>> calls);
    void writeBatch(const std::vector<step*>& batch) const;
    bool answerWrites(const std::vector<step>& steps);

    bool send(int status, std::string_view type = "", std::string_view body = "");
    bool sendAccessories();
    bool sendStatus(int status, Status code);
    bool sendPairing(const Bytes& body);
    bool write(const std::string& message);
    void logUnsaved(const std::optional<Error>& error) const;

    Server& server;
    const std::shared_ptr<Stream> link;
    const std::string address;  // without the port
    Scope life;                 // has a time limit until pair-verify

    // For the first thread. The second one only writes to `session`, which is set before it starts.
    http::ReadBuffer buffer;
    std::unique_ptr<pair::Setup> setup;
    std::unique_ptr<pair::Verify> verify;
    std::unique_ptr<secure::Conn> session;
    secure::Secret shared;
    std::map<key, Value> answers;  // of characteristics that answer each writer
};

}  // namespace tarnwel::hap
