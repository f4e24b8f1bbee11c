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

struct ClientRequest {
    std::string Method = "GET";
    std::string Url;
    HeaderList Headers;  // sent as they are; besides them only Host and Content-Length
    std::string Body;
    size_t MaxBodySize = 8 << 20;  // of the answer: the rest is not read, and BodyCut is set
};

// An answer whose body is still coming: events, or a video.
struct StreamedResponse {
    Response Head;  // without its Body
    // Ends with ErrEnd, or with why it broke off. Nothing can be written to it; any thread may
    // close it.
    std::unique_ptr<Stream> Body;
};

// Sends requests to servers elsewhere. Drivers take a Client, so that tests can hand in their own.
//
// Any thread may call it.
class Client {
public:
    virtual ~Client() = default;

    // Any status is an answer, not an error. Errors never hold more of the address than its host.
    // The context's end ends the exchange at once.
    virtual Result<Response> Do(const Context& context, const ClientRequest& request) = 0;

    // The same, but it returns when the head is there; the context and the client's Limit count
    // only until then, and MaxBodySize not at all. The answer may outlive the client.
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
    // Asked when there is a connection, before a request goes out on it. If it fails, so does the
    // exchange, and nothing is sent.
    std::function<Result<void>()> MaySend;
};

// A client with connections of its own, which notice a dead link as those of net/tcp.h do. The
// clock of the contexts handed to Do must outlive it.
std::unique_ptr<Client> NewClient(ClientOptions options = {});

}  // namespace tarnwel::http
