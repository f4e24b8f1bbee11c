/*
 * Runs the client against real servers on the loopback address and compares what each side saw.
 * Most tests use scriptedServer, whose thread records requests and repeats one fixed answer; show
 * turns the client's result into one line to compare. Tests that need exact timing, such as a late
 * answer or a body in pieces, play the server themselves in a thread and coordinate with signals
 * or joins. The rest cover redirects, certificates, time limits, cancelling and the wording of
 * errors.
 */
#include "platform/http/client.h"

#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>

#include <fstream>

#include "base/text.h"
#include "base/thread.h"
#include "base/wait.h"
#include "platform/crypto/x509.h"
#include "platform/http/url.h"
#include "platform/http/wire.h"
#include "platform/net/no_answer.h"
#include "platform/net/tcp.h"
#include "platform/process/child.h"
#include "platform/tls/connection.h"
#include "tests/kit/certificate.h"
#include "tests/kit/clock.h"
#include "tests/kit/eventually.h"
#include "tests/kit/folder.h"
#include "tests/kit/octets.h"

namespace tarnwel::http {
namespace {

using namespace std::chrono_literals;

// Answers every request with the same octets, and keeps the requests.
class scriptedServer {
public:
    explicit scriptedServer(const Context& context, std::string answer, bool secret = false)
        : answer(std::move(answer)), end(context), secret(secret) {
        // Started in the body, when the listener, `end` and the mutex that serve uses exist.
        thread = Thread("scripted", [this] { serve(); });
    }
    // Each wait in serve takes `end`, so cancelling it gets the thread out of whichever one it is
    // in.
    ~scriptedServer() { end.Cancel(); }

    std::string Url(std::string_view path, std::string_view host = "127.0.0.1") const {
        return Format("{}://{}:{}{}", secret ? "https" : "http", host, listener->Local().Port,
                      path);
    }
    std::string Asked() {
        const MutexLock lock(mutex);
        return asked;
    }
    int Connections() {
        const MutexLock lock(mutex);
        return connections;
    }

private:
    void serve() {
        // One connection at a time: the next is accepted only when the current one has ended.
        while (auto stream = listener->Accept(end)) {
            {
                const MutexLock lock(mutex);
                // Counted before the handshake and before a request, so a connection on which
                // nothing is sent shows up too.
                connections++;
            }
            if (secret) *stream = tls::Accept(std::move(*stream), identity);
            ReadBuffer buffer;
            // The limit leaves room for the body of 2 MiB that one test sends.
            while (const auto request = ReadRequest(end, **stream, buffer, {.Body = 4 << 20})) {
                {
                    const MutexLock lock(mutex);
                    asked += MessageText(*request);
                }
                if (answer.empty() || !(*stream)->Write(end, AsBytes(answer))) break;
            }
            // Keeps the connection open but silent. Without this the stream would be closed at the
            // end of the round, and the client would see a hang-up instead of waiting.
            if (answer.empty()) (void)Sleep(end, 1h);
        }
    }

    const std::string answer;  // empty: it never answers
    const tls::Identity identity = *tls::Identity::FromPem(kit::ServerPem);
    // Port 0 lets the system choose a free one, which Url then reads back from the listener.
    const std::unique_ptr<net::TcpListener> listener =
        *net::TcpListener::Listen({net::Address::Loopback4(), 0});
    Scope end;
    const bool secret;
    Mutex mutex;
    std::string asked GUARDED_BY(mutex);
    int connections GUARDED_BY(mutex) = 0;
    Thread thread;
};

// The Content-Length tells the client where the answer ends, so the connection can stay open for
// another request.
const std::string fine = "HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nok";

// Puts status, body and a mark for a cut body in one line, such as "429 Slow Down too cut", or
// gives the error's text.
std::string show(const Result<Response>& response) {
    if (!response) return response.error().Text();
    return response->StatusText() + " " + response->Body + (response->BodyCut ? " cut" : "");
}

struct HttpClient : testing::Test {
    // The variable names the authorities to trust. One test sets it, and clearing it here keeps
    // that from reaching the tests that run later in the same process.
    HttpClient() { unsetenv("SSL_CERT_FILE"); }

