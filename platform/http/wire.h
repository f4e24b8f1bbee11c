#pragma once

#include <functional>
#include <memory>
#include <string>
#include <utility>

#include "base/stream.h"
#include "platform/http/message.h"

namespace tarnwel::http {

// HTTP/1.1 messages on any stream. The stream may change between two messages, for example to an
// encrypted one: every call takes the stream, and a ReadBuffer keeps octets that arrived early.

class ReadBuffer {
public:
    bool Empty() const { return octets.empty(); }
    void Clear() { octets.clear(); }  // when the stream changes
    // The octets that arrived early, for another protocol that continues on the stream.
    Bytes Take() { return std::exchange(octets, {}); }

    // Waits until some of the next message has arrived.
    Result<void> Await(const Context& context, Stream& from);

private:
    friend struct messageSource;
    Bytes octets;
};

struct Limits {
    size_t Head = 32 << 10;
    size_t Body = 1 << 20;
    // A longer body is read to its end and cut, in place of ErrBodyTooLong.
    bool CutBody = false;
    // Whether to answer "Expect: 100-continue". Then nobody else may write meanwhile.
    bool SendContinue = false;
};

// Both read a body by its length or in chunks. ErrEnd when the stream ended before the first octet.
// After any other failure the stream can't be used again.
Result<Request> ReadRequest(const Context& context, Stream& stream, ReadBuffer& buffer,
                            const Limits& limits = {});
// `method` is the request's, since an answer to HEAD has no body.
Result<Response> ReadResponse(const Context& context, Stream& stream, ReadBuffer& buffer,
                              const Limits& limits = {}, std::string_view method = "GET");

// Reads one request in two steps, for a server that checks the head before it reads the body.
class RequestReader {
public:
    RequestReader(Stream& stream, ReadBuffer& buffer);
    ~RequestReader();

    Result<Request> ReadHead(const Context& context, size_t maxSize);
    // At most once, after the head. `onProgress` is called whenever more has arrived.
    Result<std::string> ReadBody(const Context& context, const Limits& limits,
                                 const std::function<void()>& onProgress = {});

    bool Done() const;  // the whole request has been read from the stream
    bool BodyCut() const;

private:
    struct parsing;

    Stream& stream;
    ReadBuffer& buffer;
    const std::unique_ptr<parsing> state;
};

// The whole message with exactly these headers. `protocol` begins its first line.
std::string MessageText(const Response& response, std::string_view protocol = "HTTP/1.1");
std::string MessageText(const Request& request);

// Writes the answer to a request of this method, with its Content-Length.
Result<void> WriteResponse(const Context& context, Stream& stream, const Response& response,
                           std::string_view method = "GET");

}  // namespace tarnwel::http
