/*
 * Tests reading and writing of HTTP messages on streams held in memory. Input octets go through
 * the readers, and show turns each result, or its error, into one line that is compared with the
 * expected text. The fixture's Buffer lives as long as a test, so it has to be cleared before a
 * new stream is read. The Message tests need no stream: they check the written text, the query
 * lookup and the escapes directly.
 */
#include "platform/http/wire.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "tests/kit/clock.h"
#include "tests/kit/octets.h"
#include "tests/kit/stream.h"

namespace tarnwel::http {
namespace {

// Values are quoted, so that an empty value or a stray space shows up in a comparison.
std::string headerText(const HeaderList& headers) {
    std::string text;
    for (const auto& header : headers) text += Format(" {}={}", header.Name, Quote(header.Value));
    return text;
}

// " cut" and " last" appear only when the request was shortened or its connection is not kept, so
// expected texts without them also check those flags.
std::string show(const Result<Request>& request) {
    if (!request) return request.error().Text();
    return request->Method + " " + request->Target + headerText(request->Headers) + " " +
           Quote(request->Body) + (request->BodyCut ? " cut" : "") +
           (request->KeepAlive ? "" : " last");
}

std::string show(const Result<Response>& response) {
    if (!response) return response.error().Text();
    return response->StatusText() + headerText(response->Headers) + " " + Quote(response->Body) +
           (response->BodyCut ? " cut" : "");
}

struct Wire : testing::Test {
    kit::FakeClock Clock;
    Context Root = Context::Root(Clock);
    ReadBuffer Buffer;

