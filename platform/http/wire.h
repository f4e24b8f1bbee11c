#pragma once

#include <functional>
#include <memory>
#include <string>
#include <utility>

#include "base/stream.h"
#include "platform/http/message.h"

namespace tarnwel::http {

// HTTP/1.1 messages on any stream, also on one that changes into an encrypted one between two of
// them: the stream is handed in with every call, and a ReadBuffer keeps what arrived too early.

class ReadBuffer {
public:
    bool Empty() const { return octets.empty(); }
    void Clear() { octets.clear(); }  // when the stream changes
    // What came already, when another protocol goes on from here.
    Bytes Take() { return std::exchange(octets, {}); }

    // Waits until something of the next message is there.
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
    // Whether a client that asks first is told to send its body. Nobody else may write meanwhile.
    bool SendContinue = false;
};

// Both take the body framed by its length or in chunks. ErrEnd when the stream ended before the
// first octet. After any other failure the stream is of no more use.
Result<Request> ReadRequest(const Context& context, Stream& stream, ReadBuffer& buffer,
                            const Limits& limits = {});
// `method` is the one of the request: an answer to HEAD has no body.
Result<Response> ReadResponse(const Context& context, Stream& stream, ReadBuffer& buffer,
                              const Limits& limits = {}, std::string_view method = "GET");

// One request in two steps, for a server that looks at the head before it takes the body.
class RequestReader {
public:
    RequestReader(Stream& stream, ReadBuffer& buffer);
    ~RequestReader();

    Result<Request> ReadHead(const Context& context, size_t maxSize);
    // At most once, after the head. `onProgress` is called whenever more has arrived.
    Result<std::string> ReadBody(const Context& context, const Limits& limits,
                                 const std::function<void()>& onProgress = {});

    bool Done() const;  // nothing of this request is left on the stream
    bool BodyCut() const;

private:
    struct parsing;

    Stream& stream;
    ReadBuffer& buffer;
    const std::unique_ptr<parsing> state;
};

// The whole message with exactly these headers. `protocol` stands first in it.
std::string MessageText(const Response& response, std::string_view protocol = "HTTP/1.1");
std::string MessageText(const Request& request);

// Writes the answer to a request of this method, with its Content-Length.
Result<void> WriteResponse(const Context& context, Stream& stream, const Response& response,
                           std::string_view method = "GET");

}  // namespace tarnwel::http
