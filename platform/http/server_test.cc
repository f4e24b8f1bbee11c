/*
 * Runs a Server with small handlers and looks at it from the client's end, over pairs of streams
 * in memory and, in the last test, over TCP and TLS on loopback. The fixture's Clock drives the
 * server's time limits and moves when a test advances it, so long limits pass quickly. NextAnswer
 * and some tests wait with a limit in real time, so that a missing answer fails instead of
 * hanging. Several tests first wait for a sign that the server has reached a certain point,
 * because advancing the clock earlier would miss a timer that isn't set yet.
 */
#include "platform/http/server.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <stdexcept>

#include "base/text.h"
#include "base/wait.h"
#include "platform/tls/connection.h"
#include "tests/kit/certificate.h"
#include "tests/kit/clock.h"
#include "tests/kit/log.h"
#include "tests/kit/octets.h"
#include "tests/kit/stream.h"
#include "tests/kit/threads.h"

namespace tarnwel::http {
namespace {

using namespace std::chrono_literals;

Response answerText(std::string text) {
    Response response;
    response.Headers = {{"Content-Type", "text/plain"}};
    response.Body = std::move(text);
    return response;
}

Response echo(const Context&, Request request) {
    if (const auto read = request.ReadBody(4); !read) return BodyRefused(read.error());
    if (request.Target == "/crash") throw std::runtime_error("no lamp");
    return answerText(request.Method + " " + request.Target + " " + request.Body);
}

std::string readToEnd(const Context& context, Stream& from) {
    std::string text;
    Bytes piece(4096);
    while (const auto count = from.Read(context, piece)) text += AsText({piece.data(), *count});
    return text;
}

struct HttpServer : testing::Test {
    kit::FakeClock Clock;
    Context Root = Context::Root(Clock);

    // A client that has already sent these octets.
    std::unique_ptr<Stream> Connect(Server& server, std::string_view sent) {
        auto ends = kit::MemoryStream::Pair();
        EXPECT_TRUE(ends.first->Write(Root, AsBytes(sent)));
        server.Serve(std::move(ends.second));
        return std::move(ends.first);
    }

