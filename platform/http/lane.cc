#include "platform/http/lane.h"

#include <linux/sockios.h>
#include <sys/ioctl.h>

#include <algorithm>

#include "base/text.h"
#include "platform/net/no_answer.h"
#include "platform/net/socket.h"

namespace tarnwel::http {
namespace {

constexpr size_t maxHeadSize = 256 << 10;

// A body that grows by doubling needs its memory twice while it is copied. So a large body gets
// room for the rest at once, which costs nothing until it is written to.
constexpr size_t largeBodySize = 256 << 10;
constexpr size_t maxReservedSize = 32 << 20;

// Only the headers that the caller set; the library's own additions are switched off.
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
            return Errorf("http: header {} can't be sent", Quote(header.Name));
        }
        add(header.Value.empty() ? header.Name + ";" : header.Name + ": " + header.Value);
    }
    return lines;
}

// Whether a host is local, so that a proxy from the environment can't help.
bool isLocalHost(const std::string& host) {
    if (host == "localhost") return true;
    const auto address = net::Address::Parse(host);
    return address && (address->IsLoopback() || address->IsPrivate() || address->IsLinkLocal());
}

using openSockets = std::set<curl_socket_t>;

int setUpSocket(void* open, curl_socket_t socket, curlsocktype) {
    static_cast<openSockets*>(open)->insert(socket);
    system::Descriptor lent(socket);
    const auto done = net::setUpClient(lent);
    lent.Release();
    return done ? CURL_SOCKOPT_OK : CURL_SOCKOPT_ERROR;
}

int closeSocket(void* open, curl_socket_t socket) {
    static_cast<openSockets*>(open)->erase(socket);
    return system::Descriptor(socket).Close() ? 0 : 1;
}

// When these are closed, the system no longer delivers what their servers haven't received. The
// others are closed as usual.
void dropUnsent(const openSockets& open) {
    constexpr linger atOnce{.l_onoff = 1, .l_linger = 0};
    for (const auto socket : open) {
        int unsent = 0;
        if (ioctl(socket, SIOCOUTQ, &unsent) == 0 && unsent > 0) {
            (void)setsockopt(socket, SOL_SOCKET, SO_LINGER, &atOnce, sizeof atOnce);
        }
    }
}

CURLcode setUpTls(CURL*, void* context, void* verifier) {
    static_cast<tls::Verifier*>(verifier)->Use(static_cast<SSL_CTX*>(context));
    return CURLE_OK;
}

}  // namespace

lane::lane(const ClientOptions& options)
    : connectLimit(options.ConnectLimit),
      hasOwnCheck(options.Trust.Check != nullptr),
      maySend(options.MaySend),
      verifier(options.Trust) {
    static const auto started = curl_global_init(CURL_GLOBAL_DEFAULT);
    (void)started;
    multi.reset(curl_multi_init());
    easy.reset(curl_easy_init());
}

lane::~lane() {
    if (!running) return;
    // Whoever asked for this was told that it has failed. Home would be surprised by a door that
    // opens once the network is back.
    if (headSize == 0) dropUnsent(sockets);
    curl_multi_remove_handle(multi.get(), easy.get());
}

Result<void> lane::Begin(const ClientRequest& request, size_t maxBodySize) {
    auto parsed = ParseUrl(request.Url);
    if (!parsed) return Error("http: not an http or https address");
    url = *std::move(parsed);
    curl_easy_reset(easy.get());  // the connections stay
    TRY(lines, linesOf(request.Headers));
    this->maxBodySize = maxBodySize;
    Answer = {};
    headSize = 0;
    hasHead = false;
    sent = false;
    reason[0] = '\0';

    setConnection();
    setRequest(request);
    set(CURLOPT_ERRORBUFFER, reason);
    set(CURLOPT_HEADERFUNCTION, takeHeader);
    set(CURLOPT_HEADERDATA, this);
    set(CURLOPT_WRITEFUNCTION, takeBody);
    set(CURLOPT_WRITEDATA, this);
    curl_multi_add_handle(multi.get(), easy.get());
    running = true;
    return {};
}

void lane::setConnection() {
    set(CURLOPT_NOSIGNAL, 1L);
    set(CURLOPT_QUICK_EXIT, 1L);  // a silent name server doesn't block the exit
    set(CURLOPT_PROTOCOLS_STR, "http,https");
    set(CURLOPT_HTTP_VERSION, static_cast<long>(CURL_HTTP_VERSION_1_1));
    if (hasOwnCheck || isLocalHost(url.Host)) set(CURLOPT_NOPROXY, "*");
    set(CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);  // a proxy's answer is not the server's
    set(CURLOPT_SOCKOPTFUNCTION, setUpSocket);
    set(CURLOPT_SOCKOPTDATA, &sockets);
    set(CURLOPT_CLOSESOCKETFUNCTION, closeSocket);
    set(CURLOPT_CLOSESOCKETDATA, &sockets);
    set(CURLOPT_PREREQFUNCTION, beforeSending);
    set(CURLOPT_PREREQDATA, this);
    set(CURLOPT_CONNECTTIMEOUT_MS,
        static_cast<long>(std::chrono::ceil<std::chrono::milliseconds>(connectLimit).count()));

    // The verifier brings the authorities, and the library checks the host's name. CAPATH must name
    // some folder: otherwise the library would use the system's authorities.
    set(CURLOPT_CAINFO, nullptr);
    set(CURLOPT_CAPATH, "/dev/null");
    set(CURLOPT_SSL_CTX_FUNCTION, setUpTls);
    set(CURLOPT_SSL_CTX_DATA, &verifier);
    if (hasOwnCheck) {
        set(CURLOPT_SSL_VERIFYPEER, 0L);
        set(CURLOPT_SSL_VERIFYHOST, 0L);
        set(CURLOPT_SSL_SESSIONID_CACHE, 0L);  // a resumed session brings no certificate
    }
}

