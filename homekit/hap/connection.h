#pragma once

#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>

#include "base/thread.h"
#include "base/wait.h"
#include "homekit/hap/server.h"
#include "homekit/pair/setup.h"
#include "homekit/pair/verify.h"
#include "platform/http/wire.h"
#include "platform/json/value.h"

namespace tarnwel::hap {

// One controller's connection: plain at first, encrypted from the moment that the controller has
// shown who it is.
//
// One thread reads requests and answers them, another writes events.
class connection {
public:
    connection(Server& server, std::unique_ptr<Stream> link);

    Result<void> start(std::shared_ptr<connection> self);
    void close();  // ends both threads soon
    void join();   // after close, or from where they have ended by themselves

    // Guarded by the server's mutex.
    std::optional<pair::Pairing> controller;
    secure::Secret shared;
    std::set<key> events;  // what it subscribed to

    Queue<std::shared_ptr<const std::string>> out{64};  // whole event messages

private:
    struct details;
    struct written;
    struct outcome;

    void serve();
    void writeEvents();

    // Each gives whether the connection goes on.
    bool answer(const http::Request& request);
    bool answerVerified(const http::Request& request);
    bool pairSetup(const std::string& body);
    bool pairVerify(const std::string& body);
    bool administer(const std::string& body);
    bool readCharacteristics(const http::Request& request);
    bool writeCharacteristics(const std::string& body);
    bool resource(const std::string& body);

    json::Value readOne(const key& name, const details& wanted, Status& status);
    outcome writeOne(const written& item);
    Result<Value> callDriver(Characteristic& characteristic, const Value& value, bool& answers);

    bool send(int status, std::string_view type = "", std::string body = "");
    bool sendStatus(int status, Status code);
    bool sendPairing(const Bytes& body);
    Result<void> write(const std::string& message);
    bool isVerified() const;

    Server& server;
    const std::shared_ptr<Stream> link;

    // The request thread's.
    std::shared_ptr<Stream> reader;
    http::ReadBuffer buffer;
    std::unique_ptr<pair::Setup> setup;
    std::unique_ptr<pair::Verify> verify;

    Mutex writing;  // held for one whole message; never together with the server's
    std::shared_ptr<Stream> writer GUARDED_BY(writing);

    Thread requests;
    Thread eventWriter;
};

// A whole message: nothing but the length, and the type when there is a body.
std::string message(std::string_view protocol, int status, std::string_view type, std::string body);

inline constexpr std::string_view hapJson = "application/hap+json";

}  // namespace tarnwel::hap
