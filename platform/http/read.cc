/*
 * Reads HTTP/1 messages from a stream by driving Beast's parser. A source appends what the stream
 * delivers to the caller's buffer, the parser consumes it from the front, and its callbacks
 * collect the head and the body. The head is read first and the body separately, so a caller can
 * decide in between. Octets after a message stay in the buffer, so the same buffer must be used
 * for the next message on that stream.
 */
#include <algorithm>
#include <boost/beast/http/basic_parser.hpp>

#include "base/text.h"
#include "platform/http/wire.h"

namespace tarnwel::http {

namespace beast = boost::beast;

// The octets of messages: first those left over from the message before, then those of the stream.
struct messageSource {
    const Context& context;
    Stream& stream;
    // The caller's buffer itself, so what isn't consumed outlives this source.
    Bytes& octets;
    size_t taken = 0;  // octets that the parser has consumed
    std::function<void()> onProgress;

    messageSource(const Context& context, Stream& stream, ReadBuffer& buffer)
        : context(context), stream(stream), octets(buffer.octets) {}

    Result<void> More() {
        constexpr size_t piece = 4 << 10;  // the memory that an idle connection holds
        const auto had = octets.size();
        octets.resize(had + piece);
        const auto count = stream.Read(context, std::span(octets).subspan(had));
        // Cuts the added room back to what arrived, or to the former size after a failure, so the
        // parser never sees filler octets.
        octets.resize(had + (count ? *count : 0));
        if (!count) return count.error();
        if (onProgress) onProgress();
        return {};
    }

    void Drop(size_t count) {
        taken += count;
        octets.erase(octets.begin(), octets.begin() + static_cast<ptrdiff_t>(count));
    }
};

namespace {

// Collects the parser's results.
template <bool IsRequest>
class messageParser final : public beast::http::basic_parser<IsRequest> {
public:
    std::string Method;
    std::string Target;
    int Status = 0;
    std::string Reason;
    HeaderList Headers;
    std::string Body;
    bool Cut = false;

    // Must come before the first octet of the body, as the limit starts at zero.
    void LimitBody(size_t max, bool cut) {
        maxBodySize = max;
        cutBody = cut;
    }

private:
    using text = beast::string_view;
    using errorCode = beast::error_code;

    void on_request_impl(beast::http::verb, text method, text target, int, errorCode&) override {
        Method = std::string(method);
        Target = std::string(target);
    }
    void on_response_impl(int status, text reason, int, errorCode&) override {
        Status = status;
        Reason = std::string(reason);
    }
    void on_field_impl(beast::http::field, text name, text value, errorCode&) override {
        // A trailer after a chunked body is not a header.
        if (!headDone) Headers.Add(std::string(name), std::string(value));
    }
    void on_header_impl(errorCode&) override { headDone = true; }
    void on_body_init_impl(const boost::optional<uint64_t>&, errorCode&) override {}
    size_t on_body_impl(text piece, errorCode& error) override {
        // Body never grows beyond the limit, so this can't wrap around. With a limit of 256, 250
        // octets held and a piece of 10, room is 6: six are appended and Cut is set.
        const auto room = maxBodySize - Body.size();
        if (piece.size() > room) Cut = true;
        if (Cut && !cutBody) error = beast::http::error::body_limit;
        Body.append(piece.data(), std::min(piece.size(), room));
        // Reports dropped octets as consumed too, so a cut body is still parsed to its end and the
        // next message is found.
        return piece.size();
    }
    void on_chunk_header_impl(uint64_t, text, errorCode&) override {}
    // Chunks share one Body, so the limit holds for their sum.
    size_t on_chunk_body_impl(uint64_t, text piece, errorCode& error) override {
        return on_body_impl(piece, error);
    }
    void on_finish_impl(errorCode&) override {}

