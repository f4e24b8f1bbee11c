#include "platform/http/server.h"

#include <optional>
#include <system_error>

#include "base/log.h"
#include "base/text.h"
#include "platform/tls/connection.h"

namespace tarnwel::http {

using std::chrono::milliseconds;

struct Server::connection {
    std::unique_ptr<tarnwel::Stream> Stream;
    ReadBuffer Buffer;
    Thread Runner;

    // Set while the server waits for the client; both are guarded by the server's mutex.
    Scope* Waiting = nullptr;
    MonoTime Since;
};

// A time limit in which a client must send or receive something. It ends early when another client
// needs the place.
class Server::waiting : public Scope {
public:
    waiting(Server& server, connection& served, const Context& parent, Duration limit)
        : Scope(parent, limit), mutex(server.mutex), served(served) {
        const MutexLock lock(mutex);
        served.Waiting = this;
        served.Since = Time().Now().Mono;
        server.changed.NotifyAll();
    }
    ~waiting() {
        const MutexLock lock(mutex);
        served.Waiting = nullptr;
    }

    // The client is making progress, so its time limit starts again.
    void Renew(Duration limit) {
        SetLimit(limit);
        const MutexLock lock(mutex);
        served.Since = Time().Now().Mono;
    }

private:
    Mutex& mutex;
    connection& served;
};

// Ends a handler's context when its client hangs up. Only a read shows that, and a read needs a
// thread. So it starts only after the handler has run for a moment; most are done by then.
class Server::leaveWatch {
public:
    leaveWatch(connection& served, Scope& handling)
        : served(served),
          handling(handling),
          watching(handling),
          delay(std::in_place, handling.Time(), [this] { startThread(); }) {}
    ~leaveWatch() {
        delay.reset();  // waits for startThread
        watching.Cancel();
    }

    // Call this when the whole request has been read.
    void Begin() { delay->Set(milliseconds(100)); }

private:
    void startThread() {
        try {
            watcher = Thread("http watch", [this] { watch(); });
        } catch (const std::system_error&) {  // NOLINT: the handler then runs without this watch
        }
    }

    // Octets that arrive belong to the next request. They stay in the buffer, and the client is
    // still there.
    void watch() {
        const auto more = served.Buffer.Await(watching, *served.Stream);
        if (!more && !watching.Ended()) handling.Cancel(ErrClientLeft);
    }

