/*
 * Tests the mail server on two levels. MailIn plays whole scripted dialogues through ServeConn
 * without a network and compares the answer codes and the delivered mails. MailInServer runs Serve
 * on a real loopback socket to test who gets a place and when a client times out. Both use a fake
 * clock, so the timeouts pass without waiting.
 */
#include "internal/drivers/reolink/mailin/server.h"

#include <gtest/gtest.h>

#include "base/line_reader.h"
#include "base/text.h"
#include "base/thread.h"
#include "tests/kit/clock.h"
#include "tests/kit/eventually.h"
#include "tests/kit/log.h"
#include "tests/kit/octets.h"
#include "tests/kit/stream.h"

namespace tarnwel::reolink::mailin {
namespace {

using namespace std::chrono_literals;

const std::string login = "AUTH PLAIN AGNhbUBob21lAHB3\r\n";  // cam@home, pw
// Brings a session to the point where DATA is allowed. Its answers are "235 250 250".
const std::string envelope = login + "MAIL FROM:<cam@home>\r\nRCPT TO:<cam@home>\r\n";

// A client that sends everything at once, in pieces of one size, and then hangs up.
class scripted final : public Stream {
public:
    scripted(const std::string& text, size_t pieces) : sent(kit::MemoryStream::Of(AsBytes(text))) {
        // Pieces of one octet make the server put each line together from many reads.
        sent->SetPieces(pieces);
    }
    Result<size_t> Read(const Context& context, std::span<uint8_t> into) override {
        return sent->Read(context, into);
    }
    Result<void> Write(const Context&, ByteView octets) override {
        heard += AsText(octets);
        return {};
    }
    void Close() override {}

    std::string heard;

private:
    const std::unique_ptr<kit::MemoryStream> sent;
};

class MailIn : public testing::Test {
protected:
    // The codes of the answers after the greeting, then the delivered mails.
    std::string dialogue(const std::string& text, size_t pieces = 4096) {
        scripted client(text, pieces);
        ServeConn(context, client, config);
        std::string codes;
        for (const auto answer : Split(client.heard, '\n')) {
            // Only the last line of an answer has a blank after the code, so lines like "250-SIZE"
            // are skipped and each answer counts once.
            if (answer.size() > 3 && answer[3] == ' ') codes += answer.substr(0, 4);
        }
        // Cuts off the greeting's "220 ". Taking the deliveries also empties their log, so that
        // the next dialogue in the same test starts afresh.
        return std::string(Trim(codes.substr(4) + delivered.Take()));
    }

