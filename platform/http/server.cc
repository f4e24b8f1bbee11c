#include "platform/http/server.h"

#include <system_error>

#include "base/text.h"
#include "platform/tls/connection.h"

namespace tarnwel::http {

using std::chrono::milliseconds;

struct Server::connection {
    std::unique_ptr<tarnwel::Stream> Stream;
    ReadBuffer Buffer;
    Thread Runner;

    // While it waits for the client; both guarded by the server's mutex.
    Scope* Waiting = nullptr;
    MonoTime Since;
};

// A time in which a client sends or takes something. It ends early when the place is needed.
class Server::waiting : public Scope {
public:
    waiting(Server& server, connection& served, const Context& parent, Duration limit)
        : Scope(parent, limit), mutex(server.mutex), served(served) {
        const MutexLock lock(mutex);
        served.Waiting = this;
        served.Since = Time().Now().Mono;
    }
    ~waiting() {
        const MutexLock lock(mutex);
        served.Waiting = nullptr;
    }

private:
    Mutex& mutex;
    connection& served;
};

struct Server::door {
    std::unique_ptr<net::TcpListener> Listener;
    Thread Runner;
};

Server::Server(const Context& context, Handler handler, ServerOptions options)
    : handler(std::move(handler)),
      options(std::move(options)),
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
        if (!reading.Ended()) log(Format("http: no more connections: {}", stream.error()));
        return;
    }
}

void Server::Serve(std::unique_ptr<Stream> stream) {
    auto arrived = std::make_unique<connection>();
    arrived->Stream = std::move(stream);
    const MutexLock lock(mutex);  // the thread can't retire before it is known
    if (closing || (connections.size() >= options.MaxConnections && !makeRoom())) return;
    auto& served = *arrived;
    try {
        served.Runner = Thread("http", [this, &served] { run(served); });
    } catch (const std::system_error& error) {
        log(Format("http: no thread for a connection: {}", error.what()));
        return;
    }
    connections.emplace(&served, std::move(arrived));
}

// So nobody locks others out with connections that are silent or stall halfway.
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

// Nobody joins a thread at once when it ends. So each leaves itself behind for the next one to
// join, and Close takes the last.
void Server::retire(connection& served) {
    std::unique_ptr<connection> before;
    {
        const MutexLock lock(mutex);
        before = std::exchange(retired, std::move(connections.at(&served)));
        connections.erase(&served);
    }
    changed.NotifyAll();
}

// False when the connection is to end.
bool Server::answerNext(connection& served, bool first) {
    auto request = read(served, first);
    if (!request) {
        refuse(served, request.error());
        return false;
    }
    const auto method = request->Method;
    const bool asked = request->KeepAlive;
    auto response = answer(*std::move(request));
    const bool more =
        asked && !reading.Ended() && !SameIgnoringCase(response.Headers.Get("Connection"), "close");
    if (!more) response.Headers.Set("Connection", "close");
    const waiting limited(*this, served, answering, options.WriteTime);
    return WriteResponse(limited, *served.Stream, response, method) && more;
}

Result<Request> Server::read(connection& served, bool first) {
    waiting limited(*this, served, reading, first ? options.HeadTime : options.IdleTime);
    TRY(served.Buffer.Await(limited, *served.Stream));
    if (!first) limited.SetLimit(options.HeadTime);
    auto limits = options.Limits;
    limits.BodyOf = [&](const Request& head) {
        limited.SetLimit(options.BodyTime);
        return options.Limits.BodyOf ? options.Limits.BodyOf(head) : options.Limits.Body;
    };
    TRY(auto request, ReadRequest(limited, *served.Stream, served.Buffer, limits));
    request.Peer = served.Stream->Peer();
    const auto* const maybe = dynamic_cast<const tls::Connection*>(served.Stream.get());
    request.Secure = maybe != nullptr && maybe->Encrypted();
    return request;
}

Response Server::answer(Request request) {
    Response response;
    const auto work = [&] { response = handler(answering, std::move(request)); };
    if (!RunCaught([this](const std::string& line) { log(line); }, "http", work)) {
        response = {};
        response.Status = 500;
    }
    return response;
}

// Says what was wrong with a request, if it was one.
void Server::refuse(connection& served, const Error& error) {
    Response response;
    response.Status = Is(error, ErrMalformed)     ? 400
                      : Is(error, ErrBodyTooLong) ? 413
                      : Is(error, ErrHeadTooLong) ? 431
                                                  : 0;
    if (response.Status == 0) return;
    response.Headers.Add("Connection", "close");
    const waiting limited(*this, served, reading, milliseconds(500));
    if (!WriteResponse(limited, *served.Stream, response)) return;
    // What the client still sends has to be taken, or the system would drop the answer on its way.
    Bytes rest(8 << 10);
    while (served.Stream->Read(limited, rest)) {
    }
}

void Server::log(const std::string& line) const {
    if (options.Logf) options.Logf(line);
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