    std::string ReadAll(std::string_view octets, const Limits& limits, size_t piece = SIZE_MAX) {
        const auto stream = kit::MemoryStream::Of(AsBytes(octets));
        stream->SetPieces(piece);
        // Octets left over from an earlier case would otherwise be taken for the start of this
        // one.
        Buffer.Clear();
        std::string text;
        // Only an error ends the loop, so every expected text finishes with one: "end of input"
        // when the stream stops between messages, "unexpected end of input" when it stops inside
        // one. Buffer is kept from one round to the next, because it may already hold the start of
        // the following request.
        while (true) {
            const auto request = ReadRequest(Root, *stream, Buffer, limits);
            text += show(request);
            if (!request) return text;
            text += " | ";
        }
    }
};

TEST_F(Wire, RequestsComeWholeHoweverTheOctetsArrive) {
    Limits small;
    // The case with many small headers has a first line of 16 octets, 15 headers of 6 and an empty
    // line of 2. That makes 108, just over this limit, though no single line is long.
    small.Head = 100;
    // The bodies that are too long have six octets, one more than allowed. In chunks of 4 and 2,
    // neither chunk exceeds the limit alone, so the sum has to be checked.
    small.Body = 5;
    Limits cutting = small;
    cutting.CutBody = true;
    const struct {
        const char* name;
        const char* octets;
        const char* want;
        const Limits& limits;
    } cases[] = {
        {"two in one go",
         "GET /a?b=%20 HTTP/1.1\r\nHost: x\r\n\r\nPUT /c HTTP/1.1\r\nContent-Length: 2\r\n\r\nhi",
         "GET /a?b=%20 Host=\"x\" \"\" | PUT /c Content-Length=\"2\" \"hi\" | end of input", small},
        {"chunks, and a trailer that is no header",
         "POST / HTTP/1.1\r\nTransfer-Encoding: "
         "chunked\r\n\r\n2\r\nab\r\n3;x=y\r\ncde\r\n0\r\nHost: y\r\n\r\nGET / HTTP/1.1\r\n\r\n",
         "POST / Transfer-Encoding=\"chunked\" \"abcde\" | GET / \"\" | end of input", small},
        {"an empty body in chunks", "PUT / HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n0\r\n\r\n",
         "PUT / Transfer-Encoding=\"chunked\" \"\" | end of input", small},
        {"one connection for each", "GET / HTTP/1.1\r\nConnection: close\r\n\r\n",
         "GET / Connection=\"close\" \"\" last | end of input", small},
        {"body too long", "PUT / HTTP/1.1\r\nContent-Length: 6\r\n\r\nabcdef",
         "http: body too long", small},
        {"body too long, in chunks",
         "PUT / HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n4\r\nabcd\r\n2\r\nef\r\n0\r\n\r\n",
         "http: body too long", small},
        {"cut, and the next one is found",
         "PUT / HTTP/1.1\r\nContent-Length: 6\r\n\r\nabcdefGET / HTTP/1.1\r\n\r\n",
         "PUT / Content-Length=\"6\" \"abcde\" cut | GET / \"\" | end of input", cutting},
        {"cut, in chunks",
         "PUT / HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n4\r\nabcd\r\n2\r\nef\r\n0\r\n\r\nGET "
         "/ HTTP/1.1\r\n\r\n",
         "PUT / Transfer-Encoding=\"chunked\" \"abcde\" cut | GET / \"\" | end of input", cutting},
        {"many small headers",
         "GET / HTTP/1.1\r\na: 1\r\nb: 1\r\nc: 1\r\nd: 1\r\ne: 1\r\nf: 1\r\ng: 1\r\nh: 1\r\ni: "
         "1\r\nj: 1\r\nk: 1\r\nl: 1\r\nm: 1\r\nn: 1\r\no: 1\r\n\r\n",
         "http: head too long", small},
        {"stream ends in the head", "GET / HTTP/1.1\r\nHos", "unexpected end of input", small},
        {"stream ends in the body", "PUT / HTTP/1.1\r\nContent-Length: 5\r\n\r\nab",
         "unexpected end of input", small},
    };
    for (const auto& c : cases) {
        // The expected text is the same for every piece size, so a line end or a chunk size split
        // between two reads must not change the result.
        for (const size_t piece : {SIZE_MAX, size_t{1}, size_t{7}}) {
            EXPECT_EQ(ReadAll(c.octets, c.limits, piece), c.want) << c.name << ", " << piece;
        }
    }
}

TEST_F(Wire, AnAmbiguousRequestIsRefused) {
    // In the first request, a reader going by the length would take "0\r\n" as the body and leave
    // "\r\n" for the next message, while one going by chunks would take all five octets. The
    // second leaves open whether the body is "abc" or "abcd".
    for (const auto* octets : {
             "GET / HTTP/1.1\r\nContent-Length: 3\r\nTransfer-Encoding: chunked\r\n\r\n0\r\n\r\n",
             "GET / HTTP/1.1\r\nContent-Length: 3\r\nContent-Length: 4\r\n\r\nabcd",
             "GET / HTTP/1.1\r\nContent-Length: -1\r\n\r\n",
             "GET / HTTP/1.1\r\nTransfer-Encoding: gzip\r\n\r\n",
             "GET / HTTP/1.1\r\nHost : x\r\n\r\n",
             "GET /\r\n\r\n",
             "\x16\x03\x01\x02\x00\x01\x00\x01\xfc\x03\x03\r\n\r\n",
         }) {
        const auto stream = kit::MemoryStream::Of(AsBytes(octets));
        Buffer.Clear();
        const auto request = ReadRequest(Root, *stream, Buffer);
        // Stops the test here on a surprise success, since the next line needs an error to look
        // at.
        ASSERT_FALSE(request) << octets;
        EXPECT_TRUE(Is(request.error(), ErrMalformed)) << octets << ": " << request.error();
    }
}

// A line that never ends must not fill the memory.
TEST_F(Wire, AnEndlessChunkLineIsRefused) {
    // The filler follows the semicolon in the size line of a one-octet chunk, so it belongs to
    // neither the head nor the chunk's data. The expected error is therefore the one for a
    // malformed message, not one about length.
    const auto octets =
        "PUT / HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n1;" + std::string(1 << 20, 'x');
    EXPECT_EQ(ReadAll(octets, {}), "http: malformed message");
}

// Without a length or chunks, the body runs until the stream ends. The answer to HEAD announces
// two octets but must be complete without them, and what follows the head of a 101 must not show
// up as a body.
TEST_F(Wire, ResponsesEndByLengthChunksOrTheStream) {
    const struct {
        const char* octets;
        const char* method;
        const char* want;
    } cases[] = {
        {"HTTP/1.1 200 Fine\r\nContent-Length: 2\r\n\r\nok", "GET",
         "200 Fine Content-Length=\"2\" \"ok\""},
        {"HTTP/1.0 200 OK\r\n\r\nto the end", "GET", "200 OK \"to the end\""},
        {"HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\n", "HEAD",
         "200 OK Content-Length=\"2\" \"\""},
        {"HTTP/1.1 204 No Content\r\n\r\n", "PUT", "204 No Content \"\""},
        {"HTTP/1.1 101 Switching Protocols\r\n\r\n\x81\x00", "GET", "101 Switching Protocols \"\""},
    };
    for (const auto& c : cases) {
        const auto stream = kit::MemoryStream::Of(AsBytes(c.octets));
        Buffer.Clear();
        EXPECT_EQ(show(ReadResponse(Root, *stream, Buffer, {}, c.method)), c.want);
    }
}

TEST_F(Wire, AClientThatExpects100ContinueGetsIt) {
    const auto ends = kit::MemoryStream::Pair();
    auto& client = *ends.first;
    auto& server = *ends.second;
    const auto ask = [&](size_t limit) {
        EXPECT_TRUE(client.Write(
            Root, AsBytes("PUT / HTTP/1.1\r\nExpect: 100-continue\r\nContent-Length: 4\r\n\r\n")));
        // Each request gets a new reader, because a reader's body can be read only once.
        RequestReader reader(server, Buffer);
        EXPECT_TRUE(reader.ReadHead(Root, 100));
        // One thread plays both ends, so the body has to be in the stream before ReadBody looks
        // for it.
        EXPECT_TRUE(client.Write(Root, AsBytes("body")));
        return kit::Show(reader.ReadBody(Root, {.Body = limit, .SendContinue = true}));
    };
    EXPECT_EQ(ask(4), "body");
    ReadBuffer answers;
    EXPECT_EQ(show(ReadResponse(Root, client, answers)), "100 Continue \"\"");
    // The same four octets are now one too many, and the refusal must come without another 100
    // Continue.
    EXPECT_EQ(ask(3), "http: body too long");
    // With the stream closed, the last read fails if nothing is waiting. A second 100 Continue
    // would make it succeed.
    server.Close();
    EXPECT_FALSE(ReadResponse(Root, client, answers));
}

TEST(Message, IsWrittenExactly) {
    Response event;
    event.Headers = {{"Content-Type", "application/hap+json"}, {"Content-Length", "2"}};
    event.Body = "{}";
    EXPECT_EQ(
        MessageText(event, "EVENT/1.0"),
        "EVENT/1.0 200 OK\r\nContent-Type: application/hap+json\r\nContent-Length: 2\r\n\r\n{}");
    Response refusal;
    refusal.Status = 470;
    refusal.Reason = "Connection Authorization Required";
    // The CR and the LF each become a space, which gives the two spaces in the expected text and
    // keeps Set-Cookie inside the Location value. No Content-Length is expected either, as
    // MessageText adds none.
    refusal.Headers = {{"Location", "/x\r\nSet-Cookie: a=b"}};
    EXPECT_EQ(MessageText(refusal),
              "HTTP/1.1 470 Connection Authorization Required\r\n"
              "Location: /x  Set-Cookie: a=b\r\n\r\n");
}

TEST(Message, QueriesAndEscapes) {
    Request request;
    request.Target = "/a%2Fb?name=J%C3%BCrgen+M&empty&x=1&x=2&bad=%zz";
    // The path stays escaped: decoding %2F here would turn one segment into two.
    EXPECT_EQ(request.Path(), "/a%2Fb");
    EXPECT_EQ(request.QueryValue("name"), "J\xc3\xbcrgen M");
    // An empty value and a missing name both give "", so the sum "1" also shows that the first of
    // two x values wins.
    EXPECT_EQ(request.QueryValue("empty") + request.QueryValue("x") + request.QueryValue("none"),
              "1");
    EXPECT_EQ(request.QueryValue("bad"), "%zz");
    // A slash is escaped too, so this suits a single segment, not a whole path.
    EXPECT_EQ(EscapePath("a b/c?"), "a%20b%2Fc%3F");
    // A literal plus becomes %2B, since a bare one in a query is read back as a space.
    EXPECT_EQ(EscapeQuery("a b&c=+"), "a%20b%26c%3D%2B");
}

}  // namespace
}  // namespace tarnwel::http