    kit::FakeClock clock;
    Scope context{Context::Root(clock)};
    kit::Log log;
    kit::Log delivered;
    // Comes after the two logs because its initializer already uses `log`.
    Config config{
        .Domain = "home",
        .Password = "pw",
        .Known = [](const std::string& mailbox) { return mailbox == "cam" || mailbox == "door"; },
        .Deliver =
            [this](const Mail& mail) { delivered.Print()(ListText(mail.To) + mail.Subject); },
        .Log = log.Print(),
    };
};

// Covers what cameras may vary: the case of commands and domain, addresses with or without
// brackets, and words after them. The text line ".." must not end the mail, and the NOOP after
// QUIT gets no answer.
TEST_F(MailIn, TakesACamerasMail) {
    scripted camera(
        "EHLO cam\r\nAUTH LOGIN\r\nY2FtQGhvbWU=\r\ncHc=\r\nmail from:<x>\r\nRCPT TO:<cam@HOME> "
        "X\r\n"
        "rcpt to: door@home X\r\nDATA\r\nSubject: Motion\r\n\r\n..\r\n.\r\nQUIT\r\nNOOP\r\n",
        4096);
    ServeConn(context, camera, config);
    EXPECT_EQ(camera.heard,
              "220 tarnwel-helper ESMTP\r\n250-tarnwel-helper\r\n250-AUTH PLAIN LOGIN\r\n"
              "250-SIZE 4194304\r\n250-8BITMIME\r\n250 PIPELINING\r\n334 VXNlcm5hbWU6\r\n"
              "334 UGFzc3dvcmQ6\r\n235 2.7.0 OK\r\n250 2.1.0 OK\r\n250 2.1.5 OK\r\n250 2.1.5 OK\r\n"
              "354 end with <CRLF>.<CRLF>\r\n250 2.0.0 OK\r\n221 2.0.0 bye\r\n");
    EXPECT_EQ(delivered.Text(), "[cam door]Motion\n");
}

TEST_F(MailIn, Dialogues) {
    config.MaxSize = 5000;
    // Makes a line of exactly `size` octets as received: "NOOP " and the line end take 7 of them.
    // That hits the limits exactly, with 4096 still a command and 4097 too long.
    const auto lineOf = [](size_t size) { return "NOOP " + std::string(size - 7, 'x') + "\r\n"; };
    const struct {
        const char* name;
        std::string sent;
        const char* want;
    } cases[] = {
        {"no login", "MAIL FROM:<x>\r\nRCPT TO:<cam@home>\r\nDATA\r\n", "530 503 503"},
        {"wrong password", "AUTH PLAIN AGNhbUBob21lAHB4\r\nMAIL FROM:<x>\r\n", "535 530"},
        {"unknown user", "AUTH LOGIN Y2F0QGhvbWU=\r\ncHc=\r\nMAIL FROM:<x>\r\n", "334 535 530"},
        {"malformed logins", "AUTH PLAIN !\r\nAUTH PLAIN cHc=\r\nAUTH\r\n", "535 535 504"},
        {"prompted", "AUTH plain\r\n*\r\nAUTH PLAIN\r\nAGNhbUBob21lAHB3\r\n", "334 501 334 235"},
        {"long answer", "AUTH PLAIN\r\n" + lineOf(4097) + "NOOP\r\n", "334"},
        {"long commands", lineOf(4096) + lineOf(4097) + "VRFY\r\nNOOPS\r\n", "250 500 252 502"},
        {"no address", login + "MAIL\r\nMAIL FROM:\r\nRCPT\r\n", "235 501 250 501"},
        {"strangers",
         login + "MAIL FROM:\r\nRCPT TO:cam\r\nRCPT TO:cam@away\r\nRCPT TO:cat@home\r\nDATA\r\n",
         "235 250 550 550 550 503"},
        {"reset", envelope + "RSET\r\nDATA\r\n", "235 250 250 250 503"},
        {"largest", envelope + "DATA\r\n" + lineOf(5000) + ".\r\nRCPT TO:<cam@home>\r\n",
         "235 250 250 354 250 503 [cam]"},
        {"too big", envelope + "DATA\r\n" + lineOf(5001) + "NOOP\r\n.\r\nDATA\r\n",
         "235 250 250 354 552 503"},
        {"cut off", envelope + "DATA\r\n\r\n.", "235 250 250 354"},
    };
    for (const auto& c : cases) {
        // The answers must not depend on how the input is cut up, so each case runs octet by octet
        // and in large pieces.
        for (const size_t pieces : {1U, 4096U})
            EXPECT_EQ(dialogue(c.sent, pieces), c.want) << c.name;
    }
}

TEST_F(MailIn, TakesSixteenRecipients) {
    auto sent = envelope;
    // The envelope already names cam, so the first 15 of these 16 fill the list and the last one
    // is refused with 452.
    for (int i = 1; i < 17; i++) sent += "RCPT TO:<door@home>\r\n";
    const auto got = dialogue(sent + "DATA\r\n.\r\n");
    EXPECT_NE(got.find("250 452 354 250 [cam door"), std::string::npos) << got;
    // The subject is empty, so the words after the bracket are just the recipients.
    EXPECT_EQ(Words(got.substr(got.find('['))).size(), 16U);
}

TEST_F(MailIn, Subjects) {
    const struct {
        std::string header;
        const char* want;
    } cases[] = {
        {"From: a\r\nSUBJECT:  two\r\n\tlines \r\nSubject: second", "two lines"},
        {"Subject: =?utf-8?B?VMO8cg==?=\r\n =?ISO-8859-1?q?_=F6?= 1 =?x", "Tür ö 1 =?x"},
        {"Subject: =?utf-8?Q?a?= =?gb2312?B?1tA=?=", "=?utf-8?Q?a?= =?gb2312?B?1tA=?="},
        {"Subject: =?utf-8?Q?a=?=", "=?utf-8?Q?a=?="},
        {"Subject: a\r\nTo: " + std::string(5000, 'x') + "\r\n more\r\nDate: now\r\n too", "a"},
        {".Subject: stuffed", "stuffed"},
        {"From: a\r\n\r\nSubject: in the body", ""},
        {"Subject: a\r\nno field", ""},
    };
    // Sends each header through a whole dialogue, because dropping overlong fields and removing
    // the extra dot happen in the session, before the subject is parsed.
    for (const auto& c : cases) {
        EXPECT_EQ(dialogue(envelope + "DATA\r\n" + c.header + "\r\n.\r\n"),
                  std::string("235 250 250 354 250 [cam]") + c.want);
    }
}

// Clients from two addresses.
class MailInServer : public MailIn {
protected:
    // The default destination makes the client come from the IPv4 loopback address. Passing
    // Loopback6 gives a client with a second address.
    std::unique_ptr<Stream> connect(const net::Address& to = net::Address::Loopback4()) {
        return *net::ConnectTcp(context, {to, listener->Local().Port});
    }
    std::string nextLine(Stream& client) {
        return kit::Show(LineReader(client, 100).Next(context));
    }

