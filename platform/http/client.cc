/*
 * Carries out HTTP exchanges over lanes, each of which holds a connection. Do and Open both run
 * through follow, which sets the time limit, asks by way of exchange or open, and asks again while
 * redirected allows it. An exchange takes an idle lane or makes one, and gives it back only after
 * success. An opened answer keeps its lane inside bodyStream instead. The idle lanes are shared by
 * the calling threads and the timer, so `mutex` guards them.
 */
#include "platform/http/client.h"

#include <algorithm>

#include "base/mutex.h"
#include "base/text.h"
#include "platform/http/lane.h"
#include "platform/http/url.h"

namespace tarnwel::http {
namespace {

bool isRedirect(int status) {
    return status == 301 || status == 302 || status == 303 || status == 307 || status == 308;
}

// Whether a header can't hold a secret.
bool isHarmless(std::string_view name) {
    for (const auto harmless : {"Accept", "Accept-Language", "User-Agent"}) {
        if (SameIgnoringCase(name, harmless)) return true;
    }
    return false;
}

// The request that a redirect asks for, or nothing when it must not be followed.
std::optional<ClientRequest> redirected(const ClientRequest& request, const Response& response) {
    const auto from = ParseUrl(request.Url);
    // Location may be relative, so it is resolved against the address just asked: "../y" from
    // "/a/b" gives "/y".
    const auto to = ParseUrl(response.Headers.Get("Location"), request.Url);
    if (!from || !to || (from->Secure && !to->Secure)) return std::nullopt;

    ClientRequest next = request;
    next.Url = to->Text;
    // 301 and 302 turn a POST into a GET, and 303 turns any method but HEAD into one. 307 and 308
    // keep method and body.
    const bool isPost = request.Method == "POST" && response.Status < 303;
    if (isPost || (response.Status == 303 && request.Method != "HEAD")) {
        next.Method = "GET";
        next.Body.clear();
        next.Headers.Remove("Content-Type");
        next.Headers.Remove("Content-Length");
    }
    // Going from port 80 to 443 on one host counts as staying with the same server, so the headers
    // are kept.
    const bool upgrade = from->Port == 80 && to->Port == 443;
    if (from->Host == to->Host && (from->Port == to->Port || upgrade)) return next;
    // After a 303 the body is already cleared and the redirect goes on. After a 307 it would reach
    // a stranger, so the caller gets the redirect itself.
    if (!next.Body.empty()) return std::nullopt;
    next.Headers = {};
    for (const auto& header : request.Headers) {
        if (isHarmless(header.Name)) next.Headers.Add(header.Name, header.Value);
    }
    return next;
}

const Response& headOf(const Response& response) { return response; }
const Response& headOf(const StreamedResponse& response) { return response.Head; }

// The library reads from the network only while somebody waits here. So a slow reader slows down
// the server, and no data piles up.
class bodyStream final : public Stream {
public:
    explicit bodyStream(std::unique_ptr<lane> from) : from(std::move(from)) {}

    Result<size_t> Read(const Context& context, std::span<uint8_t> into) override {
        auto& arrived = from->Answer.Body;
        // Emptied before waiting, so that the condition below asks for new octets and the buffer
        // doesn't grow with the whole body.
        if (taken == arrived.size()) {
            arrived.clear();
            taken = 0;
        }
        const auto worked = from->Work(context, [&] { return !arrived.empty(); });
        if (!worked) return worked.error();
        // Work ended without an error and without octets, so the transfer is complete.
        if (arrived.empty()) return ErrEnd;
        const auto count = arrived.copy(reinterpret_cast<char*>(into.data()), into.size(), taken);
        taken += count;
        return count;
    }

    Result<void> Write(const Context&, ByteView) override { return ErrClosed; }
    void Close() override { from->Close(); }

private:
    const std::unique_ptr<lane> from;
    size_t taken = 0;  // octets already read
};

class client final : public Client {
public:
    explicit client(ClientOptions options) : options(std::move(options)) {}

    Result<Response> Do(const Context& context, const ClientRequest& request) override {
        return follow(context, request, &client::exchange);
    }

