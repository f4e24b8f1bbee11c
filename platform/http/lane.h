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

// One exchange after the other by libcurl, which keeps the connections in between. For one thread
// at a time, but for Close. After a failure it is of no more use.
class lane {
public:
    explicit lane(const ClientOptions& options);
    ~lane();

    Result<void> Begin(const ClientRequest& request, size_t maxBodySize);
    // Lets the library work until there is `enough` or the exchange has ended. A failure is told
    // only when there isn't enough. After the context's end it can go on with another.
    Result<void> Work(const Context& context, const std::function<bool()>& enough);
    void Close();  // Work fails with ErrClosed, now and from now on
    // Whether a server has sent something after its answer: the next one would begin with it.
    bool HasUnasked() const;

    bool HasHead() const { return hasHead; }

    Response Answer;  // as far as it has come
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
    static int beforeSending(void* self, char*, char*, int, int);
    static size_t takeHeader(char* octets, size_t, size_t count, void* self);
    static size_t takeBody(char* octets, size_t, size_t count, void* self);

    const Duration connectLimit;
    const bool hasOwnCheck;
    const decltype(ClientOptions::MaySend) maySend;
    tls::Verifier verifier;
    std::atomic<bool> closed = false;
    std::set<curl_socket_t> sockets;  // that are open

    // Of the latest exchange.
    Url url;
    headerLines lines;
    size_t headSize = 0;
    size_t maxBodySize = 0;
    bool hasHead = false;
    bool running = false;
    std::optional<Error> failed;
    char reason[CURL_ERROR_SIZE] = "";

    // Last, since they point to all the above.
    crypto::owned<CURLM, curl_multi_cleanup> multi;
    crypto::owned<CURL, curl_easy_cleanup> easy;
};

}  // namespace tarnwel::http
