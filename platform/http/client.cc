#include "platform/http/client.h"

#include "base/text.h"
#include "platform/http/exchange.h"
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
    const auto to = ParseUrl(response.Headers.Get("Location"), request.Url);
    if (!from || !to || (from->Secure && !to->Secure)) return std::nullopt;

    ClientRequest next = request;
    next.Url = to->Text;
    const bool isPost = request.Method == "POST" && response.Status < 303;
    if (isPost || (response.Status == 303 && request.Method != "HEAD")) {
        next.Method = "GET";
        next.Body.clear();
        next.Headers.Remove("Content-Type");
        next.Headers.Remove("Content-Length");
    }
    const bool upgrade = from->Port == 80 && to->Port == 443;
    if (from->Host == to->Host && (from->Port == to->Port || upgrade)) return next;
    if (!next.Body.empty()) return std::nullopt;
    next.Headers = {};
    for (const auto& header : request.Headers) {
        if (isHarmless(header.Name)) next.Headers.Add(header.Name, header.Value);
    }
    return next;
}

const Response& headOf(const Response& response) { return response; }
const Response& headOf(const StreamedResponse& response) { return response.Head; }

class client final : public Client {
public:
    explicit client(ClientOptions options) : options(std::move(options)), lanes(this->options) {}

    Result<Response> Do(const Context& context, const ClientRequest& request) override {
        return follow(context, request, &exchanges::Exchange);
    }

    Result<StreamedResponse> Open(const Context& context, const ClientRequest& request) override {
        return follow(context, request, &exchanges::Open);
    }

private:
    template <class Answer>
    Result<Answer> follow(const Context& context, ClientRequest asked,
                          Result<Answer> (exchanges::*ask)(const Context&, const ClientRequest&)) {
        Scope limited(context);
        if (options.Limit > Duration::zero()) limited.SetLimit(options.Limit);
        for (int left = options.Redirects;; left--) {
            TRY(auto answer, (lanes.*ask)(limited, asked));
            const auto& head = headOf(answer);
            auto next =
                left > 0 && isRedirect(head.Status) ? redirected(asked, head) : std::nullopt;
            if (!next) return answer;
            asked = *std::move(next);
        }
    }

    const ClientOptions options;
    exchanges lanes;
};

}  // namespace

std::unique_ptr<Client> NewClient(ClientOptions options) {
    return std::make_unique<client>(std::move(options));
}

}  // namespace tarnwel::http
