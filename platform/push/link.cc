#include "platform/push/link.h"

#include <algorithm>
#include <array>

#include "base/text.h"
#include "base/utf8.h"
#include "platform/push/registration.h"

namespace tarnwel::push {

enum class Link::tag : uint8_t {
    Ping = 0,
    Pong = 1,
    LoginRequest = 2,
    LoginResponse = 3,
    Close = 4,
    Query = 7,
    Data = 8,
    StreamError = 10,
};

namespace {

using protobuf::Message;
using protobuf::Writer;

constexpr uint8_t version = 41;
constexpr uint8_t olderVersion = 38;
constexpr size_t maxFrameSize = 64 << 10;  // a notification has 4 KB at most
constexpr size_t maxHeadSize = 11;
constexpr auto maxSilence = std::chrono::minutes(1);
constexpr auto writeTimeout = std::chrono::seconds(30);

namespace login {
enum : uint8_t {
    ID = 1,
    Domain = 2,
    User = 3,
    Resource = 4,
    Token = 5,
    Device = 6,
    LastQueueID = 7,
    Setting = 8,
    Received = 10,
    AdaptiveHeartbeat = 12,
    ReliableQueue = 14,
    AuthService = 16,
    NetworkType = 17,
};
}
namespace data {
enum : uint8_t { Header = 7, ID = 9, Sealed = 21 };
}
// Settings, headers, errors and extensions all use these fields.
namespace pair {
enum : uint8_t { First = 1, Second = 2 };
}

Writer loginRequest(const Credentials& credentials, const std::deque<std::string>& received) {
    constexpr int byAndroidID = 2, wifi = 1;
    const auto device = Format("{}", credentials.AndroidID);
    Writer request;
    request.Text(login::ID, Format("chrome-{}", BrowserVersion))
        .Text(login::Domain, "mcs.android.com")
        .Text(login::User, device)
        .Text(login::Resource, device)
        .Text(login::Token, Format("{}", credentials.SecurityToken))
        .Text(login::Device, Format("android-{:x}", credentials.AndroidID))
        .Varint(login::LastQueueID, 1)
        .Inner(login::Setting, Writer().Text(pair::First, "new_vc").Text(pair::Second, "1"));
    for (const auto& id : received) request.Text(login::Received, id);
    return request.Varint(login::AdaptiveHeartbeat, 0)
        .Varint(login::ReliableQueue, 1)
        .Varint(login::AuthService, byAndroidID)
        .Varint(login::NetworkType, wifi);
}

Result<void> checkLogin(ByteView body) {
    constexpr int errorField = 3, unauthorized = 401;
    TRY(const auto response, Message::Parse(body));
    TRY(const auto error, response.Inner(errorField));
    const auto code = error.Varint(pair::First);
    if (code == 0) return {};
    if (code == unauthorized) return ErrRefused;
    return Errorf("push: login failed with {}: {}", code, OneLine(error.Text(pair::Second)));
}

Result<Notification> parseNotification(ByteView body) {
    TRY(const auto message, Message::Parse(body));
    Notification notification{.ID = message.Text(data::ID),
                              .Sealed = Copy(message.Octets(data::Sealed))};
    for (const auto octets : message.Repeated(data::Header)) {
        TRY(const auto header, Message::Parse(octets));
        notification.Headers[header.Text(pair::First)] = header.Text(pair::Second);
    }
    return notification;
}

}  // namespace

Result<void> Link::LogIn(const Context& context, const Credentials& credentials,
                         const std::deque<std::string>& received) {
    TRY(write(context, tag::LoginRequest, loginRequest(credentials, received), {version}));
    TRY(readMore(context));
    if (held[0] < version && held[0] != olderVersion) {
        return Errorf("push: the service speaks version {}", held[0]);
    }
    held.erase(held.begin());
    TRY(const auto answer, read(context));
    if (answer.kind != tag::LoginResponse) return Error("push: the login was not answered");
    return checkLogin(answer.body);
}

Result<Notification> Link::Next(const Context& context) {
    for (;;) {
        TRY(const auto next, readOrPing(context));
        switch (next.kind) {
            case tag::Data: return parseNotification(next.body);
            case tag::Ping: TRY(heartbeat(context, tag::Pong)); break;
            case tag::Close:
            case tag::StreamError: return Error("push: the service ended the connection");
            default: break;
        }
    }
}

Result<void> Link::Acknowledge(const Context& context, const std::string& id) {
    if (id.empty()) return {};
    constexpr int type = 2, queryID = 3, extension = 7, set = 1, selectiveAck = 12;
    const auto ack =
        Writer().Varint(pair::First, selectiveAck).Inner(pair::Second, Writer().Text(1, id));
    return write(context, tag::Query,
                 Writer().Varint(type, set).Text(queryID, "").Inner(extension, ack));
}

Result<Link::frame> Link::readOrPing(const Context& context) {
    {
        const Scope quiet(context, maxSilence);
        auto next = read(quiet);
        if (next || !quiet.Ended() || context.Ended()) return next;
    }
    TRY(heartbeat(context, tag::Ping));
    return read(Scope(context, maxSilence, Error("push: no answer to a ping", ErrTimeout)));
}

Result<Link::frame> Link::read(const Context& context) {
    for (;;) {
        TRY(auto next, takeFrame());
        if (next) return *std::move(next);
        TRY(readMore(context));
    }
}

Result<std::optional<Link::frame>> Link::takeFrame() {
    Cursor in(held);
    const auto kind = static_cast<tag>(in.Octet());
    const auto size = protobuf::TakeVarint(in);
    if (in.Failed() ? held.size() >= maxHeadSize : size > maxFrameSize) return ErrMalformed;
    auto body = Copy(in.Take(size));
    if (in.Failed()) return std::optional<frame>();

    held = Copy(in.Rest());
    frames++;
    return std::optional(frame{kind, std::move(body)});
}

Result<void> Link::readMore(const Context& context) {
    std::array<uint8_t, 4096> buffer;
    const auto count = stream->Read(context, buffer);
    if (!count) return context.Ended() ? context.Cause() : Wrap("push: connection", count.error());
    Append(held, ByteView(buffer).first(*count));
    return {};
}

Result<void> Link::write(const Context& context, tag kind, const Writer& body, Bytes before) {
    auto octets = std::move(before);
    const auto encoded = body.Encoded();
    octets.push_back(static_cast<uint8_t>(kind));
    protobuf::AppendVarint(octets, encoded.size());
    Append(octets, encoded);
    return stream->Write(Scope(context, writeTimeout), octets);
}

Result<void> Link::heartbeat(const Context& context, tag kind) {
    constexpr int lastReceived = 2;
    return write(context, kind, Writer().Varint(lastReceived, frames));
}

}  // namespace tarnwel::push