    // Port 0 lets the system pick a free one, which connect() reads back. The IPv6 wildcard
    // address takes clients of both kinds here.
    const std::unique_ptr<net::TcpListener> listener =
        *net::TcpListener::Listen({net::Address::Any6(), 0});
    // Declared last because it uses the listener, the context and the config as soon as it starts.
    // Serve returns only after a test cancels the context.
    Thread server{"server", [this] { EXPECT_TRUE(Serve(context, *listener, config)); }};
};

TEST_F(MailInServer, LimitsClientsInNumberAndTime) {
    std::vector<std::unique_ptr<Stream>> clients;
    for (size_t i = 0; i < MaxConnections; i++) {
        // Refers to the stream, not to the vector's element, so it stays valid when the vector
        // grows.
        auto& client = *clients.emplace_back(connect());
        EXPECT_EQ(nextLine(client), "220 tarnwel-helper ESMTP");
        // The "NO" is half a command. It stays unanswered until the last client completes it
        // below.
        EXPECT_TRUE(client.Write(context, AsBytes("MAIL FROM:<x>\r\nNO")));
        EXPECT_EQ(nextLine(client), "530 5.7.0 Authentication required");
    }
    // All 32 clients were refused a mail, but the server logs that only once.
    EXPECT_EQ(log.Lines().size(), 1U);
    // All places belong to this same address, so another client from it gets none.
    EXPECT_EQ(nextLine(*connect()), "end of input");

    // The oldest client is disconnected for a camera with another address.
    const auto camera = connect(net::Address::Loopback6());
    EXPECT_EQ(nextLine(*camera), "220 tarnwel-helper ESMTP");
    EXPECT_EQ(nextLine(*clients.front()), "end of input");

    // Commands don't extend the timeout of a client that hasn't logged in.
    EXPECT_TRUE(camera->Write(context, AsBytes(login)));
    EXPECT_EQ(nextLine(*camera), "235 2.7.0 OK");
    // One second before the default timeout of 60.
    clock.Advance(59s);
    EXPECT_TRUE(clients.back()->Write(context, AsBytes("OP\r\n")));
    EXPECT_EQ(nextLine(*clients.back()), "250 2.0.0 OK");
    for (int i = 0; i < 2; i++) {  // the second one shows that the first has extended the timeout
        EXPECT_TRUE(camera->Write(context, AsBytes("NOOP\r\n")));
        EXPECT_EQ(nextLine(*camera), "250 2.0.0 OK");
    }
    // Now 60 seconds have passed since the start. That ends the client without a login, although
    // it just sent a command, while the camera's limit has moved to 119 seconds.
    clock.Advance(1s);
    EXPECT_EQ(nextLine(*clients.back()), "end of input");
    EXPECT_TRUE(camera->Write(context, AsBytes("NOOP\r\n")));
    EXPECT_EQ(nextLine(*camera), "250 2.0.0 OK");
    context.Cancel();
}

TEST_F(MailInServer, StrangersDisplaceNoClientFromACamerasAddress) {
    const auto camera = connect(net::Address::Loopback6());
    // The server remembers the address before it closes the connection, so once the camera sees
    // the end of input, its address is known to be protected.
    EXPECT_TRUE(camera->Write(context, AsBytes(login + "QUIT\r\n")));
    while (nextLine(*camera) != "end of input") continue;

    std::vector<std::unique_ptr<Stream>> mails;
    while (mails.size() < MaxConnections - 1) {
        // Reading the greeting makes sure that the connection has its place before the next one
        // comes. None of these clients logs in, so only their address protects them.
        nextLine(*mails.emplace_back(connect(net::Address::Loopback6())));
    }
    const auto stranger = connect();
    EXPECT_EQ(nextLine(*stranger), "220 tarnwel-helper ESMTP");
    // The only client that may be displaced is the first stranger. It has the same address, so the
    // newcomer is turned away instead.
    EXPECT_EQ(nextLine(*connect()), "end of input");
    context.Cancel();
}

}  // namespace
}  // namespace tarnwel::reolink::mailin
