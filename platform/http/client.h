#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <string>

#include "base/context.h"
#include "base/result.h"
#include "base/stream.h"
#include "platform/http/message.h"
#include "platform/tls/trust.h"

namespace tarnwel::http {

// An exchange that failed before its request was sent, such as without a connection. So it can be
// tried again, and nothing happens twice.
inline constexpr ErrorKind ErrNotSent{"http: not sent"};

struct ClientRequest {
    std::string Method = "GET";
    std::string Url;
    HeaderList Headers;  // sent as they are; only Host and Content-Length are added
    std::string Body;
    size_t MaxBodySize = 8 << 20;  // limit for the answer: the rest is not read, and BodyCut is set
};

// An answer whose body is still arriving, such as events or a video.
struct StreamedResponse {
    Response Head;  // without its Body
    // Ends with ErrEnd, or with the reason why it broke off. It can't be written to; any thread may
    // close it.
    std::unique_ptr<Stream> Body;
};

// Sends requests to servers elsewhere. Drivers take a Client, so that tests can hand in their own.
//
// Any thread may call it.
class Client {
public:
    virtual ~Client() = default;

    // Any status is an answer, not an error. Errors show no more of the address than its host. When
    // the context ends, the exchange ends at once.
    virtual Result<Response> Do(const Context& context, const ClientRequest& request) = 0;

    // The same, but returns as soon as the head has arrived. The context and the client's Limit
    // count only until then, and MaxBodySize doesn't count. The answer may outlive the client.
    virtual Result<StreamedResponse> Open(const Context& context, const ClientRequest& request) = 0;
};

struct ClientOptions {
    Duration Limit = std::chrono::seconds(30);  // for the whole exchange; 0 is none
    Duration ConnectLimit{};  // for a new connection with its handshake; 0 is none
    tls::Trust Trust;
    // How many redirects are followed. Headers that the caller set go to another host only if they
    // can't hold a secret, bodies never, and nothing goes from https to http.
    int Redirects = 10;
    Duration KeepIdle = std::chrono::seconds(30);  // how long connections wait for more requests
    // Called when there is a connection, before a request is sent on it. If it fails, nothing is
    // sent and the exchange fails too.
    std::function<Result<void>()> MaySend;
};

// A client with its own connections, which notice a dead link as those of net/tcp.h do. The clock
// of the contexts given to Do must outlive it.
std::unique_ptr<Client> NewClient(ClientOptions options = {});

}  // namespace tarnwel::http