    // Returns "200 OK", with ", close" if it is the last answer. The limit is in real time.
    static std::string NextAnswer(Stream& client) {
        SystemClock real;
        // Octets read past this answer are lost with the buffer. So call it again on the same
        // stream only if the next answer can't have been sent yet.
        ReadBuffer buffer;
        const auto answer = ReadResponse(Scope(Context::Root(real), 30s), client, buffer);
        if (!answer) return answer.error().Text();
        // The server sets this header only to say "close", and the handlers used here don't set
        // it, so its presence is enough.
        return answer->StatusText() + (answer->Headers.Has("Connection") ? ", close" : "");
    }
};

TEST_F(HttpServer, AnswersOneRequestAfterTheOther) {
    ServerOptions options;
    options.MaxHeadSize = 200;
    kit::Log log;
    options.Logf = log.Print();
    Server server(Root, echo, options);
    const std::string last = "GET /z HTTP/1.1\r\nConnection: close\r\n\r\n";
    const std::string lastAnswer =
        "HTTP/1.1 200 OK\r\nContent-Type: text/plain\r\nConnection: close\r\n"
        "Content-Length: 7\r\n\r\nGET /z ";
    // A following `last` shows that the connection is still usable. The body of five octets
    // exceeds echo's limit of four and stays unread, so the 413 closes the connection and `last`
    // gets no answer. HEAD keeps the length of "HEAD /a ", 8, without the body.
    const struct {
        std::string sent;
        std::string want;
    } cases[] = {
        {"PUT /a HTTP/1.1\r\nContent-Length: 2\r\n\r\nhi" + last,
         "HTTP/1.1 200 OK\r\nContent-Type: text/plain\r\nContent-Length: 9\r\n\r\nPUT /a hi" +
             lastAnswer},
        {"HEAD /a HTTP/1.1\r\n\r\n" + last,
         "HTTP/1.1 200 OK\r\nContent-Type: text/plain\r\nContent-Length: 8\r\n\r\n" + lastAnswer},
        {"GET /crash HTTP/1.1\r\n\r\n" + last,
         "HTTP/1.1 500 Internal Server Error\r\nContent-Length: 0\r\n\r\n" + lastAnswer},
        {"PUT /a HTTP/1.1\r\nContent-Length: 5\r\n\r\nabcde" + last,
         "HTTP/1.1 413 Request Entity Too Large\r\nContent-Type: text/plain; charset=utf-8\r\n"
         "Connection: close\r\nContent-Length: 29\r\n\r\n413 Request Entity Too Large\n"},
        {"GET /" + std::string(300, 'a') + " HTTP/1.1\r\n\r\n",
         "HTTP/1.1 431 Request Header Fields Too Large\r\nConnection: close\r\n"
         "Content-Length: 0\r\n\r\n"},
        {"nonsense\r\n\r\n",
         "HTTP/1.1 400 Bad Request\r\nConnection: close\r\nContent-Length: 0\r\n\r\n"},
    };
    for (const auto& c : cases) {
        auto ends = kit::MemoryStream::Pair();
        server.Serve(std::move(ends.second));
        ASSERT_TRUE(ends.first->Write(Root, AsBytes(c.sent)));
        std::string got(c.want.size(), ' ');
        const std::span into(reinterpret_cast<uint8_t*>(got.data()), got.size());
        ASSERT_TRUE(ReadFull(Root, *ends.first, into)) << c.sent;
        EXPECT_EQ(got, c.want);
    }
    // The crash is logged before its 500 is sent, so the line is here once that answer was read.
    // Refused requests log nothing.
    EXPECT_EQ(log.Text(), "http: crashed: no lamp\n");
}

TEST_F(HttpServer, WithoutThreadsItDropsConnectionsAndLogsOneOfThem) {
    kit::Log log;
    Server server(Root, echo, {.Logf = log.Print()});
    kit::WithoutThreads([&] {
        for (int i = 0; i < 100; i++) Connect(server, "GET / HTTP/1.1\r\n\r\n");
    });
    // The clock stands still, so the hundred failures fall in the same hour and give one line.
    // None of them took a place, as a connection enters the server's map only after its thread has
    // started.
    EXPECT_EQ(log.Count("http: couldn't start a thread for a connection"), 1U);
    EXPECT_EQ(NextAnswer(*Connect(server, "GET / HTTP/1.1\r\n\r\n")), "200 OK");
}

TEST_F(HttpServer, DropsClientsThatKeepItWaiting) {
    // The cases stop at different waits of the server: HeadTime for a first head that is missing
    // or incomplete, StallTime within a body, IdleTime after an answer.
    const struct {
        const char* name;
        const char* sent;
        Duration after;
    } cases[] = {
        {"nothing sent", "", 10s},
        {"half a head", "GET / HT", 10s},
        {"half a body", "PUT / HTTP/1.1\r\nContent-Length: 2\r\n\r\na", 30s},
        {"nothing more to ask", "GET / HTTP/1.1\r\n\r\n", 120s},
    };
    for (const auto& c : cases) {
        Server server(Root, echo);
        auto ends = kit::MemoryStream::Pair();
        server.Serve(std::move(ends.second));
        ASSERT_TRUE(ends.first->Write(Root, AsBytes(c.sent)));
        Signal ended;
        Thread reader("reader", [&] {
            readToEnd(Root, *ends.first);
            ended.Set();
        });
        // The server may set its limit a little later than the clock moves, never earlier.
        SystemClock real;
        const auto now = Context::Root(real);
        Duration passed{};
        // A real millisecond between steps lets the server's threads react. The loop ends only if
        // the client is dropped, and the check below it shows that this wasn't too early.
        while (!*ended.WaitFor(now, 1ms)) {
            Clock.Advance(2s);
            passed += 2s;
        }
        EXPECT_GE(passed, c.after) << c.name;
    }
}

TEST_F(HttpServer, AHandlerRefusesBeforeTheBodyIsSent) {
    Server server(Root, [](const Context& context, Request request) {
        if (!request.Headers.Has("Authorization")) return Response{.Status = 401};
        return echo(context, std::move(request));
    });
    // No client sends its body, so each answer shows that the server didn't wait for one. An
    // unread body closes the connection, while "Content-Length: 0" leaves nothing to read and
    // keeps it open. For a body of five octets the 413 comes instead of "100 Continue".
    const struct {
        std::string headers;
        const char* want;
    } cases[] = {
        {"Content-Length: 3", "401 Unauthorized, close"},
        {"Transfer-Encoding: chunked", "401 Unauthorized, close"},
        {"Content-Length: 3\r\nExpect: 100-continue", "401 Unauthorized, close"},
        {"Content-Length: 0", "401 Unauthorized"},
        {"Authorization: a\r\nContent-Length: 3\r\nExpect: 100-continue", "100 Continue"},
        {"Authorization: a\r\nContent-Length: 5\r\nExpect: 100-continue",
         "413 Request Entity Too Large, close"},
    };
    for (const auto& c : cases) {
        const auto client = Connect(server, "PUT / HTTP/1.1\r\n" + c.headers + "\r\n\r\n");
        EXPECT_EQ(NextAnswer(*client), c.want) << c.headers;
    }
}

TEST_F(HttpServer, ABodyMayComeSlowlyButNotStall) {
    Server server(Root, [](const Context&, Request request) {
        const auto read = request.ReadBody(9);
        return read ? Response() : BodyRefused(read.error());
    });
    const std::string head = "PUT / HTTP/1.1\r\nContent-Length: 9\r\n";
    const auto stalling = Connect(server, head + "Expect: 100-continue\r\n\r\n");
    // This answer comes from within the reading of the body, so the limit for a stall is already
    // running when the clock moves below.
    ASSERT_EQ(NextAnswer(*stalling), "100 Continue");

    // At most one octet is in transit: a write of three returns when the first two have been read.
    auto [slow, served] = kit::MemoryStream::Pair(1);
    server.Serve(std::move(served));
    ASSERT_TRUE(slow->Write(Root, AsBytes(head + "\r\nabc")));
    // Each gap of 29 s is within the StallTime of 30 s, which progress starts again. Together they
    // make 58 s, too long for the other client, which sends nothing.
    for (const char* more : {"def", "ghi"}) {
        Clock.Advance(29s);
        ASSERT_TRUE(slow->Write(Root, AsBytes(more)));
    }
    EXPECT_EQ(NextAnswer(*slow), "200 OK");
    EXPECT_EQ(NextAnswer(*stalling), "408 Request Timeout, close");
}

TEST_F(HttpServer, AHandlersContextEndsWhenItsClientLeaves) {
    Queue<std::string> events(2);
    Signal goOn;
    Server server(Root, [&](const Context& context, Request request) {
        EXPECT_TRUE(request.ReadBody(4));
        // By now the body is read, which has set the server's timer of 100 ms for watching the
        // client. So the advance of 1 s in waitingClient fires it.
        events.Offer("waiting");
        if (request.Target == "/slow") events.Offer(kit::Show(goOn.Wait(context)));
        return Response();
    });
    SystemClock real;
    const Scope patience(Context::Root(real), 30s);
    const auto next = [&] { return kit::Show(events.Pop(patience)); };
    const auto waitingClient = [&] {
        auto client = Connect(server, "PUT /slow HTTP/1.1\r\nContent-Length: 1\r\n\r\na");
        EXPECT_EQ(next(), "waiting");
        Clock.Advance(1s);
        return client;
    };

    waitingClient()->Close();
    EXPECT_EQ(next(), "http: the client left");

    // A client that sends its next request meanwhile has not left, and none of its octets is lost.
    const auto client = waitingClient();
    ASSERT_TRUE(client->Write(Root, AsBytes("GET / HTTP/1.1\r\nConnection: close\r\n\r\n")));
    goOn.Set();
    EXPECT_EQ(next(), "ok");
    EXPECT_EQ(readToEnd(patience, *client),
              "HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n"
              "HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Length: 0\r\n\r\n");
}

TEST_F(HttpServer, AfterSentRunsOnceTheAnswerHasLeft) {
    Scope running(Root);
    const std::string page(3 << 20, 'a');  // more than the stream holds
    Server server(running, [&](const Context&, const Request&) {
        // The cancel ends the server's own context, and with it any send under way, so a page that
        // arrives whole shows that this ran after the last write. It also ends the wait for a next
        // request, which closes the stream.
        return Response{.Body = page, .AfterSent = [&] { running.Cancel(); }};
    });
    const auto client = Connect(server, "POST /restart HTTP/1.1\r\n\r\n");
    EXPECT_TRUE(readToEnd(Root, *client).ends_with(page));
    // The server runs AfterSent before it closes the stream, so this holds as soon as the reading
    // ends.
    EXPECT_TRUE(running.Ended());
}

TEST_F(HttpServer, StalledConnectionsDoNotLockOthersOut) {
    const struct {
        const char* name;
        std::string sent;  // after a first request
    } cases[] = {
        {"asks no more", ""},
        {"half a head", "GET / HT"},
        {"half a body", "PUT / HTTP/1.1\r\nContent-Length: 2\r\n\r\na"},
        {"takes no answer", "GET /" + std::string(150, 'a') + " HTTP/1.1\r\n\r\n"},
    };
    for (const auto& c : cases) {
        // With two places, the third client gets in only if a stalled one is closed. The clock
        // moves 5 ms for each server, so no time limit does that.
        Server server(Root, echo, {.MaxConnections = 2});
        std::vector<std::unique_ptr<Stream>> stalled;
        const auto isServed = [&] {
            // In the last case the requests take 18 + 168 = 186 octets and fit before anyone reads
            // them. The second answer takes 66 for its head and 156 for its body, 222 in all, so
            // the server is stuck sending it.
            auto ends = kit::MemoryStream::Pair(200);
            const auto sent = "GET / HTTP/1.1\r\n\r\n" + c.sent;
            EXPECT_TRUE(ends.first->Write(Root, AsBytes(sent)));
            server.Serve(std::move(ends.second));
            ReadBuffer buffer;
            // Small reads keep the client from taking part of the second answer along with the
            // first, which would make room for the rest.
            ends.first->SetPieces(1);
            const bool answered = ReadResponse(Root, *ends.first, buffer).has_value();
            // The client's end stays open, so that no place becomes free just because a client
            // left.
            stalled.push_back(std::move(ends.first));
            return answered;
        };
        for (int client = 0; client < 5; client++) {
            Clock.Advance(1ms);
            ASSERT_TRUE(isServed()) << c.name;
        }
    }
}

TEST_F(HttpServer, ClosingLetsAHandlerAnswerAndEndsOneThatWaits) {
    Signal started;
    Signal goOn;
    Server server(Root, [&](const Context& context, const Request& request) {
        started.Set();
        if (request.Target == "/forever") {
            EXPECT_EQ(kit::Show(Sleep(context, 1h)), "closed");
            return answerText("ended");
        }
        (void)goOn.Wait(context);
        return answerText("done");
    });
    const auto quick = Connect(server, "GET / HTTP/1.1\r\n\r\n");
    // The next request goes out only after this, so each of the two waits belongs to one handler.
    ASSERT_TRUE(started.Wait(Root));
    const auto slow = Connect(server, "GET /forever HTTP/1.1\r\n\r\n");
    ASSERT_TRUE(started.Wait(Root));
    Clock.Advance(100ms);  // from now on the server checks whether its clients leave

    Thread closing("closing", [&] { server.Close(); });
    // Close sets this timer after it has ended the waits for requests. Without this line, the
    // advance below might come before the timer and not count toward it.
    Clock.AwaitTimer(500ms);
    goOn.Set();
    EXPECT_TRUE(readToEnd(Root, *quick).ends_with("done"));
    Clock.Advance(500ms);
    closing.Join();
}

// A typical server: plain HTTP on one port, TLS on another.
class exampleServer {
public:
    explicit exampleServer(const Context& context)
        : server(context, [this](const Context& end, Request request) {
              return router.Handle(end, std::move(request));
          }) {
        router.Add("GET /hello/{name}", [](const Context&, const Request& request) {
            return answerText(Format("hello {}{}", request.PathValue("name"),
                                     request.Secure ? ", in secret" : ""));
        });
        // Port 0 lets the system choose a free port. Local tells which, and must be asked before
        // the listener is moved away.
        auto plain = *net::TcpListener::Listen({net::Address::Loopback4(), 0});
        Plain = plain->Local();
        server.Listen(std::move(plain));
        Secure = secure->Local();
        accepting = Thread("accept", [this, context] {
            while (auto stream = secure->Accept(context)) {
                // The handshake falls under HeadTime, on the connection's own thread, so a silent
                // client doesn't hold up this loop.
                server.Serve(tls::Accept(*std::move(stream), identity));
            }
        });
    }
    // Closing the listener ends the accept loop, so that its thread can be joined. That thread is
    // the last member and goes first; then the server closes, and the router and the identity go
    // after the handlers have ended.
    ~exampleServer() { secure->Close(); }

