/*
 * Opens the client's side of a WebSocket. The address is parsed, a TCP stream is connected and,
 * for wss, wrapped in TLS; then the HTTP upgrade runs over it. The request carries a random key,
 * and the stream becomes a Conn only if the reply holds the answer computed from that key. Octets
 * read past the reply's head go along to the Conn.
 */
#include "platform/websocket/client.h"

#include <algorithm>

#include "base/base64.h"
#include "base/text.h"
#include "platform/crypto/hash.h"
#include "platform/crypto/random.h"
#include "platform/http/url.h"
#include "platform/http/wire.h"
#include "platform/net/tcp.h"
#include "platform/tls/connection.h"

namespace tarnwel::ws {
namespace {

constexpr ErrorKind errBadHeader{"ws: bad header"};
constexpr size_t keySize = 16;
constexpr size_t maxReplySize = 64 << 10;
constexpr int switchingProtocols = 101;
// Whoever sent a command gives up after 10 s. After that, the system must no longer deliver it.
constexpr auto maxSilence = std::chrono::seconds(8);

// The url says where to connect and what to ask for, while host goes into the Host header, such as
// "[fd07::1]:8002".
struct place {
    http::Url url;
    std::string host;  // as written, with its port
};

Result<place> parse(std::string_view address) {
    // The address is copied into the request line and the Host header, where a space or line break
    // would end the field early. As uint8_t, octets from 0x80 up don't count as negative and so
    // pass.
    if (std::ranges::any_of(address, [](uint8_t c) { return c <= ' ' || c == 0x7f; })) {
        return errBadHeader;
    }
    constexpr std::string_view separator = "://";
    const auto schemeEnd = address.find(separator);
    const auto scheme = schemeEnd == address.npos ? "" : LowerCase(address.substr(0, schemeEnd));
    // This also returns when no separator was found, before schemeEnd, then npos, is used in a
    // sum.
    if (scheme != "ws" && scheme != "wss") return Error("ws: scheme " + Quote(scheme));

    const auto rest = address.substr(schemeEnd + separator.size());
    const auto host = rest.substr(0, rest.find_first_of("/?#"));
    auto url = http::ParseUrl(Format("{}://{}", scheme == "ws" ? "http" : "https", rest));
    if (!url || host.empty() || host.find('@') != host.npos) return Error("ws: bad address");
    return place{*std::move(url), std::string(host)};
}

Result<std::string> request(const place& to, const std::string& key,
                            const http::HeaderList& headers) {
    auto text = Format(
        "GET {} HTTP/1.1\r\nHost: {}\r\nUpgrade: websocket\r\nConnection: Upgrade\r\n"
        "Sec-WebSocket-Key: {}\r\nSec-WebSocket-Version: 13\r\n",
        to.url.Target, to.host, key);
    for (const auto& [name, value] : headers) {
        const auto line = Format("{}: {}", name, value);
        // A line break in a name or value would start another header or end the head.
        if (line.find_first_of("\r\n") != line.npos) return errBadHeader;
        text += line + "\r\n";
    }
    return text + "\r\n";
}

Result<void> checkReply(const http::Response& reply, const std::string& key) {
    if (reply.Status != switchingProtocols) return Error("ws: handshake: " + reply.StatusText());
    // Connection is a list, so "keep-alive, Upgrade" passes; the accept value is base64 and must
    // match in case too.
    if (!SameIgnoringCase(reply.Headers.Get("Upgrade"), "websocket") ||
        LowerCase(reply.Headers.Get("Connection")).find("upgrade") == std::string::npos ||
        reply.Headers.Get("Sec-WebSocket-Accept") != Accept(key)) {
        return Error("ws: handshake: bad upgrade reply");
    }
    return {};
}

}  // namespace

// Hashes the key as its base64 text, not the octets it encodes.
std::string Accept(std::string_view key) {
    return EncodeBase64(
        crypto::Sha1({AsBytes(key), AsBytes("258EAFA5-E914-47DA-95CA-C5AB0DC85B11")}));
}

Result<std::unique_ptr<Conn>> Dial(const Context& context, std::string_view address,
                                   const http::HeaderList& headers, const tls::Trust& trust) {
    TRY(const auto to, parse(address));
    TRY(auto stream, net::ConnectTcp(context, to.url.Host, to.url.Port));
    net::LimitSilence(*stream, maxSilence);
    if (to.url.Secure) {
        TRY(stream,
            tls::Connect(context, std::move(stream), {.Host = to.url.Host, .Trust = trust}));
    }
    return Client(context, std::move(stream), address, headers);
}

Result<std::unique_ptr<Conn>> Client(const Context& context, std::unique_ptr<Stream> stream,
                                     std::string_view address, const http::HeaderList& headers) {
    TRY(const auto to, parse(address));
    const auto key = EncodeBase64(crypto::SystemRandom().Octets(keySize));
    TRY(const auto text, request(to, key, headers));
    TRY(stream->Write(context, AsBytes(text)));

    // Reads only the head. After it come frames, or the body of a refusal, which may never end.
    http::ReadBuffer buffer;
    TRY(const auto reply,
        http::ReadResponse(context, *stream, buffer, {.Head = maxReplySize}, "HEAD"));
    TRY(checkReply(reply, key));
    // The server may send frames right behind the head, so the buffer can already hold some.
    return std::make_unique<Conn>(std::move(stream), buffer.Take(), context.Time());
}

}  // namespace tarnwel::ws