void lane::setRequest(const ClientRequest& request) {
    set(CURLOPT_PATH_AS_IS, 1L);
    set(CURLOPT_URL, request.Url.c_str());
    set(CURLOPT_HTTPHEADER, lines.get());
    const bool carries = !request.Body.empty() || request.Method == "POST" ||
                         request.Method == "PUT" || request.Method == "PATCH";
    if (carries) {
        set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(request.Body.size()));
        set(CURLOPT_COPYPOSTFIELDS, request.Body.data());  // a streamed answer outlives its request
    }
    if (request.Method == "HEAD") {
        set(CURLOPT_NOBODY, 1L);
    } else {
        set(CURLOPT_CUSTOMREQUEST, request.Method.c_str());
    }
}

int lane::beforeSending(void* self, char*, char*, int, int) {
    auto& own = *static_cast<lane*>(self);
    const auto may = own.maySend ? own.maySend() : Result<void>();
    if (!may) own.failed = may.error();
    own.sent = own.sent || may.has_value();
    return may ? CURL_PREREQFUNC_OK : CURL_PREREQFUNC_ABORT;
}

size_t lane::takeHeader(char* octets, size_t, size_t count, void* self) {
    auto& own = *static_cast<lane*>(self);
    own.headSize += count;
    if (own.headSize > maxHeadSize) return 0;  // ends the exchange
    const auto line = Trim({octets, count});
    if (line.empty()) {
        long status = 0;
        curl_easy_getinfo(own.easy.get(), CURLINFO_RESPONSE_CODE, &status);
        own.Answer.Status = static_cast<int>(status);
        own.hasHead = status >= 200;
    } else if (!own.hasHead && line.starts_with("HTTP/")) {
        own.Answer = {};  // replaces an earlier interim answer, such as "100 Continue"
        const auto reason = line.find(' ', line.find(' ') + 1);
        if (reason != std::string_view::npos) own.Answer.Reason = line.substr(reason + 1);
    } else if (const auto colon = line.find(':'); colon != std::string_view::npos) {
        own.Answer.Headers.Add(line.substr(0, colon), std::string(Trim(line.substr(colon + 1))));
    }
    return count;
}

size_t lane::takeBody(char* octets, size_t, size_t count, void* self) {
    auto& own = *static_cast<lane*>(self);
    auto& body = own.Answer.Body;
    if (body.size() > largeBodySize) body.reserve(std::min(own.maxBodySize, maxReservedSize));
    const auto room = own.maxBodySize - body.size();
    body.append(octets, std::min(room, count));
    if (count <= room) return count;
    own.Answer.BodyCut = true;
    return 0;  // ends the exchange
}

Result<void> lane::Work(const Context& context, const std::function<bool()>& enough) {
    const EndHook wake(context, [this] { curl_multi_wakeup(multi.get()); });
    for (bool first = true; !closed && running && !enough(); first = false) {
        constexpr int maxWait = 60'000;  // the library's own timers are counted in
        if (!first && !context.Ended()) curl_multi_poll(multi.get(), nullptr, 0, maxWait, nullptr);
        if (context.Ended()) return marked(net::NoAnswer(url.Host, context.Cause()));
        int count = 0;
        if (curl_multi_perform(multi.get(), &count) != CURLM_OK) {
            end(CURLE_FAILED_INIT);
        } else if (const auto* message = curl_multi_info_read(multi.get(), &count)) {
            end(message->data.result);
        }
    }
    if (closed) return ErrClosed;
    if (failed && !enough()) return *failed;
    return {};
}

void lane::end(CURLcode code) {
    if (code == CURLE_OK && !hasHead) code = CURLE_WEIRD_SERVER_REPLY;
    if (code != CURLE_OK && !Answer.BodyCut && !failed) failed = marked(failure(code));
    curl_multi_remove_handle(multi.get(), easy.get());
    running = false;
}

void lane::Close() {
    closed = true;
    curl_multi_wakeup(multi.get());
}

bool lane::HasUnasked() const {
    return std::ranges::any_of(sockets, [](curl_socket_t socket) {
        char octet = 0;
        return recv(socket, &octet, 1, MSG_PEEK | MSG_DONTWAIT) > 0;
    });
}

Error lane::marked(const Error& why) const {
    return sent ? why : Error(why.Text(), why, ErrNotSent);
}

// Shows no more of the address than its host.
Error lane::failure(CURLcode code) const {
    if (verifier.Refused()) return *verifier.Refused();
    long number = 0;
    curl_easy_getinfo(easy.get(), CURLINFO_OS_ERRNO, &number);
    const auto connecting = Format("connect to {}:{}", url.Host, url.Port);
    if (code == CURLE_COULDNT_CONNECT && number != 0) {
        return net::NoAnswer(url.Host, system::Failed(connecting, static_cast<int>(number)));
    }
    if (code == CURLE_OPERATION_TIMEDOUT) {
        return net::NoAnswer(url.Host, Wrap(connecting, ErrTimeout));
    }
    if (code == CURLE_COULDNT_RESOLVE_HOST) {
        return net::NoAnswer(url.Host, Errorf("no address for {}", url.Host));
    }
    const auto text =
        Format("{}: {}", url.Host, reason[0] != '\0' ? reason : curl_easy_strerror(code));
    if (code == CURLE_PEER_FAILED_VERIFICATION) return Error(text, tls::ErrCertificate);
    return net::NoAnswer(url.Host, Error(text));  // it hung up, or something else is there
}

}  // namespace tarnwel::http
