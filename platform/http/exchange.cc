#include "platform/http/exchange.h"

#include <curl/curl.h>

#include <algorithm>
#include <cstring>

#include "base/text.h"
#include "platform/net/address.h"
#include "platform/system/error.h"
#include "platform/tls/openssl.h"

namespace tarnwel::http {
namespace {

constexpr size_t maxHeadSize = 256 << 10;

using headerLines = crypto::owned<curl_slist, curl_slist_free_all>;

// An answer while it comes in.
struct incoming {
    tarnwel::http::Response Response;
    size_t Head = 0;
    size_t MaxBodySize = 0;
};

size_t takeBody(char* octets, size_t, size_t count, void* into) {
    auto& answer = *static_cast<incoming*>(into);
    auto& body = answer.Response.Body;
    const auto room = answer.MaxBodySize - body.size();
    body.append(octets, std::min(room, count));
    if (count <= room) return count;
    answer.Response.BodyCut = true;
    return 0;  // ends the exchange
}

size_t takeHeader(char* octets, size_t, size_t count, void* into) {
    auto& answer = *static_cast<incoming*>(into);
    answer.Head += count;
    if (answer.Head > maxHeadSize) return 0;
    const auto line = Trim({octets, count});
    if (line.starts_with("HTTP/")) {  // of the answer, or of one before it that only says: go on
        answer.Response = {};
        const auto status = line.find(' ');
        const auto reason = line.find(' ', status + 1);
        if (reason != std::string_view::npos) answer.Response.Reason = line.substr(reason + 1);
    } else if (const auto colon = line.find(':'); colon != std::string_view::npos) {
        answer.Response.Headers.Add(line.substr(0, colon),
                                    std::string(Trim(line.substr(colon + 1))));
    }
    return count;
}

// Only what the caller set: the library's own additions are switched off.
Result<headerLines> linesOf(const HeaderList& headers) {
    headerLines lines;
    const auto add = [&](const std::string& line) {
        lines.reset(curl_slist_append(lines.release(), line.c_str()));
    };
    for (const auto name : {"Accept", "Content-Type", "Expect", "User-Agent"}) {
        if (!headers.Has(name)) add(std::string(name) + ":");
    }
    for (const auto& header : headers) {
        const auto text = header.Name + header.Value;
        if (header.Name.empty() || text.find_first_of(std::string_view("\r\n\0", 3)) != text.npos) {
            return Error(Format("http: header {} can't be sent", Quote(header.Name)));
        }
        add(header.Value.empty() ? header.Name + ";" : header.Name + ": " + header.Value);
    }
    return lines;
}

// Whether a proxy that the environment names can't help.
bool isNear(const std::string& host) {
    if (host == "localhost") return true;
    const auto address = net::Address::Parse(host);
    return address && (address->IsLoopback() || address->IsPrivate() || address->IsLinkLocal());
}

}  // namespace

struct exchanges::lane {
    explicit lane(const tls::Trust& trust) : Check(trust.Check) {}

    tls::OwnCheck Check;
    crypto::owned<CURLM, curl_multi_cleanup> Multi{curl_multi_init()};
    crypto::owned<CURL, curl_easy_cleanup> Easy{curl_easy_init()};
    char Reason[CURL_ERROR_SIZE] = "";
    MonoTime Since;

    template <class T>
    void Set(CURLoption option, T value) {
        curl_easy_setopt(Easy.get(), option, value);
    }

    void Prepare(const ClientRequest& request, const Url& url, const tls::Trust& trust);
    void Judge(const tls::Trust& trust);
    Result<CURLcode> Run(const Context& context);
    Error Failure(CURLcode code, const Url& url);
};

void exchanges::lane::Prepare(const ClientRequest& request, const Url& url,
                              const tls::Trust& trust) {
    curl_easy_reset(Easy.get());  // the connections stay
    Reason[0] = '\0';
    Set(CURLOPT_ERRORBUFFER, Reason);
    Set(CURLOPT_NOSIGNAL, 1L);
    Set(CURLOPT_QUICK_EXIT, 1L);  // a silent name server holds up nobody
    Set(CURLOPT_PROTOCOLS_STR, "http,https");
    Set(CURLOPT_HTTP_VERSION, static_cast<long>(CURL_HTTP_VERSION_1_1));
    Set(CURLOPT_PATH_AS_IS, 1L);
    Set(CURLOPT_URL, request.Url.c_str());
    if (trust.Check || isNear(url.Host)) Set(CURLOPT_NOPROXY, "*");

    const bool carries = !request.Body.empty() || request.Method == "POST" ||
                         request.Method == "PUT" || request.Method == "PATCH";
    if (carries) {
        Set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(request.Body.size()));
        Set(CURLOPT_POSTFIELDS, request.Body.data());
    }
    if (request.Method == "HEAD") {
        Set(CURLOPT_NOBODY, 1L);
    } else {
        Set(CURLOPT_CUSTOMREQUEST, request.Method.c_str());
    }
    Judge(trust);
}

