#pragma once

#include <functional>
#include <list>
#include <memory>
#include <optional>
#include <string>

#include "base/log.h"
#include "base/threads.h"
#include "homekit/hap/accessory.h"
#include "homekit/hds/conn.h"
#include "platform/net/tcp.h"

namespace tarnwel::hds {

// All are optional. Handle and Closed run on the connection's thread, with no lock held.
struct ServerOptions {
    // Default: all addresses, and a port that the system chooses.
    std::function<Result<std::unique_ptr<net::TcpListener>>()> Listen = {};
    std::function<void(const ConnPtr&, const Message&)> Handle = {};  // events and requests
    std::function<void(const ConnPtr&)> Closed = {};
    tarnwel::Logf Logf = [](const std::string&) {};
};

// The data streams of one camera.
//
// A hub requests a stream by a write over its HomeKit session, and gets a port and a salt. Then it
// has 10 s to connect and send a hello. The key that opens this first frame identifies the hub.
// Each of these steps has room for 16; a newcomer replaces one of the hub that holds the most.
//
// Any thread may call it. The destructor closes it and waits for its threads.
class Server {
public:
    struct Invitation {
        Bytes Salt;
        uint16_t Port = 0;
    };

    Server(Clock& clock, ServerOptions options);  // `clock` must outlive it and its connections
    ~Server();

    // The service to publish. Writes to it call Setup, so the server must outlive the publication.
    hap::ServicePtr Service();
    Result<hap::Value> Setup(const hap::Value& written, const hap::Session& session);
    // Expects a connection of this controller, and begins to listen if necessary.
    Result<Invitation> Prepare(const hap::Session& session, ByteView controllerSalt);

    // Ends the listener and every connection, without waiting. The next Prepare listens again.
    void Close();

private:
    struct listening;
    struct prepared {
        std::string controller;
        Context pairing;
        StreamKeys keys;
        MonoTime expires;
    };
    struct claimed {
        prepared session;
        Bytes payload;
    };

    Result<void> listen() REQUIRES(mutex);
    void accept(listening& on);
    ConnPtr bind(const Context& context, const Context& waiting,
                 const std::shared_ptr<Stream>& link);
    std::optional<claimed> claim(const frame& first);
    void serve(const ConnPtr& conn);
    void takePlace(const ConnPtr& conn);

    Clock& clock;
    const ServerOptions options;
    const Logf logStranger;  // for lines that anybody can cause

    Mutex mutex;
    std::shared_ptr<listening> current GUARDED_BY(mutex);
    std::list<prepared> pending GUARDED_BY(mutex);  // oldest first
    std::list<ConnPtr> served GUARDED_BY(mutex);    // likewise

    Threads threads;  // one for the listener and one for each connection
};

Bytes SupportedConfiguration();  // only TCP

}  // namespace tarnwel::hds