    bool headDone = false;
    size_t maxBodySize = 0;
    bool cutBody = false;
};

Error parserError(const beast::error_code& code) {
    if (code == beast::http::error::header_limit) return ErrHeadTooLong;
    if (code == beast::http::error::body_limit) return ErrBodyTooLong;
    return Error("http: malformed message: " + code.message(), ErrMalformed);
}

// Gives the parser the octets that have arrived, and reads more if they were not enough.
template <bool IsRequest>
Result<void> advance(messageSource& from, messageParser<IsRequest>& parser) {
    // Stands for the case that too few octets are there to call the parser: the code below then
    // goes on to read.
    beast::error_code code = beast::http::error::need_more;
    // The shortest last chunk, "0\r\n\r\n", must reach the parser in one piece: with less of it the
    // parser aborts the program.
    const size_t min = parser.is_header_done() && parser.chunked() ? 5 : 1;
    if (from.octets.size() >= min) {
        // The parser may consume less than it is given; the rest is offered again at the next
        // call, together with what has arrived since.
        from.Drop(parser.put({from.octets.data(), from.octets.size()}, code));
    }
    if (!code) return {};
    if (code != beast::http::error::need_more) return parserError(code);
    const auto read = from.More();
    if (read) return {};
    // The stream's end means three things. Before the first octet of a message it is a regular
    // end, ErrEnd. A body without a known length is completed by it. Anywhere else the message was
    // cut short.
    if (!Is(read.error(), ErrEnd)) return read.error();
    if (!parser.got_some()) return ErrEnd;
    if (!parser.is_header_done() || !parser.need_eof()) return ErrCutShort;
    parser.put_eof(code);
    return code ? Result<void>(parserError(code)) : Result<void>();
}

template <bool IsRequest>
Result<void> readHead(messageSource& from, messageParser<IsRequest>& parser, size_t max) {
    parser.body_limit(UINT64_MAX);  // our own limit is known after the head
    // The parser takes 32 bits; a plain cast would turn a limit of 4 GiB into 0.
    parser.header_limit(static_cast<uint32_t>(std::min<size_t>(max, UINT32_MAX)));
    // The parser limits only the octets that it has not consumed yet; this check limits the whole
    // head.
    while (!parser.is_header_done()) {
        TRY(advance(from, parser));
        if (from.taken > max) return ErrHeadTooLong;
    }
    // A transfer coding without chunks, such as gzip alone, doesn't tell where a request's body
    // ends, so its octets could be taken for the next request.
    if (parser.Headers.Has("Transfer-Encoding") && !parser.chunked()) return ErrMalformed;
    return {};
}

template <bool IsRequest>
Result<void> readBody(messageSource& from, messageParser<IsRequest>& parser, const Limits& limits) {
    // A message without a body is complete with its head. Reading on would wait for octets that
    // belong to the next message.
    if (parser.is_done()) return {};
    const auto length = parser.content_length();
    // Refuses an announced length before any of the body is read. A chunked body announces none,
    // so on_body_impl has to catch it.
    if (length && *length > limits.Body && !limits.CutBody) return ErrBodyTooLong;
    parser.LimitBody(limits.Body, limits.CutBody);
    // Until now the parser stopped after the head, even with octets of the body at hand, so none
    // of them came before the limit was set.
    parser.eager(true);
    while (!parser.is_done()) {
        TRY(advance(from, parser));
        // Only a chunk's first line or a trailer stays in the buffer and can grow.
        if (from.octets.size() > limits.Head + (8 << 10)) return ErrMalformed;
    }
    return {};
}

}  // namespace

// Waits until the next message has begun. Octets left over from the last read already belong to
// it, and the stream may have nothing more to give, so then it returns at once.
Result<void> ReadBuffer::Await(const Context& context, Stream& from) {
    if (!octets.empty()) return {};
    return messageSource(context, from, *this).More();
}

// Lives from ReadHead to ReadBody, because the parser remembers how the body is delimited.
struct RequestReader::parsing {
    messageParser<true> Parser;
};

RequestReader::RequestReader(Stream& stream, ReadBuffer& buffer)
    : stream(stream), buffer(buffer), state(std::make_unique<parsing>()) {}

// Stands here because deleting the state needs the complete type.
RequestReader::~RequestReader() = default;

Result<Request> RequestReader::ReadHead(const Context& context, size_t maxSize) {
    auto& parser = state->Parser;
    messageSource from(context, stream, buffer);
    TRY(readHead(from, parser, maxSize));
    // The headers are copied, not moved: ReadBody still looks for "Expect" in the parser's own
    // list.
    return Request{.Method = std::move(parser.Method),
                   .Target = std::move(parser.Target),
                   .Headers = parser.Headers,
                   .KeepAlive = parser.keep_alive()};
}

// Needs a successful ReadHead before it. The body is moved out, so a call after the end of the
// message gives an empty string.
Result<std::string> RequestReader::ReadBody(const Context& context, const Limits& limits,
                                            const std::function<void()>& onProgress) {
    auto& parser = state->Parser;
    if (parser.is_done()) return std::string();
    const bool asks = SameIgnoringCase(parser.Headers.Get("Expect"), "100-continue");
    // A missing length counts as 0, so a chunked body is asked for as well.
    const bool fits = parser.content_length().value_or(0) <= limits.Body;
    // Octets in the buffer show that the client has begun the body without waiting, so it needs no
    // interim answer.
    if (asks && fits && limits.SendContinue && buffer.Empty()) {
        TRY(stream.Write(context, AsBytes("HTTP/1.1 100 Continue\r\n\r\n")));
    }
    messageSource from(context, stream, buffer);
    from.onProgress = onProgress;
    TRY(readBody(from, parser, limits));
    return std::move(parser.Body);
}

// Once this is true, whatever remains in the buffer belongs to the next request.
bool RequestReader::Done() const { return state->Parser.is_done(); }

bool RequestReader::BodyCut() const { return state->Parser.Cut; }

Result<Request> ReadRequest(const Context& context, Stream& stream, ReadBuffer& buffer,
                            const Limits& limits) {
    RequestReader reader(stream, buffer);
    TRY(auto request, reader.ReadHead(context, limits.Head));
    TRY(request.Body, reader.ReadBody(context, limits));
    request.BodyCut = reader.BodyCut();
    return request;
}

Result<Response> ReadResponse(const Context& context, Stream& stream, ReadBuffer& buffer,
                              const Limits& limits, std::string_view method) {
    messageSource from(context, stream, buffer);
    messageParser<false> parser;
    // An answer to HEAD may state a Content-Length but has no body; without this the reader would
    // wait for octets that never come.
    parser.skip(method == "HEAD");
    TRY(readHead(from, parser, limits.Head));
    TRY(readBody(from, parser, limits));
    Response response;
    response.Status = parser.Status;
    response.Reason = std::move(parser.Reason);
    response.Headers = std::move(parser.Headers);
    response.Body = std::move(parser.Body);
    response.BodyCut = parser.Cut;
    return response;
}

}  // namespace tarnwel::http
