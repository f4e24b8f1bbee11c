/*
 * Tests the handshake, the frames and the connection over in-memory streams, with a fake clock
 * that the tests advance. The fixture plays the server: send feeds raw hex to the client, and
 * heard decodes what the client sent. The tables of cases use one string for either the payload or
 * the error's text.
 */
#include <gtest/gtest.h>

#include "base/thread.h"
#include "platform/http/wire.h"
#include "platform/websocket/client.h"
#include "tests/kit/clock.h"
#include "tests/kit/octets.h"
#include "tests/kit/stream.h"

namespace tarnwel::ws {
namespace {

using std::chrono::seconds;

class WebSocket : public testing::Test {
protected:
    std::unique_ptr<Conn> open(size_t held = 1 << 20) {
        auto [ours, theirs] = kit::MemoryStream::Pair(held);
        server = std::move(theirs);
        return std::make_unique<Conn>(std::move(ours), Bytes(), clock);
    }
    void send(std::string_view hex) { ASSERT_TRUE(server->Write(context, kit::FromHex(hex))); }

    static std::string read(Conn& conn, const Context& limit) {
        const auto message = conn.Read(limit);
        return message ? message->Payload : message.error().Text();
    }

    // The frames that the server received until the connection ended: "[10:6869]".
    std::string heard() {
        Bytes all;
        Bytes piece(100);
        // Ends when the stream reports an error, so the client must have closed or hung up, or
        // this would go on waiting.
        while (const auto count = server->Read(context, piece)) {
            Append(all, ByteView(piece).first(*count));
        }
        std::vector<std::string> frames;
        for (ByteView left = all; !left.empty();) {
            // Both dereferences rely on the client having sent whole frames with payloads of at
            // most 100 octets.
            const auto frame = **ReadFrame(left, 100);
            frames.push_back(
                Format("{}:{}", static_cast<int>(frame.Opcode), Hex(AsBytes(frame.Payload))));
            left = left.subspan(frame.Size);
        }
        return ListText(frames);
    }

