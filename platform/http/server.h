#pragma once

#include <chrono>
#include <map>
#include <memory>
#include <vector>

#include "base/log.h"
#include "base/mutex.h"
#include "base/thread.h"
#include "platform/http/router.h"
#include "platform/http/wire.h"
#include "platform/net/tcp.h"

namespace tarnwel::http {

struct ServerOptions {
    http::Limits Limits;
    Duration HeadTime = std::chrono::seconds(10);  // from a request's first octet to its body
    Duration BodyTime = std::chrono::seconds(60);
    Duration IdleTime = std::chrono::seconds(120);  // between two requests
    Duration WriteTime = std::chrono::seconds(60);
    size_t MostConnections = 256;  // more are closed at once
    tarnwel::Logf Logf;            // for handlers that crash; may be empty
};

// Answers HTTP/1.1 requests, on a thread for each connection.
//
// Any thread may call it. The destructor closes it.
class Server {
public:
    Server(const Context& context, Handler handler, ServerOptions options = {});
    ~Server();

    // Accepts on a thread of its own until Close.
    void Listen(std::unique_ptr<net::TcpListener> listener);
    // Serves one connection: TCP, TLS or any other.
    void Serve(std::unique_ptr<Stream> stream);

    // Takes no more, gives running handlers half a second to answer, ends their context and waits
    // for all threads.
    void Close();

private:
    struct connection;

    void accept(net::TcpListener& listener);
    void run(connection& served);
    bool answerNext(connection& served, bool first);
    void retire(connection& served);

    const Handler handler;
    const ServerOptions options;
    Scope life;

    Mutex mutex;
    Condition changed;
    bool closing GUARDED_BY(mutex) = false;
    std::vector<std::unique_ptr<net::TcpListener>> listeners GUARDED_BY(mutex);
    std::vector<Thread> accepting GUARDED_BY(mutex);
    std::map<connection*, std::unique_ptr<connection>> connections GUARDED_BY(mutex);
    std::unique_ptr<connection> retired GUARDED_BY(mutex);  // its thread is about to end
};

}  // namespace tarnwel::http