    Result<StreamedResponse> Open(const Context& context, const ClientRequest& request) override {
        return follow(context, request, &client::open);
    }

private:
    template <class Answer>
    Result<Answer> follow(const Context& context, ClientRequest asked,
                          Result<Answer> (client::*ask)(const Context&, const ClientRequest&)) {
        // One limit for the whole chain of redirects, as it is set before the loop.
        Scope limited(context);
        if (options.Limit > Duration::zero()) limited.SetLimit(options.Limit);
        // With Redirects = 2 at most three requests go out; a further redirect is returned as the
        // answer.
        for (int left = options.Redirects;; left--) {
            TRY(auto answer, (this->*ask)(limited, asked));
            const auto& head = headOf(answer);
            auto next =
                left > 0 && isRedirect(head.Status) ? redirected(asked, head) : std::nullopt;
            if (!next) return answer;
            asked = *std::move(next);
        }
    }

    Result<Response> exchange(const Context& context, const ClientRequest& request);
    Result<StreamedResponse> open(const Context& context, const ClientRequest& request);
    std::unique_ptr<lane> take();
    void giveBack(Clock& clock, std::unique_ptr<lane> used);
    void closeIdle();

    const ClientOptions options;

    // Each exchange in progress has a lane of its own. Afterwards the lane keeps its connection for
    // the next exchange with the same server.
    Mutex mutex;
    std::vector<std::unique_ptr<lane>> idle GUARDED_BY(mutex);  // the longest idle first
    Clock* clock GUARDED_BY(mutex) = nullptr;
    // Set once under `mutex`; not guarded, as its destructor runs without it.
    std::unique_ptr<Timer> closing;
};

Result<Response> client::exchange(const Context& context, const ClientRequest& request) {
    auto used = take();
    TRY(used->Begin(request, request.MaxBodySize));
    // The condition never holds, so this waits for the end of the exchange. On an error `used` is
    // destroyed and not kept for others.
    TRY(used->Work(context, [] { return false; }));
    // Moved out first, since another thread may take the lane as soon as it is given back.
    auto answer = std::move(used->Answer);
    giveBack(context.Time(), std::move(used));
    return answer;
}

Result<StreamedResponse> client::open(const Context& context, const ClientRequest& request) {
    auto used = take();
    TRY(used->Begin(request, SIZE_MAX));
    TRY(used->Work(context, [&] { return used->HasHead(); }));
    // A copy, because octets of the body may have arrived with the head, and bodyStream reads them
    // from the lane's own Answer.
    auto head = used->Answer;
    head.Body.clear();
    return StreamedResponse{std::move(head), std::make_unique<bodyStream>(std::move(used))};
}

std::unique_ptr<lane> client::take() {
    std::unique_ptr<lane> last;
    {
        const MutexLock lock(mutex);
        if (!idle.empty()) {
            last = std::move(idle.back());
            idle.pop_back();
        }
    }
    // A server may have sent a timeout message or a second answer. That must not answer the next
    // request.
    if (last && !last->HasUnasked()) return last;
    return std::make_unique<lane>(options);
}

void client::giveBack(Clock& clock, std::unique_ptr<lane> used) {
    if (options.KeepIdle <= Duration::zero()) return;
    used->Since = clock.Now().Mono;
    const MutexLock lock(mutex);
    if (!closing) {
        this->clock = &clock;
        closing = std::make_unique<Timer>(clock, [this] { closeIdle(); });
    }
    // If others are waiting, the timer already runs for an older one, and closeIdle sets it again.
    if (idle.empty()) closing->Set(options.KeepIdle);
    idle.push_back(std::move(used));
}

void client::closeIdle() {
    // Declared before the lock, so the old lanes are destroyed after the mutex is released.
    std::vector<std::unique_ptr<lane>> old;
    const MutexLock lock(mutex);
    const auto now = clock->Now().Mono;
    // giveBack appends, so the old lanes stand in front and end at the first fresh one.
    const auto fresh = std::find_if(idle.begin(), idle.end(), [&](const auto& lane) {
        return now - lane->Since < options.KeepIdle;
    });
    old.assign(std::make_move_iterator(idle.begin()), std::make_move_iterator(fresh));
    idle.erase(idle.begin(), fresh);
    // With a KeepIdle of 30 s and a first lane idle for 12 s, this waits another 18 s.
    if (!idle.empty()) closing->Set(options.KeepIdle - (now - idle.front()->Since));
}

}  // namespace

std::unique_ptr<Client> NewClient(ClientOptions options) {
    return std::make_unique<client>(std::move(options));
}

}  // namespace tarnwel::http
