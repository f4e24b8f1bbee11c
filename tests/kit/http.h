#pragma once

#include <functional>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "base/mutex.h"
#include "platform/http/client.h"
#include "tests/kit/eventually.h"
#include "tests/kit/stream.h"

namespace tarnwel::kit {

inline http::Response Reply(std::string body, int status = 200) {
    http::Response response;
    response.Status = status;
    response.Body = std::move(body);
    return response;
}

// A web client with answers from the test. It keeps the requests. Any thread may call it. The
// test's package must depend on platform/http.
//
//     client.Answer("https://cloud/", kit::Reply("", 503));
//     client.Answer("https://cloud/login", kit::Reply(R"({"token":"t"})"));
class FakeClient final : public http::Client {
public:
    using Handler =
        std::function<Result<http::Response>(const Context&, const http::ClientRequest&)>;

    // Answers all addresses that begin with `urlStart` from now on. The longest matching beginning
    // is used; without one the answer is 404. A handler runs with no lock held, and may block.
    void Handle(const std::string& urlStart, Handler handler) {
        const MutexLock lock(mutex);
        handlers[urlStart] = std::move(handler);
    }
    void Answer(const std::string& urlStart, const Result<http::Response>& answer) {
        Handle(urlStart, [answer](const Context&, const http::ClientRequest&) { return answer; });
    }

    std::vector<http::ClientRequest> Requests() const {
        const MutexLock lock(mutex);
        return requests;
    }
    // The same, but also forgets them.
    std::vector<http::ClientRequest> TakeRequests() {
        const MutexLock lock(mutex);
        return std::exchange(requests, {});
    }
    // Waits until other threads have made `count` requests. Gives false after kit::Patience.
    [[nodiscard]] bool AwaitRequests(size_t count) const {
        return Eventually([&] { return Requests().size() >= count; });
    }

    Result<http::Response> Do(const Context& context, const http::ClientRequest& request) override {
        if (context.Ended()) return context.Cause();
        const auto handler = receive(request);
        if (!handler) return Reply("", 404);
        TRY(auto response, handler(context, request));
        if (response.Body.size() > request.MaxBodySize) {
            response.Body.resize(request.MaxBodySize);
            response.BodyCut = true;
        }
        return response;
    }

    // Gives the whole body at once.
    Result<http::StreamedResponse> Open(const Context& context,
                                        const http::ClientRequest& request) override {
        TRY(auto head, Do(context, request));
        auto body = MemoryStream::Of(AsBytes(std::exchange(head.Body, {})));
        return http::StreamedResponse{std::move(head), std::move(body)};
    }

private:
    Handler receive(const http::ClientRequest& request) {
        const MutexLock lock(mutex);
        requests.push_back(request);
        Handler longest;
        for (const auto& [start, handler] : handlers) {
            if (request.Url.starts_with(start)) longest = handler;
        }
        return longest;
    }

    mutable Mutex mutex;
    std::map<std::string, Handler> handlers GUARDED_BY(mutex);
    std::vector<http::ClientRequest> requests GUARDED_BY(mutex);
};

}  // namespace tarnwel::kit
