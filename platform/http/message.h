#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

namespace tarnwel::http {

inline constexpr ErrorKind ErrMalformed{"http: malformed message"};
inline constexpr ErrorKind ErrHeadTooLong{"http: head too long"};
inline constexpr ErrorKind ErrBodyTooLong{"http: body too long"};

struct Header {
    std::string Name;
    std::string Value;
};

// The headers of a message in their order. Names are compared without regard to case.
class HeaderList {
public:
    HeaderList() = default;
    HeaderList(std::initializer_list<Header> headers) : list(headers) {}

    std::string Get(std::string_view name) const;  // the first one's value, or ""
    std::vector<std::string> All(std::string_view name) const;
    bool Has(std::string_view name) const;
    void Set(std::string_view name, std::string value);  // in place of all of that name
    void Add(std::string_view name, std::string value);
    void Remove(std::string_view name);

    auto begin() const { return list.begin(); }
    auto end() const { return list.end(); }
    size_t size() const { return list.size(); }

private:
    std::vector<Header> list;
};

// A request as the server gets it. Handlers take it as a plain value, so a test can make one by
// hand.
struct Request {
    std::string Method = "GET";
    std::string Target = "/";  // path and query, escaped as they came
    HeaderList Headers;
    std::string Body;  // from a Server: empty until ReadBody

    bool BodyCut = false;   // the body was longer than the limit, and Body is its beginning
    bool KeepAlive = true;  // the client may send more requests on this connection
    bool Secure = false;    // it came through TLS
    std::string Peer;       // "192.168.1.7:51234"
    std::vector<Header> PathValues;  // the values at the places of the router's pattern
    // Set by a Server that has not read the body yet. Valid until the handler returns.
    std::function<Result<std::string>(size_t maxSize)> FetchBody;

    // Fills Body. Fails with ErrBodyTooLong if there are more than `maxSize` octets. So a handler
    // can refuse a request by its head before the body costs any memory.
    Result<void> ReadBody(size_t maxSize);

    std::string PeerHost() const;    // "192.168.1.7", "fe80::1%eth0"; all of Peer if it has no port
    std::string_view Path() const;   // escaped
    std::string_view Query() const;  // escaped, without the question mark
    std::string PathValue(std::string_view name) const;
    std::string QueryValue(std::string_view name) const;  // the first of that name, or ""
};

struct Response {
    int Status = 200;
    HeaderList Headers;
    std::string Body;

    std::string Reason;    // empty: the usual one for the status
    bool BodyCut = false;  // for clients: the body was longer than the limit
    // A Server calls this after it has sent the answer, or failed to. It is for work that would cut
    // the answer off.
    std::function<void()> AfterSent;

    std::string StatusText() const;  // "404 Not Found"
};

Response PlainText(int status, std::string_view line);  // the line and a line feed
Response NotFound();                                    // a Router's answer to an unknown path
Response SeeOther(std::string location);                // 303

// %41 becomes A; a plus becomes a blank only if `isQuery`. Invalid escapes stay as they are.
std::string Unescape(std::string_view text, bool isQuery = false);
std::string EscapePath(std::string_view segment);  // also "/"
std::string EscapeQuery(std::string_view value);

}  // namespace tarnwel::http