    connection& served;
    Scope& handling;
    Scope watching;
    Thread watcher;
    std::optional<Timer> delay;
};

struct Server::door {
    std::unique_ptr<net::TcpListener> Listener;
    Thread Runner;
};

Server::Server(const Context& context, Handler handler, ServerOptions options)
    : handler(std::move(handler)),
      options(std::move(options)),
      logShortage(LogHourly(context.Time(), this->options.Logf)),
      answering(context),
      reading(static_cast<const Context&>(answering)) {}

Server::~Server() { Close(); }

void Server::Listen(std::unique_ptr<net::TcpListener> listener) {
    const MutexLock lock(mutex);
    if (closing) return;
    auto opened = std::make_unique<door>();
    opened->Listener = std::move(listener);
    opened->Runner = Thread("http accept", [this, &from = *opened->Listener] { accept(from); });
    doors.push_back(std::move(opened));
}

void Server::accept(net::TcpListener& listener) {
    while (true) {
        auto stream = listener.Accept(reading);
        if (stream) {
            Serve(*std::move(stream));
            continue;
        }
        if (!reading.Ended()) options.Logf("http: no more connections: {}", stream.error());
        return;
    }
}

void Server::Serve(std::unique_ptr<Stream> stream) {
    auto arrived = std::make_unique<connection>();
    arrived->Stream = std::move(stream);
    const auto hasRoom = [&]() REQUIRES(mutex) {
        return closing || connections.size() < options.MaxConnections || makeRoom();
    };
    const MutexLock lock(mutex);  // the thread can't retire before it is in the map
    if (!hasRoom()) {
        // In a burst of connections none may be waiting for its client yet, but soon some are.
        const Scope patience(reading, std::chrono::seconds(1));
        if (!changed.Wait(patience, mutex, hasRoom)) return;
    }
    if (closing) return;
    auto& served = *arrived;
    try {
        served.Runner = Thread("http", [this, &served] { run(served); });
    } catch (const std::system_error& error) {
        logShortage("http: couldn't start a thread for a connection: {}", error.what());
        return;
    }
    connections.emplace(&served, std::move(arrived));
}

// Closes the connection that has been waiting longest. So silent or stalled connections can't lock
// others out.
bool Server::makeRoom() {
    connection* longest = nullptr;
    for (const auto& [other, owned] : connections) {
        if (other->Waiting == nullptr) continue;
        if (longest == nullptr || other->Since < longest->Since) longest = other;
    }
    if (longest == nullptr) return false;
    std::exchange(longest->Waiting, nullptr)->Cancel(ErrTimeout);
    return true;
}

void Server::run(connection& served) {
    for (bool first = true; answerNext(served, first); first = false) {
    }
    served.Stream->Close();
    served.Stream.reset();
    retire(served);
}

// Nobody joins a thread as soon as it ends. So each thread leaves itself for the next one to join,
// and Close joins the last.
void Server::retire(connection& served) {
    std::unique_ptr<connection> before;
    {
        const MutexLock lock(mutex);
        before = std::exchange(retired, std::move(connections.at(&served)));
        connections.erase(&served);
    }
    changed.NotifyAll();
}

// Returns false when the connection must end.
bool Server::answerNext(connection& served, bool first) {
    RequestReader reader(*served.Stream, served.Buffer);
    auto request = readHead(served, reader, first);
    if (!request) {
        refuse(served, request.error());
        return false;
    }
    const auto method = request->Method;
    const bool asked = request->KeepAlive;
    auto response = answer(served, reader, *std::move(request));
    const bool more = asked && reader.Done() && !reading.Ended() &&
                      !SameIgnoringCase(response.Headers.Get("Connection"), "close");
    if (!more) response.Headers.Set("Connection", "close");
    const bool sent = send(served, response, method);
    if (response.AfterSent) RunCaught(options.Logf, "http", response.AfterSent);
    if (sent && !reader.Done()) discardRest(served);
    return sent && more;
}

Result<Request> Server::readHead(connection& served, RequestReader& reader, bool first) {
    waiting limited(*this, served, reading, first ? options.HeadTime : options.IdleTime);
    TRY(served.Buffer.Await(limited, *served.Stream));
    if (!first) limited.SetLimit(options.HeadTime);
    TRY(auto request, reader.ReadHead(limited, options.MaxHeadSize));
    request.Peer = served.Stream->Peer();
    const auto* const maybe = dynamic_cast<const tls::Connection*>(served.Stream.get());
    request.Secure = maybe != nullptr && maybe->Encrypted();
    return request;
}

Result<std::string> Server::readBody(connection& served, RequestReader& reader, size_t maxSize) {
    const Scope whole(reading, options.BodyTime);
    waiting silence(*this, served, whole, options.StallTime);
    const Limits limits{.Head = options.MaxHeadSize, .Body = maxSize, .SendContinue = true};
    return reader.ReadBody(silence, limits, [&] { silence.Renew(options.StallTime); });
}

Response Server::answer(connection& served, RequestReader& reader, Request request) {
    Scope handling(answering);
    leaveWatch watch(served, handling);
    bool fetched = false;
    if (reader.Done()) {
        watch.Begin();
    } else {
        request.FetchBody = [&](size_t maxSize) -> Result<std::string> {
            if (std::exchange(fetched, true)) return Error("http: the body was asked for twice");
            TRY(auto body, readBody(served, reader, maxSize));
            watch.Begin();
            return body;
        };
    }
    Response response;
    const auto handle = [&] { response = handler(handling, std::move(request)); };
    if (!RunCaught(options.Logf, "http", handle)) return {.Status = 500};
    return response;
}

bool Server::send(connection& served, const Response& response, std::string_view method) {
    const waiting limited(*this, served, answering, options.WriteTime);
    return WriteResponse(limited, *served.Stream, response, method).has_value();
}

// Answers what was wrong with a head, if the request had one.
void Server::refuse(connection& served, const Error& error) {
    const int status = Is(error, ErrMalformed) ? 400 : Is(error, ErrHeadTooLong) ? 431 : 0;
    if (status == 0) return;
    if (send(served, {.Status = status, .Headers = {{"Connection", "close"}}}, "GET")) {
        discardRest(served);
    }
}

// Reads what the client still sends; otherwise the system would drop our answer on its way. A
// browser reads no answer before its upload is complete.
void Server::discardRest(connection& served) {
    const Scope whole(reading, options.StallTime);
    waiting silence(*this, served, whole, milliseconds(500));
    Bytes rest(8 << 10);
    while (served.Stream->Read(silence, rest)) silence.SetLimit(milliseconds(500));
}

void Server::Close() {
    std::vector<std::unique_ptr<door>> closed;
    {
        const MutexLock lock(mutex);
        closing = true;
        closed.swap(doors);
    }
    reading.Cancel(ErrClosed);
    for (const auto& each : closed) each->Listener->Close();
    closed.clear();  // joins the accepting threads

    std::unique_ptr<connection> last;
    MutexLock lock(mutex);
    const auto allGone = [&]() REQUIRES(mutex) { return connections.empty(); };
    {
        const Scope grace(answering, milliseconds(500));
        changed.Wait(grace, mutex, allGone);
    }
    answering.Cancel(ErrClosed);
    changed.Wait(mutex, allGone);
    last = std::move(retired);
    lock.Unlock();
    last.reset();
}

}  // namespace tarnwel::http
