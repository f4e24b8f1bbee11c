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

inline constexpr ErrorKind ErrClientLeft{"http: the client left"};

struct ServerOptions {
    size_t MaxHeadSize = 32 << 10;
    Duration IdleTime = std::chrono::seconds(120);  // between two requests
    Duration HeadTime = std::chrono::seconds(10);   // for a head; before it, for the handshake
    Duration BodyTime = std::chrono::minutes(10);   // large files arrive slowly
    Duration StallTime = std::chrono::seconds(30);  // but they must keep arriving
    Duration WriteTime = std::chrono::minutes(10);  // for an answer
    size_t MaxConnections = 256;  // beyond it, the one that keeps us waiting longest is closed
    tarnwel::Logf Logf = [](const std::string&) {};
};

// Answers HTTP/1.1 requests, with a thread for each connection.
//
// The handler gets a request as soon as its head has arrived. A Router, or the handler itself,
// reads the body (Request::ReadBody). If the body stays unread, the connection closes after the
// answer.
//
// Any thread may call it, but a handler must not close it.
class Server {
public:
    Server(const Context& context, Handler handler, ServerOptions options = {});
    ~Server();  // closes it

    // Accepts connections on a thread of its own until Close.
    void Listen(std::unique_ptr<net::TcpListener> listener);
    // Serves one connection: TCP, TLS or any other.
    void Serve(std::unique_ptr<Stream> stream);

    // Accepts no more requests and gives running handlers half a second to answer. Then it ends
    // their context, and returns when all threads have ended.
    void Close();

private:
    struct connection;
    struct door;
    class waiting;
    class leaveWatch;

    void accept(net::TcpListener& listener);
    bool makeRoom() REQUIRES(mutex);
    void run(connection& served);
    bool answerNext(connection& served, bool first);
    Result<Request> readHead(connection& served, RequestReader& reader, bool first);
    Result<std::string> readBody(connection& served, RequestReader& reader, size_t maxSize);
    Response answer(connection& served, RequestReader& reader, Request request);
    bool send(connection& served, const Response& response, std::string_view method);
    void refuse(connection& served, const Error& error);
    void discardRest(connection& served);
    void retire(connection& served);

    const Handler handler;
    const ServerOptions options;
    const Logf logShortage;  // for connections without a thread
    Scope answering;         // ends all work
    Scope reading;           // ends the waits for requests; part of `answering`

    Mutex mutex;
    Condition changed;
    bool closing GUARDED_BY(mutex) = false;
    std::vector<std::unique_ptr<door>> doors GUARDED_BY(mutex);
    std::map<connection*, std::unique_ptr<connection>> connections GUARDED_BY(mutex);
    std::unique_ptr<connection> retired GUARDED_BY(mutex);  // its thread is about to end
};

}  // namespace tarnwel::http