void exchanges::lane::Judge(const tls::Trust& trust) {
    Set(CURLOPT_SSLVERSION, static_cast<long>(CURL_SSLVERSION_TLSv1_2));
    if (trust.Check) {
        Set(CURLOPT_SSL_VERIFYPEER, 0L);
        Set(CURLOPT_SSL_VERIFYHOST, 0L);
        Set(CURLOPT_SSL_SESSIONID_CACHE, 0L);  // a resumed session brings no certificate
        const curl_ssl_ctx_callback use = [](CURL*, void* context, void* check) {
            static_cast<tls::OwnCheck*>(check)->Use(static_cast<SSL_CTX*>(context));
            return CURLE_OK;
        };
        Set(CURLOPT_SSL_CTX_FUNCTION, use);
        Set(CURLOPT_SSL_CTX_DATA, &Check);
    } else if (!trust.Authorities.empty()) {
        curl_blob authorities{const_cast<char*>(trust.Authorities.data()), trust.Authorities.size(),
                              CURL_BLOB_COPY};
        Set(CURLOPT_CAINFO_BLOB, &authorities);
        Set(CURLOPT_CAPATH, nullptr);  // else the system's would count as well
    }
}

// Lets the library work until the exchange or the context has ended.
Result<CURLcode> exchanges::lane::Run(const Context& context) {
    curl_multi_add_handle(Multi.get(), Easy.get());
    const EndHook wake(context, [this] { curl_multi_wakeup(Multi.get()); });
    std::optional<CURLcode> code;
    while (!code && !context.Ended()) {
        int running = 0;
        if (curl_multi_perform(Multi.get(), &running) != CURLM_OK) code = CURLE_FAILED_INIT;
        int left = 0;
        if (const auto* message = curl_multi_info_read(Multi.get(), &left)) {
            code = message->data.result;
        } else if (!code) {
            constexpr int longest = 60'000;  // the library's own timers are counted in
            curl_multi_poll(Multi.get(), nullptr, 0, longest, nullptr);
        }
    }
    curl_multi_remove_handle(Multi.get(), Easy.get());
    if (!code) return context.Cause();
    return *code;
}

// Never with more of the address than its host.
Error exchanges::lane::Failure(CURLcode code, const Url& url) {
    if (Check.Refused()) return *Check.Refused();
    long number = 0;
    curl_easy_getinfo(Easy.get(), CURLINFO_OS_ERRNO, &number);
    if (code == CURLE_COULDNT_CONNECT && number != 0) {
        return system::Failed(Format("connect to {}:{}", url.Host, url.Port),
                              static_cast<int>(number));
    }
    if (code == CURLE_COULDNT_RESOLVE_HOST) return Error(Format("no address for {}", url.Host));
    const auto text =
        Format("{}: {}", url.Host, Reason[0] != '\0' ? Reason : curl_easy_strerror(code));
    if (code == CURLE_PEER_FAILED_VERIFICATION) return Error(text, tls::ErrCertificate);
    return Error(text);
}

exchanges::exchanges(const tls::Trust& trust, Duration keepIdle)
    : trust(trust), keepIdle(keepIdle) {
    static const auto started = curl_global_init(CURL_GLOBAL_DEFAULT);
    (void)started;
}

exchanges::~exchanges() = default;

Result<Response> exchanges::Exchange(const Context& context, const ClientRequest& request) {
    const auto url = ParseUrl(request.Url);
    if (!url) return Error("http: not an http or https address");
    TRY(const auto lines, linesOf(request.Headers));
    auto used = take();
    used->Prepare(request, *url, trust);
    used->Set(CURLOPT_HTTPHEADER, lines.get());
    incoming answer;
    answer.MaxBodySize = request.MaxBodySize;
    used->Set(CURLOPT_WRITEFUNCTION, takeBody);
    used->Set(CURLOPT_WRITEDATA, &answer);
    used->Set(CURLOPT_HEADERFUNCTION, takeHeader);
    used->Set(CURLOPT_HEADERDATA, &answer);

    TRY(const auto code, used->Run(context));
    if (code != CURLE_OK && !answer.Response.BodyCut) return used->Failure(code, *url);
    long status = 0;
    curl_easy_getinfo(used->Easy.get(), CURLINFO_RESPONSE_CODE, &status);
    answer.Response.Status = static_cast<int>(status);
    giveBack(context.Time(), std::move(used));
    return std::move(answer.Response);
}

std::unique_ptr<exchanges::lane> exchanges::take() {
    {
        const MutexLock lock(mutex);
        if (!idle.empty()) {
            auto last = std::move(idle.back());
            idle.pop_back();
            return last;
        }
    }
    return std::make_unique<lane>(trust);
}

void exchanges::giveBack(Clock& clock, std::unique_ptr<lane> used) {
    if (keepIdle <= Duration::zero()) return;
    used->Since = clock.Now().Mono;
    const MutexLock lock(mutex);
    if (!closing) {
        this->clock = &clock;
        closing = std::make_unique<Timer>(clock, [this] { closeIdle(); });
    }
    if (idle.empty()) closing->Set(keepIdle);
    idle.push_back(std::move(used));
}

void exchanges::closeIdle() {
    std::vector<std::unique_ptr<lane>> old;
    const MutexLock lock(mutex);
    const auto now = clock->Now().Mono;
    const auto fresh = std::find_if(idle.begin(), idle.end(),
                                    [&](const auto& lane) { return now - lane->Since < keepIdle; });
    old.assign(std::make_move_iterator(idle.begin()), std::make_move_iterator(fresh));
    idle.erase(idle.begin(), fresh);
    if (!idle.empty()) closing->Set(keepIdle - (now - idle.front()->Since));
}

}  // namespace tarnwel::http