    SystemClock Clock;
    Context Root = Context::Root(Clock);
};

TEST_F(HttpClient, SendsOnlyTheGivenHeaders) {
    // The path arrives as given, without resolving "..". A GET or DELETE without a body has no
    // Content-Length, while an empty PUT states 0.
    const struct {
        ClientRequest request;
        const char* want;
    } cases[] = {
        {{.Url = "/a/../b?x=%20"}, "GET /a/../b?x=%20 HTTP/1.1\r\nHost: *\r\n\r\n"},
        {{.Method = "POST",
          .Url = "/",
          .Headers = {{"title", "Tarnwel"}, {"Empty", ""}},
          .Body = "hi"},
         "POST / HTTP/1.1\r\nHost: *\r\ntitle: Tarnwel\r\nEmpty: \r\nContent-Length: 2\r\n\r\nhi"},
        {{.Method = "PUT", .Url = "/"}, "PUT / HTTP/1.1\r\nHost: *\r\nContent-Length: 0\r\n\r\n"},
        {{.Method = "DELETE", .Url = "/", .Headers = {{"Accept", "text/plain"}}},
         "DELETE / HTTP/1.1\r\nHost: *\r\nAccept: text/plain\r\n\r\n"},
        {{.Method = "POST", .Url = "/", .Body = std::string(2 << 20, 'x')},
         "POST / HTTP/1.1\r\nHost: *\r\nContent-Length: 2097152\r\n\r\n"},
    };
    const auto client = NewClient();
    for (const auto& c : cases) {
        scriptedServer server(Root, fine);
        auto request = c.request;
        request.Url = server.Url(request.Url);
        EXPECT_EQ(show(client->Do(Root, request)), "200 OK ok");
        auto asked = server.Asked();
        const auto host = asked.find("127.0.0.1");
        // The port differs in each run, so everything from the host to the end of its line becomes
        // "*".
        if (host != std::string::npos) asked.replace(host, asked.find('\r', host) - host, "*");
        // Compares only as much as `want` holds, so the last case can leave out its two million
        // octets of body.
        EXPECT_EQ(asked.substr(0, std::string_view(c.want).size()), c.want);
    }
}

// The system also gives our servers' ports to outgoing connections.
TEST_F(HttpClient, AConnectionLeavesItsPortToListeners) {
    const auto listener = *net::TcpListener::Listen({net::Address::Loopback4(), 0});
    const auto url = Format("http://{}/", listener->Local().Text());
    // In a thread of its own, because Do waits for an answer that never comes. It returns once the
    // server's end is closed below.
    const Thread asking("ask", [&] { (void)NewClient()->Do(Root, {.Url = url}); });
    const auto server = *listener->Accept(Root);
    // The server's peer is the client's end, so this is the port that the system gave to the
    // outgoing connection.
    const auto from = *net::Endpoint::Parse(server->Peer());
    // Must come before Close: the point is that the port can be listened on while the connection
    // still uses it.
    EXPECT_TRUE(net::TcpListener::Listen({net::Address::Any6(), from.Port}));
    server->Close();
}

TEST_F(HttpClient, RefusesALineEndInAHeader) {
    scriptedServer server(Root, fine);
    // Sent as it is, the value would add a header "C: d" of its own. The header is refused before
    // a connection is made, hence the count of 0.
    EXPECT_EQ(
        show(NewClient()->Do(Root, {.Url = server.Url("/"), .Headers = {{"A", "b\r\nC: d"}}})),
        "http: header \"A\" can't be sent");
    EXPECT_EQ(server.Connections(), 0);
}

TEST_F(HttpClient, GivesAnyStatusAndAsMuchOfTheBodyAsWanted) {
    // The interim answer 100 comes first and has a header of its own, which must not end up among
    // those of the real answer.
    scriptedServer server(Root,
                          "HTTP/1.1 100 Continue\r\nX: 1\r\n\r\n"
                          "HTTP/1.1 429 Slow Down\r\nRetry-After: 7\r\nContent-Length: 8\r\n\r\n"
                          "too many");
    const auto client = NewClient();
    const auto answer = client->Do(Root, {.Url = server.Url("/")});
    EXPECT_EQ(show(answer), "429 Slow Down too many");
    // Joins both values to check them at once: Retry-After gives "7" in spite of the different
    // case, and X must give nothing.
    EXPECT_EQ(answer->Headers.Get("retry-after") + answer->Headers.Get("X"), "7");
    EXPECT_EQ(show(client->Do(Root, {.Url = server.Url("/"), .MaxBodySize = 3})),
              "429 Slow Down too cut");
    // A limit of exactly the body's 8 octets cuts nothing, so BodyCut stays unset.
    EXPECT_EQ(show(client->Do(Root, {.Url = server.Url("/"), .MaxBodySize = 8})),
              "429 Slow Down too many");
}

TEST_F(HttpClient, TellsWhetherAFailedRequestWasSent) {
    scriptedServer confused(Root, "what?\r\n\r\n");
    std::string nowhere;
    {
        // Destroyed at the end of the block, which leaves an address where nobody listens.
        const scriptedServer gone(Root, fine);
        nowhere = gone.Url("/");
    }
    // The confused server has read the request before it answers with nonsense, so trying again
    // could make things happen twice. Only the refused connection may report ErrNotSent.
    for (const auto& [url, sent] : {std::pair{confused.Url("/"), true}, {nowhere, false}}) {
        const auto answer = NewClient()->Do(Root, {.Method = "POST", .Url = url});
        ASSERT_FALSE(answer);
        EXPECT_EQ(Is(answer.error(), ErrNotSent), !sent) << answer.error();
    }
}

TEST_F(HttpClient, SendsNothingWithoutPermission) {
    scriptedServer server(Root, fine);
    Result<void> may = Error("another host");
    // Captures `may` by reference, so the same client is allowed to send after the change below.
    const auto client = NewClient({.MaySend = [&] { return may; }});
    EXPECT_EQ(show(client->Do(Root, {.Method = "POST", .Url = server.Url("/no")})), "another host");
    may = {};
    EXPECT_EQ(show(client->Do(Root, {.Url = server.Url("/yes")})), "200 OK ok");
    // The refused request had its connection too, since MaySend is asked after connecting. That
    // lane wasn't given back, so the second request needed a new one.
    EXPECT_EQ(server.Connections(), 2);
    EXPECT_EQ(server.Asked().find("/no"), std::string::npos);
}

TEST_F(HttpClient, KeepsAConnectionForTheNextRequest) {
    tls::Pin pin("");
    for (const bool secret : {false, true}) {
        scriptedServer server(Root, fine, secret);
        const auto client = NewClient({.Trust = pin.Trust()});
        for (int i = 0; i < 3; i++) {
            EXPECT_EQ(show(client->Do(Root, {.Url = server.Url("/")})), "200 OK ok");
        }
        // Three requests over one connection, with and without TLS.
        EXPECT_EQ(server.Connections(), 1);
    }
    scriptedServer forgotten(Root, fine);
    // With a KeepIdle of zero giveBack drops the lane, so each request connects anew.
    const auto forgetful = NewClient({.KeepIdle = 0s});
    for (int i = 0; i < 3; i++)
        EXPECT_EQ(show(forgetful->Do(Root, {.Url = forgotten.Url("/")})), "200 OK ok");
    EXPECT_EQ(forgotten.Connections(), 3);
}

TEST_F(HttpClient, IgnoresAnswersThatItDidNotAskFor) {
    Scope end(Root);
    Signal answered;
    Signal said;
    const auto listener = *net::TcpListener::Listen({net::Address::Loopback4(), 0});
    const Thread server("impatient", [&] {
        // The client has to leave the first connection because of the unasked answer. The second
        // round is then served on a new one.
        while (const auto stream = listener->Accept(end)) {
            ReadBuffer buffer;
            while (ReadRequest(end, **stream, buffer)) {
                (void)(*stream)->Write(end, AsBytes(fine));
                (void)answered.Wait(end);
                (void)(*stream)->Write(end, AsBytes("HTTP/1.1 408 Too Late\r\n\r\n"));
                // Set only after the 408 is written, so the client's next request can't overtake
                // it. Otherwise the test might pass without an unasked answer waiting.
                said.Set();
            }
        }
    });
    const auto client = NewClient();
    const auto url = Format("http://{}/", listener->Local().Text());
    for (int i = 0; i < 2; i++) {
        EXPECT_EQ(show(client->Do(Root, {.Url = url})), "200 OK ok");
        answered.Set();
        // The limit turns a server that got stuck into a failure instead of a test that hangs.
        ASSERT_TRUE(said.Wait(Scope(Root, 30s)));
    }
    end.Cancel();
}

// The first server's answer redirects the client to the second.
TEST_F(HttpClient, RedirectsCarryNoSecretsToAnotherHost) {
    // User-Agent is the only one of these on the client's list of harmless headers, so it alone
    // may reach another server.
    const HeaderList headers{{"Authorization", "Bearer 1"}, {"X-Key", "2"}, {"User-Agent", "T"}};
    const struct {
        const char* name;
        const char* method;
        int status;
        const char* host;
        const char* body;
        const char* want;  // the second server's request, without Host
    } cases[] = {
        {"another host", "GET", 302, "localhost", "", "GET /x HTTP/1.1\r\nUser-Agent: T\r\n\r\n"},
        {"another port", "GET", 302, "127.0.0.1", "", "GET /x HTTP/1.1\r\nUser-Agent: T\r\n\r\n"},
        {"a body that has arrived", "POST", 303, "localhost", "secret",
         "GET /x HTTP/1.1\r\nUser-Agent: T\r\n\r\n"},
        {"a body to be sent again", "POST", 307, "localhost", "secret", ""},
    };
    for (const auto& c : cases) {
        // Made before `first`, whose answer has to contain this server's address and port.
        scriptedServer second(Root, fine);
        scriptedServer first(
            Root, Format("HTTP/1.1 {} Go\r\nLocation: {}\r\nContent-Length: 0\r\n\r\n", c.status,
                         second.Url("/x", c.host)));
        const auto answer = NewClient()->Do(
            Root, {.Method = c.method, .Url = first.Url("/"), .Headers = headers, .Body = c.body});
        // An empty `want` means that the redirect isn't followed: the caller gets the 307 itself,
        // and the second server hears nothing.
        EXPECT_EQ(answer->Status, *c.want == '\0' ? c.status : 200) << c.name;
        auto asked = second.Asked();
        if (const auto at = asked.find("Host:"); at != std::string::npos) {
            asked.erase(at, asked.find('\n', at) + 1 - at);
        }
        EXPECT_EQ(asked, c.want) << c.name;
    }
    // A server that redirects to itself without end: the secrets stay, and the client gives up.
    scriptedServer round(Root, "HTTP/1.1 302 Go\r\nLocation: ../y\r\nContent-Length: 0\r\n\r\n");
    const auto answer = NewClient({.Redirects = 2})
                            ->Do(Root, {.Url = round.Url("/a/b"), .Headers = {{"X-Key", "2"}}});
    // The space at the end comes from show, which puts it before a body that is empty here.
    EXPECT_EQ(show(answer), "302 Go ");
    // Each request holds one "K", in X-Key. The first request and two redirects make three, which
    // split the text into four pieces.
    EXPECT_EQ(Split(round.Asked(), 'K').size(), 4U) << round.Asked();
}

TEST_F(HttpClient, ChecksTheCertificateBeforeItSendsTheRequest) {
    tls::Pin pin(kit::ServerFingerprint);
    tls::Pin another("00");
    tls::Trust authority;
    authority.Authorities = kit::ServerPem;
    const struct {
        const char* name;
        tls::Trust trust;
        const char* host;
        const char* want;
    } cases[] = {
        {"pinned", pin.Trust(), "127.0.0.1", "200 OK ok"},
        {"pinned to another", another.Trust(), "127.0.0.1", "certificate not trusted"},
        {"authority", authority, "localhost", "200 OK ok"},
        {"the system's authorities", {}, "localhost", "certificate"},
    };
    for (const auto& c : cases) {
        scriptedServer server(Root, fine, true);
        const auto client = NewClient({.Trust = c.trust});
        // Asked twice, so that a connection refused once can't be kept and used by the second
        // request.
        for (int i = 0; i < 2; i++) {
            const auto answer = client->Do(Root, {.Url = server.Url("/", c.host)});
            EXPECT_NE(show(answer).find(c.want), std::string::npos)
                << c.name << ": " << show(answer);
            if (!answer) {
                EXPECT_TRUE(Is(answer.error(), tls::ErrCertificate)) << c.name;
                // The certificate is checked during the handshake, so not even the request's first
                // line may have arrived.
                EXPECT_EQ(server.Asked(), "") << c.name;
            }
        }
    }
}

TEST_F(HttpClient, OwnAuthoritiesTakeThePlaceOfTheSystems) {
    const kit::TemporaryFolder system;
    system.Write("ca-certificates.crt", kit::ServerPem);
    // The same certificate under both names, so it is found whether the authorities are read from
    // the bundle or looked up by hash.
    system.Write("6a45e8e0.0", kit::ServerPem);  // named by the hash of its subject
    // An authority that is well-formed but didn't sign the server's certificate.
    const auto other = crypto::SelfSigned(crypto::P256Key::Generate(), {.CommonName = "Other"});
    scriptedServer server(Root, fine, true);
    // A new client for each question, so no connection that was accepted earlier can answer the
    // next one.
    const auto ask = [&](const std::string& authorities) {
        return NewClient({.Trust = {.Authorities = authorities}})
            ->Do(Root, {.Url = server.Url("/")});
    };
    const Thread apart("other mounts", [&] {  // its own mounts, which no other thread sees
        ASSERT_EQ(unshare(CLONE_NEWNS), 0);
        // Makes the copied mounts private first. Otherwise the mount below could spread back to
        // the namespace they were copied from.
        ASSERT_EQ(mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr), 0);
        ASSERT_EQ(mount(system.Path().c_str(), "/etc/ssl/certs", nullptr, MS_BIND, nullptr), 0);
        // Shows that the replaced folder is in use. Only then does the refusal below prove that
        // own authorities stand instead of the system's, not beside them.
        EXPECT_EQ(show(ask("")), "200 OK ok");
        const auto refused = ask(crypto::ToPem("CERTIFICATE", other));
        EXPECT_TRUE(!refused && Is(refused.error(), tls::ErrCertificate)) << show(refused);
    });
}

size_t octetsRead() {  // read from files by this thread
    std::ifstream counts("/proc/thread-self/io");
    std::string name;
    size_t count = 0;
    // The first line has the form "rchar: 1234"; `name` takes the label and `count` the number.
    counts >> name >> count;
    return count;
}

TEST_F(HttpClient, ReadsOnlyTheAuthorityThatACertificateNames) {
    scriptedServer server(Root, fine, true);
    // Counts this thread alone, so what the server's thread reads doesn't add to it.
    const auto before = octetsRead();
    // Ten new clients share the allowance, so loading the whole bundle even once would exceed it.
    for (int i = 0; i < 10; i++) {
        const auto refused = NewClient()->Do(Root, {.Url = server.Url("/")});
        EXPECT_TRUE(!refused && Is(refused.error(), tls::ErrCertificate)) << show(refused);
    }
    EXPECT_LT(octetsRead() - before, 100'000U);  // the bundle with all authorities has 200 KB
}

TEST_F(HttpClient, TheEnvironmentNamesAuthoritiesAndTheHostIsStillChecked) {
    const kit::TemporaryFolder folder;
    folder.Write("own.pem", kit::ServerPem);
    // Set before the clients are made. The fixture's constructor removes it again for the next
    // test.
    setenv("SSL_CERT_FILE", (folder / "own.pem").c_str(), 1);
    scriptedServer server(Root, fine, true);
    EXPECT_EQ(show(NewClient()->Do(Root, {.Url = server.Url("/")})), "200 OK ok");
    // The authority is the same and still trusted; only the host's name doesn't fit the
    // certificate.
    const auto refused = NewClient()->Do(Root, {.Url = server.Url("/", "other.localhost")});
    EXPECT_TRUE(!refused && Is(refused.error(), tls::ErrCertificate)) << show(refused);
}

TEST_F(HttpClient, APinIsLearnedOnceAndThenKeepsOtherCertificatesOut) {
    scriptedServer server(Root, fine, true);
    tls::Pin fresh("");
    EXPECT_FALSE(fresh.Learn());
    EXPECT_EQ(show(NewClient({.Trust = fresh.Trust()})->Do(Root, {.Url = server.Url("/")})),
              "200 OK ok");
    // The connection alone changes nothing that is visible: the fingerprint is adopted only when
    // Learn is called.
    EXPECT_EQ(fresh.Fingerprint(), "");
    EXPECT_TRUE(fresh.Learn());
    // False this time, as there is nothing new to learn, so a caller can tell when the pin has
    // changed.
    EXPECT_FALSE(fresh.Learn());
    EXPECT_EQ(fresh.Fingerprint(), kit::ServerFingerprint);

    scriptedServer impostor(Root, fine, true);
    // The error given here replaces the general "certificate not trusted", so a person can be told
    // which device is meant.
    tls::Pin saved(std::string(64, 'A'), Error("lamp: another certificate"));
    EXPECT_EQ(show(NewClient({.Trust = saved.Trust()})->Do(Root, {.Url = impostor.Url("/")})),
              "lamp: another certificate");
    // A certificate that was refused must not take the place of the saved one.
    EXPECT_FALSE(saved.Learn());
    const auto probed = tls::ProbeFingerprint(
        Root, *net::ConnectTcp(Root, "127.0.0.1", ParseUrl(impostor.Url("/"))->Port));
    EXPECT_EQ(kit::Show(probed), kit::ServerFingerprint);
    // Neither the refused client nor the probe sent a request; the probe needs only the handshake.
    EXPECT_EQ(impostor.Asked(), "");
}

TEST_F(HttpClient, OnlyALegacyClientSpeaksWithAnOldDevice) {
    const kit::TemporaryFolder folder;
    // Security level 0 lets openssl offer TLS 1.0 with a key of 1024 bits. With `exec` openssl
    // takes over the shell's process, so the child is the server itself.
    const auto script = Format(
        "cd {} && openssl req -x509 -newkey rsa:1024 -nodes -subj /CN=old -keyout key -out cert && "
        "exec openssl s_server -www -quiet -accept 127.0.0.1:4433 -key key -cert cert -tls1 "
        "-cipher AES128-SHA:@SECLEVEL=0",
        folder.Path());
    const auto device = process::Child::Start(Root, {"sh", {"-c", script}});
    ASSERT_TRUE(device) << device.error();
    // Making the key takes a while, so this waits until the port accepts connections.
    ASSERT_TRUE(kit::Eventually([&] { return !!net::ConnectTcp(Root, "127.0.0.1", 4433); }));

    tls::Pin pin("");
    auto trust = pin.Trust();
    EXPECT_FALSE(NewClient({.Trust = trust})->Do(Root, {.Url = "https://127.0.0.1:4433/"}));
    // The pin stays the same in both attempts, so only this setting can make the difference.
    trust.Legacy = true;
    const auto page =
        show(NewClient({.Trust = trust})->Do(Root, {.Url = "https://127.0.0.1:4433/"}));
    EXPECT_NE(page.find("Cipher is AES128-SHA"), std::string::npos) << page;
}

TEST_F(HttpClient, AStreamedAnswerComesPieceByPiece) {
    const auto listener = *net::TcpListener::Listen({net::Address::Loopback4(), 0});
    // "0" is the chunk that properly ends a body. "9" announces nine octets that never come, so
    // the hang-up is an error and must not look like the end.
    const struct {
        const char* last;  // what the server sends before it hangs up; null: the client closes
        const char* want;
    } cases[] = {
        {"0\r\n\r\n", "end"},
        {"9\r\n", "127.0.0.1: transfer closed with outstanding read data remaining"},
        {nullptr, "closed"},
    };
    for (const auto& c : cases) {
        std::unique_ptr<Stream> server;
        Thread accepting("server", [&] {
            server = *listener->Accept(Root);
            ReadBuffer buffer;
            EXPECT_TRUE(ReadRequest(Root, *server, buffer));
            // The interim 103 and the head arrive in one piece, and no body yet. Open has to skip
            // the first and return without waiting for more.
            EXPECT_TRUE(server->Write(Root, AsBytes("HTTP/1.1 103 Soon\r\n\r\nHTTP/1.1 200 OK\r\n"
                                                    "Transfer-Encoding: chunked\r\n\r\n")));
        });
        const auto url = Format("http://{}/", listener->Local().Text());
        // The client and the context are temporary and gone after this statement, yet the body
        // stays readable. The MaxBodySize of 1 would cut "event" if it counted.
        const auto answer = NewClient()->Open(Scope(Root), {.Url = url, .MaxBodySize = 1});
        // From here on this thread uses `server`, which the other one sets.
        accepting.Join();
        ASSERT_TRUE(answer) << answer.error();
        EXPECT_EQ(answer->Head.StatusText(), "200 OK");

        const auto next = [&](const Context& context) {
            // Smaller than the chunk of five octets, so "event" takes two reads and the rest has
            // to be kept between them.
            Bytes piece(3);
            const auto count = answer->Body->Read(context, piece);
            if (count) return std::string(AsText(piece).substr(0, *count));
            if (Is(count.error(), ErrClosed)) return std::string("closed");
            return Is(count.error(), ErrEnd) ? "end" : count.error().Text();
        };
        // Nothing has been sent yet, so this read runs into its own limit. The reads after it show
        // that the stream survives that.
        EXPECT_EQ(next(Scope(Root, 20ms)), "time limit exceeded");
        EXPECT_TRUE(server->Write(Root, AsBytes("5\r\nevent\r\n")));
        EXPECT_EQ(next(Root), "eve");
        EXPECT_EQ(next(Root), "nt");
        // Runs beside the read below, so in the last case Close may have to wake a reader that is
        // already waiting.
        const Thread ending("ending", [&] {
            if (c.last == nullptr) return answer->Body->Close();
            EXPECT_TRUE(server->Write(Root, AsBytes(c.last)));
            server->Close();
        });
        EXPECT_EQ(next(Root), c.want);
    }
}

TEST_F(HttpClient, AHandshakeThatStallsEndsWithTheLimitForConnecting) {
    // Nobody accepts, but the system completes the TCP connection by itself. So it is the TLS
    // handshake that gets no reply.
    const auto deaf = *net::TcpListener::Listen({net::Address::Loopback4(), 4434});
    EXPECT_EQ(show(NewClient({.ConnectLimit = 50ms})->Do(Root, {.Url = "https://127.0.0.1:4434/"})),
              "connect to 127.0.0.1:4434: time limit exceeded");
    const auto late = NewClient()->Do(Scope(Root, 50ms), {.Url = "https://127.0.0.1:4434/"});
    // The caller's own limit struck during the handshake, before any request, so the error has to
    // be of both kinds.
    EXPECT_TRUE(Is(late.error(), ErrTimeout) && Is(late.error(), ErrNotSent));
}

TEST_F(HttpClient, EndsWithItsLimitAndWithTheContext) {
    scriptedServer silent(Root, "");
    EXPECT_EQ(show(NewClient({.Limit = 50ms})->Do(Root, {.Url = silent.Url("/")})),
              "time limit exceeded");

    // A server of its own, because `silent` still sleeps over its first connection and accepts no
    // other.
    scriptedServer other(Root, "");
    Scope context(Root);
    Thread later("later", [&] {
        (void)Sleep(Root, 50ms);
        context.Cancel();
    });
    EXPECT_EQ(show(NewClient()->Do(context, {.Url = other.Url("/")})), "cancelled");
}

// Home shows a command that was given up as failed. So it mustn't arrive once the network is back.
TEST_F(HttpClient, GivesUpWhatTheServerHasNotReceived) {
    const struct {
        const char* buffer;  // how much a server receives before it reads: least, usual, most
        size_t size;         // of the request
        std::string_view end;
    } cases[] = {{"4096 4096 4096", 50'000, "connection reset by peer"},
                 {"4096 131072 6291456", 1, "end of input"}};  // the system's usual buffers
    for (const auto& c : cases) {
        // Written before Listen, since a socket takes its buffer sizes when it is created.
        std::ofstream("/proc/sys/net/ipv4/tcp_rmem") << c.buffer;  // of this test's own network
        const auto listener = *net::TcpListener::Listen({net::Address::Loopback4(), 0});
        Scope context(Root);
        std::unique_ptr<Stream> server;
        Thread accepting("server", [&] {
            server = *listener->Accept(Root);
            uint8_t first = 0;
            // One octet proves that the request is on its way, and only then is it cancelled.
            EXPECT_TRUE(server->Read(Root, {&first, 1}));
            context.Cancel();
        });
        const HeaderList headers = {{"Long", std::string(c.size, 'x')}};
        const auto url = Format("http://{}/", listener->Local().Text());
        EXPECT_EQ(show(NewClient()->Do(context, {.Url = url, .Headers = headers})), "cancelled");
        accepting.Join();
        // More than either request holds, so ReadFull must fail, and its error tells how the
        // connection ended. The long request breaks off with a reset; the short one had arrived
        // whole and is followed by a plain end.
        Bytes rest(100'000);
        const auto end = ReadFull(Root, *server, rest).error().Text();
        EXPECT_TRUE(end.ends_with(c.end)) << end;
    }
}

TEST_F(HttpClient, ErrorsNameTheHostAlone) {
    uint16_t port = 0;
    {
        const auto free = *net::TcpListener::Listen({net::Address::Loopback4(), 0});
        // The listener is closed at the end of the block, so connecting to this port is refused.
        port = free->Local().Port;
    }
    scriptedServer broken(Root, "no HTTP at all");
    const auto client = NewClient();
    // Paths and queries contain "secret", and no expected text does. The host under .invalid never
    // resolves, as that domain is reserved for this.
    const struct {
        std::string url;
        std::string want;
        // Left empty for addresses that are refused as such, since no host was asked and none can
        // be called silent.
        std::optional<std::string> silent = {};  // the host that a page tells a person about
    } cases[] = {
        {Format("http://127.0.0.1:{}/secret?key=secret", port),
         Format("connect to 127.0.0.1:{}: connection refused", port), "127.0.0.1"},
        {"http://lamp.invalid/secret?key=secret", "no address for lamp.invalid", "lamp.invalid"},
        {"ftp://lamp.invalid/secret", "http: not an http or https address"},
        {"secret", "http: not an http or https address"},
        {broken.Url("/secret?key=secret"), "127.0.0.1: Received HTTP/0.9 when not allowed",
         "127.0.0.1"},
    };
    for (const auto& c : cases) {
        const auto answer = client->Do(Root, {.Url = c.url});
        EXPECT_EQ(show(answer), c.want);
        EXPECT_EQ(net::SilentHost(answer.error()), c.silent) << c.want;
    }
}

}  // namespace
}  // namespace tarnwel::http