    kit::FakeClock clock;
    const Context context = Context::Root(clock);
    std::unique_ptr<kit::MemoryStream> server;
};

TEST_F(WebSocket, ExamplesOfTheStandard) {
    EXPECT_EQ(Accept("dGhlIHNhbXBsZSBub25jZQ=="), "s3pPLMBiTxaQ9kYGzzhZRbK+xOo=");
    Bytes frame;
    AppendFrame(frame, Opcode::Text, AsBytes("Hello"), {0x37, 0xfa, 0x21, 0x3d});
    EXPECT_EQ(Hex(frame), "818537fa213d7f9f4d5158");
    // These sizes test the three length forms: 125 still fits in 7 bits, 126 needs 16, and 65536
    // (0x10000) needs 64.
    for (const auto& [size, head] : {std::pair(125, "82fd"), std::pair(126, "82fe007e"),
                                     std::pair(65536, "82ff0000000000010000")}) {
        frame.clear();
        AppendFrame(frame, Opcode::Binary, Bytes(size), {});
        EXPECT_EQ(Hex(ByteView(frame).first(frame.size() - size - 4)), head);
    }
}

TEST_F(WebSocket, Read) {
    // In the fragments case, "He", "l" and "lo" make up "Hello", and the ping's 6869 comes back
    // with opcode 10. In the limit case, 1 octet is held and 0x400000 more are announced, one over
    // MaxMessageSize. After an error, [] shows that no close frame was sent.
    const struct {
        const char* name;
        const char* sent;
        const char* want;
        const char* answered;
    } cases[] = {
        {"masked", "8185 37fa213d 7f9f4d5158", "Hello", "[]"},
        {"fragments around a ping and a pong", "0102 4865 8902 6869 0001 6c 8a00 8002 6c6f",
         "Hello", "[10:6869]"},
        {"close with a reason", "0101 48 8804 03e9 6279", "ws: closed", "[8:03e9]"},
        {"reserved bit", "c100", "ws: reserved bits set", "[]"},
        {"ping in fragments", "0900", "ws: bad control frame", "[]"},
        {"long ping", "897e 007e", "ws: bad control frame", "[]"},
        {"continuation of nothing", "8000", "ws: unexpected opcode 0", "[]"},
        {"text within a text", "0100 8100", "ws: bad fragment", "[]"},
        {"fragments above the limit", "0101 48 807f 0000000000400000", "ws: frame too large", "[]"},
        {"length beyond 32 bits", "817f 0000000100000001 48", "ws: frame too large", "[]"},
    };
    for (const auto& c : cases) {
        auto conn = open();
        send(c.sent);
        EXPECT_EQ(read(*conn, context), c.want) << c.name;
        // Destroying the connection hangs up, which lets heard finish.
        conn.reset();
        EXPECT_EQ(heard(), c.answered) << c.name;
    }
}

TEST_F(WebSocket, AReadThatTimedOutLosesNothing) {
    const auto conn = open();
    // Sends "He" as an unfinished text, then a last frame of 3 octets with only its "l", so the
    // timeout falls inside both a message and a frame.
    send("0102 4865 8003 6c");
    Thread waiter("reader", [&] { EXPECT_FALSE(conn->Read(Scope(context, seconds(5)))); });
    // Without this wait the clock could move before the read has set its timer, and the read would
    // not end.
    clock.AwaitTimer(seconds(5));
    clock.Advance(seconds(5));
    waiter.Join();
    send("6c6f");
    EXPECT_EQ(read(*conn, context), "Hello");
}

TEST_F(WebSocket, NothingFollowsTheCloseFrame) {
    const auto conn = open();
    const Thread reader("reader", [&] { EXPECT_EQ(read(*conn, context), "ws: closed"); });
    EXPECT_TRUE(conn->WriteText(context, "a"));
    conn->Close();
    // The second call finds closed set and sends no frame, so heard shows one 8:03e8.
    conn->Close();
    EXPECT_EQ(kit::Show(conn->Ping(context)), "ws: closed");
    EXPECT_EQ(heard(), "[1:61 8:03e8]");
}

TEST_F(WebSocket, CloseEndsAWriteThatTheServerDoesNotTake) {
    const auto conn = open(16);
    const Thread writer("writer", [&] {
        EXPECT_EQ(kit::Show(conn->WriteBinary(context, Bytes(1000))), "ws: closed");
    });
    // One octet received proves that the writer has its turn, so Close must wait for it.
    Bytes first(1);
    ASSERT_TRUE(ReadFull(context, *server, first));
    const Thread closer("closer", [&] { conn->Close(); });
    // This is the second that the close frame gets, spent waiting for the turn; when it is over,
    // closing the stream ends the write.
    clock.AwaitTimer(seconds(1));
    clock.Advance(seconds(1));
}

TEST_F(WebSocket, Handshake) {
    const std::string upgrade =
        "HTTP/1.1 101 OK\r\nUpgrade: WebSocket\r\nConnection: keep-alive, Upgrade\r\n"
        "Sec-WebSocket-Accept: ";
    // In the first case a text frame follows the head in the same write, which tests that octets
    // read too far reach the Conn. The 403 has a body without an end, and the last head goes over
    // 64 KiB.
    const struct {
        std::string reply;  // "KEY" stands for the right answer to the key
        const char* want;
    } cases[] = {
        {upgrade + "KEY\r\n\r\n\x81\x02hi", "hi"},
        {upgrade + "x\r\n\r\n", "ws: handshake: bad upgrade reply"},
        {"HTTP/1.1 403 Go away\r\n\r\nwithout an end", "ws: handshake: 403 Go away"},
        {upgrade + std::string(70'000, 'x'), "http: head too long"},
    };
    for (const auto& c : cases) {
        auto ends = kit::MemoryStream::Pair();
        const Thread serving("server", [&] {
            http::ReadBuffer buffer;
            const auto asked = *http::ReadRequest(context, *ends.second, buffer);
            EXPECT_EQ(Format("{} {} {}", asked.Target, asked.Headers.Get("Host"),
                             asked.Headers.Get("Origin")),
                      "/a%2Fb?name=VG%3D [fd07::1]:8002 null");
            auto reply = c.reply;
            if (const auto at = reply.find("KEY"); at != reply.npos) {
                reply.replace(at, 3, Accept(asked.Headers.Get("Sec-WebSocket-Key")));
            }
            EXPECT_TRUE(ends.second->Write(context, AsBytes(reply)));
        });
        // The address says wss, yet no TLS runs, because Client uses the stream as given.
        const auto conn = Client(context, std::move(ends.first),
                                 "wss://[fd07::1]:8002/a%2Fb?name=VG%3D", {{"Origin", "null"}});
        EXPECT_EQ(conn ? read(**conn, context) : conn.error().Text(), c.want);
    }
}

TEST_F(WebSocket, AnAddressOrHeaderCannotChangeTheRequest) {
    const struct {
        const char* address;
        const char* header;
        const char* want;
    } cases[] = {
        {"http://tv/", "", "ws: scheme \"http\""},
        {"ws://tv/a HTTP/1.1", "", "ws: bad header"},
        {"ws://tv\r\nX: y/", "", "ws: bad header"},
        {"ws://tv/", "a\nX: y", "ws: bad header"},
        {"ws://tv@elsewhere/", "", "ws: bad address"},
        {"ws://tv:99999/?token=secret", "", "ws: bad address"},
    };
    for (const auto& c : cases) {
        // The stream is empty, so a request that got past the checks would fail with another
        // error.
        const auto conn = Client(context, kit::MemoryStream::Of({}), c.address, {{"A", c.header}});
        EXPECT_EQ(conn ? "open" : conn.error().Text(), c.want) << c.address;
    }
}

}  // namespace
}  // namespace tarnwel::ws