    net::Endpoint Plain;
    net::Endpoint Secure;

private:
    const tls::Identity identity = *tls::Identity::FromPem(kit::ServerPem);
    const std::unique_ptr<net::TcpListener> secure =
        *net::TcpListener::Listen({net::Address::Loopback4(), 0});
    Router router;
    Server server;
    Thread accepting;
};

Result<std::unique_ptr<Stream>> visit(const Context& context, const exampleServer& server,
                                      bool secret) {
    TRY(auto stream, net::ConnectTcp(context, secret ? server.Secure : server.Plain));
    if (!secret) return stream;
    static tls::Pin pin(kit::ServerFingerprint);
    TRY(auto hidden, tls::Connect(context, std::move(stream), {"", pin.Trust()}));
    return std::unique_ptr<Stream>(std::move(hidden));
}

size_t threads() {
    const std::filesystem::directory_iterator tasks("/proc/self/task");
    return static_cast<size_t>(std::distance(begin(tasks), end(tasks)));
}

TEST(ExampleServer, StopsAtOnceWhileClientsComeStallAndVanish) {
    SystemClock clock;
    const Scope limited(Context::Root(clock), 60s);
    kit::FakeClock standing;  // a clock that stands still: no time limit helps the server to stop
    const auto threadsBefore = threads();
    auto server = std::make_unique<exampleServer>(Context::Root(standing));

    std::vector<std::unique_ptr<Stream>> stalled;
    Mutex mutex;
    const auto comeAndGo = [&](bool secret) {
        // Of every four rounds one vanishes, one stalls and two get an answer. With six clients
        // that makes 30, 30 and 60 connections, fewer than MaxConnections, so none is closed to
        // make room.
        for (int round = 0; round < 20; round++) {
            auto stream = visit(limited, *server, secret);
            ASSERT_TRUE(stream) << stream.error();
            ASSERT_TRUE((*stream)->Write(limited, AsBytes("GET /hello/Ann HTTP/1.1\r\n")));
            if (round % 4 == 1) continue;  // vanishes
            if (round % 4 == 2) {
                const MutexLock lock(mutex);
                stalled.push_back(*std::move(stream));
                continue;
            }
            ASSERT_TRUE((*stream)->Write(limited, AsBytes("\r\n")));
            ReadBuffer buffer;
            const auto answer = ReadResponse(limited, **stream, buffer);
            ASSERT_TRUE(answer) << answer.error();
            EXPECT_EQ(answer->Body, secret ? "hello Ann, in secret" : "hello Ann");
        }
    };
    {
        std::vector<Thread> clients;
        for (int i = 0; i < 6; i++) {
            clients.emplace_back("client", [&, i] { comeAndGo(i % 2 == 0); });
        }
    }
    // This client sends nothing, not even a handshake.
    const auto silent = net::ConnectTcp(limited, server->Secure);

    // The grace time in Close can't run out on a standing clock. So this returns only if ending
    // the waits for requests is enough to end the connections.
    server.reset();
    // The system lists a thread for a moment after it was joined.
    while (threads() > threadsBefore && Sleep(limited, 1ms)) {
    }
    EXPECT_EQ(threads(), threadsBefore);
}

}  // namespace
}  // namespace tarnwel::http
