#pragma once

#include <curl/curl.h>

#include <atomic>
#include <functional>
#include <optional>
#include <set>

#include "platform/http/client.h"
#include "platform/http/url.h"
#include "platform/tls/openssl.h"

namespace tarnwel::http {

using headerLines = crypto::owned<curl_slist, curl_slist_free_all>;

// Runs one exchange after the other with libcurl, which keeps the connections in between. Only
// Close is thread-safe. After a failure it can't be used again.
class lane {
public:
    explicit lane(const ClientOptions& options);
    ~lane();

    Result<void> Begin(const ClientRequest& request, size_t maxBodySize);
    // Lets the library work until `enough` returns true or the exchange has ended. Fails only if
    // `enough` is still false. If the context ended, Work can be called again with another one.
    Result<void> Work(const Context& context, const std::function<bool()>& enough);
    void Close();  // Work fails with ErrClosed from now on
    // Whether a server has sent more than its answer. The next answer would then begin with it.
    bool HasUnasked() const;

    bool HasHead() const { return hasHead; }

    Response Answer;  // the part that has arrived
    MonoTime Since;   // when it became idle

private:
    template <class T>
    void set(CURLoption option, T value) {
        curl_easy_setopt(easy.get(), option, value);
    }

    void setRequest(const ClientRequest& request);
    void setConnection();
    void end(CURLcode code);
    Error failure(CURLcode code) const;
    Error marked(const Error& why) const;  // as ErrNotSent, if it is
    static int beforeSending(void* self, char*, char*, int, int);
    static size_t takeHeader(char* octets, size_t, size_t count, void* self);
    static size_t takeBody(char* octets, size_t, size_t count, void* self);

    const Duration connectLimit;
    const bool hasOwnCheck;
    const decltype(ClientOptions::MaySend) maySend;
    tls::Verifier verifier;
    std::atomic<bool> closed = false;
    std::set<curl_socket_t> sockets;  // the open ones

    // State of the latest exchange.
    Url url;
    headerLines lines;
    size_t headSize = 0;
    size_t maxBodySize = 0;
    bool hasHead = false;
    bool sent = false;  // or some of it
    bool running = false;
    std::optional<Error> failed;
    char reason[CURL_ERROR_SIZE] = "";

    // These point to everything above, so they must be last.
    crypto::owned<CURLM, curl_multi_cleanup> multi;
    crypto::owned<CURL, curl_easy_cleanup> easy;
};

}  // namespace tarnwel::http
